#include "Lib/AV/core/input/AVMovieMetaData.h"

#include <algorithm>

namespace av {
namespace {

int64_t FindLast(const std::vector<int64_t>& places, int64_t position) {
    const auto behind = std::ranges::upper_bound(places, position);
    return behind == places.begin() ? 0 : behind[-1];
}

}  // namespace

AVMovieMetaData::AVMovieMetaData(std::span<const AVMovieIndexEntry> entries, int64_t endPosition)
    : entries_(entries.begin(), entries.end()) {
    while (endPosition > 0 && !entries_.empty() && entries_.back().position >= endPosition)
        entries_.pop_back();
    if (entries_.size() <= 2) return;
    if (entries_[0].time < 0 || entries_[0].time >= entries_[1].time) entries_[0].time = 0;
    if (entries_.back().time < entries_[entries_.size() - 2].time) entries_.pop_back();
}

void AVMovieMetaData::Clear() {
    std::lock_guard lock(mutex_);
    entries_.clear();
}

void AVMovieMetaData::DropBefore(int64_t position) {
    std::lock_guard lock(mutex_);
    while (!entries_.empty() && entries_.front().position < position) entries_.pop_front();
}

void AVMovieMetaData::Append(const AVMovieIndexEntry& entry) {
    std::lock_guard lock(mutex_);
    entries_.push_back(entry);
}

std::optional<AVMovieIndexEntry> AVMovieMetaData::GetEntry(int32_t number) const {
    std::lock_guard lock(mutex_);
    return size_t(number) < entries_.size() ? std::optional(entries_[size_t(number)]) : std::nullopt;
}

AVIndexLookup AVMovieMetaData::Lookup(int64_t key, AVIndexColumn column, bool /*precise*/) {
    std::lock_guard lock(mutex_);
    if (entries_.empty()) return {};
    if (key < entries_.front().Get(column)) return {-1, entries_.front()};
    if (key >= entries_.back().Get(column)) return {-1, entries_.back()};
    const auto behind = std::partition_point(entries_.begin() + 1, entries_.end(),
                                             [&](const auto& entry) { return entry.Get(column) <= key; });
    return {int32_t(behind - entries_.begin() - 1), behind[-1]};
}

int64_t AVMovieMetaData::FindStreamChange(int64_t position) const {
    return streamChanges_ ? FindLast(streamChanges_->ids, position) : position;
}

int64_t AVMovieMetaData::FindRecording(int64_t position) const {
    return streamChanges_ ? FindLast(streamChanges_->joints, position) : 0;
}

AVMovieIndexEntry AVMovieMetaData::GetFirst() const {
    return GetEntry(0).value_or(AVMovieIndexEntry());
}

AVMovieIndexEntry AVMovieMetaData::GetLast() const {
    std::lock_guard lock(mutex_);
    return entries_.empty() ? AVMovieIndexEntry() : entries_.back();
}

void AVMovieConstraintsFromMetaData::SetMetaData(std::shared_ptr<AVMovieMetaData> metaData) {
    std::lock_guard lock(mutex_);
    if (metaData) metaData_ = std::move(metaData);
}

std::shared_ptr<AVMovieMetaData> AVMovieConstraintsFromMetaData::GetMetaData() const {
    std::lock_guard lock(mutex_);
    return metaData_;
}

}  // namespace av
