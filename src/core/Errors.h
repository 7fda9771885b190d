// Status codes and the program's one exception class.
#pragma once

#include "core/TCFString.h"

#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <string>

using OSStatus = int32_t;
using OSErr = OSStatus;
using OSType = uint32_t;

/// A four-character code, first character highest: FourCC("avc1").
constexpr OSType FourCC(const char (&text)[5]) {
    return OSType(uint8_t(text[0])) << 24 | OSType(uint8_t(text[1])) << 16 | OSType(uint8_t(text[2])) << 8 |
           OSType(uint8_t(text[3]));
}

enum : OSStatus {
    noErr = 0,
    kErrDiskFull = -34,
    kErrRead = -36,
    kErrBadName = -37,
    kErrEndOfFile = -39,  // also "stop the export, keep the output"
    kErrTooManyOpenFiles = -42,
    kErrNotFound = -43,
    kErrVolumeLocked = -46,
    kErrBusy = -47,
    kErrExists = -48,
    kErrBadParameter = -50,
    kErrNoSuchVolume = -53,
    kErrNoWritePermission = -54,
    kErrNoMemory = -108,
    kErrBitSourceExhausted = -111,
    kErrCancelled = -128,
    kErrNoUsableStream = -208,
    kErrThreadMisuse = -619,
    kErrCannotGrow = -620,
    kErrSourceProtected = -927,
    kErrEventNotHandled = -1708,
    kErrNoSuchObject = -1728,
    kErrNeedMoreBytes = -2149,
    kErrMissingEntryPoint = -2802,
    kErrAccessDenied = -5000,
    kErrNoVideoDecoder = -8961,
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
    explicit LException(int32_t code, const TCFString& message = TCFString());

    int32_t GetCode() const { return code_; }
    const TCFString& GetMessage() const { return message_; }
    const char* what() const noexcept override { return utf8_->c_str(); }
    /// A number of its own for every thrown exception; copies keep it.
    uint32_t GetID() const { return id_; }

private:
    int32_t code_;
    uint32_t id_;
    TCFString message_;
    std::shared_ptr<const std::string> utf8_;  // what() must not throw when the exception is copied
};

[[noreturn]] void ThrowLException(int32_t code);

/// The value, or an LException of -50 when it is missing.
template <class T>
T GetOptionalValue(std::optional<T> value) {
    if (!value) ThrowLException(kErrBadParameter);
    return std::move(*value);
}
