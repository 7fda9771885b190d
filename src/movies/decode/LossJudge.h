// Decides what of a film was lost.
//
// A stream's frames follow each other from its beginning to its end. What lies between two of them is lost
// when the source or the decoder met damage there; without that it is the film's own gap, as in slide shows
// and recordings that were paused. What lies behind the last one is lost up to the film's stated end; without
// that, up to the other stream's end if the last frame is damaged. And where timestamps stand still, most
// frames find no room.
#pragma once

#include "movies/decode/DecodedStream.h"

/// What the cuts leave of the film's ends.
struct ReadEnds {
    bool start;
    int64_t end;  // up to here frames are wanted; open when nothing is cut away there
};

/// The streams were read to their ends. Subtitles aren't judged.
ReaderLoss JudgeLoss(const SourceDamage& damage, const std::vector<DecodedStream*>& streams, ReadEnds read);
