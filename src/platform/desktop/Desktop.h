// The launcher and the file manager. Nothing here waits for another program.
#pragma once

#include "platform/graphics/Image.h"

#include <optional>
#include <string>

namespace platform {

/// Whether this is GNOME with an X server that draws for every screen. Where it may scale by fractions, it
/// stretches what that draws.
bool IsGnomeWithSharpX();

/// How much larger than usual GNOME's texts are; else 1.
double GetGnomeTextScale();

/// How much larger Xfce's own programs are drawn, which the toolkit doesn't know; 1 on other desktops.
double GetXfceScale();

/// The icon of all our windows.
void SetApplicationIcon(const Image& icon);
/// Shown instead of it; no picture brings it back.
void SetLauncherImage(const Image& image);
/// The bar that docks draw on the program's icon, 0 to 1; nothing removes it.
void SetLauncherProgress(std::optional<double> fraction);

/// Opens the item's folder with the item selected; where no file manager can do that, just the folder.
void ShowInFileManager(const std::string& path);
/// With the program that the desktop has for it.
void OpenWithDesktop(const std::string& path);
/// The icon theme's picture for the item, `size` points wide at the screen's density.
Image GetFileIcon(const std::string& path, int size);

}  // namespace platform
