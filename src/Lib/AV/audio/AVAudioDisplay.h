// Where all audio of a movie leaves the decoders: it goes on to the logic and the host's chunk client, and
// its format is noted for the player's status.
#pragma once

#include "Lib/AV/audio/AVAudioLogic.h"
#include "Lib/AV/core/host/AVPipelineConfig.h"

namespace av {

class AVChunkClient;
struct AVDecodedAudioChunk;
struct AVPlayerStatus;

/// Any thread.
class AVAudioDisplay : public CCountedObject {
public:
    explicit AVAudioDisplay(const AVPipelineConfig& config) : owner_(*config.owner) {}

    // Each may be none.
    void SetLogic(TCounted<AVAudioLogic> logic);
    void SetSynchronizer(TCounted<AVSynchronizer> synchronizer);
    void SetChunkClient(std::shared_ptr<AVChunkClient> client);
    void DeliverChunk(const AVDecodedAudioChunk& chunk);

    /// Waits as the logic does.
    void PushFrame(const TCounted<AVFrameAudio>& frame);
    /// Flushes, and the next frame counts as the first.
    void Reset();
    void SetVolume(double volume);
    void GetStatus(AVPlayerStatus& status) const;
    void Dump(std::ostream& out) const;

    // See AVAudioLogic.
    void Flush() { GetLogic()->Flush(); }
    void SuspendDelivery() { GetLogic()->SuspendDelivery(); }
    void ResumeDelivery() { GetLogic()->ResumeDelivery(); }
    void DropEarlyFrames() { GetLogic()->DropEarlyFrames(); }
    bool IsInputBlocked() const { return GetLogic()->IsInputBlocked(); }
    int64_t GetFirstQueuedTime() const { return GetLogic()->GetFirstQueuedTime(); }
    int64_t GetQueuedDuration() const { return GetLogic()->GetQueuedDuration(); }
    AVAudioBufferState GetBufferState(const AVAudioDevice& device, int32_t halves) const {
        return GetLogic()->GetBufferState(device, halves);
    }
    int64_t GetLastTime() const { return GetLogic()->GetLastTime(); }
    /// -1 without a logic.
    int64_t AdjustTime(int64_t time, int64_t referencePTS) const;

private:
    /// One that does nothing while there is none.
    TCounted<AVAudioLogic> GetLogic() const;
    /// Answers the number of resets so far.
    int64_t NoteFormat(const AVFrameAudio& frame);
    void Announce(const AVFrameAudio& frame, int64_t resetCount);

    AVPlayerOwner& owner_;
    const TCounted<AVAudioLogic> noLogic_ = MakeCounted<AVAudioLogic>();

    mutable std::mutex mutex_;  // never held while another object is called
    TCounted<AVAudioLogic> logic_ = noLogic_;
    TCounted<AVSynchronizer> synchronizer_;
    std::shared_ptr<AVChunkClient> chunkClient_;
    double volume_ = 1;
    int32_t codecID_ = 0;
    AVAudioFormatInfo format_;
    int64_t resetCount_ = 0;
    int64_t firstPTS_ = 0;
    std::optional<AVAudioLayout> layout_;
};

/// The output gets no frames during its scope.
class StAVAudioDisplaySuspend {
public:
    explicit StAVAudioDisplaySuspend(TCounted<AVAudioDisplay> display) : display_(std::move(display)) {
        display_->SuspendDelivery();
    }
    ~StAVAudioDisplaySuspend() { display_->ResumeDelivery(); }
    StAVAudioDisplaySuspend(const StAVAudioDisplaySuspend&) = delete;

private:
    const TCounted<AVAudioDisplay> display_;
};

}  // namespace av
