/*
 * Collects the installed decompressors in a map sorted by decimal version, so that the newest is
 * the last key and the oldest acceptable one is a lower bound. Each query searches again.
 */
#include "Lib/AV/codecs/DecompressorVersions.h"

#include <map>

namespace av {
namespace {

/// Newer decompressors keep their digits in the upper four nibbles.
int32_t GetDecimalVersion(uint32_t version) {
    // Smaller values are taken as they are. 0x06110000 is above the limit, and its nibbles 0, 6,
    // 1, 1 give 611.
    if (version <= 0x51FFFFF) return int32_t(version);
    int32_t decimal = 0;
    for (int shift = 28; shift >= 16; shift -= 4) decimal = decimal * 10 + int32_t(version >> shift & 15);
    return decimal;
}

std::map<int32_t, Component> FindDecompressorsByVersion() {
    std::map<int32_t, Component> found;
    // Of two components with the same version, the first found stays, since emplace doesn't
    // replace.
    for (Component next = nullptr;
         (next = FindNextComponent(next, {FourCC("imdc"), FourCC("DX50"), FourCC("DARC")}));)
        found.emplace(GetDecimalVersion(next->version), next);
    return found;
}

}  // namespace

int32_t GetDivXDecoderVersion() {
    const auto found = FindDecompressorsByVersion();
    return found.empty() ? 0 : found.rbegin()->first;
}

Component FindDivXDecompressor() {
    const auto found = FindDecompressorsByVersion();
    const auto oldest = found.lower_bound(kMinDivXVersion);
    return oldest == found.end() ? nullptr : oldest->second;
}

TCFString FormatComponentVersion(int32_t version) {
    // 611 gives "6.1.1"; 520 gives "5.2", as a last digit of 0 is left out.
    std::string text = std::to_string(version / 100) + "." + std::to_string(version / 10 % 10);
    if (version % 10 != 0) text += "." + std::to_string(version % 10);
    return text;
}

}  // namespace av
