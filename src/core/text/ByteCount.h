// Sizes as people read them.
#pragma once

#include "core/text/TCFString.h"

#include <cstdint>

/// "1.5 GB" in the person's language, kilobytes as whole numbers; small counts in bytes when allowed.
TCFString FormatByteCount(int64_t count, bool allowBytes = false, bool isBase1024 = false);
