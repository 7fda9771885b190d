// Reads the sample descriptions of movies: image and sound descriptions with the atoms behind them. The fixed
// fields may be in the host's order, as movies keep them, or big-endian, as files do; atoms are big-endian.
#pragma once

#include "core/Errors.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

using ByteSpan = std::span<const uint8_t>;

struct Atom {
    OSType type;
    ByteSpan body;
};

/// The atoms in a row; what is no atom ends the walk.
std::vector<Atom> ReadAtoms(ByteSpan bytes);
/// The body of the first atom of the type, empty when there is none. A path of types goes down into
/// containers:
/// {'wave', 'esds'}.
ByteSpan FindAtom(ByteSpan bytes, std::initializer_list<OSType> path);

/// The fields that all sample descriptions begin with.
struct SampleDescriptionHeader {
    uint32_t size;
    OSType format;
    uint16_t dataReferenceIndex;
    bool bigEndian;

    static std::optional<SampleDescriptionHeader> Read(ByteSpan description);
};

struct ImageDescription {
    OSType format;
    OSType vendor;
    int width, height;
    int depth;
    std::string compressorName;
    std::vector<uint32_t> palette;  // 0xFFRRGGBB; empty without a colour table
    ByteSpan atoms;

    static std::optional<ImageDescription> Read(ByteSpan description);
};

struct SoundDescription {
    OSType format;
    int version;
    int channels, bitsPerSample;
    double sampleRate;
    int compressionID;
    // Version 1: what one packet of compressed sound holds; 0 in version 0.
    uint32_t samplesPerPacket, bytesPerPacket, bytesPerFrame;
    uint32_t formatFlags;  // version 2, 'lpcm': 1 float, 2 big-endian, 4 signed, 8 packed, 32 planar
    ByteSpan atoms;

    static std::optional<SoundDescription> Read(ByteSpan description);
};

/// The decoder's part of an 'esds' body (ISO/IEC 14496-1).
struct ElementaryStreamDescriptor {
    int objectType;
    ByteSpan decoderInfo;  // may be empty

    static std::optional<ElementaryStreamDescriptor> Read(ByteSpan esds);
};
