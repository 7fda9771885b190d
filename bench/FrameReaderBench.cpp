// Reading and decoding a movie through the movie reader, against ffmpeg's own decoding of the same file.
#include "Bench.h"
#include "movies/MovieOpening.h"
#include "movies/decode/FrameReader.h"
#include "support/Tools.h"

namespace {

double Measure(const std::string& coding, const std::string& size, double seconds) {
    ScratchFolder scratch;
    const std::string path = MakeClip(scratch / "film.mp4", coding, seconds, size);
    const double theirs =
        Seconds([&] { RunCommand("ffmpeg -v error -nostdin -i " + path + " -f null -"); }, 3);
    const double ours = Seconds(
        [&] {
            const auto reader =
                FrameReader::Open(*NewMovieFromDataRef(DataReference::ForFile(TFSSpec(path))));
            while (reader->Read()) {
            }
        },
        3);
    return theirs / ours;
}

}  // namespace

BENCHMARK_RATIO("movie-reader-h264-1080p") {
    return Measure("-c:v libx264 -preset veryfast -b:v 8M -c:a aac", "1920x1080", 20);
}
BENCHMARK_RATIO("movie-reader-mpeg4") {
    return Measure("-c:v mpeg4 -b:v 2M -c:a aac", "720x576", 60);
}
