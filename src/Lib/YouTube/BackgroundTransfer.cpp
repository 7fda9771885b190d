/*
 * Runs one transfer on its own thread and hands progress and the outcome to the main loop. The
 * owner and the Runner share a State, which also stays alive through each posted call, so either
 * may go first. Cancelling only sets a flag: the transfer thread polls it, and posted calls check
 * it before they touch a callback. What a cancelled transfer leaves on the server is reported
 * through a separate global handler, because its owner is no longer listening.
 */
#include "Lib/YouTube/BackgroundTransfer.h"

#include "core/Texts.h"
#include "core/threads/LXThread.h"
#include "platform/base/MainLoop.h"
#include "platform/base/Printable.h"

#include <cstdio>

namespace {

// Lets transfer threads ask whether there is a handler without touching the std::function, which
// is called on the main loop.
std::atomic<bool> hasRemainsHandler = false;

std::function<void(const TCFString&)>& GetRemainsHandler() {
    static std::function<void(const TCFString&)> handler;
    return handler;
}

void TellOfRemains(const std::string& file) {
    const TCFString message = GetText(texts::kIncompleteOnServer, TCFString::FromDamagedUTF8(file));
    if (hasRemainsHandler && !platform::HasMainLoopEnded())
        platform::CallOnMainLoop([message] {
            // Asked again, because the handler may have been removed since the call was posted.
            if (GetRemainsHandler()) GetRemainsHandler()(message);
        });
    else
        std::fprintf(stderr, "%s\n", platform::MakePrintable(message.GetUTF8CString()).c_str());
}

}  // namespace

struct BackgroundTransfer::State {
    std::atomic<bool> isCancelled = false;
    std::atomic<int64_t> sent = 0, total = 0;
    std::atomic<bool> isProgressPosted = false;  // one call at a time, however fast the bytes go
    Progressed progressed;
    Ended ended;
};

class BackgroundTransfer::Runner : public LXThreadRunner {
public:
    Runner(platform::TransferRequest request, std::shared_ptr<State> state)
        : LXThreadRunner("transfer"), request_(std::move(request)), state_(std::move(state)) {}

    void Run() override {
        const platform::TransferResult result =
            platform::RunTransfer(request_, [this](int64_t sent, int64_t total) {
                // Returning false tells RunTransfer to stop, so a cancellation takes effect at the
                // next progress report.
                PostProgress(sent, total);
                return !state_->isCancelled;
            });
        // Without a cancellation the result itself carries the file's name to the Ended callback.
        if (state_->isCancelled && !result.incompleteFile.empty()) TellOfRemains(result.incompleteFile);
        platform::CallOnMainLoop([state = state_, result] {
            // The destructor runs on the main thread as well, so the flag can't change between
            // this test and the call below.
            if (state->isCancelled) return;
            const Ended ended = std::move(state->ended);  // outlives the transfer that the call destroys
            ended(result);
        });
    }

private:
    void PostProgress(int64_t sent, int64_t total) {
        // Drops reports without a known total and those that repeat both numbers.
        if (total <= 0 || (state_->sent.exchange(sent) == sent && state_->total == total)) return;
        state_->total = total;
        // A call that is already waiting will read the newest numbers. Reports of 100, 200 and 300
        // bytes during one wait lead to a single call with 300.
        if (state_->isProgressPosted.exchange(true)) return;
        platform::CallOnMainLoop([state = state_] {
            // Cleared before the numbers are read, so that a report arriving from now on posts a
            // new call. Clearing it afterwards could lose the last one.
            state->isProgressPosted = false;
            if (!state->isCancelled && state->progressed) state->progressed(state->sent, state->total);
        });
    }

    const platform::TransferRequest request_;
    const std::shared_ptr<State> state_;
};

BackgroundTransfer::BackgroundTransfer(platform::TransferRequest request, Progressed progressed, Ended ended)
    : state_(std::make_shared<State>()) {
    // The callbacks must be in place before the thread starts, since it may finish at once.
    state_->progressed = std::move(progressed);
    state_->ended = std::move(ended);
    LXThreadRunner::Start(std::make_unique<Runner>(std::move(request), state_));
}

BackgroundTransfer::~BackgroundTransfer() {
    // Doesn't wait for the thread, which keeps the State alive until it has noticed.
    state_->isCancelled = true;
}

void SetTransferRemainsHandler(std::function<void(const TCFString&)> handler) {
    hasRemainsHandler = handler != nullptr;
    GetRemainsHandler() = std::move(handler);
}

TCFString DescribeTransferError(const platform::TransferResult& result) {
    using platform::TransferError;
    switch (result.error) {
        case TransferError::kNone:
        case TransferError::kCancelled:
            return {};
        case TransferError::kUnreadableFile:
            return GetText(texts::kResultUnreadable);
        case TransferError::kUnknownServer:
            return GetText(texts::kServerNotFound);
        case TransferError::kNoAnswer:
            return GetText(texts::kServerSilent);
        case TransferError::kConnectionLost:
            return GetText(texts::kConnectionLost);
        case TransferError::kNotSecure:
            return GetText(texts::kConnectionNotSecure);
        case TransferError::kLoginRefused:
            return GetText(texts::kLoginRefused);
        case TransferError::kNoFolder:
            return GetText(texts::kNoServerFolder);
        case TransferError::kNoRoom:
            return GetText(texts::kServerFull);
        case TransferError::kRefused:
            return GetText(texts::kServerRefused, std::to_string(result.serverStatus));
        case TransferError::kOther:
            break;
    }
    // Reached by kOther. It shows the transfer's own status, while kRefused shows the server's
    // reply.
    return GetText(texts::kUnexpectedError, std::to_string(result.status));
}
