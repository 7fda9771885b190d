// Finds out from its data alone what codec audio has.
#pragma once

#include "media/mpeg/AccessUnitSplitter.h"

#include <memory>
#include <vector>

class AudioCodecFinder {
public:
    /// Leaves out the codec that somebody else looks for.
    explicit AudioCodecFinder(OSType other);

    void Add(const MPSPacket& packet);
    size_t GetByteCount() const { return byteCount_; }

    struct Found {
        OSType codec = 0;  // 0: none of ours, or there is too little data
        AccessUnit unit{};
    };
    Found Choose() const;

private:
    struct Candidate {
        OSType codec;
        std::unique_ptr<AccessUnitSplitter> splitter;
        AccessUnit last{};
        size_t bytes = 0;  // of all its units
    };
    std::vector<Candidate> candidates_;
    size_t byteCount_ = 0;
};
