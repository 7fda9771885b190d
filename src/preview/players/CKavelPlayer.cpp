#include "preview/players/CKavelPlayer.h"

#include "conversion/items/SourceDescriptions.h"
#include "core/MediaTime.h"
#include "core/Texts.h"
#include "import/atoms/PictureSize.h"
#include "ui/core/Utilities.h"

#include <cmath>

namespace {

void AppendTracks(platform::Menu& menu, const std::vector<TCFString>& names, OSType command) {
    if (!names.empty()) menu.AppendItem(platform::MenuItem::Separator());
    for (const TCFString& name : names) AppendMenuItemLeftToRight(menu, name, command++);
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
        const TCFString name = NameAudioTrack(item_.GetMovieInfo().audio[size_t(i)], GetAudioFormatName(i));
        names.push_back(name.IsEmpty() ? TCFString::Format(GetText(texts::kAudioTrackNumber), i + 1) : name);
    }
    return names;
}

std::vector<TCFString> CKavelPlayer::CopySubtitleTrackNames() const {
    std::vector<TCFString> names;
    for (int32_t i = 0; i < item_.GetSubtitleCount(); ++i)
        names.push_back(DescribeSubtitleEntry(item_.GetMovieInfo().subtitles[size_t(i)]));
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
