#include "core/Languages.h"
#include "import/readers/MovieTracks.h"
#include "import/readers/mkv/CMKVImporter.h"
#include "import/readers/mkv/MatroskaDescriptions.h"

#include <algorithm>
#include <cmath>

void CMKVImporter::BuildTracks(Movie& movie) {
    const ImporterVideoInfo video = GetVideoInfo();
    if (video.codec != 0) BuildVideoTrack(movie, video);
    uint32_t id = kFirstAudioTrackID;
    for (const MatroskaStream& stream : matroska_->GetAudio()) BuildAudioTrack(movie, stream, id++);
    for (const MatroskaStream& stream : matroska_->GetSubtitles()) BuildSubtitleTrack(movie, stream, id++);
}

void CMKVImporter::BuildVideoTrack(Movie& movie, const ImporterVideoInfo& info) {
    const MatroskaStream& stream = *matroska_->GetVideo();
    const MatroskaClock& clock = matroska_->GetClock();
    const auto timeScale = int32_t(std::max<int64_t>(clock.unitsPerSecond / clock.unitsPerCode, 1));
    // Theora decoders expect a byte in front of each frame.
    const int extraByte = info.codec == FourCC("XiTh") ? 1 : 0;

    TrackSamples samples;
    bool isReordered = false;
    int64_t time = 0;
    for (size_t i = 0; i < stream.samples.size(); ++i) {
        const MatroskaSample& sample = stream.samples[i];
        if (sample.size < 1) continue;
        int64_t duration =
            samples.IsEmpty() ? std::llround(timeScale / info.frameRate) : samples.references.back().duration;
        if (i + 1 < stream.samples.size())
            duration = clock.Convert(stream.samples[i + 1].time, timeScale) - time;
        duration = std::clamp<int64_t>(duration, 1, INT32_MAX);
        samples.references.push_back(
            {.offset = sample.position - extraByte,
             .size = sample.size + extraByte,
             .duration = int32_t(duration),
             .flags = sample.isKeyFrame ? int16_t(0) : int16_t(SampleReference::kNotSync)});
        const int64_t offset = clock.Convert(sample.displayOffset, timeScale);
        samples.displayOffsets.push_back(RoundDisplayOffset(offset, duration));
        isReordered |= offset != 0;
        time += duration;
    }
    if (!isReordered) samples.displayOffsets.clear();

    Track& track = movie.NewTrack(std::round(info.width / info.pixelRatio), info.height, 0, kVideoTrackID);
    track.NewMedia(FourCC("vide"), timeScale, DataReference::ForFile(source_));
    InsertVideo(track, samples, Handle(MakeMatroskaImageDescription(info, stream.entry)),
                clock.Convert(matroska_->GetVideoStart(), timeScale));
}

void CMKVImporter::BuildAudioTrack(Movie& movie, const MatroskaStream& stream, uint32_t id) {
    constexpr int64_t kUsualDuration = 1024;
    const ImporterAudioInfo info = GetAudioInfo(stream);
    if (info.codec == 0) return;
    const auto timeOf = [&](const MatroskaSample& sample) {
        return matroska_->GetClock().Convert(sample.time, info.sampleRate);
    };
    TrackSamples samples;
    int64_t start = 0, time = 0;
    for (size_t i = 0; i < stream.samples.size(); ++i) {
        const MatroskaSample& sample = stream.samples[i];
        if (sample.size < 1) continue;
        if (samples.IsEmpty()) start = time = timeOf(sample);
        int64_t duration = samples.IsEmpty() ? kUsualDuration : samples.references.back().duration;
        if (i + 1 < stream.samples.size()) duration = timeOf(stream.samples[i + 1]) - time;
        duration = std::clamp<int64_t>(duration, 1, INT32_MAX);
        samples.references.push_back(
            {.offset = sample.position, .size = sample.size, .duration = int32_t(duration)});
        time += duration;
    }
    Track& track = movie.NewTrack(0, 0, 1, id);
    track.NewMedia(FourCC("soun"), info.sampleRate, DataReference::ForFile(source_))
        .SetLanguage(ISO639ToQuickTimeLanguage(info.language));
    InsertSound(track, samples, Handle(MakeMatroskaSoundDescription(info, stream.entry)), start);
}

void CMKVImporter::BuildSubtitleTrack(Movie& movie, const MatroskaStream& stream, uint32_t id) {
    constexpr int32_t kTimeScale = 1000;
    constexpr int64_t kUnknownDuration = 2000;
    const ImporterSubtitleInfo info = GetSubtitleInfo(stream);
    if (info.codec == 0) return;
    const auto timeOf = [&](const MatroskaSample& sample) {
        return matroska_->GetClock().Convert(sample.time, kTimeScale);
    };
    SubtitlePictureList pictures(kTimeScale);
    for (size_t i = 0; i < stream.samples.size(); ++i) {
        const MatroskaSample& sample = stream.samples[i];
        int64_t duration = matroska_->GetClock().Convert(sample.duration, kTimeScale);
        if (duration < 1) {
            duration = kUnknownDuration;
            if (i + 1 < stream.samples.size()) {
                duration = std::clamp<int64_t>(timeOf(stream.samples[i + 1]) - timeOf(sample), 1, duration);
            }
        }
        pictures.Add(sample.position, sample.size, timeOf(sample), duration);
    }
    const PictureSize size = GetPictureSize(movie);
    Track& track =
        NewSubtitlePictureTrack(movie, id, info.language, kTimeScale, DataReference::ForFile(source_));
    InsertSubtitlePictures(
        track, pictures,
        Handle(MakeMatroskaSubtitleDescription(info, stream.entry, size.width, size.height)));
}
