// Status codes and the program's one exception class.
#pragma once

#include "core/FourCC.h"
#include "core/text/TCFString.h"
#include "platform/base/Status.h"

#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <source_location>
#include <string>

using OSStatus = int32_t;
using OSErr = OSStatus;

enum : OSStatus {
    noErr = platform::kStatusOK,
    kErrWrite = -20,  // the result's place is at fault, not the film
    kErrDiskFull = -34,
    kErrRead = platform::kStatusReadError,
    kErrBadName = -37,
    kErrEndOfFile = platform::kStatusEndOfFile,  // also "stop the export, keep the output"
    kErrTooManyOpenFiles = -42,
    kErrNotFound = platform::kStatusNotFound,
    kErrVolumeLocked = -46,
    kErrBusy = -47,
    kErrExists = -48,
    kErrBadParameter = platform::kStatusBadParameter,
    kErrNoSuchVolume = -53,
    kErrNoWritePermission = -54,
    kErrNoMemory = platform::kStatusNoMemory,
    kErrBitSourceExhausted = -111,
    kErrCancelled = platform::kStatusCancelled,
    kErrNoUsableStream = platform::kStatusNoUsableStream,
    kErrThreadMisuse = -619,
    kErrCannotGrow = -620,
    kErrSourceProtected = -927,
    kErrFileTooLarge = -1309,
    kErrEventNotHandled = -1708,
    kErrNoSuchObject = -1728,
    kErrForeignData = -2000,  // a movie's data reference leads where it may not
    kErrNeedMoreBytes = -2149,
    kErrMissingEntryPoint = -2802,
    kErrAccessDenied = -5000,
    kErrNoVideoDecoder = platform::kStatusNoDecoder,
    kErrNotHandled = -9874,  // event not handled; item not yet analysed
    kErrDVAuxiliaryData = -27345,
    kErrFailedCheck = OSStatus(FourCC("asrt")),
    kErrNullPointer = OSStatus(FourCC("nilP")),
    kErrPureVirtual = 999999,
};

/// The status for an errno; one table for everything that touches files.
OSStatus StatusFromErrno(int error);

/// The program's exception: thrown, copied and destroyed by value.
class LException : public std::exception {
public:
    /// An empty message becomes "(ID=%d)" of the code.
    explicit LException(int32_t code, const TCFString& message = TCFString(),
                        std::source_location place = std::source_location::current());

    int32_t GetCode() const { return code_; }
    const TCFString& GetMessage() const { return message_; }
    /// For developers: the message, and the file and line that threw it.
    const char* what() const noexcept override { return utf8_->c_str(); }
    /// A number of its own for every thrown exception; copies keep it.
    uint32_t GetID() const { return id_; }

private:
    int32_t code_;
    uint32_t id_;
    TCFString message_;
    std::shared_ptr<const std::string> utf8_;  // what() must not throw when the exception is copied
};

[[noreturn]] void ThrowLException(int32_t code, std::source_location place = std::source_location::current());

/// The boundary where exceptions become a status: noErr, an LException's code, or kErrNoMemory for bad_alloc.
/// Anything else is a fault of ours: its text goes to stderr behind `where`, and the status is `unexpected`.
[[nodiscard]] OSStatus CatchStatus(const char* where, const std::function<void()>& action,
                                   OSStatus unexpected = kErrBadParameter);
/// The boundary where nobody takes a status: thread bodies, timers, event callbacks.
using platform::CatchAndReport;

/// The value, or an LException of kErrBadParameter when it is missing.
template <class T>
T GetOptionalValue(std::optional<T> value, std::source_location place = std::source_location::current()) {
    if (!value) ThrowLException(kErrBadParameter, place);
    return std::move(*value);
}
