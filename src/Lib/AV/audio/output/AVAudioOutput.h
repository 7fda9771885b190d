// The end of a movie's audio chain: pulls frames from a provider, and tells the synchroniser what is heard.
#pragma once

#include "Lib/AV/audio/output/AVAudioProvider.h"
#include "Lib/AV/core/clock/AVSynchronizer.h"
#include "Lib/AV/core/frames/AVStreamFormatTable.h"

namespace av {

class AVAudioDecoder;

enum AVChannelMode : int32_t { kChannelsAsTheyAre, kLeftOnBoth, kRightOnBoth };

/// Any thread. Outputs with a device are made, stopped, shut down and let go on the main thread.
class AVAudioOutput : public CCountedObject {
public:
    struct Format {
        int32_t sampleRate = 0, channels = 0;
        AVAudioIndex decoderID = kAudioNone;
        bool operator==(const Format&) const = default;
    };

    virtual void Play() = 0;
    virtual void Pause() = 0;
    /// The movie pauses: a pause that is cheap to end.
    virtual void Hold() { Pause(); }
    /// Before another output takes its place.
    virtual void Stop() = 0;
    /// For good: no frame is pulled after it.
    virtual void Shutdown() { Stop(); }
    virtual void Flush() = 0;

    /// The old provider gets no call after it. Not owned; may be null.
    virtual void SetProvider(AVAudioProvider* provider) = 0;
    /// Whether it is ready for such frames; else SetFormat tells it what is coming. Those that wait keep
    /// their own format, and the output changes when the first other one is due.
    virtual bool IsFormat(const Format&) const { return true; }
    virtual void SetFormat(const Format&) {}
    virtual int64_t GetCurrentTime() const = 0;
    /// Without the device the frames are consumed at the clock's pace.
    virtual void ClaimDevice(bool claim) = 0;
    void SetSynchronizer(TCounted<AVSynchronizer> synchronizer);

    virtual void SetVolume(float volume) { volume_ = volume; }  // 0 to 1
    float GetVolume() const { return volume_; }
    void SetChannelMode(int32_t mode) { channelMode_ = mode; }  // AVChannelMode
    int32_t GetChannelMode() const { return channelMode_; }
    virtual void SetRate(double rate) { rate_ = rate; }
    double GetRate() const { return rate_; }
    void SetRateIfChanged(double rate);

    // Around the times in which the provider hands out nothing.
    virtual void DeliverySuspended() {}
    virtual void DeliveryResumed() {}
    /// Whether frames are being taken, so that the clock may start.
    virtual bool IsConsuming(bool /*isDeviceGivenUp*/) const { return true; }
    virtual bool IsPassThrough() const { return false; }
    /// After running short the output stays silent until this is called.
    virtual void ClearUnderrun() {}
    /// What the decoder holds counts as buffered. Not owned; may be null.
    virtual void SetLatencySource(const AVAudioDecoder*) {}

protected:
    TCounted<AVSynchronizer> GetSynchronizer() const;

private:
    mutable std::mutex synchronizerMutex_;
    TCounted<AVSynchronizer> synchronizer_;
    std::atomic<float> volume_ = 1;
    std::atomic<int32_t> channelMode_ = kChannelsAsTheyAre;
    std::atomic<double> rate_ = 1;
};

}  // namespace av
