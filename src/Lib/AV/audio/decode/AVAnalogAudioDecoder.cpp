/*
 * Turns coded audio frames into float PCM and passes them on to the display, dropping them while
 * the decoder is told to.
 */
#include "Lib/AV/audio/decode/AVAnalogAudioDecoder.h"

#include "Lib/AV/codecs/CodecRegistry.h"

namespace av {

void AVAnalogAudioDecoder::DecodeFrame(const TCounted<AVFrame>& coded) {
    const TCounted<AVFrameAudio> frame = FrameCast<AVFrameAudio>(coded);
    if (!frame || IsDroppingFrames()) return;
    // Flush only sets the flag; decoder_ itself is touched here alone.
    if (wasFlushed_.exchange(false)) decoder_.Flush();

    const bool isImplicitSBR = IsImplicitSBREnabled();
    decoder_.SetImplicitSBR(isImplicitSBR);
    const std::span<const float> pcm = decoder_.DecodeToFloat(GetAudioIndex(*frame), frame->GetPayload());
    // Asked again, since dropping may have begun during decoding.
    if (pcm.empty() || IsDroppingFrames()) return;

    AVAudioFormatInfo format = isImplicitSBR ? WithImplicitSBR(frame->GetFormat()) : frame->GetFormat();
    format.outputChannels = 2;
    frame->SetFormat(format);
    frame->SetPCM(pcm);
    GetDisplay().PushFrame(frame);
}

void AVAnalogAudioDecoder::Flush() {
    wasFlushed_ = true;
    GetDisplay().Flush();
}

}  // namespace av
