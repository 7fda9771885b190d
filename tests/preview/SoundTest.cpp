// What the preview plays is recorded, and compared with the converted film as ffmpeg decodes it.
#include "conversion/ConvertProgram.h"
#include "import/SourceOpening.h"
#include "movies/player/MoviePlayer.h"
#include "support/PlayerRig.h"
#include "support/SoundServer.h"

#include <complex>
#include <numbers>

namespace {

constexpr double kTones[] = {400, 700, 1000, 50, 1300, 1600};  // one for each channel
constexpr double kLoudFrom = 1.2, kEnd = 2.4;                  // seconds

struct Case {
    const char* name;
    const char* file;
    const char* coding;
    bool hasSurround = true;
};
void PrintTo(const Case& test, std::ostream* out) {
    *out << test.coding;
}

/// Nothing writes HD DVDs. Their packets of 16-bit PCM have two bytes more before the samples than a DVD's;
/// here one sample of all channels makes room for them.
void TurnDVDIntoHDDVD(const std::string& path, size_t channels) {
    std::vector<uint8_t> bytes = ReadWholeFile(path);
    for (size_t at = 0; at + 14 < bytes.size();) {
        constexpr uint8_t kPack = 0xBA, kPrivateStream1 = 0xBD;
        const size_t end = bytes[at + 3] == kPack ? at + 14 + (bytes[at + 13] & 7)
                                                  : at + 6 + size_t(bytes[at + 4] << 8 | bytes[at + 5]);
        uint8_t& headerSize = bytes[at + 8];
        if (bytes[at + 3] == kPrivateStream1 && bytes[at + 9 + headerSize] == 0xA0) {
            const auto payload = bytes.begin() + ptrdiff_t(at) + 9 + headerSize;
            const size_t stuffing = 2 * channels - 2;
            std::vector<uint8_t> packet(stuffing, 0xFF);
            packet.insert(packet.end(), payload, payload + 7);
            packet.insert(packet.end(), 2, 0);
            packet.insert(packet.end(), payload + 7, bytes.begin() + ptrdiff_t(end - 2 * channels));
            std::ranges::copy(packet, payload);
            headerSize = uint8_t(headerSize + stuffing);
        }
        at = end;
    }
    WriteWholeFile(path, bytes);
}

/// Each channel has a tone of its own, first soft, then as loud as it can be.
std::string MakeTones(const ScratchFolder& folder, const Case& test, bool isSurround) {
    const std::string path = folder / test.file;
    std::string tones;
    for (const double tone : std::span(kTones).first(isSurround ? 6 : 2))
        tones += (tones.empty() ? "" : "|") + ("if(lt(t," + std::to_string(kLoudFrom) +
                                               "),0.03,0.95)*sin(2*PI*t*" + std::to_string(tone) + ")");
    const std::string video = path.ends_with(".mp4") ? "libx264" : "mpeg2video";
    RunFFmpeg("-f lavfi -i testsrc2=s=176x144:r=25:d=" + std::to_string(kEnd) + " -f lavfi -i " +
              Quoted("aevalsrc='" + tones + "':s=48000:d=" + std::to_string(kEnd) +
                     ":c=" + (isSurround ? "5.1(side)" : "stereo")) +
              " -c:v " + video + " -strict -2 " + test.coding + " " + Quoted(path));
    if (std::string(test.name) == "HDDVD") TurnDVDIntoHDDVD(path, isSurround ? 6 : 2);
    return path;
}

std::vector<float> DecodeStereo(const std::string& path) {
    const std::string bytes =
        RunCommand("ffmpeg -v error -i " + Quoted(path) + " -map 0:a:0 -ar 48000 -f f32le -");
    std::vector<float> samples(bytes.size() / sizeof(float));
    std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(float));
    return samples;
}

std::vector<float> Interleave(const SoundRecording& recording, int64_t from) {
    std::vector<float> samples;
    for (size_t i = recording.GetIndex(from); i < recording.left.size(); ++i)
        samples.insert(samples.end(), {recording.left[i], recording.right[i]});
    return samples;
}

/// The level of each tone on each side, soft and loud, in decibels.
std::map<std::string, double> MeasureLevels(const std::vector<float>& stereo) {
    constexpr int kRate = 48000, kLength = kRate * 2 / 5, kDistance = kRate / 4;
    const auto isLoud = [](float sample) { return std::abs(sample) > 0.3f; };
    const auto loudFrom = (std::ranges::find_if(stereo, isLoud) - stereo.begin()) / 2;
    std::map<std::string, double> levels;
    if (loudFrom < kLength + kDistance || loudFrom + kLength + kDistance > std::ssize(stereo) / 2)
        return levels;
    for (const bool isLoudPart : {false, true}) {
        const int64_t start = isLoudPart ? loudFrom + kDistance : loudFrom - kDistance - kLength;
        for (const int side : {0, 1}) {
            for (const double tone : kTones) {
                std::complex<double> sum;
                for (int64_t i = 0; i < kLength; ++i)
                    sum += std::polar(1.0, 2 * std::numbers::pi * tone * double(i) / kRate) *
                           double(stereo[size_t(2 * (start + i) + side)]);
                levels[std::to_string(int(tone)) + (side ? " Hz right" : " Hz left") +
                       (isLoudPart ? ", loud" : ", soft")] =
                    20 * std::log10(2 * std::abs(sum) / kLength + 1e-6);
            }
        }
    }
    return levels;
}

void PlayFilm(const std::string& path) {
    std::unique_ptr<Movie> movie;
    ASSERT_EQ(OpenMovieFromSource(TFSSpec(path), movie), noErr);
    MoviePlayer player(*movie, [](const PlaybackFrame&) {});
    player.SetPaused(false);
    while (!player.IsPaused()) usleep(10'000);
}

class PreviewSound : public testing::TestWithParam<Case> {};

TEST_P(PreviewSound, IsThatOfTheResult) {
    const Case& test = GetParam();
    const ScratchFolder folder;
    std::filesystem::create_directory(folder / "out");
    for (const bool isSurround : {false, true}) {
        if (isSurround && !test.hasSurround) continue;
        SCOPED_TRACE(isSurround ? "5.1" : "stereo");
        const std::string path = MakeTones(folder, test, isSurround);
        const Outcome outcome = Convert(folder, "--encoder qt --replace --to out " + std::string(test.file));
        ASSERT_EQ(outcome.status, 0) << outcome.errors;
        const auto result = std::filesystem::directory_iterator(folder / "out")->path().string();
        const std::map<std::string, double> expected = MeasureLevels(DecodeStereo(result));
        ASSERT_EQ(expected.size(), 24u);
        ExpectOneGoodAttempt([&]() -> std::string {
            SoundServer server;
            const int64_t start = platform::GetAudioHostTime();
            if (path.ends_with(".mp4"))
                PlayFilm(path);
            else
                PlayerRig(IndexedClip(path)).PlayToEnd();
            const auto levels = MeasureLevels(Interleave(server.WaitFor(0.2), start));
            if (levels.empty()) return "not all was heard";
            std::string faults;
            for (const auto& [name, level] : expected) {
                constexpr double kInaudible = -45;
                // A faint tone beside loud ones is coded less exactly, by each version of ffmpeg in its own
                // way.
                const double tolerance = name.ends_with("loud") && level < -30 ? 1.5 : 0.5;
                if (std::max(level, levels.at(name)) > kInaudible &&
                    std::abs(levels.at(name) - level) > tolerance)
                    faults += name + ": " + std::to_string(levels.at(name)) + " dB, in the result " +
                              std::to_string(level) + "\n";
            }
            return faults;
        });
    }
}

const Case kCases[] = {
    {"AC3", "a.ts", "-c:a ac3 -b:a 448k"},
    {"EAC3", "a.ts", "-c:a eac3 -b:a 448k"},
    {"DTS", "a.ts", "-c:a dca -b:a 1509k"},
    {"AAC", "a.ts", "-c:a aac -b:a 384k"},
    {"TrueHD", "a.m2ts", "-c:a truehd"},
    {"DVDIn16Bits", "a.vob", "-c:a pcm_dvd -sample_fmt s16"},
    {"DVDIn24Bits", "a.vob", "-c:a pcm_dvd -sample_fmt s32"},
    {"HDDVD", "a.vob", "-threads 8 -c:a pcm_dvd -sample_fmt s16 -muxrate 30240k"},
    {"BluRay", "a.m2ts", "-c:a pcm_bluray"},
    {"MPEG", "a.mpg", "-c:a mp2 -b:a 384k", false},
    {"Film", "a.mp4", "-c:a aac -b:a 384k"},
};
INSTANTIATE_TEST_SUITE_P(, PreviewSound, testing::ValuesIn(kCases), kRowName);

}  // namespace
