#include "platform/codecs/containers/OggPacketTimes.h"

extern "C" {
#include <libavcodec/vorbis_parser.h>
#include <libavutil/intreadwrite.h>
}

#include <algorithm>
#include <bit>
#include <memory>
#include <numeric>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace platform {
namespace {

constexpr int kHeader = 27;                        // of a page
constexpr int kFlags = 5, kEnd = 6, kSerial = 14;  // where they stand in it
constexpr uint8_t kContinued = 1, kLast = 4;

/// When a page ends, -1 where no packet does. Damaged ones are kept so far from the limits that one can count
/// on from there.
int64_t TakeEnd(const uint8_t* bytes) {
    return std::clamp(int64_t(AV_RL64(bytes)), INT64_MIN / 2, INT64_MAX / 2);
}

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
    if (KindOf(packet) == AVMEDIA_TYPE_AUDIO) {
        PlaceFirstPage(packet);
        KeepBeforeZero(packet);
    }
    FollowLastPicture(packet);
}

/// An Ogg page tells when it ends, and so when the next one begins. Of the first one that it reads the
/// library has to count the samples. Of some codecs it doesn't, and of none in a stream's last page.
void OggPacketTimes::PlaceFirstPage(AVPacket& packet) {
    const auto [entry, isFirst] = firstPages_.try_emplace(packet.stream_index);
    Page& placed = entry->second;
    if (isFirst) {
        const AVCodecID codec = StreamOf(packet).codecpar->codec_id;
        const bool isCounted = codec != AV_CODEC_ID_FLAC && codec != AV_CODEC_ID_SPEEX;
        if (!isCounted || (ReadFlags(packet.pos) & kLast)) placed = {packet.pos, FindFirstAudio(packet)};
    }
    if (packet.pos != placed.position) return;
    packet.pts = packet.dts = placed.end;
    placed.end += packet.duration;
}

int64_t OggPacketTimes::FindFirstAudio(const AVPacket& packet) const {
    const AVCodecParameters& codec = *StreamOf(packet).codecpar;
    if (const int64_t start = FindEndBefore(packet.pos)) {
        const bool lacksPacket = ReadFlags(packet.pos) & kContinued;  // which begins in the page before
        return start + (lacksPacket ? packet.duration : 0) - codec.initial_padding;
    }
    const Packets packets = CountPacketsOfPage(packet.pos);
    const int64_t samples = codec.codec_id == AV_CODEC_ID_VORBIS
                                ? CountVorbisSamples(packet)
                                : (packets.count - packets.empty) * packet.duration;
    // The last packet may hold more than is heard.
    return std::max<int64_t>(packets.end - samples, 0) - codec.initial_padding;
}

/// Its packets differ in their lengths.
int64_t OggPacketTimes::CountVorbisSamples(const AVPacket& first) const {
    const AVCodecParameters& codec = *StreamOf(first).codecpar;
    const auto free = [](AVVorbisParseContext* parser) { av_vorbis_parse_free(&parser); };
    const std::unique_ptr<AVVorbisParseContext, decltype(free)> parser(
        av_vorbis_parse_init(codec.extradata, codec.extradata_size), free);
    std::vector<uint8_t> page(kHeader + 255 + 255 * 255);
    if (!parser || source_.readAt(page.data(), page.size(), first.pos) < kHeader) return 0;
    const std::span<const uint8_t> sizes(&page[kHeader], page[kHeader - 1]);
    int64_t samples = 0;
    int packetSize = 0;
    for (const uint8_t* end = sizes.data() + sizes.size(); const uint8_t size : sizes) {
        end += size;
        packetSize += size;
        if (size == 255) continue;
        if (packetSize > 0)
            samples += std::max(av_vorbis_parse_frame(parser.get(), end - packetSize, packetSize), 0);
        packetSize = 0;
    }
    return samples;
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
    const Packets pictures = CountPacketsOfPage(packet.pos);
    if (pictures.count == 0 || pictures.end < 0) return packet.pts;
    return TheoraClock(*StreamOf(packet).codecpar).GetPicture(pictures.end) - pictures.count + 1;
}

/// From the first one that begins in the page there, up to the end of the page in which it ends.
OggPacketTimes::Packets OggPacketTimes::CountPacketsOfPage(int64_t position) const {
    Packets packets;
    uint32_t serial = 0;
    bool hasBegun = false;
    for (const int64_t first = position; packets.count == 0;) {
        uint8_t bytes[kHeader + 255] = {};
        if (source_.readAt(bytes, sizeof bytes, position) < kHeader || AV_RL32(bytes) != AV_RL32("OggS"))
            break;
        if (position == first) serial = AV_RL32(bytes + kSerial);
        const std::span<const uint8_t> sizes(bytes + kHeader, bytes[kHeader - 1]);
        position = std::accumulate(sizes.begin(), sizes.end(), position + kHeader + int64_t(sizes.size()));
        if (AV_RL32(bytes + kSerial) != serial) continue;
        bool isInPacket = bytes[kFlags] & kContinued;
        for (const uint8_t size : sizes) {
            const bool isEmpty = !isInPacket && size == 0;  // says "the picture stays"
            hasBegun |= !isInPacket && !isEmpty;
            isInPacket = size == 255;
            packets.count += hasBegun && !isInPacket;
            packets.empty += hasBegun && isEmpty;
        }
        packets.end = TakeEnd(bytes + kEnd);
    }
    return packets;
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
            isEnd || (data > bytes + kHeader && !(bytes[kFlags] & kContinued) && !(*data & kNoKeyPicture));
    }
}

uint8_t OggPacketTimes::ReadFlags(int64_t page) const {
    uint8_t flags = 0;
    source_.readAt(&flags, 1, page + kFlags);
    return flags;
}

/// In the stream's time base; 0 where no packet ends.
int64_t OggPacketTimes::ReadEndOfPage(int64_t page) const {
    uint8_t bytes[8];
    if (source_.readAt(bytes, sizeof bytes, page + kEnd) != sizeof bytes) return 0;
    const int64_t end = TakeEnd(bytes);
    return end == -1 ? 0 : end;
}

/// That of the stream's page before; 0 when only headers lie there.
int64_t OggPacketTimes::FindEndBefore(int64_t position) const {
    constexpr int64_t kWindow = 1 << 18;
    uint8_t page[kHeader];
    if (source_.readAt(page, sizeof page, position) != sizeof page) return 0;
    std::string bytes(kWindow + kHeader - 1, 0);
    for (int64_t start = position; start > 0;) {
        const int64_t end = std::exchange(start, std::max<int64_t>(start - kWindow, 0));
        if (source_.readAt(bytes.data(), bytes.size(), start) < end - start) return 0;
        for (size_t at = size_t(end - start); at-- > 0;) {
            at = bytes.rfind("OggS", at);
            if (at == std::string::npos) break;
            if (std::equal(page + kSerial, page + kSerial + 4,
                           reinterpret_cast<uint8_t*>(&bytes[at + kSerial])))
                if (const int64_t found = ReadEndOfPage(start + int64_t(at))) return found;
        }
    }
    return 0;
}

}  // namespace platform
