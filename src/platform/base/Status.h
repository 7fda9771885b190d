// Status codes that platform's functions answer; the numbers are those of core/Errors.h.
#pragma once

#include <cstdint>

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

}  // namespace platform
