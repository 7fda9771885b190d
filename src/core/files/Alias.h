// What an alias tells without looking for its item.
#pragma once

#include <cstdint>
#include <span>
#include <string>

/// Of the item that it was made of, whatever is there now; empty when the bytes are no alias.
std::string GetPathOfAlias(std::span<const uint8_t> alias);
