// H.264 by the platform's encoder.
#pragma once

#include "Lib/AV/codecs/encoders/H264Encoder.h"
#include "platform/codecs/Encoders.h"

namespace av {

// Numbers the pictures it feeds to the platform's encoder and turns the packets' frame counts into
// stream times, using the frame length that Start works out.
class CICMH264Encoder : public H264Encoder {
public:
    void Encode(const CodecPicturePlanes& picture) override;
    void Finish() override;

private:
    OSStatus Start(const CodecDescription& description, const EncoderPlan& plan) override;
    void Collect(const std::vector<platform::Packet>& packets);

    std::unique_ptr<platform::Encoder> encoder_;
    double ticksPerFrame_ = 0;
    int64_t frameCount_ = 0;
};

}  // namespace av
