// Sets a picture up for the slice kernels, runs them, and fills what damaged slices left open.
#pragma once

#include "Lib/AV/mpegvideo/records/MDSliceJob.h"

namespace av {

/// Chooses the kernel mode, too: an output picture that no kernel can write is converted when it is complete.
MDPictureContext SetUpPicture(const MDPictureHeader& picture, const MDPicturePlanes& planes,
                              const MDOutputMode& outputMode, const MDSliceKernels& kernels);

/// How a slice ended, in macroblock addresses; -1: not at all.
struct MDSliceOutcome {
    int32_t errorAddress = -1;  // where decoding stopped
    int32_t endAddress = -1;    // behind the last macroblock
};

/// Decodes one slice; several may run at once.
MDSliceOutcome RunSliceJob(const MDPictureContext& context, MDSliceJob& job);

/// Paints the macroblocks of a packed output picture black that a damaged slice left undecoded, up to `next`.
void FillAfterSlice(const MDPictureContext& context, MDSliceOutcome slice, int32_t next);

}  // namespace av
