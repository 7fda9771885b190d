#include "import/readers/mkv/MatroskaDescriptions.h"

#include "core/ByteReader.h"
#include "import/readers/CodecDescriptions.h"
#include "import/readers/XiphHeaders.h"
#include "media/mp4/SampleDescription.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

std::vector<uint8_t> GetPacking(const MatroskaTrackEntry& track) {
    const MatroskaCompression* compression = track.GetCompression();
    return compression ? compression->GetPacking() : std::vector<uint8_t>();
}

PrivateData GetPrivateData(const MatroskaTrackEntry& track) {
    return {track.CodecPrivate, uint16_t(track.TrackNumber), uint32_t(track.TrackUID)};
}

// The description that a QuickTime file had, in the machine's byte order; empty when it is too short.
std::vector<uint8_t> TakeQuickTimeDescription(const MatroskaTrackEntry& track, OSType mediaType,
                                              size_t leastSize) {
    std::vector<uint8_t> stored = track.CodecPrivate;
    if (stored.size() < leastSize) return {};
    if (stored[0] != 0) stored.insert(stored.begin(), 4, uint8_t(0));  // it lacks its size
    auto description = MakeHostOrderDescription(stored, mediaType);
    AppendDescriptionBytes(description, {});  // sets the size, which may have been missing
    return description;
}

std::vector<uint8_t> TakeQuickTimeSoundDescription(const MatroskaTrackEntry& track) {
    constexpr size_t kFixedSizes[] = {36, 52, 72};
    const auto& data = track.CodecPrivate;
    if (data.size() < kFixedSizes[0]) return {};
    const uint16_t version = ByteReader(data).At(data[0] == 0 ? 16 : 12).BE16();
    return version < std::size(kFixedSizes)
               ? TakeQuickTimeDescription(track, FourCC("soun"), kFixedSizes[version])
               : std::vector<uint8_t>();
}

int AACObjectType(const std::string& id) {
    if (id.ends_with("/SBR")) return 5;
    if (id.ends_with("/MAIN")) return 1;
    if (id.ends_with("/SSR")) return 3;
    if (id.ends_with("/LTP")) return 4;
    return 2;
}

// Linear PCM needs the second version, and so does what the first one can't express.
std::vector<uint8_t> MakePlainSoundDescription(const ImporterAudioInfo& info) {
    if (info.codec == FourCC("lpcm") || NeedsSoundDescription2(info))
        return MakeSoundDescription2(info, info.codec);
    return MakeSoundDescription({.format = info.codec,
                                 .channels = info.channels,
                                 .sampleSize = std::min(info.bitsPerSample, 16),
                                 .sampleRate = info.sampleRate,
                                 .samplesPerPacket = info.samplesPerPacket,
                                 .bytesPerPacket = info.bytesPerPacket,
                                 .bytesPerFrame = info.channels * info.bytesPerPacket,
                                 .bytesPerSample = std::min((info.bitsPerSample + 7) / 8, 2)});
}

void AddAudioPrivateData(std::vector<uint8_t>& description, const MatroskaTrackEntry& track) {
    PrivateData data = GetPrivateData(track);
    const auto addCookie = [&](const std::vector<uint8_t>& cookie) {
        AddSoundDescriptionAtom(description, FourCC("wave"), cookie);
    };
    switch (SampleDescriptionReader(description).GetFormat()) {
        case FourCC("mp4a"): {
            std::vector<uint8_t> config;
            if (data.bytes.empty()) {
                const MatroskaAudio audio = track.Audio.value_or(MatroskaAudio());
                config =
                    MakeAudioSpecificConfig(AACObjectType(track.CodecID),
                                            int(std::lround(audio.SamplingFrequency)), int(audio.Channels));
                data.bytes = config;
            }
            AddAACPrivateData(description, data);
            break;
        }
        case FourCC("TTA1"): {
            // The header that the frames had in their own file. Its number of samples is lost.
            constexpr uint32_t kManySamples = 1 << 30;
            const MatroskaAudio audio = track.Audio.value_or(MatroskaAudio());
            ByteWriter header;
            header.Text("TTA1")
                .LE16(1)
                .LE16(uint32_t(audio.Channels))
                .LE16(audio.BitDepth ? uint32_t(audio.BitDepth) : 16);
            header.LE32(uint32_t(audio.SamplingFrequency)).LE32(kManySamples).LE32(0);
            AddSoundDescriptionAtom(description, FourCC("glbl"), header.Get());
            break;
        }
        case FourCC("XiFL"):
            addCookie(MakeFLACCookie(data.bytes, data.serial));
            break;
        case FourCC("XiSp"):
            addCookie(MakeSpeexCookie(SplitXiphPackets(data.bytes), data.serial));
            break;
        case FourCC("XiVs"):
            addCookie(MakeVorbisCookie(SplitXiphPackets(data.bytes), data.serial));
            break;
        default:
            AppendDescriptionBytes(description, data.bytes);
            break;
    }
}

}  // namespace

std::vector<uint8_t> MakeMatroskaImageDescription(const ImporterVideoInfo& info,
                                                  const MatroskaTrackEntry& track, MatroskaPacking packing) {
    constexpr size_t kBitmapHeader = 40;
    auto description = MakeImageDescription({.codec = info.codec,
                                             .width = info.width,
                                             .height = info.height,
                                             .name = GetCompressorName(info.codec),
                                             .depth = info.codec == FourCC("raw ") ? 32 : 24});
    if (track.CodecID == "V_MS/VFW/FOURCC") {
        if (track.CodecPrivate.size() >= kBitmapHeader) {
            AddBitmapFormat(description, track.CodecPrivate, uint32_t(track.TrackUID));
        }
    } else if (track.CodecID == "V_QUICKTIME") {
        auto stored = TakeQuickTimeDescription(track, FourCC("vide"), ImageField::kAtoms);
        if (!stored.empty()) {
            description = std::move(stored);
            // Some programs leave the size to the track.
            if (SampleDescriptionReader(description).Get16(ImageField::kWidth) == 0) {
                SetDescription16(description, ImageField::kWidth, uint16_t(info.width));
                SetDescription16(description, ImageField::kHeight, uint16_t(info.height));
                if (info.codec == FourCC("smc ")) {  // has only indexes of colors: the standard ones
                    SetDescription16(description, ImageField::kDepth, 8);
                    SetDescription16(description, ImageField::kColorTable, uint16_t(-1));
                }
            }
        }
    } else {
        AddImagePrivateData(description, GetPrivateData(track));
    }
    if (track.Video.FlagInterlaced == MatroskaVideo::kInterlaced) {
        AddImageDescriptionAtom(description, FourCC("fiel"),
                                std::array{uint8_t(2), uint8_t(track.Video.FieldOrder)});
    }
    if (const auto& colour = track.Video.Colour) {
        ByteWriter atom;
        atom.BE32(FourCC("nclx"))
            .BE16(uint32_t(colour->Primaries))
            .BE16(uint32_t(colour->TransferCharacteristics))
            .BE16(uint32_t(colour->MatrixCoefficients))
            .U8(colour->Range == MatroskaColour::kFullRange ? 0x80 : 0);
        AddImageDescriptionAtom(description, FourCC("colr"), atom.Get());
    }
    if (packing == MatroskaPacking::kInFile) {
        AddImageDescriptionAtom(description, FourCC("MCmp"), GetPacking(track));
    }
    return description;
}

std::vector<uint8_t> MakeMatroskaSoundDescription(const ImporterAudioInfo& info,
                                                  const MatroskaTrackEntry& track) {
    constexpr size_t kWaveFormat = 18;
    auto description = MakePlainSoundDescription(info);
    if (track.CodecID == "A_MS/ACM") {
        if (track.CodecPrivate.size() >= kWaveFormat) {
            AddSoundDescriptionAtom(description, FourCC("strf"), track.CodecPrivate);
        }
    } else if (track.CodecID == "A_QUICKTIME") {
        auto stored = TakeQuickTimeSoundDescription(track);
        if (!stored.empty()) description = std::move(stored);
    } else {
        AddAudioPrivateData(description, track);
    }
    AddSoundDescriptionAtom(description, FourCC("MCmp"), GetPacking(track));
    SetDescription16(description, AudioField::kCompression, uint16_t(kVariableCompression));
    return description;
}

std::vector<uint8_t> MakeMatroskaSubtitleDescription(const ImporterSubtitleInfo& info,
                                                     const MatroskaTrackEntry& track, int movieWidth,
                                                     int movieHeight) {
    const bool isSPU =
        info.codec == FourCC("SPU ") || info.codec == FourCC("spu ") || info.codec == FourCC("spub");
    const bool hasSize = info.width > 0 && info.height > 0;
    auto description = MakeImageDescription({.codec = info.codec,
                                             .width = hasSize ? info.width : movieWidth,
                                             .height = hasSize ? info.height : movieHeight,
                                             .depth = 32});
    AddImageDescriptionAtom(description, isSPU ? FourCC(".IDX") : info.codec, track.CodecPrivate);
    AddImageDescriptionAtom(description, FourCC("MCmp"), GetPacking(track));
    return description;
}
