// Which coding stands behind the codes of sample descriptions, by the platform's names.
#pragma once

#include "core/Status.h"

#include <span>
#include <string>

struct CodecTableRow {
    OSType code;
    const char* codec;  // as platform/codecs names it
    const char* name;   // for people; null: the platform's own
};
std::span<const CodecTableRow> GetVideoCodecTable();
std::span<const CodecTableRow> GetAudioCodecTable();

/// Knows many more codes than the tables, by rules and by what AVI and QuickTime files use. Empty when
/// nothing decodes them.
std::string FindVideoCodec(OSType code);
/// Codes of linear PCM give "pcm_s16le" and the like for 16 bits; the description tells more.
std::string FindAudioCodec(OSType code);

/// 'ms' followed by a WAVE format tag.
constexpr bool IsWaveCode(OSType code) {
    return code >> 16 == 0x6D73;
}
