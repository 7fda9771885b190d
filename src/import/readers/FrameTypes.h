// Tells key frames from others by the first bytes of a picture, for containers that don't say or say it
// wrong.
#pragma once

#include "media/bitstream/H264Headers.h"
#include "media/bitstream/VC1Headers.h"

#include <optional>

enum class FrameType {
    kUnknown,
    kHeaders,  // begins with a sequence header or parameter set
    kI,
    kP,
    kB,
};

constexpr bool IsKeyFrame(FrameType type) {
    return type == FrameType::kHeaders || type == FrameType::kI;
}

/// Enough of a frame to tell its type.
constexpr int64_t kFrameTypeBytes = 256;

/// A frame whose units stand behind lengths of 1 to 4 bytes. The record may be empty; with the track's
/// parameter sets, second fields are told from first ones.
FrameType ClassifyAVCFrame(std::span<const uint8_t> bytes, int lengthSize, const H264StreamInfo& info = {});

/// What the Windows bitmap header of a VC-1 track says: the sequence header, in the bytes behind the
/// first 40.
std::optional<VC1StreamInfo> ParseVC1BitmapFormat(OSType codec, std::span<const uint8_t> format, int width,
                                                  int height);
FrameType ClassifyMPEG2Frame(std::span<const uint8_t> bytes);  // MPEG-1, too
FrameType ClassifyVC1Frame(std::span<const uint8_t> bytes, const VC1StreamInfo& info);
