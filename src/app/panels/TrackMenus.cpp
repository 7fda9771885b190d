#include "app/panels/TrackMenus.h"

#include "conversion/items/SourceDescriptions.h"
#include "core/Texts.h"
#include "ui/core/Utilities.h"

#include <algorithm>

void FillAudioMenu(const KavelAsset& item, const CHIView& popup) {
    platform::Menu& menu = popup.GetMenuRef();
    menu.DeleteItems();
    if (item.GetAudioTrackCount() == 0) AppendMenuItemLeftToRight(menu, GetText(texts::kNoTrack));
    for (size_t i = 0; i < size_t(item.GetAudioTrackCount()); ++i)
        AppendMenuItemLeftToRight(menu, DescribeAudioEntry(item.GetMovieInfo().audio[i]));
    popup.SetValue(std::max(0, item.GetSelectedAudioTrack()) + kFirstAudioItem);
}

void FillSubtitleMenu(const KavelAsset& item, const CHIView& popup) {
    platform::Menu& menu = popup.GetMenuRef();
    menu.DeleteItems();
    AppendMenuItemLeftToRight(menu,
                              GetText(item.GetSubtitleCount() > 0 ? texts::kSubtitlesOff : texts::kNoTrack));
    if (item.GetSubtitleCount() > 0) menu.AppendItem(platform::MenuItem::Separator());
    for (size_t i = 0; i < size_t(item.GetSubtitleCount()); ++i)
        AppendMenuItemLeftToRight(menu, DescribeSubtitleEntry(item.GetMovieInfo().subtitles[i]));
    popup.SetValue(item.GetSelectedSubtitle() < 0 ? 1 : item.GetSelectedSubtitle() + kFirstSubtitleItem);
}
