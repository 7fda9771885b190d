#include "platform/codecs/DVFrames.h"

#include <algorithm>
#include <cerrno>
#include <span>
#include <utility>
#include <vector>

namespace platform {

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

}  // namespace platform
