// The slice decoders of both standards.
#pragma once

#include "Lib/AV/mpegvideo/records/MDSliceJob.h"

MDSliceStatus MDDecodeMPEG1Slice(const MDPictureContext& context, CBitSource& in, MDSliceJob& job);
MDSliceStatus MDDecodeMPEG2Slice(const MDPictureContext& context, CBitSource& in, MDSliceJob& job);

inline constexpr MDSliceKernels kMDSliceKernels = {MDDecodeMPEG1Slice, MDDecodeMPEG2Slice};
