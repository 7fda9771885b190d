// The program's status codes.
#pragma once

#include "core/FourCC.h"
#include "platform/base/Status.h"

#include <cstdint>

using OSStatus = int32_t;
using OSErr = OSStatus;

enum : OSStatus {
    noErr = platform::kStatusOK,
    kErrWrite = -20,  // the result's place is at fault, not the film
    kErrDiskFull = -34,
    kErrRead = platform::kStatusReadError,
    kErrBadName = -37,
    kErrCannotSeek = -40,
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
