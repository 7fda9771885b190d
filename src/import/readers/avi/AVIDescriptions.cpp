/*
 * Builds QuickTime sample descriptions from the 'strf' bytes of an AVI stream and the info already
 * worked out for it. A picture's description starts from a plain one, whose depth, color table and
 * pixel format are then set from the bitmap header, before atoms are added behind. For audio the
 * codec gives a pair of format codes, the info decides between the older description and version
 * 2, and the code so chosen decides which decoder data follows. Both makers need a stream whose
 * format is long enough for its header, which AVIFile checks while parsing.
 */
#include "import/readers/avi/AVIDescriptions.h"

#include "core/ByteReader.h"
#include "import/readers/CodecDescriptions.h"
#include "import/readers/XiphHeaders.h"
#include "import/readers/avi/AVICodecs.h"
#include "import/readers/avi/OggHeaders.h"
#include "media/mp4/SampleDescription.h"

#include <algorithm>
#include <bit>

namespace {

// Uncompressed pictures and the run-length and palette codings: what their bits mean stands in the header.
constexpr bool DependsOnBitmap(OSType compression) {
    // Small numbers stand in the top byte, so this bound covers 0 to 3. The codings 4 and 5, whole
    // JPEG and PNG pictures, are above it.
    return compression <= 0x03FFFFFF || compression == FourCC("CRAM") || compression == FourCC("WHAM");
}

// 8 bytes, then for each color its index, red, green and blue, as the description's other fields in host
// order.
void AddColorTable(std::vector<uint8_t>& description, const AVIBitmapFormat& format) {
    // A count of 0 means a full palette: 8 bits give 256 colors. The shift relies on the caller,
    // which comes here with 15 bits at most.
    size_t count = format.colorsUsed > 0 ? format.colorsUsed : size_t(1) << format.bitsPerPixel;
    // Headers may promise more colors than they carry: 256 stated with 40 bytes behind the header
    // gives 10. Without this the loop would read past the data.
    count = std::min({count, size_t(256), format.extraData.size() / 4});
    if (count == 0) return;
    // Id 0 says that the table follows in the description itself.
    SetDescription16(description, ImageField::kColorTable, 0);
    ByteWriter table;
    // The last field is the index of the last color, not the count, so a count of 0 had to leave
    // earlier: it would become 65535.
    table.Zeros(6).Host(uint16_t(count - 1));
    for (size_t i = 0; i < count; ++i) {
        const uint8_t* color = &format.extraData[i * 4];  // blue, green, red
        // Multiplying by 257 repeats the byte in both halves of 16 bits: 0x80 becomes 0x8080 and
        // 0xFF becomes 0xFFFF, so full brightness stays full.
        table.Host(uint16_t(i)).Host(uint16_t(color[2] * 257));
        table.Host(uint16_t(color[1] * 257)).Host(uint16_t(color[0] * 257));
    }
    AppendDescriptionBytes(description, table.Get());
}

// The pixel format that the color masks stand for; 0 for unusual ones.
OSType PixelFormatOfMasks(const AVIBitmapFormat& format) {
    // Masks are read as little-endian numbers, so their lowest byte is the first in memory. Red
    // 0x0000FF00, green 0x00FF0000 and blue 0xFF000000 mean an unused byte, then red, green, blue:
    // pixel format 32. The last row is 5-5-5 with its two bytes swapped, 0x7C00 showing as 0x007C.
    constexpr struct {
        int bits;
        uint32_t red, green, blue;
        OSType pixelFormat;
    } kFormats[] = {
        {32, 0x0000FF00, 0x00FF0000, 0xFF000000, 32},
        {32, 0xFF000000, 0x00FF0000, 0x0000FF00, FourCC("ABGR")},
        {32, 0x000000FF, 0x0000FF00, 0x00FF0000, FourCC("RGBA")},
        {24, 0x000000FF, 0x0000FF00, 0x00FF0000, 24},
        {16, 0xF800, 0x07E0, 0x001F, FourCC("L565")},
        {16, 0x007C, 0xE003, 0x1F00, 16},
    };
    ByteReader masks(format.extraData);
    const uint32_t red = masks.LE32(), green = masks.LE32(), blue = masks.LE32();
    for (const auto& row : kFormats) {
        if (row.bits == format.bitsPerPixel && row.red == red && row.green == green && row.blue == blue) {
            return row.pixelFormat;
        }
    }
    return 0;
}

void AddBitmapLayout(std::vector<uint8_t>& description, const AVIBitmapFormat& format) {
    constexpr OSType kBitFields = 3u << 24;
    // Without a bit count the depth from the basic description stays.
    if (format.bitsPerPixel == 0) return;
    SetDescription16(description, ImageField::kDepth, uint16_t(format.bitsPerPixel));
    if (!DependsOnBitmap(format.compression)) return;
    // From 16 bits up a pixel holds its color directly and needs no table.
    if (format.bitsPerPixel <= 15) AddColorTable(description, format);
    if (format.compression == kBitFields) {
        // Masks outside the table leave the format code as it was.
        if (const OSType pixelFormat = PixelFormatOfMasks(format))
            SetDescriptionFormat(description, pixelFormat);
    }
    const bool isCode = format.compression > 0x05FFFFFF;
    // A number goes back to its plain value, 0x01000000 to 1, while a code such as 'CRAM' is
    // written whole.
    const uint32_t value = isCode ? format.compression : format.compression >> 24;
    AddImageDescriptionAtom(description, FourCC("bmp "), ByteWriter().BE32(value).Get());
}

// PCM codes name the order of the bytes; QuickTime has one code and a flag.
struct AudioCodes {
    OSType format, format2;  // of the two versions of descriptions
    bool isLittleEndian = false;
};
AudioCodes GetAudioCodes(OSType codec) {
    switch (codec) {
        case FourCC("42ni"):
        case FourCC("23ni"):
        case FourCC("23lf"):
        case FourCC("46lf"):
            // Swapping the bytes turns '42ni' into 'in24' and '46lf' into 'fl64', the codes of the
            // older description. The order of the bytes is lost by that, hence the flag.
            return {__builtin_bswap32(codec), FourCC("lpcm"), true};
        case FourCC("raw "):
        case FourCC("sowt"):
            return {codec, FourCC("lpcm")};
        case FourCC("mp4a"):
            return {codec, FourCC("aac ")};
        default:
            return {codec, codec};
    }
}

// Tags of codings whose packets have lengths of their own.
bool IsCompressed(const AVIWaveFormat& format) {
    constexpr int kTags[] = {8,     0x50,  0x55,  0x92,   0xFF,   0x160,  0x161,  0x162,
                             0x163, 0x164, 0x450, 0x2000, 0x2001, 0x4143, 0x706D, 0xA109};
    // The tag is the extension's when there is one, so a codec wrapped in an extensible format is
    // found as well.
    return format.IsVorbis() || std::ranges::find(kTags, format.tag) != std::end(kTags);
}

// 'wave': the original format, and the wave format under the codec's own code.
void AddWaveFormat(std::vector<uint8_t>& description, OSType format, std::span<const uint8_t> waveFormat) {
    ByteWriter wave;
    // Atom sizes include their own 8 bytes of size and type: 12 for 'frma' with one code. The
    // empty atom of type 0 at the end closes the list.
    wave.BE32(12).BE32(FourCC("frma")).BE32(format);
    AppendAtom(wave, format, waveFormat);
    wave.BE32(8).BE32(0);
    AddSoundDescriptionAtom(description, FourCC("wave"), wave.Get());
}

void AddLittleEndianFlag(std::vector<uint8_t>& description, OSType format) {
    ByteWriter wave;
    wave.BE32(12).BE32(FourCC("frma")).BE32(format);
    // Size 10 is the head and a 16-bit value; 1 means little-endian.
    wave.BE32(10).BE32(FourCC("enda")).BE16(1);
    wave.BE32(8).BE32(0);
    AddSoundDescriptionAtom(description, FourCC("wave"), wave.Get());
}

}  // namespace

std::vector<uint8_t> MakeAVIImageDescription(const ImporterVideoInfo& info, const AVIStream& stream) {
    const AVIBitmapFormat format(stream.format);
    auto description = MakeImageDescription({.codec = info.codec,
                                             .width = info.width,
                                             .height = info.height,
                                             .name = GetCompressorName(info.codec),
                                             .depth = info.codec == FourCC("raw ") ? 32 : 24});
    // This comes before the atoms because a color table has to stand directly behind the fixed
    // fields.
    AddBitmapLayout(description, format);
    // The bytes behind the bitmap header are added as private data only if AddBitmapFormat
    // returned false.
    if (!AddBitmapFormat(description, stream.format, stream.chunkID)) {
        AddImagePrivateData(description, {format.extraData, uint16_t(stream.number), stream.chunkID});
    }
    if (!stream.videoProperties.empty())
        AddImageDescriptionAtom(description, FourCC("vprp"), stream.videoProperties);
    return description;
}

std::vector<uint8_t> MakeAVISoundDescription(const ImporterAudioInfo& info, const AVIStream& stream,
                                             std::span<const uint8_t> firstChunk) {
    const AVIWaveFormat format(stream.format);
    const AudioCodes codes = GetAudioCodes(info.codec);
    const bool isVersion2 = NeedsSoundDescription2(info);
    // AAC has 'aac ' as its second code, so in version 2 it passes the 'mp4a' branch below and
    // carries its wave format whole.
    const OSType code = isVersion2 ? codes.format2 : codes.format;
    std::vector<uint8_t> description;
    if (isVersion2) {
        description = MakeSoundDescription2(info, code);
    } else {
        const bool isMono = info.channels == 1;
        const bool hasPackets = stream.IsTimedByChunk() || IsCompressed(format) || stream.isHalfOfDV;
        // The older description holds 16 bits at most: 24-bit samples are entered as 16 bits and 2
        // bytes. With more than one channel the packet's bytes are halved, rounding up, so 7
        // become 4, while the frame keeps all 7.
        description = MakeSoundDescription(
            {.format = code,
             .channels = info.channels,
             .sampleSize = std::min(info.bitsPerSample, 16),
             .sampleRate = info.sampleRate,
             .compression = hasPackets ? kVariableCompression : kFixedCompression,
             .samplesPerPacket = info.samplesPerPacket,
             .bytesPerPacket = isMono ? info.bytesPerPacket : (info.bytesPerPacket + 1) / 2,
             .bytesPerFrame = info.bytesPerPacket,
             .bytesPerSample = std::min((info.bitsPerSample + 7) / 8, 2)});
    }
    const auto addCookie = [&](const std::vector<uint8_t>& cookie) {
        AddSoundDescriptionAtom(description, FourCC("wave"), cookie);
    };
    const auto serial = GetOggSerial(firstChunk).value_or(uint32_t(stream.number));
    if (code == FourCC("mp4a")) {
        // Without extra data the decoder's configuration is made from the rate and the channels.
        const auto config = format.extraData.empty()
                                ? MakeAudioSpecificConfig(2, info.sampleRate, info.channels)
                                : std::vector(format.extraData.begin(), format.extraData.end());
        AddAACPrivateData(description, {config, uint16_t(stream.number)});
    } else if (code == FourCC("XoVs")) {
        constexpr size_t kLeastHeaders = 16;
        // Fewer than 16 bytes can't hold the Vorbis headers, so the first chunk is tried if it has
        // at least that many. Otherwise the extra data is used, however short.
        const bool inFirstChunk =
            format.extraData.size() < kLeastHeaders && firstChunk.size() >= kLeastHeaders;
        addCookie(MakeVorbisCookieOfAnyForm(inFirstChunk ? firstChunk : format.extraData, serial));
    } else if (code == FourCC("XoSp")) {
        addCookie(MakeSpeexCookie(SplitXiphPackets(format.extraData), serial));
    } else if (code != FourCC("lpcm") && !isVersion2 && codes.isLittleEndian) {
        // Only the older description needs the flag: 'in24' alone would be taken for big-endian.
        AddLittleEndianFlag(description, code);
    } else if (code == FourCC("lpcm")) {
        // PCM gets here in version 2 only.
        AddSoundDescriptionAtom(description, FourCC("strf"), stream.format);
    } else if (!stream.isHalfOfDV) {
        AddWaveFormat(description, code, stream.format);
    }
    return description;
}
