/*
 * Moves coded bytes between FFmpeg's packets and Packet, whose copies and slices share one
 * reference-counted block. Share wraps an AVPacket, and Reference makes one again for FFmpeg,
 * copying only where a slice stops short of the block's end. Both carry the times and flags
 * across.
 */
#include "platform/codecs/Packet.h"

#include "platform/codecs/FFmpegFrame.h"

#include <algorithm>
#include <climits>
#include <cstring>

namespace platform {

Packet::Packet(size_t size) {
    // FFmpeg counts in int and adds the padding to the size, so the sum has to fit.
    if (size > INT_MAX - AV_INPUT_BUFFER_PADDING_SIZE) return;
    auto native = std::make_shared<NativePacket>();
    if (!native->packet || av_new_packet(native->packet, int(size)) < 0) return;
    data_ = native->packet->data;
    size_ = size;
    native_ = std::move(native);
}

Packet::Packet(std::span<const uint8_t> bytes) : Packet(bytes.size()) {
    // An empty span may hold a null pointer, which memcpy must not get even for 0 bytes.
    if (data_ && !bytes.empty()) std::memcpy(data_, bytes.data(), bytes.size());
}

Packet Packet::Slice(size_t offset, size_t size) const {
    Packet part = *this;
    // Clamped first, so that the subtraction below can't wrap: of 10 bytes, Slice(4, 100) keeps 6
    // and Slice(12) none.
    offset = std::min(offset, size_);
    part.data_ = data_ ? data_ + offset : nullptr;
    part.size_ = std::min(size, size_ - offset);
    return part;
}

Packet Packet::WithBytes(std::span<const uint8_t> bytes) const {
    Packet packet(bytes);
    packet.stream = stream;
    packet.pts = pts;
    packet.dts = dts;
    packet.duration = duration;
    packet.position = position;
    packet.key = key;
    packet.damaged = damaged;
    packet.discard = discard;
    return packet;
}

Packet NativePacket::Share(std::shared_ptr<NativePacket> native) {
    const AVPacket& source = *native->packet;
    Packet packet;
    packet.stream = source.stream_index;
    packet.pts = source.pts;
    packet.dts = source.dts;
    packet.duration = source.duration;
    packet.position = source.pos;
    packet.key = source.flags & AV_PKT_FLAG_KEY;
    packet.damaged = source.flags & AV_PKT_FLAG_CORRUPT;
    packet.discard = source.flags & AV_PKT_FLAG_DISCARD;
    packet.data_ = source.data;
    packet.size_ = size_t(std::max(source.size, 0));
    packet.native_ = std::move(native);
    return packet;
}

bool NativePacket::Reference(const Packet& packet, AVPacket* out) {
    const AVPacket* source = packet.native_ ? packet.native_->packet : nullptr;
    if (!source) return av_new_packet(out, 0) >= 0;
    // Only behind the block's own end lies the zeroed padding. Of 100 bytes, Slice(10) can share
    // them, but behind Slice(0, 90) ten more coded bytes follow.
    bool reachesEnd = packet.data_ + packet.size_ == source->data + source->size;
    if (reachesEnd) {
        if (av_packet_ref(out, source) < 0) return false;
        out->data = packet.data_;
        out->size = int(packet.size_);
    } else {
        // Decoders read over the end, where they want zeros.
        if (av_new_packet(out, int(packet.size_)) < 0) return false;
        std::memcpy(out->data, packet.data_, packet.size_);
        // Brings the side data along. The fields it also copies are overwritten below, as the
        // Packet's may have been changed since.
        if (av_packet_copy_props(out, source) < 0) return false;
    }
    out->stream_index = packet.stream;
    out->pts = packet.pts;
    out->dts = packet.dts;
    out->duration = packet.duration;
    out->pos = packet.position;
    out->flags = (packet.key ? AV_PKT_FLAG_KEY : 0) | (packet.damaged ? AV_PKT_FLAG_CORRUPT : 0) |
                 (packet.discard ? AV_PKT_FLAG_DISCARD : 0);
    return true;
}

}  // namespace platform
