// The frame reader's items as a player wants them: frames that look as a conversion's will, each with its
// subtitle, and stereo samples.
#pragma once

#include "movies/subtitles/SubtitleQueue.h"
#include "platform/codecs/Resampler.h"
#include "platform/codecs/VideoFilter.h"

struct PlaybackFrame {
    int64_t time = 0, duration = 0;  // in the reader's time scale
    platform::VideoFrame picture;    // deinterlaced and upright
    double ratio = 0;                // height over width, as it is shown
    std::shared_ptr<const SubtitleContent> subtitle;

    int64_t GetEnd() const { return time + duration; }
};

/// Video and audio have a frame reader each: a frame is whole only when the next has come, and one reader
/// would have to keep all audio up to there, which is hours of it for a still picture.
///
/// One thread at a time uses it.
class PlaybackReader {
public:
    static constexpr int kSampleRate = 48000, kChannels = 2;

    struct Batch {
        int64_t time = 0;  // frames and samples are read up to here
        std::vector<PlaybackFrame> frames;
        std::vector<float> samples;  // interleaved; without gaps from the time of the last seek on
        bool isVideoOver = false, isLast = false;
        bool breaksOff = false;  // the last, long before the video should end
    };

    /// Reads the movie's enabled tracks. Audio and subtitles that can't be decoded are left out; else it
    /// throws as the frame reader does.
    explicit PlaybackReader(const Movie& movie);

    /// The frame that is shown then comes first: behind the end of the video its last.
    void Seek(int64_t time);
    /// Throws when the source can't be read any more, and kErrNoUsableStream when no frame follows a seek.
    Batch Read();
    /// On any thread; the reader is of no use afterwards.
    void Cancel();

private:
    /// Up to where a stream has been handed out.
    struct Progress {
        int64_t time = 0;
        bool isOver = false;
    };

    void ReadVideo(Batch& batch);
    void ReadAudio(Batch& batch);
    void AddFrames(std::vector<platform::VideoFrame> pictures, Batch& batch);
    double GetRatio(const platform::VideoFrame& picture);

    const std::unique_ptr<FrameReader> videoReader_;  // with the subtitles
    const std::unique_ptr<FrameReader> audioReader_;  // may be null
    int64_t lastVideoTime_ = 0;
    Progress video_, audio_;
    bool hasFrame_ = false;  // since the last seek
    std::optional<double> ratioCorrection_;
    platform::UprightFilter upright_;
    platform::ToneMapper toneMapper_;
    platform::Resampler resampler_{{.sampleRate = kSampleRate, .channels = kChannels}};
    SubtitleQueue subtitles_;
};
