#include "import/AudioConversion.h"
#include "support/Tools.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

using testing::ElementsAre;

namespace {

/// One frame through each of the four members, the same audio in both sample types.
struct Mixed {
    std::array<int16_t, 2> floatToInt{}, intToInt{};
    std::array<float, 2> intToFloat{}, floatToFloat{};
};
Mixed Mix(const std::vector<int16_t>& frame, const StereoDownmixMatrix* matrix) {
    std::vector<float> floats(frame.size());
    ConvertInt16ToFloat(frame.data(), floats.data(), frame.size());
    Mixed mixed;
    const int channels = int(frame.size());
    DownmixFloatToInt16Stereo(floats.data(), mixed.floatToInt.data(), 1, channels, matrix);
    DownmixInt16ToInt16Stereo(frame.data(), mixed.intToInt.data(), 1, channels, matrix);
    DownmixInt16ToFloatStereo(frame.data(), mixed.intToFloat.data(), 1, channels, matrix);
    DownmixFloatToFloatStereo(floats.data(), mixed.floatToFloat.data(), 1, channels, matrix);
    return mixed;
}

void ExpectMix(const std::vector<int16_t>& frame, const StereoDownmixMatrix* matrix, int left, int right) {
    SCOPED_TRACE(frame.size());
    const Mixed mixed = Mix(frame, matrix);
    const int limitedLeft = std::clamp(left, -32768, 32767), limitedRight = std::clamp(right, -32768, 32767);
    EXPECT_THAT(mixed.floatToInt, ElementsAre(limitedLeft, limitedRight));
    EXPECT_THAT(mixed.intToInt, ElementsAre(limitedLeft, limitedRight));
    const auto near = [](int value, float limit) {
        return testing::FloatNear(std::clamp(float(value) / 32768, -limit, limit), 1.01F / 32768);
    };
    EXPECT_THAT(mixed.intToFloat, ElementsAre(near(left, 1), near(right, 1)));
    EXPECT_THAT(mixed.floatToFloat, ElementsAre(near(left, 9), near(right, 9)));
}

}  // namespace

TEST(AudioConversion, AnyChannelsBecomeStereo) {
    const StereoDownmixMatrix swapped = {0, 256, 256, 0};
    const StereoDownmixMatrix surround = {256, 0, 0, 256, 128, 128, 64, 64, 256, 0, 0, 256};
    StereoDownmixMatrix nine{};
    nine.fill(256);
    ExpectMix({1000}, nullptr, 1000, 1000);
    ExpectMix({1000, -2000}, nullptr, 1000, -2000);
    ExpectMix({1000, -2000}, &swapped, -2000, 1000);
    ExpectMix({100, 200, 400, 800, 1600, 3200}, &surround, 100 + 200 + 200 + 1600, 200 + 200 + 200 + 3200);
    ExpectMix({30000, -30000, 0, 0, 30000, -30000}, &surround, 60000, -60000);
    ExpectMix({1, 2, 4, 8, 16, 32, 64, 128, 256, 512}, &nine, 511, 511);  // the tenth is left out
    ExpectMix({1, 2, 3}, nullptr, 0, 0);                                  // nobody says how
}

TEST(AudioConversion, HostileFloatsSaturate) {
    const float in[] = {1, -1, 1e30F, -std::numeric_limits<float>::infinity(), std::nanf("")};
    int16_t out[10];
    DownmixFloatToInt16Stereo(in, out, 5, 1, nullptr);
    EXPECT_THAT(out, ElementsAre(32767, 32767, -32768, -32768, 32767, 32767, -32768, -32768, 0, 0));
}

TEST(AudioConversion, ConvertsInPlace) {
    float samples[3];
    const int16_t in[] = {-32768, 0, 16384};
    std::copy(std::begin(in), std::end(in), reinterpret_cast<int16_t*>(samples));
    ConvertInt16ToFloat(reinterpret_cast<int16_t*>(samples), samples, 3);
    EXPECT_THAT(samples, ElementsAre(-1, 0, 0.5));
}

TEST(AudioConversion, NamesRatesAndLayouts) {
    for (const auto& [rate, nearest, exact] :
         {std::tuple(44100, 4, 4), {44000, 4, 15}, {100000, 0, 15}, {8500, 11, 15}, {7350, 12, 12}}) {
        EXPECT_EQ(AudioSampleRateIndex(rate, false), nearest) << rate;
        EXPECT_EQ(AudioSampleRateIndex(rate, true), exact) << rate;
    }
    EXPECT_EQ(ChannelConfigForLayoutTag(kQuadraphonic, true), 0);
    EXPECT_EQ(ChannelConfigForLayoutTag(kQuadraphonic, false), 4);
    EXPECT_EQ(ChannelConfigForLayoutTag(AudioChannelLayoutForCount(8), true), 7);
    EXPECT_EQ(ChannelConfigForLayoutTag(AudioChannelLayoutForCount(12), false), 7);
}

/// The headers turn the frames of a movie into a stream that a foreign player takes, unchanged.
TEST(AudioConversion, FramesBehindTheirHeadersPlay) {
    ScratchFolder folder;
    for (const int channels : {1, 2, 6}) {
        const std::string film = folder / "film.mp4", stream = folder / "stream.aac";
        // The last frame is a whole one: raw streams can't tell that a part of it counts.
        RunFFmpeg("-f lavfi -i sine=sample_rate=44100 -frames:a 40 -use_editlist 0 -c:a aac -ac " +
                  std::to_string(channels) + " " + film);
        const std::vector<uint8_t> bytes = ReadWholeFile(film);
        std::vector<uint8_t> framed;
        for (const ProbeRow& packet : Probe(film, "-show_packets")) {
            const size_t size = std::stoul(packet.at("size")), place = std::stoul(packet.at("pos"));
            const auto header = WriteADTSHeader(44100, channels, size, false);
            framed.insert(framed.end(), header.begin(), header.end());
            framed.insert(framed.end(), bytes.begin() + ptrdiff_t(place),
                          bytes.begin() + ptrdiff_t(place + size));
        }
        WriteWholeFile(stream, framed);
        EXPECT_EQ(FrameHashes(stream, ""), FrameHashes(film, "")) << channels;
    }
}
