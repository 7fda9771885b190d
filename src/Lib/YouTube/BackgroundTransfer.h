// A transfer on a thread of its own that reports to the main loop, also while a window runs modally.
#pragma once

#include "platform/net/Transfer.h"

#include <memory>

/// Main thread. Destroying it cancels the transfer, after which nothing is called any more.
class BackgroundTransfer {
public:
    using Progressed = std::function<void(int64_t sent, int64_t total)>;
    using Ended = std::function<void(const platform::TransferResult&)>;  // may destroy the transfer

    BackgroundTransfer(platform::TransferRequest request, Progressed progressed, Ended ended);
    ~BackgroundTransfer();
    BackgroundTransfer(const BackgroundTransfer&) = delete;

private:
    struct State;
    class Runner;
    std::shared_ptr<State> state_;
};
