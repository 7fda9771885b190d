#include "movies/TrackKinds.h"

#include "core/Status.h"
#include "media/mp4/SampleDescription.h"

#include <algorithm>
#include <map>

namespace {

/// When the tracks of a stream are shown, in the movie's time.
class ShownTimes {
public:
    /// Clocks are rounded, and audio has a frame more than is heard.
    explicit ShownTimes(const Movie& movie) : tolerance_(movie.GetTimeScale() / 10) {}

    bool IsFree(const Edit& edit) const {
        const int64_t tolerance = std::min(tolerance_, edit.duration / 2);
        const auto next = ends_.lower_bound(edit.start + tolerance);
        const bool isBeforeNext =
            next == ends_.end() || edit.start + edit.duration <= next->first + tolerance;
        return isBeforeNext && (next == ends_.begin() || std::prev(next)->second <= edit.start + tolerance);
    }
    void Add(const Track& track) {
        for (const Edit& edit : track.GetEdits())
            if (!edit.IsEmpty() && edit.duration > 0) ends_[edit.start] = edit.start + edit.duration;
    }

private:
    const int64_t tolerance_;
    std::map<int64_t, int64_t> ends_;  // by start
};

int64_t GetShownStart(const Track* track) {
    const auto first = std::ranges::find_if_not(track->GetEdits(), &Edit::IsEmpty);
    return first == track->GetEdits().end() ? 0 : first->start;
}

}  // namespace

std::set<const Track*> CollectChapterTracks(const Movie& movie) {
    std::set<const Track*> chapters;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i)
        for (const Track* track : movie.GetTrack(i).GetReferences(FourCC("chap"))) chapters.insert(track);
    return chapters;
}

bool IsSlideShow(const Media& media) {
    return media.GetSampleCount() <= std::max<int64_t>(media.GetDuration() / media.GetTimeScale(), 1);
}

bool IsSubtitleMedia(const Media& media) {
    return IsSubtitleMedia(media.GetType(), media.GetFormat());
}

bool IsSubtitleMedia(OSType type, OSType format) {
    constexpr OSType kPictureSubtitles[] = {FourCC("ASS "), FourCC("DXSA"), FourCC("DXSB"), FourCC("SPU "),
                                            FourCC("SRT "), FourCC("SSA "), FourCC("USF "), FourCC("XSUB"),
                                            FourCC("bdpg"), FourCC("dvbs"), FourCC("kate"), FourCC("spu "),
                                            FourCC("spub"), FourCC("xsub")};
    if (type == FourCC("clcp") || type == FourCC("sbtl")) return true;
    return type == FourCC("vide") && std::ranges::count(kPictureSubtitles, format);
}

bool IsSubtitleTrack(const Track& track, const std::set<const Track*>& chapterTracks) {
    if (!track.HasMedia()) return false;
    const Media& media = track.GetMedia();
    return IsSubtitleMedia(media) || (media.GetType() == FourCC("text") && !chapterTracks.contains(&track));
}

const Track* FindMainVideoTrack(const Movie& movie) {
    const std::set<const Track*> chapters = CollectChapterTracks(movie);
    const Track* main = nullptr;
    uint16_t maxWidth = 0, maxHeight = 0;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        const Track& track = movie.GetTrack(i);
        if (!track.IsEnabled() || !track.HasMedia() || track.GetMedia().GetType() != FourCC("vide")) continue;
        if (chapters.contains(&track) || IsSubtitleTrack(track, chapters)) continue;
        if (main && track.GetMedia().GetSampleCount() <= 1) continue;
        const Handle bytes = track.GetMedia().GetSampleDescription();
        const SampleDescriptionReader description(bytes.GetBytes());
        const uint16_t width = description.Get16(ImageField::kWidth),
                       height = description.Get16(ImageField::kHeight);
        if (!description.GetFormat() || !width || !height) continue;
        const bool replacesSlides = main && width >= maxWidth && height >= maxHeight &&
                                    IsSlideShow(main->GetMedia()) && !IsSlideShow(track.GetMedia());
        if (width <= maxWidth && height <= maxHeight && !replacesSlides) continue;
        main = &track;
        maxWidth = std::max(maxWidth, width);
        maxHeight = std::max(maxHeight, height);
    }
    return main;
}

std::vector<const Track*> FindTurns(const Movie& movie, const Track& track) {
    constexpr size_t kMaxTurns = 100;  // each holds its file open
    std::vector<const Track*> turns{&track};
    const Media& media = track.GetMedia();
    if (!track.IsEnabled() || media.GetSampleCount() == 0 || media.GetDemuxedStream() ||
        IsSubtitleTrack(track, {}))
        return turns;
    const std::set<const Track*> chapters = CollectChapterTracks(movie);
    ShownTimes times(movie);
    times.Add(track);
    for (size_t i = 0; i < movie.GetTrackCount() && turns.size() < kMaxTurns; ++i) {
        const Track& other = movie.GetTrack(i);
        if (&other == &track || !other.IsEnabled() || !other.HasMedia() || chapters.contains(&other))
            continue;
        const Media& otherMedia = other.GetMedia();
        if (otherMedia.GetType() != media.GetType() || IsSubtitleMedia(otherMedia) ||
            otherMedia.GetDemuxedStream() || otherMedia.GetSampleCount() == 0)
            continue;
        const auto isFree = [&](const Edit& edit) { return edit.IsEmpty() || times.IsFree(edit); };
        if (!std::ranges::all_of(other.GetEdits(), isFree)) continue;
        times.Add(other);
        turns.push_back(&other);
    }
    std::ranges::stable_sort(turns, {}, GetShownStart);
    return turns;
}
