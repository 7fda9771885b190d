// Linear PCM as discs and transport streams store it: each packet begins with a header.
#pragma once

#include "core/Status.h"
#include "platform/codecs/Decoders.h"

/// For SMPTE 302M ('pcms'), Blu-ray ('pcmv'), DVD ('pcmd') and HD DVD ('pcmh'); null for other kinds. A
/// packet is the payload of a PES packet.
std::unique_ptr<platform::AudioDecoder> OpenLPCMDecoder(OSType kind);
