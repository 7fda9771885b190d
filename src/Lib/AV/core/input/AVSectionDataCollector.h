// Collects the tables of one PID.
#pragma once

#include "Lib/AV/ts/SectionCollector.h"
#include "Lib/AV/ts/TSSection.h"

#include <algorithm>
#include <optional>

namespace av {

class AVSectionDataCollector {
public:
    /// The sections that the packet completes and that weren't collected before, in whatever version. After a
    /// lost packet every section is new again.
    std::vector<TSSection> Push(const TSPacketRef& packet) {
        std::vector<TSSection> sections;
        if (TSPacketGetPayload(packet).empty()) return sections;
        if (expectedCounter_ && *expectedCounter_ != packet.GetContinuityCounter()) Restart();
        expectedCounter_ = (packet.GetContinuityCounter() + 1) % 16;
        collector_.Add(packet, [&](std::span<const uint8_t> bytes) {
            const uint64_t key = PeekSectionKey(bytes);
            if (keys_.size() == kMaxSections || std::ranges::count(keys_, key)) return;
            keys_.push_back(key);
            sections.emplace_back(bytes, packet.GetPID());
        });
        return sections;
    }
    void Restart() { *this = {}; }

private:
    static constexpr size_t kMaxSections = 1024;
    SectionCollector collector_;
    std::optional<int> expectedCounter_;
    std::vector<uint64_t> keys_;
};

}  // namespace av
