// Names of codecs, formats and languages for people, in their own language.
#pragma once

#include "core/Errors.h"

TCFString CopyVideoCodecName(OSType codec);
TCFString CopyAudioFormatName(OSType codec);
TCFString CopySubtitleFormatName(OSType codec);
TCFString CopyChannelCountLabel(int channels);
TCFString CopySampleRateLabel(int hertz);
/// What a track is besides ordinary ("comments"); empty for ordinary ones.
TCFString CopyTrackKindLabel(uint8_t kind, bool subtitle);
/// Three letters of ISO 639 in the low 24 bits.
TCFString CopyLanguageDisplayName(uint32_t language);
/// A component's name; maker 0 for any.
TCFString CopyComponentName(OSType type, OSType subType, OSType manufacturer = 0);
