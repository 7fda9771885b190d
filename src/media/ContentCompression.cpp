/*
 * Unpacks one frame by the method that the first byte of its packing settings names: a zlib stream
 * goes through Inflate, stripped bytes are put back in front of the frame. Failure is reported as
 * an empty optional.
 */
#include "media/ContentCompression.h"

#include <zlib.h>

#include <algorithm>

std::optional<std::vector<uint8_t>> Inflate(std::span<const uint8_t> packed, size_t maxSize) {
    z_stream stream = {};
    if (packed.size() > maxSize || inflateInit(&stream) != Z_OK) return std::nullopt;
    stream.next_in = const_cast<Bytef*>(packed.data());  // zlib only reads there
    stream.avail_in = uInt(packed.size());
    std::vector<uint8_t> unpacked;
    int result = Z_OK;
    // The buffer doubles from 4096 bytes up to the limit. Input that ends early brings Z_BUF_ERROR
    // once no progress is possible, and a stream too long leaves Z_OK with a full buffer;
    // Z_STREAM_END alone counts as success.
    while (result == Z_OK && unpacked.size() < maxSize) {
        const size_t done = unpacked.size();
        unpacked.resize(std::min(maxSize, std::max<size_t>(4096, done * 2)));
        stream.next_out = unpacked.data() + done;
        stream.avail_out = uInt(unpacked.size() - done);
        result = inflate(&stream, Z_SYNC_FLUSH);
    }
    unpacked.resize(stream.total_out);
    inflateEnd(&stream);
    return result == Z_STREAM_END ? std::optional(std::move(unpacked)) : std::nullopt;
}

std::optional<std::vector<uint8_t>> UnpackFrame(std::span<const uint8_t> packing,
                                                std::span<const uint8_t> frame, size_t maxSize) {
    if (packing.empty()) return std::nullopt;
    if (packing[0] == kCompressionZlib) return Inflate(frame, maxSize);
    if (packing[0] != kCompressionHeaderStripping) return std::nullopt;
    std::vector<uint8_t> whole(packing.begin() + 1, packing.end());
    whole.insert(whole.end(), frame.begin(), frame.end());
    return whole;
}
