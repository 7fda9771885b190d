/*
 * Keeps the chosen back-end of each configurable codec family and finds out which back-ends can be
 * used. The choices and switches are separate atomics, so threads may read and set them without a
 * lock, but two of them are not changed together. Setters check only that an ID belongs to the
 * family, not that it is installed. The H.264 choice is made on first use from the settings and
 * the availability check, which may load libraries to get its answer.
 */
#include "Lib/AV/codecs/CodecRegistry.h"

#include "Lib/AV/codecs/CodecBundle.h"
#include "Lib/AV/codecs/library/CVDADecoder.h"
#include "Lib/AV/codecs/library/MPEG4Library.h"
#include "Lib/AV/codecs/plugins/CCoreAVCDecoder.h"
#include "Lib/AV/codecs/plugins/CVSSHDecoder.h"
#include "Lib/AV/codecs/plugins/VendorDecoders.h"

#include <strings.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <mutex>

namespace av {
namespace {

// The H.264 value is only a placeholder until GetH264DecoderID runs for the first time.
std::atomic<CodecBackEndID> mpeg2Decoder = FourCC("M2DX"), mpeg4Decoder = FourCC("M4FF"),
                            h264Decoder = FourCC("H2FF"), vc1Decoder = FourCC("V1FF");
std::atomic<bool> usesHelperProcesses = true, isImplicitSBREnabled = true;

struct H264Decoder {
    CodecBackEndID id;
    const char* settingsName;
};
/// The best first.
constexpr H264Decoder kH264Decoders[] = {{FourCC("H2CA"), "CAVC"}, {FourCC("H2MC"), "MC"},
                                         {FourCC("H2VS"), "VSS"},  {FourCC("H2FF"), "FF"},
                                         {FourCC("H2QT"), "QT"},   {FourCC("H2VA"), "VDA"}};

// An ID outside the list leaves the choice as it was.
void SetIfAmong(std::atomic<CodecBackEndID>& choice, CodecBackEndID id,
                std::initializer_list<CodecBackEndID> ids) {
    if (std::ranges::count(ids, id)) choice = id;
}

}  // namespace

CodecBackEndID GetMPEG2DecoderID() {
    return mpeg2Decoder;
}
CodecBackEndID GetMPEG4DecoderID() {
    return mpeg4Decoder;
}
CodecBackEndID GetVC1DecoderID() {
    return vc1Decoder;
}
CodecBackEndID GetH264DecoderID() {
    static std::once_flag once;
    // Threads that arrive during the first call wait for its result. The choice isn't made again,
    // so an ID set afterwards stays.
    std::call_once(once, [] { h264Decoder = ChooseH264Decoder(CopyCodecSettings()); });
    return h264Decoder;
}

void SetMPEG2DecoderID(CodecBackEndID id) {
    SetIfAmong(mpeg2Decoder, id, {FourCC("M2DX"), FourCC("M2FF"), FourCC("M2MC"), FourCC("M2MD")});
}
void SetMPEG4DecoderID(CodecBackEndID id) {
    SetIfAmong(mpeg4Decoder, id, {FourCC("M4FF"), FourCC("M4QT")});
}
void SetH264DecoderID(CodecBackEndID id) {
    // Checked against the same table that the automatic choice uses, so both know the same IDs.
    if (std::ranges::count(kH264Decoders, id, &H264Decoder::id)) h264Decoder = id;
}
void SetVC1DecoderID(CodecBackEndID id) {
    SetIfAmong(vc1Decoder, id, {FourCC("V1FF"), FourCC("V1QT")});
}

CodecBackEndID ChooseH264Decoder(const platform::PropertyDictionary* settings) {
    constexpr const char* kKey = "h264 decoder";
    // Stays null without settings or without the key, and then the loop below matches nothing.
    const std::string* name =
        settings && settings->contains(kKey) ? settings->at(kKey).As<std::string>() : nullptr;
    for (const H264Decoder& decoder : kH264Decoders) {
        // Case doesn't matter: "cavc" picks 'H2CA' if its library loads. If it doesn't, or if the
        // name is unknown, the loop runs out and the best available one is taken.
        if (!name || strcasecmp(name->c_str(), decoder.settingsName) != 0 ||
            !IsCodecBackEndAvailable(decoder.id))
            continue;
        std::fprintf(stderr, "*** Using override H.264 decoder %s\n", name->c_str());
        return decoder.id;
    }
    // Takes the first available entry in table order. 'H2QT' ends the search at the latest, so the
    // result can be dereferenced, and 'H2VA' behind it is reached only through the settings or the
    // setter.
    return std::ranges::find_if(kH264Decoders, IsCodecBackEndAvailable, &H264Decoder::id)
        ->id;  // 'H2QT' always is
}

bool IsCodecBackEndAvailable(CodecBackEndID id) {
    // These are available exactly when the MPEG-4 library loads.
    constexpr CodecBackEndID kOfLibrary[] = {FourCC("ADFF"), FourCC("FVFF"), FourCC("H2FF"), FourCC("H3FF"),
                                             FourCC("M2FF"), FourCC("M4FF"), FourCC("MAFF"), FourCC("MAMD"),
                                             FourCC("MAQT"), FourCC("MAOV"), FourCC("V1FF")};
    // These are reported as available without any test.
    constexpr CodecBackEndID kBuiltIn[] = {FourCC("ADQT"), FourCC("FVQT"), FourCC("H2QT"), FourCC("H3QT"),
                                           FourCC("M2DX"), FourCC("M2MD"), FourCC("M4QT"), FourCC("V1QT")};
    switch (id) {
        case FourCC("ADMC"):
            return platform::HasDecoder("aac");
        case FourCC("H2CA"):
            return LoadCoreAVCLibrary() == noErr;
        case FourCC("H2MC"):
            return LoadMCH264DecoderLibrary() == noErr;
        case FourCC("H2VS"):
            return LoadVSSHLibrary() == noErr;
        case FourCC("M2MC"):
            return LoadMCMPEG2DecoderLibrary() == noErr;
        case FourCC("H2VA"):
            return IsVDAAvailable(false);
        default:
            // The library is tried only for an ID that belongs to it; an unknown ID is simply
            // unavailable.
            return std::ranges::count(kBuiltIn, id) ||
                   (std::ranges::count(kOfLibrary, id) && IsMPEG4LibraryAvailable());
    }
}

bool IsMPEG4LibraryAvailable() {
    return LoadMPEG4Library() == noErr;
}

bool UseDecoderHelperProcesses() {
    return usesHelperProcesses;
}
void SetUseDecoderHelperProcesses(bool use) {
    usesHelperProcesses = use;
}
bool IsImplicitSBREnabled() {
    return isImplicitSBREnabled;
}
void SetImplicitSBREnabled(bool enabled) {
    isImplicitSBREnabled = enabled;
}

DecoderCodes GetMPEG4QuickTimeDecoderCodes() {
    // Follows the current choice, so a later SetMPEG4DecoderID changes the answer. This first pair
    // is also what the search in DecompressorVersions.cpp uses.
    if (GetMPEG4DecoderID() == FourCC("M4QT")) return {FourCC("DX50"), FourCC("DARC")};
    return {FourCC("mp4v"), FourCC("OsVt")};
}

}  // namespace av
