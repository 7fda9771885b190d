#include "movies/player/PlaybackReader.h"

#include "movies/TimeScale.h"

namespace {

std::unique_ptr<FrameReader> OpenWhatPlays(const Movie& movie) {
    for (const ReaderOptions& options : {ReaderOptions{}, {.subtitle = -1}, {.audio = -1}}) {
        try {
            return FrameReader::Open(movie, options);
        } catch (const LException& error) {
            if (error.GetCode() != kErrNoVideoDecoder) throw;
        }
    }
    return FrameReader::Open(movie, {.audio = -1, .subtitle = -1});
}

void AddSamples(const platform::AudioFrame& frame, std::vector<float>& samples) {
    if (!frame) return;
    const auto* first = reinterpret_cast<const float*>(frame.Plane());
    samples.assign(first, first + size_t(frame.samples) * PlaybackReader::kChannels);
}

}  // namespace

PlaybackReader::PlaybackReader(const Movie& movie) : reader_(OpenWhatPlays(movie)) {
    if (!reader_->GetVideo()) ThrowLException(kErrNoUsableStream);
    const int64_t duration = movie.FindTrack(uint32_t(reader_->GetVideo()->id))->GetDuration();
    lastVideoTime_ = std::max<int64_t>(
        ConvertTime(duration, movie.GetTimeScale(), kReaderTimeScale) - kReaderTimeScale / 200, 0);
}

int64_t PlaybackReader::Seek(int64_t time) {
    time = std::min(time, lastVideoTime_);
    reader_->Seek(time);
    upright_ = platform::UprightFilter(reader_->GetVideo()->mirrored, reader_->GetVideo()->rotation);
    resampler_.Flush();
    subtitles_.Clear();
    return time;
}

PlaybackReader::Batch PlaybackReader::Read() {
    Batch batch;
    std::optional<ReaderItem> item = reader_->Read();
    if (!item) {
        if (const OSStatus status = reader_->GetStatus()) ThrowLException(status);
        AddFrames(upright_.Finish(), batch);
        AddSamples(resampler_.Finish(), batch.samples);
        batch.isLast = true;
        return batch;
    }
    batch.time = item->time;
    if (item->kind == ReaderItem::Kind::kSubtitle) subtitles_.Add(*item);
    if (item->kind == ReaderItem::Kind::kAudio)
        AddSamples(resampler_.Convert(item->audioFrame), batch.samples);
    if (item->kind == ReaderItem::Kind::kPicture) {
        item->picture.pts = item->time;
        item->picture.duration = item->duration;
        AddFrames(upright_.Add(item->picture), batch);
    }
    return batch;
}

void PlaybackReader::AddFrames(std::vector<platform::VideoFrame> pictures, Batch& batch) {
    constexpr int kMaxToneMappedSide = 960;  // more than this can't be mapped at the speed of playing
    for (platform::VideoFrame& picture : pictures) {
        const int64_t time = picture.pts, duration = picture.duration;
        if (platform::IsHighDynamicRange(picture.color)) {
            const double scale =
                std::min(1.0, double(kMaxToneMappedSide) / std::max(picture.width, picture.height));
            const auto even = [&](int side) { return std::max(2, int(side * scale / 2) * 2); };
            picture = toneMapper_.Convert(picture, even(picture.width), even(picture.height));
        }
        batch.frames.push_back({time, duration, std::move(picture), subtitles_.GetShown(time)});
    }
}
