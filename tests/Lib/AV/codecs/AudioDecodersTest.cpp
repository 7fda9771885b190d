#include "CodedClip.h"
#include "Lib/AV/codecs/ByteSwap.h"
#include "Lib/AV/codecs/audio/ACA52Decoder.h"
#include "Lib/AV/codecs/audio/DTSDecoderContext.h"
#include "Lib/AV/codecs/audio/MPEGAudioDecoders.h"
#include "core/Errors.h"

#include <complex>
#include <cstring>
#include <numbers>
#include <random>

namespace av {
namespace {

using Samples = std::vector<float>;
using Gains = std::vector<std::vector<double>>;  // for each output channel, of each tone

// One tone for each channel, in ffmpeg's order of 5.1: L, R, C, LFE, Ls, Rs.
constexpr double kTones[] = {400, 700, 1000, 50, 1300, 1600}, kLevel = 0.2;

std::vector<Bytes> EncodeTones(const std::string& path, const std::string& layout, int channels,
                               const std::string& coding, int rate = 48000, double seconds = 0.5) {
    std::string tones;
    for (int i = 0; i < channels; ++i)
        tones += (i ? "|" : "") + std::to_string(kLevel) + "*sin(2*PI*" + std::to_string(kTones[i]) + "*t)";
    RunFFmpeg("-f lavfi -i " +
              Quoted("aevalsrc=" + tones + ":c=" + layout + ":s=" + std::to_string(rate) +
                     ":d=" + std::to_string(seconds)) +
              " -strict -2 " + coding + " " + Quoted(path));
    return ReadPackets(path);
}

Samples ToFloats(const Bytes& bytes, bool isFloat = true) {
    Samples samples(bytes.size() / (isFloat ? 4 : 2));
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = isFloat ? reinterpret_cast<const float*>(bytes.data())[i]
                             : reinterpret_cast<const int16_t*>(bytes.data())[i] / 32768.f;
    return samples;
}

template <class Decoder>
Samples DecodeAll(Decoder& decoder, std::span<const Bytes> frames, bool isFloat = true) {
    Bytes all, buffer(1 << 16, 0x55);
    for (const Bytes& frame : frames)
        all.insert(all.end(), buffer.begin(),
                   buffer.begin() + decoder.DecodeFrame(frame, isFloat, buffer.data()));
    return ToFloats(all, isFloat);
}

Samples DecodeAll(DTSDecoderContext& decoder, std::span<const Bytes> frames) {
    Samples all;
    StereoMixer mixer;
    for (const Bytes& frame : frames) {
        const std::span<const float> samples = mixer.Mix(decoder.DecodeFrame(frame));
        all.insert(all.end(), samples.begin(), samples.end());
    }
    return all;
}

/// Over a fifth of a second that begins a fifth in.
double MeasureGain(const Samples& samples, size_t channels, size_t channel, size_t tone, int rate) {
    const size_t length = size_t(rate) / 5;
    std::complex<double> sum;
    for (size_t i = length; i < 2 * length; ++i)
        sum += std::polar(1.0, 2 * std::numbers::pi * kTones[tone] * double(i) / rate) *
               double(samples.at(i * channels + channel));
    return 2 * std::abs(sum) / double(length) / kLevel;
}

void ExpectGains(const Samples& samples, const Gains& gains, int rate = 48000) {
    for (size_t channel = 0; channel < gains.size(); ++channel) {
        for (size_t tone = 0; tone < gains[channel].size(); ++tone) {
            EXPECT_NEAR(MeasureGain(samples, gains.size(), channel, tone, rate), gains[channel][tone], 0.025)
                << "tone " << tone << " in channel " << channel;
        }
    }
}

void ExpectSilence(const Samples& samples, size_t count) {
    EXPECT_EQ(samples, Samples(count));
}

void ExpectNear(const Samples& ours, const Samples& theirs, double tolerance) {
    ASSERT_EQ(ours.size(), theirs.size());
    for (size_t i = 0; i < ours.size(); ++i) ASSERT_NEAR(ours[i], theirs[i], tolerance) << i;
}

template <class Action>
OSStatus StatusOf(Action action) {
    return CatchStatus("test", action);
}

class AudioDecoders : public testing::Test {
protected:
    const ScratchFolder folder;
    const std::string path = folder / "clip";
    const Gains kFiveOne = {{1, 0, 0, 0, 0, 0}, {0, 0, 1, 0, 0, 0}, {0, 1, 0, 0, 0, 0},
                            {0, 0, 0, 0, 1, 0}, {0, 0, 0, 0, 0, 1}, {0, 0, 0, 1, 0, 0}};
};

TEST_F(AudioDecoders, AC3PutsEachToneWhereItBelongs) {
    // ffmpeg's mix levels are -4.5 dB for the center and -6 dB for the surrounds; no sum may exceed 1.
    const std::pair<AC3Output, Gains> kCases[] = {
        {{.mode = 7, .hasLFE = true}, kFiveOne},
        {{}, {{0.477, 0, 0.284, 0, 0.239, 0}, {0, 0.477, 0.284, 0, 0, 0.239}}},
        {{.mode = 9, .surroundScale = 0, .scale = 0.5},
         {{0.314, 0, 0.186, 0, 0, 0}, {0, 0.314, 0.186, 0, 0, 0}}},
        {{.mode = 1}, {{0.239, 0.239, 0.284, 0, 0.119, 0.119}}},
        {{.mode = 4}, {{0.627, 0, 0.373, 0, 0, 0}, {0, 0.627, 0.373, 0, 0, 0}, {0, 0, 0, 0, 0.443, 0.443}}},
    };
    for (const std::string codec : {"ac3", "eac3"}) {
        const std::vector<Bytes> frames = EncodeTones(path, "5.1(side)", 6, "-f " + codec);
        for (const auto& [output, gains] : kCases) {
            SCOPED_TRACE(codec + " into mode " + std::to_string(output.mode));
            AC3DecoderContext context;
            context.SetOutput(output);
            ExpectGains(DecodeAll(context, frames, codec == "ac3"), gains);
        }
    }
    AC3DecoderContext context;
    ExpectGains(DecodeAll(context, EncodeTones(path, "mono", 1, "-f ac3")), {{0.707}, {0.707}});
    ExpectGains(
        DecodeAll(context, EncodeTones(path, "5.1(side)", 6, "-center_mixlev 0.5 -surround_mixlev 0 -f ac3")),
        {{0.667, 0, 0.333, 0, 0, 0}, {0, 0.667, 0.333, 0, 0, 0}});
}

TEST_F(AudioDecoders, AC3HeadersAgreeWithFFprobe) {
    const std::tuple<const char*, int, const char*, int, uint32_t> kCases[] = {
        {"stereo", 2, "-b:a 192k -f ac3", 44100, 0x2000000},
        {"5.1(side)", 6, "-b:a 448k -f ac3", 48000, 0x3020100},
        {"mono", 1, "-b:a 32k -f ac3", 32000, 0x1000000},
        {"4.1", 5, "-b:a 640k -f ac3", 44100, 0x3010100},
        {"2.1", 3, "-b:a 96k -f eac3", 32000, 0x2000100},
        {"quad(side)", 4, "-b:a 3072k -f eac3", 48000, 0x2020000}};
    for (const auto& [layout, channels, coding, rate, layoutWord] : kCases) {
        SCOPED_TRACE(coding);
        const std::vector<Bytes> frames = EncodeTones(path, layout, channels, coding, rate);
        const ProbeRow first = Probe(path, "-show_frames -show_streams")[0];
        for (const Bytes& frame : frames) {
            AC3FrameInfo info;
            ASSERT_EQ(ParseAC3SyncFrame(frame, info), noErr);
            EXPECT_EQ(info.frameSize, std::ssize(frame));
            EXPECT_EQ(info.samplesPerFrame, std::stoi(first.at("nb_samples")));
            EXPECT_EQ(info.bitRate, std::stoi(coding + 5) * 1000);
            EXPECT_EQ(std::tuple(info.channels, info.sampleRate, info.layout),
                      std::tuple(channels, rate, layoutWord));
        }
    }
    AC3FrameInfo info;
    EXPECT_EQ(ParseAC3SyncFrame(Bytes{0x0B, 0x77, 0, 0, 30, 9 << 3, 0x40, 0}, info), noErr);
    EXPECT_EQ(std::tuple(info.sampleRate, info.bitRate, info.frameSize), std::tuple(24000, 224000, 1792));
    EXPECT_EQ(ParseAC3SyncFrame(Bytes{0x0B, 0x77, 1, 0, 0xD4, 0x80, 0, 0}, info), noErr);
    EXPECT_EQ(std::tuple(info.sampleRate, info.samplesPerFrame), std::tuple(22050, 1536));
    EXPECT_EQ(ParseAC3SyncFrame(Bytes{0x0B, 0x77, 0, 9, 0x34, 0x80, 0, 0}, info),
              kErrNoUsableStream);  // too short for six blocks
    EXPECT_EQ(ParseAC3SyncFrame(Bytes{0x0B, 0x77}, info), kErrBadParameter);
}

TEST_F(AudioDecoders, DamagedFramesAreSilenceOfTheirLength) {
    const auto cut = [](Bytes frame) { return std::vector<Bytes>{{frame.begin(), frame.end() - 1}}; };
    const auto spoil = [](Bytes frame, size_t first) {
        std::fill(frame.begin() + ptrdiff_t(first), frame.end(), 0xFF);
        return std::vector<Bytes>{frame};
    };
    const std::vector<Bytes> noHeader = {Bytes(2000, 1)};

    AC3DecoderContext ac3;
    Bytes frame = EncodeTones(path, "5.1(side)", 6, "-f eac3")[3];
    ExpectSilence(DecodeAll(ac3, cut(frame)), 2 * 1536);
    ExpectSilence(DecodeAll(ac3, spoil(frame, frame.size() - 20), false), 2 * 1536);
    ExpectSilence(DecodeAll(ac3, noHeader), 0);
    frame[2] |= 0x40;  // a dependent substream
    ExpectSilence(DecodeAll(ac3, {&frame, 1}), 0);

    DTSDecoderContext dts;
    frame = EncodeTones(path, "stereo", 2, "-f dts", 24000)[3];
    ExpectSilence(DecodeAll(dts, cut(frame)), 2 * 1024);
    ExpectSilence(DecodeAll(dts, spoil(frame, 16)), 2 * 1024);
    ExpectSilence(DecodeAll(dts, noHeader), 2 * 512);

    frame = EncodeTones(path, "stereo", 2, "-c:a libtwolame -error_protection 1 -f mp2")[3];
    MPEGAudioLibraryDecoder library;
    MPEGAudioVectorDecoder vector;
    MPEGAudioQTDecoder component;
    for (MPEGAudioDecoder* decoder :
         std::initializer_list<MPEGAudioDecoder*>{&library, &vector, &component}) {
        ExpectSilence(DecodeAll(*decoder, cut(frame)), 2 * 1152);
        ExpectSilence(DecodeAll(*decoder, noHeader, false), 2 * 1152);
    }
    frame[8] ^= 0x10;  // under the CRC
    ExpectSilence(DecodeAll(library, {&frame, 1}), 2 * 1152);
}

TEST_F(AudioDecoders, StayInsideTheirBuffersWhateverComes) {
    std::mt19937 random(3);
    AC3DecoderContext ac3;
    DTSDecoderContext dts;
    MPEGAudioLibraryDecoder library;
    MPEGAudioVectorDecoder vector;
    MPEGAudioQTDecoder component;
    for (const char* coding : {"-f eac3", "-f dts", "-f mp2"}) {
        const std::vector<Bytes> frames = EncodeTones(path, "stereo", 2, coding);
        for (int round = 0; round < 1500; ++round) {
            Bytes frame = frames[random() % frames.size()];
            for (int hits = 0; hits < 2; ++hits) frame[1 + random() % 15] ^= uint8_t(1 << random() % 8);
            frame.resize(random() % (3 * frame.size()), 0x5A);
            const auto check = [&](auto& decoder, int32_t maxSamples) {
                Samples output(size_t(maxSamples) * 2);
                EXPECT_LE(decoder.DecodeFrame(frame, true, output.data()), maxSamples * 8);
            };
            check(ac3, kAC3FrameSamples);
            DecodeAll(dts, {&frame, 1});
            check(library, kMaxMPEGAudioFrameSamples), check(vector, kMaxMPEGAudioFrameSamples),
                check(component, kMaxMPEGAudioFrameSamples);
            EXPECT_LE(ConvertEAC3ToAC3(ac3, frame, Bytes(kMaxAC3FrameSize).data()), kMaxAC3FrameSize);
        }
    }
}

TEST_F(AudioDecoders, EAC3BecomesAC3OfTheSameLength) {
    // So high a bit rate makes frames of two blocks.
    const std::vector<Bytes> frames = EncodeTones(path, "5.1(side)", 6, "-b:a 3072k -f eac3", 48000, 4.8);
    AC3DecoderContext context;
    const auto convert = [&](std::span<const Bytes> input) {
        Bytes all, buffer(kMaxAC3FrameSize);
        for (const Bytes& frame : input)
            all.insert(all.end(), buffer.begin(),
                       buffer.begin() + ConvertEAC3ToAC3(context, frame, buffer.data()));
        return all;
    };
    WriteWholeFile(folder / "converted.ac3", convert(frames));
    const Samples decoded = ToFloats(FFmpegBytes("-xerror -err_detect crccheck+explode -i " +
                                                 Quoted(folder / "converted.ac3") + " -f f32le"));
    EXPECT_EQ(decoded.size(), 6u * 1536 * 150);
    ExpectGains(decoded, {kFiveOne[0], kFiveOne[2], kFiveOne[1], kFiveOne[5], kFiveOne[3], kFiveOne[4]});

    const Bytes null = convert(std::vector<Bytes>(3, Bytes(frames[0].begin(), frames[0].end() - 1)));
    AC3FrameInfo info;
    ASSERT_EQ(ParseAC3SyncFrame(null, info), noErr);
    EXPECT_EQ(std::tuple(info.codec, info.frameSize, info.channels, info.bitRate),
              std::tuple(FourCC("ac-3"), 2560, 6, 640000));
    EXPECT_EQ(null.size(), 2560u);
    const Bytes plain = EncodeTones(path, "stereo", 2, "-f ac3")[0];
    EXPECT_EQ(convert({&plain, 1}), plain);
}

TEST_F(AudioDecoders, DTSPutsEachToneWhereItBelongs) {
    DTSDecoderContext context;
    std::vector<Bytes> frames = EncodeTones(path, "5.1(side)", 6, "-f dts");
    const Gains kSurround = {{1, 0, 0.707, 0, 0.707, 0}, {0, 1, 0.707, 0, 0, 0.707}};
    ExpectGains(DecodeAll(context, frames), kSurround);
    for (Bytes& frame : frames) frame[10] |= 0x50;  // announces an extension to 96 kHz
    ExpectGains(DecodeAll(context, frames), kSurround);
    ExpectGains(DecodeAll(context, EncodeTones(path, "mono", 1, "-b:a 600k -f dts", 44100)), {{1}, {1}},
                44100);
    ExpectGains(DecodeAll(context, EncodeTones(path, "stereo", 2, "-b:a 600k -f dts", 16000)),
                {{1, 0}, {0, 1}}, 32000);
}

TEST_F(AudioDecoders, DTSHeadersLoseTheirExtensionsAndKeepTheirCRC) {
    Bytes frame = {0x7F, 0xFE, 0x80, 0x01, 0xFE, 0x3C, 0x7D, 0xB2, 0x77, 0x00, 0x1D, 0, 0, 0x3B, 0x40, 0};
    StripDTSCoreExtensions(frame);
    const int crc = std::stoi(RunCommand(
        kPython +
        " -c \"import binascii; print(binascii.crc_hqx(bytes.fromhex('7ffe8001fe3c7db277000d'), 0xffff))\""));
    EXPECT_EQ(Bytes(frame.begin() + 10, frame.end()),
              (Bytes{0x0D, uint8_t(crc >> 8), uint8_t(crc), 0x3B, 0x80, 0}));
}

TEST_F(AudioDecoders, AllThreeMPEGBackEndsAgreeWithFFmpeg) {
    const auto check = [&](const std::vector<Bytes>& frames, int layer, const std::string& pan) {
        const Samples theirs =
            ToFloats(FFmpegBytes("-c:a mp" + std::to_string(layer) + "float -f mp3 -i " + Quoted(path) +
                                 " -af 'pan=stereo|c0=c0|c1=" + pan + "' -f f32le"));
        EXPECT_GT(std::ranges::max(theirs), 0.1);
        for (const bool isFloat : {true, false}) {
            MPEGAudioLibraryDecoder library;
            MPEGAudioVectorDecoder vector;
            MPEGAudioQTDecoder component;
            ExpectNear(DecodeAll(library, frames, isFloat), theirs, 1e-4);
            ExpectNear(DecodeAll(component, frames, isFloat), theirs, 1e-4);
            ExpectNear(DecodeAll(vector, frames, isFloat), layer < 3 ? theirs : Samples(theirs.size()), 1e-4);
        }
    };
    check(EncodeTones(path, "stereo", 2, "-c:a libtwolame -error_protection 1 -f mp2", 44100), 2, "c1");
    check(EncodeTones(path, "mono", 1, "-b:a 64k -f mp2", 24000), 2, "c0");
    check(EncodeTones(path, "stereo", 2, "-write_xing 0 -id3v2_version 0 -f mp3", 22050), 3, "c1");
    EncodeTones(folder / "tones.mp2", "stereo", 2, "-f mp2");
    RunCommand("ffmpeg -v error -i " + Quoted(folder / "tones.mp2") + " -bitexact " +
               Quoted(folder / "tones.wav") + " && mp2enc -v 0 -l 1 -b 384 -r 48000 -o " + Quoted(path) +
               " < " + Quoted(folder / "tones.wav"));
    check(ReadPackets(path), 1, "c1");
}

TEST_F(AudioDecoders, AC3ComponentFindsItsFramesInAnyPackets) {
    const std::vector<Bytes> frames = EncodeTones(path, "5.1(side)", 6, "-f ac3");
    ACA52Decoder codec;
    Bytes output(6 * 1536 * 4);
    EXPECT_EQ(StatusOf([&] { codec.ProduceOutputPackets(output); }), kErrCodecState);
    const ACFormat input = {.sampleRate = 48000, .formatID = FourCC("ac-3"), .channels = 6};
    for (const ACFormat& refused : {ACFormat::PCM(true, 44100, 6), ACFormat::PCM(true, 48000, 8), input})
        EXPECT_EQ(StatusOf([&] { codec.Initialize(input, refused, {}); }), kErrCodecFormat);
    codec.Initialize(input, {}, {});
    EXPECT_EQ(StatusOf([&] { codec.ProduceOutputPackets(std::span(output).subspan(1)); }),
              kErrCodecBufferSize);

    Bytes all;
    for (size_t i = 0; i < frames.size(); ++i) {
        const std::span<const uint8_t> frame = frames[i];
        if (i % 2) {
            const ACPacketDescription kWithoutSyncWord[] = {{2, frame.size() - 2}, {frame.size(), 1}};
            EXPECT_EQ(codec.AppendInputData(frame, kWithoutSyncWord).packets, 1u);
        } else {
            codec.AppendInputData(Bytes(33, 0x0B), {});
            codec.AppendInputData(frame.first(100), {});
            EXPECT_EQ(codec.ProduceOutputPackets(output).status, ACProduced::kNeedsMoreInput);
            EXPECT_EQ(codec.GetUsedInputBufferSize(), 100u);
            codec.ReallocateInputBuffer(4 * codec.GetInputBufferSize());
            codec.AppendInputData(frame.subspan(100), {});
            continue;
        }
        for (const auto status : {ACProduced::kSuccessHasMore, ACProduced::kSuccess}) {
            ASSERT_EQ(codec.ProduceOutputPackets(output).status, status);
            all.insert(all.end(), output.begin(), output.end());
        }
    }
    ExpectGains(ToFloats(all), kFiveOne);
}

TEST_F(AudioDecoders, AC3ComponentKeepsItsBitRateInTheCookie) {
    ACA52Decoder codec;
    EXPECT_EQ(StatusOf([&] { codec.SetProperty(FourCC("brat"), 200000u); }), kErrCodecFormat);
    EXPECT_EQ(StatusOf([&] { codec.SetProperty(FourCC("pakf"), 1u); }), kErrCodecReadOnly);
    codec.SetProperty(FourCC("brat"), 448000u);
    Bytes cookie = codec.GetMagicCookie();
    EXPECT_EQ(codec.GetMagicCookieSize(), 69u);
    for (const auto& [bytesPerSecond, bitRate] :
         {std::pair(0u, 448000u), {23000, 192000}, {100000, 128000}}) {
        if (bytesPerSecond) std::memcpy(&cookie[28], &bytesPerSecond, 4);
        ACA52Decoder other;
        other.SetMagicCookie(cookie);
        EXPECT_EQ(other.GetProperty(FourCC("brat")), ACProperty(bitRate));
    }
}

// As a broadcast does, the stream changes its channels; some of its layouts aren't the component's.
TEST_F(AudioDecoders, RegisteredAC3ComponentLosesNothingAgainstThePlatform) {
    const Component own = RegisterAC3DecoderComponent();
    EXPECT_EQ(FindNextComponent(nullptr, {FourCC("adec"), FourCC("ac-3")}), own);
    const auto decoder =
        FindNextComponent(nullptr, {FourCC("adec"), FourCC("ec-3"), FourCC("OsVt")})->openAudioDecoder({});
    for (const auto& [layout, channels] :
         {std::pair("stereo", 2), {"5.1(side)", 6}, {"3.0", 3}, {"mono", 1}, {"quad(side)", 4}}) {
        SCOPED_TRACE(layout);
        Bytes ours;
        for (int64_t timestamp = 0; const Bytes& bytes : EncodeTones(path, layout, channels, "-f ac3")) {
            platform::Packet packet(bytes);
            packet.pts = timestamp += 1536;
            EXPECT_EQ(decoder->Send(packet), platform::DecodeResult::Done);
            platform::AudioFrame frame;
            ASSERT_EQ(decoder->Receive(frame), platform::DecodeResult::Done);
            EXPECT_EQ(frame.pts, timestamp);
            AppendAudio(ours, frame);
        }
        ExpectNear(ToFloats(ours), ToFloats(FFmpegBytes("-i " + Quoted(path) + " -f f32le")), 1e-6);
    }
    EXPECT_EQ(decoder->Send(platform::Packet(Bytes())), platform::DecodeResult::Done);

    // A conversion must learn of what is lost.
    Bytes damaged = ReadPackets(path)[3];
    damaged[50] ^= 1;
    EXPECT_EQ(decoder->Send(platform::Packet(damaged)), platform::DecodeResult::Damaged);
    platform::AudioFrame frame;
    EXPECT_EQ(decoder->Receive(frame), platform::DecodeResult::NeedsInput);
}

TEST(ByteSwap, LeavesWhatIsNoWholeSample) {
    Bytes bytes(19);
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = uint8_t(i);
    SwapInt16SamplesInPlace(bytes);
    EXPECT_EQ(Bytes(bytes.begin() + 12, bytes.end()), (Bytes{13, 12, 15, 14, 17, 16, 18}));
    SwapInt32WordsInPlace(bytes);
    EXPECT_EQ(Bytes(bytes.begin() + 12, bytes.end()), (Bytes{14, 15, 12, 13, 17, 16, 18}));
}

}  // namespace
}  // namespace av
