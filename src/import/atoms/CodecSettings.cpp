/*
 * Turns settings that come as text or as pairs into the binary forms that codecs take. Parameter
 * sets in a session description are cut at commas, decoded from Base64 and joined behind start
 * codes; pairs of type and value become a flat atom container.
 */
#include "import/atoms/CodecSettings.h"

#include "core/ByteWriter.h"
#include "platform/base/Base64.h"

#include <algorithm>

namespace {

/// Announcements are wrapped and padded in all kinds of ways; only the letters count.
std::vector<uint8_t> DecodeLoosely(std::string_view text) {
    std::string letters;
    std::ranges::copy_if(text, std::back_inserter(letters), [](char c) {
        return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '+' ||
               c == '/';
    });
    // One letter beyond a multiple of four carries only 6 bits, no whole byte, and is dropped. The
    // rest is padded anew: 6 letters get two '='.
    if (letters.size() % 4 == 1) letters.pop_back();
    letters.resize((letters.size() + 3) / 4 * 4, '=');
    return platform::DecodeBase64(letters).value_or(std::vector<uint8_t>());
}

}  // namespace

std::vector<uint8_t> SpropParameterSetsToAnnexB(std::string_view text) {
    constexpr std::string_view kName = "sprop-parameter-sets=";
    const size_t start = text.find(kName);
    if (start == std::string_view::npos) return {};
    text.remove_prefix(start + kName.size());
    ByteWriter sets;
    for (;;) {
        const auto end = std::ranges::find_if(
            text, [](char c) { return c == ',' || c == ';' || uint8_t(c) < 0x20 || uint8_t(c) >= 0x80; });
        const auto length = size_t(end - text.begin());
        if (length == 0) break;
        sets.BE32(1).Bytes(DecodeLoosely(text.substr(0, length)));
        if (end == text.end() || *end != ',') break;
        text.remove_prefix(length + 1);
    }
    return sets.Take();
}

Handle BuildSettingsAtomContainer(std::span<const std::pair<OSType, uint32_t>> settings) {
    constexpr uint32_t kFirst = 1, kAtom = 24;
    const auto count = uint32_t(settings.size());
    ByteWriter out;
    // The root's size counts its own 20 bytes and 24 for each setting, but not the 12 zeros in
    // front: two settings give 68.
    out.Zeros(12).BE32(20 + kAtom * count).BE32(FourCC("sean")).BE32(kFirst).BE32(count).BE32(0);
    for (const auto& [type, value] : settings)
        out.BE32(kAtom).BE32(type).BE32(kFirst).BE32(0).BE32(0).BE32(value);
    return Handle(out.Take());
}
