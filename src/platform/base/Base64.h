// Bytes as letters, for property lists, mail-like formats and web requests.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

std::string EncodeBase64(std::span<const uint8_t> bytes);
/// White space is skipped; nothing when the text is no Base64.
std::optional<std::vector<uint8_t>> DecodeBase64(std::string_view text);

}  // namespace platform
