// Text in the 8-unit code of ARIB STD-B24, as Japanese and Latin-American broadcasts have it in their
// captions and service information.
#pragma once

#include "Lib/AV/ts/StreamEntry.h"

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace av {

/// The character sets that are designated at the beginning. Japanese captions of ordinary broadcasts begin as
/// service information does, those of one-segment broadcasts in a way of their own.
enum ARIBCodeType : int32_t { kARIBJapanese = 0, kARIBLatin = 1, kARIBMobileCaptions = 2 };

struct ARIBColorRun {
    size_t start, length;  // in the text
    uint32_t color;        // 0xRRGGBB
    bool operator==(const ARIBColorRun&) const = default;
};

struct ARIBText {
    std::u16string text;
    std::vector<ARIBColorRun> runs;  // they cover it
};

ARIBText AVARIBTextDecoder(std::span<const uint8_t> bytes, ARIBCodeType type, bool dropsPrivateUse = false);
/// Of Japanese captions, by the data component that the program map names.
constexpr ARIBCodeType GetJapaneseCaptionType(int32_t dataComponent) {
    return dataComponent == kARIBCaptionComponent ? kARIBJapanese : kARIBMobileCaptions;
}
/// For captions that haven't told their language: that type, or Latin.
ARIBCodeType GuessARIBCodeType(std::span<const uint8_t> bytes, ARIBCodeType japanese = kARIBMobileCaptions);

}  // namespace av
