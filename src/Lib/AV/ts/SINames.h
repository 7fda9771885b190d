// The names of what service information only numbers.
#pragma once

#include "Lib/AV/ts/PMTStreams.h"

#include <string>

namespace av {

std::string GetTableIDName(uint8_t tableID);
/// Without the systems tags 0x02 to 0x2A have no names, as in tables that use these numbers otherwise.
std::string GetDescriptorTagName(uint8_t tag, bool systemsTags = true);
/// Registrations and other descriptors of the stream and its program say more than the type.
std::string GetStreamTypeDescription(int streamType, std::span<const DescriptorView> ofStream = {},
                                     std::span<const DescriptorView> ofProgram = {});
std::string GetStreamKindName(uint32_t streamFormatKey);
std::string GetGenreName(uint8_t code);  // ATSC A/65

/// What the codes of delivery system descriptors (EN 300 468) mean.
enum class DeliverySystemKind { kSatellite, kTerrestrial, kCable };
std::string GetFECName(int code, DeliverySystemKind kind);
std::string GetOuterFECName(int code);
std::string GetPolarizationName(int code);
std::string GetModulationName(int code, DeliverySystemKind kind);
std::string GetModulationSystemName(int code);
std::string GetHierarchyName(int code);
std::string GetGuardIntervalName(int code);
std::string GetTransmissionModeName(int code);
int BandwidthCodeToMHz(int code);

}  // namespace av
