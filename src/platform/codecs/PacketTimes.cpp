#include "platform/codecs/PacketTimes.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <bit>
#include <numeric>
#include <utility>

namespace platform {

void PacketTimes::Correct(AVPacket& packet) {
    for (int64_t* time : {&packet.pts, &packet.dts}) *time = Unwrap(*time);
    if (name_ == "asf") {
        FillLostTime(packet);
        DelayReorderedPicture(packet);
    }
    if (name_ == "ogg") {
        if (format_.streams[packet.stream_index]->codecpar->codec_type == AVMEDIA_TYPE_AUDIO)
            hasJumped_ ? ForgetGuessedTime(packet) : KeepBeforeZero(packet);
        FollowLastPicture(packet);
    }
    if (name_ == "mxf") {
        KeepBesideAudio(packet);
        ForgetDecodingTime(packet);
    }
    if (name_ == "dv") TakeFromPlace(packet);
    if (format_.start_time == AV_NOPTS_VALUE) CountPicture(packet);
}

/// DV frames are all equally long. The library counts those that it sees, and loses count in a hole.
void PacketTimes::TakeFromPlace(AVPacket& packet) {
    const AVStream& stream = *format_.streams[packet.stream_index];
    if (stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO && frameSize_ == 0) frameSize_ = packet.size;
    if (frameSize_ > 0 && packet.pos >= 0 && packet.duration == 1)
        packet.pts = packet.dts = packet.pos / frameSize_;
}

/// The library leaves bare H.264 and H.265 without any times.
void PacketTimes::CountPicture(AVPacket& packet) {
    if (packet.pts != AV_NOPTS_VALUE || packet.dts != AV_NOPTS_VALUE) return;
    packet.dts = counted_;
    counted_ += packet.duration;
}

void PacketTimes::NoteJump() {
    hasJumped_ = isBehindJump_ = true;
    firstPages_.clear();
    lastPictures_.clear();
    audioEnd_ = AV_NOPTS_VALUE;
    uncounted_ = counted_ = 0;
}

int64_t PacketTimes::Unwrap(int64_t time) const {
    constexpr int64_t kThousandHours = 3'600'000'000;  // in ASF's milliseconds
    if (name_ == "asf" && time >= kThousandHours) return time - kThousandHours;
    constexpr int64_t kLeast = int64_t(1) << 48;
    if (name_ != "ogg" || time < kLeast) return time;
    return time - int64_t(std::bit_floor(uint64_t(time) + uint64_t(time) / 2));
}

/// Behind a jump the library loses the time of the second picture of an ASF film with H.264.
void PacketTimes::FillLostTime(AVPacket& packet) {
    if (format_.streams[packet.stream_index]->codecpar->codec_type != AVMEDIA_TYPE_VIDEO) return;
    if (packet.dts == AV_NOPTS_VALUE && packet.pts == AV_NOPTS_VALUE && counted_ > 0) packet.dts = counted_;
    if (packet.dts != AV_NOPTS_VALUE) counted_ = packet.dts + packet.duration;
}

/// ASF files say when a picture is decoded. Where MPEG-4 reorders them they are shown later. Of its older
/// coding the library tells that only by leaving out the time of the first one.
void PacketTimes::DelayReorderedPicture(AVPacket& packet) {
    const AVStream& stream = *format_.streams[packet.stream_index];
    const AVCodecParameters& codec = *stream.codecpar;
    const AVRational rate = stream.avg_frame_rate.num > 0 ? stream.avg_frame_rate : stream.r_frame_rate;
    const bool isOlder = codec.codec_id == AV_CODEC_ID_MPEG4;
    if (rate.num < 1 || !(isOlder || codec.codec_id == AV_CODEC_ID_H264)) return;
    const int frames = isOlder ? packet.pts == AV_NOPTS_VALUE : codec.video_delay;
    const int known = displayDelays_.try_emplace(packet.stream_index, frames).first->second;
    const int64_t delay = av_rescale_q(known, av_inv_q(rate), stream.time_base);
    for (int64_t* time : {&packet.pts, &packet.dts})
        if (*time != AV_NOPTS_VALUE) *time += delay;
}

/// An Ogg page tells when it ends, so after a jump nothing tells the times of the first one. The library
/// makes them up.
void PacketTimes::ForgetGuessedTime(AVPacket& packet) {
    const auto page = firstPages_.try_emplace(packet.stream_index, packet.pos).first;
    if (packet.pos <= page->second) packet.pts = packet.dts = AV_NOPTS_VALUE;
}

/// Where an Ogg film was cut without coding it anew, the first pages of its audio may end before 0. The
/// library lets them begin there.
void PacketTimes::KeepBeforeZero(AVPacket& packet) {
    const auto [entry, isFirst] = earlyPages_.try_emplace(packet.stream_index);
    Page& page = entry->second;
    if (isFirst || (page.end < 0 && packet.pos > page.position))
        page = {packet.pos, ReadEndOfOggPage(packet.pos)};
    if (page.end < 0) packet.pts = packet.dts = page.end - packet.duration;
}

/// Where an Ogg film was joined from pieces without coding it anew, all pages of the next piece's pictures
/// may tell the same end, or those of a later piece an earlier one. Theora's pictures are equally long, and
/// none is left out.
void PacketTimes::FollowLastPicture(AVPacket& packet) {
    const AVCodecID codec = format_.streams[packet.stream_index]->codecpar->codec_id;
    if (codec != AV_CODEC_ID_THEORA || packet.pts == AV_NOPTS_VALUE) return;
    const auto [entry, isFirst] = lastPictures_.try_emplace(packet.stream_index);
    Picture& last = entry->second;
    if (isFirst) {
        last = {{packet.pos, ReadEndOfOggPage(packet.pos)}, packet.pts, false, {}};
    } else if (packet.pos != last.page.position) {
        const Page page{packet.pos, ReadEndOfOggPage(packet.pos)};
        if (page.end != 0 && page.end == last.page.end)
            last.isCounted = last.isCounted || IsStuckAt(page, last.stretch);
        else if (!(packet.flags & AV_PKT_FLAG_KEY))
            last.isCounted = false;  // left over from a piece before
        last.page = page;
    }
    if (last.isCounted) packet.pts = packet.dts = last.time + packet.duration;
    last.time = std::max(last.time, packet.pts);
}

/// Pictures that lie before a cut share their time with the first one behind it. They end before the next key
/// picture. What was found holds for all pages up to there.
bool PacketTimes::IsStuckAt(const Page& first, Stretch& stretch) const {
    if (first.end != stretch.end || first.position >= stretch.until) {
        stretch = {first.end, first.position, false};
        FollowStretch(stretch);
    }
    return stretch.isStuck;
}

void PacketTimes::FollowStretch(Stretch& stretch) const {
    constexpr int kHeader = 27, kSerial = 14;
    constexpr uint8_t kContinued = 1, kNoKeyPicture = 0xC0;
    const int64_t start = stretch.until;
    for (uint32_t serial = 0; !stretch.isStuck;) {
        const int64_t position = stretch.until;
        uint8_t bytes[kHeader + 255 + 1] = {};
        const bool isEnd = source_.readAt(bytes, sizeof bytes, position) < kHeader;
        if (!isEnd && AV_RL32(bytes) != AV_RL32("OggS")) return;
        if (position == start) serial = AV_RL32(bytes + kSerial);
        const uint8_t* const data = bytes + kHeader + bytes[kHeader - 1];
        stretch.until = std::accumulate<const uint8_t*>(bytes + kHeader, data, position + (data - bytes));
        if (!isEnd && AV_RL32(bytes + kSerial) != serial) continue;
        const int64_t end = isEnd ? 0 : ReadEndOfOggPage(position);
        if (end != 0 && end != stretch.end) return;
        stretch.isStuck =
            isEnd || (data > bytes + kHeader && !(bytes[5] & kContinued) && !(*data & kNoKeyPicture));
    }
}

/// In the stream's time base; 0 where no packet ends.
int64_t PacketTimes::ReadEndOfOggPage(int64_t page) const {
    constexpr int64_t kGranulePosition = 6;
    uint8_t bytes[8];
    if (source_.readAt(bytes, sizeof bytes, page + kGranulePosition) != sizeof bytes) return 0;
    const auto end = int64_t(AV_RL64(bytes));
    return end == -1 ? 0 : std::max(end, INT64_MIN / 2);
}

/// An MXF file's index may leave out how pictures are reordered. The library then says that each is shown
/// when it is decoded; otherwise it has the first one decoded earlier than that.
void PacketTimes::ForgetDecodingTime(AVPacket& packet) {
    if (!format_.streams[packet.stream_index]->codecpar->video_delay) return;
    // Behind a jump it may say so of the first picture in any file.
    const bool isFirst = std::exchange(isBehindJump_, false) && !tellsOrder_.contains(packet.stream_index);
    if (isFirst && packet.pts == packet.dts) return;
    const auto stream = tellsOrder_.try_emplace(packet.stream_index, packet.pts != packet.dts).first;
    if (!stream->second) packet.pts = AV_NOPTS_VALUE;
}

/// Where an MXF file's index was damaged, the library counts pictures on from those before, or leaves those
/// of H.264 without times. The audio that lies beside them has the right ones.
void PacketTimes::KeepBesideAudio(AVPacket& packet) {
    const AVStream& stream = *format_.streams[packet.stream_index];
    const auto toMicroseconds = [&](int64_t time) {
        return av_rescale_q(time, stream.time_base, AV_TIME_BASE_Q);
    };
    const bool isVideo = stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO;
    if (isVideo && packet.dts == AV_NOPTS_VALUE && packet.pts == AV_NOPTS_VALUE) packet.dts = counted_;
    if (packet.dts == AV_NOPTS_VALUE) return;
    if (isVideo) counted_ = packet.dts + packet.duration;
    if (stream.codecpar->codec_type == AVMEDIA_TYPE_AUDIO)
        audioEnd_ = toMicroseconds(packet.dts + packet.duration);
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

}  // namespace platform
