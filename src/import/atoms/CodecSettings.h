// What codecs are told besides their data.
#pragma once

#include "core/Handle.h"
#include "core/Status.h"

#include <span>
#include <string_view>
#include <utility>
#include <vector>

/// The H.264 parameter sets that a session description (SDP) announces, each behind a start code; empty when
/// it has none.
std::vector<uint8_t> SpropParameterSetsToAnnexB(std::string_view sessionDescription);

/// QuickTime's container for a component's settings: types and values, in this order.
Handle BuildSettingsAtomContainer(std::span<const std::pair<OSType, uint32_t>> settings);
