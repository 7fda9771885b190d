#include "platform/codecs/PacketTimes.h"

#include "platform/codecs/OggPacketTimes.h"

#include <algorithm>
#include <deque>
#include <map>
#include <string_view>
#include <utility>

namespace platform {
namespace {

/// Gives pictures whose file only tells when they are decoded the times at which they are shown: a decoder
/// shows one when it gets the one that stands `delay` behind it.
class DecodingClock {
public:
    DecodingClock(int delay, int64_t frameDuration)
        : delay_(size_t(std::max(delay, 0))), lastStep_(frameDuration), usualStep_(frameDuration) {}

    void Restart() {
        times_.clear();
        hasLast_ = false;
        lost_ = 0;
    }

    /// AV_NOPTS_VALUE for a time that was lost: the next one tells about when it was.
    void Add(int64_t time) {
        if (time == AV_NOPTS_VALUE) {
            ++lost_;
            return;
        }
        for (; lost_ > 0; --lost_) Push(hasLast_ ? last_ + (time - last_) / (lost_ + 1) : time);
        Push(time);
    }

    bool AwaitsMore() const { return times_.size() <= delay_; }

    int64_t TakeShownTime() {
        // Behind the last ones none stands. They follow in the usual steps.
        const int64_t time =
            AwaitsMore() ? last_ + int64_t(delay_ + 1 - times_.size()) * usualStep_ : times_[delay_];
        if (!times_.empty()) times_.pop_front();
        return time;
    }

private:
    void Push(int64_t time) {
        if (hasLast_) {
            const int64_t step = std::max<int64_t>(time - last_, 0);
            usualStep_ = std::min(step, std::exchange(lastStep_, step));  // one of them may be a pause
        }
        hasLast_ = true;
        last_ = time;
        times_.push_back(time);
    }

    const size_t delay_;
    std::deque<int64_t> times_;  // from the next picture on
    bool hasLast_ = false;
    int64_t last_ = 0, lastStep_, usualStep_;
    int lost_ = 0;
};

class ASFPacketTimes : public PacketTimes {
public:
    using PacketTimes::PacketTimes;

    /// Some writers count pictures from 1000 hours on.
    int64_t Unwrap(int64_t time) const override {
        constexpr int64_t kThousandHours = 3'600'000'000;  // in milliseconds
        return time >= kThousandHours ? time - kThousandHours : time;
    }

    void NoteJump() override {
        lastPlace_ = -1;
        for (auto& [stream, clock] : clocks_) clock.Restart();
    }

    bool AwaitsMore(const Packet& next) const override {
        const auto clock = clocks_.find(next.stream);
        return clock != clocks_.end() && clock->second.AwaitsMore();
    }

    void Complete(Packet& next) override {
        const auto clock = clocks_.find(next.stream);
        if (clock == clocks_.end()) return;
        next.dts = clock->second.TakeShownTime();
        if (next.pts != kNoTime) next.pts = next.dts;
    }

private:
    /// Behind a jump the library loses the time and the place of the second picture of a film with H.264.
    void Mend(AVPacket& packet) override {
        if (!TellsOnlyDecoding(packet)) return;
        if (packet.pos < 0) packet.pos = lastPlace_;
        lastPlace_ = packet.pos;
        const int delay = StreamOf(packet).codecpar->video_delay;
        clocks_.try_emplace(packet.stream_index, delay, packet.duration).first->second.Add(packet.dts);
    }

    /// Files with MPEG-4 do, whether its part 2 or H.264.
    bool TellsOnlyDecoding(const AVPacket& packet) const {
        const AVCodecID codec = StreamOf(packet).codecpar->codec_id;
        return codec == AV_CODEC_ID_H264 || codec == AV_CODEC_ID_MPEG4;
    }

    std::map<int, DecodingClock> clocks_;  // by stream
    int64_t lastPlace_ = -1;               // of such pictures
};

/// DV frames are all equally long. The library counts those that it sees, and loses count in a hole.
class DVPacketTimes : public PacketTimes {
public:
    using PacketTimes::PacketTimes;

private:
    void Mend(AVPacket& packet) override {
        if (KindOf(packet) == AVMEDIA_TYPE_VIDEO && frameSize_ == 0) frameSize_ = packet.size;
        if (frameSize_ > 0 && packet.pos >= 0 && packet.duration == 1)
            packet.pts = packet.dts = packet.pos / frameSize_;
    }

    int frameSize_ = 0;
};

class MXFPacketTimes : public PacketTimes {
public:
    using PacketTimes::PacketTimes;

    void NoteJump() override {
        PacketTimes::NoteJump();
        isBehindJump_ = true;
        audioEnd_ = AV_NOPTS_VALUE;
        uncounted_ = 0;
    }

private:
    void Mend(AVPacket& packet) override {
        KeepBesideAudio(packet);
        ForgetDecodingTime(packet);
    }

    /// Where a file's index was damaged, the library counts pictures on from those before, or leaves those of
    /// H.264 without times. The audio that lies beside them has the right ones.
    void KeepBesideAudio(AVPacket& packet) {
        const AVStream& stream = StreamOf(packet);
        const auto toMicroseconds = [&](int64_t time) {
            return av_rescale_q(time, stream.time_base, AV_TIME_BASE_Q);
        };
        const bool isVideo = KindOf(packet) == AVMEDIA_TYPE_VIDEO;
        if (isVideo && packet.dts == AV_NOPTS_VALUE && packet.pts == AV_NOPTS_VALUE) packet.dts = counted_;
        if (packet.dts == AV_NOPTS_VALUE) return;
        if (isVideo) counted_ = packet.dts + packet.duration;
        if (KindOf(packet) == AVMEDIA_TYPE_AUDIO) audioEnd_ = toMicroseconds(packet.dts + packet.duration);
        if (!isVideo || audioEnd_ == AV_NOPTS_VALUE) return;
        if (packet.pts != AV_NOPTS_VALUE) {
            audioLead_ = audioEnd_ - toMicroseconds(packet.dts);
            return;
        }
        if (audioLead_ == AV_NOPTS_VALUE) return;
        const int64_t late = audioEnd_ - audioLead_ - toMicroseconds(packet.dts + uncounted_);
        if (late > AV_TIME_BASE / 2) uncounted_ += av_rescale_q(late, AV_TIME_BASE_Q, stream.time_base);
        packet.dts += uncounted_;
    }

    /// A file's index may leave out how pictures are reordered. The library then says that each is shown when
    /// it is decoded; otherwise it has the first one decoded earlier than that.
    void ForgetDecodingTime(AVPacket& packet) {
        if (!StreamOf(packet).codecpar->video_delay) return;
        // Behind a jump it may say so of the first picture in any file.
        const bool isFirst =
            std::exchange(isBehindJump_, false) && !tellsOrder_.contains(packet.stream_index);
        if (isFirst && packet.pts == packet.dts) return;
        const auto stream = tellsOrder_.try_emplace(packet.stream_index, packet.pts != packet.dts).first;
        if (!stream->second) packet.pts = AV_NOPTS_VALUE;
    }

    bool isBehindJump_ = false;       // the next picture
    std::map<int, bool> tellsOrder_;  // by stream: whether its pictures' order is known
    int64_t audioEnd_ = AV_NOPTS_VALUE, audioLead_ = AV_NOPTS_VALUE;  // in microseconds
    int64_t uncounted_ = 0;                                           // in the pictures' time base
};

}  // namespace

std::unique_ptr<PacketTimes> PacketTimes::Make(const AVFormatContext& format, const ByteSource& source) {
    const std::string_view name = format.iformat->name;
    if (name == "asf") return std::make_unique<ASFPacketTimes>(format);
    if (name == "dv") return std::make_unique<DVPacketTimes>(format);
    if (name == "mxf") return std::make_unique<MXFPacketTimes>(format);
    if (name == "ogg") return std::make_unique<OggPacketTimes>(format, source);
    return std::make_unique<PacketTimes>(format);
}

void PacketTimes::Correct(AVPacket& packet) {
    for (int64_t* time : {&packet.pts, &packet.dts}) *time = Unwrap(*time);
    Mend(packet);
    // The library leaves bare H.264 and H.265 without any times.
    const bool hasTime = packet.pts != AV_NOPTS_VALUE || packet.dts != AV_NOPTS_VALUE;
    if (hasTime || format_.start_time != AV_NOPTS_VALUE) return;
    packet.dts = counted_;
    counted_ += packet.duration;
}

}  // namespace platform
