// Messages between a process and a child that serves it. A service's name is no file and goes with its
// process; anyone may knock, so both ends ask the kernel who the other is.
#pragma once

#include "platform/process/Descriptor.h"

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <string>

namespace platform {

/// One end of a connection, for one thread at a time.
class MessagePort {
public:
    /// Nothing unless that very process serves the name.
    static std::optional<MessagePort> Connect(const std::string& service, int32_t serverProcess);

    /// The other side gets its own copy of the attachment. False when it has gone.
    bool Send(std::span<const uint8_t> message, const Descriptor* attachment = nullptr);
    /// Waits for a message that fills the buffer exactly; false for another one, when the other side has
    /// gone, or when patience ends. Time in which this process is stopped, or the
    /// server waits for a processor, doesn't count.
    bool Receive(std::span<uint8_t> message, Descriptor& attachment,
                 std::optional<std::chrono::seconds> patience);

private:
    friend class MessageService;
    explicit MessagePort(Descriptor socket) : socket_(std::move(socket)) {}

    Descriptor socket_;
    int32_t server_ = 0;
};

class MessageService {
public:
    /// Nothing when the name is taken, or the client isn't this process's parent.
    static std::optional<MessageService> Register(const std::string& name, int32_t clientProcess);
    /// Waits for the client's next connection, and turns everyone else away. Nothing once the client has
    /// ended.
    std::optional<MessagePort> Accept();

private:
    MessageService() = default;

    Descriptor socket_, client_;
    int32_t clientProcess_ = 0;
};

}  // namespace platform
