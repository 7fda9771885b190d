// Sections of transport streams, with all their descriptors.
// $ ff $V $A -metadata:s:a language=ger -c:a ac3 -ar 48000 -mpegts_flags system_b+nit ../a.ts
// $ for i in 0 1 2 3; do tail -c +$((i * 188 + 6)) ../a.ts | head -c 183 >$i; done
#include "Lib/AV/ts/TSSection.h"
#include "fuzz/support/Fuzz.h"

void Fuzz(std::span<const uint8_t> bytes) {
    const av::TSSection section(bytes, bytes.size() % 2 ? 0x1FFB : 0x12);
    section.GetSummary();
    section.Describe().Print();
    av::ReadPAT(bytes);
    av::BuildPMTStreamList(bytes);
    av::ReadRecordingInformation(bytes);
}
