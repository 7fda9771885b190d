// CMKVImporter makes a movie of the tracks and their samples.
#include "core/Errors.h"
#include "core/text/Languages.h"
#include "import/readers/MovieTracks.h"
#include "import/readers/mkv/CMKVImporter.h"
#include "import/readers/mkv/MatroskaCodecs.h"
#include "import/readers/mkv/MatroskaDescriptions.h"
#include "import/subtitles/SSAScript.h"
#include "movies/DemuxedMovie.h"
#include "movies/SharedTimes.h"

#include <algorithm>
#include <cmath>

namespace {

// Subtitle times are in milliseconds, whatever the length of the file's time codes.
constexpr int32_t kSubtitleTimeScale = 1000;

/// RealAudio shuffles the frames of many blocks, so that a block is no sample.
bool IsInterleaved(OSType codec) {
    // BuildAudioTrack sends these codecs to AddDemuxedAudioTrack instead of turning each frame
    // into a sample.
    return codec == FourCC("28_8") || codec == FourCC("COOK") || codec == FourCC("SIPR") ||
           codec == FourCC("ATRC");
}

}  // namespace

// Needs a file whose clusters are all parsed, because the streams have their samples, and
// GetDamage its answer, only then. Each stream's time codes are converted to the time scale of its
// own media, and the samples refer to bytes in the source file. Only text subtitles are read here.
void CMKVImporter::BuildTracks(Movie& movie) {
    const ImporterVideoInfo video = GetVideoInfo();
    if (video.codec != 0) BuildVideoTrack(movie, video);
    // The number goes up even when BuildAudioTrack returns without a track, so an ID depends on
    // the stream's place in the file. Subtitles go on counting where audio stopped.
    uint32_t id = kFirstAudioTrackID;
    for (const MatroskaStream& stream : matroska_->GetAudio()) BuildAudioTrack(movie, stream, id++);
    for (const MatroskaStream& stream : matroska_->GetSubtitles()) BuildSubtitleTrack(movie, stream, id++);
    movie.SetDamage(matroska_->GetDamage());
}

void CMKVImporter::BuildVideoTrack(Movie& movie, const ImporterVideoInfo& info) {
    const MatroskaStream& stream = *matroska_->GetVideo();
    const MatroskaClock& clock = matroska_->GetClock();
    // Ticks per second, one per time code if the division is exact: 1000 units per second and 1
    // per code give 1000. Codes longer than a second would give 0, hence the lower limit.
    const auto timeScale = int32_t(std::max<int64_t>(clock.unitsPerSecond / clock.unitsPerCode, 1));
    const Handle description(MakeMatroskaImageDescription(info, stream.entry));
    const int extraByte = GetBytesBeforeFrame(description);
    // Holds an entry for every sample, even the empty ones that are skipped below, so that both
    // lists share their indexes.
    std::vector<int64_t> times;
    for (const MatroskaSample& sample : stream.samples)
        times.push_back(clock.Convert(sample.time, timeScale));
    const bool areTimesShared = SpreadSharedTimes(times, timeScale, info.frameRate);

    TrackSamples samples;
    bool isReordered = false;
    int64_t time = 0;
    for (size_t i = 0; i < stream.samples.size(); ++i) {
        const MatroskaSample& sample = stream.samples[i];
        if (sample.size < 1) continue;
        // Only the last sample can keep this value, as it has no successor to measure against: the
        // duration before it, or one frame at the movie's rate if it is the first.
        int64_t duration =
            samples.IsEmpty() ? std::llround(timeScale / info.frameRate) : samples.references.back().duration;
        // Measured from the running time, not from times[i], so that the sum stays on the file's
        // times. If the second of the times 0, 40, 80, 120 belongs to an empty sample, the third
        // sample starts at 40 and lasts 80, and the fourth is on time again.
        if (i + 1 < times.size())
            duration = times[i + 1] - time;
        else if (const int64_t end = std::llround(matroska_->GetStatedDuration()); end > time)
            duration = std::min(duration, end - time);
        // No sample may last 0. The tick added here is taken from the next one: times 0, 0, 40
        // give durations of 1 and 39.
        duration = std::max<int64_t>(duration, 1);
        // The sample begins extraByte bytes before the frame, so the offset moves back and the
        // size grows by the same amount.
        samples.references.push_back(
            {.offset = sample.position - extraByte,
             .size = sample.size + extraByte,
             .duration = duration,
             .flags = sample.isKeyFrame ? int16_t(0) : int16_t(SampleReference::kNotSync)});
        const int64_t offset = clock.Convert(sample.displayOffset, timeScale);
        samples.displayOffsets.push_back(offset);
        isReordered |= offset != 0;
        time += duration;
    }
    // Without reordering all offsets are 0 and say nothing. When times were shared, the offsets no
    // longer fit the decoding times, which were spread after the offsets had been worked out.
    if (!isReordered || areTimesShared) samples.displayOffsets.clear();

    Track& track = movie.NewTrack(std::round(info.width / info.pixelRatio), info.height, 0, kVideoTrackID);
    const MatroskaVideo& shown = stream.entry.Video;
    // The matrix depends on the track's size, so the track has to exist first.
    track.SetMatrix(MatrixRecord::Turn(shown.GetQuarterTurns() * 90, shown.IsMirrored(), track.GetWidth(),
                                       track.GetHeight()));
    track.NewMedia(FourCC("vide"), timeScale, DataReference::ForFile(source_));
    // Decoding times were shifted to begin at 0; the time before the first picture is handed over
    // separately.
    InsertVideo(track, samples, description, clock.Convert(matroska_->GetVideoStart(), timeScale));
}

void CMKVImporter::BuildAudioTrack(Movie& movie, const MatroskaStream& stream, uint32_t id) {
    constexpr int64_t kUsualDuration = 1024;
    const ImporterAudioInfo info = GetAudioInfo(stream);
    if (info.codec == 0) return;
    if (IsInterleaved(info.codec)) {
        // Counts the earlier audio streams of the same codec: of COOK, another codec and COOK, the
        // last gets 1. This works by address, so the stream must be the element of GetAudio()
        // itself, not a copy.
        const auto ordinal =
            std::ranges::count(matroska_->GetAudio().data(), &stream, stream.codec, &MatroskaStream::codec);
        Track* const track = AddDemuxedAudioTrack(movie, source_, info.codec, int(ordinal), id);
        if (!track) ThrowLException(kErrNoUsableStream);
        return CutAtVideoEnd(*track);
    }
    const auto timeOf = [&](const MatroskaSample& sample) {
        return matroska_->GetClock().Convert(sample.time, info.sampleRate);
    };
    const int64_t end =
        matroska_->GetClock().Convert(std::llround(matroska_->GetStatedDuration()), info.sampleRate);
    // Reads the first and last sample, so the stream must have one.
    const int64_t span = timeOf(stream.samples.back()) - timeOf(stream.samples.front());
    // If the file's times are too close together for the packets, they are ignored after the
    // first, and each sample lasts samplesPerPacket.
    const bool hasClock = LeavesTimeForPackets(span, stream.samples.size(), info.samplesPerPacket);
    TrackSamples samples;
    int64_t start = 0, time = 0;
    for (size_t i = 0; i < stream.samples.size(); ++i) {
        const MatroskaSample& sample = stream.samples[i];
        if (sample.size < 1) continue;
        // Leading empty samples don't count; the track starts at the first sample that has data.
        if (samples.IsEmpty()) start = time = timeOf(sample);
        // The usual duration remains only for a lone sample, and the stated end may still shorten
        // it. Otherwise durations reach from the running time to the next sample's time, so
        // rounded time codes don't add up to a drift: at 48000 Hz, 0, 21 and 43 ms become 0, 1008
        // and 2064, which gives 1008 and 1056.
        int64_t duration = samples.IsEmpty() ? kUsualDuration : samples.references.back().duration;
        if (!hasClock)
            duration = info.samplesPerPacket;
        else if (i + 1 < stream.samples.size())
            duration = timeOf(stream.samples[i + 1]) - time;
        else if (end > time)
            duration = std::min(duration, end - time);
        duration = std::max<int64_t>(duration, 1);
        samples.references.push_back(
            {.offset = sample.position,
             .size = sample.size,
             .duration = duration,
             .flags = sample.isKeyFrame ? int16_t(0) : int16_t(SampleReference::kNotSync)});
        time += duration;
    }
    Track& track = movie.NewTrack(0, 0, 1, id);
    track.NewMedia(FourCC("soun"), info.sampleRate, DataReference::ForFile(source_))
        .SetLanguage(ISO639ToQuickTimeLanguage(info.language));
    InsertAudio(track, samples, Handle(MakeMatroskaSoundDescription(info, stream.entry)), start);
}

void CMKVImporter::BuildSubtitleTrack(Movie& movie, const MatroskaStream& stream, uint32_t id) {
    const ImporterSubtitleInfo info = GetSubtitleInfo(stream);
    // Text is read and unpacked now, to become cues. Pictures are only noted by position and size,
    // and stay in the source file.
    if (IsTextSubtitle(info.codec)) {
        SubtitleCueList cues = ReadCues(stream);
        NewTimedTextTrack(movie, cues, kSubtitleTimeScale, info.language, id);
        return;
    }
    SubtitlePictureList pictures(kSubtitleTimeScale);
    for (size_t i = 0; i < stream.samples.size(); ++i) {
        const SubtitleTime time = GetSubtitleTime(stream, i);
        pictures.Add(stream.samples[i].position, stream.samples[i].size, time.start, time.duration);
    }
    const PictureSize size = GetPictureSize(movie);
    Track& track = NewSubtitlePictureTrack(movie, id, info.language, kSubtitleTimeScale,
                                           DataReference::ForFile(source_));
    InsertSubtitlePictures(
        track, pictures,
        Handle(MakeMatroskaSubtitleDescription(info, stream.entry, size.width, size.height)));
}

CMKVImporter::SubtitleTime CMKVImporter::GetSubtitleTime(const MatroskaStream& stream, size_t sample) const {
    constexpr int64_t kUnknownDuration = 2000;
    const auto convert = [&](int64_t time) {
        return matroska_->GetClock().Convert(time, kSubtitleTimeScale);
    };
    const int64_t start = convert(stream.samples[sample].time);
    // A duration that is unknown, or rounds down to 0 ms, is worked out from the next sample
    // instead.
    if (const int64_t duration = convert(stream.samples[sample].duration); duration > 0)
        return {start, duration};
    // A subtitle of a disc or broadcast stays until it ends itself, or the next sample replaces or clears it.
    const bool stays =
        stream.codec == FourCC("SPU ") || stream.codec == FourCC("bdpg") || stream.codec == FourCC("dvbs");
    const int64_t longest = stays ? INT32_MAX : kUnknownDuration;
    const bool isLast = sample + 1 == stream.samples.size();
    const int64_t next = isLast ? start + longest : convert(stream.samples[sample + 1].time);
    // Text at 5000 with a successor at 5800 lasts 800 ms, but with one at 9000 only 2000. A disc's
    // picture would last the full 4000. A successor at the same time or earlier leaves 1 ms, and
    // the last sample gets the longest duration.
    return {start, std::clamp<int64_t>(next - start, 1, longest)};
}

SubtitleCueList CMKVImporter::ReadCues(const MatroskaStream& stream) {
    const bool isScript = stream.codec == FourCC("SSA ") || stream.codec == FourCC("ASS ");
    const auto& header = stream.entry.CodecPrivate;
    SSAScript script;
    SubtitleCueList cues;
    if (isScript) {
        // The script's header holds the styles that its events refer to, so it is parsed before
        // any sample.
        script = ParseSSAScript({reinterpret_cast<const char*>(header.data()), header.size()});
        cues.pictureHeight = script.pictureHeight;
    }
    for (size_t i = 0; i < stream.samples.size(); ++i) {
        const MatroskaSample& sample = stream.samples[i];
        const auto bytes = matroska_->ReadFrame(stream, sample.position, sample.size);
        // An unreadable or empty sample makes no cue, but its time still limits the one before it,
        // since GetSubtitleTime looks only at the sample list.
        if (bytes.empty()) continue;
        // This is a view of bytes that are valid only until the next ReadFrame, so it must be used
        // up within this pass.
        const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        const SubtitleTime time = GetSubtitleTime(stream, i);
        if (isScript)
            AddSSAEvent(text, script.styles, time.start, time.start + time.duration, cues);
        else
            cues.AddCue(text, time.start, time.start + time.duration);
    }
    return cues;
}
