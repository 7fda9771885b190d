// The program map table as plain views into its bytes, and what its streams are by their types and
// descriptors.
#pragma once

#include "Lib/AV/ts/StreamEntry.h"

#include <vector>

namespace av {

/// One descriptor of a loop.
struct DescriptorView {
    uint8_t tag;
    std::span<const uint8_t> data;
};
/// The descriptors that begin in a loop of that many bytes. The last one may run past the loop, as its own
/// length says; one that is cut off ends it.
std::vector<DescriptorView> ReadDescriptorLoop(std::span<const uint8_t> bytes, size_t length);
/// The format_identifier of the first registration descriptor of at least 4 bytes; 0 when there is none.
uint32_t GetFormatIdentifier(std::span<const DescriptorView> descriptors);

struct PMTView {
    struct Stream {
        uint8_t streamType;
        uint16_t elementaryPID;
        std::vector<DescriptorView> descriptors;
    };
    uint16_t programNumber = 0;
    uint8_t sectionNumber = 0, lastSectionNumber = 0;
    uint16_t pcrPID = 0;
    std::vector<DescriptorView> programDescriptors;
    std::vector<Stream> streams;

    /// Reads a section from its table id through its CRC; what is cut off is left out. The views live as long
    /// as the bytes.
    explicit PMTView(std::span<const uint8_t> section);
    bool IsHDMV() const;
    /// Of one of this program's streams.
    bool IsAudio(const Stream& stream) const;
};

/// One entry for each stream of the section, in its order. With the fallback a program without video takes
/// its last unknown stream of type 0x80 for MPEG video.
std::vector<AVStreamPIDEntry> BuildPMTStreamList(std::span<const uint8_t> section,
                                                 bool privateVideoFallback = true);

}  // namespace av
