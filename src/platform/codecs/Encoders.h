// Encoders for the codec back-ends: frames in, packets out. One thread at a time uses an encoder.
#pragma once

#include "platform/codecs/Frames.h"
#include "platform/codecs/Packet.h"

#include <memory>
#include <vector>

namespace platform {

class Encoder {
public:
    virtual ~Encoder() = default;
    // Each answers the packets that have become complete, in the order of the stream.
    virtual std::vector<Packet> Encode(const VideoFrame& frame) = 0;  // 4:2:0; its timestamp counts frames
    virtual std::vector<Packet> Encode(const AudioFrame& frame) = 0;  // planar floats, one packet's worth
    virtual std::vector<Packet> Finish() = 0;
};

enum class H264Profile { Baseline, Main };
enum class FieldCoding { Progressive, TopFieldFirst };

/// Units come behind start codes, with the parameter sets before every key frame.
struct H264EncoderSettings {
    int width = 0, height = 0;
    Rational frameRate;
    Rational pixelAspect = {1, 1};  // width over height
    int64_t bitRate = 0;
    int64_t peakBitRate = 0, bufferBits = 0;  // 0: not limited
    H264Profile profile = H264Profile::Main;
    int level = 31;  // level_idc
    int keyFrameInterval = 25;
    int bFrames = 0;
    bool isOpenGOP = false;  // B frames before a key frame may refer to it
    FieldCoding fieldCoding = FieldCoding::Progressive;
    int videoFormat = 5;  // video_format of the VUI
    ColorDescription color;
};

bool HasH264Encoder();
// Null when there is no such encoder, or it refuses the settings.
std::unique_ptr<Encoder> OpenH264Encoder(const H264EncoderSettings& settings);
std::unique_ptr<Encoder> OpenAC3Encoder(int sampleRate, uint64_t channelLayout, int bitRate);

}  // namespace platform
