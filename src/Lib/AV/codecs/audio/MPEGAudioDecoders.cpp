/*
 * Decodes single MPEG audio frames into interleaved stereo, as floats or 16-bit integers.
 * DecodeFrame reads the header, cuts the input to the length stated there and hands it to the
 * Decode of the chosen subclass; false from there becomes silence of the same length. The
 * subclasses keep their codec from frame to frame, so the frames of one stream belong in one
 * object, in order.
 */
#include "Lib/AV/codecs/audio/MPEGAudioDecoders.h"

#include "core/ByteReader.h"
#include "import/AudioConversion.h"

namespace av {

// Returns bytes, not samples. The output needs room for the largest case, 1152 * 2 * 4 = 9216
// bytes, since an unreadable header is answered with that many samples too.
int32_t MPEGAudioDecoder::DecodeFrame(std::span<const uint8_t> frame, bool floatOutput, void* output) {
    MPAudioHeaderInfo header;
    if (MPAudioParseHeader(frame.data(), frame.size(), header) != noErr)
        return WriteSilence(kMaxMPEGAudioFrameSamples, 2, floatOutput, output);
    const auto samples = int32_t(header.samplesPerFrame);
    // The size test has to come first: taking more bytes than the span holds is undefined.
    if (frame.size() < header.frameBytes ||
        !Decode(header, frame.first(header.frameBytes), floatOutput, output))
        return WriteSilence(samples, 2, floatOutput, output);
    return GetPCMSize(samples, 2, floatOutput);
}

bool MPEGAudioLibraryDecoder::Decode(const MPAudioHeaderInfo& header, std::span<const uint8_t> frame,
                                     bool floatOutput, void* output) {
    const CodecDescription* context = CodecInstanceGetContext(codec_);
    // Reopens only for a new channel count or sample rate. The bit rate isn't compared, so a
    // stream that varies it keeps its instance.
    if (!context || context->channels != header.channels ||
        context->sampleRate != int32_t(header.sampleRate)) {
        const CodecDescription description = {.codecKind = kCodecMPEGAudio,
                                              .sampleRate = int32_t(header.sampleRate),
                                              .bitRate = int32_t(header.bitRate),
                                              .channels = header.channels};
        if (CodecInstanceOpen(codec_, description) != noErr) return false;
    }
    if (CodecInstanceProcessFrame(codec_, frame, samples_.data()) == 0) return false;
    if (floatOutput)
        DownmixInt16ToFloatStereo(samples_.data(), static_cast<float*>(output), header.samplesPerFrame,
                                  header.channels, nullptr);
    else
        DownmixInt16ToInt16Stereo(samples_.data(), static_cast<int16_t*>(output), header.samplesPerFrame,
                                  header.channels, nullptr);
    return true;
}

bool MPEGAudioVectorDecoder::Decode(const MPAudioHeaderInfo& header, std::span<const uint8_t> frame,
                                    bool floatOutput, void* output) {
    // The minimum of 8 bytes also keeps the payload's start, at 4 or at 6 behind a CRC, inside the
    // frame.
    if (header.layer == 3 || frame.size() < 8 || !MPAudioVectorParseHeader(header_, ByteReader(frame).BE32()))
        return false;
    payload_.assign(frame.begin() + (header_.crcPresent ? 6 : 4), frame.end());
    CBitSource reader(new CBitSourceInlineManager(payload_.data(), int32_t(payload_.size())));
    reader.Prefetch(int32_t(payload_.size()) * 8);

    layer1_.duplicateMono = layer2_.duplicateMono = true;
    const MPAudioOutputVariant variant = floatOutput ? kMPAudioOutF32 : kMPAudioOutS16;
    return header.layer == 1 ? MPAudioVectorDecodeLayer1(layer1_, reader, output, variant)
                             : MPAudioVectorDecodeLayer2(layer2_, reader, output, variant);
}

bool MPEGAudioQTDecoder::Decode(const MPAudioHeaderInfo& header, std::span<const uint8_t> frame,
                                bool floatOutput, void* output) {
    if (header.layer != configured_.layer || header.sampleRate != configured_.sampleRate ||
        header.channels != configured_.channels) {
        // The layer is added to the code's last character, so Layer III asks for '.mp3'.
        decoder_ = OpenDefaultAudioDecoder({FourCC(".mp0") + header.layer}, int32_t(header.sampleRate),
                                           header.channels);
        // Kept even when nothing opened: the search isn't repeated for each frame, and the frames
        // are silence until the layer, rate or channel count changes.
        configured_ = header;
    }
    const DecodedFrame decoded = {
        decoder_ ? DecodePacket(*decoder_, platform::Packet(frame)) : platform::AudioFrame(),
        int32_t(header.sampleRate), int32_t(header.samplesPerFrame)};
    if (!decoded.audio || decoded.audio.channels > 2) return false;
    // Mix answers exactly samplesPerFrame stereo pairs, however many the decoder gave, so the
    // calls below can read that many.
    const float* samples = mixer_.Mix(decoded).data();
    if (floatOutput)
        DownmixFloatToFloatStereo(samples, static_cast<float*>(output), header.samplesPerFrame, 2, nullptr);
    else
        DownmixFloatToInt16Stereo(samples, static_cast<int16_t*>(output), header.samplesPerFrame, 2, nullptr);
    return true;
}

}  // namespace av
