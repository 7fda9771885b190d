#include "import/readers/mkv/MatroskaCodecs.h"

#include "core/BitStream.h"
#include "core/ByteReader.h"
#include "media/bitstream/AACHeaders.h"
#include "media/bitstream/CodecCodes.h"
#include "media/bitstream/MLPHeaders.h"
#include "media/bitstream/MPEGAudioHeaders.h"

#include <algorithm>
#include <bit>
#include <string_view>

namespace {

struct CodecRow {
    std::string_view id;
    OSType codec;
};

constexpr CodecRow kVideoCodecs[] = {
    {"V_UNCOMPRESSED", FourCC("raw ")},  {"V_MPEG4/ISO/ASP", FourCC("mp4v")},
    {"V_MPEG4/ISO/SP", FourCC("mp4v")},  {"V_MPEG4/ISO/AP", FourCC("mp4v")},
    {"V_MPEG4/ISO/AVC", FourCC("avc1")}, {"V_MPEG4/MS/V3", FourCC("MP43")},
    {"V_MPEG1", FourCC("mp1v")},         {"V_MPEG2", FourCC("mp2v")},
    {"V_VC1", FourCC("WVC1")},           {"V_REAL/RV10", FourCC("RV10")},
    {"V_REAL/RV20", FourCC("RV20")},     {"V_REAL/RV30", FourCC("RV30")},
    {"V_REAL/RV40", FourCC("RV40")},     {"V_THEORA", FourCC("XiTh")},
    {"V_SNOW", FourCC("SNOW")},          {"V_MJPEG", FourCC("dmb1")},
    {"V_DIRAC", FourCC("drac")},         {"V_VP8", FourCC("VP80")},
    {"V_CIPC", FourCC("CIPC")},          {"V_FFV1", FourCC("FFV1")},
};

constexpr CodecRow kUnknownCodecs[] = {
    {"V_MPEGH/ISO/HEVC", FourCC("HEVC")},
    {"V_PRORES", FourCC("apcn")},
    {"A_OPUS", FourCC("Opus")},
    {"A_ALAC", FourCC("alac")},
};

constexpr CodecRow kAudioCodecs[] = {
    {"A_AAC", FourCC("mp4a")},
    {"A_AAC/MPEG4/LC", FourCC("mp4a")},
    {"A_AAC/MPEG4/MAIN", FourCC("mp4a")},
    {"A_AAC/MPEG4/LC/SBR", FourCC("mp4a")},
    {"A_AAC/MPEG4/SSR", FourCC("mp4a")},
    {"A_AAC/MPEG4/LTP", FourCC("mp4a")},
    {"A_AAC/MPEG2/LC", FourCC("mp4a")},
    {"A_AAC/MPEG2/MAIN", FourCC("mp4a")},
    {"A_AAC/MPEG2/LC/SBR", FourCC("mp4a")},
    {"A_AAC/MPEG2/SSR", FourCC("mp4a")},
    {"A_MPEG/L1", FourCC(".mp1")},
    {"A_MPEG/L2", FourCC(".mp2")},
    {"A_MPEG/L3", FourCC(".mp3")},
    {"A_AC3", FourCC("ac-3")},
    {"A_AC3/BSID9", FourCC("ac-3")},
    {"A_AC3/BSID10", FourCC("ac-3")},
    {"A_EAC3", FourCC("ec-3")},
    {"A_QUICKTIME/QDMC", FourCC("QDMC")},
    {"A_QUICKTIME/QDM2", FourCC("QDM2")},
    {"A_VORBIS", FourCC("XiVs")},
    {"A_FLAC", FourCC("XiFL")},
    {"A_SPEEX", FourCC("XiSp")},
    {"A_PCM/INT/LIT", FourCC("lpcm")},
    {"A_PCM/INT/BIG", FourCC("lpcm")},
    {"A_PCM/FLOAT/IEEE", FourCC("lpcm")},
    {"A_DTS", FourCC("DTS ")},
    {"A_TTA1", FourCC("TTA1")},
    {"A_WAVPACK4", FourCC("WVPK")},
    {"A_REAL/14_4", FourCC("14_4")},
    {"A_REAL/28_8", FourCC("28_8")},
    {"A_REAL/COOK", FourCC("COOK")},
    {"A_REAL/SIPR", FourCC("SIPR")},
    {"A_REAL/RALF", FourCC("RALF")},
    {"A_REAL/ATRC", FourCC("ATRC")},
    {"A_MLP", FourCC("mlp ")},
    {"A_TRUEHD", FourCC("trhd")},
    {"A_MPC", FourCC("MPC ")},
};

constexpr CodecRow kSubtitleCodecs[] = {
    {"S_SSA", FourCC("SSA ")},       {"S_TEXT/SSA", FourCC("SSA ")},    {"S_ASS", FourCC("ASS ")},
    {"S_TEXT/ASS", FourCC("ASS ")},  {"S_TEXT/UTF8", FourCC("SRT ")},   {"S_TEXT/ASCII", FourCC("SRT ")},
    {"S_VOBSUB", FourCC("SPU ")},    {"S_VOBSUB/ZLIB", FourCC("SPU ")}, {"S_IMAGE/BMP", FourCC("WRLE")},
    {"S_IMAGE/PNG", FourCC("png ")}, {"S_IMAGE/JPEG", FourCC("jpeg")},  {"S_HDMV/PGS", FourCC("bdpg")},
    {"S_KATE", FourCC("kate")},      {"S_TEXT/USF", FourCC("USF ")},    {"S_DVBSUB", FourCC("dvbs")},
};

OSType FindCodec(std::span<const CodecRow> rows, std::string_view id) {
    const auto row = std::ranges::find(rows, id, &CodecRow::id);
    return row == rows.end() ? 0 : row->codec;
}

// The format of a QuickTime description, which may lack its size field.
OSType FormatOfDescription(std::span<const uint8_t> description, size_t leastSize) {
    if (description.size() < leastSize) return 0;
    return ByteReader(description).At(description[0] == 0 ? 4 : 0).BE32();
}

OSType VideoCodec(const MatroskaTrackEntry& track) {
    const std::span<const uint8_t> data = track.CodecPrivate;
    if (track.CodecID == "V_MS/VFW/FOURCC") return data.size() >= 40 ? ByteReader(data).At(16).BE32() : 0;
    if (track.CodecID == "V_QUICKTIME")
        return FormatOfDescription(data, 8);  // some programs leave out the rest
    // The color space tells planar pictures from RGB.
    if (track.CodecID == "V_UNCOMPRESSED" && track.Video.ColorSpace != 0) return 0;
    return FindCodec(kVideoCodecs, track.CodecID);
}

/// The tag of a WAVE format; the extensible one has it behind its other fields.
uint16_t GetWaveTag(std::span<const uint8_t> format) {
    constexpr uint16_t kExtensible = 0xFFFE;
    ByteReader in(format);
    const uint16_t tag = in.LE16();
    return tag == kExtensible && format.size() >= 40 ? in.At(24).LE16() : tag;
}

OSType AudioCodec(const MatroskaTrackEntry& track) {
    const std::span<const uint8_t> data = track.CodecPrivate;
    if (track.CodecID == "A_MS/ACM") return data.size() > 13 ? WaveTag(GetWaveTag(data)) : 0;
    if (track.CodecID == "A_QUICKTIME") return FormatOfDescription(data, 36);
    return FindCodec(kAudioCodecs, track.CodecID);
}

using Audio = ImporterAudioInfo;

int32_t PCMFlags(int bits, bool bigEndian) {
    const int packing = bits % 8 == 0 ? Audio::kPacked : Audio::kAlignedHigh;
    if (bigEndian) return packing | Audio::kBigEndian | Audio::kSigned;
    return bits <= 8 ? packing : packing | Audio::kSigned;
}

// The packet length of a codec that has only some of them.
int32_t NearestPacketLength(int32_t samples) {
    if (samples <= 0) return 1;
    if (samples > 256) return int32_t((int64_t(samples) + 128) / 256 * 256);
    const int32_t power = int32_t(std::bit_floor(uint32_t(samples)));
    return samples * 2 >= power * 3 ? power * 2 : power;
}

int32_t PacketLength(std::string_view id, int32_t rate, int32_t mean) {
    if (id == "A_AAC" || id.starts_with("A_AAC/")) return 1024;
    if (id == "A_MPEG/L1") return 384;
    if (id == "A_MPEG/L2") return 1152;
    if (id == "A_MPEG/L3") return rate < 32000 ? 576 : 1152;
    if (id == "A_AC3") return 1536;
    if (id == "A_EAC3") return mean < 384 ? 256 : mean <= 639 ? 512 : mean < 1152 ? 768 : 1536;
    if (id == "A_DTS")
        return mean < 384 ? 256 : mean < 768 ? 512 : mean < 1536 ? 1024 : mean < 3072 ? 2048 : 4096;
    if (id == "A_MLP" || id == "A_TRUEHD") return rate <= 48000 ? 40 : rate <= 96000 ? 80 : 160;
    return NearestPacketLength(mean);
}

}  // namespace

OSType MatroskaCodecOfTrack(const MatroskaTrackEntry& track) {
    switch (track.TrackType) {
        case MatroskaTrackEntry::kVideo: {
            const OSType codec = VideoCodec(track);
            return codec != 0 || track.CodecID.empty() ? codec : OSType(track.Video.ColorSpace);
        }
        case MatroskaTrackEntry::kAudio:
            return AudioCodec(track);
        case MatroskaTrackEntry::kSubtitle:
            return FindCodec(kSubtitleCodecs, track.CodecID);
        default:
            return 0;
    }
}

OSType NameUnknownMatroskaCodec(std::string_view codecID) {
    if (const OSType code = FindCodec(kUnknownCodecs, codecID); code || codecID.size() < 3) return code;
    OSType letters = 0;  // behind "V_" or "A_"
    for (size_t i = 2; i < 6; ++i) letters = letters << 8 | uint8_t(i < codecID.size() ? codecID[i] : ' ');
    return letters;
}

bool IsTextSubtitle(OSType codec) {
    return codec == FourCC("SRT ") || codec == FourCC("SSA ") || codec == FourCC("ASS ") ||
           codec == FourCC("USF ");
}

uint32_t MatroskaLanguageCode(std::string_view text) {
    constexpr uint32_t kUndetermined = 'u' << 16 | 'n' << 8 | 'd';
    if (text.size() < 3) return 0;
    uint32_t code = 0;
    for (const char letter : text.substr(0, 3)) {
        if (uint8_t(letter) <= ' ' || letter == 0x7F) return 0;
        code = code << 8 | uint8_t(letter | 0x20);
    }
    return code == kUndetermined ? 0 : code;
}

MatroskaCodedAudio ReadMatroskaCodedAudio(OSType codec, std::span<const uint8_t> codecPrivate,
                                          std::span<const uint8_t> firstFrame) {
    const CBitStream in(firstFrame);
    const auto take = [](const auto& info) { return MatroskaCodedAudio{info.sampleRate, info.channels}; };
    switch (codec) {
        case FourCC("mp4a"): {
            const AudioSpecificConfig config = ParseAudioSpecificConfig(codecPrivate);
            return {config.samplingFrequency, config.channelConfiguration ? config.channels : 0};
        }
        case FourCC(".mp1"):
        case FourCC(".mp2"):
        case FourCC(".mp3"):
            return take(ParseMPEGAudioHeader(in, false));
        case FourCC("ac-3"):
        case FourCC("ec-3"):
            return take(ParseAC3Header(in, false));
        case FourCC("mlp "):
        case FourCC("trhd"): {
            MLPFrameInfo info;
            MLPSyncState state;
            return ParseMLPFrameInfo(firstFrame, info, state) == noErr ? take(info) : MatroskaCodedAudio();
        }
        default:
            return {};
    }
}

void SetMatroskaPacketLayout(const MatroskaTrackEntry& track, int32_t meanSamples, ImporterAudioInfo& info) {
    const std::string_view id = track.CodecID;
    info.bitsPerSample = 16;
    if (id.starts_with("A_PCM/")) {
        const bool isFloat = id == "A_PCM/FLOAT/IEEE";
        const uint64_t stated = track.Audio ? track.Audio->BitDepth : 0;
        if (stated > 0 && stated <= 64)
            info.bitsPerSample = int32_t(stated);
        else if (isFloat)
            info.bitsPerSample = 32;
        if (isFloat) info.formatFlags = Audio::kFloat | Audio::kPacked;
        if (id.starts_with("A_PCM/INT/"))
            info.formatFlags = PCMFlags(info.bitsPerSample, id.ends_with("BIG"));
        info.samplesPerPacket = meanSamples;
    } else {
        info.samplesPerPacket = PacketLength(id, info.sampleRate, meanSamples);
    }
}
