// The way into the preview and back to the list.
#pragma once

#include "ui/core/CHIView.h"

class KavelAssetGroup;
class TTableView;

/// In the menu bar; the preview fills and enables them.
constexpr int kAudioMenuID = 135, kSubtitleMenuID = 140;
constexpr OSType kCommandLouder = FourCC("Mvo+"), kCommandSofter = FourCC("Mvo-"),
                 kCommandMute = FourCC("Mvom"), kCommandSubtitlesOff = FourCC("SbOf");

/// Shows the row's first item below the dashboard, and returns when the person has closed the preview. Cuts
/// and chosen tracks are in the items by then, and the group may have lost some or all of them. Whoever calls
/// keeps the group alive and unchanged meanwhile.
void OpenPlayerWindow(KavelAssetGroup& group, WindowRef window, const CHIView& dashboard, int row,
                      TTableView& table);
