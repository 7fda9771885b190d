// Raw DV streams and DV inside movies.
#pragma once

#include "core/TFSSpec.h"

/// By the file's name and its first frame.
bool IsDVFile(const TFSSpec& source);
