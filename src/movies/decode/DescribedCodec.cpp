#include "movies/decode/DescribedCodec.h"

#include "core/BitStream.h"
#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "media/bitstream/AACHeaders.h"
#include "media/mp4/DecoderConfigs.h"
#include "media/mp4/SampleDescription.h"
#include "movies/decode/ChannelOrder.h"
#include "movies/decode/CodecTable.h"
#include "platform/codecs/Decoders.h"

#include <algorithm>
#include <array>
#include <charconv>

using Bytes = std::span<const uint8_t>;
using platform::CodecParameters;

namespace {

constexpr uint32_t SwapBytes(uint32_t value) {
    return value >> 24 | (value >> 8 & 0xFF00) | (value << 8 & 0xFF0000) | value << 24;
}

std::vector<uint8_t> Copy(Bytes bytes) {
    return {bytes.begin(), bytes.end()};
}

Bytes From(Bytes bytes, size_t offset) {
    return bytes.subspan(std::min(offset, bytes.size()));
}

/// The coding that the object type of an MPEG-4 descriptor stands for (ISO/IEC 14496-1 and its registry).
const char* FindObjectCodec(int objectType) {
    switch (objectType) {
        case 0x20:
            return "mpeg4";
        case 0x21:
            return "h264";
        case 0x23:
            return "hevc";
        case 0x40:
        case 0x66:
        case 0x67:
        case 0x68:
            return "aac";
        case 0x60:
        case 0x61:
        case 0x62:
        case 0x63:
        case 0x64:
        case 0x65:
            return "mpeg2video";
        case 0x69:
        case 0x6B:
            return "mp3";
        case 0x6A:
            return "mpeg1video";
        case 0x6C:
            return "mjpeg";
        case 0x6D:
            return "png";
        case 0x6E:
            return "jpeg2000";
        case 0xA3:
            return "vc1";
        case 0xA5:
            return "ac3";
        case 0xA6:
            return "eac3";
        case 0xA9:
            return "dts";
        case 0xDD:
            return "vorbis";
        case 0xE0:
            return "dvd_subtitle";
        case 0xE1:
            return "qcelp";
        default:
            return nullptr;
    }
}

void TakeElementaryStream(CodecParameters& codec, Bytes esds) {
    const auto stream = ParseElementaryStreamDescriptor(esds);
    if (!stream) return;
    if (const char* name = FindObjectCodec(stream->objectType)) codec.codec = name;
    codec.extradata = Copy(stream->config);
}

/// Atoms whose body, behind the given bytes, is what decoders take as extradata.
struct PrivateAtom {
    OSType type;
    size_t skip;
};
constexpr PrivateAtom kPicturePrivateAtoms[] = {
    {FourCC("avcC"), 0}, {FourCC("hvcC"), 0}, {FourCC("av1C"), 0}, {FourCC("glbl"), 0},
    {FourCC("dvc1"), 7}, {FourCC("SMI "), 0}, {FourCC("jp2h"), 0}, {FourCC(".IDX"), 0},
};

/// The colors that old pictures without a table of their own mean: a cube of 6 x 6 x 6 from white down, then
/// ramps of red, green, blue and grey, and black.
std::vector<uint32_t> MakeStandardPalette() {
    std::vector<uint32_t> colors;
    for (uint32_t i = 0; i < 215; i++) {
        colors.push_back(0xFF000000 | (5 - i / 36) * 0x33 << 16 | (5 - i / 6 % 6) * 0x33 << 8 |
                         (5 - i % 6) * 0x33);
    }
    for (uint32_t channel : {0x10000u, 0x100u, 1u, 0x10101u}) {
        for (uint32_t level : {0xEE, 0xDD, 0xBB, 0xAA, 0x88, 0x77, 0x55, 0x44, 0x22, 0x11}) {
            colors.push_back(0xFF000000 | level * channel);
        }
    }
    colors.push_back(0xFF000000);
    return colors;
}

/// Colors of a table in the description, else the standard ones, or greys for the depths 33 to 40.
std::vector<uint32_t> ReadPalette(const SampleDescriptionReader& description, int depth) {
    constexpr size_t kTable = ImageField::kAtoms;
    const int bits = depth & 31;
    if (bits < 1 || bits > 8) return {};
    const uint32_t count = 1u << bits;
    std::vector<uint32_t> colors;
    if (depth > 32) {
        for (uint32_t i = 0; i < count; i++)
            colors.push_back(0xFF000000 | (255 - i * 255 / (count - 1)) * 0x10101);
    } else if (description.Get16(ImageField::kColorTable) == 0) {
        const size_t entries = std::min<size_t>(description.Get16(kTable + 6) + 1u, 256);
        for (size_t i = 0; i < entries && kTable + 16 + 8 * i <= description.GetSize(); i++) {
            const size_t entry = kTable + 8 + 8 * i;
            colors.push_back(0xFF000000 | uint32_t(description.Get16(entry + 2) >> 8) << 16 |
                             uint32_t(description.Get16(entry + 4) >> 8) << 8 |
                             description.Get16(entry + 6) >> 8);
        }
    } else if (bits == 8) {
        colors = MakeStandardPalette();
    }
    return colors;
}

/// Uncompressed pictures of Windows: the layout by the codes that the descriptions use for them.
std::string FindBitmapLayout(OSType format, int depth) {
    switch (format) {
        case 16:
            return "rgb555be";
        case 24:
            return "rgb24";
        case 32:
            return "0rgb";
        case FourCC("ABGR"):
            return "0bgr";
        case FourCC("RGBA"):
            return "rgb0";
        case FourCC("L565"):
            return "rgb565le";
        case FourCC("WRAW"):
            break;
        default:
            return {};
    }
    switch (depth) {
        case 1:
        case 2:
        case 4:
        case 8:
            return "pal8";
        case 15:
        case 16:
            return "rgb555le";
        case 24:
            return "bgr24";
        case 32:
            return "bgr0";
        default:
            return {};
    }
}

constexpr size_t kBitmapHeaderSize = 40;

/// A Windows bitmap header with the codec's own data behind it.
void TakeBitmapHeader(CodecParameters& codec, OSType format, Bytes header) {
    if (header.size() < kBitmapHeaderSize) return;
    const uint32_t compression = ByteReader(header).At(16).LE32();
    // Its code is the file's own; that of the description may lump several together.
    if (compression > 0xFF && codec.codec != "dvvideo" && codec.codec != "theora") {
        const std::string exact = FindVideoCodec(SwapBytes(compression));
        if (!exact.empty() && exact != "rawvideo") codec.codec = exact;
        codec.tag = compression;
    }
    if (codec.extradata.empty()) codec.extradata = Copy(header.subspan(kBitmapHeaderSize));
    if (!FindBitmapLayout(format, codec.bitsPerSample).empty()) codec.extradata.clear();  // palette or masks
}

/// Rows stand from the bottom up unless the header's height is negative.
bool IsBottomUp(OSType format, Bytes bitmapHeader) {
    if (bitmapHeader.size() < kBitmapHeaderSize) return format == FourCC("WRAW");
    return int32_t(ByteReader(bitmapHeader).At(8).LE32()) >= 0;
}

void TakeRawLayout(CodecParameters& codec, OSType format, Bytes bitmapHeader) {
    if (format == FourCC("j420")) {
        codec.pixelFormat = "yuv420p";
        codec.tag = 0;
        return;
    }
    if (codec.pixelFormat.empty()) codec.pixelFormat = FindBitmapLayout(format, codec.bitsPerSample);
    if (codec.pixelFormat.empty()) return;
    codec.tag = 0;
    // The way to tell the decoder.
    static constexpr char kBottomUp[] = "BottomUp";
    if (IsBottomUp(format, bitmapHeader)) codec.extradata.assign(std::begin(kBottomUp), std::end(kBottomUp));
}

/// A bitmap with color masks has the code of run-length coding, unless its masks gave it one of their own.
void TakeMaskedLayout(CodecParameters& codec, Bytes bitmapHeader) {
    constexpr uint32_t kBitFields = 3;
    constexpr struct {
        int bits;
        uint32_t red, green, blue;
        const char* layout;
    } kLayouts[] = {{32, 0xFF0000, 0xFF00, 0xFF, "bgr0"},
                    {24, 0xFF0000, 0xFF00, 0xFF, "bgr24"},
                    {16, 0x7C00, 0x3E0, 0x1F, "rgb555le"},
                    {16, 0xF00, 0xF0, 0xF, "rgb444le"}};
    if (ByteReader(bitmapHeader).At(16).LE32() != kBitFields) return;
    ByteReader masks = ByteReader(bitmapHeader).At(kBitmapHeaderSize);
    const uint32_t red = masks.LE32(), green = masks.LE32(), blue = masks.LE32();
    codec.codec.clear();
    codec.extradata.clear();
    for (const auto& row : kLayouts) {
        if (row.bits != codec.bitsPerSample || row.red != red || row.green != green || row.blue != blue)
            continue;
        codec.codec = "rawvideo";
        codec.pixelFormat = row.layout;
    }
}

/// RealVideo's private data may stand behind the stream's own header, as Matroska stores it.
Bytes StripRealHeader(Bytes data) {
    constexpr size_t kHeaderSize = 26;
    const bool hasHeader = data.size() > kHeaderSize && ByteReader(data).At(4).BE32() == FourCC("VIDO");
    return hasHeader ? data.subspan(kHeaderSize) : data;
}

/// VideoPropHeader of OpenDML. Codecs that know the shape of their pixels go by their own.
void TakeVideoProperties(CodecParameters& codec, Bytes vprp) {
    constexpr int64_t kMaxSize = INT16_MAX;
    ByteReader in(vprp);
    in.Skip(20);  // VideoFormatToken to dwVTotalInLines
    const int64_t aspectHeight = in.LE16(), aspectWidth = in.LE16();
    const int64_t width = in.LE32(), height = in.LE32();
    if (std::min({aspectHeight, aspectWidth, width, height}) > 0 && std::max(width, height) <= kMaxSize)
        codec.pixelAspect = {int32_t(aspectWidth * height), int32_t(aspectHeight * width)};
    if (in.LE32() != 2) return;  // nbFieldPerFrame
    in.Skip(28);
    const uint32_t firstFieldStart = in.LE32();  // VideoYValidStartLine
    in.Skip(28);
    const uint32_t secondFieldStart = in.LE32();
    if (in.IsGood())
        codec.fields =
            firstFieldStart <= secondFieldStart ? platform::FieldOrder::Top : platform::FieldOrder::Bottom;
}

void TakePictureAtom(CodecParameters& codec, OSType format, const Atom& atom) {
    for (const PrivateAtom& row : kPicturePrivateAtoms) {
        if (row.type == atom.type) codec.extradata = Copy(From(atom.body, row.skip));
    }
    switch (atom.type) {
        case FourCC("esds"):
            TakeElementaryStream(codec, atom.body);
            break;
        case FourCC("strf"):
            TakeBitmapHeader(codec, format, atom.body);
            break;
        case FourCC("vprp"):
            TakeVideoProperties(codec, atom.body);
            break;
        case FourCC("RVex"):
            codec.extradata = Copy(StripRealHeader(atom.body));
            break;
        case FourCC("XdxT"):
            codec.extradata = JoinXiphHeaders(atom.body);
            break;
        case FourCC("APRG"):
        case FourCC("ARES"):  // Avid's decoder wants them as they stand there
            codec.extradata.insert(codec.extradata.end(), atom.GetWhole().begin(), atom.GetWhole().end());
            break;
        default:
            break;
    }
}

/// Linear PCM by its sample size, kind and byte order.
std::string MakePCMName(int bits, bool isFloat, bool isSigned, bool bigEndian) {
    if (isFloat)
        return bits == 64 ? (bigEndian ? "pcm_f64be" : "pcm_f64le") : (bigEndian ? "pcm_f32be" : "pcm_f32le");
    if (bits <= 8) return isSigned ? "pcm_s8" : "pcm_u8";
    const int width = bits <= 16 ? 16 : bits <= 24 ? 24 : bits <= 32 ? 32 : 64;
    return "pcm_s" + std::to_string(width) + (bigEndian ? "be" : "le");
}

/// True when 'enda' in the description turns the byte order round.
bool HasLittleEndianMark(const SampleDescriptionReader& description) {
    const Bytes enda = FindAtom(FindAtom(description.GetAudioAtoms(), FourCC("wave")), FourCC("enda"));
    return ByteReader(enda).BE16() != 0;
}

/// What the code alone leaves open about uncompressed audio.
void TakePCMForm(CodecParameters& codec, const SampleDescriptionReader& description) {
    constexpr uint32_t kFloat = 1, kBigEndian = 2, kSigned = 4;
    switch (description.GetFormat()) {
        case FourCC("lpcm"): {
            if (description.Get16(AudioField::kVersion) != 2) {
                codec.codec = MakePCMName(codec.bitsPerSample, false, codec.bitsPerSample > 8, false);
                break;
            }
            const uint32_t flags = description.Get32(AudioField::kFormatFlags);
            codec.bitsPerSample = int(description.Get32(AudioField::kBitsPerChannel) & 0xFF);
            codec.codec =
                MakePCMName(codec.bitsPerSample, flags & kFloat, flags & kSigned, flags & kBigEndian);
            break;
        }
        case FourCC("ipcm"):
        case FourCC("fpcm"): {  // ISO/IEC 23003-5
            const Bytes config = FindAtom(description.GetAudioAtoms(), FourCC("pcmC"));
            if (config.size() < 6) return codec.codec.clear();
            codec.bitsPerSample = config[5];
            codec.codec =
                MakePCMName(config[5], description.GetFormat() == FourCC("fpcm"), true, !(config[4] & 1));
            break;
        }
        case FourCC("twos"):
            codec.codec = MakePCMName(codec.bitsPerSample, false, true, true);
            break;
        case FourCC("sowt"):
            codec.codec = MakePCMName(codec.bitsPerSample, false, true, false);
            break;
        case FourCC("raw "):
        case FourCC("NONE"):
            codec.codec = MakePCMName(codec.bitsPerSample, false, false, true);
            break;
        case FourCC("in24"):
        case FourCC("in32"):
        case FourCC("fl32"):
        case FourCC("fl64"):
            if (HasLittleEndianMark(description)) codec.codec.replace(codec.codec.size() - 2, 2, "le");
            break;
        default:
            return;
    }
    codec.blockAlign = 0;
}

void TakeWaveFormat(CodecParameters& codec, Bytes format) {
    if (format.size() < 16) return;
    ByteReader in(format);
    uint32_t tag = in.LE16();
    in.Skip(6);  // nChannels, nSamplesPerSec
    codec.bitRate = int64_t(in.LE32()) * 8;
    codec.blockAlign = in.LE16();
    codec.bitsPerSample = in.LE16();
    Bytes extra = From(format, 18);
    if (tag == 0xFFFE && format.size() >= 40) {
        tag = in.At(24).LE16();
        extra = From(format, 40);
    }
    codec.tag = tag;
    const std::string exact = tag ? platform::FindRIFFAudioCodec(tag, codec.bitsPerSample) : std::string();
    if (codec.codec.empty() || codec.codec.starts_with("pcm_")) codec.codec = exact;
    if (codec.extradata.empty()) codec.extradata = Copy(extra);
}

/// AudioSpecificConfigs that are cut off behind "spectral band replication" lack the fields that must follow.
/// Read as plain AAC, the decoder finds the replication by itself.
void MendAACConfig(std::vector<uint8_t>& config) {
    constexpr uint32_t kLowComplexity = 2, kReplication = 5, kParametricStereo = 29;
    if (config.size() < 2) return;
    CBitStream in(config);
    const uint32_t objectType = in.GetBits(5);
    if (objectType != kReplication && objectType != kParametricStereo) return;
    const uint32_t rateIndex = in.GetBits(4), rate = rateIndex == 15 ? in.GetBits(24) : 0;
    const uint32_t channels = in.GetBits(4);
    const uint32_t extensionIndex = in.GetBits(4);
    if (extensionIndex == 15) in.GetBits(24);
    const bool complete = in.BitsLeft() >= 5 && in.GetBits(5) != 0;
    if (complete) return;
    std::vector<uint8_t> plain(rateIndex == 15 ? 5 : 2);
    CBitStream out(plain.data(), plain.size());
    out.PutBits(5, kLowComplexity);
    out.PutBits(4, rateIndex);
    if (rateIndex == 15) out.PutBits(24, rate);
    out.PutBits(4, channels);
    config = plain;
}

/// Decoders want Apple's record with its atom header.
std::vector<uint8_t> MakeALACHeader(Bytes record) {
    if (record.size() >= 28 && ByteReader(record).BE32() == 0)
        record = record.subspan(4);  // version and flags
    if (record.size() < 24) return {};
    ByteWriter atom;
    atom.BE32(36).BE32(FourCC("alac")).BE32(0).Bytes(record.first(24));
    return atom.Take();
}

/// The header that Ogg streams begin with, out of the 'dOps' atom: the same fields, the other byte order.
std::vector<uint8_t> MakeOpusHeader(Bytes dOps) {
    if (dOps.size() < 11) return {};
    ByteReader in(dOps);
    in.Skip(1);  // version
    ByteWriter header;
    header.Text("OpusHead").U8(1).U8(in.U8());
    header.LE16(in.BE16()).LE32(in.BE32()).LE16(in.BE16()).Bytes(in.Rest());
    return header.Take();
}

void TakeAudioAtoms(CodecParameters& codec, OSType format, AtomWalker atoms, int depth = 0) {
    while (std::optional<Atom> atom = atoms.Next()) {
        switch (atom->type) {
            case FourCC("wave"):
                if (codec.codec == "qdm2" || codec.codec == "qdmc") codec.extradata = Copy(atom->body);
                if (codec.codec == "vorbis" || codec.codec == "flac" || codec.codec == "speex") {
                    codec.extradata = JoinXiphHeaders(atom->body);
                }
                if (depth == 0) TakeAudioAtoms(codec, format, AtomWalker(atom->body), depth + 1);
                break;
            case FourCC("esds"):
                TakeElementaryStream(codec, atom->body);
                break;
            case FourCC("alac"):
                codec.extradata = MakeALACHeader(atom->body);
                break;
            case FourCC("dOps"):
                codec.extradata = MakeOpusHeader(atom->body);
                break;
            case FourCC("dfLa"):
                codec.extradata =
                    Copy(From(atom->body, 8).first(std::min<size_t>(34, From(atom->body, 8).size())));
                break;
            case FourCC("glbl"):
                codec.extradata = Copy(atom->body);
                break;
            default:
                break;
        }
    }
    // Some containers put the private data there as it is.
    if (depth == 0 && codec.extradata.empty() && !atoms.GetRest().empty()) {
        codec.extradata = codec.codec == "alac" ? MakeALACHeader(atoms.GetRest()) : Copy(atoms.GetRest());
    }
}

/// By the atom that MP4 files have for AC-3 or E-AC-3 (ETSI TS 102 366, annex F); two without it.
int CountAC3Channels(AtomWalker atoms) {
    constexpr int kChannels[] = {2, 1, 2, 3, 3, 4, 4, 5};  // by acmod
    const Bytes dac3 = FindAtom(atoms, FourCC("dac3")), dec3 = FindAtom(atoms, FourCC("dec3"));
    const bool isEnhanced = dac3.empty();
    if (isEnhanced ? dec3.size() < 5 : dac3.size() < 3) return 2;
    CBitStream in(isEnhanced ? dec3 : dac3);
    if (isEnhanced) in.SkipBits(13 + 3 + 2);  // data_rate, num_ind_sub; reserved, asvc
    in.SkipBits(2 + 5 + 3);                   // fscod, bsid, bsmod
    const int channels = kChannels[in.GetBits(3)];
    return channels + int(in.GetBit());  // lfeon
}

/// MP4 and 3GP files write two channels whatever they hold, and some any rate. The codec knows better.
void TakeTrueAudioLayout(CodecParameters& codec, AtomWalker atoms) {
    if (codec.codec == "amr_nb" || codec.codec == "amr_wb") {
        codec.channels = 1;
        codec.sampleRate = codec.codec == "amr_nb" ? 8000 : 16000;
    } else if (codec.codec == "aac") {
        constexpr int kLowComplexity = 2;  // of HE-AAC the core
        const AudioSpecificConfig config = ParseAudioSpecificConfig(codec.extradata);
        if (config.audioObjectType == kLowComplexity && config.channelConfiguration >= 1 &&
            config.channelConfiguration <= 7)
            codec.channels = config.psPresentFlag == 1 ? 2 : config.channels;
    } else if ((codec.codec == "ac3" || codec.codec == "eac3") && codec.channels == 2) {
        codec.channels = CountAC3Channels(atoms);
    }
}

/// Which speakers the channels are for, when the file has others than FLAC expects (RFC 9639).
uint64_t FindFLACLayout(Bytes headers, int channels) {
    constexpr std::string_view kMask = "WAVEFORMATEXTENSIBLE_CHANNEL_MASK=0x";
    constexpr uint64_t kQuadraphonic = 0x33;
    uint64_t layout = channels == 4 ? kQuadraphonic : 0;
    AtomWalker atoms(headers);
    while (const std::optional<Atom> atom = atoms.Next()) {
        const std::string_view text(reinterpret_cast<const char*>(atom->body.data()), atom->body.size());
        if (const size_t mask = text.find(kMask); mask != std::string_view::npos)
            std::from_chars(text.data() + mask + kMask.size(), text.data() + text.size(), layout, 16);
    }
    return layout;
}

/// The speakers of codings that leave them to the container. One or two channels are heard as they are.
uint64_t FindChannelLayout(const CodecParameters& codec, Bytes bytes) {
    constexpr size_t kMask = 20, kExtensibleSize = 40;
    const bool isFLAC = codec.codec == "flac";
    if (codec.channels <= 2 || (!isFLAC && !codec.codec.starts_with("pcm_"))) return 0;
    const AtomWalker atoms = SampleDescriptionReader(bytes).GetAudioAtoms();
    if (const uint64_t layout = ChannelOrder(FindAtom(atoms, FourCC("chan")), codec.channels).GetLayout())
        return layout;
    if (isFLAC) return FindFLACLayout(FindAtom(atoms, FourCC("wave")), codec.channels);
    const Bytes format = FindWaveFormat(bytes);
    ByteReader in(format);
    return format.size() >= kExtensibleSize && in.LE16() == 0xFFFE ? in.At(kMask).LE32() : 0;
}

/// Bytes of one packet in codings of constant packets, which description fields tell unreliably.
int FindBlockAlign(const std::string& codec, int channels) {
    if (codec == "adpcm_ima_qt") return 34 * channels;
    if (codec == "mace3") return 2 * channels;
    if (codec == "mace6") return channels;
    if (codec == "gsm") return 33;
    if (codec == "ra_144") return 20;
    return 0;
}

}  // namespace

CodecParameters DescribePictureCodec(Bytes bytes) {
    const SampleDescriptionReader description(bytes);
    CodecParameters codec;
    if (description.GetSize() < ImageField::kAtoms) return codec;
    const OSType format = description.GetFormat();
    codec.kind = platform::StreamKind::Video;
    codec.codec = FindVideoCodec(format);
    codec.tag = SwapBytes(format);
    codec.width = description.Get16(ImageField::kWidth);
    codec.height = description.Get16(ImageField::kHeight);
    const int depth = description.Get16(ImageField::kDepth);
    codec.bitsPerSample = depth & 31 ? depth & 31 : depth;
    codec.palette = ReadPalette(description, depth);

    AtomWalker atoms = description.GetImageAtoms();
    while (std::optional<Atom> atom = atoms.Next()) TakePictureAtom(codec, format, *atom);
    if (const auto spacing = GetPixelSpacing(bytes))
        codec.pixelAspect = {spacing->horizontal, spacing->vertical};
    if (const auto color = GetColorInfo(bytes))
        codec.color = {uint8_t(color->primaries), uint8_t(color->transferFunction), uint8_t(color->matrix),
                       color->isFullRange};
    if (const auto fields = GetFieldInfo(bytes); fields && fields->count == 2) {
        const bool bottomFirst = fields->ordering == 6 || fields->ordering == 14;  // apart, interleaved
        codec.fields = bottomFirst ? platform::FieldOrder::Bottom : platform::FieldOrder::Top;
    }
    if (codec.extradata.empty() && codec.codec == "h264") codec.extradata = GetAVCDecoderConfig(bytes);
    if (codec.extradata.empty() && (codec.codec == "wmv3" || codec.codec == "vc1"))
        codec.extradata = GetVC1DecoderConfig(bytes);
    if (format == FourCC("WRLE"))
        TakeMaskedLayout(codec, FindAtom(description.GetImageAtoms(), FourCC("strf")));
    if (codec.codec == "rawvideo") {
        TakeRawLayout(codec, format, FindAtom(description.GetImageAtoms(), FourCC("strf")));
    }
    return codec;
}

CodecParameters DescribeAudioCodec(Bytes bytes) {
    const SampleDescriptionReader description(bytes);
    CodecParameters codec;
    if (description.GetSize() < 36) return codec;
    const OSType format = description.GetFormat();
    const bool isVersion2 = description.Get16(AudioField::kVersion) == 2;
    codec.kind = platform::StreamKind::Audio;
    codec.codec = FindAudioCodec(format);
    codec.tag = SwapBytes(format);
    codec.channels = isVersion2 ? int(description.Get32(AudioField::kChannels32) & 0xFFFF)
                                : description.Get16(AudioField::kChannels);
    codec.bitsPerSample = description.Get16(AudioField::kSampleSize);
    const double rate = isVersion2 ? description.GetDouble(AudioField::kRate64)
                                   : description.Get32(AudioField::kRate) / 65536.0;
    if (rate >= 1 && rate < 1e7) codec.sampleRate = int(rate + 0.5);
    const Bytes highRate = FindAtom(description.GetAudioAtoms(), FourCC("srat"));  // what has no place above
    if (highRate.size() >= 8) codec.sampleRate = int(std::min(ByteReader(highRate).At(4).BE32(), 768'000u));

    TakeAudioAtoms(codec, format, description.GetAudioAtoms());
    TakePCMForm(codec, description);
    if (!codec.codec.starts_with("pcm_") || IsWaveCode(format)) TakeWaveFormat(codec, FindWaveFormat(bytes));
    if (const int align = FindBlockAlign(codec.codec, codec.channels)) codec.blockAlign = align;
    if (codec.codec == "aac") MendAACConfig(codec.extradata);
    TakeTrueAudioLayout(codec, description.GetAudioAtoms());
    codec.channelLayout = FindChannelLayout(codec, bytes);
    return codec;
}

Bytes FindWaveFormat(Bytes bytes) {
    const SampleDescriptionReader description(bytes);
    const Bytes header = FindAtom(description.GetAudioAtoms(), FourCC("strf"));
    if (!header.empty()) return header;
    const Bytes wave = FindAtom(description.GetAudioAtoms(), FourCC("wave"));
    const Bytes named = FindAtom(wave, description.GetFormat());
    return named.size() >= 16 ? named : Bytes();
}

std::vector<uint8_t> JoinXiphHeaders(Bytes atoms) {
    std::array<Bytes, 3> packets;
    AtomWalker walker(atoms);
    while (std::optional<Atom> atom = walker.Next()) {
        switch (atom->type) {
            case FourCC("fCtS"):
                return Copy(From(atom->body, 4));  // the block without its header
            case FourCC("sCtH"):
                return Copy(atom->body);
            case FourCC("vCtH"):
            case FourCC("tCtH"):
                packets[0] = atom->body;
                break;
            case FourCC("vCt#"):
            case FourCC("tCt#"):
                packets[1] = atom->body;
                break;
            case FourCC("vCtC"):
            case FourCC("tCtC"):
                packets[2] = atom->body;
                break;
            default:
                break;
        }
    }
    if (std::ranges::any_of(packets, &Bytes::empty)) return {};
    ByteWriter laced;
    laced.U8(2);
    for (size_t i = 0; i < 2; i++) {
        for (size_t rest = packets[i].size();; rest -= 255) {
            laced.U8(uint8_t(std::min<size_t>(rest, 255)));
            if (rest < 255) break;
        }
    }
    for (Bytes packet : packets) laced.Bytes(packet);
    return laced.Take();
}
