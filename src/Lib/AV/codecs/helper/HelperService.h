// The helper process of one family: started on first use, started again when it has ended, and ending by
// itself with this process. Any thread.
#pragma once

#include "Lib/AV/codecs/helper/HelperProtocol.h"
#include "platform/process/MessagePort.h"

#include <memory>
#include <mutex>

namespace av {

class LXChildProcess;

class HelperService {
public:
    struct Link {
        platform::MessagePort port;
        std::shared_ptr<LXChildProcess> helper;
    };

    explicit HelperService(const HelperFamily& family) : family_(family) {}
    ~HelperService();
    static HelperService& GetMPEG2();
    static HelperService& GetH264();
    const HelperFamily& GetFamily() const { return family_; }

    /// Nothing when the tool is missing, or has had a second and doesn't answer.
    std::optional<Link> Connect();
    /// Ends a helper that has died or hangs, and waits until it is gone.
    void Bury(LXChildProcess& helper);

private:
    bool IsRunning() const;
    void EndIfStopped();

    const HelperFamily& family_;
    std::mutex mutex_;
    std::shared_ptr<LXChildProcess> helper_;
};

inline bool EnsureMPEG2HelperRunning() {
    return HelperService::GetMPEG2().Connect().has_value();
}
inline bool EnsureH264HelperRunning() {
    return HelperService::GetH264().Connect().has_value();
}

}  // namespace av
