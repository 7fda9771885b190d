#include "import/AudioPlayback.h"

#include "core/Errors.h"
#include "core/threads/LXThread.h"
#include "import/SourceOpening.h"
#include "movies/decode/FrameReader.h"
#include "platform/codecs/Resampler.h"
#include "platform/sound/AudioOutput.h"

namespace {

constexpr int kChannels = 2, kSampleRate = 48000;

struct Playback {
    std::unique_ptr<FrameReader> reader;
    // Nobody waits for it.
    platform::AudioOutput output{
        {.channels = kChannels, .sampleRate = kSampleRate, .patience = std::chrono::seconds(5)}};

    void Play() {
        platform::Resampler resampler(
            {.format = platform::SampleFormat::S16, .sampleRate = kSampleRate, .channels = kChannels});
        const auto write = [this](const platform::AudioFrame& frame) {
            const auto count = size_t(frame.samples) * kChannels;
            return !frame || output.Write(std::span(reinterpret_cast<const int16_t*>(frame.Plane()), count));
        };
        while (const std::optional<ReaderItem> item = reader->Read()) {
            if (item->kind == ReaderItem::Kind::kAudio && !write(resampler.Convert(item->audioFrame))) return;
        }
        if (reader->GetStatus() != kErrCancelled && write(resampler.Finish())) output.Drain();
    }
};

class PlaybackThread : public LXThreadRunner {
public:
    explicit PlaybackThread(std::shared_ptr<Playback> playback)
        : LXThreadRunner("sound"), playback_(std::move(playback)) {}
    /// A sound server may take its time to answer, and no window waits for that.
    void Run() override {
        if (playback_->output.Open() == noErr) playback_->Play();
    }

private:
    const std::shared_ptr<Playback> playback_;
};

}  // namespace

OSStatus PlayMovieFile(const TFSSpec& file, bool asynchronous) try {
    std::unique_ptr<Movie> movie;
    if (const OSStatus status = OpenMovieFromSource(file, movie)) return status;
    const auto playback = std::make_shared<Playback>();
    playback->reader = FrameReader::Open(*movie, {.video = -1, .subtitle = -1});
    if (!asynchronous) {
        if (playback->output.Open() != noErr) return kErrNotFound;
        playback->Play();
        return playback->reader->GetStatus();
    }
    static std::weak_ptr<Playback> current;
    if (const auto earlier = current.lock()) earlier->reader->Cancel();
    current = playback;
    LXThreadRunner::Start(std::make_unique<PlaybackThread>(playback));
    return noErr;
} catch (const LException& exception) {
    return exception.GetCode();
}
