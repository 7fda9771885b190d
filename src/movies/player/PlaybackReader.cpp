#include "movies/player/PlaybackReader.h"

#include "core/Errors.h"
#include "movies/TimeScale.h"
#include "movies/TrackKinds.h"

#include <algorithm>

namespace {

/// Null when nothing decodes one of the tracks.
std::unique_ptr<FrameReader> TryToOpen(const Movie& movie, const ReaderOptions& options) try {
    return FrameReader::Open(movie, options);
} catch (const LException& error) {
    if (error.GetCode() != kErrNoVideoDecoder) throw;
    return nullptr;
}

std::unique_ptr<FrameReader> OpenVideo(const Movie& movie) {
    std::unique_ptr<FrameReader> reader = TryToOpen(movie, {.audio = -1});
    if (!reader) reader = FrameReader::Open(movie, {.audio = -1, .subtitle = -1});
    if (!reader->GetVideo()) ThrowLException(kErrNoUsableStream);
    return reader;
}

/// None at its end; throws why it can't go on.
std::optional<ReaderItem> ReadItem(FrameReader& reader) {
    std::optional<ReaderItem> item = reader.Read();
    if (const OSStatus status = item ? noErr : reader.GetStatus()) ThrowLException(status);
    return item;
}

/// A time at which the last frame is shown.
int64_t FindLastTime(const Track& track) {
    int64_t end = 0;
    for (const Track* turn : FindTurns(track.GetMovie(), track))
        for (const Edit& edit : turn->GetEdits())
            if (!edit.IsEmpty()) end = std::max(end, edit.start + edit.duration);
    constexpr int64_t kMargin = kReaderTimeScale / 200;  // edits are rounded to the movie's clock
    return std::max<int64_t>(ConvertTime(end, track.GetMovie().GetTimeScale(), kReaderTimeScale) - kMargin,
                             0);
}

void AddSamples(const platform::AudioFrame& frame, std::vector<float>& samples) {
    if (!frame) return;
    const auto* first = reinterpret_cast<const float*>(frame.Plane());
    samples.assign(first, first + size_t(frame.samples) * PlaybackReader::kChannels);
}

}  // namespace

PlaybackReader::PlaybackReader(const Movie& movie)
    : videoReader_(OpenVideo(movie)),
      audioReader_(TryToOpen(movie, {.video = -1, .subtitle = -1})),
      lastVideoTime_(FindLastTime(*movie.FindTrack(uint32_t(videoReader_->GetVideo()->id)))) {}

void PlaybackReader::Seek(int64_t time) {
    video_ = {std::min(time, lastVideoTime_)};
    videoReader_->Seek(video_.time);
    hasFrame_ = false;
    upright_ =
        platform::UprightFilter(videoReader_->GetVideo()->mirrored, videoReader_->GetVideo()->rotation);
    subtitles_.Clear();

    audio_ = {time, !audioReader_ || !audioReader_->GetAudio()};
    if (!audio_.isOver) audioReader_->Seek(time);
    resampler_.Flush();
}

void PlaybackReader::Cancel() {
    videoReader_->Cancel();
    if (audioReader_) audioReader_->Cancel();
}

PlaybackReader::Batch PlaybackReader::Read() {
    const auto isVideoBehind = [this] {
        return !video_.isOver && (audio_.isOver || video_.time <= audio_.time);
    };
    Batch batch;
    if (isVideoBehind())
        ReadVideo(batch);
    else if (!audio_.isOver)
        ReadAudio(batch);
    batch.isVideoOver = video_.isOver;
    batch.isLast = video_.isOver && audio_.isOver;
    batch.time = batch.isLast      ? std::max(video_.time, audio_.time)
                 : isVideoBehind() ? video_.time
                                   : audio_.time;
    constexpr int64_t kMostMissing = 2 * kReaderTimeScale;  // some files state a little too much
    batch.breaksOff = batch.isLast && batch.time < lastVideoTime_ - kMostMissing;
    return batch;
}

void PlaybackReader::ReadVideo(Batch& batch) {
    std::optional<ReaderItem> item = ReadItem(*videoReader_);
    if (!item) {
        AddFrames(upright_.Finish(), batch);
        if (!hasFrame_) ThrowLException(kErrNoUsableStream);
        video_.isOver = true;
    } else if (item->kind == ReaderItem::Kind::kSubtitle) {
        subtitles_.Add(*item);
    } else {
        item->picture.pts = item->time;
        item->picture.duration = item->duration;
        AddFrames(upright_.Add(item->picture), batch);
    }
}

void PlaybackReader::ReadAudio(Batch& batch) {
    const std::optional<ReaderItem> item = ReadItem(*audioReader_);
    AddSamples(item ? resampler_.Convert(item->audioFrame) : resampler_.Finish(), batch.samples);
    audio_ = {item ? item->time : audio_.time, !item};
}

void PlaybackReader::AddFrames(std::vector<platform::VideoFrame> pictures, Batch& batch) {
    for (platform::VideoFrame& picture : pictures) {
        const int64_t time = picture.pts, duration = picture.duration;
        const double ratio = GetRatio(picture);
        if (platform::IsHighDynamicRange(picture.color)) picture = toneMapper_.ConvertQuickly(picture);
        batch.frames.push_back({time, duration, std::move(picture), ratio, subtitles_.GetShown(time)});
        video_.time = time + duration;
        hasFrame_ = true;
    }
}

/// The container speaks of the first picture. Those of another shape have their own.
double PlaybackReader::GetRatio(const platform::VideoFrame& picture) {
    const double pixelAspect = picture.pixelAspect.AsDouble();
    const double ratio = picture.height / (picture.width * (pixelAspect > 0 ? pixelAspect : 1));
    const double stated = videoReader_->GetVideo()->displayAspect;
    if (!ratioCorrection_) ratioCorrection_ = stated > 0 ? 1 / (stated * ratio) : 1;
    return ratio * *ratioCorrection_;
}
