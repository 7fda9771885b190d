// The desktop's session manager, which asks every program before it ends the session.
#pragma once

#include <functional>

namespace platform {

/// Called when the person logs out; false keeps the session. For where the toolkit doesn't hear of it.
void AskForSessionManager(std::function<bool()> mayEnd);

}  // namespace platform
