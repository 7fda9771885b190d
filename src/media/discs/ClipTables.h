// The tables of professional cameras' cards and of recorders' discs.
#pragma once

#include "core/files/TFSSpec.h"

#include <vector>

/// The clips that the tables in this folder name, whether they are there or not: an XDCAM card's
/// "MEDIAPRO.XML", or the tables in a P2 card's "CONTENTS" and in a "BDAV". Empty for other folders.
std::vector<TFSSpec> ReadClipTables(const TFSSpec& folder);
