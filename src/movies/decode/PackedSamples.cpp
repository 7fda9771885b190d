/*
 * Reads from a sample description how its samples were compressed and undoes it. The atom's bytes
 * are copied, so the description needn't stay.
 */
#include "movies/decode/PackedSamples.h"

#include "media/ContentCompression.h"

PackedSamples::PackedSamples(AtomWalker atoms) {
    const std::span<const uint8_t> packing = FindAtom(atoms, FourCC("MCmp"));
    packing_.assign(packing.begin(), packing.end());
}

bool PackedSamples::IsKnown() const {
    // The first byte names the method; without the atom there is nothing to undo.
    return packing_.empty() || packing_[0] == kCompressionZlib || packing_[0] == kCompressionHeaderStripping;
}

platform::Packet PackedSamples::Unpack(const platform::Packet& sample) const {
    constexpr size_t kMaxSampleSize = 256 << 20;  // what claims to be larger is meant to eat up the memory
    const auto bytes = UnpackFrame(packing_, sample.Data(), kMaxSampleSize);
    return bytes && !bytes->empty() ? sample.WithBytes(*bytes) : sample;
}
