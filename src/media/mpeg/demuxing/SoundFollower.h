// Program streams have no tables: where recordings with different sound were joined, the second one's has
// another id. So have pictures in another coding.
#pragma once

#include "core/files/CBigFile.h"

#include <cstdint>
#include <memory>
#include <set>

/// Conversion and preview both ask it under which id the chosen sound, or the chosen pictures, go on.
class SoundFollower {
public:
    using IsOfKind = bool (*)(int32_t streamID);
    explicit SoundFollower(IsOfKind isOfKind = IsAudio) : isOfKind_(isOfKind) {}

    static bool IsAudio(int32_t streamID) {
        return (streamID >= 0xC0 && streamID <= 0xDF) || (streamID >= 0x180 && streamID <= 0x1CF);
    }

    static bool IsVideo(int32_t streamID) { return streamID >= 0xE0 && streamID <= 0xEF; }

    void Choose(int32_t streamID);  // -1 none
    int32_t GetChosen() const { return chosen_; }
    /// Reading goes on elsewhere.
    void Jump(int64_t position);
    /// Of a pack header; before the packets behind it.
    void NoteClock(int64_t time);
    /// Takes the id of each packet of that kind. The one that stands in for the chosen one from here on; -1
    /// none.
    int32_t Follow(int32_t streamID, int64_t position, const std::shared_ptr<CBigFile>& file);
    /// All that did so far.
    const std::set<int32_t>& GetStandIns() const { return standIns_; }

private:
    int32_t FindStandIn(int64_t position, const std::shared_ptr<CBigFile>& file);

    IsOfKind isOfKind_;
    int32_t chosen_ = -1, standIn_ = -1;
    bool mayChange_ = false;  // none of its kind has come since the clock or the reader jumped
    bool hasChosen_ = false;  // the chosen one has come since then
    int64_t clock_ = -1;
    int64_t searches_ = 0;      // in vain, one after another
    int64_t nextSearch_ = 0;    // not before this place
    std::set<int32_t> beside_;  // tracks that the chosen one has had beside it
    std::set<int32_t> standIns_;
};
