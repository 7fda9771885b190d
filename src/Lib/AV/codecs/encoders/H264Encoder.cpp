/*
 * Checks a description, fills in its defaults and holds finished frames until they are fetched.
 * Open stores the description before it calls the subclass's Start, which may read it there;
 * afterwards AddOutput and TakeOutput share the list under a lock.
 */
#include "Lib/AV/codecs/encoders/H264Encoder.h"

#include "media/bitstream/H264AnnexB.h"

#include <cmath>
#include <utility>

namespace av {
namespace {

Fraction FindFrameRate(double rate) {
    // Compared in thousandths: 23.976 and 24000 / 1.001 both round to 23976, which gives
    // 24000/1001.
    for (const int frames : {24000, 30000, 60000})
        if (std::lround(rate * 1000) == std::lround(frames / 1.001)) return {frames, 1001, true};
    return NearestFraction(rate, 1000000, 1001);
}

}  // namespace

EncoderPlan::EncoderPlan(const CodecDescription& description)
    : frameRateFraction(FindFrameRate(description.frameRate)) {
    const CodecEncoderParameters& wanted = description.encoder;
    frameRate = double(frameRateFraction.numerator) / frameRateFraction.denominator;
    isSmall = description.width <= 640 && description.height <= 480 && frameRate <= 30.09 &&
              wanted.averageBitRate <= 2500000;
    keyFrameInterval =
        wanted.keyFrameInterval >= 1 ? wanted.keyFrameInterval : std::max(1, int32_t(std::lround(frameRate)));
    // A negative count asks for the default of 2.
    bFrames = isSmall || keyFrameInterval < 3 ? 0 : wanted.bFrameCount < 0 ? 2 : wanted.bFrameCount;
    hasSingleIDR = bFrames > 0 && !wanted.keepsKeyFrameInterval;
    aspect =
        GetH264AspectRatioIdc(description.inversePixelRatio > 0 ? 1.0 / description.inversePixelRatio : 1);
}

OSStatus H264Encoder::Open(const CodecDescription& description) {
    context_.description = description;
    // Written as a negated range so that NaN is refused too.
    if (description.width < 2 || description.height < 2 ||
        !(description.frameRate >= 0.01 && description.frameRate <= 1000))
        return kErrBadParameter;
    return Start(description, EncoderPlan(description));
}

void H264Encoder::AddOutput(EncodedFrame frame) {
    if (context_.description.bitstreamForm == kBitstreamLengthPrefixed)
        frame.bytes = ConvertAnnexBToLengthPrefixedAll(frame.bytes);
    std::lock_guard lock(mutex_);
    // The first frame's presentation becomes zero, so decode times can be negative: 3003 and 0
    // become 0 and -3003.
    if (!firstTime_) firstTime_ = frame.presentationTime;
    frame.presentationTime -= *firstTime_;
    frame.decodeTime -= *firstTime_;
    output_.push_back(std::move(frame));
}

std::vector<EncodedFrame> H264Encoder::TakeOutput() {
    std::lock_guard lock(mutex_);
    return std::exchange(output_, {});
}

}  // namespace av
