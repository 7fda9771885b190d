// The adapter over the codec dispatcher, whichever back-end that chooses.
#pragma once

#include "Lib/AV/codecs/CodecInstance.h"
#include "Lib/AV/video/decoder/AV3rdPartyDecoderAdapter.h"

namespace av {

class AVFFMPEGDecoderAdapter : public AV3rdPartyDecoderAdapter {
public:
    /// Takes the library's back-end where the one that is asked for isn't installed.
    explicit AVFFMPEGDecoderAdapter(CodecBackEndID id);

    void SetDecodeMode(int32_t mode) override;
    bool IsAvailable() const override { return isAvailable_; }

protected:
    virtual OSStatus OpenCodec(CodecInstance& codec, const CodecDescription& description) {
        return CodecInstanceOpen(codec, description);
    }
    void DisposeSession() override { CodecInstanceClose(codec_); }
    void DecodeInput(const AVFrameVideo& frame, int64_t input, DecoderAdapterBuffer& buffer) override;
    bool Process(std::span<const uint8_t> input, DecoderAdapterBuffer& buffer);
    virtual void DeliverPicture(Picture picture, DecoderAdapterBuffer& buffer) { Deliver(picture, buffer); }

    CodecInstance codec_;

private:
    bool Open(const AVFrameVideo& frame) override;
    void DecodeHeldPictures(DecoderAdapterBuffer& buffer) override;

    const bool isAvailable_;
};

}  // namespace av
