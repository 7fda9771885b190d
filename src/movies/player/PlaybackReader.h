// The frame reader's items as a player wants them: frames that look as a conversion's will, each with its
// subtitle, and stereo samples.
#pragma once

#include "movies/subtitles/SubtitleQueue.h"
#include "platform/codecs/Resampler.h"
#include "platform/codecs/VideoFilter.h"

struct PlaybackFrame {
    int64_t time = 0, duration = 0;  // in the reader's time scale
    platform::VideoFrame picture;    // deinterlaced and upright
    std::shared_ptr<const SubtitleContent> subtitle;

    int64_t GetEnd() const { return time + duration; }
};

/// One thread at a time uses it.
class PlaybackReader {
public:
    static constexpr int kSampleRate = 48000, kChannels = 2;

    struct Batch {
        int64_t time = 0;  // nothing earlier follows
        std::vector<PlaybackFrame> frames;
        std::vector<float> samples;  // interleaved; without gaps from the time of the last seek on
        bool isLast = false;
    };

    /// Reads the movie's enabled tracks. Audio and subtitles that can't be decoded are left out; else it
    /// throws as the frame reader does.
    explicit PlaybackReader(const Movie& movie);

    /// Answers where reading goes on: earlier, for a time behind the last frame.
    int64_t Seek(int64_t time);
    /// Throws when the source can't be read any more.
    Batch Read();
    /// On any thread; the reader is of no use afterwards.
    void Cancel() { reader_->Cancel(); }

private:
    void AddFrames(std::vector<platform::VideoFrame> pictures, Batch& batch);

    const std::unique_ptr<FrameReader> reader_;
    int64_t lastVideoTime_ = 0;
    platform::UprightFilter upright_;
    platform::ToneMapper toneMapper_;
    platform::Resampler resampler_{{.sampleRate = kSampleRate, .channels = kChannels}};
    SubtitleQueue subtitles_;
};
