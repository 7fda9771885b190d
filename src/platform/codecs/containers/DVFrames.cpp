#include "platform/codecs/containers/DVFrames.h"

#include <algorithm>
#include <cerrno>
#include <span>
#include <utility>
#include <vector>

namespace platform {
namespace {

constexpr size_t kBlock = 80;
constexpr uint8_t kAudioSource = 0x50;

constexpr int64_t kPlaces = 1000;  // where FindAudio looks
constexpr size_t kProbe = 16'000;  // in any so many bytes there is a block that tells of the frame's audio

/// An audio block that says how its samples are coded. Behind each stand 15 of the picture.
bool IsAudioSource(const uint8_t* block) {
    constexpr int kAudio = 3, kVideo = 4;
    return block[3] == kAudioSource && block[0] >> 5 == kAudio && block[2] < 9 &&
           block[kBlock] >> 5 == kVideo && block[kBlock + 1] == block[1] &&
           block[kBlock + 2] == 15 * block[2];
}

}  // namespace

bool DVFrames::GoesOn(int error, const AVPacket& packet, int64_t before) {
    const bool isRefused = error == AVERROR(EPERM) || error == AVERROR_INVALIDDATA;  // by FFmpeg's version
    if (error < 0 && !isRefused) return false;
    if (!isRefused) {
        if (format_.streams[packet.stream_index]->codecpar->codec_id != AV_CODEC_ID_DVVIDEO)
            return packet.pos == noFrame_;  // the audio of the same frame follows
        if (packet.size > 2 && packet.data[0] == 0x1F && packet.data[1] == 7) {
            end_ = packet.pos + packet.size;
            return isTorn_ = false;
        }
        noFrame_ = packet.pos;
    }
    // What was refused is accepted the second time, unless the file ends in there.
    isTorn_ = isRefused && std::exchange(refused_, before) == before;
    if (isTorn_ || end_ < 0) end_ = before + isTorn_;
    return avio_seek(format_.pb, Find(end_), SEEK_SET) >= 0;
}

/// At this place or behind it; the file's end when there is none.
int64_t DVFrames::Find(int64_t place) const {
    constexpr uint8_t kHeader[] = {0x1F, 7, 0};
    std::vector<uint8_t> bytes(256 * 1024);
    for (int64_t read; (read = source_.readAt(bytes.data(), bytes.size(), place)) > 3; place += read - 3) {
        const std::span<const uint8_t> block(bytes.data(), size_t(read));
        for (auto at = block.begin();; ++at) {
            at = std::search(at, block.end() - 1, std::begin(kHeader), std::end(kHeader));
            if (at == block.end() - 1) break;
            if ((at[3] & 0x7F) == 0x3F) return place + (at - block.begin());
        }
    }
    return source_.length;
}

int64_t DVFrames::FindAudio() const {
    std::vector<uint8_t> bytes(kProbe);
    const int64_t step = std::max(source_.length / kPlaces, int64_t(bytes.size()));
    for (int64_t place = 0; place < source_.length; place += step) {
        const int64_t read = source_.readAt(bytes.data(), bytes.size(), place);
        for (int64_t at = 0; at < read - int64_t(kBlock) - 1; ++at)
            if (IsAudioSource(&bytes[size_t(at)])) return place + at;
    }
    return -1;
}

bool DVFrames::MayHideAudio() const {
    constexpr int64_t kShortestFrame = 120'000;
    return source_.length / kPlaces > kShortestFrame - int64_t(kProbe);
}

ByteSource DVFrames::PretendAudio() const {
    // 48 kHz, 16 bits, two channels: in the first sequence's fourth block of audio, behind the block's
    // number.
    static constexpr uint8_t kPack[] = {kAudioSource, 0, 0, 0, 0};
    constexpr int64_t kBlocksBefore = 6 + 3 * 16;
    const int64_t place = Find(0) + kBlocksBefore * int64_t(kBlock) + 3;
    const auto readAt = [source = source_, place](void* buffer, size_t count, int64_t position) {
        const int64_t read = source.readAt(buffer, count, position);
        for (int64_t i = 0; i < int64_t(sizeof kPack); ++i)
            if (place + i >= position && place + i < position + read)
                static_cast<uint8_t*>(buffer)[place + i - position] = kPack[i];
        return read;
    };
    return {readAt, source_.length};
}

}  // namespace platform
