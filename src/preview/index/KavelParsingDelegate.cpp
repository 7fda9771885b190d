#include "preview/index/KavelParsingDelegate.h"

#include "conversion/items/KavelAsset.h"
#include "core/Errors.h"
#include "platform/ui/Window.h"
#include "preview/ItemPreparation.h"
#include "preview/MainLayout.h"

namespace {

constexpr int32_t kProgressSteps = 1000;
constexpr double kPatience = 60;  // seconds, as when films are added: worn discs take their time

}  // namespace

KavelParsingDelegate::KavelParsingDelegate(const CHIView& progressBar) : progressBar_(progressBar) {
    progressBar_->As<platform::ProgressBar>()->SetIndeterminate(false);
    progressBar_.SetMaximum(kProgressSteps);
    progressBar_.SetValue(0);
    handler_.Install(*progressBar_.GetOwner(), {kEventCommandProcess, kEventRawKeyDown});
}

void KavelParsingDelegate::Start(KavelAsset& item) {
    item_ = &item;
    const platform::FileCalls::Scope scope(calls_);
    if (item.IsMPEGAnalysed()) task_ = std::make_unique<KavelMPEGParserTask>(item);
    StartTimerWithInterval(0.01);
}

void KavelParsingDelegate::Tick() {
    std::optional<double> progress;
    status_ = CatchStatus("indexing", [&] { progress = Advance(); });
    if (!progress) return End();
    progressBar_.SetValue(int32_t(*progress * kProgressSteps));
}

std::optional<double> KavelParsingDelegate::Advance() {
    if (calls_->GetLongest().seconds > kPatience) {
        item_->CancelOwnReaderMovie();
        ThrowLException(kErrNoSuchVolume);
    }
    const platform::FileCalls::Scope scope(calls_);
    if (task_) {
        if (!task_->IsDone()) return task_->GetProgress();
        item_->SetStreamInfo(task_->GetIndex());
        if (!item_->IsSourceIndexed()) ThrowLException(kErrNoUsableStream);
        return std::nullopt;
    }
    item_->OpenOwnReaderMovie();
    return item_->IsSourceIndexed() ? std::nullopt : std::optional(item_->GetOwnReaderIndexProgress());
}

void KavelParsingDelegate::Cancel() {
    isCancelled_ = true;
    item_->CancelOwnReaderMovie();
    End();
}

void KavelParsingDelegate::End() {
    RemoveFromSecondList();
    progressBar_.GetOwner()->QuitModalLoop();
}

OSStatus KavelParsingDelegate::HandleCommand(TCarbonEvent& event) {
    const OSType command = event.Get(kParamCommand).commandID;
    if (command == kCommandQuit)
        PostQuitCommand();
    else if (command != ids::kCancelIndexingButton && event.Get(kParamCharacter) != kKeyEscape)
        return kErrNotHandled;
    Cancel();
    return noErr;
}
