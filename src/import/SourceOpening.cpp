#include "import/SourceOpening.h"

#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "core/files/CBigFile.h"
#include "import/Artwork.h"
#include "import/FramePictures.h"
#include "import/VideoSizes.h"
#include "import/atoms/MovieHeaderRewrite.h"
#include "import/readers/COwnReader.h"
#include "import/subtitles/SubtitleFiles.h"
#include "media/mp4/Atoms.h"
#include "media/mp4/FragmentedFile.h"
#include "movies/MovieOpening.h"
#include "movies/Pauses.h"
#include "movies/TimeScale.h"
#include "movies/TrackKinds.h"

#include <algorithm>
#include <cmath>

namespace {

/// Audio tracks are versions of each other, and so are subtitles; hints for streaming servers are nothing to
/// play.
void FixUpOpenedMovieTracks(Movie& movie) {
    const std::set<const Track*> chapters = CollectChapterTracks(movie);
    Track *firstAudio = nullptr, *firstSubtitle = nullptr;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        Track& track = movie.GetTrack(i);
        if (!track.HasMedia()) continue;
        const OSType type = track.GetMedia().GetType();
        if (type == FourCC("gnrc")) {
            track.SetEnabled(false);
            track.SetUsage(0);
        } else if (type != FourCC("hint")) {
            track.SetUsage(track.GetUsage() | 0x0E);
        }
        const auto join = [&track](Track*& first) {
            if (first)
                track.MakeAlternateOf(*first);
            else
                first = &track;
        };
        if (type == FourCC("soun"))
            join(firstAudio);
        else if (IsSubtitleTrack(track, chapters))
            join(firstSubtitle);
    }
}

bool HasOnlyKeyFrames(const SampleTable& samples) {
    for (size_t i = 0; i < samples.GetEntryCount(); ++i)
        if (!samples.GetEntry(i).IsSync()) return false;
    return true;
}

/// Some writers mark no track as enabled, or only the first one, which may be a cover. Other players show the
/// film all the same. A cover would change its size; but editors put stills beside films that take turns with
/// them.
void EnableFilm(Movie& movie) {
    const std::set<const Track*> chapters = CollectChapterTracks(movie);
    std::vector<Track*> stills;
    Track* film = nullptr;
    int64_t stillTime = 0;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        Track& track = movie.GetTrack(i);
        if (!track.HasMedia() || track.GetMedia().GetType() != FourCC("vide") || chapters.contains(&track) ||
            IsSubtitleMedia(track.GetMedia()))
            continue;
        // Phones put the best shots of a film behind it, as large photos. Recordings of screens and time
        // lapses may have as few pictures, but most of those refer to others. Slides with a short film among
        // them last longer than that.
        const bool hasPhotos = film && IsSlideShow(track.GetMedia()) && !IsSlideShow(film->GetMedia()) &&
                               track.GetDuration() < 2 * film->GetDuration() &&
                               HasOnlyKeyFrames(track.GetMedia().GetSamples());
        if (track.GetMedia().GetSampleCount() <= 1 || hasPhotos) {
            stills.push_back(&track);
            if (track.IsEnabled()) stillTime = std::max(stillTime, track.GetDuration());
        } else if (!film || (track.IsEnabled() && !film->IsEnabled())) {
            film = &track;
        }
    }
    if (!film || (!film->IsEnabled() && stillTime > film->GetDuration() / 2)) return;
    film->SetEnabled(true);
    const std::vector<const Track*> turns = FindTurns(movie, *film);
    for (Track* still : stills) {
        const bool isFlash = still->GetDuration() < movie.GetTimeScale() / 10;
        if (isFlash || !std::ranges::count(turns, still)) still->SetEnabled(false);
    }
}

/// A recording of a stream may keep the sender's clock, and then all of its tracks begin hours into the
/// movie.
void RemoveEmptyStart(Movie& movie) {
    int64_t gap = INT64_MAX;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        const Track& track = movie.GetTrack(i);
        const OSType type = track.HasMedia() ? track.GetMedia().GetType() : 0;
        if (type != FourCC("vide") && type != FourCC("soun")) continue;
        const auto first = std::ranges::find_if_not(track.GetEdits(), &Edit::IsEmpty);
        if (first != track.GetEdits().end()) gap = std::min(gap, first->start);
    }
    if (gap == INT64_MAX || gap < movie.GetTimeScale()) return;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) movie.GetTrack(i).DeleteSegment(0, gap);
}

/// Of movie files that were joined end to end only the first is read.
void NoteJoinedFile(Movie& movie, const TFSSpec& source) {
    CBigFile file(source);
    file.OpenDataFork();
    if (!IsFollowedByMovieFile(file)) return;
    CFragmentedFile fragments(source);
    fragments.OpenDataFork();
    if (fragments.HoldsOneStream()) return;
    Movie::Damage damage = movie.GetDamage();
    damage.breaksOff = true;
    movie.SetDamage(damage);
}

/// They are there to be chosen, and end with the movie.
void AddSubtitleFiles(Movie& movie, const TFSSpec& source) {
    const int64_t duration = movie.GetDuration();
    for (SubtitleTrackSource& file : SubtitleFileImporter::Import(source)) {
        file.CheckEnd(double(duration) / movie.GetTimeScale(), GetMovieFrameRate(movie));
        Track* const track = BuildSubtitleTrack(movie, std::move(file));
        if (!track) continue;
        track->SetEnabled(false);
        if (duration > 0 && track->GetDuration() > duration) {
            track->DeleteSegment(duration, track->GetDuration() - duration);
        }
    }
}

/// By its header in the form of movie files. Null when the opener has to look at the file itself.
std::unique_ptr<Movie> OpenByRewrittenHeader(const TFSSpec& source) {
    const TCFString name = source.GetName();
    const auto hasName = [&](const char* extension) { return name.EndsWithNoCase(extension); };
    if (std::ranges::none_of(std::array{".mp4", ".m4v", ".mov", ".3gp", ".3g2"}, hasName)) return nullptr;
    try {
        CAtomTree header(ReadMovieAtomFromFile(source));
        RewriteMP4MovieHeader(header);
        return NewMovieForDataRefFromHandle(Handle(header.GetBytes()),
                                            DataReference::ForFile(source, DataReference::kSelfReference));
    } catch (const LException&) {
        return nullptr;
    }
}

OSStatus Open(const TFSSpec& source, std::unique_ptr<Movie>& movie) {
    constexpr int64_t kArtworkTicks = 6000;
    if (const OSStatus status = source.GetStatus()) return status;
    if (FindArtworkImage(source)) {
        movie = NewMovieFromImageFile(source, kArtworkTicks);
        return movie ? noErr : kErrNoUsableStream;
    }
    if (const std::unique_ptr<COwnReader> reader = COwnReader::ForSource(source)) {
        if (const OSStatus status = reader->Open(-1)) return status;
        return reader->BuildMovie(movie);
    }
    movie = OpenByRewrittenHeader(source);
    if (!movie) movie = NewMovieFromDataRef(DataReference::ForFile(source, DataReference::kSelfReference));
    if (!movie) return kErrNoUsableStream;
    NoteJoinedFile(*movie, source);
    EnableFilm(*movie);
    RemoveEmptyStart(*movie);
    CorrectVideoSizes(*movie);
    AddSubtitleFiles(*movie, source);
    FixUpOpenedMovieTracks(*movie);
    LeaveOutPauses(*movie);
    return noErr;
}

}  // namespace

OSStatus OpenMovieFromSource(const TFSSpec& source, std::unique_ptr<Movie>& movie) {
    movie = nullptr;
    OSStatus status;
    try {
        status = Open(source, movie);
    } catch (const LException& exception) {
        status = exception.GetCode();
    }
    if (status != noErr) movie = nullptr;
    return status == noErr && !movie ? kErrNoUsableStream : status;
}

TCGImage CopyMoviePosterImage(const Movie& movie, int64_t& time, int32_t maxWidth, int32_t maxHeight,
                              const std::function<bool()>& isCancelled) {
    const int64_t scale = movie.GetTimeScale();
    const int64_t start =
        std::clamp<int64_t>(ConvertTime(time, kTicksPerSecond, scale), 0, movie.GetDuration());
    const auto findNextKeyFrame = [&](int64_t after) {
        const int64_t next = movie.GetNextVideoSyncTime(ConvertTime(after, kReaderTimeScale, scale));
        // Its time is rounded, and a little too early would mean the key frame before it.
        return next < 0 ? next : ConvertTime(next, scale, kReaderTimeScale) + kReaderTimeScale / scale / 2;
    };
    const Poster poster = FindPoster(*FrameReader::Open(movie, MakePosterOptions()),
                                     {.time = ConvertTime(start, scale, kReaderTimeScale),
                                      .maxTries = 15,
                                      .step = kReaderTimeScale / 2,
                                      .findNextKeyFrame = findNextKeyFrame,
                                      .isBright = HasBrightColor,
                                      .maxWidth = maxWidth,
                                      .maxHeight = maxHeight,
                                      .isCancelled = isCancelled});
    if (poster.picture) time = poster.time / kReaderTimePerTick;
    return poster.picture;
}

std::unique_ptr<Movie> DuplicateMovie(const Movie& source) {
    return std::make_unique<Movie>(source);
}

bool IsMovieProtected(const Movie& movie) {
    return movie.IsProtected();
}

bool IsMovieAuthorized(const Movie& movie) {
    return !movie.IsProtected();
}

uint32_t GetMovieNoSaveFlag(const Movie& movie) {
    const Handle flag = movie.GetUserData(FourCC("nsav"));
    return flag.GetSize() == 4 ? ByteReader(flag.GetBytes()).BE32() : 0;
}
