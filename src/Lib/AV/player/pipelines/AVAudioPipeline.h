// The audio half of a running movie: it chooses device and output. A subclass supplies the frames.
#pragma once

#include "Lib/AV/audio/AVAudioDecoder.h"
#include "Lib/AV/audio/AVAudioDevice.h"
#include "Lib/AV/audio/output/AVAudioOutput.h"

namespace av {

/// Any thread; outputs are opened and closed on the main thread, while no frames are pushed.
class AVAudioPipeline {
public:
    explicit AVAudioPipeline(const AVPipelineConfig& config);
    virtual ~AVAudioPipeline() = default;
    void Start();
    /// Once, before frames come.
    virtual void SetLogic(TCounted<AVAudioLogic> logic);
    /// Falls silent for good, also while frames are pushed.
    void StopOutput() { GetOutput()->Stop(); }
    /// Before its destruction.
    virtual void Close();

    /// The preferred one if it will do; an empty record when nothing is to be heard.
    AVAudioDevice ChooseDevice() const;
    /// Rate, volume and channel mode carry over. What fails leaves the null output, which plays in silence.
    void OpenOutput(const AVAudioDevice& device, bool isDigital);
    AVAudioDevice GetDevice() const;

    /// True when the frame's time lies well before the last one's.
    virtual bool PushFrame(const TCounted<AVFrame>&) { return false; }
    virtual void SetInputBlocked(bool) {}
    void ResetDecoding();

    void PausePresentation() { GetOutput()->Hold(); }
    void ResumePresentation() { GetOutput()->Play(); }
    void SetRate(double rate) { GetOutput()->SetRateIfChanged(rate); }
    void SetSeeking(bool seeking) { logic_->SetSeeking(seeking); }
    void SetVolume(double volume) { display_->SetVolume(volume); }
    /// Muting gives the device up.
    void SetMuted(bool muted);
    void SetChannelMode(int32_t mode) { GetOutput()->SetChannelMode(mode); }
    int32_t GetChannelMode() const { return GetOutput()->GetChannelMode(); }
    void SetChunkClient(std::shared_ptr<AVChunkClient> client) {
        display_->SetChunkClient(std::move(client));
    }

    virtual bool IsInputFull() const { return display_->IsInputBlocked(); }
    bool IsPassThrough() const { return GetOutput()->IsPassThrough(); }
    bool IsOutputConsuming() const { return GetOutput()->IsConsuming(isMuted_); }
    AVAudioBufferState GetBufferState(int32_t underruns) const {
        return display_->GetBufferState(GetDevice(), underruns);
    }
    void ClearUnderrun() { GetOutput()->ClearUnderrun(); }
    void DropEarlyFrames() { display_->DropEarlyFrames(); }
    int64_t GetFirstQueuedTime() const { return display_->GetFirstQueuedTime(); }
    int64_t GetLastTime() const { return display_->GetLastTime(); }
    int64_t AdjustTime(int64_t time, int64_t referencePTS) const {
        return display_->AdjustTime(time, referencePTS);
    }
    void GetStatus(AVPlayerStatus& status) const { display_->GetStatus(status); }

protected:
    virtual void OnOutputOpened(AVAudioOutput&) {}
    virtual void OnOutputClosing(AVAudioOutput&) {}
    virtual void ResetDecoder() {}

    const AVPipelineConfig config_;
    const TCounted<AVAudioDisplay> display_;

private:
    bool IsSilent() const { return config_.exportClient || config_.flags & kPlayerNoPresentation; }
    TCounted<AVAudioOutput> GetOutput() const;
    TCounted<AVAudioOutput> MakeOutput(const AVAudioDevice& device, bool isDigital) const;
    void CloseOutput();
    void InstallOutput(TCounted<AVAudioOutput> output);

    TCounted<AVAudioLogic> logic_ = MakeCounted<AVAudioLogic>();
    std::atomic<bool> isMuted_ = false;

    mutable std::mutex mutex_;
    TCounted<AVAudioOutput> output_;  // never none
    AVAudioDevice device_;
    std::vector<TCounted<AVAudioOutput>> retired_;  // another thread may still be asking one
};

class AVAudioPipelineWithDecoder final : public AVAudioPipeline {
public:
    using AVAudioPipeline::AVAudioPipeline;

    bool PushFrame(const TCounted<AVFrame>& frame) override;
    void SetInputBlocked(bool blocked) override;

private:
    void OnOutputOpened(AVAudioOutput& output) override;
    void OnOutputClosing(AVAudioOutput& output) override;
    void ResetDecoder() override;
    std::shared_ptr<AVAudioDecoder> GetDecoder() const;

    std::atomic<int64_t> lastPTS_ = 0;
    mutable std::mutex decoderMutex_;
    std::shared_ptr<AVAudioDecoder> decoder_;
};

}  // namespace av
