// Locations on disks that may be dead.
#pragma once

#include "core/files/TFSSpec.h"

/// As TFSSpec's constructor, but nobody asks the disk, so the folder may be missing.
TFSSpec LocateUnseen(const std::string& pathOrURL);
