// The installed DivX decompressors and their versions, as decimal digits: 611 is 6.1.1.
#pragma once

#include "core/text/TCFString.h"
#include "movies/decode/Components.h"

namespace av {

/// The first version that decodes every stream.
inline constexpr int32_t kMinDivXVersion = 520;

/// The highest that is installed; 0 without one.
int32_t GetDivXDecoderVersion();
/// The oldest that is new enough; null without one.
Component FindDivXDecompressor();
/// "6.1.2", "5.2"
TCFString FormatComponentVersion(int32_t version);

}  // namespace av
