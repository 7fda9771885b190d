// How a player chooses among the streams of a container.
#pragma once

#include "Lib/AV/core/host/AVPlayerStatus.h"
#include "Lib/AV/ts/StreamEntry.h"

#include <vector>

namespace av {

enum AVStreamSlot : int32_t { kSlotVideo, kSlotAudio, kSlotVBI, kSlotSubtitles, kSlotPCR, kSlotCount };

constexpr AVStreamPIDEntry kNoStream{kNoPID, 0, 0};

/// Any thread. By itself it knows no streams.
class AVPIDInterface {
public:
    virtual ~AVPIDInterface() = default;

    /// Also switches to the stream that suits it best, and tells the host's preferences.
    virtual void SetPreference(AVStreamSlot, const AVStreamPIDEntry&) {}
    virtual AVStreamPIDEntry GetPreference(AVStreamSlot) { return kNoStream; }
    /// A transport stream keeps the choice pending until ApplyStreams.
    virtual void SetStream(AVStreamSlot, const AVStreamPIDEntry&) {}
    /// True when the streams changed.
    virtual bool ApplyStreams(bool /*force*/) { return false; }
    virtual AVStreamPIDEntry GetStream(AVStreamSlot) { return kNoStream; }

    virtual void ClearStreamList() {}
    virtual std::vector<AVStreamPIDEntry> GetStreamList() { return {}; }
    virtual void SetStreamList(std::span<const AVStreamPIDEntry>) {}
    /// A language code for each PID, for entries that have none.
    virtual void SetPIDLanguages(std::span<const int32_t>) {}
    virtual std::vector<int32_t> GetProgramNumbers() { return {}; }
    /// Changes whenever the program numbers are collected anew.
    virtual int32_t GetProgramListGeneration() { return 0; }
};

using AVPIDDummy = AVPIDInterface;

}  // namespace av
