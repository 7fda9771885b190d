#include "core/Errors.h"

#include <atomic>
#include <cerrno>
#include <system_error>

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
            return kErrDiskFull;
        case EFBIG:
            return kErrFileTooLarge;
        case ECANCELED:
            return kErrCancelled;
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
        case EAGAIN:  // no thread can start
            return kErrNoMemory;
        case ENAMETOOLONG:
            return kErrBadName;
        default:
            return kErrBadParameter;
    }
}

LException::LException(int32_t code, const TCFString& message, std::source_location place)
    : code_(code), message_(message.IsEmpty() ? TCFString::Format("(ID=%d)", code) : message) {
    static std::atomic<uint32_t> lastID = 0;
    id_ = ++lastID;
    const std::string path = place.file_name();
    utf8_ = std::make_shared<const std::string>(message_.GetUTF8CString() + " at " +
                                                path.substr(path.rfind('/') + 1) + ":" +
                                                std::to_string(place.line()));
}

void ThrowLException(int32_t code, std::source_location place) {
    throw LException(code, {}, place);
}

OSStatus CatchStatus(const char* where, const std::function<void()>& action, OSStatus unexpected) {
    OSStatus status = unexpected;
    CatchAndReport(where, [&] {
        try {
            action();
            status = noErr;
        } catch (const LException& exception) {
            if (exception.GetCode() == noErr) throw;
            status = exception.GetCode();
        } catch (const std::bad_alloc&) {
            status = kErrNoMemory;
        } catch (const std::system_error& error) {
            if (error.code() != std::errc::resource_unavailable_try_again) throw;
            status = kErrNoMemory;  // no thread can start
        }
    });
    return status;
}
