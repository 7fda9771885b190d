// What an alias tells without looking for its item.
#pragma once

#include "core/files/TFSSpec.h"

/// The location that it was made of, whatever is there now; invalid when the bytes are no alias.
TFSSpec GetPlaceOfAlias(std::span<const uint8_t> alias);
