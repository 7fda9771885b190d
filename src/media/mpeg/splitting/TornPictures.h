// Where a piece of a raw stream is missing, the remains of two pictures became one. Only a decoder sees
// that.
#pragma once

#include "media/mpeg/CMPSProvider.h"
#include "platform/codecs/Packet.h"

#include <array>
#include <set>
#include <span>
#include <string>

/// The last of these pictures can be decoded without a fault. The others are some that it needs.
bool IsLastWhole(std::span<const platform::Packet> pictures, const std::string& codec);
/// The end of a picture is missing. This is for codecs whose decoders don't tell: further bytes change a
/// picture only if it lacks some.
bool IsCutOff(platform::Packet key, platform::Packet last, const std::string& codec);

/// Follows the pictures of a raw H.264 stream. Their numbers are so small that they often fit behind a
/// missing piece by chance. So it looks at the key pictures, which are the largest, and at the picture before
/// any place that is unusual.
class TornPictures {
public:
    /// The picture before this one is torn.
    bool Precede(const MPSAccessUnit& unit);
    /// A key picture from elsewhere follows.
    void Jump() { groupSize_ = 0; }

private:
    bool IsUnusual(const MPSAccessUnit& unit);
    bool IsLastTorn();

    platform::Packet first_, key_, last_;  // of the stream, of the group
    int groupSize_ = 0, longestGroup_ = 0;
    int lastType_ = 0;
    int64_t lastTime_ = 0;
    std::set<std::array<int64_t, 3>> knownSteps_;  // types of two neighbours, frames between them
    bool needsFirst_ = false;                      // some streams have their headers only there
    int64_t read_ = 0, decoded_ = 0;               // pictures
};
