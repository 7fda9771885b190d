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

}  // namespace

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
