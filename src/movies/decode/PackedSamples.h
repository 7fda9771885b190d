// Samples that their container compressed: a description tells how in its 'MCmp' atom.
#pragma once

#include "media/mp4/SampleDescription.h"
#include "platform/codecs/Packet.h"

#include <vector>

class PackedSamples {
public:
    explicit PackedSamples(AtomWalker atoms);

    bool IsPacked() const { return method_ != kNone; }
    bool IsKnown() const { return method_ == kNone || method_ == kZlib || method_ == kStripped; }
    /// The sample as its codec made it. What doesn't unpack stays as it is.
    platform::Packet Unpack(const platform::Packet& sample) const;

private:
    enum Method { kNone = -1, kZlib = 0, kBzlib = 1, kLZO = 2, kStripped = 3 };
    int method_ = kNone;
    std::vector<uint8_t> prefix_;  // bytes that all samples began with
};
