// The price of decoding in a helper process, of our own audio components, and of the weave.
#include "Bench.h"
#include "Lib/AV/audio/decode/ACMP2Decoder.h"
#include "Lib/AV/codecs/CodedClip.h"
#include "Lib/AV/codecs/audio/ACA52Decoder.h"
#include "Lib/AV/codecs/audio/FrameDecoding.h"
#include "Lib/AV/codecs/helper/HelperService.h"
#include "Lib/AV/codecs/helper/LXWaitingCenter.h"
#include "Lib/AV/core/picture/AVWeaveBase.h"

namespace av {
namespace {

/// Of this process and its helper together.
double GetBothProcessorSeconds() {
    static const int32_t helper = HelperService::GetMPEG2().Connect().value().helper->processID;
    clockid_t clock;
    timespec time = {};
    if (clock_getcpuclockid(helper, &clock) == 0) clock_gettime(clock, &time);
    return GetProcessorSeconds() + double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}

double CompareHelper(const std::string& size, const std::string& bitRate, double (*clock)(),
                     int32_t pause = 0) {
    const ScratchFolder folder;
    RunFFmpeg("-f lavfi -i testsrc2=size=" + size +
              ",noise=alls=12:allf=t -frames:v 48 -flags +ildct+ilme -bf 2 -b:v " + bitRate +
              " -f mpeg2video " + Quoted(folder / "clip"));
    const std::vector<Bytes> units = ReadPackets(folder / "clip");
    const auto open = [](bool usesHelper) {
        ChooseBackEnd(FourCC("M2DX"), usesHelper);
        return TestDecoder(kCodecMPEG2Video);
    };
    TestDecoder inHelper = open(true), inProcess = open(false);
    Bytes packed(1920 * 1088 * 2);
    const auto play = [&](CodecInstance& codec) {  // each picture is read once, as playback does
        for (const Bytes& unit : units) {
            CodecPicturePlanes planes;
            usleep(uint32_t(pause));
            if (CodecInstanceProcessFrame(codec, unit, &planes) == 0) continue;
            const CodecDescription& context = *CodecInstanceGetContext(codec);
            ConvertPlanar420To2vuy(planes, packed.data(), context.width, context.height, context.width * 2);
        }
    };
    return CompareSpeed([&] { play(inHelper.codec); }, [&] { play(inProcess.codec); }, clock, 21);
}

// Against decoding in the process, in steps as a film plays; 0.91 or more is wanted.
constexpr int32_t kPlayingPause = 8000;  // µs
BENCHMARK_RATIO("codec-helper-1080i") {
    return CompareHelper("1920x1080", "20M", GetBothProcessorSeconds, kPlayingPause);
}
BENCHMARK_RATIO("codec-helper-576i") {
    return CompareHelper("720x576", "6M", GetBothProcessorSeconds, kPlayingPause);
}
// As a seek does it.
BENCHMARK_RATIO("codec-helper-1080i-waiting") {
    return CompareHelper("1920x1080", "20M", GetWallSeconds);
}

/// A minute of sound, against the platform's decoder, which conversions would take without the component.
double CompareComponent(Component component, const std::string& codec, int32_t channels) {
    const ScratchFolder folder;
    RunFFmpeg("-f lavfi -i anoisesrc=duration=60:color=pink -b:a 384k -ac " + std::to_string(channels) +
              " -f " + codec + " " + Quoted(folder / "clip"));
    const std::vector<Bytes> packets = ReadPackets(folder / "clip");
    platform::CodecParameters parameters;
    parameters.kind = platform::StreamKind::Audio;
    parameters.codec = codec;
    parameters.sampleRate = 48000;
    parameters.channels = channels;
    const auto decode = [&](std::unique_ptr<platform::AudioDecoder> decoder) {
        for (const Bytes& packet : packets)
            if (!DecodePacket(*decoder, platform::Packet(packet))) throw std::runtime_error("no sound");
    };
    return CompareSpeed([&] { decode(component->openAudioDecoder(parameters)); },
                        [&] { decode(platform::OpenAudioDecoder(parameters)); }, GetProcessorSeconds);
}

BENCHMARK_RATIO("codec-component-ac3") {
    return CompareComponent(RegisterAC3DecoderComponent(), "ac3", 6);
}
BENCHMARK_RATIO("codec-component-mp2") {
    return CompareComponent(RegisterMPEGAudioDecoderComponent(), "mp2", 2);
}

// Against the quarter of a core that 30 frames a second may take.
BENCHMARK_RATIO("weave-1080i") {
    constexpr int kWidth = 1920, kHeight = 1080, kFrames = 30;
    constexpr size_t kSize = kWidth * kHeight * 2;
    Bytes frames = FFmpegBytes(
        "-f lavfi -i testsrc2=size=1920x1080:rate=60,interlace -frames:v 31 -pix_fmt uyvy422 -f rawvideo");
    Bytes fields(2 * kSize);
    const auto at = [](Bytes& bytes, size_t index) {
        return AVWeavePlane{.base = &bytes.at(index * kSize), .rowBytes = kWidth * 2};
    };
    AVWeaveBase weave;
    double best = 1e9;
    for (int round = 0; round < 9; ++round) {
        const double start = GetProcessorSeconds();
        for (size_t i = 0; i < kFrames; ++i)
            weave.Weave(at(fields, 0), at(fields, 1), at(frames, i + 1), at(frames, i), kWidth, kHeight);
        best = std::min(best, GetProcessorSeconds() - start);
    }
    std::printf("# %.1f %% of a core\n", best * 100);
    return 0.25 / best;
}

}  // namespace
}  // namespace av
