// The bits of a channel layout; the channels of a frame lie in the order of their bits.
#pragma once

#include <bit>
#include <cstdint>

namespace platform {

enum Speaker : uint64_t {
    kSpeakerLeft = 0x1,
    kSpeakerRight = 0x2,
    kSpeakerCenter = 0x4,
    kSpeakerLFE = 0x8,
    kSpeakerBackLeft = 0x10,
    kSpeakerBackRight = 0x20,
    kSpeakerLeftOfCenter = 0x40,
    kSpeakerRightOfCenter = 0x80,
    kSpeakerBackCenter = 0x100,
    kSpeakerSideLeft = 0x200,
    kSpeakerSideRight = 0x400,
};

/// The index of a speaker's channel in a layout that has it.
constexpr int GetChannelIndex(uint64_t layout, Speaker speaker) {
    return std::popcount(layout & (speaker - 1));
}

}  // namespace platform
