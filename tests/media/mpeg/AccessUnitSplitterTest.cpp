#include "media/mpeg/AccessUnitSplitter.h"
#include "media/mpeg/splitting/StreamSplitter.h"
#include "support/Tools.h"

#include <algorithm>

/// Of a later slice the code alone makes decoders drop the picture before. Of the first one it is all that
/// there is, and an empty unit would tell them that the stream ends.
TEST(AccessUnitSplitter, LeavesOutTheCodeOfATornSliceButNoPicture) {
    const ScratchFolder folder;
    constexpr struct {
        const char *what, *name;
        OSType codec;
        const char* coding;
        uint8_t slice;
        bool isFirst = false, isFollowed = false;
    } kFilms[] = {
        {"MPEG-2", "film.m2v", FourCC("mpv "), "-c:v mpeg2video", 5},
        {"before another recording", "film.m2v", FourCC("mpv "), "-c:v mpeg2video", 5, false, true},
        {"H.264", "film.h264", FourCC("h264"), "-c:v libx264 -bf 0 -threads 1", 0x41, true},
    };
    for (const auto& [what, name, codec, coding, slice, isFirst, isFollowed] : kFilms) {
        SCOPED_TRACE(what);
        const std::string path = folder / name;
        RunFFmpeg("-f lavfi -i testsrc2=s=320x240:d=0.4 " + std::string(coding) + " " + path);
        const std::vector<uint8_t> next = ReadWholeFile(path);
        std::vector<uint8_t> film = next;
        const uint8_t code[] = {0, 0, 1, slice};
        film.erase(std::ranges::find_end(film, code).end() + 2, film.end());
        if (isFollowed) film.insert(film.end(), next.begin(), next.end());

        const auto splitter = AccessUnitSplitter::Create(codec);
        MPSPacket packet;
        packet.payload = film;
        packet.startsUnit = true;
        splitter->Add(packet);
        splitter->Finish();
        std::vector<std::vector<uint8_t>> units;
        while (splitter->HasUnit()) units.push_back(splitter->TakeUnit().bytes);
        ASSERT_EQ(units.size(), isFollowed ? 20u : 10u);
        const std::span<const uint8_t> torn = units[9];
        ASSERT_GE(torn.size(), 6u);
        EXPECT_EQ(std::ranges::equal(torn.last(6).first(4), code), isFirst);
    }
}

/// A recording may begin behind the configuration of its sound. What can't be decoded before the next one
/// takes its time all the same.
TEST(AccessUnitSplitter, CountsUnreadableFramesInTheTimeOfTheNextOne) {
    const ScratchFolder folder;
    const std::string path = folder / "sound.latm";
    RunFFmpeg("-f lavfi -i sine=d=0.5:r=48000 -c:a aac -smc-interval 5 -f latm " + path);
    const std::vector<uint8_t> sound = ReadWholeFile(path);
    const auto splitter = AccessUnitSplitter::Create(FourCC("loas"));
    MPSPacket packet;
    for (size_t at = 0, end, frame = 0; at < sound.size(); at = end, ++frame) {
        end = at + 3 + ((sound[at + 1] & 0x1F) << 8 | sound[at + 2]);
        packet.payload = std::span(sound).subspan(at, end - at);
        packet.pts = frame % 4 == 3 ? int64_t(frame) : 0;
        packet.startsUnit = packet.pts != 0;
        if (frame > 0) splitter->Add(packet);
    }
    splitter->Finish();
    std::vector<int64_t> timestamps;
    while (splitter->HasUnit()) timestamps.push_back(splitter->TakeUnit().pts);
    timestamps.resize(7);
    // From the sixth frame on, the third one of its packet.
    constexpr int64_t kDuration = 1024 * kTicksPerSecond / 48000;
    EXPECT_EQ(timestamps, (std::vector<int64_t>{3 + 2 * kDuration, 0, 7, 0, 0, 0, 11}));
}

TEST(StreamSplitter, KeepsThePictureBeforeEndlessGarbage) {
    const ScratchFolder folder;
    const std::string path = folder / "film.m2v";
    RunFFmpeg("-f lavfi -i testsrc2=s=320x240:d=0.4 -c:v mpeg2video " + path);
    const std::vector<uint8_t> film = ReadWholeFile(path), garbage(64 << 10, 0x55);
    StreamSplitter splitter(FourCC("mpv "));
    MPSPacket packet;
    packet.payload = film;
    splitter.Add(packet);
    packet.payload = garbage;
    int units = 0;
    for (int i = 0; i < 2100; ++i)
        for (splitter.Add(packet); splitter.HasUnit(); ++units) splitter.TakeUnit();
    EXPECT_EQ(units, 10);
    EXPECT_GT(splitter.GetUnknownBytes(), 0);
}
