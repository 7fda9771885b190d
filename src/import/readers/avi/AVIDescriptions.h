// Sample descriptions for the streams of AVI files.
#pragma once

#include "import/readers/avi/AVIFile.h"

std::vector<uint8_t> MakeAVIImageDescription(const ImporterVideoInfo& info, const AVIStream& stream);
/// `firstChunk`: its first bytes, where Vorbis may have its headers.
std::vector<uint8_t> MakeAVISoundDescription(const ImporterAudioInfo& info, const AVIStream& stream,
                                             std::span<const uint8_t> firstChunk);
