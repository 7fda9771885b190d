#include "movies/decode/PackedSamples.h"

#include <zlib.h>

#include <algorithm>

using platform::Packet;

namespace {

/// No frame is larger; what claims to be is meant to eat up the memory.
constexpr size_t kMaxSampleSize = 256 << 20;

std::vector<uint8_t> Inflate(std::span<const uint8_t> packed) {
    std::vector<uint8_t> bytes;
    z_stream stream = {};
    stream.next_in = const_cast<uint8_t*>(packed.data());
    stream.avail_in = uInt(packed.size());
    if (inflateInit(&stream) != Z_OK) return bytes;
    int result = Z_OK;
    while (result == Z_OK && bytes.size() < kMaxSampleSize) {
        const size_t done = bytes.size();
        bytes.resize(std::max<size_t>(done * 2, packed.size() * 4 + 4096));
        stream.next_out = bytes.data() + done;
        stream.avail_out = uInt(bytes.size() - done);
        result = inflate(&stream, Z_NO_FLUSH);
        bytes.resize(bytes.size() - stream.avail_out);
    }
    inflateEnd(&stream);
    if (result != Z_STREAM_END) bytes.clear();
    return bytes;
}

}  // namespace

PackedSamples::PackedSamples(AtomWalker atoms) {
    while (std::optional<Atom> atom = atoms.Next()) {
        if (atom->type != FourCC("MCmp") || atom->body.empty()) continue;
        method_ = atom->body[0];
        prefix_.assign(atom->body.begin() + 1, atom->body.end());
    }
}

Packet PackedSamples::Unpack(const Packet& sample) const {
    std::vector<uint8_t> bytes;
    if (method_ == kStripped) {
        bytes = prefix_;
        bytes.insert(bytes.end(), sample.Data().begin(), sample.Data().end());
    } else {
        bytes = Inflate(sample.Data());
        if (bytes.empty()) return sample;
    }
    return sample.WithBytes(bytes);
}
