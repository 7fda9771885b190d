#include "media/mp4/Atoms.h"

#include "core/ByteReader.h"
#include "core/files/CBigFile.h"

#include <algorithm>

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
        if (!in.IsGood() || size > room || (size != 0 && size < in.GetPosition())) return std::nullopt;
        return AtomHeader{type, in.GetPosition(), size};
    }
};

std::optional<AtomPlace> FindChild(CBigFile& file, const AtomPlace& parent, OSType type) {
    for (int64_t start = parent.body; start < parent.end;) {
        uint8_t bytes[16];
        const auto room = uint64_t(parent.end - start);
        const size_t count = file.ReadAtMost(bytes, std::min<uint64_t>(sizeof bytes, room), start);
        const auto header = AtomHeader::Read({bytes, count}, room);
        if (!header) break;
        const int64_t end = header->size ? start + int64_t(header->size) : parent.end;
        if (header->type == type) return AtomPlace{start, start + int64_t(header->headerSize), end};
        start = end;
    }
    return std::nullopt;
}

/// As lenient as the readers that it protects: an atom that passes its parent's end is cut there, and any
/// container may lie in any other.
uint64_t CountStatedSamples(CBigFile& file, int64_t start, int64_t parentEnd, int depth = 0) {
    constexpr OSType kContainers[] = {FourCC("moov"), FourCC("trak"), FourCC("edts"), FourCC("mdia"),
                                      FourCC("minf"), FourCC("dinf"), FourCC("stbl"), FourCC("mvex"),
                                      FourCC("moof"), FourCC("traf"), FourCC("udta"), FourCC("tref"),
                                      FourCC("sinf"), FourCC("schi")};
    constexpr int kDeepest = 16;
    uint64_t count = 0;
    while (start < parentEnd && depth < kDeepest) {
        uint8_t bytes[28];
        const auto room = uint64_t(parentEnd - start);
        ByteReader in({bytes, file.ReadAtMost(bytes, std::min<uint64_t>(sizeof bytes, room), start)});
        uint64_t size = in.BE32();
        const OSType type = in.BE32();
        if (size == 1) size = in.BE64();
        if (!in.IsGood() || (size != 0 && size < in.GetPosition())) break;
        const int64_t end = size == 0 || size > room ? parentEnd : start + int64_t(size);
        if (std::ranges::count(kContainers, type))
            count += CountStatedSamples(file, start + int64_t(in.GetPosition()), end, depth + 1);
        const bool isSizeTable = type == FourCC("stsz") || type == FourCC("stz2");
        if (isSizeTable || type == FourCC("trun")) {
            in.Skip(isSizeTable ? 8 : 4);
            count += in.BE32();
        }
        if (type == FourCC("cmov")) count += UINT32_MAX;
        start = end;
    }
    return count;
}

}  // namespace

size_t GetMaxSampleCount(uint64_t fileSize) {
    constexpr size_t kAlwaysAllowed = 1 << 18, kMaxCount = 1 << 24, kBytesPerSample = 4;
    return std::min(kAlwaysAllowed + fileSize / kBytesPerSample, kMaxCount);
}

bool HasRoomForItsSamples(CBigFile& file) {
    const int64_t size = file.GetLength();
    return CountStatedSamples(file, 0, size) <= GetMaxSampleCount(uint64_t(size));
}

std::optional<Atom> AtomWalker::Next() {
    const auto header = AtomHeader::Read(rest_, rest_.size());
    if (!header || header->size == 0) return std::nullopt;
    const Atom atom = {header->type, rest_.first(header->size).subspan(header->headerSize),
                       header->headerSize};
    rest_ = rest_.subspan(header->size);
    return atom;
}

std::span<const uint8_t> FindAtom(AtomWalker atoms, OSType type) {
    while (const auto atom = atoms.Next())
        if (atom->type == type) return atom->body;
    return {};
}

std::optional<AtomPlace> FindAtom(CBigFile& file, std::initializer_list<OSType> path) {
    std::optional<AtomPlace> place = AtomPlace{0, 0, file.GetLength()};
    for (const OSType type : path)
        if (place) place = FindChild(file, *place, type);
    return place;
}

bool IsFollowedByMovieFile(CBigFile& file) {
    const auto moov = FindAtom(file, {FourCC("moov")});
    if (!moov || !FindChild(file, {0, 0, moov->start}, FourCC("ftyp"))) return false;
    return FindChild(file, {moov->end, moov->end, file.GetLength()}, FourCC("ftyp")).has_value();
}

std::vector<uint8_t> ReadMetaAtomOfFile(const TFSSpec& location) try {
    CBigFile file(location);
    file.OpenDataFork();
    const auto meta = FindAtom(file, {FourCC("moov"), FourCC("udta"), FourCC("meta")});
    if (!meta || meta->end - meta->start > kMaxAtomSizeInMemory) return {};
    std::vector<uint8_t> bytes(size_t(meta->end - meta->start));
    file.ReadAt(bytes.data(), bytes.size(), meta->start);
    return bytes;
} catch (const LException&) {
    return {};
}

void AppendAtom(ByteWriter& out, OSType type, std::span<const uint8_t> body) {
    out.BE32(uint32_t(body.size() + 8)).BE32(type).Bytes(body);
}

std::vector<uint8_t> MakeAtom(OSType type, std::initializer_list<std::span<const uint8_t>> parts) {
    size_t size = 8;
    for (const auto& part : parts) size += part.size();
    ByteWriter out;
    out.BE32(uint32_t(size)).BE32(type);
    for (const auto& part : parts) out.Bytes(part);
    return out.Take();
}
