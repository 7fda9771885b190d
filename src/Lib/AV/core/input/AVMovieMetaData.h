// The seek index of a movie, and the view of it that a player gets.
#pragma once

#include "media/mpeg/demuxing/StreamChanges.h"

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace av {

enum AVIndexColumn : int32_t {
    kIndexPosition,
    kIndexTime,
    kIndexPTS,  // only an estimated index of a program stream can turn a stream's time into the movie's
};

/// A place where decoding can start, and the CTS of the picture there.
struct AVMovieIndexEntry {
    int64_t position = 0, time = 0;

    int64_t Get(AVIndexColumn column) const { return column == kIndexPosition ? position : time; }
    bool operator==(const AVMovieIndexEntry&) const = default;
};

struct AVIndexLookup {
    /// -1 before the first entry and from the last on; the entry is then that end.
    int32_t number = -1;
    AVMovieIndexEntry entry{};
};

/// Any thread.
class AVMovieMetaData {
public:
    explicit AVMovieMetaData(bool isGrowing) : isGrowing_(isGrowing) {}
    /// Without the entries at or beyond an end position above 0.
    explicit AVMovieMetaData(std::span<const AVMovieIndexEntry> entries, int64_t endPosition = 0);
    virtual ~AVMovieMetaData() = default;

    void Clear();
    void DropBefore(int64_t position);
    void Append(const AVMovieIndexEntry& entry);
    /// Before the player uses it.
    void SetStreamChanges(StreamChanges changes) { streamChanges_ = std::move(changes); }
    /// The last place before the position behind which streams go on under other ids, or the start. The
    /// position itself when nobody has told them.
    int64_t FindStreamChange(int64_t position) const;
    /// Where the recording begins that the position lies in.
    int64_t FindRecording(int64_t position) const;
    bool IsGrowing() const { return isGrowing_; }
    /// Positions and times are interpolated.
    virtual bool IsEstimated() const { return false; }

    std::optional<AVMovieIndexEntry> GetEntry(int32_t number) const;
    /// The last entry whose value doesn't exceed the key.
    virtual AVIndexLookup Lookup(int64_t key, AVIndexColumn column, bool precise);
    // Zero for an empty index.
    AVMovieIndexEntry GetFirst() const;
    AVMovieIndexEntry GetLast() const;

private:
    const bool isGrowing_ = false;
    mutable std::mutex mutex_;
    std::deque<AVMovieIndexEntry> entries_;
    std::optional<StreamChanges> streamChanges_;
};

/// Any thread.
class AVMovieConstraints {
public:
    virtual ~AVMovieConstraints() = default;
    virtual int64_t GetStart(AVIndexColumn column) = 0;
    virtual int64_t GetEnd(AVIndexColumn column) = 0;
    /// Precise: an estimated index may look into the movie for a real place to start.
    virtual AVIndexLookup Lookup(int64_t key, AVIndexColumn column, bool precise = false) = 0;
    virtual std::optional<AVMovieIndexEntry> GetEntry(int32_t number) = 0;
    virtual int64_t FindStreamChange(int64_t position) { return position; }
    virtual int64_t FindRecording(int64_t /*position*/) { return 0; }
    virtual bool IsGrowing() = 0;
    virtual bool IsEstimated() = 0;
    virtual void SetMetaData(std::shared_ptr<AVMovieMetaData> metaData) = 0;
};

class AVMovieConstraintsFromMetaData : public AVMovieConstraints {
public:
    explicit AVMovieConstraintsFromMetaData(std::shared_ptr<AVMovieMetaData> metaData)
        : metaData_(std::move(metaData)) {}

    int64_t GetStart(AVIndexColumn column) override { return GetMetaData()->GetFirst().Get(column); }
    int64_t GetEnd(AVIndexColumn column) override { return GetMetaData()->GetLast().Get(column); }
    AVIndexLookup Lookup(int64_t key, AVIndexColumn column, bool precise = false) override {
        return GetMetaData()->Lookup(key, column, precise);
    }
    std::optional<AVMovieIndexEntry> GetEntry(int32_t number) override {
        return GetMetaData()->GetEntry(number);
    }
    int64_t FindStreamChange(int64_t position) override { return GetMetaData()->FindStreamChange(position); }
    int64_t FindRecording(int64_t position) override { return GetMetaData()->FindRecording(position); }
    bool IsGrowing() override { return GetMetaData()->IsGrowing(); }
    bool IsEstimated() override { return GetMetaData()->IsEstimated(); }
    void SetMetaData(std::shared_ptr<AVMovieMetaData> metaData) override;

private:
    std::shared_ptr<AVMovieMetaData> GetMetaData() const;

    mutable std::mutex mutex_;
    std::shared_ptr<AVMovieMetaData> metaData_;
};

/// For a live stream without an index.
class AVMovieConstraintsFromStream : public AVMovieConstraints {
public:
    int64_t GetStart(AVIndexColumn) override { return 0; }
    int64_t GetEnd(AVIndexColumn) override { return INT64_MAX; }
    AVIndexLookup Lookup(int64_t key, AVIndexColumn column, bool = false) override {
        return {0, {0, column == kIndexPosition ? 0 : key}};
    }
    std::optional<AVMovieIndexEntry> GetEntry(int32_t) override { return std::nullopt; }
    bool IsGrowing() override { return true; }
    bool IsEstimated() override { return true; }
    void SetMetaData(std::shared_ptr<AVMovieMetaData>) override {}
};

}  // namespace av
