// Gets an item ready for the preview while a progress bar shows how far that is.
#pragma once

#include "platform/base/FileCalls.h"
#include "preview/index/KavelMPEGParserTask.h"
#include "ui/core/CHIView.h"

/// Start, run the modal loop of the bar's window, and the delegate ends that: when the item has its index,
/// when it can't get one, and when the person cancels or quits.
class KavelParsingDelegate : public LPeriodical {
public:
    explicit KavelParsingDelegate(const CHIView& progressBar);
    /// Throws kErrNoUsableStream for a source that nothing plays.
    void Start(KavelAsset& item);
    void Cancel();
    bool IsCancelled() const { return isCancelled_; }
    /// Why the source couldn't be read; else 0.
    OSStatus GetStatus() const { return status_; }

    void Tick() override;

private:
    /// How far it is; none when it is done.
    std::optional<double> Advance();
    void End();
    OSStatus HandleCommand(TCarbonEvent& event);

    const CHIView progressBar_;
    KavelAsset* item_ = nullptr;
    const std::shared_ptr<platform::FileCalls> calls_ = std::make_shared<platform::FileCalls>();
    std::unique_ptr<KavelMPEGParserTask> task_;  // null for movies, whose readers index them
    TEventHandler<KavelParsingDelegate> handler_{this, &KavelParsingDelegate::HandleCommand};
    bool isCancelled_ = false;
    OSStatus status_ = noErr;
};
