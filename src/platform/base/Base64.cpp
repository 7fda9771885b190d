#include "platform/base/Base64.h"

#include <algorithm>

namespace platform {

namespace {

constexpr std::string_view kLetters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

int ValueOf(char letter) {
    if (letter >= 'A' && letter <= 'Z') return letter - 'A';
    if (letter >= 'a' && letter <= 'z') return letter - 'a' + 26;
    if (letter >= '0' && letter <= '9') return letter - '0' + 52;
    return letter == '+' ? 62 : letter == '/' ? 63 : -1;
}

}  // namespace

std::string EncodeBase64(std::span<const uint8_t> bytes) {
    std::string result;
    result.reserve((bytes.size() + 2) / 3 * 4);
    for (size_t at = 0; at < bytes.size(); at += 3) {
        const size_t count = std::min<size_t>(3, bytes.size() - at);
        uint32_t group = 0;
        for (size_t i = 0; i < 3; ++i) group = group << 8 | (i < count ? bytes[at + i] : 0);
        for (size_t i = 0; i < 4; ++i) result += i <= count ? kLetters[group >> (18 - 6 * i) & 63] : '=';
    }
    return result;
}

std::optional<std::vector<uint8_t>> DecodeBase64(std::string_view text) {
    std::vector<uint8_t> result;
    result.reserve(text.size() / 4 * 3);
    uint32_t group = 0;
    int letters = 0, padding = 0;
    for (const char letter : text) {
        if (letter == ' ' || (letter >= '\t' && letter <= '\r')) continue;
        if (letter == '=') {
            ++padding;
            continue;
        }
        const int value = ValueOf(letter);
        if (value < 0 || padding) return std::nullopt;
        group = group << 6 | uint32_t(value);
        if (++letters % 4 == 0) {
            for (int shift : {16, 8, 0}) result.push_back(uint8_t(group >> shift));
        }
    }
    const int rest = letters % 4;
    if (rest == 1 || padding > 2 || (padding && (rest + padding) != 4)) return std::nullopt;
    if (rest >= 2) result.push_back(uint8_t(group >> (rest == 2 ? 4 : 10)));
    if (rest == 3) result.push_back(uint8_t(group >> 2));
    return result;
}

}  // namespace platform
