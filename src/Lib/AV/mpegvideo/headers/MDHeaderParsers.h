// Reads the headers of MPEG-1 and MPEG-2 video. Each parser starts behind the start code (and behind the
// identifier of an extension) and answers false when the header can't be used; what it read until then stays
// in the record.
#pragma once

#include "Lib/AV/mpegvideo/records/MDHeaders.h"
#include "Lib/AV/runtime/CBitSource.h"

#include <span>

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

/// Follows the headers of a stream, to tell beforehand what the engine will leave out: the standard allows
/// more than it takes.
class MDHeaderWatch {
public:
    /// False when the headers before the first slice of these bytes hold one that a parser refuses.
    bool Accepts(std::span<const uint8_t> accessUnit);

private:
    MDSequenceHeader sequence_;
    const MDGOPHeader gop_ = {.sequence = &sequence_};
};

}  // namespace av
