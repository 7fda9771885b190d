// The atoms (boxes) that MP4 and QuickTime files are made of: walked and found in memory and in files, and
// made.
#pragma once

#include "core/ByteWriter.h"

#include <optional>

class CBigFile;
class TFSSpec;

struct Atom {
    OSType type;
    std::span<const uint8_t> body;
    size_t headerSize = 8;  // 16 with a size of 64 bits

    std::span<const uint8_t> GetWhole() const { return {body.data() - headerSize, headerSize + body.size()}; }
};

/// Walks atoms laid end to end; over at a size of 0 and at the first one that is too short or passes the end.
class AtomWalker {
public:
    explicit AtomWalker(std::span<const uint8_t> atoms) : rest_(atoms) {}
    std::optional<Atom> Next();
    std::span<const uint8_t> GetRest() const { return rest_; }  // from the next atom on

private:
    std::span<const uint8_t> rest_;
};

/// The body of the first atom of a type; empty when there is none.
std::span<const uint8_t> FindAtom(AtomWalker atoms, OSType type);
inline std::span<const uint8_t> FindAtom(std::span<const uint8_t> atoms, OSType type) {
    return FindAtom(AtomWalker(atoms), type);
}

/// Positions in a file.
struct AtomPlace {
    int64_t start, body, end;
    OSType type = 0;
};
/// The atom that begins there; none when it is too short or passes its parent's end. Throws read errors.
std::optional<AtomPlace> ReadAtomPlace(CBigFile& file, int64_t start, int64_t parentEnd);
/// The atom that the types lead to, from the top level down. Throws read errors.
std::optional<AtomPlace> FindAtom(CBigFile& file, std::initializer_list<OSType> path);
/// Another file was joined to its end: a file type atom stands behind the header. Throws read errors.
bool IsFollowedByMovieFile(CBigFile& file);

/// False for damaged ones. `words` are the nine of a header's matrix.
bool CanBeMatrix(std::span<const uint8_t> words);

/// The most samples that a header may state for a file of that size.
size_t GetMaxSampleCount(uint64_t fileSize);
/// False when an MP4 or QuickTime file states more than those, in its header or its fragments, or may hide
/// them in a compressed header. To be asked before FFmpeg opens it, which makes an entry for each stated
/// sample.
bool HasRoomForItsSamples(CBigFile& file);

/// No real header or metadata is larger.
constexpr int64_t kMaxAtomSizeInMemory = 256 << 20;

/// What an MP4 or QuickTime file says of itself.
struct MovieFileTags {
    uint64_t creationTime = 0;  // seconds since 1904; 0 also when the camera didn't know the date
    std::vector<uint8_t> meta;  // the whole 'meta' atom of the user data
};
/// Nothing where the file can't be read.
MovieFileTags ReadTagsOfFile(const TFSSpec& location);
constexpr double kFrom1904To2001 = 3'061'152'000;  // where absolute times begin

void AppendAtom(ByteWriter& out, OSType type, std::span<const uint8_t> body);
/// An atom around the parts.
std::vector<uint8_t> MakeAtom(OSType type, std::initializer_list<std::span<const uint8_t>> parts);
