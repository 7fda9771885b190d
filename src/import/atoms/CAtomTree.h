// A movie header in memory: atoms within atoms, addressed by their byte offsets, whose parents' sizes follow
// when one is replaced.
#pragma once

#include "core/Status.h"

#include <cstdint>
#include <span>
#include <vector>

class CAtomTree {
public:
    static constexpr int64_t kNone = -1;

    /// Throws kErrBadParameter unless the bytes are exactly one atom, the root at offset 0.
    explicit CAtomTree(std::vector<uint8_t> bytes);

    // Offsets stay valid while nothing before them is replaced. Children end at the first one that is too
    // short or passes its parent's end.
    int64_t GetNextChild(int64_t parent, int64_t previous = kNone) const;
    /// The index counts children of that type only.
    int64_t FindChild(int64_t parent, OSType type, int index = 0) const;
    int64_t FindPath(int64_t parent, std::initializer_list<OSType> types) const;
    /// 0 or kErrBadParameter when there is no such atom, the new one is none, or the header would pass 256
    /// MiB.
    OSStatus ReplaceAtom(int64_t offset, std::span<const uint8_t> atom);

    int CountTracks() const;
    /// 0 without one.
    OSType GetTrackHandlerType(int64_t track) const;
    int64_t GetSampleDescription(int64_t track) const;  // the first one

    // All numbers are big-endian. 0 outside the atom, and nothing is written there.
    OSType GetType(int64_t atom) const { return Get32(atom, 4); }
    uint32_t GetSize(int64_t atom) const;
    uint32_t Get32(int64_t atom, size_t field) const;
    uint16_t Get16(int64_t atom, size_t field) const;
    void Set32(int64_t atom, size_t field, uint32_t value) { Set(atom, field, value, 4); }
    void Set16(int64_t atom, size_t field, uint16_t value) { Set(atom, field, value, 2); }
    std::span<const uint8_t> GetAtom(int64_t atom) const;
    std::span<const uint8_t> GetBytes() const { return bytes_; }

private:
    struct Range {
        size_t begin, end;
    };
    Range GetChildren(int64_t parent) const;  // empty for atoms that hold no others
    std::vector<size_t> FindParents(size_t target) const;
    void Set(int64_t atom, size_t field, uint32_t value, size_t size);

    std::vector<uint8_t> bytes_;
};
