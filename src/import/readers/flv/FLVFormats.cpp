#include "import/readers/flv/FLVFormats.h"

#include "core/BitStream.h"
#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "core/MediaTime.h"
#include "media/bitstream/AACHeaders.h"
#include "media/bitstream/H264AnnexB.h"
#include "media/bitstream/MPEGAudioHeaders.h"
#include "media/mp4/SampleDescription.h"

#include <algorithm>

namespace {

struct Size {
    uint32_t width = 0, height = 0;
    bool IsPicture() const { return width >= kLeastFLVSize && height >= kLeastFLVSize; }
};

// The picture header of the H.263 variant that FLV holds.
Size ReadH263Size(std::span<const uint8_t> bytes) {
    constexpr Size kSizes[] = {{352, 288}, {176, 144}, {128, 96}, {320, 240}, {160, 120}};
    CBitStream in(bytes);
    if (bytes.size() < 7 || in.GetBits(22) != (1 << 5 | 1)) return {};  // start code, version 1
    in.SkipBits(8);                                                     // temporal reference
    const uint32_t code = in.GetBits(3);
    if (code <= 1) {
        const unsigned bits = code == 0 ? 8 : 16;
        const uint32_t width = in.GetBits(bits);
        return {width, in.GetBits(bits)};
    }
    return code < 7 ? kSizes[code - 2] : Size();
}

Size ReadScreenSize(std::span<const uint8_t> bytes) {
    ByteReader in(bytes);
    const uint32_t width = in.BE16() & 0xFFF;
    return {width, in.BE16() & 0xFFFu};
}

void SetSize(FLVVideoFormat& format, OSType codec, Size size) {
    if (!size.IsPicture()) return;
    format.codec = codec;
    format.width = int32_t(size.width);
    format.height = int32_t(size.height);
}

void ParseAVCRecord(FLVVideoFormat& format, std::span<const uint8_t> record) {
    if (record.size() < size_t(kLeastAVCRecord) || record.size() > 1016 || record[0] != 1) return;
    format.codec = FourCC("avc1");
    format.avcC.assign(record.begin(), record.end());
    H264StreamInfo info;
    if (ParseH264AccessUnit(ConvertAVCCToAnnexB(record), info) != noErr) return;
    if (info.width > 0) format.width = info.width;
    if (info.height > 0) format.height = info.height;
    format.interlaced = !info.sps.frame_mbs_only_flag;
    format.reorderDepth = int(std::min<uint32_t>(info.sps.max_num_reorder_frames, 16));
    if (info.sequenceFrameDuration > 0) format.frameRate = kTicksPerSecond / info.sequenceFrameDuration;
}

void ParseMP3(FLVAudioFormat& format, std::span<const uint8_t> bytes) {
    format.codec = FourCC(".mp3");
    format.samplesPerPacket = 1152;
    if (const auto header = ParseMPEGAudioHeader(CBitStream(bytes), false)) {
        format.sampleRate = header.sampleRate;
        format.channels = header.channels;
        format.samplesPerPacket = header.samplesPerFrame;
    }
}

void ParseAAC(FLVAudioFormat& format, std::span<const uint8_t> config) {
    constexpr int kChannels[] = {0, 1, 2, 3, 4, 5, 6, 8};
    if (config.size() < 2 || config.size() > 16) return;
    format.codec = FourCC("mp4a");
    format.samplesPerPacket = 1024;
    format.config.assign(config.begin(), config.begin() + 2);
    CBitStream in(config);
    in.SkipBits(5);  // object type
    if (const uint32_t rate = in.GetBits(4); rate < kAACSampleRates.size())
        format.sampleRate = kAACSampleRates[rate];
    if (const uint32_t channels = in.GetBits(4); channels > 0 && channels < std::size(kChannels)) {
        format.channels = kChannels[channels];
    }
}

// The header packets of Speex, which FLV doesn't store.
std::vector<uint8_t> MakeSpeexHeaders(const FLVAudioFormat& format) {
    constexpr std::string_view kVendor = "FLVImporter", kComment = "IMPORTER=FLVImporter";
    const int rate = format.sampleRate;
    const int mode = rate <= 8000 ? 0 : rate <= 16000 ? 1 : 2;
    const int frameSize = 160 << mode;
    ByteWriter header;
    header.Text("Speex   ").Text("1.0.4").Zeros(15).LE32(1).LE32(80);
    header.LE32(uint32_t(rate)).LE32(uint32_t(mode)).LE32(4).LE32(uint32_t(format.channels));
    header.LE32(uint32_t(-1)).LE32(uint32_t(frameSize)).LE32(0);  // bit rate unknown, constant
    header.LE32(uint32_t(format.samplesPerPacket / frameSize)).Zeros(12);
    ByteWriter comments;
    comments.LE32(uint32_t(kVendor.size()))
        .Text(kVendor)
        .LE32(1)
        .LE32(uint32_t(kComment.size()))
        .Text(kComment);

    ByteWriter wave;
    wave.BE32(12).BE32(FourCC("oCtN")).BE32(1);
    AppendAtom(wave, FourCC("sCtH"), header.Get());
    AppendAtom(wave, FourCC("sCt#"), comments.Get());
    return wave.Take();
}

const char* GetCompressorName(OSType codec) {
    switch (codec) {
        case FourCC("FLV1"):
            return "Web Video H.263";
        case FourCC("FSV1"):
            return "Flash Screen";
        case FourCC("FSV2"):
            return "Flash Screen 2";
        case FourCC("VP6A"):
            return "TrueMotion VP6A";
        case FourCC("VP6F"):
            return "TrueMotion VP6";
        case FourCC("avc1"):
            return "AVC/H.264";
        default:
            return "";
    }
}

}  // namespace

FLVVideoFormat ParseFLVVideo(FLVVideoCodec codec, std::span<const uint8_t> bytes, int statedWidth,
                             int statedHeight) {
    const Size stated = {uint32_t(statedWidth), uint32_t(statedHeight)};
    FLVVideoFormat format;
    format.width = statedWidth;
    format.height = statedHeight;
    switch (codec) {
        case FLVVideoCodec::kH263:
            SetSize(format, FourCC("FLV1"), ReadH263Size(bytes));
            break;
        case FLVVideoCodec::kScreen:
            SetSize(format, FourCC("FSV1"), ReadScreenSize(bytes));
            break;
        case FLVVideoCodec::kScreen2:
            SetSize(format, FourCC("FSV2"), ReadScreenSize(bytes));
            break;
        case FLVVideoCodec::kVP6:
            SetSize(format, FourCC("VP6F"), stated);
            break;
        case FLVVideoCodec::kVP6Alpha:
            SetSize(format, FourCC("VP6A"), stated);
            break;
        case FLVVideoCodec::kAVC:
            ParseAVCRecord(format, bytes);
            break;
    }
    return format;
}

FLVAudioFormat ParseFLVAudio(uint8_t flags, std::span<const uint8_t> bytes, int64_t frameSize) {
    FLVAudioFormat format;
    format.channels = 1 << (flags & 1);
    format.bitsPerSample = 8 << (flags >> 1 & 1);
    format.sampleRate = 44100 >> (3 - (flags >> 2 & 3));
    const auto kind = FLVAudioCodecID(flags >> 4);
    if (kind == FLVAudioCodecID::kAAC) {
        ParseAAC(format, bytes);
        return format;
    }
    if (bytes.size() < 5) return format;
    const auto wholeBlocks = [&](int64_t samples) { return int32_t(samples / format.channels / 16 * 16); };
    switch (kind) {
        case FLVAudioCodecID::kADPCM:
            format.codec = FourCC("FlAd");
            format.samplesPerPacket = wholeBlocks(frameSize * 8 / (2 + (bytes[0] >> 6)));
            break;
        case FLVAudioCodecID::kMP3:
        case FLVAudioCodecID::kMP3At8:
            ParseMP3(format, bytes);
            break;
        case FLVAudioCodecID::kNellymoser16:
        case FLVAudioCodecID::kNellymoser8:
        case FLVAudioCodecID::kNellymoser:
            format.codec = FourCC("NELL");
            if (kind == FLVAudioCodecID::kNellymoser16) format.sampleRate = 16000;
            if (kind == FLVAudioCodecID::kNellymoser8) format.sampleRate = 8000;
            format.samplesPerPacket = wholeBlocks(frameSize * 4);
            break;
        case FLVAudioCodecID::kSpeex:
            format.codec = FourCC("XiSp");
            format.sampleRate = 16000;
            format.samplesPerPacket = 640;
            break;
        default:
            break;
    }
    return format;
}

OSType NameFLVAudio(FLVAudioCodecID kind) {
    constexpr std::pair<int, OSType> kCodes[] = {{0, FourCC("lpcm")}, {2, FourCC(".mp3")},
                                                 {3, FourCC("lpcm")}, {7, FourCC("alaw")},
                                                 {8, FourCC("ulaw")}, {10, FourCC("aac ")}};
    for (const auto& [id, code] : kCodes)
        if (id == int(kind)) return code;
    return FourCC("FLV ");
}

Handle MakeFLVImageDescription(const FLVVideoFormat& format) {
    if (format.codec == 0) return {};
    auto description = MakeImageDescription({.codec = format.codec,
                                             .width = format.width,
                                             .height = format.height,
                                             .name = GetCompressorName(format.codec),
                                             .depth = format.codec == FourCC("VP6A") ? 32 : 24});
    AddImageDescriptionAtom(description, FourCC("avcC"), format.avcC);
    return Handle(std::move(description));
}

Handle MakeFLVSoundDescription(const FLVAudioFormat& format) {
    if (format.codec == 0) return {};
    auto description = MakeSoundDescription({.format = format.codec,
                                             .channels = format.channels,
                                             .sampleSize = format.bitsPerSample,
                                             .sampleRate = format.sampleRate,
                                             .samplesPerPacket = format.samplesPerPacket,
                                             .bytesPerPacket = format.bytesPerPacket,
                                             .bytesPerFrame = format.channels * format.bytesPerPacket,
                                             .bytesPerSample = format.bitsPerSample / 8});
    if (format.codec == FourCC("mp4a")) {
        const ElementaryStreamDescriptor stream = {ElementaryStreamDescriptor::kAudio, format.config};
        AddSoundDescriptionAtom(description, FourCC("esds"),
                                MakeElementaryStreamDescriptor(stream, 0, DescriptorLengths::kShort));
    } else if (format.codec == FourCC("XiSp")) {
        AddSoundDescriptionAtom(description, FourCC("wave"), MakeSpeexHeaders(format));
    }
    return Handle(std::move(description));
}
