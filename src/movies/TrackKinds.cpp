#include "movies/TrackKinds.h"

#include "core/Errors.h"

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
