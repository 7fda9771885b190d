// Status codes that platform's functions answer, and the last boundary of exceptions.
#pragma once

#include <cstdint>
#include <functional>

namespace platform {

enum Status : int32_t {
    kStatusOK = 0,
    kStatusReadError = -36,
    kStatusEndOfFile = -39,
    kStatusNotFound = -43,
    kStatusBadParameter = -50,
    kStatusNoMemory = -108,
    kStatusCancelled = -128,
    kStatusNoUsableStream = -208,  // the bytes are nothing that we know, or are damaged
    kStatusNoDecoder = -8961,
};

/// Runs the action. An exception ends here, with one line on stderr behind `where`, and the answer is false.
bool CatchAndReport(const char* where, const std::function<void()>& action) noexcept;

}  // namespace platform
