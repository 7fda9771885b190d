#include "media/mp4/FragmentedFile.h"

#include "core/ByteReader.h"
#include "media/mp4/Atoms.h"

#include <algorithm>
#include <array>

namespace {

constexpr int64_t kHeaderSize = 8;

bool IsTopLevelType(OSType type) {
    constexpr OSType kTypes[] = {FourCC("mdat"), FourCC("free"), FourCC("skip"), FourCC("sidx"),
                                 FourCC("ssix"), FourCC("styp"), FourCC("emsg"), FourCC("prft"),
                                 FourCC("uuid"), FourCC("mfra"), FourCC("meta"), FourCC("udta"),
                                 FourCC("ftyp"), FourCC("moov"), FourCC("wide"), FourCC("moof")};
    return std::ranges::count(kTypes, type) > 0;
}

/// None when they don't fill their parent.
std::vector<AtomPlace> ReadChildren(CBigFile& file, const AtomPlace& parent) {
    constexpr size_t kMaxCount = 1 << 12;  // some writers describe each frame by itself
    std::vector<AtomPlace> children;
    for (int64_t position = parent.body; position < parent.end; position = children.back().end) {
        const auto child = ReadAtomPlace(file, position, parent.end);
        if (!child || !child->type || children.size() == kMaxCount) return {};
        children.push_back(*child);
    }
    return children;
}

/// One that is damaged ends the demuxer's walk.
bool IsFragmentHeader(CBigFile& file, const AtomPlace& moof) {
    const std::vector<AtomPlace> children = ReadChildren(file, moof);
    return !children.empty() && children[0].type == FourCC("mfhd") &&
           std::ranges::none_of(children, [&](const AtomPlace& child) {
               return child.type == FourCC("traf") && ReadChildren(file, child).empty();
           });
}

/// `attemptsLeft` bounds the work on a file that is full of what only looks like fragments.
std::optional<int64_t> FindFragment(CBigFile& file, int64_t position, int& attemptsLeft) {
    constexpr std::string_view kType = "moof";
    constexpr size_t kFirstPiece = 4096, kMaxPiece = 1 << 20;
    std::vector<char> bytes(kFirstPiece);
    for (const int64_t length = file.GetLength(); position + kHeaderSize <= length;) {
        const std::string_view piece(bytes.data(), file.ReadAtMost(bytes.data(), bytes.size(), position));
        for (size_t at = 3; (at = piece.find(kType, at + 1)) != piece.npos;) {
            const int64_t start = position + int64_t(at) - 4;
            const auto atom = ReadAtomPlace(file, start, length);
            if (atom && IsFragmentHeader(file, *atom)) return start;
            if (--attemptsLeft < 0) return std::nullopt;
        }
        if (piece.size() < bytes.size()) break;
        position += int64_t(piece.size()) - kHeaderSize;
        bytes.resize(std::min(2 * bytes.size(), kMaxPiece));
    }
    return std::nullopt;
}

/// Tags or padding may follow the last fragment.
bool IsTrailer(CBigFile& file, int64_t position) {
    constexpr int64_t kMaxSize = 16 << 10;
    std::array<uint8_t, kHeaderSize> header = {};
    file.ReadAtMost(header.data(), header.size(), position);
    const OSType type = ByteReader(std::span(header).subspan(4)).BE32();
    return file.GetLength() - position <= kMaxSize && !IsTopLevelType(type);
}

}  // namespace

void CFragmentedFile::OpenDataFork(int permission) {
    CBigFile::OpenDataFork(permission);
    patches_.clear();
    resumptions_.clear();
    breaksOff_ = countsFromHeader_ = false;
    const auto moov = FindAtom(*this, {FourCC("moov")});
    isFragmented_ = moov && FindAtom(*this, {FourCC("moov"), FourCC("mvex")});
    if (moov) FollowAtoms(moov->end);
}

void CFragmentedFile::FollowAtoms(int64_t start) {
    const int64_t length = GetLength();
    int attemptsLeft = 1000, atomsLeft = 1 << 24;
    std::optional<AtomPlace> last;
    for (int64_t position = start; position < length && atomsLeft > 0; --atomsLeft) {
        const auto atom = ReadAtomPlace(*this, position, length);
        const bool isSound =
            atom && (!isFragmented_ || (atom->type == FourCC("moof") ? IsFragmentHeader(*this, *atom)
                                                                     : IsTopLevelType(atom->type)));
        if (isSound) {
            if (atom->type == FourCC("moof")) CorrectDataOffsets(*atom);
            last = atom;
            position = atom->end;
            continue;
        }
        // When bytes are missing from the media data, the next fragment lies inside the stated size.
        const bool isBehindData = last && last->type == FourCC("mdat");
        const int64_t place = isBehindData ? last->start : position;
        const auto next =
            isFragmented_ ? FindFragment(*this, place + kHeaderSize, attemptsLeft) : std::optional<int64_t>();
        if (!next) {
            const bool lacksData = last && last->type == FourCC("moof");
            breaksOff_ = !isFragmented_ || lacksData || !IsTrailer(*this, position);
            return;
        }
        const int64_t size = *next - place;
        ByteWriter header;
        header.BE32(size <= UINT32_MAX ? uint32_t(size) : 1);
        header.BE32(isBehindData ? FourCC("mdat") : FourCC("free"));
        if (size > UINT32_MAX) header.BE64(uint64_t(size));
        patches_.push_back({place, header.Take()});
        resumptions_.push_back(*next);
        last.reset();
        position = *next;
    }
    breaksOff_ = last && last->type == FourCC("moof");
}

/// Some writers state where a fragment lies in the file. That is wrong when bytes are missing before it.
void CFragmentedFile::CorrectDataOffsets(const AtomPlace& moof) {
    const auto data = ReadAtomPlace(*this, moof.end, GetLength());
    for (const AtomPlace& traf : ReadChildren(*this, moof)) {
        if (traf.type != FourCC("traf")) continue;
        for (const AtomPlace& tfhd : ReadChildren(*this, traf)) {
            std::array<uint8_t, 16> bytes = {};
            if (tfhd.type != FourCC("tfhd")) continue;
            ReadAtMost(bytes.data(), bytes.size(), tfhd.body);
            ByteReader in(bytes);
            const bool isStated = in.BE32() & 1;  // base-data-offset-present
            in.Skip(4);                           // track_ID
            const auto offset = int64_t(in.BE64());
            countsFromHeader_ |= isStated && offset == moof.start;
            const bool isBehindData = data && data->type == FourCC("mdat") && offset >= data->end;
            if (isStated && offset != moof.start &&
                (isBehindData || (countsFromHeader_ && !resumptions_.empty())))
                patches_.push_back({tfhd.body + 8, ByteWriter().BE64(uint64_t(moof.start)).Take()});
        }
    }
}

size_t CFragmentedFile::ReadAtMost(void* buffer, size_t count, int64_t position) {
    const size_t read = CBigFile::ReadAtMost(buffer, count, position);
    const auto endOf = [](const Patch& patch) { return patch.position + int64_t(patch.bytes.size()); };
    const int64_t end = position + int64_t(read);
    for (auto patch = std::ranges::upper_bound(patches_, position, {}, endOf);
         patch != patches_.end() && patch->position < end; ++patch) {
        const int64_t start = std::max(position, patch->position);
        std::copy_n(&patch->bytes[size_t(start - patch->position)], std::min(end, endOf(*patch)) - start,
                    static_cast<uint8_t*>(buffer) + (start - position));
    }
    return read;
}
