#include "encoder/dialogs/PresetPopup.h"

#include "Lib/YouTube/YouTubeService.h"
#include "core/Texts.h"
#include "encoder/presets/PresetStore.h"
#include "encoder/presets/Presets.h"

namespace {

constexpr platform::Key<int32_t> kPresetCode{FourCC("Pset")};

void AppendItem(const CHIView& popup, const TCFString& text, int32_t code, bool isHidden = false) {
    platform::MenuItem item{.text = text.GetUTF8CString(), .isHidden = isHidden};
    item.data.Set(kPresetCode, code);
    popup.GetMenuRef().AppendItem(std::move(item));
}

}  // namespace

void AppendPresetItems(const CHIView& popup, const std::vector<KavelSettings>& presets) {
    const bool hasVideoService = IsVideoServiceSetUp();
    for (const KavelSettings& preset : presets)
        AppendItem(popup, preset.name, preset.code, IsVideoSharingPreset(preset) && !hasVideoService);
}

void FillPresetPopup(const CHIView& popup, bool withCustomItem) {
    platform::Menu& menu = popup.GetMenuRef();
    const std::vector<KavelSettings> custom = GetCustomPresets();
    menu.DeleteItems();
    AppendPresetItems(popup, GetBuiltInPresets());
    if (withCustomItem || !custom.empty()) menu.AppendItem(platform::MenuItem::Separator());
    AppendPresetItems(popup, custom);
    if (withCustomItem) AppendItem(popup, GetText(texts::kCustomFormatItem), kOpenCustomPresetDialog);
}

void ShowPreset(const CHIView& popup, int32_t code) {
    const platform::Menu& menu = popup.GetMenuRef();
    for (int item = 1; item <= menu.CountItems(); ++item) {
        if (code != 0 && menu.GetItem(item).data.Get(kPresetCode) == code) return popup.SetValue(item);
    }
}

int32_t GetShownPreset(const CHIView& popup) {
    return popup.GetMenuRef().GetItem(popup.GetValue()).data.Get(kPresetCode);
}
