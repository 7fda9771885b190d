#include "Lib/AV/audio/CodedAudio.h"
#include "Lib/AV/audio/decode/ACMP2Decoder.h"
#include "Lib/AV/audio/decode/PCMDecoder.h"
#include "core/Errors.h"
#include "core/ReverseBits.h"

#include <gmock/gmock.h>

#include <numbers>
#include <random>

using testing::Each;
using testing::ElementsAre;

namespace {

using Gains = std::vector<std::array<float, 2>>;  // for each of ffmpeg's channels
constexpr float kMix = std::numbers::sqrt2_v<float> / 2;
const Gains kMono = {{1, 1}}, kStereo = {{1, 0}, {0, 1}};
const Gains k40 = {{1, 0}, {0, 1}, {kMix, kMix}, {0.5, 0.5}};
const Gains k51 = {{1, 0}, {0, 1}, {kMix, kMix}, {0, 0}, {kMix, 0}, {0, kMix}};
const Gains k71 = {{1, 0}, {0, 1}, {kMix, kMix}, {0, 0}, {kMix, 0}, {0, kMix}, {kMix, 0}, {0, kMix}};

constexpr float kExact = 0, kFloat = 1e-5f, k16Bits = 3.0f / 32768;

struct Case {
    const char* coding;
    const char* layout;
    AVAudioIndex id;
    const Gains& gains;
    float tolerance;
    int rate = 48000;
};
void PrintTo(const Case& coding, std::ostream* out) {
    *out << coding.coding << " " << coding.layout;
}
const Case kCases[] = {
    {"-c aac -f adts", "mono", kAudioADTS, kMono, kFloat},
    {"-c aac -f adts", "4.0", kAudioADTS, k40, kFloat},
    {"-c aac -f adts", "5.1", kAudioADTS, k51, kFloat, 44100},
    {"-c aac -f adts", "5.1(side)", kAudioADTS, k51, kFloat},  // with a program_config_element
    {"-c aac -f latm", "stereo", kAudioLATM, kStereo, kFloat},
    {"-c aac -f latm", "5.1", kAudioLATM, k51, kFloat},
    {"-c aac -f latm", "7.1", kAudioLATM, k71, kFloat},
    {"-c ac3 -f ac3", "5.1(side)", kAudioAC3, k51, kFloat},
    {"-c eac3 -f eac3", "stereo", kAudioEAC3, kStereo, kFloat},
    {"-c dca -f dts", "5.1(side)", kAudioDTS, k51, kFloat},
    {"-c truehd -f truehd", "5.1(side)", kAudioMLP, k51, kFloat},
    {"-c mlp -af aformat=s16 -f mlp", "stereo", kAudioMLP, kStereo, kExact, 96000},
    {"-c mp2 -f mp2", "stereo", kAudioMPEG, kStereo, k16Bits},
    {"-c libmp3lame -write_xing 0 -f mp3", "mono", kAudioMPEG, kMono, k16Bits, 22050},
    {"-c pcm_dvd -sample_fmt s16 -f vob", "stereo", kAudioDVDLPCM, kStereo, kExact},
    {"-c pcm_dvd -sample_fmt s16 -f vob", "mono", kAudioDVDLPCM, kMono, kExact, 96000},
    {"-c pcm_dvd -sample_fmt s16 -f vob", "5.1", kAudioDVDLPCM, k51, kFloat},
    {"-c pcm_dvd -sample_fmt s32 -f vob", "stereo", kAudioDVDLPCM, kStereo, kExact},
    {"-c pcm_dvd -sample_fmt s32 -f vob", "5.1", kAudioDVDLPCM, k51, kFloat},
    {"-c pcm_dvd -sample_fmt s16 -f vob", "stereo", kAudioHDDVDLPCM, kStereo, kExact},
    {"-c pcm_dvd -sample_fmt s32 -f vob", "5.1", kAudioHDDVDLPCM, k51, kFloat},
    {"-c pcm_bluray -sample_fmt s16 -mpegts_m2ts_mode 1 -f mpegts", "stereo", kAudioBluRayLPCM, kStereo,
     kExact},
    {"-c pcm_bluray -sample_fmt s16 -mpegts_m2ts_mode 1 -f mpegts", "mono", kAudioBluRayLPCM, kMono, kExact},
    {"-c pcm_bluray -sample_fmt s32 -mpegts_m2ts_mode 1 -f mpegts", "5.1(side)", kAudioBluRayLPCM, k51,
     kFloat},
    {"-c s302m -sample_fmt s16 -f mpegts", "stereo", kAudioS302M, kStereo, kExact},
    {"-c s302m -sample_fmt s32 -bits_per_raw_sample 20 -f mpegts", "stereo", kAudioS302M, kStereo, kExact},
    {"-c s302m -sample_fmt s32 -f mpegts", "5.1", kAudioS302M, k51, kFloat},
};

std::vector<Bytes> GetFrames(const CodedAudio& audio, AVAudioIndex id) {
    std::vector<Bytes> frames = audio.frames;
    // Nothing writes HD DVD; its samples lie as on a DVD.
    for (Bytes& frame : frames) {
        if (id != kAudioHDDVDLPCM) break;
        const int quantization = frame[1] >> 6;
        frame[1] = uint8_t(quantization << 7 | (frame[1] & 7));
        frame[0] = uint8_t(quantization >> 1);
        frame.insert(frame.begin() + 3, 2, 0);
    }
    return frames;
}

void Append(std::vector<float>& all, std::span<const float> samples) {
    all.insert(all.end(), samples.begin(), samples.end());
}

float GetLargestError(const std::vector<float>& stereo, const std::vector<float>& reference,
                      const Gains& gains) {
    EXPECT_EQ(stereo.size() / 2, reference.size() / gains.size());
    EXPECT_GT(stereo.size(), 10000u);
    float error = 0;
    for (size_t i = 0; i < std::min(stereo.size(), 2 * reference.size() / gains.size()); ++i) {
        float expected = 0;
        for (size_t channel = 0; channel < gains.size(); ++channel)
            expected += reference[i / 2 * gains.size() + channel] * gains[channel][i % 2];
        error = std::max(error, std::abs(stereo[i] - expected));
    }
    return error;
}

class AudioDecoding : public testing::TestWithParam<Case> {
protected:
    const Case& coding = GetParam();
    const CodedAudio audio{coding.coding, coding.layout, int(coding.gains.size()), coding.rate};
};

TEST_P(AudioDecoding, EqualsFFmpegAndSurvivesDamage) {
    const std::vector<Bytes> frames = GetFrames(audio, coding.id);
    const std::vector<float> reference = audio.Decode();
    PCMDecoder decoder;
    std::vector<float> stereo;
    for (const Bytes& frame : frames) Append(stereo, decoder.DecodeToFloat(coding.id, frame));
    EXPECT_LE(GetLargestError(stereo, reference, coding.gains), coding.tolerance);

    // For the address sanitizer: each frame lies in a block of exactly its size.
    std::mt19937 random(1);
    for (int round = 0; round < 600; ++round) {
        const Bytes& whole = frames[random() % frames.size()];
        Bytes frame(whole.begin(),
                    round % 2 ? whole.end() : whole.begin() + 1 + long(random() % whole.size()));
        for (int flips = round % 4; flips > 0; --flips)
            frame[random() % (round % 3 ? std::min<size_t>(frame.size(), 12) : frame.size())] ^=
                uint8_t(1 << random() % 8);
        EXPECT_EQ(decoder.DecodeToFloat(coding.id, frame).size() % 2, 0u);
    }
}
INSTANTIATE_TEST_SUITE_P(, AudioDecoding, testing::ValuesIn(kCases));

TEST(PCMDecoder, LowRateAACIsInterpolatedToTwiceItsRate) {
    const CodedAudio audio("-c aac -f adts", "stereo", 2, 22050);
    const std::vector<float> core = audio.Decode();
    PCMDecoder decoder;
    decoder.SetImplicitSBR(true);
    std::vector<float> doubled;
    for (const Bytes& frame : audio.frames) Append(doubled, decoder.DecodeToFloat(kAudioADTS, frame));
    ASSERT_EQ(doubled.size(), 2 * core.size());
    for (size_t i = 2; i < core.size(); ++i) {
        ASSERT_NEAR(doubled[2 * i - i % 2], core[i - 2], kFloat);
        ASSERT_NEAR(doubled[2 * i - i % 2 + 2], (core[i - 2] + core[i]) / 2, kFloat);
    }
    const Bytes cutOff(audio.frames[2].begin(), audio.frames[2].end() - 1);
    const std::span<const float> silence = decoder.DecodeToFloat(kAudioADTS, cutOff);
    EXPECT_THAT(std::vector(silence.begin(), silence.end()), testing::AllOf(testing::SizeIs(4096), Each(0)));
}

TEST(PCMDecoder, TrueHDIsSilentUntilAWholeMajorSync) {
    const CodedAudio audio("-c truehd -f truehd", "stereo", 2);
    const auto findFirstSound = [](PCMDecoder& decoder, std::span<const Bytes> units) {
        return std::ranges::find_if(units,
                                    [&](const Bytes& unit) {
                                        const std::span<const float> pcm =
                                            decoder.DecodeToFloat(kAudioMLP, unit);
                                        EXPECT_EQ(pcm.size(), 80u);
                                        return std::ranges::count(pcm, 0) < 80;
                                    }) -
               units.begin();
    };
    for (const size_t damagedByte : {2, 9}) {  // under the check nibble; under the checksum
        std::vector<Bytes> units = audio.frames;
        units[0][damagedByte] ^= 1;
        PCMDecoder decoder;
        EXPECT_EQ(findFirstSound(decoder, units), 16);
        decoder.Flush();
        EXPECT_EQ(findFirstSound(decoder, std::span(units).subspan(40)), 8);
    }
}

/// In 16 bits.
std::vector<int> DecodeAll(AVAudioIndex id, const std::vector<Bytes>& frames) {
    PCMDecoder decoder;
    std::vector<int> samples;
    for (const Bytes& frame : frames)
        for (const float sample : decoder.DecodeToFloat(id, frame))
            samples.push_back(int(std::lround(sample * 32768)));
    return samples;
}

Bytes MakeAES3Frame(const std::vector<std::pair<uint64_t, uint64_t>>& pairs) {
    Bytes frame = {0, uint8_t(5 * pairs.size()), 0, 0};
    for (const auto& [left, right] : pairs)
        for (int byte = 0; byte < 5; ++byte)
            frame.push_back(ReverseBits(uint8_t((left | right << 20) >> 8 * byte)));
    return frame;
}

TEST(PCMDecoder, FramesThatFFmpegDoesNotWrite) {
    // Six channels that call themselves stereo: L C R Ls Rs LFE.
    Bytes surround = {0x0B, 0x40, 0x31, 0x40};
    for (int frame = 0; frame < 240; ++frame)
        surround.insert(surround.end(), {0x10, 0, 0x20, 0, 0, 0, 0, 0, 0, 0, 0x7F, 0});
    const std::vector<int> mixed = DecodeAll(kAudioBluRayLPCM, {surround});
    ASSERT_EQ(mixed.size(), 480u);
    EXPECT_EQ(std::pair(mixed[478], mixed[479]), std::pair(0x1000, 0x2000));

    EXPECT_THAT(DecodeAll(kAudioS302M, {MakeAES3Frame({{0, 0}, {0xF872, 0x4E1E}, {28, 7}})}),
                ElementsAre(0, 0, int16_t(0xF872), 0x4E1E, 28, 7));
    EXPECT_EQ(DecodeAll(kAudioS302M, {MakeAES3Frame({{0, 0}, {0xF872, 0x4E1F}, {28, 7}})}),
              std::vector<int>(6));
    EXPECT_EQ(DecodeAll(kAudioDRA, {{0x7F, 0xFF, 0x02, 0x1C, 0x10, 0, 0, 0}}), std::vector<int>(2048));
    EXPECT_THAT(DecodeAll(kAudioDRA, {Bytes(8)}), testing::IsEmpty());
}

TEST(PCMDecoder, GroupsOfSamplesMayGoOnInTheNextPacketButARestFromDamageIsDropped) {
    const auto split = [](std::vector<size_t> sizes) {  // 16 bits, stereo: 1, 2, 3, 4 …
        std::vector<Bytes> frames;
        for (int byte = 0; const size_t size : sizes) {
            frames.push_back({0, 0x01, 0x80});
            for (size_t i = 0; i < size; ++i, ++byte)
                frames.back().push_back(byte % 2 ? uint8_t(byte / 2 + 1) : 0);
        }
        return frames;
    };
    EXPECT_THAT(DecodeAll(kAudioDVDLPCM, split({6, 6, 4})), ElementsAre(1, 2, 3, 4, 5, 6, 7, 8));
    std::vector<Bytes> damaged = split({8, 8, 8, 8});
    damaged[1].resize(3 + 6);
    const std::vector<int> samples = DecodeAll(kAudioDVDLPCM, damaged);
    EXPECT_THAT(std::vector(samples.end() - 4, samples.end()), ElementsAre(13, 14, 15, 16));
}

TEST(MPEGAudioComponent, DecodesAStreamWhateverItsPackets) {
    const CodedAudio audio("-c mp2 -f mp2", "stereo", 2);
    ACMP2Decoder codec;
    codec.Initialize(ACFormat{.sampleRate = 48000, .formatID = FourCC(".mp2"), .channels = 2}, {}, {});
    std::vector<float> packet(2 * 1152, 1), decoded;
    const std::span output(reinterpret_cast<uint8_t*>(packet.data()), packet.size() * sizeof(float));
    EXPECT_EQ(codec.ProduceOutputPackets(output).bytes, output.size());
    EXPECT_THAT(packet, Each(0));

    // A client that always fills the input, and takes one packet each time.
    Bytes stream = ReadWholeFile(audio.path);
    stream.insert(stream.begin(), 77, 0);
    for (std::span<const uint8_t> rest = stream; decoded.size() < audio.frames.size() * packet.size();) {
        rest = rest.subspan(codec.AppendInputData(rest, {}).bytes);
        ASSERT_EQ(codec.ProduceOutputPackets(output).bytes, output.size());
        Append(decoded, packet);
    }
    EXPECT_LE(GetLargestError(decoded, audio.Decode(), kStereo), k16Bits);

    const Component component = RegisterMPEGAudioDecoderComponent();
    ASSERT_EQ(FindNextComponent(nullptr, {FourCC("adec"), 0x6D730050}), component);
    const auto decoder = component->openAudioDecoder({});
    decoder->Send(platform::Packet(std::span(stream).subspan(77, 2 * audio.frames[0].size())));
    platform::AudioFrame frame;
    for (int count = 0; count < 2; ++count) ASSERT_EQ(decoder->Receive(frame), platform::DecodeResult::Done);
    EXPECT_EQ(reinterpret_cast<float*>(frame.Plane(1))[100], decoded[2 * (1152 + 100) + 1]);
    EXPECT_EQ(decoder->Receive(frame), platform::DecodeResult::NeedsInput);
}

TEST(MPEGAudioComponent, TakesTheNearestBitRateFromItsCookie) {
    ACMP2Decoder codec;
    Bytes cookie = codec.GetMagicCookie();
    ASSERT_EQ(cookie.size(), 78u);
    for (const auto& [told, taken] :
         {std::pair(100000u, 96000u), {104000, 112000}, {20000, 128000}, {0, 192000}}) {
        const uint32_t bytesPerSecond = 24000;
        std::memcpy(&cookie[28], &bytesPerSecond, 4);
        std::memcpy(&cookie[40], &told, 4);
        codec.SetMagicCookie(cookie);
        EXPECT_EQ(codec.GetProperty(FourCC("brat")), ACProperty(taken)) << told;
    }
    EXPECT_THROW(codec.Initialize(ACFormat{.sampleRate = 22050, .formatID = FourCC(".mp2")}, {}, {}),
                 LException);
    codec.Initialize(ACFormat{.sampleRate = 44100, .formatID = FourCC(".mp3"), .channels = 1}, {}, {});
    EXPECT_EQ(codec.GetMagicCookie().size(), 68u);
    EXPECT_THROW(codec.SetProperty(FourCC("brat"), 128000u), LException);
}

}  // namespace
