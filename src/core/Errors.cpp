#include "core/Errors.h"

#include <atomic>
#include <cerrno>

OSStatus StatusFromErrno(int error) {
    switch (error) {
        case 0:
            return noErr;
        case ENOENT:
        case ENOTDIR:
        case ELOOP:
            return kErrNotFound;
        case ENODEV:
        case ENXIO:
        case ESTALE:
            return kErrNoSuchVolume;
        case EACCES:
        case EPERM:
            return kErrAccessDenied;
        case EROFS:
            return kErrVolumeLocked;
        case ENOSPC:
        case EDQUOT:
        case EFBIG:
            return kErrDiskFull;
        case EIO:
            return kErrRead;
        case EBUSY:
        case ETXTBSY:
            return kErrBusy;
        case EEXIST:
        case ENOTEMPTY:
            return kErrExists;
        case EMFILE:
        case ENFILE:
            return kErrTooManyOpenFiles;
        case ENOMEM:
            return kErrNoMemory;
        case ENAMETOOLONG:
            return kErrBadName;
        default:
            return kErrBadParameter;
    }
}

LException::LException(int32_t code, const TCFString& message)
    : code_(code), message_(message.IsEmpty() ? TCFString::Format("(ID=%d)", code) : message) {
    static std::atomic<uint32_t> lastID = 0;
    id_ = ++lastID;
    utf8_ = std::make_shared<const std::string>(message_.GetUTF8CString());
}

void ThrowLException(int32_t code) {
    throw LException(code);
}
