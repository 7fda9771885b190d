/*
 * Gives each exception its number and texts once, at construction, and logs it there, so even one
 * that is caught quietly leaves a trace. CatchStatus turns exceptions into status codes and leaves
 * those it doesn't know to CatchAndReport.
 */
#include "core/Errors.h"

#include "core/text/TCFString.h"
#include "platform/base/Log.h"

#include <atomic>
#include <string>
#include <system_error>

struct LException::Texts {
    TCFString message;
    std::string forDevelopers;
};

LException::LException(int32_t code, std::source_location place) : LException(code, TCFString(), place) {}

LException::LException(int32_t code, const TCFString& message, std::source_location place) : code_(code) {
    static std::atomic<uint32_t> lastID = 0;
    id_ = ++lastID;
    const std::string path = place.file_name();
    const TCFString text = message.IsEmpty() ? TCFString::Format("(ID=%d)", code) : message;
    // Without a slash rfind gives npos, and npos + 1 is 0, so the whole path is kept.
    texts_ = std::make_shared<const Texts>(Texts{text, text.GetUTF8CString() + " at " +
                                                           path.substr(path.rfind('/') + 1) + ":" +
                                                           std::to_string(place.line())});
    platform::Log(texts_->forDevelopers);
}

const TCFString& LException::GetMessage() const {
    return texts_->message;
}

const char* LException::what() const noexcept {
    return texts_->forDevelopers.c_str();
}

void ThrowLException(int32_t code, std::source_location place) {
    throw LException(code, place);
}

OSStatus CatchStatus(const char* where, const std::function<void()>& action, OSStatus unexpected) {
    // Stands unless the action ends normally or a known exception replaces it; a rethrow below
    // leaves it as it is.
    OSStatus status = unexpected;
    CatchAndReport(where, [&] {
        try {
            action();
            status = noErr;
        } catch (const LException& exception) {
            // A code of noErr would pass for success, so this one counts as unexpected.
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
