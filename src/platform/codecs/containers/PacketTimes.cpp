#include "platform/codecs/containers/PacketTimes.h"

#include "platform/codecs/containers/ASFPacketTimes.h"
#include "platform/codecs/containers/OggPacketTimes.h"

#include <algorithm>
#include <deque>
#include <map>
#include <optional>
#include <string_view>
#include <utility>

namespace platform {
namespace {

/// DV frames are all equally long. The library counts those that it sees, and loses count in a hole.
class DVPacketTimes : public PacketTimes {
public:
    using PacketTimes::PacketTimes;

private:
    void Mend(AVPacket& packet) override {
        const AVRational tick = StreamOf(packet).time_base;
        if (KindOf(packet) == AVMEDIA_TYPE_VIDEO && frameSize_ == 0 && packet.duration > 0) {
            frameSize_ = packet.size;
            frameLength_ = av_mul_q({int(packet.duration), 1}, tick);
        }
        if (frameSize_ > 0 && packet.pos >= 0)
            packet.pts = packet.dts = av_rescale_q(packet.pos / frameSize_, frameLength_, tick);
    }

    int frameSize_ = 0;
    AVRational frameLength_ = {};
};

class MXFPacketTimes : public PacketTimes {
public:
    using PacketTimes::PacketTimes;

    void NoteJump() override {
        PacketTimes::NoteJump();
        isBehindJump_ = true;
        audio_.reset();
        uncertain_.clear();
        uncounted_ = 0;
        jump_.reset();
        shifts_.clear();
    }

    void NoteJumpTo(int64_t picture, const AVStream& stream) override {
        NoteJump();
        counted_ = picture;
        jump_ = {picture, stream.time_base};
    }

    /// The audio of a picture's moment comes behind it.
    bool AwaitsMore(const Packet& next) const override {
        return audioLead_ && !isAudioLast_ && uncertain_.size() == 1 && uncertain_[0] == next.position;
    }

    /// Where a file's index was damaged, the library counts pictures on from those before, or leaves those of
    /// H.264 without times. The audio that lies beside them has the right ones.
    void Complete(Packet& next) override {
        if (uncertain_.empty() || uncertain_[0] != next.position) return;
        uncertain_.pop_front();
        if (!audioLead_ || !audio_) return;
        const AVRational timeBase = StreamOf(next).time_base;
        const int64_t here = (isAudioLast_ ? audio_->start : audio_->end) - *audioLead_,
                      late = here - av_rescale_q(next.dts + uncounted_, timeBase, AV_TIME_BASE_Q);
        if (late > AV_TIME_BASE / 2) uncounted_ += av_rescale_q(late, AV_TIME_BASE_Q, timeBase);
        next.dts += uncounted_;
    }

private:
    void Mend(AVPacket& packet) override {
        if (jump_ && packet.dts != AV_NOPTS_VALUE) CountFromJump(packet);
        CompareWithAudio(packet);
        ForgetDecodingTime(packet);
    }

    /// The library counts on from the last packet that it read, or from 0.
    void CountFromJump(AVPacket& packet) {
        const int64_t time = av_rescale_q(jump_->picture, jump_->timeBase, StreamOf(packet).time_base),
                      start = std::clamp<int64_t>(time, 0, INT64_MAX / 4);  // whatever the file counts in
        const int64_t shift = shifts_.try_emplace(packet.stream_index, start - packet.dts).first->second;
        packet.dts += shift;
        if (packet.pts != AV_NOPTS_VALUE) packet.pts += shift;
    }

    void CompareWithAudio(AVPacket& packet) {
        const AVMediaType kind = KindOf(packet);
        const bool isVideo = kind == AVMEDIA_TYPE_VIDEO;
        if (isVideo && packet.dts == AV_NOPTS_VALUE && packet.pts == AV_NOPTS_VALUE) packet.dts = counted_;
        if (packet.dts == AV_NOPTS_VALUE) return;
        isAudioLast_ = kind == AVMEDIA_TYPE_AUDIO;
        const AVRational timeBase = StreamOf(packet).time_base;
        const int64_t start = av_rescale_q(packet.dts, timeBase, AV_TIME_BASE_Q),
                      end = av_rescale_q(packet.dts + packet.duration, timeBase, AV_TIME_BASE_Q);
        if (isAudioLast_) audio_ = {start, end};
        if (!isVideo) return;
        counted_ = packet.dts + packet.duration;
        if (packet.pts == AV_NOPTS_VALUE) return uncertain_.push_back(packet.pos);
        uncounted_ = 0;
        if (audio_) audioLead_ = audio_->end - start;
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
    struct Stretch {
        int64_t start, end;
    };
    std::optional<Stretch> audio_;      // of the last packet, in microseconds
    std::optional<int64_t> audioLead_;  // before the pictures beside it
    bool isAudioLast_ = false;          // of the packets read so far
    std::deque<int64_t> uncertain_;     // the places of pictures whose times the audio tells
    int64_t uncounted_ = 0;             // in the pictures' time base
    struct Jump {
        int64_t picture;
        AVRational timeBase;
    };
    std::optional<Jump> jump_;       // where the library doesn't know the place
    std::map<int, int64_t> shifts_;  // behind it, by stream: what its times lack
};

}  // namespace

std::unique_ptr<PacketTimes> PacketTimes::Make(const AVFormatContext& format, const ByteSource& source) {
    const std::string_view name = format.iformat->name;
    if (name == "asf") return std::make_unique<ASFPacketTimes>(format, source);
    if (name == "dv") return std::make_unique<DVPacketTimes>(format);
    if (name == "mxf") return std::make_unique<MXFPacketTimes>(format);
    if (name == "ogg") return std::make_unique<OggPacketTimes>(format, source);
    return std::make_unique<PacketTimes>(format);
}

void PacketTimes::Correct(AVPacket& packet) {
    for (int64_t* time : {&packet.pts, &packet.dts}) *time = Unwrap(*time);
    Mend(packet);
    // The library leaves raw H.264 and H.265 without any times.
    const bool hasTime = packet.pts != AV_NOPTS_VALUE || packet.dts != AV_NOPTS_VALUE;
    if (hasTime || format_.start_time != AV_NOPTS_VALUE) return;
    packet.dts = counted_;
    counted_ += packet.duration;
}

}  // namespace platform
