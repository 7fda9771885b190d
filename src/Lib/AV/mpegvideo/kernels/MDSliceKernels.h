// The slice decoders of both standards.
#pragma once

#include "Lib/AV/mpegvideo/records/MDSliceJob.h"

namespace av {

MDSliceStatus MDDecodeMPEG1Slice(const MDPictureContext& context, MDSliceJob& slice);
MDSliceStatus MDDecodeMPEG2Slice(const MDPictureContext& context, MDSliceJob& slice);

inline constexpr MDSliceKernels kMDSliceKernels = {MDDecodeMPEG1Slice, MDDecodeMPEG2Slice};

}  // namespace av
