/*
 * Keeps a movie header as one flat byte vector and finds atoms by walking their size fields from
 * the root each time, so there is no index to keep up to date. Lookups return an offset or kNone,
 * and kNone may be passed on as a parent, which lets searches be chained without checks between
 * them. Edits of fields happen in place; only ReplaceAtom moves bytes, and it corrects the sizes
 * of the enclosing atoms first.
 */
#include "import/atoms/CAtomTree.h"

#include "core/ByteReader.h"
#include "core/Errors.h"
#include "media/mp4/Atoms.h"

#include <algorithm>

namespace {

constexpr size_t kHeaderSize = 8, kMaxTreeSize = size_t(256) << 20;

/// Where an atom's first child stands; 0 for one without children.
size_t GetFirstChild(OSType type) {
    switch (type) {
        case FourCC("moov"):
        case FourCC("trak"):
        case FourCC("mdia"):
        case FourCC("minf"):
        case FourCC("dinf"):
        case FourCC("stbl"):
        case FourCC("edts"):
        case FourCC("udta"):
        case FourCC("tref"):
        case FourCC("tapt"):
            return kHeaderSize;
        case FourCC("dref"):
        case FourCC("stsd"):
            return 16;  // behind version, flags and count
        default:
            return 0;
    }
}

// Fills from the last byte backwards, so with a size of 2 only the low 16 bits of the value are
// stored.
void PutBE(uint8_t* place, size_t value, size_t size) {
    while (size--) place[size] = uint8_t(value), value >>= 8;
}

}  // namespace

CAtomTree::CAtomTree(std::vector<uint8_t> bytes) : bytes_(std::move(bytes)) {
    // The first field has to equal the whole length, which also turns away a root with a 64-bit
    // size, as that has 1 there.
    if (bytes_.size() < kHeaderSize || bytes_.size() > kMaxTreeSize ||
        ByteReader(bytes_).BE32() != bytes_.size())
        ThrowLException(kErrBadParameter);
}

uint32_t CAtomTree::GetSize(int64_t atom) const {
    if (atom < 0 || size_t(atom) + kHeaderSize > bytes_.size()) return 0;
    const size_t stated = ByteReader(bytes_).At(size_t(atom)).BE32();
    // A stated size that runs past the buffer is cut to what is left, so spans made from it stay
    // inside.
    return uint32_t(std::min(stated, bytes_.size() - size_t(atom)));
}

std::span<const uint8_t> CAtomTree::GetAtom(int64_t atom) const {
    const uint32_t size = GetSize(atom);
    return size ? std::span(bytes_).subspan(size_t(atom), size) : std::span<const uint8_t>();
}

uint32_t CAtomTree::Get32(int64_t atom, size_t field) const {
    return ByteReader(GetAtom(atom)).At(field).BE32();
}

uint16_t CAtomTree::Get16(int64_t atom, size_t field) const {
    return ByteReader(GetAtom(atom)).At(field).BE16();
}

void CAtomTree::Set(int64_t atom, size_t field, uint32_t value, size_t size) {
    if (field + size <= GetSize(atom)) PutBE(&bytes_[size_t(atom) + field], value, size);
}

CAtomTree::Range CAtomTree::GetChildren(int64_t parent) const {
    const uint32_t size = GetSize(parent);
    const size_t first = GetFirstChild(GetType(parent));
    if (first == 0 || first > size) return {0, 0};
    return {size_t(parent) + first, size_t(parent) + size};
}

int64_t CAtomTree::GetNextChild(int64_t parent, int64_t previous) const {
    const Range children = GetChildren(parent);
    // The previous child's size is read anew, so a loop may replace the child it stands on and
    // still step to the right place.
    const size_t place = previous == kNone ? children.begin : size_t(previous) + Get32(previous, 0);
    if (place > children.end) return kNone;
    const auto child = AtomWalker(std::span(bytes_).subspan(place, children.end - place)).Next();
    return child && child->headerSize == kHeaderSize ? int64_t(place) : kNone;  // sizes are edited in place
}

int64_t CAtomTree::FindChild(int64_t parent, OSType type, int index) const {
    int64_t child = kNone;
    while ((child = GetNextChild(parent, child)) != kNone) {
        // The index goes down only on a match of type: with 'trak', 'free', 'trak' and index 1,
        // the second 'trak' is returned.
        if (GetType(child) == type && index-- == 0) break;
    }
    return child;
}

int64_t CAtomTree::FindPath(int64_t parent, std::initializer_list<OSType> types) const {
    for (OSType type : types) parent = FindChild(parent, type);
    return parent;
}

std::vector<size_t> CAtomTree::FindParents(size_t target) const {
    std::vector<size_t> parents;
    for (int64_t atom = 0; size_t(atom) != target;) {
        parents.push_back(size_t(atom));
        int64_t child = GetNextChild(atom);
        while (child != kNone && size_t(child) + GetSize(child) <= target) child = GetNextChild(atom, child);
        if (child == kNone || size_t(child) > target) return {};
        atom = child;
    }
    return parents;
}

OSStatus CAtomTree::ReplaceAtom(int64_t offset, std::span<const uint8_t> atom) {
    const size_t oldSize = GetSize(offset);
    ByteReader in(atom);
    if (oldSize < kHeaderSize || atom.size() < kHeaderSize || in.BE32() != atom.size() || in.BE32() == 0 ||
        bytes_.size() - oldSize + atom.size() > kMaxTreeSize)
        return kErrBadParameter;
    // The parents have to be found while the old sizes still hold. Each then changes by the
    // difference: a parent of 100 bytes whose child grows from 20 to 32 becomes 112.
    const std::vector<size_t> parents = FindParents(size_t(offset));
    if (offset != 0 && parents.empty()) return kErrBadParameter;
    for (size_t parent : parents)
        PutBE(&bytes_[parent], Get32(int64_t(parent), 0) + atom.size() - oldSize, 4);
    const auto place = bytes_.begin() + offset;
    // Room is made or taken at the atom's end, so its own offset stays. The new atom must not be a
    // view into this tree, since growing can move the buffer before the copy.
    if (atom.size() > oldSize)
        bytes_.insert(place + int64_t(oldSize), atom.size() - oldSize, 0);
    else
        bytes_.erase(place + int64_t(atom.size()), place + int64_t(oldSize));
    std::copy(atom.begin(), atom.end(), bytes_.begin() + offset);
    return noErr;
}

OSType CAtomTree::GetTrackHandlerType(int64_t track) const {
    return Get32(FindPath(track, {FourCC("mdia"), FourCC("hdlr")}), 16);
}

int CAtomTree::CountTracks() const {
    int count = 0;
    for (int64_t child = kNone; (child = GetNextChild(0, child)) != kNone;)
        count += GetType(child) == FourCC("trak");
    return count;
}

int64_t CAtomTree::GetSampleDescription(int64_t track) const {
    return GetNextChild(FindPath(track, {FourCC("mdia"), FourCC("minf"), FourCC("stbl"), FourCC("stsd")}));
}
