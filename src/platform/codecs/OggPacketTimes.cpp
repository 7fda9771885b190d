#include "platform/codecs/OggPacketTimes.h"

extern "C" {
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <bit>
#include <numeric>
#include <span>

namespace platform {
namespace {

constexpr int kHeader = 27, kSerial = 14;  // of a page, and where the stream's number stands
constexpr uint8_t kContinued = 1;

/// What a page of Theora tells is the number of the last key picture and how many follow it.
class TheoraClock {
public:
    explicit TheoraClock(const AVCodecParameters& codec) {
        constexpr int kHeaderSize = 42, kVersion = 7, kShift = 40;
        if (codec.extradata_size < 2 + kHeaderSize) return;
        const uint8_t* const header = codec.extradata + 2;
        shift_ = AV_RB16(header + kShift) >> 5 & 31;
        first_ = AV_RB24(header + kVersion) >= 0x030201 ? 1 : 0;
    }
    int64_t GetPicture(int64_t end) const {
        return (end >> shift_) + (end & ((int64_t(1) << shift_) - 1)) - first_;
    }

private:
    int shift_ = 0, first_ = 0;
};

}  // namespace

void OggPacketTimes::NoteJump() {
    PacketTimes::NoteJump();
    hasJumped_ = true;
    firstPages_.clear();
    lastPictures_.clear();
}

/// A film that was cut without coding it anew begins before 0. The library takes those times of its pictures
/// for positive numbers of fewer bits.
int64_t OggPacketTimes::Unwrap(int64_t time) const {
    constexpr int64_t kLeast = int64_t(1) << 48;
    if (time < kLeast) return time;
    return time - int64_t(std::bit_floor(uint64_t(time) + uint64_t(time) / 2));
}

void OggPacketTimes::Mend(AVPacket& packet) {
    if (KindOf(packet) == AVMEDIA_TYPE_AUDIO) hasJumped_ ? ForgetGuessedTime(packet) : KeepBeforeZero(packet);
    FollowLastPicture(packet);
}

/// An Ogg page tells when it ends, so after a jump nothing tells the times of the first one. The library
/// makes them up.
void OggPacketTimes::ForgetGuessedTime(AVPacket& packet) {
    const auto page = firstPages_.try_emplace(packet.stream_index, packet.pos).first;
    if (packet.pos <= page->second) packet.pts = packet.dts = AV_NOPTS_VALUE;
}

/// Where an Ogg film was cut without coding it anew, the first pages of its audio may end before 0. The
/// library lets them begin there.
void OggPacketTimes::KeepBeforeZero(AVPacket& packet) {
    const auto [entry, isFirst] = earlyPages_.try_emplace(packet.stream_index);
    Page& page = entry->second;
    if (isFirst || (page.end < 0 && packet.pos > page.position))
        page = {packet.pos, ReadEndOfPage(packet.pos)};
    if (page.end < 0) packet.pts = packet.dts = page.end - packet.duration;
}

/// Where an Ogg film was joined from pieces without coding it anew, all pages of the next piece's pictures
/// may tell the same end, or those of a later piece an earlier one. Theora's pictures are equally long.
void OggPacketTimes::FollowLastPicture(AVPacket& packet) {
    const AVCodecID codec = StreamOf(packet).codecpar->codec_id;
    if (codec != AV_CODEC_ID_THEORA || packet.pts == AV_NOPTS_VALUE) return;
    const auto [entry, isFirst] = lastPictures_.try_emplace(packet.stream_index);
    Picture& last = entry->second;
    const bool beginsPage = isFirst || packet.pos != last.page.position;
    if (isFirst) {
        last = {{packet.pos, ReadEndOfPage(packet.pos)}, packet.pts, false, {}};
    } else if (beginsPage) {
        const Page page{packet.pos, ReadEndOfPage(packet.pos)};
        if (page.end != 0 && page.end == last.page.end)
            last.isCounted = last.isCounted || IsStuckAt(page, last.stretch);
        else if (!(packet.flags & AV_PKT_FLAG_KEY))
            last.isCounted = false;  // left over from a piece before
        last.page = page;
    }
    if (last.isCounted)
        packet.pts = packet.dts = last.time + packet.duration;
    else if (beginsPage)
        packet.pts = packet.dts = std::max(packet.pts, FindFirstPicture(packet));
    last.time = std::max(last.time, packet.pts);
}

/// Some recorders leave out pictures that don't change, and the library lets the next one follow at once. The
/// page in which it ends tells better.
int64_t OggPacketTimes::FindFirstPicture(const AVPacket& packet) const {
    const TheoraClock clock(*StreamOf(packet).codecpar);
    uint32_t serial = 0;
    int pictures = 0;  // from this one on
    bool hasBegun = false;
    for (int64_t position = packet.pos;;) {
        uint8_t bytes[kHeader + 255] = {};
        if (source_.readAt(bytes, sizeof bytes, position) < kHeader || AV_RL32(bytes) != AV_RL32("OggS"))
            return packet.pts;
        if (position == packet.pos) serial = AV_RL32(bytes + kSerial);
        const std::span<const uint8_t> sizes(bytes + kHeader, bytes[kHeader - 1]);
        position = std::accumulate(sizes.begin(), sizes.end(), position + kHeader + int64_t(sizes.size()));
        if (AV_RL32(bytes + kSerial) != serial) continue;
        bool isInPacket = bytes[5] & kContinued;
        for (const uint8_t size : sizes) {
            hasBegun |= !isInPacket && size > 0;  // empty ones say "the picture stays"
            isInPacket = size == 255;
            pictures += hasBegun && !isInPacket;
        }
        const auto end = int64_t(AV_RL64(bytes + 6));
        if (pictures > 0) return end < 0 ? packet.pts : clock.GetPicture(end) - pictures + 1;
    }
}

/// Pictures that lie before a cut share their time with the first one behind it. They end before the next key
/// picture. What was found holds for all pages up to there.
bool OggPacketTimes::IsStuckAt(const Page& first, Stretch& stretch) const {
    if (first.end != stretch.end || first.position >= stretch.until) {
        stretch = {first.end, first.position, false};
        FollowStretch(stretch);
    }
    return stretch.isStuck;
}

void OggPacketTimes::FollowStretch(Stretch& stretch) const {
    constexpr uint8_t kNoKeyPicture = 0xC0;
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
        const int64_t end = isEnd ? 0 : ReadEndOfPage(position);
        if (end != 0 && end != stretch.end) return;
        stretch.isStuck =
            isEnd || (data > bytes + kHeader && !(bytes[5] & kContinued) && !(*data & kNoKeyPicture));
    }
}

/// In the stream's time base; 0 where no packet ends.
int64_t OggPacketTimes::ReadEndOfPage(int64_t page) const {
    constexpr int64_t kGranulePosition = 6;
    uint8_t bytes[8];
    if (source_.readAt(bytes, sizeof bytes, page + kGranulePosition) != sizeof bytes) return 0;
    const auto end = int64_t(AV_RL64(bytes));
    return end == -1 ? 0 : std::max(end, INT64_MIN / 2);
}

}  // namespace platform
