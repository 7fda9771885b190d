#include "core/Refusals.h"

#include "platform/base/Log.h"

#include <utility>

std::string GetStatusName(OSStatus status) {
    switch (status) {
#define NAME(status) \
    case status:     \
        return #status
        NAME(kErrWrite);
        NAME(kErrDiskFull);
        NAME(kErrRead);
        NAME(kErrCannotSeek);
        NAME(kErrBadName);
        NAME(kErrEndOfFile);
        NAME(kErrTooManyOpenFiles);
        NAME(kErrNotFound);
        NAME(kErrVolumeLocked);
        NAME(kErrBusy);
        NAME(kErrExists);
        NAME(kErrBadParameter);
        NAME(kErrNoSuchVolume);
        NAME(kErrNoWritePermission);
        NAME(kErrNoMemory);
        NAME(kErrBitSourceExhausted);
        NAME(kErrCancelled);
        NAME(kErrNoUsableStream);
        NAME(kErrThreadMisuse);
        NAME(kErrCannotGrow);
        NAME(kErrSourceProtected);
        NAME(kErrFileTooLarge);
        NAME(kErrEventNotHandled);
        NAME(kErrNoSuchObject);
        NAME(kErrForeignData);
        NAME(kErrNeedMoreBytes);
        NAME(kErrMissingEntryPoint);
        NAME(kErrAccessDenied);
        NAME(kErrNoVideoDecoder);
        NAME(kErrNotHandled);
        NAME(kErrDVAuxiliaryData);
        NAME(kErrFailedCheck);
        NAME(kErrNullPointer);
        NAME(kErrPureVirtual);
#undef NAME
        default:
            return std::to_string(status);
    }
}

static thread_local std::string missing;

OSStatus Missing(const char* what, OSStatus status) {
    platform::Log("no ", what);
    missing = what;
    return status;
}

std::string TakeMissing() {
    return std::exchange(missing, {});
}
