// The adapters over registered decompressor components: the back-ends whose ids end in 'QT'.
#pragma once

#include "Lib/AV/video/decoder/AV3rdPartyDecoderAdapter.h"
#include "media/bitstream/VC1Headers.h"
#include "movies/decode/Components.h"
#include "platform/codecs/Scaler.h"

namespace av {

class AVErrorInterface;

class AVVideoDecoderQT : public AV3rdPartyDecoderAdapter {
public:
    bool IsAvailable() const override { return isAvailable_; }

protected:
    AVVideoDecoderQT(CodecBackEndID id, Component component)
        : AV3rdPartyDecoderAdapter(id), component_(component), isAvailable_(component != nullptr) {}
    /// A stream that isn't makes the adapter unavailable for good.
    virtual bool IsWithinLimits(const AVFrameVideo& /*frame*/) const { return true; }
    /// Nothing while the stream hasn't told enough.
    virtual std::optional<platform::CodecParameters> MakeImageDescription(const AVFrameVideo& frame);
    virtual std::span<const uint8_t> ConvertData(std::span<const uint8_t> data) const { return data; }

private:
    bool Open(const AVFrameVideo& frame) override;
    void DisposeSession() override { decoder_ = nullptr; }
    void DecodeInput(const AVFrameVideo& frame, int64_t input, DecoderAdapterBuffer& buffer) override;
    void DecodeHeldPictures(DecoderAdapterBuffer& buffer) override;
    void DeliverReadyPictures(DecoderAdapterBuffer& buffer);

    const Component component_;
    bool isAvailable_;
    std::unique_ptr<platform::VideoDecoder> decoder_;
    platform::Scaler scaler_;
};

/// MPEG-4 through a DivX decompressor. Tells the host when there is none that will do.
class AVQuickTimeDecoderAdapter : public AVVideoDecoderQT {
public:
    explicit AVQuickTimeDecoderAdapter(AVErrorInterface* errors);
};

class AVH264DecoderQT : public AVVideoDecoderQT {
public:
    AVH264DecoderQT();

private:
    bool IsWithinLimits(const AVFrameVideo& frame) const override;
};

class AVVC1DecoderQT : public AVVideoDecoderQT {
public:
    AVVC1DecoderQT();

private:
    std::optional<platform::CodecParameters> MakeImageDescription(const AVFrameVideo& frame) override;
    std::span<const uint8_t> ConvertData(std::span<const uint8_t> data) const override;

    VC1StreamInfo stream_;
};

class AVH263DecoderQT : public AVVideoDecoderQT {
public:
    AVH263DecoderQT();
};

}  // namespace av
