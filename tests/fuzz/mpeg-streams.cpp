// Probing, analyzing, reading and indexing program, transport and elementary streams.
// $ ff $V $A -c:v libx264 -c:a aac a.ts; ff $V $A -c:v mpeg2video -c:a ac3 -ar 48000 a.m2ts
// $ ff $V $A -c:v mpeg4 -c:a eac3 -ar 48000 b.ts; ff $V $A -c:a aac -mpegts_flags latm c.ts
// $ ff $V $A -c:v mpeg1video -bf 2 -c:a mp2 -ar 32000 a.mpg; ff $V $A -c:a pcm_dvd -ar 48000 -t 0.08 a.vob
// $ ff $V $S -c:v mpeg2video -c:s dvbsub s.ts; ff $V $S -c:v mpeg2video -c:s dvdsub -f dvd s.vob
// $ ff $V $S -c:v libx264 -c:s copy s.m2ts; ff $V $A -ar 48000 -ac 2 -strict -2 -t 0.06 -c:a dca d.ts
// $ ff $A -ar 48000 -ac 2 -strict -2 -t 0.05 -c:a truehd e.m2ts; ff $A -ar 48000 -ac 2 -t 0.05 -c:a pcm_bluray f.m2ts
// $ ff $V $A -c:a mp2 -ar 48000 g.ts; ff $V $A -c:v libx264 -c:a ac3 -ar 48000 h.ts; cat g.ts h.ts g.ts >joined.ts
// $ { printf '\0\0\1\17\312\0\1\160\17\10\200\0\0\1\16\110\0\200'; printf '\0\0\1\15\303\177\0\0\1\15\303\177'; } >a.vc1
// $ ff $V a.264; ff $V a.m2v; ff $V -f m4v a.m4v
// $ { printf '\107\137\376\20\0\376\260\45\0\0\0\0\0Gorm\0\1\0\24\376\22\1\2\0\0\0\0\0\0\1\0\0\0\0\1\0\0\1\1'
// $ head -c 147 /dev/zero; cat a.ts; } >recording.ts
// $ for i in 0 1 2 3 4 5; do printf '\0\377\377\377\377\377\377\377\377\377\377'; head -c 13 /dev/zero
// $ tail -c +$((i * 2324 + 1)) a.mpg | head -c 2324; printf CRC.; done >cd.dat
#include "fuzz/support/Fuzz.h"
#include "fuzz/support/Reading.h"
#include "fuzz/support/Sections.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "media/sources/Probes.h"
#include "preview/index/GorimMPEGParserBase.h"

namespace {

void BuildIndex(const TFSSpec& file) {
    const MPSAnalysis analysis = AnalyzeMPEGStreams(file);
    if (!analysis) return;
    GorimMPEGParserBase parser;
    parser.Begin(file, analysis.info);
    while (parser.ParseNextBlock()) continue;
    const std::unique_ptr<MPEGStreamInfo> index = parser.Finish();
    index->SnapToAccessPoint(index->GetDuration() / 2, false);
}

}  // namespace

void Fuzz(std::span<const uint8_t> bytes) {
    const MPEGSource source{MakeInputFile("source.mpg", MendSections(bytes)), 0, {}, {}};
    const ReaderOptions options{.decoder = {.threads = 1}};
    if (!ProbeMPEGSource(source.location)) return;
    if (IsDecoded(bytes)) return ReadFrames(*FrameReader::Open(source, options));
    if (bytes.size() % 3 == 0) return BuildIndex(source.location);
    ReadPackets(*MakeMPEGSource(source, options));
}
