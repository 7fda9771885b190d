// Vorbis in AVI files keeps its header packets in one of four forms.
#pragma once

#include "import/readers/XiphHeaders.h"

#include <optional>

/// The number of the logical stream whose Ogg page the bytes begin with.
std::optional<uint32_t> GetOggSerial(std::span<const uint8_t> bytes);

/// From Ogg pages, from packets behind 16-bit or 32-bit lengths, or from laced packets. Empty without
/// headers.
std::vector<uint8_t> MakeVorbisCookieOfAnyForm(std::span<const uint8_t> bytes, uint32_t serial);
