// The processor that runs our own MPEG-1/2 decoder directly, which writes packed pictures into the pool's
// buffers.
#pragma once

#include "Lib/AV/video/decoder/AVVideoProcessor.h"

namespace av {

class MDPerformanceController;
class MDProcessor;

// The buffer source base is private, so only the class itself can hand itself on as one; callers
// see just the AVVideoProcessor side.
class AVOstrevVideoProcessor : public AVVideoProcessor, private CBitBufferSource {
public:
    AVOstrevVideoProcessor();
    // Declared here and defined elsewhere because the unique_ptr members below point to types that
    // are only forward-declared, and deleting those needs the full types.
    ~AVOstrevVideoProcessor() override;

    void Setup(AVFrameSource& source, AVVideoEmitter& emitter, bool isExporting) override;
    void DecodeStep() override;
    CodecBackEndID GetBackEndID() const override { return FourCC("M2MD"); }

private:
    Buffer GetBuffer() override;
    void SetFrameRack(TCounted<AVFrameRack>) override {}  // it travels as the buffer's holder
    void EndStream() override { hasStreamEnded_ = true; }
    // The end of a run is treated exactly like a sampled area.
    void EndRun() override { AreaSampled(); }
    void ApplyOptions();
    void NoteSequence();

    void AttachController(MDOverscanController* controller) override;
    void SetEnabled(bool isEnabled) override;
    MDActiveArea ReadActiveArea() override;
    void AreaSampled() override;
    bool GetOverscanInfo(MDOverscanInfo& info) override;
    MDOutputGeometry GetCrop() override;
    void SetCrop(const MDOutputGeometry& crop) override;

    // Plain pointers that own nothing: source and emitter must live as long as the processor uses
    // them.
    AVFrameSource* source_ = nullptr;
    AVVideoEmitter* emitter_ = nullptr;
    std::unique_ptr<MDProcessor> engine_;
    std::unique_ptr<MDPerformanceController> performance_;
    bool hasRunEnded_ = false, hasStreamEnded_ = false;
};

}  // namespace av
