// The readers behind ParsePropertyList.
#pragma once

#include "platform/base/PropertyList.h"

namespace platform {

std::optional<PropertyValue> ParseXMLPropertyList(std::span<const uint8_t> bytes);
std::optional<PropertyValue> ParseBinaryPropertyList(std::span<const uint8_t> bytes);

}  // namespace platform
