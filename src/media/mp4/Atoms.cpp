/*
 * Turns the size and type at the head of an atom into ranges: spans for atoms in memory, places
 * for atoms in a file. AtomHeader::Read judges both kinds by the room that the parent leaves, and
 * the walks go on from the end that it yields. StatedSamples goes down the tree by a more lenient
 * reading of its own and adds up stated samples until they pass a limit that grows with the file.
 * Tags and joined files are found by place, and two small writers put atoms together.
 */
#include "media/mp4/Atoms.h"

#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/files/CBigFile.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

struct AtomHeader {
    OSType type;
    size_t headerSize;
    uint64_t size;  // with the header; 0 for "all that is left"

    static std::optional<AtomHeader> Read(std::span<const uint8_t> bytes, uint64_t room) {
        ByteReader in(bytes);
        uint64_t size = in.BE32();
        const OSType type = in.BE32();
        if (size == 1) size = in.BE64();  // largesize
        // A size below the bytes just read would send a walk back into the header or leave it on
        // the spot: 12 is refused behind a largesize, where the header alone takes 16. A size of 0
        // passes, and the callers decide what it means.
        if (!in.IsGood() || size > room || (size != 0 && size < in.GetPosition())) return std::nullopt;
        return AtomHeader{type, in.GetPosition(), size};
    }
};

std::optional<AtomPlace> FindChild(CBigFile& file, const AtomPlace& parent, OSType type) {
    // That many atoms of 8 bytes take 128 MB, so the bound cuts off nothing but such files.
    int siblingsLeft = 1 << 24;  // a huge file may be nothing but empty atoms
    for (int64_t start = parent.body; start < parent.end && siblingsLeft > 0; --siblingsLeft) {
        const auto child = ReadAtomPlace(file, start, parent.end);
        // A child that can't be read ends the search with nothing, as no place is known from which
        // to go on.
        if (!child || child->type == type) return child;
        start = child->end;
    }
    return std::nullopt;
}

/// Counts the samples that a file states. As lenient as the readers that it protects: an atom that passes its
/// parent's end is cut there, and any container may lie in any other.
class StatedSamples {
public:
    StatedSamples(CBigFile& file, uint64_t limit) : file_(file), limit_(limit) {}

    bool IsWithinLimit() {
        Count(0, file_.GetLength(), 0);
        return count_ <= limit_;
    }

private:
    void Count(int64_t start, int64_t parentEnd, int depth);
    void EndTrack();
    void CountPacketsOfChunks();

    CBigFile& file_;
    const uint64_t limit_;
    uint64_t count_ = 0;
    // Of the track that is being read.
    int64_t sampleToChunk_ = 0;  // where the entries begin
    uint32_t sampleToChunkCount_ = 0, chunkCount_ = 0;
    // Held back from count_ until the track ends, because the handler and the durations that
    // decide whether they matter may stand behind the size table.
    uint64_t equalSampleCount_ = 0;           // those of one size
    bool isAudio_ = false, isOther_ = false;  // by its handlers
    bool isSteady_ = false;                   // each sample lasts for one unit of time
};

// Adds the atoms between the two positions to count_ and calls itself for containers. What it
// learns about a track stays in the fields until EndTrack settles it.
void StatedSamples::Count(int64_t start, int64_t parentEnd, int depth) {
    constexpr OSType kContainers[] = {FourCC("moov"), FourCC("trak"), FourCC("edts"), FourCC("mdia"),
                                      FourCC("minf"), FourCC("dinf"), FourCC("stbl"), FourCC("mvex"),
                                      FourCC("moof"), FourCC("traf"), FourCC("udta"), FourCC("tref"),
                                      FourCC("sinf"), FourCC("schi")};
    constexpr int kDeepest = 16;
    if (depth == kDeepest) return;
    // The limit is asked before each atom, so the walk ends soon after the answer is known,
    // however large the file is.
    while (start < parentEnd && count_ <= limit_) {
        uint8_t bytes[32];
        const auto room = uint64_t(parentEnd - start);
        // The longest header takes 16 bytes, and the fields wanted behind it end within 16 more:
        // those of 'stts' are version, count, and the first entry's count and duration.
        ByteReader in({bytes, file_.ReadAtMost(bytes, std::min<uint64_t>(sizeof bytes, room), start)});
        uint64_t size = in.BE32();
        const OSType type = in.BE32();
        if (size == 1) size = in.BE64();
        if (!in.IsGood() || (size != 0 && size < in.GetPosition())) break;
        const int64_t body = start + int64_t(in.GetPosition());
        // A parent with 100 bytes left and a child that states 500 gives a child of 100.
        // AtomHeader::Read would refuse it, and its samples would go uncounted.
        const int64_t end = size == 0 || size > room ? parentEnd : start + int64_t(size);
        ++count_;                                // so that a huge file of empty atoms ends, too
        if (type == FourCC("trak")) EndTrack();  // the one around it, in a false file
        // The children come first; 'trak' is closed on the next line, when its tables have been
        // seen.
        if (std::ranges::count(kContainers, type)) Count(body, end, depth + 1);
        if (type == FourCC("trak")) EndTrack();
        in.Skip(4);
        const bool isSizeTable = type == FourCC("stsz") || type == FourCC("stz2");
        // The order of the two reads matters: size tables have the common size before the count,
        // while the other tables begin with the count.
        const uint32_t commonSize = isSizeTable ? in.BE32() : 0, entryCount = in.BE32();
        // With a common size the table has no entries, so 12 bytes can state billions of samples.
        // Other size tables and runs count at once.
        if (type == FourCC("stsz") && commonSize > 0)
            equalSampleCount_ += entryCount;
        else if (isSizeTable || type == FourCC("trun"))
            count_ += entryCount;
        if (type == FourCC("hdlr")) {
            const OSType kind = in.BE32();
            isAudio_ |= kind == FourCC("soun");
            // QuickTime files have a second handler, for the data, in the same track. Its kinds
            // 'alis' and 'url ' must not make a sound track look like another.
            isOther_ |= kind != FourCC("soun") && kind != FourCC("alis") && kind != FourCC("url ");
        }
        if (type == FourCC("stts")) {
            in.Skip(4);  // the first entry's count
            // One entry with a duration of 1 is how uncompressed sound is described, one sample
            // for each tick of the clock.
            isSteady_ = entryCount == 1 && in.BE32() == 1;
        }
        if (type == FourCC("stco") || type == FourCC("co64")) chunkCount_ = entryCount;
        if (type == FourCC("stsc")) {
            sampleToChunk_ = body + 8;
            sampleToChunkCount_ = entryCount;
        }
        // The tables in a compressed header can't be counted here. The sum goes past any limit
        // that GetMaxSampleCount gives, which is 2^24 at most.
        if (type == FourCC("cmov")) count_ += UINT32_MAX;
        start = end;
    }
}

// Adds what could not be judged before the whole track was read, and clears the fields for the
// next one. A track without tables adds nothing but the round of the loop over its chunks, if any.
void StatedSamples::EndTrack() {
    CountPacketsOfChunks();
    // Of uncompressed audio readers only make entries for packets.
    if (!isAudio_ || isOther_ || !isSteady_) count_ += equalSampleCount_;
    equalSampleCount_ = 0;
    isAudio_ = isOther_ = isSteady_ = false;
}

/// A few bytes can state any number of audio samples for a chunk, which is then read in packets.
void StatedSamples::CountPacketsOfChunks() {
    constexpr uint32_t kLeastPacket = 160;
    const uint64_t end = uint64_t(chunkCount_) + 1;
    uint64_t chunk = 1;
    uint32_t samples = 0;
    // Each entry holds until the next one's first chunk, so a round adds the chunks of the entry
    // before it, and one round more closes the last. With 10 chunks and the entries (1, 1600
    // samples) and (4, 320), the rounds add 1, then 1 + 3 * 10, then 1 + 7 * 2. The product stays
    // below 2^57 and can't overflow.
    for (uint64_t i = 0; i <= sampleToChunkCount_ && chunk < end && count_ <= limit_; ++i) {
        // Zeros stand in for what lies behind the file's end; a first chunk of 0 is out of order
        // and ends the loop.
        uint8_t bytes[12] = {};
        file_.ReadAtMost(bytes, sizeof bytes, sampleToChunk_ + int64_t(i) * int64_t(sizeof bytes));
        ByteReader in(bytes);
        const uint64_t firstChunk = in.BE32();
        // One that is out of order counts for all that are left.
        const uint64_t next =
            i < sampleToChunkCount_ && firstChunk >= chunk ? std::min(firstChunk, end) : end;
        count_ += 1 + (next - chunk) * (samples / kLeastPacket);
        chunk = next;
        samples = in.BE32();
    }
    sampleToChunkCount_ = chunkCount_ = 0;
}

}  // namespace

// Takes the four words that turn and scale as 16.16 numbers, so 0x10000 is 1. A determinant near
// 0, as from a matrix of zeros, would press the picture to a line or a point.
bool CanBeMatrix(std::span<const uint8_t> words) {
    constexpr double kOne = 1 << 16, kLargest = 1000, kSmallest = 1e-6;
    ByteReader in(words);
    const auto read = [&in] { return int32_t(in.BE32()) / kOne; };
    const double a = read(), b = read();
    // The third word of a row belongs to the perspective and isn't judged.
    in.Skip(4);
    const double c = read(), d = read();
    return std::max({std::abs(a), std::abs(b), std::abs(c), std::abs(d)}) <= kLargest &&
           std::abs(a * d - b * c) >= kSmallest;
}

// A file of 4 MiB may state 262,144 + 1,048,576 samples. From 63 MiB on the upper bound holds.
size_t GetMaxSampleCount(uint64_t fileSize) {
    constexpr size_t kAlwaysAllowed = 1 << 18, kMaxCount = 1 << 24, kBytesPerSample = 4;
    return std::min(kAlwaysAllowed + fileSize / kBytesPerSample, kMaxCount);
}

bool HasRoomForItsSamples(CBigFile& file) {
    return StatedSamples(file, GetMaxSampleCount(uint64_t(file.GetLength()))).IsWithinLimit();
}

std::optional<Atom> AtomWalker::Next() {
    const auto header = AtomHeader::Read(rest_, rest_.size());
    // On failure rest_ stays as it was, so GetRest still gives the bytes that could not be walked.
    if (!header || header->size == 0) return std::nullopt;
    const Atom atom = {header->type, rest_.first(header->size).subspan(header->headerSize),
                       header->headerSize};
    rest_ = rest_.subspan(header->size);
    return atom;
}

// The walker is a copy, so the caller's own doesn't move. An atom without a body gives the same
// empty span as a missing one.
std::span<const uint8_t> FindAtom(AtomWalker atoms, OSType type) {
    while (const auto atom = atoms.Next())
        if (atom->type == type) return atom->body;
    return {};
}

std::optional<AtomPlace> ReadAtomPlace(CBigFile& file, int64_t start, int64_t parentEnd) {
    uint8_t bytes[16];
    // The start must not lie behind the parent's end, for the difference becomes an unsigned
    // number. At the end itself the room is 0 and the header can't be read.
    const auto room = uint64_t(parentEnd - start);
    const size_t count = file.ReadAtMost(bytes, std::min<uint64_t>(sizeof bytes, room), start);
    const auto header = AtomHeader::Read({bytes, count}, room);
    if (!header) return std::nullopt;
    return AtomPlace{start, start + int64_t(header->headerSize),
                     header->size ? start + int64_t(header->size) : parentEnd, header->type};
}

std::optional<AtomPlace> FindAtom(CBigFile& file, std::initializer_list<OSType> path) {
    // The file itself plays the parent of the top level. Once a step finds nothing, place stays
    // empty and the later types are passed over.
    std::optional<AtomPlace> place = AtomPlace{0, 0, file.GetLength()};
    for (const OSType type : path)
        if (place) place = FindChild(file, *place, type);
    return place;
}

bool IsFollowedByMovieFile(CBigFile& file) {
    const auto moov = FindAtom(file, {FourCC("moov")});
    // The first search ends where the header begins, so a file type atom that stands behind the
    // header can't count for both files.
    if (!moov || !FindChild(file, {0, 0, moov->start}, FourCC("ftyp"))) return false;
    return FindChild(file, {moov->end, moov->end, file.GetLength()}, FourCC("ftyp")).has_value();
}

MovieFileTags ReadTagsOfFile(const TFSSpec& location) {
    // 76 years with 19 leap days: 27,759 days of 86,400 seconds. Earlier dates are taken for
    // clocks that were not set.
    constexpr uint64_t kFrom1904To1980 = 2'398'377'600;
    MovieFileTags tags;
    try {
        CBigFile file(location);
        file.OpenDataFork();
        const auto moov = FindAtom(file, {FourCC("moov")});
        if (!moov) return tags;
        if (const auto header = FindChild(file, *moov, FourCC("mvhd"))) {
            std::array<uint8_t, 12> bytes = {};
            file.ReadAtMost(bytes.data(), bytes.size(), header->body);
            ByteReader in(bytes);
            // Version 1 has dates of 64 bits. The condition reads the version first, and the
            // branch then reads the date behind it; both forms fit in 12 bytes.
            const uint64_t time = in.BE32() >> 24 == 1 ? in.BE64() : in.BE32();
            if (time >= kFrom1904To1980 && time <= UINT32_MAX) tags.creationTime = time;
        }
        const auto userData = FindChild(file, *moov, FourCC("udta"));
        const auto meta = userData ? FindChild(file, *userData, FourCC("meta")) : std::nullopt;
        // Asked before the vector is made, so a false size can't claim the memory.
        if (!meta || meta->end - meta->start > kMaxAtomSizeInMemory) return tags;
        std::vector<uint8_t> bytes(size_t(meta->end - meta->start));
        file.ReadAt(bytes.data(), bytes.size(), meta->start);
        // Moved in after the read, so that an exception leaves meta empty and still keeps the date
        // found before.
        tags.meta = std::move(bytes);
    } catch (const LException&) {
    }
    return tags;
}

void AppendAtom(ByteWriter& out, OSType type, std::span<const uint8_t> body) {
    // The size has 32 bits and counts the 8 bytes of the header, so a body must stay that much
    // below 4 GiB.
    out.BE32(uint32_t(body.size() + 8)).BE32(type).Bytes(body);
}

std::vector<uint8_t> MakeAtom(OSType type, std::initializer_list<std::span<const uint8_t>> parts) {
    size_t size = 8;
    // The size stands in front of the parts, so it is summed before they are written.
    for (const auto& part : parts) size += part.size();
    ByteWriter out;
    out.BE32(uint32_t(size)).BE32(type);
    for (const auto& part : parts) out.Bytes(part);
    return out.Take();
}
