#include "preview/players/CKavelPlayer.h"

#include "core/MediaTime.h"
#include "core/Texts.h"
#include "core/text/Languages.h"
#include "import/FormatNames.h"
#include "import/atoms/PictureSize.h"

#include <cmath>

namespace {

/// "German (commentary), AAC"; the plain name with the track's number when nothing is known.
TCFString NameTrack(uint32_t languageCode, const TCFString& kind, const TCFString& format, TextID plain,
                    int32_t index) {
    TCFString name = CopyLanguageDisplayName(languageCode);
    if (!name.IsEmpty() && !kind.IsEmpty()) name += " (" + kind + ")";
    if (!format.IsEmpty()) name += name.IsEmpty() ? format : ", " + format;
    return name.IsEmpty() ? TCFString::Format(GetText(plain), index + 1) : name;
}

void AppendTracks(platform::Menu& menu, const std::vector<TCFString>& names, OSType command) {
    if (!names.empty()) menu.AppendItem(platform::MenuItem::Separator());
    for (const TCFString& name : names)
        menu.AppendItem({.text = name.GetUTF8CString(), .commandID = command++});
}

void MarkTrack(platform::Menu& menu, OSType firstCommand, int32_t count, int32_t selected) {
    for (int32_t i = 0; i < count; ++i)
        menu.ChangeCommand(firstCommand + OSType(i),
                           [&](platform::MenuItem& item) { item.isChecked = i == selected; });
}

}  // namespace

int32_t CKavelPlayer::GetFrameDuration() const {
    const double rate = item_.GetMovieInfo().video.frameRate;
    return int32_t(std::lround(kTicksPerSecond / (rate > 0.01 ? rate : 25)));
}

PlayerStreamInfo CKavelPlayer::GetItemStreamInfo() const {
    const FittedSize size = FitPictureSize(item_.GetMovieInfo().video, 0, 0, 0);
    return {size.width, size.height, size.width > 0 ? double(size.height) / size.width : 0,
            GetFrameDuration()};
}

void CKavelPlayer::SelectAudioTrack(int32_t index) {
    if (index < 0 || index >= item_.GetAudioTrackCount() || index == GetSelectedAudioTrack()) return;
    item_.SelectAudioTrack(index);
    AudioTrackChanged();
}

void CKavelPlayer::SelectSubtitle(int32_t index) {
    const int32_t before = GetSelectedSubtitle();
    item_.SelectSubtitle(index);
    if (GetSelectedSubtitle() != before) SubtitleChanged();
}

std::vector<TCFString> CKavelPlayer::CopyAudioTrackNames() const {
    std::vector<TCFString> names;
    for (int32_t i = 0; i < item_.GetAudioTrackCount(); ++i) {
        const BasicAudioInfo& track = item_.GetMovieInfo().audio[size_t(i)];
        names.push_back(NameTrack(track.language, CopyTrackKindLabel(track.kind, false),
                                  GetAudioFormatName(i), texts::kAudioTrackNumber, i));
    }
    return names;
}

std::vector<TCFString> CKavelPlayer::CopySubtitleTrackNames() const {
    std::vector<TCFString> names;
    for (int32_t i = 0; i < item_.GetSubtitleCount(); ++i) {
        const BasicSubtitleInfo& track = item_.GetMovieInfo().subtitles[size_t(i)];
        names.push_back(NameTrack(track.language, CopyTrackKindLabel(track.kind, true),
                                  GetSubtitleFormatName(i), texts::kSubtitleTrackNumber, i));
    }
    return names;
}

void CKavelPlayer::BuildAudioMenu(platform::Menu& menu) const {
    AppendTracks(menu, CopyAudioTrackNames(), kCommandFirstAudioTrack);
    UpdateAudioMenuMarks(menu);
}

void CKavelPlayer::BuildSubtitleMenu(platform::Menu& menu) const {
    AppendTracks(menu, CopySubtitleTrackNames(), kCommandFirstSubtitle);
    UpdateSubtitleMenuMarks(menu);
}

void CKavelPlayer::UpdateAudioMenuMarks(platform::Menu& menu) const {
    MarkTrack(menu, kCommandFirstAudioTrack, item_.GetAudioTrackCount(), GetSelectedAudioTrack());
}

void CKavelPlayer::UpdateSubtitleMenuMarks(platform::Menu& menu) const {
    MarkTrack(menu, kCommandFirstSubtitle, item_.GetSubtitleCount(), GetSelectedSubtitle());
    menu.ChangeItem(1, [&](platform::MenuItem& item) { item.isChecked = GetSelectedSubtitle() < 0; });
}
