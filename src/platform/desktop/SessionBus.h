// The bus by which the programs of a session speak with each other, for those who can't wait for it.
#pragma once

#include "platform/process/Descriptor.h"

#include <string>

namespace platform {

/// Whose calls never wait. None when nobody listens there.
Descriptor ConnectWithSocket(const std::string& path);
/// A connection on which nothing was said yet, and whose calls never wait. None without a bus, nor when too
/// many wait for it already; then errno is EAGAIN.
Descriptor ConnectWithSessionBus();
/// The desktop's libraries wait without end for a bus that hangs. This process then goes on without one, if
/// it is called before them.
void DoWithoutHangingSessionBus();

}  // namespace platform
