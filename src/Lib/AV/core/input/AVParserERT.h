// Collects the recording information that the TV recorder writes into its transport streams.
#pragma once

#include "Lib/AV/ts/TSPacket.h"
#include "Lib/AV/ts/TSSection.h"

#include <optional>

namespace av {

class AVParserERT {
public:
    static constexpr int kPID = 0x1FFE;

    /// The information, when the packet completes a section that doesn't repeat the last one. With resync any
    /// continuity counter will do; in join mode a packet that starts a unit continues an unfinished section.
    std::optional<RecordingInformation> Push(const TSPacketRef& packet, bool resync, bool joinMode);
    /// The next section counts as new.
    void ResetERT() { *this = {}; }

private:
    std::optional<RecordingInformation> TakeSection(std::span<const uint8_t> section);

    std::optional<int> expectedCounter_;
    std::vector<uint8_t> bytes_;
    std::optional<uint32_t> lastCRC_;  // covers the seed
};

}  // namespace av
