#include "core/threads/LXThread.h"
#include "import/AudioPlayback.h"
#include "support/Tools.h"

#include <cstring>

TEST(AudioPlayback, PlaysAFileToItsEnd) {
    const ScratchFolder folder;
    // The desktop's output becomes a file here.
    const std::string configuration =
        "pcm.!default { type file file \"" + (folder / "heard") + "\" format raw slave.pcm { type null } }\n";
    WriteWholeFile(folder / "asound.conf", {configuration.begin(), configuration.end()});
    setenv("ALSA_CONFIG_PATH", (folder / "asound.conf").c_str(), 1);
    RunFFmpeg("-f lavfi -i sine=frequency=440:sample_rate=44100:duration=0.5 " + (folder / "tone.wav"));
    EXPECT_EQ(PlayMovieFile(TFSSpec(folder / "missing.wav"), false), kErrNotFound);
    ASSERT_EQ(PlayMovieFile(TFSSpec(folder / "tone.wav"), false), noErr);

    const std::vector<uint8_t> heard = ReadWholeFile(folder / "heard");
    std::vector<int16_t> samples(heard.size() / 2);
    std::memcpy(samples.data(), heard.data(), samples.size() * 2);
    EXPECT_NEAR(double(samples.size()), 0.5 * 48000 * 2, 200);
    int crossings = 0;  // of the left channel: twice for each wave
    for (size_t i = 2; i < samples.size(); i += 2) crossings += (samples[i] < 0) != (samples[i - 2] < 0);
    EXPECT_NEAR(crossings, 440, 4);

    EXPECT_EQ(PlayMovieFile(TFSSpec(folder / "tone.wav"), true), noErr);
    EXPECT_EQ(PlayMovieFile(TFSSpec(folder / "tone.wav"), true), noErr);
    EXPECT_TRUE(LXThread::WaitForAll(GetCurrentLXTime() + 20'000'000'000));
    unsetenv("ALSA_CONFIG_PATH");
}
