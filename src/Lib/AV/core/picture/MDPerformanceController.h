// Lets the MPEG engine do less where more wouldn't be seen, or can't be afforded: pictures at half their
// size, and a cheaper blending of fields. Everything is called on the thread that decodes.
#pragma once

#include "Lib/AV/mpegvideo/engine/MDControllers.h"

namespace av {

class MDPerformanceController : public MDGenericPerformanceController {
public:
    MDPerformanceController(MDProcessor* processor, bool neverReduces)
        : MDGenericPerformanceController(processor), neverReduces_(neverReduces) {}

    /// For the whole process: with `keepsFullSize` one processor is no reason to halve pictures. Without a
    /// call the processors are the machine's.
    static void InitGlobals(bool keepsFullSize, int processors);

    void SetOutputSize(int32_t width, int32_t height);
    void SetEnabled(bool isEnabled);
    /// Pictures are halved although the output is large enough to show it.
    bool IsReducing() const;

    void OnSequenceStart() override { Evaluate(); }
    void BeforeReferencePicture() override { Apply(); }
    bool ShouldSkipPicture(const MDPictureInfo&, const TCounted<MDExternalRef>&, bool) override {
        return false;
    }
    bool ShouldStop() override { return false; }

private:
    void Evaluate();
    void Apply();
    bool IsOutputSmall() const;

    const bool neverReduces_;
    int32_t outputWidth_ = -1, outputHeight_ = -1;  // not told yet
    bool isEnabled_ = true, isEvaluated_ = false, isLarge_ = false, reduces_ = false;
};

}  // namespace av
