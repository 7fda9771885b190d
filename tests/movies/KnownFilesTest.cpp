#include "media/sources/SourceScanner.h"
#include "support/Tools.h"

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
