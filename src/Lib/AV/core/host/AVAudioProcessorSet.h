// The host's effects and meters, which see the samples just before they are heard.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

namespace av {

struct AVAudioBlock {
    std::span<float> samples;  // interleaved
    int32_t sampleRate = 0, channels = 0;
};

class AVAudioProcessor {
public:
    virtual ~AVAudioProcessor() = default;
    virtual void Process(const AVAudioBlock& block) = 0;
};

/// Any thread; doesn't own the processors.
class AVAudioProcessorSet {
public:
    bool IsEnabled() const { return isEnabled_; }
    void SetEnabled(bool enabled) { isEnabled_ = enabled; }

    void Add(AVAudioProcessor& processor) {
        std::lock_guard lock(mutex_);
        processors_.push_back(&processor);
    }
    void Remove(AVAudioProcessor& processor) {
        std::lock_guard lock(mutex_);
        std::erase(processors_, &processor);
    }
    void Process(const AVAudioBlock& block) {
        std::lock_guard lock(mutex_);
        for (AVAudioProcessor* processor : processors_) processor->Process(block);
    }

private:
    std::atomic<bool> isEnabled_ = false;
    std::mutex mutex_;
    std::vector<AVAudioProcessor*> processors_;
};

}  // namespace av
