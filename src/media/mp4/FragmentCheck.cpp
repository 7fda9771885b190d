/*
 * Judges a 'moof' atom from the outside in: its children must fill it, 'mfhd' must come first, and
 * each 'traf' must hold children that fill it. Unless the tables are trusted, ReadDefaults then
 * takes the values from 'tfhd', and IsSoundRun measures each table of samples by them and by the
 * end of the media data. The first contradiction ends the check. The object holds references to
 * the file and the time scales, which must outlive it.
 */
#include "media/mp4/FragmentCheck.h"

#include "core/ByteReader.h"
#include "core/files/CBigFile.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace {

// The vector is as long as the atom states until the read has shown what is there, so callers
// bound the size first.
std::vector<uint8_t> ReadBody(CBigFile& file, const AtomPlace& atom) {
    std::vector<uint8_t> bytes(size_t(atom.end - atom.body));
    bytes.resize(file.ReadAtMost(bytes.data(), bytes.size(), atom.body));
    return bytes;
}

/// All types are printable.
bool CanBeType(OSType type) {
    for (int shift = 0; shift < 32; shift += 8) {
        const uint32_t character = type >> shift & 0xFF;
        if (character < ' ' || (character > '~' && character != 0xA9)) return false;
    }
    return true;
}

}  // namespace

std::vector<AtomPlace> ReadChildren(CBigFile& file, const AtomPlace& parent) {
    constexpr size_t kMaxCount = 1 << 12;  // some writers describe each frame by itself
    std::vector<AtomPlace> children;
    // The next position is taken from the child just added. Any child that can't be read empties
    // the whole answer, so a list that isn't empty covers its parent without a gap.
    for (int64_t position = parent.body; position < parent.end; position = children.back().end) {
        const auto child = ReadAtomPlace(file, position, parent.end);
        if (!child || !child->type || children.size() == kMaxCount) return {};
        children.push_back(*child);
    }
    return children;
}

bool FragmentCheck::IsSound(const AtomPlace& moof) const {
    constexpr int64_t kNumberSize = 8;
    const std::vector<AtomPlace> children = ReadChildren(file_, moof);
    if (children.empty() || children[0].type != FourCC("mfhd")) return false;
    // Version with flags, and the fragment's number.
    if (!trustsTables_ && children[0].end - children[0].body != kNumberSize) return false;
    return std::ranges::all_of(children, [&](const AtomPlace& child) {
        if (child.type != FourCC("traf")) return trustsTables_ || CanBeType(child.type);
        const std::vector<AtomPlace> traf = ReadChildren(file_, child);
        return !traf.empty() && (trustsTables_ || HasSoundTables(moof, traf));
    });
}

bool FragmentCheck::HasSoundTables(const AtomPlace& moof, const std::vector<AtomPlace>& traf) const {
    constexpr int64_t kLongestTime = 12;
    // 'tfhd' has to be the first child, because the runs can't be judged without its values.
    const auto defaults = ReadDefaults(moof, traf[0]);
    if (!defaults) return false;
    const auto data = ReadAtomPlace(file_, moof.end, file_.GetLength());
    // Without media data right behind the fragment no end is known, and the largest number leaves
    // the runs practically unbounded.
    const int64_t dataEnd = data && data->type == FourCC("mdat") ? data->end : INT64_MAX;
    return std::ranges::all_of(traf, [&](const AtomPlace& atom) {
        // A version and a time of 64 bits.
        if (atom.type == FourCC("tfdt")) return atom.end - atom.body <= kLongestTime;
        return atom.type == FourCC("trun") ? IsSoundRun(atom, *defaults, dataEnd) : CanBeType(atom.type);
    });
}

/// None when the atom is damaged.
std::optional<FragmentCheck::Defaults> FragmentCheck::ReadDefaults(const AtomPlace& moof,
                                                                   const AtomPlace& tfhd) const {
    constexpr int64_t kLongestSize = 32, kLongestSeconds = 3600;
    // With each optional field there are 8 bytes of version and track, 8 of the offset and 4 times
    // 4 of the others.
    if (tfhd.type != FourCC("tfhd") || tfhd.end - tfhd.body > kLongestSize) return std::nullopt;
    const std::vector<uint8_t> bytes = ReadBody(file_, tfhd);
    ByteReader in(bytes);
    const uint32_t flags = in.BE32();
    const auto timeScale = timeScales_.find(in.BE32());
    if (timeScale == timeScales_.end()) return std::nullopt;
    // An hour in the track's time: 324,000,000 at 90,000 units a second.
    Defaults defaults = {.longest = kLongestSeconds * timeScale->second};
    // The offsets of runs count from the fragment's start when the stated base is that very place
    // or, without one, when the flag 0x20000 says so. Otherwise dataStart stays -1 and their
    // places aren't judged.
    const bool isFromHeader = flags & 1 ? int64_t(in.BE64()) == moof.start : flags & 0x20000;
    if (isFromHeader) defaults.dataStart = moof.start;
    if (flags & 2) in.Skip(4);  // sample_description_index
    // The 1 stands for a duration left to the film's header, so that just a stated 0 counts as
    // lacking.
    const uint32_t duration = flags & 8 ? in.BE32() : 1;
    defaults.lacksDurations = duration == 0;
    if (flags & 0x10) defaults.size = in.BE32();
    if (flags & 0x20) in.Skip(4);  // default_sample_flags
    // Flags that don't fit the length leave bytes over or run past the end; either is damage.
    if (!in.IsGood() || in.GetPosition() != bytes.size() || duration > defaults.longest) return std::nullopt;
    return defaults;
}

bool FragmentCheck::IsSoundRun(const AtomPlace& trun, const Defaults& defaults, int64_t dataEnd) const {
    constexpr int64_t kMaxSize = 1 << 20;  // of a table that is looked through
    if (trun.end - trun.body > kMaxSize) return true;
    const std::vector<uint8_t> bytes = ReadBody(file_, trun);
    ByteReader in(bytes);
    const uint32_t flags = in.BE32(), count = in.BE32();
    const int64_t fieldsSize = 4 * std::popcount(flags & 0x5), entrySize = 4 * std::popcount(flags & 0xF00);
    // Each set bit adds a field of 4 bytes. Flags of 0x301 with 10 samples need 8 + 4 + 10 * 8 =
    // 92 bytes, no more and no less.
    if (!in.IsGood() || int64_t(bytes.size()) != 8 + fieldsSize + count * entrySize) return false;
    if (defaults.lacksDurations && !(flags & 0x100) && count > 1) return false;
    const bool isPlaced = flags & 1 && defaults.dataStart >= 0;
    const int64_t offset = flags & 1 ? int32_t(in.BE32()) : 0;
    if (flags & 4) in.Skip(4);  // first_sample_flags
    // Without entries the sizes are one product, which fits in 64 bits, and the loop is skipped.
    // Else a few bytes could make it run four billion times.
    uint64_t size = entrySize ? 0 : uint64_t(count) * defaults.size;
    for (uint32_t i = 0; entrySize && i < count; ++i) {
        const uint32_t duration = flags & 0x100 ? in.BE32() : 0;
        const uint32_t sampleSize = flags & 0x200 ? in.BE32() : defaults.size;
        if (flags & 0x400) in.Skip(4);  // sample_flags
        // The delay is read as signed, for pictures may be shown earlier than they are decoded.
        const int64_t delay = flags & 0x800 ? int32_t(in.BE32()) : 0;
        if (duration > defaults.longest || std::abs(delay) > defaults.longest) return false;
        if (flags & 0x200 && sampleSize == 0) return false;
        size += sampleSize;
    }
    if (!isPlaced) return true;
    // With a fragment at 1000, media data up to 9000 and an offset of 500, the samples may take
    // 7500 bytes.
    const int64_t room = dataEnd - defaults.dataStart - offset;
    return offset >= 0 && room >= 0 && size <= uint64_t(room);
}
