// The way of teletext, captions and subtitles. It decodes nothing: the host's VBI interface does.
#pragma once

#include "Lib/AV/captions/AVDisplayVBI.h"
#include "Lib/AV/core/host/AVPipelineConfig.h"
#include "core/text/TCFString.h"

namespace av {

/// Stop comes before its destruction.
class AVVBIPipeline : private AVVBIOutput {
public:
    class Client {
    public:
        virtual ~Client() = default;
        virtual void SetVBIAspect(double aspect) = 0;
        virtual void SetStatusText(const TCFString& text) = 0;
    };

    AVVBIPipeline(const AVPipelineConfig& config, Client& player);
    ~AVVBIPipeline() override = default;
    virtual void Stop();

    void PushVBIFrame(const AVFeedPacket& packet) { decoder_.PushVBIPacket(packet); }
    void Reset();
    void SetDecoderOption(int32_t option, int32_t value) { decoder_.SetVBIOption(option, value); }

private:
    void UnitProcessed(int64_t referenceTime, int64_t pts) override;
    void SetAspect(double aspect) override { player_.SetVBIAspect(aspect); }
    void SetStatusText(const TCFString& text) override { player_.SetStatusText(text); }

    AVVBIInterface& decoder_;
    Client& player_;
    std::optional<AVDisplayVBI> display_;  // none in an export
    bool isStarted_ = true;
};

}  // namespace av
