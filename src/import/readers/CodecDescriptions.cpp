#include "import/readers/CodecDescriptions.h"

#include "core/BitStream.h"
#include "import/AudioConversion.h"
#include "import/readers/XiphHeaders.h"
#include "media/bitstream/CodecCodes.h"
#include "media/mp4/SampleDescription.h"

#include <algorithm>
#include <array>

namespace {

constexpr size_t kBitmapHeader = 40;

// A Huffman table of a JPEG DHT segment: class and number, codes of each length, values.
void PutHuffmanTable(ByteWriter& out, uint8_t id, std::array<uint8_t, 16> lengths,
                     std::span<const uint8_t> values) {
    out.U8(id).Bytes(lengths).Bytes(values);
}

// The values of the tables for AC coefficients (ITU-T T.81, tables K.5 and K.6).
constexpr uint8_t kLuminanceAC[] = {
    0x01, 0x02, 0x03, 0x00, 0x04, 0x11, 0x05, 0x12, 0x21, 0x31, 0x41, 0x06, 0x13, 0x51, 0x61, 0x07, 0x22,
    0x71, 0x14, 0x32, 0x81, 0x91, 0xA1, 0x08, 0x23, 0x42, 0xB1, 0xC1, 0x15, 0x52, 0xD1, 0xF0, 0x24, 0x33,
    0x62, 0x72, 0x82, 0x09, 0x0A, 0x16, 0x17, 0x18, 0x19, 0x1A, 0x25, 0x26, 0x27, 0x28, 0x29, 0x2A, 0x34,
    0x35, 0x36, 0x37, 0x38, 0x39, 0x3A, 0x43, 0x44, 0x45, 0x46, 0x47, 0x48, 0x49, 0x4A, 0x53, 0x54, 0x55,
    0x56, 0x57, 0x58, 0x59, 0x5A, 0x63, 0x64, 0x65, 0x66, 0x67, 0x68, 0x69, 0x6A, 0x73, 0x74, 0x75, 0x76,
    0x77, 0x78, 0x79, 0x7A, 0x83, 0x84, 0x85, 0x86, 0x87, 0x88, 0x89, 0x8A, 0x92, 0x93, 0x94, 0x95, 0x96,
    0x97, 0x98, 0x99, 0x9A, 0xA2, 0xA3, 0xA4, 0xA5, 0xA6, 0xA7, 0xA8, 0xA9, 0xAA, 0xB2, 0xB3, 0xB4, 0xB5,
    0xB6, 0xB7, 0xB8, 0xB9, 0xBA, 0xC2, 0xC3, 0xC4, 0xC5, 0xC6, 0xC7, 0xC8, 0xC9, 0xCA, 0xD2, 0xD3, 0xD4,
    0xD5, 0xD6, 0xD7, 0xD8, 0xD9, 0xDA, 0xE1, 0xE2, 0xE3, 0xE4, 0xE5, 0xE6, 0xE7, 0xE8, 0xE9, 0xEA, 0xF1,
    0xF2, 0xF3, 0xF4, 0xF5, 0xF6, 0xF7, 0xF8, 0xF9, 0xFA};
constexpr uint8_t kChrominanceAC[] = {
    0x00, 0x01, 0x02, 0x03, 0x11, 0x04, 0x05, 0x21, 0x31, 0x06, 0x12, 0x41, 0x51, 0x07, 0x61, 0x71, 0x13,
    0x22, 0x32, 0x81, 0x08, 0x14, 0x42, 0x91, 0xA1, 0xB1, 0xC1, 0x09, 0x23, 0x33, 0x52, 0xF0, 0x15, 0x62,
    0x72, 0xD1, 0x0A, 0x16, 0x24, 0x34, 0xE1, 0x25, 0xF1, 0x17, 0x18, 0x19, 0x1A, 0x26, 0x27, 0x28, 0x29,
    0x2A, 0x35, 0x36, 0x37, 0x38, 0x39, 0x3A, 0x43, 0x44, 0x45, 0x46, 0x47, 0x48, 0x49, 0x4A, 0x53, 0x54,
    0x55, 0x56, 0x57, 0x58, 0x59, 0x5A, 0x63, 0x64, 0x65, 0x66, 0x67, 0x68, 0x69, 0x6A, 0x73, 0x74, 0x75,
    0x76, 0x77, 0x78, 0x79, 0x7A, 0x82, 0x83, 0x84, 0x85, 0x86, 0x87, 0x88, 0x89, 0x8A, 0x92, 0x93, 0x94,
    0x95, 0x96, 0x97, 0x98, 0x99, 0x9A, 0xA2, 0xA3, 0xA4, 0xA5, 0xA6, 0xA7, 0xA8, 0xA9, 0xAA, 0xB2, 0xB3,
    0xB4, 0xB5, 0xB6, 0xB7, 0xB8, 0xB9, 0xBA, 0xC2, 0xC3, 0xC4, 0xC5, 0xC6, 0xC7, 0xC8, 0xC9, 0xCA, 0xD2,
    0xD3, 0xD4, 0xD5, 0xD6, 0xD7, 0xD8, 0xD9, 0xDA, 0xE2, 0xE3, 0xE4, 0xE5, 0xE6, 0xE7, 0xE8, 0xE9, 0xEA,
    0xF2, 0xF3, 0xF4, 0xF5, 0xF6, 0xF7, 0xF8, 0xF9, 0xFA};
static_assert(sizeof kLuminanceAC == 162 && sizeof kChrominanceAC == 162);

// The JPEG tables that Motion JPEG leaves out: a DHT segment behind its marker.
std::vector<uint8_t> MakeDefaultHuffmanTables() {
    constexpr uint8_t kDC[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
    ByteWriter out;
    out.BE16(418);
    PutHuffmanTable(out, 0x00, {0, 1, 5, 1, 1, 1, 1, 1, 1}, kDC);
    PutHuffmanTable(out, 0x10, {0, 2, 1, 3, 3, 2, 4, 3, 5, 5, 4, 4, 0, 0, 1, 125}, kLuminanceAC);
    PutHuffmanTable(out, 0x01, {0, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1}, kDC);
    PutHuffmanTable(out, 0x11, {0, 2, 1, 2, 4, 4, 3, 4, 7, 5, 4, 4, 0, 1, 2, 119}, kChrominanceAC);
    return out.Take();
}

bool IsTheoraCode(OSType code) {
    return (code | 0x20202020) == FourCC("theo");
}

// Codecs whose private bytes go into an extension as they are.
constexpr struct {
    OSType codec, atom;
} kPlainExtensions[] = {
    {FourCC("RV10"), FourCC("RVex")}, {FourCC("RV20"), FourCC("RVex")}, {FourCC("RV30"), FourCC("RVex")},
    {FourCC("RV40"), FourCC("RVex")}, {FourCC("SPU "), FourCC(".IDX")}, {FourCC("spu "), FourCC(".IDX")},
    {FourCC("spub"), FourCC(".IDX")}, {FourCC("SSA "), FourCC("SSA ")}, {FourCC("mp1v"), FourCC("glbl")},
    {FourCC("mp2v"), FourCC("glbl")}, {FourCC("FFV1"), FourCC("glbl")},
};

}  // namespace

std::string_view GetCompressorName(OSType codec) {
    return IsH264FourCC(codec) ? "AVC/H.264" : IsMPEG4ASPFourCC(codec) ? "MPEG-4" : "";
}

bool AddBitmapFormat(std::vector<uint8_t>& description, std::span<const uint8_t> format, uint32_t serial) {
    AddImageDescriptionAtom(description, FourCC("strf"), format);
    if (!IsTheoraCode(SampleDescriptionReader(description).GetFormat())) return false;
    SetDescriptionFormat(description, FourCC("XiTh"));
    if (format.size() > kBitmapHeader && format[kBitmapHeader] == 2) {  // three packets
        const auto packets = SplitXiphPackets(format.subspan(kBitmapHeader));
        AddImageDescriptionAtom(description, FourCC("XdxT"), MakeTheoraCookie(packets, serial));
    }
    return true;
}

void AddImagePrivateData(std::vector<uint8_t>& description, const PrivateData& data) {
    const OSType codec = SampleDescriptionReader(description).GetFormat();
    if (codec == FourCC("dmb1")) {
        AddImageDescriptionAtom(description, FourCC("mjht"), MakeDefaultHuffmanTables());
    } else if (codec == FourCC("avc1") && data.bytes.empty()) {
        SetDescriptionFormat(description, FourCC("H264"));
    } else if (codec == FourCC("mp4v") && data.bytes.empty()) {
        SetDescriptionFormat(description, FourCC("DIVX"));
    } else if (codec == FourCC("avc1")) {
        AddImageDescriptionAtom(description, FourCC("avcC"), data.bytes);
    } else if (codec == FourCC("mp4v")) {
        const ElementaryStreamDescriptor stream = {ElementaryStreamDescriptor::kVisual, data.bytes};
        AddImageDescriptionAtom(description, FourCC("esds"),
                                MakeElementaryStreamDescriptor(stream, data.streamId));
    } else if (codec == FourCC("XiTh")) {
        const auto packets = SplitXiphPackets(data.bytes);
        AddImageDescriptionAtom(description, FourCC("XdxT"), MakeTheoraCookie(packets, data.serial));
    } else {
        for (const auto& plain : kPlainExtensions)
            if (plain.codec == codec) AddImageDescriptionAtom(description, plain.atom, data.bytes);
    }
}

bool NeedsSoundDescription2(const ImporterAudioInfo& info) {
    return info.channels > 2 || info.sampleRate > 64000;
}

std::vector<uint8_t> MakeSoundDescription2(const ImporterAudioInfo& info, OSType format) {
    SoundDescription2Fields fields = {.format = format,
                                      .channels = info.channels,
                                      .sampleSize = info.bitsPerSample,
                                      .sampleRate = info.sampleRate};
    if (format == FourCC("lpcm")) {
        fields.bitsPerChannel = info.bitsPerSample;
        fields.formatFlags = info.formatFlags;
        fields.bytesPerPacket = (info.bitsPerSample + 7) / 8 * info.channels;
        fields.framesPerPacket = info.samplesPerPacket;
    }
    return MakeSoundDescription2(fields);
}

void AddAACPrivateData(std::vector<uint8_t>& description, const PrivateData& config) {
    const ElementaryStreamDescriptor stream = {ElementaryStreamDescriptor::kAudio, config.bytes};
    ByteWriter wave;
    wave.BE32(12).BE32(FourCC("frma")).BE32(FourCC("mp4a"));
    wave.BE32(12).BE32(FourCC("mp4a")).BE32(0);
    AppendAtom(wave, FourCC("esds"), MakeElementaryStreamDescriptor(stream, config.streamId));
    wave.BE32(8).BE32(0);
    AddSoundDescriptionAtom(description, FourCC("wave"), wave.Get());
}

std::vector<uint8_t> MakeAudioSpecificConfig(int objectType, int sampleRate, int channels) {
    constexpr uint32_t kExplicitRate = 15;
    const auto index = uint32_t(AudioSampleRateIndex(sampleRate, true));
    std::vector<uint8_t> config(index == kExplicitRate ? 5 : 2);
    CBitStream out(config.data(), config.size());
    out.PutBits(5, uint32_t(objectType));
    out.PutBits(4, index);
    if (index == kExplicitRate) out.PutBits(24, uint32_t(sampleRate));
    out.PutBits(4, uint32_t(channels));
    return config;
}
