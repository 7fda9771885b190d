// The player's packet sources, its probed indexes and, through the hub, its parsers.
// $ ff $V $A -t 0.2 -c:v mpeg2video -bf 1 -c:a mp2 a.ts; ff $V $A -t 0.2 -c:v libx264 -c:a aac b.ts
// $ ff $V $A -t 0.1 -c:v mpeg4 -c:a eac3 c.ts; ff $V $A -t 0.1 -c:v mpeg2video -c:a ac3 -f dvd d.vob
#include "Lib/AV/core/input/AVHeuristicMetaData.h"
#include "fuzz/support/Fuzz.h"
#include "support/StreamInput.h"

void Fuzz(std::span<const uint8_t> bytes) {
    StreamInput input({bytes.begin(), bytes.end()},
                      bytes.size() % 5 == 1 ? av::kContainerRecording : av::kContainerNone);
    input.Read(0, 100 + bytes.size() % 5000);
    if (input.data.IsTransportStream()) {
        av::AVTSMetaData(input.data, 0x100).GetLast();
    } else {
        av::AVPSMetaData(input.data).Lookup(int64_t(bytes.size()), av::kIndexPosition, true);
    }
}
