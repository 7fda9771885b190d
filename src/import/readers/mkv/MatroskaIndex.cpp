// The blocks of all clusters become samples.
#include "import/readers/mkv/MatroskaFile.h"
#include "media/bitstream/CodecCodes.h"

#include <algorithm>

namespace {

// Frames that lie together in one block have no times of their own; the next block's time tells how long they
// last.
class LaceTimer {
public:
    // The duration of the new block's frames, as far as it's known.
    int32_t BeginBlock(std::vector<MatroskaSample>& samples, int64_t time, int frameCount, int32_t duration) {
        if (frames_ > 0) {
            const int64_t span = time > time_ ? time - time_ : frames_;
            if (time > time_ && duration <= 0)
                duration = int32_t(std::min<int64_t>(span / frames_, INT32_MAX));
            for (int64_t i = 0; i < frames_; ++i)
                samples[first_ + size_t(i)].time = time_ + i * span / frames_;
        }
        time_ = time;
        first_ = samples.size();
        frames_ = frameCount;
        return duration;
    }

private:
    int64_t time_ = 0, frames_ = 0;
    size_t first_ = 0;
};

}  // namespace

std::optional<MatroskaFrameProbe> MatroskaFrameProbe::ForStream(const MatroskaStream& video) {
    const std::span<const uint8_t> data = video.entry.CodecPrivate;
    MatroskaFrameProbe probe;
    if (video.codec == FourCC("avc1") && data.size() > 4 && data[0] == 1) {
        probe.lengthSize_ = (data[4] & 3) + 1;
        return probe;
    }
    probe.isMPEG2_ = video.codec == FourCC("mp1v") || video.codec == FourCC("mp2v");
    if (probe.isMPEG2_) return probe;
    probe.vc1_ = ParseVC1BitmapFormat(video.codec, data, int(video.entry.Video.PixelWidth),
                                      int(video.entry.Video.PixelHeight));
    return probe.vc1_ ? std::optional(probe) : std::nullopt;
}

void MatroskaFile::BuildSampleIndex() {
    std::vector<LaceTimer> timers(audio_.size());
    for (MatroskaCluster& cluster : clusters_) {
        for (const MatroskaBlock& block : cluster.blocks) {
            MatroskaStream& stream = *FindStream(block.trackNumber);
            const bool isVideo = video_ && &stream == &*video_;
            const int64_t time = cluster.GetTime(block);
            const auto stated =
                MultiplyDivide(int64_t(std::min<uint64_t>(stream.entry.DefaultDuration, INT64_MAX)),
                               clock_.unitsPerSecond, clock_.unitsPerCode * 1'000'000'000, Rounding::kDown);
            int32_t duration = stated > 0 ? int32_t(std::min<int64_t>(stated, INT32_MAX))
                                          : int32_t(block.duration) / block.GetFrameCount();
            if (stream.entry.TrackType == MatroskaTrackEntry::kAudio) {
                LaceTimer& timer = timers[size_t(&stream - audio_.data())];
                duration = timer.BeginBlock(stream.samples, time, block.GetFrameCount(), duration);
            }
            MatroskaSample sample = {.position = block.position,
                                     .time = time,
                                     .duration = duration,
                                     .isKeyFrame = !isVideo || IsKeyBlock(block, time)};
            for (int i = 0; i < block.GetFrameCount(); ++i) {
                sample.size = block.GetFrameSize(i);
                stream.samples.push_back(sample);
                sample.position += sample.size;
                sample.time += duration;
                if (!isVideo) sample.isKeyFrame = false;
            }
        }
        cluster.blocks = std::vector<MatroskaBlock>();  // a long movie's take as much memory as its samples
    }
    isIndexed_ = true;
    StartAtZero();
    if (!video_) return;
    SetKeyFramesFromData();
    SetDecodingOrder();
}

// Films that were cut without being coded anew may begin before 0.
void MatroskaFile::StartAtZero() {
    std::vector<MatroskaStream*> streams;
    if (video_) streams.push_back(&*video_);
    for (MatroskaStream& stream : audio_) streams.push_back(&stream);
    for (MatroskaStream& stream : subtitles_) streams.push_back(&stream);
    int64_t start = 0;
    for (const MatroskaStream* stream : streams)
        for (const MatroskaSample& sample : stream->samples) start = std::min(start, sample.time);
    if (start == 0) return;
    for (MatroskaStream* stream : streams)
        for (MatroskaSample& sample : stream->samples) sample.time -= start;
}

// The file gives the times at which pictures are shown. The decoding times are the same ones sorted, from 0
// on.
void MatroskaFile::SetDecodingOrder() {
    std::vector<MatroskaSample>& samples = video_->samples;
    if (samples.empty()) return;
    std::vector<int64_t> times(samples.size());
    std::ranges::transform(samples, times.begin(), &MatroskaSample::time);
    std::ranges::sort(times);
    videoStart_ = times[0];
    constexpr int64_t kMaxLength = INT32_MAX / 2;  // only damaged files have longer ones
    int32_t least = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        samples[i].displayOffset = int32_t(std::clamp(samples[i].time - times[i], -kMaxLength, kMaxLength));
        samples[i].time = times[i] - videoStart_;
        least = std::min(least, samples[i].displayOffset);
    }
    displayShift_ = -least;  // none may be negative
    for (MatroskaSample& sample : samples) sample.displayOffset -= least;
}

// Some writers mark all frames as key frames, or hardly any. Of MPEG-2 recordings that begin in the middle of
// a group some mark its rest, which nobody can decode.
void MatroskaFile::SetKeyFramesFromData() {
    std::vector<MatroskaSample>& samples = video_->samples;
    const auto probe = MatroskaFrameProbe::ForStream(*video_);
    if (!probe) return;
    const auto keyFrames = size_t(std::ranges::count(samples, true, &MatroskaSample::isKeyFrame));
    const bool areMarked = !probe->IsVC1() && keyFrames >= 2 && keyFrames < samples.size();
    if (areMarked && !probe->IsMPEG2()) return;
    const MatroskaCompression* compression = video_->entry.GetCompression();
    const bool needsAll = compression && compression->ContentCompAlgo == MatroskaCompression::kZlib;
    constexpr int64_t kLongRead = 64 << 10;
    constexpr int kMostLongReads = 1000;
    int longReads = 0;
    const auto classify = [&](const MatroskaSample& sample, int64_t size) {
        return probe->Classify(ReadFrame(*video_, sample.position,
                                         needsAll ? sample.size : std::min<int64_t>(sample.size, size)));
    };
    for (MatroskaSample& sample : samples) {
        FrameType type = classify(sample, kFrameTypeBytes);
        // The encoder's settings or a camera's data may stand before the picture.
        if (type == FrameType::kUnknown && longReads++ < kMostLongReads) type = classify(sample, kLongRead);
        if (type != FrameType::kUnknown) sample.isKeyFrame = ::IsKeyFrame(type);
        if (areMarked && sample.isKeyFrame) break;
    }
    const auto first = std::ranges::find(samples, true, &MatroskaSample::isKeyFrame);
    if (first != samples.end()) samples.erase(samples.begin(), first);
}
