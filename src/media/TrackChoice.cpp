#include "media/TrackChoice.h"

#include "core/AppPreferences.h"
#include "core/text/Languages.h"
#include "media/mpeg/StreamKinds.h"

#include <algorithm>
#include <tuple>

namespace {

bool IsForAll(const BasicAudioInfo& audio) {
    constexpr uint32_t kDescription = 'q' << 16 | 'a' << 8 | 'd';  // is no language, but broadcast as one
    return audio.kind < kAudioDescription && audio.language != kDescription;
}

/// The more, the fewer people want them without asking.
int GetRarity(const BasicSubtitleInfo& subtitle) {
    const bool isCaption = subtitle.codec == FourCC("c608") || subtitle.codec == FourCC("c708");
    if (isCaption || (subtitle.kind >= kSubtitlesForDeaf && subtitle.kind <= kChildrensSubtitlesForDeaf))
        return 1;
    return subtitle.kind >= kSubtitleCommentary ? 2 : subtitle.kind == kForcedSubtitles ? 3 : 0;
}

bool IsInLanguage(uint32_t language, int32_t preferred) {
    return language != 0 && int32_t(NormalizeLanguageCode(language)) == preferred;
}

template <class Track, class GetRank>
int32_t FindBest(std::span<const Track> tracks, GetRank getRank) {
    return tracks.empty() ? 0 : int32_t(std::ranges::max_element(tracks, {}, getRank) - tracks.begin());
}

}  // namespace

int32_t ChooseTrack(std::span<const BasicAudioInfo> tracks) {
    const int32_t language = GetPreferredAudioLanguage(), format = GetPreferredAudioFormat();
    return FindBest(tracks, [&](const BasicAudioInfo& audio) {
        const int32_t kind = AVStreamKindFromCodec(audio.GetFormat());
        return std::tuple(!audio.beginsLate, IsForAll(audio), IsInLanguage(audio.language, language),
                          audio.isDefault, kind == format);
    });
}

int32_t ChooseTrack(std::span<const BasicSubtitleInfo> tracks) {
    const int32_t own = GetPreferredSubtitlesLanguage(), language = own ? own : GetPreferredAudioLanguage();
    return FindBest(tracks, [&](const BasicSubtitleInfo& subtitle) {
        return std::tuple(subtitle.damagedFile.IsEmpty(), -GetRarity(subtitle),
                          IsInLanguage(subtitle.language, language), subtitle.isDefault);
    });
}

void ChooseTracks(BasicMovieInfo& info) {
    info.selectedAudio = ChooseTrack(info.GetAudio());
    info.selectedSubtitle = ChooseTrack(info.GetSubtitles());
}
