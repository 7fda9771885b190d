/*
 * Interprets the stream formats of AVI files and maps their codes to the codec codes used in the
 * program. The two format constructors pick the fields out of the Windows structures, and the Map
 * functions choose a codec from the result. Compression codes are kept in the order of their bytes
 * in the file, so they compare directly with FourCC values. Codes that no rule knows are passed
 * on, audio tags in the form of WaveTagCode.
 */
#include "import/readers/avi/AVICodecs.h"

#include "core/ByteReader.h"
#include "media/bitstream/CodecCodes.h"

#include <algorithm>

namespace {

// Entries must be in upper case, because IsMPEGVideoFourCC converts a code before it looks here.
constexpr OSType kMPEGVideo[] = {
    FourCC("DVR "), FourCC("EM2V"), FourCC("LMP2"), FourCC("M1V1"), FourCC("M2V1"), FourCC("MMES"),
    FourCC("MP1V"), FourCC("MP2V"), FourCC("MPEG"), FourCC("MPG1"), FourCC("MPG2"), FourCC("MPV "),
    FourCC("HDV1"), FourCC("HDV2"), FourCC("HDV3"), FourCC("HDV4"), FourCC("HDV5"), FourCC("HDV6"),
    FourCC("HDV7"), FourCC("HDV8"), FourCC("HDV9"), FourCC("HDVA"), FourCC("MX3N"), FourCC("MX3P"),
    FourCC("MX4N"), FourCC("MX4P"), FourCC("MX5N"), FourCC("MX5P"), FourCC("PIM1"), FourCC("PIM2"),
    FourCC("SLIF"), FourCC("VCR2"), FourCC("XD59"), FourCC("XD5A"), FourCC("XD5B"), FourCC("XD5C"),
    FourCC("XD5D"), FourCC("XD5E"), FourCC("XD5F"), FourCC("XDHD"), FourCC("XDV1"), FourCC("XDV2"),
    FourCC("XDV3"), FourCC("XDV4"), FourCC("XDV5"), FourCC("XDV6"), FourCC("XDV7"), FourCC("XDV8"),
    FourCC("XDV9"), FourCC("XDVA"), FourCC("XDVB"), FourCC("XDVC"), FourCC("XDVD"), FourCC("XDVE"),
    FourCC("XDVF"),
};
static_assert(std::size(kMPEGVideo) == 55);

// The place in the table is the language value, so entries can't be sorted or removed.
constexpr char kLanguages[][4] = {
    "",    "ara", "bul", "cat", "zho", "ces", "dan", "deu", "ell", "eng", "spa", "fin",
    "fra", "heb", "hun", "isl", "ita", "jpn", "kor", "nld", "nor", "pol", "por", "roh",
    "ron", "rus", "hrv", "slo", "sqi", "swe", "tha", "tur", "urd", "ind",
};
static_assert(std::size(kLanguages) == 34);

// Codes that stand for themselves or for one other.
constexpr struct {
    // Small numbers stand in the top byte, because the little-endian field is read as big-endian:
    // a compression of 1 is stored as 01 00 00 00 and becomes 1 << 24.
    OSType compression, codec;
} kVideoCodecs[] = {
    {0, FourCC("WRAW")},
    {1u << 24, FourCC("WRLE")},
    {2u << 24, FourCC("WRLE")},
    {3u << 24, FourCC("WRLE")},
    {4u << 24, FourCC("jpeg")},
    {5u << 24, FourCC("png ")},
    {FourCC("CRAM"), FourCC("msvc")},
    {FourCC("WHAM"), FourCC("msvc")},
    {FourCC("azpr"), FourCC("rpza")},
    {FourCC("MJPG"), FourCC("dmb1")},
    {FourCC("H263"), FourCC("h263")},
    {FourCC("I420"), FourCC("j420")},
    {FourCC("IYUV"), FourCC("j420")},
    {FourCC("DX50"), FourCC("DX50")},
    {FourCC("mp4v"), FourCC("mp4v")},
    {FourCC("mp1v"), FourCC("mp1v")},
};

constexpr OSType kDV[] = {FourCC("CDVC"), FourCC("cdvc"), FourCC("DVSD"), FourCC("dvsd"), FourCC("pcdv")};

template <size_t N, class Value>
constexpr bool Contains(const Value (&values)[N], Value value) {
    return std::ranges::find(values, value) != std::end(values);
}

// "ms" and the format tag.
OSType WaveTagCode(int tag) {
    // Tags have 16 bits and fill the lower half: 0x2000 gives 0x6D732000.
    return 0x6D730000u + uint32_t(tag);
}

OSType PCMCode(int bits) {
    // Odd depths go up to the next whole size, so 12 bits are taken as 16 and 20 bits as 24. More
    // than 32 bits keep the code of the plain tag.
    return bits <= 8    ? FourCC("raw ")
           : bits <= 16 ? FourCC("sowt")
           : bits <= 24 ? FourCC("42ni")
           : bits <= 32 ? FourCC("23ni")
                        : WaveTagCode(1);
}

}  // namespace

bool IsMPEGVideoFourCC(OSType code) {
    return Contains(kMPEGVideo, UpperCaseFourCC(code));
}

// Builds the two digits of the stream and the two characters of the kind. Stream 12 with "dc" is
// '12dc' in base 10 and '0Cdc' in base 16. `characters` needs at least two characters, and the
// base can't exceed the 16 digits.
OSType MakeAVIChunkID(std::string_view characters, int streamNumber, int base) {
    constexpr char kDigits[] = "0123456789ABCDEF";
    const auto byte = [](char c) { return uint32_t(uint8_t(c)); };
    const uint32_t low = byte(characters[0]) << 8 | byte(characters[1]);
    if (streamNumber >= base * base) return 0xFFFF0000 | low;  // no chunk has it
    return byte(kDigits[streamNumber / base]) << 24 | byte(kDigits[streamNumber % base]) << 16 | low;
}

uint32_t AVILanguageCode(uint16_t value) {
    // The empty first entry means unknown. A value of 9 gives 'eng', packed as 0x656E67.
    if (value == 0 || value >= std::size(kLanguages)) return 0;
    const char* letters = kLanguages[value];
    return uint32_t(letters[0]) << 16 | uint32_t(letters[1]) << 8 | uint32_t(letters[2]);
}

AVIBitmapFormat::AVIBitmapFormat(std::span<const uint8_t> format) {
    ByteReader in(format);
    in.Skip(4);  // biSize
    width = int32_t(in.LE32());
    // Signed, since Windows bitmaps stored from the top down have a negative height.
    height = int32_t(in.LE32());
    in.Skip(2);  // biPlanes
    bitsPerPixel = in.LE16();
    compression = in.BE32();
    in.Skip(12);  // biSizeImage, biXPelsPerMeter, biYPelsPerMeter
    colorsUsed = in.LE32();
    in.Skip(4);  // biClrImportant
    extraData = in.Rest();
}

bool IsAVISubtitle(OSType compression) {
    const OSType code = UpperCaseFourCC(compression);
    return code == FourCC("XSUB") || code == FourCC("DXSA") || code == FourCC("DXSB");
}

AVIWaveFormat::AVIWaveFormat(std::span<const uint8_t> format) {
    constexpr int kExtensible = 0xFFFE, kMPEG = 0x50;
    constexpr size_t kExtensibleSize = 40, kMPEGSize = 40;
    ByteReader in(format);
    tag = in.LE16();
    channels = in.LE16();
    // The field is unsigned; the cap keeps large values from turning negative as int.
    sampleRate = int(std::min<uint32_t>(in.LE32(), INT32_MAX));
    bytesPerSecond = int(std::min<uint32_t>(in.LE32(), INT32_MAX));
    blockAlign = in.LE16();
    bitsPerSample = in.LE16();
    in.Skip(2);  // cbSize
    const auto extension = extraData = in.Rest();
    // The extensible form holds the real tag in the first two bytes of a GUID at offset 24: 18
    // bytes of common fields, then the 6 skipped here. With the other 14 bytes of the GUID this
    // ends at 40, where the codec's own data begins.
    if (tag == kExtensible && format.size() >= kExtensibleSize) {
        ByteReader extensible(extension);
        extensible.Skip(6);  // wValidBitsPerSample, dwChannelMask
        tag = extensible.LE16();
        extensible.Skip(14);  // the same in all GUIDs of formats
        extraData = extensible.Rest();
    }
    // The layer is the first field behind the common 18 bytes. For other formats or sizes it isn't
    // read.
    if (tag == kMPEG && format.size() == kMPEGSize) mpegLayer = ByteReader(extension).LE16();
}

bool AVIWaveFormat::IsVorbis() const {
    constexpr int kTags[] = {0x4178, 0x566F, 0x674F, 0x6750, 0x6751, 0x676F, 0x6770, 0x6771};
    return Contains(kTags, tag);
}

bool AVIWaveFormat::IsPCM() const {
    constexpr int kTags[] = {1, 3, 6, 7};  // integers, floats, A-law, µ-law
    return Contains(kTags, tag);
}

OSType MapAVIVideoCodec(const AVIBitmapFormat& format, bool isPAL) {
    const OSType code = format.compression;
    // The table goes first and compares exactly, so a code listed there, such as 'DX50', keeps its
    // own mapping whatever the family tests below would say.
    for (const auto& row : kVideoCodecs)
        if (row.compression == code) return row.codec;
    // Only DV depends on the television system.
    if (Contains(kDV, code)) return isPAL ? FourCC("dvcp") : FourCC("dvc ");
    if (IsMPEG4ASPFourCC(code)) return FourCC("XVID");
    if (IsMSMPEG4V1FourCC(code)) return FourCC("MPG4");
    if (IsMSMPEG4V2FourCC(code)) return FourCC("DIV2");
    if (IsMSMPEG4V3FourCC(code)) return FourCC("DIV3");
    if (IsMPEGVideoFourCC(code)) return FourCC("mp2v");
    // Subtitle codes are unified, so 'xsub' becomes 'XSUB'; other unknown codes stay as they are
    // spelt.
    return IsAVISubtitle(code) ? UpperCaseFourCC(code) : code;
}

OSType MapAVIAudioCodec(const AVIWaveFormat& format) {
    switch (format.tag) {
        case 1:
            return PCMCode(format.bitsPerSample);
        case 3:
            if (format.bitsPerSample == 32) return FourCC("23lf");
            if (format.bitsPerSample == 64) return FourCC("46lf");
            // Floats of other depths get the code of their tag at the end.
            break;
        case 6:
            return FourCC("alaw");
        case 7:
            return FourCC("ulaw");
        case 0x50:
            if (format.mpegLayer == 1) return FourCC(".mp1");
            // The layer field is a set of flags in which layer 3 is 4, hence the comparison. A
            // value of 0 ends up as layer 2.
            return format.mpegLayer >= 3 ? FourCC(".mp3") : FourCC(".mp2");
        case 0x55:
            return FourCC(".mp3");
        case 0xFF:
        case 0x4143:
        case 0x706D:
            return FourCC("mp4a");
        case 0xA109:
            return FourCC("XoSp");
        default:
            break;
    }
    return format.IsVorbis() ? FourCC("XoVs") : WaveTagCode(format.tag);
}
