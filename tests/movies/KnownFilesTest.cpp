#include "core/ByteWriter.h"
#include "core/Errors.h"
#include "media/sources/SourceScanner.h"
#include "movies/DemuxedMovie.h"
#include "support/Tools.h"

#include <numeric>

TEST(DemuxedMovie, FilmsAreKnownWithoutTheirNames) {
    ScratchFolder folder;
    const auto accepts = [&](const std::string& name, const std::string& coding) {
        std::filesystem::rename(MakeClip(folder / name, coding, 0.5), folder / "unnamed");
        return AcceptsSourceFile(TFSSpec((folder / "unnamed").c_str()));
    };
    EXPECT_TRUE(accepts("a.ogv", "-c:v libtheora -c:a libvorbis"));
    EXPECT_TRUE(accepts("a.wmv", "-c:v wmv2 -c:a wmav2"));
    EXPECT_TRUE(accepts("a.swf", "-c:v flv1 -an"));  // without headers
    EXPECT_TRUE(accepts("a.mjpeg", "-c:v mjpeg -an"));
    EXPECT_FALSE(accepts("a.ogg", "-vn -c:a libvorbis"));
    EXPECT_FALSE(accepts("a.png", "-frames:v 1 -update 1"));
    const std::string text = "1\n00:00:01,000 --> 00:00:02,000\nNo film.\n\n";
    WriteWholeFile(folder / "unnamed", {text.begin(), text.end()});
    EXPECT_FALSE(AcceptsSourceFile(TFSSpec((folder / "unnamed").c_str())));
}

TEST(DemuxedMovie, OggWhosePagesTellNoTimeIsRefused) {
    const ScratchFolder folder;
    const std::string path = MakeClip(folder / "a.ogv", "-c:v libtheora -c:a libvorbis", 1);
    EXPECT_TRUE(OpenDemuxedMovie(TFSSpec(path), DataReference::ForFile(TFSSpec(path))));
    std::vector<uint8_t> film = ReadWholeFile(path);
    for (size_t at = 0; at + 27 <= film.size();) {
        const std::span<uint8_t> page = std::span(film).subspan(at);
        const size_t end = std::accumulate(&page[27], &page[27] + page[26], size_t(27) + page[26]);
        std::fill_n(&page[6], 8, uint8_t(0));
        std::fill_n(&page[22], 4, uint8_t(0));
        uint32_t checksum = 0;
        for (const uint8_t byte : page.first(end)) {
            checksum ^= uint32_t(byte) << 24;
            for (int i = 0; i < 8; ++i) checksum = checksum << 1 ^ (checksum >> 31 ? 0x4C11DB7 : 0);
        }
        std::ranges::copy(ByteWriter().LE32(checksum).Get(), &page[22]);
        at += end;
    }
    WriteWholeFile(path, film);
    EXPECT_THROW(OpenDemuxedMovie(TFSSpec(path), DataReference::ForFile(TFSSpec(path))), LException);
}
