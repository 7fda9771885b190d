/*
 * Builds the tracks of a reader's movie from lists of sample references. Samples go into the media
 * first, and then an edit places them in the movie, behind an empty segment if they begin later.
 * The video has to be inserted before the audio, because the audio's length is judged by where the
 * video ends. Starts and sample durations are in the media's time scale, while edits are in the
 * movie's, so times are converted on the way. Subtitle pictures are first collected in a
 * SubtitlePictureList, which closes the gaps between them.
 */
#include "import/readers/MovieTracks.h"

#include "core/Errors.h"
#include "core/text/Languages.h"
#include "media/mp4/SampleDescription.h"
#include "movies/TimeScale.h"

#include <algorithm>

namespace {

int64_t ToMovieTime(const Track& track, int64_t mediaTime) {
    const int64_t time = ConvertTime(mediaTime, track.GetMedia().GetTimeScale(),
                                     track.GetMovie().GetTimeScale(), Rounding::kDown);
    if (time > int64_t(1) << 40) ThrowLException(kErrNoUsableStream);  // decades
    return time;
}

// Where the movie's video ends, in the media's time scale; none without video.
std::optional<int64_t> GetVideoEnd(const Track& track) {
    const Track* video = track.GetMovie().FindTrack(kVideoTrackID);
    if (!video || !video->HasMedia() || video->GetMedia().GetDuration() <= 0) return std::nullopt;
    const Media& media = video->GetMedia();
    const auto& edits = video->GetEdits();
    // An empty first edit delays the video. Its duration is in the movie's time scale, unlike the
    // media's duration, so the two are converted separately.
    const int64_t gap = !edits.empty() && edits[0].IsEmpty() ? edits[0].duration : 0;
    const int64_t scale = track.GetMedia().GetTimeScale();
    const int64_t length = ConvertTime(media.GetDuration(), media.GetTimeScale(), scale, Rounding::kDown);
    // The cap leaves room to add the gap without overflow.
    return std::min(length, INT64_MAX / 4) +
           ConvertTime(gap, track.GetMovie().GetTimeScale(), scale, Rounding::kDown);
}

void AddSamples(Media& media, const TrackSamples& samples, Handle description) {
    const std::span references(samples.references);
    const std::span offsets(samples.displayOffsets);
    size_t first = 0;
    const auto addUpTo = [&](size_t end) {
        const size_t count = end - first;
        media.AddSampleReferences(references.subspan(first, count), description,
                                  offsets.empty() ? offsets : offsets.subspan(first, count));
        first = end;
    };
    // Samples are added in runs that share a description. With 10 samples and changes at 0 and 4,
    // the first change just replaces the description passed in, samples 0 to 3 are added with it,
    // and the second change serves samples 4 to 9.
    for (const auto& [start, changed] : samples.changes) {
        if (start > first) addUpTo(start);
        description = changed;
    }
    addUpTo(references.size());
}

// Behind the video a long step may be a pause, with more audio behind it. Else it is a wrong timestamp, and
// the audio ends there.
int64_t GetAudioLength(const TrackSamples& samples, int64_t videoEnd, int32_t timeScale) {
    const int64_t maxStep = 2 * int64_t(timeScale), maxPause = 600 * int64_t(timeScale);
    int64_t rest = 0;  // without the steps
    for (const SampleReference& run : samples.references)
        if (run.duration <= maxStep) rest += int64_t(run.duration) * run.count;
    // A step of more than 2 seconds is wrong if it exceeds 600 seconds or if less than a second of
    // ordinary audio is left behind it. `rest` holds that remainder and shrinks as the loop below
    // advances.
    const auto isWrong = [&](int64_t step) {
        return step > maxStep && (step > maxPause || rest < timeScale);
    };
    // A negative end means that the audio begins behind the video. That distance is judged like a
    // step within the audio.
    if (isWrong(-videoEnd)) return 0;
    int64_t end = 0;
    for (const SampleReference& run : samples.references) {
        const int64_t next = end + int64_t(run.duration) * run.count;
        // With a time scale of 1000, video to 60000 and audio to 59000, a step of 5000 reaches
        // 64000. If `rest` is 500, the audio ends at 60000; if it is 30000, the step is kept as a
        // pause.
        if (next > videoEnd && isWrong(run.duration)) return std::max(end, videoEnd);
        if (run.duration <= maxStep) rest -= next - end;
        end = next;
    }
    return end;
}

}  // namespace

// Raises the offsets by the most negative one, which keeps the order and distances of the
// pictures. Durations of 10 with offsets 0, 10 and -10 show pictures at 0, 20 and 10; the offsets
// become 10, 20 and 0. The answer is the first time before the shift, here 0. Each reference must
// stand for one sample, since its count isn't looked at.
int64_t ShiftDisplayOffsets(TrackSamples& samples) {
    if (samples.displayOffsets.empty()) return 0;
    int64_t time = 0, firstShown = INT64_MAX, least = 0;
    for (size_t i = 0; i < samples.references.size(); ++i) {
        firstShown = std::min(firstShown, time + samples.displayOffsets[i]);
        least = std::min(least, samples.displayOffsets[i]);
        time += samples.references[i].duration;
    }
    for (int64_t& offset : samples.displayOffsets) offset -= least;
    return std::max<int64_t>(firstShown, 0);
}

void InsertVideo(Track& track, const TrackSamples& samples, const Handle& description, int64_t start) {
    Media& media = track.GetMedia();
    AddSamples(media, samples, description);
    if (samples.IsEmpty()) return;
    const int64_t movieStart = ToMovieTime(track, start);
    if (movieStart > 0) track.InsertEmptySegment(0, movieStart);
    // Begins at the first time shown instead of 0, so that the shift of the display offsets
    // doesn't delay the picture.
    track.InsertMedia(movieStart, media.GetDisplayStartTime(), media.GetDisplayDuration());
}

void InsertAudio(Track& track, const TrackSamples& samples, const Handle& description, int64_t start) {
    Media& media = track.GetMedia();
    AddSamples(media, samples, description);
    // The end is made relative to the audio's start. Without video it is so far off that no step
    // lies behind it, and half the range leaves room for a negative start.
    const int64_t videoEnd = GetVideoEnd(track).value_or(INT64_MAX / 2) - start;
    const int64_t length = GetAudioLength(samples, videoEnd, media.GetTimeScale());
    if (length <= 0) return;
    const int64_t movieStart = ToMovieTime(track, start);
    if (movieStart > 0) track.InsertEmptySegment(0, movieStart);
    // A start before 0 is moved to 0, with the audio in full length.
    track.InsertMedia(std::max<int64_t>(movieStart, 0), 0, length);
}

bool LeavesTimeForPackets(int64_t span, size_t packetCount, int64_t packetLength) {
    // A quarter of the needed time is enough. 101 packets of 1024 need a span of at least 100 *
    // 1024 / 4 = 25600.
    return packetCount < 2 || span >= int64_t(packetCount - 1) * packetLength / 4;
}

int GetBytesBeforeFrame(const Handle& description) {
    return SampleDescriptionReader(description.GetBytes()).GetFormat() == FourCC("XiTh") ? 1 : 0;
}

void CutAtVideoEnd(Track& track) {
    const Track* video = track.GetMovie().FindTrack(kVideoTrackID);
    const int64_t end = video ? video->GetDuration() : 0;
    if (end > 0 && track.GetDuration() > end) track.DeleteSegment(end, track.GetDuration() - end);
}

PictureSize GetPictureSize(const Movie& movie) {
    const Rect box = movie.GetBox();
    if (box.IsEmpty()) return {};
    return {std::min<int>(box.GetWidth(), INT16_MAX), std::min<int>(box.GetHeight(), INT16_MAX)};
}

Track& NewSubtitlePictureTrack(Movie& movie, uint32_t id, uint32_t language, int32_t timeScale,
                               DataReference data) {
    constexpr int16_t kStraightAlpha = 0x100;
    const PictureSize size = GetPictureSize(movie);
    Track& track = movie.NewTrack(size.width, size.height, 0, id);
    // In QuickTime a lower layer lies further in front, so this one covers a video in layer 0.
    track.SetLayer(-1);
    Media& media = track.NewMedia(FourCC("vide"), timeScale, std::move(data));
    media.SetLanguage(ISO639ToQuickTimeLanguage(language));
    media.SetGraphicsMode(kStraightAlpha);
    return track;
}

void InsertSubtitlePictures(Track& track, const SubtitlePictureList& pictures, const Handle& description) {
    Media& media = track.GetMedia();
    media.AddSampleReferences(pictures.GetReferences(), description);
    if (media.GetDuration() > 0)
        track.InsertMedia(ToMovieTime(track, pictures.GetStart()), 0, media.GetDuration());
}

// Takes time off the back, through several pictures if need be. Given pictures at 0 to 1000 and
// 1000 to 3000, an end of 500 removes the second and cuts the first to 500.
void SubtitlePictureList::ShortenTo(int64_t end) {
    while (!references_.empty() && end_ > end) {
        SampleReference& last = references_.back();
        const int64_t kept = std::max<int64_t>(last.duration - (end_ - end), 0);
        end_ -= last.duration - kept;
        last.duration = int32_t(kept);
        if (kept == 0) references_.pop_back();
    }
}

void SubtitlePictureList::Add(int64_t offset, int64_t size, int64_t start, int64_t duration) {
    if (offset < 0 || size < 1 || size > INT32_MAX || start < 0 || duration < 1) return;
    ShortenTo(start);
    // The list is also empty again when the new picture begins no later than the first one did;
    // the start then moves to the new picture.
    if (references_.empty()) start_ = end_ = start;
    // A gap means that ShortenTo cut nothing, so the last reference is a picture and not a filler.
    if (const int64_t gap = start - end_; gap > 0) {
        SampleReference& last = references_.back();
        const int64_t wanted = std::max<int64_t>(second_ - last.duration, 0);
        // The picture is extended to a second, or over the whole gap if the filler would last less
        // than a second. With a second of 1000 and a picture of 400, a gap of 1200 is swallowed
        // whole, while one of 2000 gives 600 to the picture and 1400 to the filler.
        const int64_t longer = gap < second_ + wanted ? gap : wanted;
        last.duration += int32_t(longer);
        const int64_t filler = std::min<int64_t>(gap - longer, INT32_MAX);
        if (filler > 0) references_.push_back({.offset = 0, .size = 1, .duration = int32_t(filler)});
    }
    duration = std::min<int64_t>(duration, INT32_MAX);
    references_.push_back({.offset = offset, .size = int32_t(size), .duration = int32_t(duration)});
    end_ = start + duration;
}
