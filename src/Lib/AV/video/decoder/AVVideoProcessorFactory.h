// Which processor and which adapter decode a coding, by the back-ends that the settings name.
#pragma once

#include "Lib/AV/video/decoder/AVVideoProcessor.h"

namespace av {

class AVErrorInterface;

struct AVVideoProcessorFactory {
    /// None for a coding that nobody decodes. `errors` may be null.
    static TCounted<AVVideoProcessor> CreateProcessor(AVErrorInterface* errors, const AVCodingInfo& coding);
    /// Whether the processor may go on after the coding has changed to this.
    static bool CanHandle(const AVVideoProcessor& processor, const AVCodingInfo& coding);
    /// False when the settings have come to name another back-end for its coding, which is installed.
    static bool IsStillPreferred(const AVVideoProcessor& processor, const AVCodingInfo& coding);
};

}  // namespace av
