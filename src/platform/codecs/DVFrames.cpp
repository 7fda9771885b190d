#include "platform/codecs/DVFrames.h"

#include <algorithm>
#include <cerrno>
#include <span>
#include <utility>
#include <vector>

namespace platform {
namespace {

constexpr size_t kBlock = 80;

/// An audio block that says how its samples are coded. A block of the picture follows it.
bool IsAudioSource(const uint8_t* block) {
    constexpr int kAudio = 3, kVideo = 4, kAudioSource = 0x50;
    return block[3] == kAudioSource && block[0] >> 5 == kAudio && block[2] < 9 &&
           block[kBlock] >> 5 == kVideo && block[kBlock + 1] == block[1];
}

}  // namespace

bool DVFrames::GoesOn(int error, const AVPacket& packet, int64_t before) {
    const bool isRefused = error == AVERROR(EPERM);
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
    constexpr int64_t kPlaces = 1000;
    std::vector<uint8_t> bytes(16'000);  // there is such a block in any so many
    const int64_t step = std::max(source_.length / kPlaces, int64_t(bytes.size()));
    for (int64_t place = 0; place < source_.length; place += step) {
        const int64_t read = source_.readAt(bytes.data(), bytes.size(), place);
        for (int64_t at = 0; at < read - int64_t(kBlock) - 1; ++at)
            if (IsAudioSource(&bytes[size_t(at)])) return place + at;
    }
    return -1;
}

}  // namespace platform
