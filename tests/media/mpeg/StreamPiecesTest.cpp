#include "media/mpeg/StreamPieces.h"
#include "support/Tools.h"

TEST(StreamPieces, OnlyWhatFollowsGoesOn) {
    const ScratchFolder folder;
    for (const std::string type : {".ts", ".mpg"}) {
        const std::string film = folder / ("film" + type);
        RunFFmpeg("-f lavfi -i testsrc2=s=320x240:d=6 -f lavfi -i sine=d=6 -c:v mpeg2video -c:a mp2 " + film);
        const std::vector<uint8_t> bytes = ReadWholeFile(film);
        const auto piece = [&](double start, double end) {
            const TFSSpec location(folder / (std::to_string(start) + "-" + std::to_string(end) + type));
            const auto at = [&](double part) {
                return bytes.begin() + ptrdiff_t(double(bytes.size()) * part);
            };
            WriteWholeFile(location.GetPOSIXPath(), {at(start), at(end)});
            return location;
        };
        const TFSSpec first = piece(0, 0.3), second = piece(0.3, 0.6), third = piece(0.6, 1);
        EXPECT_TRUE(IsContinuedBy(first, second)) << type;
        EXPECT_TRUE(IsContinuedBy(second, third)) << type;
        EXPECT_FALSE(IsContinuedBy(first, third)) << type;
        EXPECT_FALSE(IsContinuedBy(second, first)) << type;
        EXPECT_FALSE(IsContinuedBy(first, first)) << type;
        EXPECT_FALSE(IsContinuedBy(first, piece(0.302, 0.6))) << type << ": some packets are missing";
    }
}

TEST(StreamPieces, PiecesThatAreStreamsOfTheirOwnGoOn) {
    const ScratchFolder folder;
    RunFFmpeg("-f lavfi -i testsrc2=s=320x240:d=6 -c:v mpeg2video -bf 2 -f segment -segment_time 2 " +
              folder / "%d.ts");
    const TFSSpec first(folder / "0.ts"), second(folder / "1.ts"), third(folder / "2.ts");
    EXPECT_TRUE(IsContinuedBy(first, second));
    EXPECT_TRUE(IsContinuedBy(second, third));
    EXPECT_FALSE(IsContinuedBy(first, third));
}

TEST(StreamPieces, RawStreamsGoOnWithinAPicture) {
    const ScratchFolder folder;
    for (const std::string type : {".m2v", ".h264"}) {
        const std::string film = folder / ("film" + type);
        // With as many threads on all machines, as their number changes the film, and pieces may fit by
        // chance.
        RunFFmpeg("-f lavfi -i testsrc2=s=320x240:d=6 -threads 1 -coder 0 -bf 2 " + film);
        const std::vector<uint8_t> bytes = ReadWholeFile(film);
        const auto piece = [&](size_t start, size_t end) {
            const TFSSpec location(folder / (std::to_string(start) + type));
            WriteWholeFile(location.GetPOSIXPath(),
                           {bytes.begin() + ptrdiff_t(start), bytes.begin() + ptrdiff_t(end)});
            return location;
        };
        const size_t third = bytes.size() / 3;
        const TFSSpec whole(film), first = piece(0, third), second = piece(third, 2 * third),
                                   last = piece(2 * third, bytes.size());
        const auto goesOn = [](std::initializer_list<TFSSpec> pieces) {
            return GoesOnInPicture({pieces.begin(), pieces.size()});
        };
        EXPECT_TRUE(goesOn({first, second})) << type;
        EXPECT_TRUE(goesOn({first, second, last})) << type;
        EXPECT_FALSE(goesOn({first, last})) << type;
        EXPECT_FALSE(goesOn({first, piece(third + 99, 2 * third)})) << type << ": some bytes are missing";
        EXPECT_FALSE(goesOn({first, whole})) << type;
        EXPECT_FALSE(goesOn({whole, second})) << type;
        EXPECT_FALSE(goesOn({whole, whole})) << type;
    }
}
