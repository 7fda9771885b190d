#include "core/ByteWriter.h"
#include "import/Artwork.h"
#include "import/MovieInspection.h"
#include "import/SourceOpening.h"
#include "movies/decode/FrameReader.h"
#include "support/Frames.h"
#include "support/Tools.h"

namespace {

using Bytes = std::vector<uint8_t>;

/// An artwork file around a picture: both headers, then the picture.
Bytes WrapArtwork(const Bytes& picture, uint32_t headerSize = 284, uint32_t itemHeader = 216) {
    ByteWriter file;
    file.BE32(headerSize).Text("itch").Zeros(16).Text("artw").Zeros(headerSize - 28);
    file.BE32(uint32_t(itemHeader + picture.size())).Text("item").BE32(itemHeader).Zeros(itemHeader - 12);
    return file.Bytes(picture).Take();
}

Bytes FirstPicture(const Movie& movie) {
    const auto reader = FrameReader::Open(movie);
    const std::optional<ReaderItem> item = reader->Read();
    Bytes picture;
    if (item) AppendPicture(picture, item->picture);
    EXPECT_FALSE(reader->Read()) << "one picture is all there is";
    return picture;
}

TEST(Artwork, PicturesAreMoviesOfOneFrame) {
    ScratchFolder folder;
    for (const std::string kind : {"png", "jpg", "bmp", "tiff"}) {
        SCOPED_TRACE(kind);
        const std::string path = folder / ("cover." + kind), wrapped = folder / (kind + ".ITC");
        const std::string layout = kind == "bmp" ? "-pix_fmt bgra " : "";
        RunFFmpeg("-f lavfi -i testsrc2=size=320x240 -frames:v 1 " + layout + path);
        const Bytes expected = FFmpegBytes("-i " + path + " -f rawvideo");

        const auto plain = NewMovieFromImageFile(TFSSpec(path), 0);
        ASSERT_TRUE(plain);
        EXPECT_EQ(plain->GetDuration(), 200);
        EXPECT_TRUE(SameBytes(FirstPicture(*plain), expected));

        WriteWholeFile(wrapped, WrapArtwork(ReadWholeFile(path)));
        const bool isArtwork = kind != "tiff";  // music libraries know the other three
        EXPECT_EQ(FindArtworkImage(TFSSpec(wrapped)).has_value(), isArtwork);
        std::unique_ptr<Movie> movie;
        ASSERT_EQ(OpenMovieFromSource(TFSSpec(wrapped), movie) == noErr, isArtwork);
        if (!isArtwork) continue;
        EXPECT_EQ(movie->GetDuration(), 40);
        BasicMovieInfo info;
        EXPECT_EQ(InspectMovie(*movie, info, true), noErr);
        EXPECT_EQ(std::pair(info.video.width, info.video.height), std::pair(320, 240));
        EXPECT_TRUE(SameBytes(FirstPicture(*movie), expected));
    }
}

TEST(Artwork, OtherLayoutsHoldNoPicture) {
    ScratchFolder folder;
    const TFSSpec file(folder / "cover.itc");
    Bytes picture(5000);
    picture[0] = 0xFF, picture[1] = 0xD8;
    const auto holdsPicture = [&](const Bytes& bytes) {
        WriteWholeFile(file.GetPOSIXPath(), bytes);
        return FindArtworkImage(file).has_value();
    };
    EXPECT_TRUE(holdsPicture(WrapArtwork(picture)));
    EXPECT_TRUE(holdsPicture(WrapArtwork(picture, 3780)));
    EXPECT_FALSE(holdsPicture(WrapArtwork(picture, 3889)));
    EXPECT_FALSE(holdsPicture(WrapArtwork(picture, 284, 204)));
    EXPECT_FALSE(holdsPicture(WrapArtwork(Bytes(5000))));
    Bytes cut = WrapArtwork(picture);
    cut.pop_back();
    EXPECT_FALSE(holdsPicture(cut));
    cut.resize(4095);
    EXPECT_FALSE(holdsPicture(cut));
    for (size_t i = 0; i < 300; ++i) {  // sizes that lie
        Bytes damaged = WrapArtwork(picture);
        damaged[i % 8 < 4 ? i % 4 : 284 + i % 12] = uint8_t(i);
        holdsPicture(damaged);
    }
    EXPECT_EQ(NewMovieFromImageFile(file, 0), nullptr);
}

}  // namespace
