// Hooks for those who steer the decoder while it runs. Everything is called on the thread that decodes.
#pragma once

#include "Lib/AV/mpegvideo/engine/MDEmitter.h"

namespace av {

class MDProcessor;

/// Watches speed: may leave pictures out or stop. Registers with its processor for as long as it lives.
class MDGenericPerformanceController {
public:
    explicit MDGenericPerformanceController(MDProcessor* processor);
    virtual ~MDGenericPerformanceController();
    MDGenericPerformanceController(const MDGenericPerformanceController&) = delete;

    virtual void OnSequenceHeader(bool /*isInvalid*/) {}
    /// A sequence's pictures are about to come; the place to adjust the processor's output.
    virtual void OnSequenceStart() = 0;
    virtual void BeforeReferencePicture() = 0;
    virtual bool ShouldSkipPicture(const MDPictureInfo& picture, const TCounted<MDExternalRef>& externalRef,
                                   bool isReference) = 0;
    virtual bool ShouldStop() = 0;

protected:
    MDProcessor* const processor_;  // may be none
};

/// Follows the black borders of the picture and crops them away.
class MDGenericOverscanController {
public:
    virtual ~MDGenericOverscanController() = default;
    /// The sequence or its settings may have changed.
    virtual void Evaluate() = 0;
    /// The active area can be measured anew.
    virtual void Sample() = 0;
    /// Before each reference picture.
    virtual void StepCrop() = 0;
};

}  // namespace av
