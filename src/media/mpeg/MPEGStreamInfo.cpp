/*
 * Keeps a time-ordered index of positions in a stream and answers lookups by time, byte offset or
 * direction. Entries come either from a file through Load, or one by one through AddEntry,
 * followed by FinishIndex and then SetEnd. Both ways end in TakeBaseTime, which sets the base that
 * the lookups subtract from stored times. Load sorts what it reads, but AddEntry keeps the order
 * of arrival, so a caller who builds an index has to add entries by rising time for the time
 * search to work.
 */
#include "media/mpeg/MPEGStreamInfo.h"

#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "core/Errors.h"
#include "platform/base/Files.h"

#include <algorithm>
#include <new>

namespace {

constexpr size_t kEntrySize = 40;
constexpr size_t kMoreEntries = 20000;
constexpr size_t kMaxFileSize = 8 << 20;  // days of recording; the main thread waits for it

// Fields are read in file order, big-endian, and add up to 2+1+1+8+8+4+4+12 = 40 bytes. WriteEntry
// has to mirror any change here, and kEntrySize has to follow.
MPEGStreamInfoEntry ReadEntry(ByteReader& in) {
    MPEGStreamInfoEntry entry;
    std::ranges::copy(in.Bytes(entry.tag.size()), entry.tag.begin());
    entry.kind = in.U8();
    entry.reserved = in.U8();
    entry.byteOffset = int64_t(in.BE64());
    entry.time = int64_t(in.BE64());
    entry.firstPictureSize = int32_t(in.BE32());
    entry.flags = int32_t(in.BE32());
    std::ranges::copy(in.Bytes(entry.reserved2.size()), entry.reserved2.begin());
    return entry;
}

void WriteEntry(ByteWriter& out, const MPEGStreamInfoEntry& entry) {
    out.Bytes(entry.tag).U8(entry.kind).U8(entry.reserved);
    out.BE64(uint64_t(entry.byteOffset)).BE64(uint64_t(entry.time));
    out.BE32(uint32_t(entry.firstPictureSize)).BE32(uint32_t(entry.flags)).Bytes(entry.reserved2);
}

// Times come from files and may be anything.
int64_t Add(int64_t a, int64_t b) {
    // Unsigned addition wraps around, where signed overflow would be undefined behaviour.
    return int64_t(uint64_t(a) + uint64_t(b));
}
int64_t Subtract(int64_t a, int64_t b) {
    return int64_t(uint64_t(a) - uint64_t(b));
}

bool IsEarlier(const MPEGStreamInfoEntry& a, const MPEGStreamInfoEntry& b) {
    return a.time < b.time;
}

}  // namespace

OSStatus MPEGStreamInfo::Load() {
    // Cleared before reading, so that a failed read leaves no entries or times of an earlier load.
    entries_.clear();
    baseTime_ = duration_ = 0;
    std::vector<uint8_t> bytes;
    if (const int error = platform::ReadWholeFile(file_.GetPOSIXPath(), bytes, kMaxFileSize))
        return StatusFromErrno(error);
    entries_.reserve(bytes.size() / kEntrySize);
    // A trailing piece shorter than one entry is ignored.
    for (ByteReader in(bytes); in.GetLeft() >= kEntrySize;) entries_.push_back(ReadEntry(in));
    std::stable_sort(entries_.begin(), entries_.end(), IsEarlier);
    TakeBaseTime();
    return noErr;
}

OSStatus MPEGStreamInfo::Save() const {
    if (!file_.IsValid()) return noErr;
    // Sorts a copy, since saving must not reorder the entries in memory; entries with equal times
    // keep their order.
    std::vector<MPEGStreamInfoEntry> sorted = entries_;
    std::stable_sort(sorted.begin(), sorted.end(), IsEarlier);
    ByteWriter out;
    for (const MPEGStreamInfoEntry& entry : sorted) WriteEntry(out, entry);
    return StatusFromErrno(platform::ReplaceFile(file_.GetPOSIXPath(), out.Get()));
}

void MPEGStreamInfo::AddEntry(const MPEGStreamInfoEntry& entry) {
    try {
        // Grows in fixed steps, not by a factor, which limits the spare memory of a long index.
        if (entries_.size() == entries_.capacity()) entries_.reserve(entries_.size() + kMoreEntries);
        entries_.push_back(entry);
    } catch (const std::bad_alloc&) {
        ThrowLException(kErrNullPointer);
    }
}

void MPEGStreamInfo::FinishIndex() {
    const auto first = std::find_if(entries_.begin(), entries_.end(), [](const MPEGStreamInfoEntry& entry) {
        return entry.kind == 1 && entry.flags & MPEGStreamInfoEntry::kAccessPoint;
    });
    // Has to come before TakeBaseTime, which prefers this mark over plain access points.
    if (first != entries_.end()) first->flags |= MPEGStreamInfoEntry::kFirstAccessPoint;
    TakeBaseTime();
}

void MPEGStreamInfo::SetEnd(int64_t streamSize, int64_t duration) {
    // An offset of -1 counts as 0 here, so an empty stream gets no end entry.
    if (entries_.empty() || std::max<int64_t>(entries_.back().byteOffset, 0) >= streamSize) return;
    // The end lies at least one tick after the last entry, which keeps the time order. With base
    // 1000, duration_ 500 and a given duration of 400, it is stored as 1000 + 501 = 1501.
    AddEntry({.byteOffset = streamSize,
              .time = Add(baseTime_, std::max(duration, Add(duration_, 1))),
              .flags = MPEGStreamInfoEntry::kAccessPoint});
    TakeBaseTime();
}

/// Times count from the first entry marked as such, else from the first access point, else from the first
/// entry.
void MPEGStreamInfo::TakeBaseTime() {
    if (entries_.empty()) return;
    const MPEGStreamInfoEntry* base = &entries_.front();
    // The first pass looks through all entries for the stronger mark. With flags 0, 1, 3 the third
    // entry becomes the base, although the second is an access point.
    for (const int32_t flag : {MPEGStreamInfoEntry::kFirstAccessPoint, MPEGStreamInfoEntry::kAccessPoint}) {
        const auto match =
            std::find_if(entries_.begin(), entries_.end(),
                         [flag](const MPEGStreamInfoEntry& entry) { return entry.flags & flag; });
        if (match == entries_.end()) continue;
        base = &*match;
        break;
    }
    baseTime_ = base->time;
    duration_ = Subtract(entries_.back().time, baseTime_);
}

int64_t MPEGStreamInfo::GetTimeAtOffset(int64_t byteOffset) const {
    // Searches from the back and skips entries without an offset.
    for (auto entry = entries_.rbegin(); entry != entries_.rend(); ++entry)
        if (entry->byteOffset >= 0 && entry->byteOffset <= byteOffset)
            return Subtract(entry->time, baseTime_);
    return -1;
}

std::optional<MPEGStreamInfo::AccessPoint> MPEGStreamInfo::FindAccessPoint(bool firstOnly, int32_t index,
                                                                           int direction) const {
    const int32_t wanted =
        MPEGStreamInfoEntry::kFirstAccessPoint | (firstOnly ? 0 : MPEGStreamInfoEntry::kAccessPoint);
    const int32_t step = direction < 0 ? -1 : 1;
    // The entry at the index itself is not considered, so -1 going forward or the entry count
    // going backward covers the whole index. The 64-bit counter keeps the first step from
    // overflowing. The returned pointer is valid only until the entries change.
    for (int64_t i = int64_t(index) + step; i >= 0 && i < GetEntryCount(); i += step)
        if (entries_[size_t(i)].flags & wanted) return AccessPoint{int32_t(i), &entries_[size_t(i)]};
    return {};
}

std::optional<MPEGStreamInfo::AccessPoint> MPEGStreamInfo::FindAccessPointAtTime(bool firstOnly,
                                                                                 int64_t time) const {
    const auto later =
        std::upper_bound(entries_.begin(), entries_.end(), Add(time, baseTime_),
                         [](int64_t time, const MPEGStreamInfoEntry& entry) { return time < entry.time; });
    // The search starts just before the first later entry. With base 1000, stored times 1000,
    // 1500, 2000 and time 500, that later entry is index 2, so index 1 is tried first.
    return FindAccessPoint(firstOnly, int32_t(later - entries_.begin()), -1);
}

int64_t MPEGStreamInfo::SnapToAccessPoint(int64_t time, bool firstOnly) const {
    const std::optional<AccessPoint> point = FindAccessPointAtTime(firstOnly, time);
    return point ? Subtract(point->entry->time, baseTime_) : time;
}
