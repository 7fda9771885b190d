// The coded bytes of one sample: reference-counted, so that they go from file to decoder without a copy.
#pragma once

#include "platform/codecs/CodecParameters.h"

#include <memory>
#include <span>

namespace platform {

struct NativePacket;

/// A copy shares the bytes. Times are in whatever unit the maker of the packet chose; decoders hand them on.
struct Packet {
    int stream = 0;
    int64_t pts = kNoTime, dts = kNoTime;
    int64_t duration = 0;   // 0 unknown
    int64_t position = -1;  // in the file; -1 unknown
    bool key = false;
    bool continues = false;  // audio whose time is a guess: it follows the packet before it without a gap
    bool damaged = false;
    bool followsGap = false;  // others of its stream are missing before it
    bool lacksKey = false;    // a key picture was lost there, and it refers to that
    bool mayBeTorn = false;   // another recording follows
    bool discard = false;     // decode it, but don't show what comes out

    Packet() = default;
    /// Room for `size` bytes, with the zeroed padding behind them that decoders read over. No room, no bytes:
    /// Data() is empty then.
    explicit Packet(size_t size);
    explicit Packet(std::span<const uint8_t> bytes);

    std::span<const uint8_t> Data() const { return {data_, size_}; }
    size_t Size() const { return size_; }
    /// For the maker of the packet, before it shares it.
    uint8_t* WritableData() { return data_; }
    /// The same bytes without the first ones, or fewer of them; nothing is copied.
    Packet Slice(size_t offset, size_t size = SIZE_MAX) const;
    /// Other bytes, the same facts about them.
    Packet WithBytes(std::span<const uint8_t> bytes) const;

private:
    friend struct NativePacket;
    uint8_t* data_ = nullptr;
    size_t size_ = 0;
    std::shared_ptr<NativePacket> native_;  // owns the bytes and what the demuxer said besides
};

}  // namespace platform
