// A transfer on a thread of its own that reports to the main loop, also while a window runs modally.
#pragma once

#include "core/text/TCFString.h"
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

/// A sentence for people; empty without an error.
TCFString DescribeTransferError(const platform::TransferResult& result);

/// Called on the main loop when a cancelled transfer may have left something on the server. Without a
/// handler, and once the main loop has ended, the message goes to standard error.
void SetTransferRemainsHandler(std::function<void(const TCFString& message)> handler);
