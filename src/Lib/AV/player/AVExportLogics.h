// In place of presentation: frames go to the export client whenever the clock runs, without waiting for their
// time.
#pragma once

#include "Lib/AV/audio/AVAudioLogic.h"
#include "Lib/AV/video/AVVideoLogic.h"

namespace av {

/// Without a client the frames are decoded and dropped.
class AVVideoLogicExporter : public AVVideoLogicPlayer {
public:
    AVVideoLogicExporter(AVPlayerOwner* player, AVExportClient* client)
        : AVVideoLogicPlayer(player), client_(client) {}

    bool WaitForFrameTime(const AVFrameVideo& frame, int64_t generation) override;
    void DrawFrame(const TCounted<AVFrameVideo>& frame, bool isRedraw) override;
    void EndOfStream() override;
    bool IsFrameAhead(const AVFrameVideo&) const override { return false; }
    int32_t GetModeCode() const override { return 3; }
    bool AllowsDrop(const AVFrameVideo&) const override { return false; }
    bool AllowsPerformanceControl() const override { return false; }

private:
    AVExportClient* const client_;
};

class AVAudioLogicExporter : public AVAudioLogic {
public:
    explicit AVAudioLogicExporter(AVExportClient* client) : client_(client) {}

    void PushFrame(const TCounted<AVFrameAudio>& frame) override;
    void Flush() override;
    AVAudioBufferState GetBufferState(const AVAudioDevice&, int32_t) const override {
        return kAudioBufferFull;
    }

private:
    AVExportClient* const client_;
};

}  // namespace av
