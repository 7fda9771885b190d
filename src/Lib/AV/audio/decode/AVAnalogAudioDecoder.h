// Decodes each frame to float stereo on the caller's thread; the samples travel on in the same frame.
#pragma once

#include "Lib/AV/audio/AVAudioDecoder.h"
#include "Lib/AV/audio/decode/PCMDecoder.h"

namespace av {

class AVAnalogAudioDecoder : public AVAudioDecoder {
public:
    using AVAudioDecoder::AVAudioDecoder;

    void DecodeFrame(const TCounted<AVFrame>& frame) override;
    void Flush() override;

private:
    PCMDecoder decoder_;
    std::atomic<bool> wasFlushed_ = false;
};

}  // namespace av
