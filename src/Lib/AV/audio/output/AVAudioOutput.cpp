#include "Lib/AV/audio/output/AVAudioOutput.h"

#include <cmath>

namespace av {

void AVAudioOutput::SetSynchronizer(TCounted<AVSynchronizer> synchronizer) {
    const std::lock_guard lock(synchronizerMutex_);
    synchronizer_.swap(synchronizer);
}

TCounted<AVSynchronizer> AVAudioOutput::GetSynchronizer() const {
    const std::lock_guard lock(synchronizerMutex_);
    return synchronizer_;
}

void AVAudioOutput::SetRateIfChanged(double rate) {
    if (std::abs(GetRate() - rate) >= 0.001) SetRate(rate);
}

}  // namespace av
