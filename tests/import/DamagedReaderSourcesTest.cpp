#include "AVIWriter.h"
#include "ReaderProof.h"

#include <random>

namespace {

// Everything that is asked of a reader between opening and closing.
void UseReader(const std::string& path) {
    const auto reader = COwnReader::ForSource(TFSSpec(path));
    if (!reader || reader->Open(1) != noErr) return;
    ImporterMovieInfo info;
    reader->GetStreamInfo(info);
    reader->GetKeyFrameAtTime(0);
    reader->GetKeyFrameAtTime(90'000);
    reader->ContinueScanning(0);
    reader->GetScanProgress();
    std::unique_ptr<Movie> movie;
    if (reader->BuildMovie(movie) == noErr) {
        EXPECT_GT(movie->GetTrackCount(), 0u);
        EXPECT_GE(movie->GetDuration(), 0);
    }
    reader->GetKeyFrameAtTime(-1);
}

std::vector<std::string> MakeSources(const ScratchFolder& folder) {
    const std::string flv = folder / "a.flv", mkv = folder / "a.mkv", avi = folder / "a.avi",
                      dml = folder / "b.avi";
    MakeClip(flv, "-c:v libx264 -bf 2 -c:a aac", 0.5, "64x48");
    MakeClip(avi, "-c:v msmpeg4v2 -c:a libmp3lame", 0.5, "64x48");
    const std::string source =
        MakeClip(folder / "source.mkv", "-c:v libx264 -bf 2 -c:a libvorbis", 0.5, "64x48");
    RunCommand("mkvmerge -q -o " + Quoted(mkv) + " --engage no_simpleblocks " + Quoted(source));
    AVIWriter writer(dml,
                     {{"iavs", "dvsd", "__", 1, 25, 0, std::vector<uint8_t>(32)},
                      {"vids", "DXSB", "sb", 1, 25, 0, BitmapFormat("DXSB", 64, 48)}},
                     AVIWriter::Index::kOpenDML);
    for (int i = 0; i < 8; ++i) writer.Add(size_t(i % 2), std::vector<uint8_t>(200, uint8_t('0' + i)));
    writer.Finish();
    return {flv, mkv, source, avi, dml};
}

}  // namespace

TEST(DamagedSources, GiveAStatusOrAMovie) {
    constexpr int kRounds = 400;
    ScratchFolder folder;
    std::mt19937 random(11);
    for (const std::string& path : MakeSources(folder)) {
        const auto whole = ReadWholeFile(path);
        for (int round = 0; round < kRounds; ++round) {
            SCOPED_TRACE(path + ", round " + std::to_string(round));
            auto bytes = whole;
            // Mostly where the structure is: at the beginning and the end.
            for (int i = 0; i < 1 + round % 5; ++i) {
                const size_t range = std::min<size_t>(bytes.size(), i % 2 == 0 ? 1500 : bytes.size());
                const size_t place = round % 3 == 0 ? bytes.size() - 1 - random() % range : random() % range;
                bytes[place] = random() % 3 == 0 ? 0xFF : uint8_t(random());
            }
            if (round % 7 == 0) bytes.resize(random() % bytes.size());
            WriteWholeFile(folder / "damaged", bytes);
            UseReader(folder / "damaged");
        }
    }
}
