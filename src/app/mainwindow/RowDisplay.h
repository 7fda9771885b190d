// What the list and the info window both show of a row.
#pragma once

#include "conversion/items/KavelAssetGroup.h"
#include "core/text/TCFString.h"

/// "00:12:48", and for several items "00:12:48 (3 clips)".
TCFString DescribeRowLength(const KavelAssetGroup& row, double seconds);
/// Its preview picture; a placeholder until that is there, and for a row that has none.
TCGImage GetRowPicture(KavelAssetGroup& row);
/// The source; of a recording the folder that holds it.
TFSSpec GetShownLocation(const KavelAsset& item);
