#include "movies/TrackKinds.h"

#include "core/Errors.h"
#include "media/mp4/SampleDescription.h"

#include <algorithm>

std::set<const Track*> CollectChapterTracks(const Movie& movie) {
    std::set<const Track*> chapters;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i)
        for (const Track* track : movie.GetTrack(i).GetReferences(FourCC("chap"))) chapters.insert(track);
    return chapters;
}

bool IsSubtitleMedia(const Media& media) {
    constexpr OSType kPictureSubtitles[] = {FourCC("ASS "), FourCC("DXSA"), FourCC("DXSB"), FourCC("SPU "),
                                            FourCC("SRT "), FourCC("SSA "), FourCC("USF "), FourCC("XSUB"),
                                            FourCC("bdpg"), FourCC("dvbs"), FourCC("kate"), FourCC("spu "),
                                            FourCC("spub"), FourCC("xsub")};
    if (media.GetType() == FourCC("clcp") || media.GetType() == FourCC("sbtl")) return true;
    return media.GetType() == FourCC("vide") && std::ranges::count(kPictureSubtitles, media.GetFormat());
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
        if (!description.GetFormat() || !width || !height || (width <= maxWidth && height <= maxHeight))
            continue;
        main = &track;
        maxWidth = std::max(maxWidth, width);
        maxHeight = std::max(maxHeight, height);
    }
    return main;
}
