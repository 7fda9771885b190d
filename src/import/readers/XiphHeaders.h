// The header packets of the Xiph codecs, as containers hold them and as sample descriptions carry them.
#pragma once

#include "core/ByteWriter.h"

#include <cstdint>
#include <span>
#include <vector>

using PacketList = std::vector<std::span<const uint8_t>>;

/// The packets behind their count less 1 and the sizes of all but the last. None when they don't fit.
PacketList SplitXiphPackets(std::span<const uint8_t> bytes);

// The 'XdxT' and 'wave' extensions of sample descriptions: atoms around the header packets. Empty when there
// are none. `serial` is the number of the logical stream.
std::vector<uint8_t> MakeTheoraCookie(const PacketList& packets, uint32_t serial);
std::vector<uint8_t> MakeVorbisCookie(const PacketList& packets, uint32_t serial, uint32_t firstDataPage = 0);
std::vector<uint8_t> MakeSpeexCookie(const PacketList& packets, uint32_t serial);
/// From the stream marker "fLaC" on.
std::vector<uint8_t> MakeFLACCookie(std::span<const uint8_t> header, uint32_t serial);
