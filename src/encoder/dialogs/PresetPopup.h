// The popup of presets in a row of the list.
#pragma once

#include "contract/KavelEncoder.h"
#include "ui/core/CHIView.h"

/// One item for each, in their order. Those for the video service are hidden while no server of it is named.
void AppendPresetItems(const CHIView& popup, const std::vector<KavelSettings>& presets);
/// The built-in presets, the person's own, and if wanted the item that opens the custom dialog.
void FillPresetPopup(const CHIView& popup, bool withCustomItem);
/// Nothing for an unknown code.
void ShowPreset(const CHIView& popup, int32_t code);
int32_t GetShownPreset(const CHIView& popup);
