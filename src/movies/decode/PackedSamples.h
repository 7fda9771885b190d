// Samples that their container compressed: a description tells how in its 'MCmp' atom.
#pragma once

#include "media/mp4/SampleDescription.h"
#include "platform/codecs/Packet.h"

#include <vector>

class PackedSamples {
public:
    explicit PackedSamples(AtomWalker atoms);

    bool IsPacked() const { return !packing_.empty(); }
    bool IsKnown() const;
    /// The sample as its codec made it. What doesn't unpack stays as it is.
    platform::Packet Unpack(const platform::Packet& sample) const;

private:
    std::vector<uint8_t> packing_;
};
