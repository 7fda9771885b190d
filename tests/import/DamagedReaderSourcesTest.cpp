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
    constexpr int kRounds = 300;
    ScratchFolder folder;
    std::mt19937 random(11);
    for (const std::string& path : MakeSources(folder)) {
        const auto whole = ReadWholeFile(path);
        std::fstream file(path, std::ios::binary | std::ios::in | std::ios::out);
        const auto put = [&](size_t place, uint8_t byte) {
            file.seekp(std::streamoff(place)).put(char(byte));
        };
        for (int round = 0; round < kRounds; ++round) {
            SCOPED_TRACE(path + ", round " + std::to_string(round));
            std::vector<size_t> places;
            // Mostly where the structure is: at the beginning and the end.
            for (int i = 0; i < 1 + round % 5; ++i) {
                const size_t range = std::min<size_t>(whole.size(), i % 2 == 0 ? 1500 : whole.size());
                places.push_back(round % 3 == 0 ? whole.size() - 1 - random() % range : random() % range);
                put(places.back(), random() % 3 == 0 ? 0xFF : uint8_t(random()));
            }
            file.flush();
            UseReader(path);
            for (const size_t place : places) put(place, whole[place]);
        }
        file.close();
        for (size_t size = whole.size(); size > 0; size = size * 2 / 3) {
            SCOPED_TRACE(path + ", cut to " + std::to_string(size));
            std::filesystem::resize_file(path, size);
            UseReader(path);
        }
    }
}
