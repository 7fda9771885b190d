// Names of codecs and formats for people; those of languages are in core/text/Languages.h.
#pragma once

#include "core/Status.h"
#include "core/text/TCFString.h"

TCFString CopyVideoCodecName(OSType codec);
TCFString CopyAudioFormatName(OSType codec);
TCFString CopySubtitleFormatName(OSType codec);
TCFString CopyChannelCountLabel(int channels);
TCFString CopySampleRateLabel(int hertz);
TCFString CopyFrameRateLabel(double framesPerSecond);  // "25 fps", "29.97 fps"
/// What a track is besides ordinary ("comments"); empty for ordinary ones.
TCFString CopyTrackKindLabel(uint8_t kind, bool subtitle);
/// A component's name; maker 0 for any.
TCFString CopyComponentName(OSType type, OSType subType, OSType manufacturer = 0);
