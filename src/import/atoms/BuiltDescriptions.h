// Descriptions of samples that come from no container, and the codes of uncompressed audio.
#pragma once

#include "core/Handle.h"
#include "core/Status.h"
#include "media/mp4/DecoderConfigs.h"

/// For pictures that the program hands over itself. Row bytes, pixel aspect and field count of 0 are left
/// out.
Handle BuildImageDescription(OSType format, int width, int height, int rowBytes, double pixelAspect,
                             const FieldInfo& fields = {0, 0});

/// The audio format's code for linear PCM; flags as ImporterAudioInfo has them.
OSType LPCMFormatFromFlags(int bitsPerSample, int formatFlags);
