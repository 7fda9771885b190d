// Whoever shows subtitles gets their units on the main thread.
#pragma once

#include "Lib/AV/captions/vbi/CVBIParser.h"

namespace av {

/// Without a payload it tells that the decoder was reset.
struct SubtitleUnit {
    uint32_t generation = 0;  // a new one after every reset
    int64_t referenceTime = 0;
    int64_t pts = -1;
    VBIUnit::Type type = VBIUnit::kNone;
    std::vector<uint8_t> payload = {};
};

/// Belongs to the main thread. Units that are on their way to a client that has gone are dropped.
class AVVBISubtitleClient {
public:
    AVVBISubtitleClient();
    virtual ~AVVBISubtitleClient();
    AVVBISubtitleClient(const AVVBISubtitleClient&) = delete;

    /// Never 0, and never that of an earlier client.
    uint32_t GetIdentity() const { return identity_; }
    virtual void OnSubtitleUnit(SubtitleUnit unit) = 0;

private:
    const uint32_t identity_;
};

/// From any thread.
void PostSubtitleEvent(SubtitleUnit unit, uint32_t clientIdentity);

}  // namespace av
