// The cover that players show for a converted movie.
#pragma once

#include "conversion/KavelAsset.h"

/// JPEG: the person's own picture in the shape of a poster, or the preview in a frame with the title above
/// it. Empty when there is nothing to make it of. Main thread.
std::vector<uint8_t> ComposeCoverArt(KavelAsset& item);
