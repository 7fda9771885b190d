// The forms of H.264: units behind start codes (streams), units behind their lengths and the decoder
// configuration record 'avcC' (files). All answer empty when the input is malformed.
#pragma once

#include "media/bitstream/H264Headers.h"

#include <cstdint>
#include <span>
#include <vector>

/// Every parameter set of an 'avcC' record behind 00 00 00 01.
std::vector<uint8_t> ConvertAVCCToAnnexB(std::span<const uint8_t> avcC);

/// Lengths of 4 bytes become start codes; answers the length, 0 or less when malformed.
int64_t ConvertLength4NALsInPlace(std::span<uint8_t> bytes);
/// The same for lengths of 1 to 4 bytes.
std::vector<uint8_t> ConvertLengthPrefixedNALs(std::span<const uint8_t> bytes, int32_t prefixSize);

/// Units behind start codes get lengths of 4 bytes. Only slices, SEI and parameter sets stay: no delimiters,
/// end marks or filler.
std::vector<uint8_t> ConvertAnnexBToLengthPrefixed(std::span<const uint8_t> bytes);
/// The same with every unit; the bytes must begin with a start code.
std::vector<uint8_t> ConvertAnnexBToLengthPrefixedAll(std::span<const uint8_t> bytes);

/// An 'avcC' record of the parameter sets behind start codes.
std::vector<uint8_t> BuildAVCCFromAnnexB(std::span<const uint8_t> bytes);
/// The same with the sequence parameter set written again, so that changed elements are in it.
std::vector<uint8_t> BuildAVCCFromStreamInfo(const H264StreamInfo& info);

/// Puts a 'Jvt2' frame into plain start-code form in place; false when it has neither of the two forms.
bool PrepareJvt2Frame(std::span<uint8_t> bytes);
