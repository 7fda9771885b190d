/*
 * Turns a codec kind into a concrete back-end and passes later calls on to it. Opening asks the
 * registry for the family's chosen ID and builds that back-end, or takes the MPEG-4 library when
 * none could be made. The owning pointer in the instance is the only state here, and the calls
 * that use it accept null, so a closed instance yields no picture, no context and no encoder.
 */
#include "Lib/AV/codecs/CodecInstance.h"

#include "Lib/AV/codecs/CodecRegistry.h"
#include "Lib/AV/codecs/encoders/CICMH264Encoder.h"
#include "Lib/AV/codecs/encoders/CMCH264Encoder.h"
#include "Lib/AV/codecs/helper/HelperClient.h"
#include "Lib/AV/codecs/library/CVDADecoder.h"
#include "Lib/AV/codecs/library/MPEG4Library.h"
#include "Lib/AV/codecs/library/VC1Decoders.h"
#include "Lib/AV/codecs/mpeg2/CMDXDecoder.h"
#include "Lib/AV/codecs/plugins/CCoreAVCDecoder.h"
#include "Lib/AV/codecs/plugins/CVSSHDecoder.h"
#include "Lib/AV/codecs/plugins/VendorDecoders.h"
#include "core/Errors.h"
#include "platform/base/Log.h"

namespace av {
namespace {

/// Null for what the MPEG-4 library serves.
std::unique_ptr<CodecBackEnd> MakeDecoder(CodecBackEndID id) {
    // For a vendor's library this check also loads it, so the constructors below run only after a
    // successful load.
    if (!IsCodecBackEndAvailable(id)) return nullptr;
    platform::Log("codec back-end ", GetFourCCText(id));
    switch (id) {
        case FourCC("M2DX"):
            // The helper is started only if helpers are enabled; when it doesn't come up, the
            // decoder runs in this process.
            if (UseDecoderHelperProcesses() && EnsureMPEG2HelperRunning())
                return std::make_unique<CMDXHelperClient>();
            return std::make_unique<CMDXDecoder>();
        case FourCC("M2MC"):
            return std::make_unique<CMCMPEG2Decoder>();
        case FourCC("H2MC"):
            return std::make_unique<CMCH264Decoder>();
        case FourCC("H2CA"):
            if (UseDecoderHelperProcesses() && EnsureH264HelperRunning())
                return std::make_unique<CCoreAVCHelperClient>();
            return std::make_unique<CCoreAVCDecoder>();
        case FourCC("H2VS"):
            return std::make_unique<CVSSHDecoder>();
        case FourCC("H2VA"):
            return std::make_unique<CVDADecoder>();
        case FourCC("V1QT"):
            // The registry reports 'V1QT' as available without looking, so the component is
            // searched for here.
            return FindVC1Decompressor() ? std::make_unique<CQTVC1Decoder>() : nullptr;
        // IDs such as 'H2FF' pass the check above and end here; the null sends CodecInstanceOpen
        // to the library.
        default:
            return nullptr;
    }
}

std::unique_ptr<CodecBackEnd> MakeBackEnd(OSType codecKind) {
    switch (codecKind) {
        case kCodecMPEG1Video:
        case kCodecMPEG2Video:
            return MakeDecoder(GetMPEG2DecoderID());
        case kCodecH264:
            return MakeDecoder(GetH264DecoderID());
        case kCodecVC1:
            return MakeDecoder(GetVC1DecoderID());
        case kCodecH264Encoder:
            if (LoadMCH264EncoderLibrary() == noErr) return std::make_unique<CMCH264Encoder>();
            return platform::HasH264Encoder() ? std::make_unique<CICMH264Encoder>() : nullptr;
        default:
            return nullptr;
    }
}

}  // namespace

OSStatus CodecInstanceInit(CodecInstance& instance) {
    CodecInstanceClose(instance);
    return LoadMPEG4Library();
}

OSStatus CodecInstanceOpen(CodecInstance& instance, const CodecDescription& description) {
    // Destroys the old back-end before the new one is made. A description that lives in its
    // context would be gone by the next line.
    CodecInstanceClose(instance);
    instance.backEnd = MakeBackEnd(description.codecKind);
    // The library replaces a back-end that couldn't be made, not one whose Open fails: that status
    // goes to the caller.
    return instance.backEnd ? instance.backEnd->Open(description)
                            : CodecInstanceOpenLibrary(instance, description);
}

OSStatus CodecInstanceOpenLibrary(CodecInstance& instance, const CodecDescription& description) {
    CodecInstanceClose(instance);
    auto library = std::make_unique<MPEG4LibraryBackEnd>();
    const OSStatus status = library->Open(description);
    // A library that fails to open is dropped, so unlike after CodecInstanceOpen the instance is
    // then closed.
    if (status == noErr) instance.backEnd = std::move(library);
    return status;
}

void CodecInstanceClose(CodecInstance& instance) {
    instance.backEnd.reset();
}

bool CodecInstanceIsOpen(const CodecInstance& instance) {
    return instance.backEnd != nullptr;
}

int32_t CodecInstanceProcessFrame(CodecInstance& instance, std::span<const uint8_t> input, void* output) {
    constexpr size_t kMaxInputSize = 0x10000000;
    // Exactly 0x10000000 bytes still pass. The check comes first, so it throws on a closed
    // instance too.
    if (input.size() > kMaxInputSize) ThrowLException(kErrBadParameter);
    return instance.backEnd ? instance.backEnd->ProcessFrame(input, output) : 0;
}

const CodecDescription* CodecInstanceGetContext(const CodecInstance& instance) {
    return instance.backEnd ? &instance.backEnd->GetContext().description : nullptr;
}

H264Encoder* CodecInstanceGetEncoder(CodecInstance& instance) {
    // The cast gives null both for a decoder and for an empty pointer.
    return dynamic_cast<H264Encoder*>(instance.backEnd.get());
}

int64_t CodecInstanceGetPictureInput(const CodecInstance& instance) {
    return instance.backEnd ? instance.backEnd->GetContext().pictureInput : kUnknownInput;
}

}  // namespace av
