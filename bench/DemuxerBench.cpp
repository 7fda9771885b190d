// Taking MPEG streams apart into access units, against ffmpeg's copying of the same file.
#include "Bench.h"
#include "media/mpeg/CMPSProvider.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "support/Tools.h"

namespace {

double Measure(const std::string& coding) {
    ScratchFolder scratch;
    const std::string clip = MakeClip(scratch / "clip", coding, 8, "1920x1080"), film = scratch / "film";
    RunCommand("for i in $(seq 20); do cat " + clip + "; done > " + film);
    const MPSFileInfo info = AnalyzeMPEGStreams(TFSSpec(film)).info;
    const double theirs =
        Seconds([&] { RunCommand("ffmpeg -v quiet -nostdin -i " + film + " -c copy -f null -"); }, 3);
    const double ours = Seconds(
        [&] {
            CMPSProvider provider;
            provider.OpenStreams(TFSSpec(film), {{info.video.codec, info.video.streamID},
                                                 {info.audio.at(0).codec, info.audio[0].streamID}});
            while (provider.ReadNextFrame()) {
            }
        },
        3);
    return theirs / ours;
}

}  // namespace

BENCHMARK_RATIO("demux-transport-stream") {
    return Measure("-c:v libx264 -preset veryfast -b:v 20M -minrate 20M -c:a aac -f mpegts");
}
BENCHMARK_RATIO("demux-program-stream") {
    return Measure("-c:v mpeg2video -qscale:v 2 -c:a mp2 -f vob");
}
