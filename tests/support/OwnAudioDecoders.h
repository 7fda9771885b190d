// A test program that includes this decodes through the program's own audio components, as the programs do.
#pragma once

#include "Lib/AV/audio/decode/ACMP2Decoder.h"
#include "Lib/AV/codecs/audio/ACA52Decoder.h"

inline const bool kHasOwnAudioDecoders =
    av::RegisterAC3DecoderComponent() && av::RegisterMPEGAudioDecoderComponent();
