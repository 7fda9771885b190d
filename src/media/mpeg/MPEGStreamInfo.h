// The index of a recording, or of a stream that the preview has indexed: its access points.
#pragma once

#include "core/files/TFSSpec.h"
#include "media/mpeg/demuxing/StreamChanges.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

/// Forty bytes in the file.
struct MPEGStreamInfoEntry {
    enum Flags : int32_t { kAccessPoint = 1, kFirstAccessPoint = 2 };

    std::array<uint8_t, 2> tag = {0xFC, 0xFC};
    uint8_t kind = 1;
    uint8_t reserved = 0;
    int64_t byteOffset = -1;  // in 188-byte packets, also where the file has 192; -1 none
    int64_t time = 0;         // ticks of 90 kHz, as stored
    int32_t firstPictureSize = 0;
    int32_t flags = 0;
    std::array<uint8_t, 12> reserved2{};
};

/// All times it answers are relative to the index's base time; only the entries keep them as stored.
class MPEGStreamInfo {
public:
    struct AccessPoint {
        int32_t index;
        const MPEGStreamInfoEntry* entry;
    };

    void SetFile(const TFSSpec& location) { file_ = location; }
    /// Reads the whole file, sorted by time; a missing or unreadable one leaves the index empty.
    OSStatus Load();
    OSStatus Save() const;  // does nothing without a file

    void AddEntry(const MPEGStreamInfoEntry& entry);
    /// After building: marks the first access point and takes base time and duration from the entries.
    void FinishIndex();
    /// Adds an entry for the end of the stream, unless one stands there. The duration is the stream's.
    void SetEnd(int64_t streamSize, int64_t duration);

    /// The file doesn't keep them.
    void SetStreamChanges(StreamChanges changes) { streamChanges_ = std::move(changes); }
    const StreamChanges& GetStreamChanges() const { return streamChanges_; }

    int32_t GetEntryCount() const { return int32_t(entries_.size()); }
    const std::vector<MPEGStreamInfoEntry>& GetEntries() const { return entries_; }
    int64_t GetDuration() const { return duration_; }
    /// The time of the last entry whose byte offset isn't above the given one; -1 when there is none.
    int64_t GetTimeAtOffset(int64_t byteOffset) const;

    /// The next access point behind the index in the direction (1 or -1); with the flag only a first one.
    std::optional<AccessPoint> FindAccessPoint(bool firstOnly, int32_t index, int direction) const;
    /// The last access point at or before the time.
    std::optional<AccessPoint> FindAccessPointAtTime(bool firstOnly, int64_t time) const;
    /// That access point's time, or the time unchanged.
    int64_t SnapToAccessPoint(int64_t time, bool firstOnly) const;

private:
    void TakeBaseTime();

    TFSSpec file_;
    std::vector<MPEGStreamInfoEntry> entries_;
    StreamChanges streamChanges_;
    int64_t baseTime_ = 0, duration_ = 0;
};
