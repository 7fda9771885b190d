#include "movies/packets/OnePassSource.h"

#include <gtest/gtest.h>

namespace {

/// 100 seconds of pictures, whose sound breaks off after 30.
class FilmThatFallsSilent : public OnePassSource {
public:
    FilmThatFallsSilent() {
        for (const StreamKind kind : {StreamKind::Video, StreamKind::Audio})
            streams_.push_back({kind, {}, nullptr});
    }
    int64_t GetDuration() const override { return kPackets / 2 * kReaderTimeScale; }

    int fetched = 0;

private:
    static constexpr int64_t kPackets = 200;

    void JumpTo(int64_t time) override { next_ = 2 * (time / kReaderTimeScale); }

    bool Fetch(SourcePacket& packet) override {
        constexpr int64_t kSilence = 30;
        if (next_ % 2 == 1 && next_ / 2 >= kSilence) ++next_;
        if (next_ >= kPackets) return false;
        ++fetched;
        packet = {};
        packet.stream = size_t(next_ % 2);
        packet.packet.pts = packet.packet.dts = next_++ / 2 * kReaderTimeScale;
        packet.packet.key = true;
        return true;
    }

    int64_t next_ = 0;
};

/// Ten pictures a second, with a pause after so many.
class FilmWithPauses : public OnePassSource {
public:
    FilmWithPauses(int64_t packets, int64_t pauseSeconds, bool hasAudio = false, int64_t between = 100)
        : packets_(packets), pause_(pauseSeconds * kReaderTimeScale), between_(between) {
        streams_.push_back({StreamKind::Video, {}, nullptr});
        if (hasAudio) streams_.push_back({StreamKind::Audio, {}, nullptr});
    }
    int64_t GetDuration() const override { return GetTime(packets_); }

    static constexpr int64_t kStep = kReaderTimeScale / 10;
    bool isSteady = false;

private:
    bool HasSteadyTimes() const override { return isSteady; }
    int64_t GetTime(int64_t packet) const { return packet * kStep + packet / between_ * pause_; }
    void JumpTo(int64_t time) override {
        for (next_ = 0; GetTime(next_ + 1) <= time;) ++next_;
    }
    bool Fetch(SourcePacket& packet) override {
        if (next_ >= packets_) return false;
        packet = {};
        packet.packet.pts = packet.packet.dts = GetTime(next_++);
        packet.packet.duration = kStep;
        packet.packet.key = true;
        return true;
    }

    const int64_t packets_, pause_, between_;
    int64_t next_ = 0;
};

/// After its start it has no key picture any more.
class FilmWithoutFurtherKeys : public PacketSource {
public:
    FilmWithoutFurtherKeys() { streams_.push_back({StreamKind::Video, {}, nullptr}); }
    int64_t GetDuration() const override { return kPackets * kReaderTimeScale; }
    void Start(const ReaderTimeRange& range) override { next_ = range.start / kReaderTimeScale; }
    bool Read(SourcePacket& packet) override {
        constexpr int64_t kPacketSize = 1 << 20;
        if (next_ >= kPackets) return false;
        ++packetsRead;
        packet = {};
        packet.packet.position = next_++ * kPacketSize;
        return true;
    }

    int64_t packetsRead = 0;

private:
    static constexpr int64_t kPackets = 10'000;

    int64_t next_ = 0;
};

}  // namespace

TEST(PacketSource, LooksForAKeyPictureInTheMiddleNotUpToTheEnd) {
    FilmWithoutFurtherKeys film;
    EXPECT_TRUE(film.ReadNear(0.5, StreamKind::Video).empty());
    EXPECT_LT(film.packetsRead, 100);
}

TEST(OnePassSource, GoesOnBehindAPauseOfHoursWhereverReadingBegins) {
    constexpr int64_t kPackets = 120;
    FilmWithPauses film(kPackets, 7200);
    for (const int64_t start : {0, 50, 110}) {
        film.Start({start * film.kStep, kMaxReaderTime});
        std::vector<int64_t> times;
        for (SourcePacket packet; film.Read(packet);) times.push_back(packet.packet.pts / film.kStep);
        ASSERT_FALSE(times.empty());
        EXPECT_LE(times.front(), start);
        EXPECT_EQ(times.back(), kPackets - 1);
        EXPECT_EQ(int64_t(times.size()), kPackets - times.front());
    }
}

TEST(OnePassSource, LeavesOutThePausesOfAFilmOfDaysThatHasSound) {
    constexpr int64_t kPackets = 10'000, kPause = 3000, kAllPauses = (kPackets / 100 - 1) * kPause;
    for (const auto& [hasAudio, isSteady] : {std::pair(true, false), {true, true}, {false, false}}) {
        SCOPED_TRACE(hasAudio);
        FilmWithPauses film(kPackets, kPause, hasAudio);
        film.isSteady = isSteady;
        film.Start({0, kMaxReaderTime});
        int64_t count = 0, end = 0;
        for (SourcePacket packet; film.Read(packet); ++count) end = packet.packet.pts;
        EXPECT_EQ(count, kPackets);
        EXPECT_EQ(end, (kPackets - 1) * film.kStep + (hasAudio ? 0 : kAllPauses * kReaderTimeScale));
        EXPECT_EQ(film.GetDamage().pauseTime, hasAudio ? kAllPauses * kReaderTimeScale : 0);
    }
}

TEST(OnePassSource, KeepsAllPicturesOfAFilmOfDaysThatPausesBehindEachOfThem) {
    constexpr int64_t kPackets = 70;
    FilmWithPauses film(kPackets, 3000, true, 1);
    film.Start({0, kMaxReaderTime});
    std::vector<int64_t> times;
    for (SourcePacket packet; film.Read(packet);) times.push_back(packet.packet.pts / film.kStep);
    ASSERT_EQ(int64_t(times.size()), kPackets);
    EXPECT_EQ(times.back(), kPackets - 1);
}

TEST(OnePassSource, LooksOnlyOnceForSoundThatHasBrokenOff) {
    FilmThatFallsSilent film;
    const auto read = [&](int64_t start) {
        film.fetched = 0;
        film.Start({start * kReaderTimeScale, (start + 1) * kReaderTimeScale});
        int audio = 0;
        for (SourcePacket packet; film.Read(packet);) audio += packet.stream == 1 && !packet.isEnd;
        return audio;
    };
    read(40);
    EXPECT_GT(film.fetched, 50);
    for (const int64_t start : {50, 60}) {
        read(start);
        EXPECT_LT(film.fetched, 25) << start;
    }
    EXPECT_GE(read(20), 1);
}
