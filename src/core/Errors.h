// The program's one exception class, and the boundaries where exceptions end.
#pragma once

#include "core/Status.h"

#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <optional>
#include <source_location>

class TCFString;

/// The program's exception: thrown, copied and destroyed by value.
class LException : public std::exception {
public:
    /// An empty message becomes "(ID=%d)" of the code.
    explicit LException(int32_t code, std::source_location place = std::source_location::current());
    LException(int32_t code, const TCFString& message,
               std::source_location place = std::source_location::current());

    int32_t GetCode() const { return code_; }
    const TCFString& GetMessage() const;
    /// For developers: the message, and the file and line that threw it.
    const char* what() const noexcept override;
    /// A number of its own for every thrown exception; copies keep it.
    uint32_t GetID() const { return id_; }

private:
    struct Texts;

    int32_t code_;
    uint32_t id_;
    std::shared_ptr<const Texts> texts_;  // copying the exception must not throw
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
