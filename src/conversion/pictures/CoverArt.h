// The cover that players show for a converted movie.
#pragma once

#include "conversion/items/KavelAsset.h"

/// A JPEG, or a film's own PNG or BMP, from a thread of its own; no bytes when the item has no picture.
using CoverArtTask = BackgroundTask<std::vector<uint8_t>>;

/// The item's own thumbnail as a poster, else the cover that its file has, else its preview picture in a
/// frame with its title. A job that reads the item from its start passes its frame procedure, which may be
/// set so as to get that picture.
std::unique_ptr<CoverArtTask> ComposeCoverArt(const KavelAsset& item, KavelFrameProc* frameProc);
