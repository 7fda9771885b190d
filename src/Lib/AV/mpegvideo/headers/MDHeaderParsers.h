// Reads the headers of MPEG-1 and MPEG-2 video. Each parser starts behind the start code (and behind the
// identifier of an extension) and answers false when the header can't be used; what it read until then stays
// in the record.
#pragma once

#include "Lib/AV/mpegvideo/records/MDHeaders.h"
#include "Lib/AV/runtime/CBitSource.h"

namespace av {

bool MDParseSequenceHeader(MDSequenceHeader& sequence, CBitSource& in);
bool MDParseSequenceExtension(MDSequenceHeader& sequence, CBitSource& in);
bool MDParseSequenceDisplayExtension(MDSequenceHeader& sequence, CBitSource& in);
bool MDParseQuantMatrixExtension(MDSequenceHeader& sequence, CBitSource& in);
bool MDParseGOPHeader(MDGOPHeader& gop, CBitSource& in);
/// The access position is that of a sequence or GOP header that no picture has claimed yet, or 0.
bool MDParsePictureHeader(MDPictureHeader& picture, CBitSource& in, int64_t accessPosition);
bool MDParsePictureCodingExtension(MDPictureHeader& picture, CBitSource& in);
bool MDParseSliceHeader(MDSliceHeader& slice, const MDPictureHeader& picture, CBitSource& in,
                        int32_t verticalPosition);

}  // namespace av
