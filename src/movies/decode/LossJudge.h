// Decides what of a film was lost.
//
// A stream's frames follow each other from its beginning to its end. What lies between two of them is lost
// when the source or the decoder met damage there; without that it is the film's own gap, as in slide shows
// and recordings that were paused. Nor is anything missing where a recording begins, also when it was joined
// to another: it does so anywhere between two key pictures. What lies behind the last frame is lost up to the
// film's stated end; without that, up to the other stream's end if the last frame is damaged. And where
// timestamps stand still, most frames find no room.
#pragma once

#include "movies/decode/DecodedStream.h"

/// The streams were read to their ends, or up to where the rest is cut away. Subtitles aren't judged.
ReaderLoss JudgeLoss(const SourceDamage& damage, const std::vector<DecodedStream*>& streams, int64_t readEnd);
