/*
 * Binds the support bundle's C functions once per process and forwards a back-end's calls to them.
 * Open obtains the handle that ProcessFrame and the destructor pass back, and context_ is
 * refreshed from it after opening and after each frame.
 */
#include "Lib/AV/codecs/library/MPEG4Library.h"

#include "Lib/AV/codecs/CodecBundle.h"

#include <algorithm>

namespace av {
namespace {

struct EntryPoints {
    decltype(MPEG4LibInit)* init = nullptr;
    decltype(MPEG4LibDecode)* decode = nullptr;
    decltype(MPEG4LibClose)* close = nullptr;
    bool isLoaded = false;

    EntryPoints() {
        const CodecLibrary library(GetMPEGSupportBundlePath());
        // The chain stops at the first failure and may leave later pointers null, so isLoaded has
        // to be checked before a handle is made. The last three names only have to exist.
        isLoaded = library.Bind("MPEG4LibInit", init) && library.Bind("MPEG4LibDecode", decode) &&
                   library.Bind("MPEG4LibClose", close) &&
                   library.Has({"MPEG4LibEncode", "MPEG4LibFlush", "MPEG4LibSetLogLevel"});
    }
};

const EntryPoints& GetLibrary() {
    static const EntryPoints library;
    return library;
}

}  // namespace

OSStatus LoadMPEG4Library() {
    return GetLibrary().isLoaded ? noErr : kErrNotFound;
}

MPEG4LibraryBackEnd::~MPEG4LibraryBackEnd() {
    if (handle_) GetLibrary().close(handle_);
}

OSStatus MPEG4LibraryBackEnd::Open(const CodecDescription& description) {
    if (GetLibrary().isLoaded) handle_ = GetLibrary().init(&description);
    if (!handle_) return kErrBadParameter;
    context_ = *handle_;
    return noErr;
}

int32_t MPEG4LibraryBackEnd::ProcessFrame(std::span<const uint8_t> input, void* output) {
    const auto result = int32_t(GetLibrary().decode(handle_, input.data(), int32_t(input.size()), output));
    context_ = *handle_;
    // Negative results are errors to the library, but callers get 0 for them.
    return std::max(result, 0);
}

}  // namespace av
