#include "platform/base/Status.h"

#include "platform/base/Printable.h"

#include <cstdio>
#include <exception>

namespace platform {

bool CatchAndReport(const char* where, const std::function<void()>& action) noexcept {
    try {
        action();
        return true;
    } catch (const std::exception& exception) {
        std::fprintf(stderr, "kavel: %s: %s\n", where, MakePrintable(exception.what()).c_str());
    } catch (...) {
        std::fprintf(stderr, "kavel: %s: unknown exception\n", where);
    }
    return false;
}

}  // namespace platform
