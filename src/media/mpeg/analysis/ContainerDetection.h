// Telling MPEG data by its first bytes.
#pragma once

#include "core/files/CBigFile.h"

#include <cstdint>
#include <span>

/// Recordings begin anywhere, and 40 Mbit/s with a key picture every 5 s make 25 MB of pictures before it.
constexpr int64_t kFarthestKeyPicture = 32 << 20;

enum class ContainerKind { kNone, kProgramStream, kTransportStream, kElementaryStream };

/// How an open source presents its data: as packs, as 188-byte packets, or as anything else.
ContainerKind DetectContainer(CBigFile& file);

/// As a stream does that was made to be played by itself. What a file was cut into begins anywhere.
bool BeginsWithTables(CBigFile& file);

/// Five packets in a row, or all of a shorter file; the first sync byte stands at `first`.
bool HasTransportPackets(std::span<const uint8_t> bytes, size_t first, size_t packetSize);
/// The first pack header that valid packs or packets follow; the size of the bytes when there is none.
size_t FindPack(std::span<const uint8_t> bytes);
/// The codec whose valid sequence headers and picture stand in the bytes: 'mpv ', 'mp4v', 'WVC1', 'h264';
/// else 0.
OSType DetectVideoCodec(std::span<const uint8_t> bytes);
/// Of a sequence that begins with the bytes: 'mpv ', 'mp4v', 'h264' or 'hevc'; else 0.
OSType GetSequenceCodec(std::span<const uint8_t> bytes);
/// Of a picture that begins with the bytes, and may be any: 'mpv ' or 'h264'; 0 where that can't be told.
OSType GetPictureCodec(std::span<const uint8_t> bytes);
/// The file's first bytes; fewer when it is shorter.
std::vector<uint8_t> ReadBeginning(CBigFile& file, size_t count);
