// An item's tracks as the items of a popup.
#pragma once

#include "conversion/items/KavelAsset.h"
#include "ui/core/CHIView.h"

/// The popups' items of track 0; before the subtitles stand "off" and a separator.
constexpr int kFirstAudioItem = 1, kFirstSubtitleItem = 3;

// Both select the item's choice.
void FillAudioMenu(const KavelAsset& item, const CHIView& popup);
void FillSubtitleMenu(const KavelAsset& item, const CHIView& popup);
