#include "core/ByteWriter.h"
#include "media/bitstream/CodecCodes.h"
#include "media/mp4/SampleDescription.h"
#include "movies/decode/Components.h"
#include "movies/decode/SampleAdapter.h"
#include "support/BitWriter.h"

#include <gtest/gtest.h>

#include <set>

namespace {

constexpr OSType kVideo = FourCC("imdc"), kAudio = FourCC("sdec");

/// Sequence and entry-point headers of an advanced-profile stream, 64 x 64.
std::vector<uint8_t> MakeVC1Headers() {
    BitWriter bits;
    bits.Bits(32, 0x10F).Bits(2, 3).Bits(3, 1).Bits(2, 1).Bits(8, 0).Bits(1, 0).Bits(12, 31).Bits(12, 31);
    bits.Bits(4, 0).Bits(1, 1).Bits(3, 0).Bits(1, 1).Align();
    bits.Bits(32, 0x10E).Bits(2, 1).Bits(11, 0).Bits(3, 0).Bits(1, 1).Align();
    return bits.GetBytes();
}

/// Codings that don't open without headers of their own, with the least that will do.
std::vector<uint8_t> MakePrivateData(const std::string& codec) {
    if (codec == "wmv3") return {0, 1, 0x80, 1};
    if (codec == "vc1") return MakeVC1Headers();
    if (codec == "rv10") return {0, 0, 0, 0, 0x10, 0, 0, 0};
    if (codec == "rv20") return {0, 0, 0, 0, 0x20, 0, 0x10, 0};
    if (codec == "rv30") return {0, 0, 0, 0, 0x30, 0, 0, 0};
    return {};
}

std::vector<uint8_t> MakeDescription(Component component) {
    const OSType code = component->description.subtype;
    const std::vector<uint8_t> data = MakePrivateData(component->codec);
    if (component->description.type == kAudio) {
        auto description = MakeSoundDescription({.format = code, .channels = 2, .sampleRate = 44100});
        const uint8_t pcmConfig[] = {0, 0, 0, 0, 1, 32};
        if (code == FourCC("ipcm") || code == FourCC("fpcm"))
            AddSoundDescriptionAtom(description, FourCC("pcmC"), pcmConfig);
        return description;
    }
    const int depth = code == FourCC("WRLE") ? 8 : 24;
    auto description = MakeImageDescription({.codec = code, .width = 64, .height = 64, .depth = depth});
    ByteWriter header;  // BITMAPINFOHEADER
    header.LE32(uint32_t(40 + data.size()))
        .LE32(64)
        .LE32(64)
        .LE16(1)
        .LE16(uint32_t(depth))
        .Zeros(24)
        .Bytes(data);
    AddImageDescriptionAtom(description, FourCC("strf"), header.Get());
    return description;
}

bool Opens(Component component) {
    const std::vector<uint8_t> description = MakeDescription(component);
    const bool isAudio = component->description.type == kAudio;
    const auto adapter = SampleAdapter::Create(isAudio ? FourCC("soun") : FourCC("vide"), description);
    if (!adapter) return false;
    if (isAudio) return OpenAudioDecoder(*adapter, component->description.subtype) != nullptr;
    return OpenVideoDecoder(*adapter, component->description.subtype, {}) ||
           platform::OpenPictureSubtitleDecoder(adapter->GetParameters());
}

}  // namespace

TEST(Components, WhatIsListedOpens) {
    // These want headers that only their encoders make; other tests decode all but the last two.
    const std::set<std::string> kElsewhere = {"alac",   "theora", "vorbis", "tta",  "ra_288", "cook",
                                              "atrac3", "ralf",   "sipr",   "qdm2", "qdmc"};
    int count = 0;
    for (OSType type : {kVideo, kAudio}) {
        for (Component component = nullptr; (component = FindNextComponent(component, {type}));) {
            count++;
            if (!kElsewhere.contains(component->codec)) {
                EXPECT_EQ(GetImageCodecVersion(component).has_value(), type == kVideo);
                EXPECT_TRUE(Opens(component))
                    << component->codec << " as " << std::hex << component->description.subtype;
            }
        }
    }
    EXPECT_GT(count, 100);
}

TEST(Components, AreFoundByCodeAndNamed) {
    const auto find = [](OSType type, OSType code) {
        const Component component = FindNextComponent(nullptr, {type, code});
        return component ? component->codec : std::string();
    };
    EXPECT_EQ(find(kVideo, FourCC("avc1")), "h264");
    EXPECT_EQ(find(kVideo, FourCC("DIV3")), "msmpeg4v3");
    EXPECT_EQ(find(kVideo, FourCC("HFYU")), "huffyuv") << "out of the tables of AVI files";
    EXPECT_EQ(find(kAudio, 0x6D730161), "wmav2") << "by its WAVE tag";
    EXPECT_EQ(find(FourCC("adec"), FourCC("ac-3")), "ac3");
    EXPECT_EQ(find(kVideo, FourCC("XYZW")), "");
    EXPECT_EQ(find(kAudio, FourCC("kate")), "");
    // Movies with MPEG-2 take the first of these two that is listed.
    EXPECT_EQ(find(kVideo, FourCC("m2v1")), "mpeg2video");
    EXPECT_TRUE(IsAudioDecoderAvailable(FourCC("dts ")));
    EXPECT_TRUE(IsAudioDecoderAvailable(FourCC("mlp ")));
}

TEST(Components, TheProgramsOwnWinForTheirCodes) {
    struct SilentDecoder : platform::AudioDecoder {
        platform::DecodeResult Send(const platform::Packet&) override { return platform::DecodeResult::Done; }
        void Finish() override {}
        platform::DecodeResult Receive(platform::AudioFrame&) override { return platform::DecodeResult::End; }
        void Flush() override {}
    };
    ComponentRecord record;
    record.description = {FourCC("adec"), FourCC("MAC6"), FourCC("OsVt")};
    record.openAudioDecoder = [](const platform::CodecParameters&) {
        return std::make_unique<SilentDecoder>();
    };
    const Component own = RegisterComponent(record);

    const ComponentDescription wanted = {FourCC("adec"), FourCC("MAC6")};
    EXPECT_EQ(FindNextComponent(nullptr, wanted), own);
    const Component platforms = FindNextComponent(own, wanted);
    ASSERT_TRUE(platforms);
    EXPECT_EQ(platforms->codec, "mace6");
    EXPECT_FALSE(FindNextComponent(platforms, wanted));

    const auto description =
        MakeSoundDescription({.format = FourCC("MAC6"), .channels = 2, .sampleRate = 44100});
    const auto adapter = SampleAdapter::Create(FourCC("soun"), description);
    ASSERT_TRUE(adapter);
    EXPECT_TRUE(dynamic_cast<SilentDecoder*>(OpenAudioDecoder(*adapter, FourCC("MAC6")).get()));
}
