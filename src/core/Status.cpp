#include "core/Status.h"

#include "platform/base/FileCalls.h"

#include <cerrno>

OSStatus StatusFromErrno(int error) {
    if (platform::IsServerAway(error)) return kErrNoSuchVolume;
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
        case ENOTCONN:      // as disks say whose program has ended,
        case ECONNABORTED:  // or ends now
            return kErrNoSuchVolume;
        case EACCES:
        case EPERM:
            return kErrAccessDenied;
        case EROFS:
            return kErrVolumeLocked;
        case ENOSPC:
        case EDQUOT:
            return kErrDiskFull;
        case EFBIG:
            return kErrFileTooLarge;
        case ECANCELED:
            return kErrCancelled;
        case EIO:
            return kErrRead;
        case ESPIPE:
            return kErrCannotSeek;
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
        case EAGAIN:  // no thread can start
            return kErrNoMemory;
        case ENAMETOOLONG:
            return kErrBadName;
        default:
            return kErrBadParameter;
    }
}
