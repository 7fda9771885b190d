// The codes of MPEG streams and the AV library's stream-format keys, each into the other.
#pragma once

#include "Lib/AV/ts/StreamEntry.h"
#include "core/Errors.h"

/// -1 for a code that has no key. Of 'lpcm' pass the kind (its sub-code).
int32_t AVStreamKindFromCodec(OSType codec);
/// 0 for a key that has no code.
OSType CodecFromAVStreamKind(int32_t key);

constexpr bool IsLPCMKind(OSType code) {
    return code == FourCC("pcms") || code == FourCC("pcmv") || code == FourCC("pcmd") ||
           code == FourCC("pcmh") || code == FourCC("pcma");
}
