// The descriptions that movies carry for each track's samples: fixed fields, then extension atoms. The
// program keeps the fixed fields in the machine's byte order and the atoms big-endian; what comes from a file
// may be big-endian throughout, and is read as well.
#pragma once

#include "core/ByteWriter.h"
#include "core/Status.h"
#include "media/mp4/Atoms.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

/// A description as files store it, in the machine's byte order. Kinds of media without known fields keep
/// theirs behind the first 16 bytes.
std::vector<uint8_t> MakeHostOrderDescription(std::span<const uint8_t> stored, OSType mediaType);

/// Where the fields stand, from the start of a description.
namespace ImageField {
constexpr size_t kVendor = 20, kWidth = 32, kHeight = 34, kFrameCount = 48, kName = 50, kDepth = 82,
                 kColorTable = 84, kAtoms = 86;
}
namespace AudioField {
constexpr size_t kVersion = 16, kChannels = 24, kSampleSize = 26, kCompression = 28, kRate = 32,
                 kSamplesPerPacket = 36, kRate64 = 40, kChannels32 = 48, kBitsPerChannel = 56,
                 kFormatFlags = 60, kBytesPerPacket = 64, kFramesPerPacket = 68;
}
/// The box that text stands in: top, left, bottom, right.
namespace TextField {
constexpr size_t kDisplayFlags = 16;                 // of 'tx3g'
constexpr size_t kTimedTextBox = 26, kTextBox = 30;  // of 'tx3g' and of 'text'
constexpr uint32_t kAllAreForced = 0x80000000;       // a display flag
}  // namespace TextField

/// Reads a description in either byte order. Fields outside it read as 0.
class SampleDescriptionReader {
public:
    explicit SampleDescriptionReader(std::span<const uint8_t> description);

    size_t GetSize() const { return bytes_.size(); }
    OSType GetFormat() const { return Get32(4); }
    uint16_t Get16(size_t offset) const;
    uint32_t Get32(size_t offset) const;
    double GetDouble(size_t offset) const;

    /// The atoms of an image description, behind its color table when it has one.
    AtomWalker GetImageAtoms() const;
    /// The atoms of a sound description, behind the fixed part of its version.
    AtomWalker GetAudioAtoms() const;

private:
    std::span<const uint8_t> From(size_t offset) const;

    std::span<const uint8_t> bytes_;
    bool bigEndian_ = false;
};

struct ImageDescriptionFields {
    OSType codec = 0;
    int width = 0, height = 0;
    uint16_t revision = 1;
    OSType vendor = 0;
    uint32_t quality = 512;  // temporal and spatial
    std::string_view name = {};
    int depth = 24;
};
/// 86 bytes, without color table and atoms.
std::vector<uint8_t> MakeImageDescription(const ImageDescriptionFields& fields);

constexpr int16_t kFixedCompression = -1, kVariableCompression = -2;

/// Version 1: one packet is a fixed number of samples.
struct SoundDescriptionFields {
    OSType format = 0;
    int channels = 0, sampleSize = 16, sampleRate = 0;
    int16_t compression = kVariableCompression;
    int samplesPerPacket = 0, bytesPerPacket = 0, bytesPerFrame = 0, bytesPerSample = 2;
};
std::vector<uint8_t> MakeSoundDescription(const SoundDescriptionFields& fields);  // 52 bytes

/// Version 2: any number of channels, any rate. The last four fields are for linear PCM only.
struct SoundDescription2Fields {
    OSType format = 0;
    int channels = 0, sampleSize = 16, sampleRate = 0;
    int bitsPerChannel = 0, formatFlags = 0, bytesPerPacket = 0, framesPerPacket = 0;
};
std::vector<uint8_t> MakeSoundDescription2(const SoundDescription2Fields& fields);  // 72 bytes

/// The description of timed text that lies centred at the bottom of the picture.
std::vector<uint8_t> MakeTimedTextDescription(int boxWidth, int boxHeight, int fontSize);

/// Adds an atom behind those that are there; an empty body adds none. Image atoms end with a 32-bit zero that
/// counts to the description and that the next atom overwrites.
void AddImageDescriptionAtom(std::vector<uint8_t>& description, OSType type, std::span<const uint8_t> body);
void AddSoundDescriptionAtom(std::vector<uint8_t>& description, OSType type, std::span<const uint8_t> body);

/// Adds bytes that are no atoms, as some audio decoders want theirs.
void AppendDescriptionBytes(std::vector<uint8_t>& description, std::span<const uint8_t> bytes);

void SetDescriptionFormat(std::vector<uint8_t>& description, OSType format);
void SetDescription16(std::vector<uint8_t>& description, size_t offset, uint16_t value);

/// What an 'esds' atom says (ISO/IEC 14496-1).
struct ElementaryStreamDescriptor {
    static constexpr uint8_t kVisual = 0x20, kAudio = 0x40, kSubpicture = 0xE0;
    uint8_t objectType = 0;
    std::span<const uint8_t> config = {};  // the decoder's own bytes; empty when missing or malformed
};
/// From the atom's body, version and flags included.
std::optional<ElementaryStreamDescriptor> ParseElementaryStreamDescriptor(std::span<const uint8_t> body);

/// Descriptor lengths take one byte each, or four as most writers have them.
enum class DescriptorLengths { kShort, kLong };
/// The atom's body again. A short length holds up to 127 bytes.
std::vector<uint8_t> MakeElementaryStreamDescriptor(const ElementaryStreamDescriptor& stream,
                                                    uint16_t streamId,
                                                    DescriptorLengths lengths = DescriptorLengths::kLong);
