// The player's packet sources, its probed indexes and, through the hub, its parsers.
// $ ff $V $A -t 0.2 -c:v mpeg2video -bf 1 -c:a mp2 a.ts; ff $V $A -t 0.2 -c:v libx264 -c:a aac b.ts
// $ ff $V $A -t 0.1 -c:v mpeg4 -c:a eac3 c.ts; ff $V $A -t 0.1 -c:v mpeg2video -c:a ac3 -f dvd d.vob
// $ ff $V $S -t 0.2 -c:v mpeg2video -c:s dvbsub e.ts; ff $V $S -t 0.2 -c:v mpeg2video -c:s dvdsub -f dvd f.vob
// $ { printf '\107\137\376\20\0\376\260\45\0\0\0\0\0Gorm\0\1\0\24\376\22\1\2\0\0\0\0\0\0\1\0\0\0\0\1\0\0\1\1'
// $ head -c 147 /dev/zero; cat a.ts; } >recording.ts
#include "Lib/AV/core/input/AVHeuristicMetaData.h"
#include "fuzz/support/Fuzz.h"
#include "fuzz/support/Sections.h"
#include "support/StreamInput.h"

void Fuzz(std::span<const uint8_t> bytes) {
    StreamInput input(MendSections(bytes),
                      bytes.size() % 5 == 1 ? av::kContainerRecording : av::kContainerNone);
    input.Read(0, 100 + bytes.size() % 5000);
    if (input.data.IsTransportStream()) {
        av::AVTSMetaData(input.data, 0x100).GetLast();
    } else {
        av::AVPSMetaData(input.data).Lookup(int64_t(bytes.size()), av::kIndexPosition, true);
    }
}
