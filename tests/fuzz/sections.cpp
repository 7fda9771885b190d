// Sections of transport streams and their descriptors. The first byte is the table or the descriptor's tag.
// $ ff $V $A -metadata:s:a language=ger -c:a ac3 -ar 48000 -mpegts_flags system_b+nit ../a.ts
// $ for i in 0 1 2 3; do tail -c +$((i * 188 + 6)) ../a.ts | head -c 183 >$i; done
// $ for i in $(seq 0 255); do { printf "\\$(printf %o $i)\\260\\140"; printf '%096d' 0 | tr 0 '\1'; } >tag$i; done
// $ printf '\376\260\45\0\0\0\0\0Gorm\0\1\0\24\376\22\1\2\0\0\0\0\0\0\1\0\0\0\0\1\0\0\1\1....' >recording
#include "Lib/AV/ts/FieldReader.h"
#include "Lib/AV/ts/TSSection.h"
#include "fuzz/support/Fuzz.h"

void Fuzz(std::span<const uint8_t> bytes) {
    const av::TSSection section(bytes, bytes.size() % 2 ? 0x1FFB : 0x12);
    section.GetSummary();
    section.Describe().Print();
    av::ReadPAT(bytes);
    av::BuildPMTStreamList(bytes);
    av::ReadRecordingInformation(bytes);
    if (bytes.empty()) return;
    av::TSDebugEntry entry;
    av::DescribeDescriptor(bytes[0], bytes.subspan(1), entry, 0, bytes.size() % 3 == 0);
    av::DescribeObjectDescriptor(bytes[0], bytes.subspan(1), entry);
}
