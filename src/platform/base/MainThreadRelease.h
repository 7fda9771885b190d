// For objects that must die on the main thread, wherever their owner does.
#pragma once

#include "platform/base/MainLoop.h"
#include "platform/base/Threads.h"

namespace platform {

inline void ReleaseOnMainThread(std::shared_ptr<void> object) {
    if (IsMainThread()) return;
    // Emptied by the call, because this thread may be the last to let go of the function.
    const auto holder = std::make_shared<std::shared_ptr<void>>(std::move(object));
    CallOnMainLoop([holder] { holder->reset(); });
}

}  // namespace platform
