// What the two H.264 encoders behind the dispatcher share. Conversions don't use them: those are encoded by
// the encoder component.
#pragma once

#include "Lib/AV/codecs/CodecBackEnd.h"
#include "import/atoms/PictureSize.h"
#include "media/bitstream/H264Headers.h"

#include <mutex>
#include <optional>
#include <vector>

namespace av {

struct EncodedFrame {
    std::vector<uint8_t> bytes;  // in the description's bitstream form
    bool isKeyFrame = false;
    int64_t presentationTime = 0, decodeTime = 0;  // 90 kHz, from the first frame's presentation
};

/// The description with its defaults filled in.
struct EncoderPlan {
    explicit EncoderPlan(const CodecDescription& description);

    double frameRate;  // NTSC's rates exactly
    Fraction frameRateFraction;
    bool isSmall;  // for devices that play only the Baseline profile
    int32_t keyFrameInterval, bFrames;
    bool hasSingleIDR;  // the key frames behind the first are plain I frames, and B frames refer across them
    H264AspectRatio aspect;
};

class H264Encoder : public CodecBackEnd {
public:
    OSStatus Open(const CodecDescription& description) final;
    /// A picture of the description's size; '2vuy' is the first plane.
    virtual void Encode(const CodecPicturePlanes& picture) = 0;
    /// No picture follows.
    virtual void Finish() = 0;
    /// The frames that are complete, in the order of the stream.
    std::vector<EncodedFrame> TakeOutput();

protected:
    virtual OSStatus Start(const CodecDescription& description, const EncoderPlan& plan) = 0;
    bool IsInputPacked() const { return context_.description.pictureFormat == kPicture2vuy; }
    /// Takes units behind start codes. Any thread.
    void AddOutput(EncodedFrame frame);

private:
    std::mutex mutex_;
    std::vector<EncodedFrame> output_;
    std::optional<int64_t> firstTime_;
};

}  // namespace av
