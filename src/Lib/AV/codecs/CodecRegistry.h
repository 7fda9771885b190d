// Which back-end serves each family of codecs, and which ones are installed. Any thread.
#pragma once

#include "core/Status.h"
#include "platform/base/PropertyList.h"

namespace av {

/// Two characters for the family: 'H2' H.264, 'H3' H.263, 'M2' MPEG-1/2 video, 'M4' MPEG-4 Part 2, 'V1' VC-1,
/// 'MA' MPEG audio, 'AD' AAC, 'FV' Flash video. Two for the implementation: 'FF' the MPEG-4 library, 'QT' a
/// registered component, 'MC', 'CA' and 'VS' vendors' libraries, 'VA' hardware, 'DX' our own engine behind
/// the dispatcher, 'MD' the same without it, 'OV' our portable audio decoder.
using CodecBackEndID = OSType;

CodecBackEndID GetMPEG2DecoderID();
CodecBackEndID GetMPEG4DecoderID();
CodecBackEndID GetVC1DecoderID();
/// The first call decides by ChooseH264Decoder, whatever was set before.
CodecBackEndID GetH264DecoderID();
constexpr CodecBackEndID GetH263DecoderID() {
    return FourCC("H3QT");
}
constexpr CodecBackEndID GetMPEGAudioDecoderID() {
    return FourCC("MAFF");
}
constexpr CodecBackEndID GetAACDecoderID() {
    return FourCC("ADMC");
}

// An id that the family doesn't have is ignored.
void SetMPEG2DecoderID(CodecBackEndID id);
void SetMPEG4DecoderID(CodecBackEndID id);
void SetH264DecoderID(CodecBackEndID id);
void SetVC1DecoderID(CodecBackEndID id);

/// The one that the settings name under "h264 decoder", else the best that is installed.
CodecBackEndID ChooseH264Decoder(const platform::PropertyDictionary* settings);

bool IsCodecBackEndAvailable(CodecBackEndID id);
bool IsMPEG4LibraryAvailable();

bool UseDecoderHelperProcesses();
void SetUseDecoderHelperProcesses(bool use);
bool IsImplicitSBREnabled();
void SetImplicitSBREnabled(bool enabled);

constexpr bool IsLibraryH264AllowedForFlaggedStreams() {
    return true;
}
constexpr bool IsQuickTimeH264HighProfileAllowed() {
    return false;
}
constexpr bool IsQuickTimeH264HDAllowed() {
    return true;
}

struct DecoderCodes {
    OSType subtype, manufacturer;
};
DecoderCodes GetMPEG4QuickTimeDecoderCodes();

}  // namespace av
