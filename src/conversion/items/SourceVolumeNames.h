// Names for cameras and card readers in menus: as short as they can be and still differ.
#pragma once

#include "core/files/TFSSpec.h"
#include "core/text/TCFString.h"
#include "media/sources/FileIdentity.h"

#include <vector>

/// One name for each volume, in their order.
std::vector<TCFString> BuildDistinctDisplayNames(const std::vector<TFSSpec>& volumes);
std::vector<TCFString> BuildDistinctDisplayNames(const std::vector<SourceDeviceNames>& devices);
