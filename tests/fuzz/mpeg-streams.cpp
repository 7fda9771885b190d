// Probing, analyzing, reading and indexing program, transport and elementary streams.
// $ ff $V $A -c:v libx264 -c:a aac a.ts; ff $V $A -c:v mpeg2video -c:a ac3 -ar 48000 a.m2ts
// $ ff $V $A -c:v mpeg4 -c:a eac3 -ar 48000 b.ts; ff $V $A -c:a aac -mpegts_flags latm c.ts
// $ ff $V $A -c:v mpeg1video -bf 2 -c:a mp2 -ar 32000 a.mpg; ff $V $A -c:a pcm_dvd -ar 48000 -t 0.08 a.vob
// $ ff $V a.264; ff $V a.m2v; ff $V -f m4v a.m4v
#include "fuzz/support/Fuzz.h"
#include "fuzz/support/Reading.h"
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
    const MPEGSource source{MakeInputFile("source.mpg", bytes), 0, {}, {}};
    const ReaderOptions options{.decoder = {.threads = 1}};
    if (!ProbeMPEGSource(source.location)) return;
    if (IsDecoded(bytes)) return ReadFrames(*FrameReader::Open(source, options));
    if (bytes.size() % 3 == 0) return BuildIndex(source.location);
    ReadPackets(*MakeMPEGSource(source, options));
}
