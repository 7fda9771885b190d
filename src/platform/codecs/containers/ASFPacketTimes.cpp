#include "platform/codecs/containers/ASFPacketTimes.h"

#include "platform/codecs/containers/ASFPackets.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace platform {
namespace {

bool HasTelevisionTimes(const ByteSource& source) {
    constexpr uint8_t kTimesOfSamples[] = {0x2A, 0xC0, 0x3C, 0xFD, 0xDB, 0x06, 0xFA, 0x4C,
                                           0x80, 0x1C, 0x72, 0x12, 0xD3, 0x87, 0x45, 0xE4};
    std::vector<uint8_t> head(64 << 10);
    head.resize(size_t(std::max<int64_t>(source.readAt(head.data(), head.size(), 0), 0)));
    return !std::ranges::search(head, kTimesOfSamples).empty();
}

}  // namespace

DecodingClock::DecodingClock(int delay, int64_t frameDuration)
    : delay_(std::max(delay, 0)), lastStep_(frameDuration), usualStep_(frameDuration) {}

void DecodingClock::Add(int64_t time) {
    if (time == AV_NOPTS_VALUE) {
        ++lost_;
        return;
    }
    for (; lost_ > 0; --lost_) Push(hasLast_ ? last_ + (time - last_) / (lost_ + 1) : time);
    Push(time);
}

void DecodingClock::Push(int64_t time) {
    if (hasLast_) {
        const int64_t step = std::max<int64_t>(time - last_, 0);
        const int64_t before = std::exchange(lastStep_, step);
        usualStep_ = before > 0 ? std::min(step, before) : step;  // one of them may be a pause
    }
    hasLast_ = true;
    last_ = time;
    if (waiting_ < delay_)
        ++waiting_;
    else
        shown_.push_back(time);
}

void DecodingClock::EndStretch() {
    for (; lost_ > 0; --lost_) Push(last_ + usualStep_);
    for (; waiting_ > 0; --waiting_) shown_.push_back(last_ + (delay_ - waiting_ + 1) * usualStep_);
    hasLast_ = false;
}

int64_t DecodingClock::TakeShownTime() {
    if (shown_.empty()) EndStretch();
    const int64_t time = shown_.front();
    shown_.pop_front();
    return time;
}

ASFPacketTimes::ASFPacketTimes(const AVFormatContext& format, const ByteSource& source)
    : PacketTimes(format),
      overrun_(format.start_time != AV_NOPTS_VALUE && format.start_time < 0 ? int64_t(1) << 32 : 0),
      packetSize_(format.packet_size),
      source_(source),
      isTelevision_(HasTelevisionTimes(source)) {}

/// Some writers count pictures from 1000 hours on.
int64_t ASFPacketTimes::Unwrap(int64_t time) const {
    constexpr int64_t kThousandHours = 3'600'000'000;  // in milliseconds
    if (time == AV_NOPTS_VALUE) return time;
    return time >= kThousandHours ? time - kThousandHours : time + overrun_;
}

void ASFPacketTimes::NoteJump() {
    for (auto& [stream, pictures] : pictures_) {
        pictures.clock.Restart();
        pictures.places = 0;
    }
}

bool ASFPacketTimes::AwaitsMore(const Packet& next) const {
    const auto pictures = pictures_.find(next.stream);
    return pictures != pictures_.end() && pictures->second.clock.AwaitsMore();
}

void ASFPacketTimes::Complete(Packet& next) {
    const auto pictures = pictures_.find(next.stream);
    if (pictures == pictures_.end()) return;
    next.dts = pictures->second.clock.TakeShownTime();
    if (next.pts != kNoTime) next.pts = next.dts;
}

/// Microsoft's own codings have both times.
bool ASFPacketTimes::TellsOnlyDecoding(const AVStream& stream) const {
    constexpr AVCodecID kCodecs[] = {AV_CODEC_ID_H264, AV_CODEC_ID_MPEG4, AV_CODEC_ID_MPEG2VIDEO,
                                     AV_CODEC_ID_MPEG1VIDEO};
    return !isTelevision_ && std::ranges::count(kCodecs, stream.codecpar->codec_id) > 0;
}

void ASFPacketTimes::Mend(AVPacket& packet) {
    const AVStream& stream = StreamOf(packet);
    if (!TellsOnlyDecoding(stream)) return;
    const DecodingClock clock(stream.codecpar->video_delay, packet.duration);
    Pictures& pictures = pictures_.try_emplace(packet.stream_index, Pictures{clock}).first->second;
    // Behind a jump the library loses the time and the place of the second picture of a film with H.264.
    if (packet.pos < 0) packet.pos = pictures.place;
    if (FollowsHole(packet, pictures)) pictures.clock.EndStretch();
    pictures.clock.Add(packet.dts);
}

/// Pictures are numbered, and their numbers go on behind a pause.
bool ASFPacketTimes::FollowsHole(const AVPacket& packet, Pictures& pictures) const {
    const uint8_t expected = ++pictures.number;
    if (std::exchange(pictures.place, packet.pos) == packet.pos) return false;
    const int number = ReadFirstNumber(packet.pos, StreamOf(packet).id);
    pictures.number = uint8_t(number);
    constexpr int kUncertain = 3;  // a jump may lead to any picture in a data packet
    return ++pictures.places > kUncertain && number != expected;
}

/// The low byte of the number that the stream's first picture in the data packet there has; -1 for none.
int ASFPacketTimes::ReadFirstNumber(int64_t place, int stream) const {
    constexpr size_t kMaxSize = 64 << 10;
    std::vector<uint8_t> bytes(std::min(packetSize_, kMaxSize));
    bytes.resize(size_t(std::max<int64_t>(source_.readAt(bytes.data(), bytes.size(), place), 0)));
    for (const ASFPacket::Payload& payload : ASFPacket::Parse(bytes).payloads)
        if (payload.stream == stream && payload.beginsObject) return int(payload.object & 255);
    return -1;
}

}  // namespace platform
