#include "app/panels/TrackMenus.h"

#include "conversion/items/SourceDescriptions.h"
#include "core/Texts.h"

#include <algorithm>

namespace {

/// The parts of a description keep their order when it holds a name in a right-to-left script.
void AppendMenuItemLeftToRight(platform::Menu& menu, const TCFString& text) {
    const auto mayRunLeftwards = [](char16_t unit) { return unit >= 0x0590; };  // from Hebrew on
    const TCFString mark = std::ranges::any_of(text.GetUTF16(), mayRunLeftwards) ? "\u200E" : "";
    menu.AppendItem({.text = (mark + text).GetUTF8CString()});
}

}  // namespace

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
