// The speakers of uncompressed audio. Films from editing programs have them in an order of their own.
#pragma once

#include "platform/codecs/Packet.h"
#include "platform/codecs/Speakers.h"

#include <vector>

class ChannelOrder {
public:
    /// By a 'chan' atom. Unknown where that doesn't tell, or gives one speaker to two channels.
    ChannelOrder(std::span<const uint8_t> chan, int channels);

    uint64_t GetLayout() const;  // 0 unknown
    bool IsSorted() const;       // as decoders take them: in the order of the layout's bits
    platform::Packet Sort(const platform::Packet& packet, size_t bytesPerSample) const;

private:
    std::vector<platform::Speaker> speakers_;  // of each channel; empty when unknown
};
