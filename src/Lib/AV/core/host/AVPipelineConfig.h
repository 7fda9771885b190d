// What the stages of decoding and presentation know of the player that they work for.
#pragma once

#include "Lib/AV/core/clock/AVSynchronizer.h"
#include "Lib/AV/core/frames/AVFrameAudio.h"
#include "Lib/AV/core/frames/AVFrameVideo.h"
#include "Lib/AV/core/host/AVHostInterfaces.h"

namespace av {

class AVThreadGroup;

/// The movie player, seen from its pipelines. Any thread; no call waits for the main thread.
class AVPlayerOwner {
public:
    enum TransferMode { kTransferUnpaced = 1, kTransferLowLatency = 2 };

    virtual ~AVPlayerOwner() = default;
    virtual AVPublicInterface& GetPublicInterface() = 0;
    virtual bool HasTransferTarget() const { return false; }
    virtual int32_t GetTransferMode() const { return 0; }

    /// Asked before the frame is decoded.
    virtual AVSeekRole FindSeekRole(const AVFrameVideo&) { return AVSeekRole::None; }
    /// Whether a decoded picture is to be shown: not while a seek is short of its target. hasStarted says
    /// that the display has had its key picture.
    virtual bool OnVideoFrameDecoded(AVFrameVideo& /*frame*/, bool hasStarted) { return hasStarted; }
    virtual void OnVideoFramePresented(const AVFrameVideo&) {}
    /// The end marker has reached the display's thread, behind the last picture.
    virtual void OnVideoEnded() {}

    virtual void NoteAudioLayout(const AVAudioLayout&) {}
    virtual bool IsAudioSuppressed() const { return false; }
    virtual AVAudioProcessorSet* GetAudioProcessors() const { return nullptr; }
};

struct AVPipelineConfig {
    AVPlayerOwner* owner = nullptr;
    TCounted<AVSynchronizer> synchronizer{};
    TCounted<CTimeBase> clock{};
    AVExportClient* exportClient = nullptr;
    int32_t flags = 0;  // AVPlayerFlags
    AVThreadGroup* threadGroup = nullptr;
};

}  // namespace av
