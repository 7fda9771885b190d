// The processor over a decoder adapter: crops its pictures, packs them into the pool's buffers and blends
// their fields.
#pragma once

#include "Lib/AV/video/decoder/AV3rdPartyDecoderAdapter.h"
#include "Lib/AV/video/decoder/AVVideoProcessor.h"

namespace av {

class AV3rdPartyVideoProcessor : public AVVideoProcessor,
                                 private AV3rdPartyDecoderAdapter::DecoderAdapterBuffer {
public:
    /// Frames of other types are passed over.
    AV3rdPartyVideoProcessor(AVFrameType type, std::unique_ptr<AV3rdPartyDecoderAdapter> adapter)
        : type_(type), adapter_(std::move(adapter)) {}

    void Setup(AVFrameSource& source, AVVideoEmitter& emitter, bool isExporting) override;
    void DecodeStep() override;
    CodecBackEndID GetBackEndID() const override { return adapter_->GetBackEndID(); }

private:
    using Picture = AV3rdPartyDecoderAdapter::Picture;

    void SetFrameRack(TCounted<AVFrameRack> rack) override { frame_ = rack ? rack->TakeFrame() : nullptr; }
    void EndStream() override;
    void CloseAfterReset();
    void Decode(const TCounted<AVFrameVideo>& frame);
    void CommitPicture(const Picture& picture, const TCounted<AVFrameVideo>& frame) override;
    void NoteFormat(const AVFrameVideo& frame, const AVVideoGeometry& geometry);

    bool GetOverscanInfo(MDOverscanInfo& info) override;
    MDOutputGeometry GetCrop() override { return crop_; }
    void SetCrop(const MDOutputGeometry& crop) override { crop_ = crop; }

    const AVFrameType type_;
    const std::unique_ptr<AV3rdPartyDecoderAdapter> adapter_;
    AVFrameSource* source_ = nullptr;
    AVVideoEmitter* emitter_ = nullptr;
    TCounted<AVFrameVideo> frame_;
    int64_t resetSeed_ = 0;  // of the frames that the adapter has had
    Status status_;
    MDOutputGeometry crop_;
};

}  // namespace av
