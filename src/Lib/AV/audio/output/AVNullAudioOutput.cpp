#include "Lib/AV/audio/output/AVNullAudioOutput.h"

namespace av {

void AVNullAudioOutput::Play() {
    const std::lock_guard lock(mutex_);
    if (!sucker_) StartSucker();
}

void AVNullAudioOutput::Pause() {
    const std::lock_guard lock(mutex_);
    sucker_.reset();
}

void AVNullAudioOutput::Flush() {
    const std::lock_guard lock(mutex_);
    if (sucker_) StartSucker();  // the frame that it holds would move the clock to the old place
}

void AVNullAudioOutput::SetProvider(AVAudioProvider* provider) {
    const std::lock_guard lock(mutex_);
    if (provider == provider_) return;
    provider_ = provider;
    StartSucker();
}

void AVNullAudioOutput::StartSucker() {
    sucker_.reset();
    if (provider_) sucker_.emplace(*provider_, GetSynchronizer(), group_);
}

}  // namespace av
