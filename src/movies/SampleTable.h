// Where the samples of a media lie in its data, when they start and when they are shown. Compact: some 16 to
// 20 bytes a sample.
#pragma once

#include "core/Handle.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

/// One sample, or a run of samples of one size and duration that lie in one piece (uncompressed audio).
struct SampleReference {
    /// Video that refers to others; audio that has no time of its own, but follows the sample before it.
    static constexpr int16_t kNotSync = 1;

    int64_t offset = 0;
    int32_t size = 0;      // of the whole run, in bytes
    int64_t duration = 0;  // of each sample, in the media's time scale
    int32_t count = 1;     // samples in the run
    int16_t flags = 0;     // 0 for a key frame, else kNotSync
};

/// The samples stand in decoding order. One starts where the durations before it end, and is shown at that
/// time plus its display offset.
class SampleTable {
public:
    struct Entry : SampleReference {
        int64_t time = 0;              // decoding time in the media's time scale
        int64_t displayOffset = 0;     // what is added to it for showing
        int32_t descriptionIndex = 1;  // from 1

        int64_t GetDisplayTime() const { return time + displayOffset; }
        int64_t GetLength() const { return int64_t(duration) * count; }
        bool IsSync() const { return !(flags & kNotSync); }
    };

    /// Answers the description's index, from 1; one that is there already is not added again.
    int32_t AddSampleDescription(const Handle& description);
    /// Answers the index of the first new entry. References of a negative offset or without bytes, duration
    /// or count throw kErrBadParameter.
    size_t AddEntriesFromSampleRefs(std::span<const SampleReference> references,
                                    int32_t descriptionIndex = 1);
    /// In the media's time scale, from this entry on; entries without an offset have 0.
    void SetEntriesDisplayOffsets(size_t firstEntry, std::span<const int64_t> offsets);

    const std::vector<Handle>& GetSampleDescriptions() const { return descriptions_; }
    void SetSampleDescription(int32_t index, const Handle& description);

    size_t GetEntryCount() const { return sizes_.size(); }
    Entry GetEntry(size_t index) const;
    int64_t GetSampleCount() const { return sampleCount_; }
    int64_t GetDuration() const { return duration_; }  // the sum of all durations
    int64_t GetDisplayStartTime() const;               // the smallest time at which a sample is shown
    int64_t GetDisplayDuration() const;                // from there to the end of the sample shown last
    /// Any entry is shown before one that is decoded earlier.
    bool IsReordered() const;
    int64_t GetSmallestDisplayOffset() const { return smallestDisplayOffset_; }

    /// The entry being decoded at this time; the last one for any time after it, none in an empty table.
    std::optional<size_t> FindEntryAt(int64_t decodingTime) const;
    /// The entry on screen at this time; the nearest one for times outside.
    std::optional<size_t> FindEntryShownAt(int64_t displayTime) const;
    /// The last key frame shown at or before this time, else the first entry: where decoding has to start.
    std::optional<size_t> FindSyncEntryFor(int64_t displayTime) const;

private:
    /// Entries whose offsets and times lie within 4 G of the page's own.
    struct Page {
        int64_t offset, time;
        uint32_t firstEntry;
        int32_t descriptionIndex;
    };
    const Page& PageOf(size_t entry) const;
    int64_t TimeOf(size_t entry) const;

    std::vector<Handle> descriptions_;
    std::vector<Page> pages_;
    std::vector<uint32_t> offsets_, times_;  // from the page's
    std::vector<uint32_t> sizes_;            // the highest bit marks entries that are no key frames
    std::vector<uint32_t> counts_;           // empty while all are 1
    std::vector<int32_t> displayOffsets_;    // empty while all are 0
    int64_t sampleCount_ = 0, duration_ = 0;
    int64_t largestDisplayOffset_ = 0, smallestDisplayOffset_ = 0;
};
