/*
 * Routes each coded audio frame to the decoder for its format and returns float samples. MPEG
 * audio is written as stereo straight into mpegSamples_; everything else becomes a DecodedFrame
 * that mixer_ turns into the result. Decoders live in one shared structure and keep their state
 * between calls, most being created when their format first appears. Flush drops only the MLP and
 * LPCM decoders, and the next frame opens them anew.
 */
#include "Lib/AV/audio/decode/PCMDecoder.h"

#include "Lib/AV/audio/decode/CAACDecoder.h"
#include "Lib/AV/audio/decode/CDRAAudioDecoder.h"
#include "Lib/AV/audio/decode/CMLPDecoder.h"
#include "Lib/AV/codecs/CodecRegistry.h"
#include "Lib/AV/codecs/audio/AC3DecoderContext.h"
#include "Lib/AV/codecs/audio/DTSDecoderContext.h"
#include "Lib/AV/codecs/audio/MPEGAudioDecoders.h"
#include "Lib/AV/mpegaudio/MPAudioDecoder.h"
#include "movies/decode/LPCMDecoder.h"

namespace av {
namespace {

template <class Decoder>
Decoder& Need(std::optional<Decoder>& slot) {
    return slot ? *slot : slot.emplace();
}

/// Null for the portable decoder.
std::unique_ptr<MPEGAudioDecoder> CreateMPEGAudioDecoder(CodecBackEndID id) {
    // Null also stands for an unknown or unavailable back end, so the portable decoder is the
    // fallback for both.
    if (!IsCodecBackEndAvailable(id)) return nullptr;
    if (id == FourCC("MAFF")) return std::make_unique<MPEGAudioLibraryDecoder>();
    if (id == FourCC("MAMD")) return std::make_unique<MPEGAudioVectorDecoder>();
    if (id == FourCC("MAQT")) return std::make_unique<MPEGAudioQTDecoder>();
    return nullptr;
}

std::unique_ptr<CAACDecoder> CreateAACDecoder(CodecBackEndID id) {
    if (id == FourCC("ADMC") && IsCodecBackEndAvailable(id)) return std::make_unique<CAACDecoderMC>();
    return std::make_unique<CAACDecoder>();
}

}  // namespace

AVAudioIndex GetAudioIndex(const AVFrameAudio& frame) {
    // The codec decides for these four; all others go by the type of the frame.
    switch (frame.GetFormat().codec) {
        case kAudioCodecBluRayLPCM:
            return kAudioBluRayLPCM;
        case kAudioCodecDVDLPCM:
            return kAudioDVDLPCM;
        case kAudioCodecHDDVDLPCM:
            return kAudioHDDVDLPCM;
        case kAudioCodecLATM:
            return kAudioLATM;
        default:
            return AVStreamFormatTable::AudioIndexOfFrameType(frame.GetType());
    }
}

AVAudioFormatInfo WithImplicitSBR(AVAudioFormatInfo format) {
    // The length limit keeps a doubled format from being doubled again: 12000 Hz with 1024 samples
    // becomes 24000 with 2048, a rate that would still qualify. The rate test is the one
    // CAACDecoder uses, so the format matches its output.
    if ((format.codec == kAudioCodecADTS || format.codec == kAudioCodecLATM) &&
        IsImplicitSBRRate(format.sampleRate) && format.samplesPerFrame <= 1024) {
        format.sampleRate *= 2;
        format.samplesPerFrame *= 2;
    }
    return format;
}

struct PCMDecoder::Decoders {
    // An empty optional means not chosen yet, a null pointer inside it that the portable decoder
    // was chosen.
    std::optional<std::unique_ptr<MPEGAudioDecoder>> mpeg;
    std::optional<MPAudioDecoderState> portableMPEG;
    std::optional<AC3DecoderContext> ac3;
    std::optional<DTSDecoderContext> dts;
    CMLPDecoder mlp;
    std::unique_ptr<platform::AudioDecoder> lpcm;
    OSType lpcmKind = 0;
    CDRAAudioDecoder dra;
    std::unique_ptr<CAACDecoder> aac;
};

PCMDecoder::PCMDecoder() : decoders_(std::make_unique<Decoders>()) {}
// Defined here because destroying the unique_ptr needs the complete Decoders type.
PCMDecoder::~PCMDecoder() = default;

std::span<const float> PCMDecoder::DecodeToFloat(AVAudioIndex id, std::span<const uint8_t> frame) {
    return id == kAudioMPEG ? DecodeMPEGAudio(frame) : mixer_.Mix(Decode(id, frame));
}

void PCMDecoder::Flush() {
    decoders_->mlp.Flush();
    decoders_->lpcm.reset();
}

DecodedFrame PCMDecoder::Decode(AVAudioIndex id, std::span<const uint8_t> frame) {
    switch (id) {
        case kAudioAC3:
        case kAudioEAC3:
            return Need(decoders_->ac3).Decode(frame);
        case kAudioDTS:
            return DTSDecodeFrame(Need(decoders_->dts), frame);
        case kAudioMLP:
            return decoders_->mlp.Decode(frame);
        case kAudioDRA:
            return decoders_->dra.Decode(frame);
        case kAudioS302M:
            return DecodeLPCM(frame, FourCC("pcms"));
        case kAudioBluRayLPCM:
            return DecodeLPCM(frame, FourCC("pcmv"));
        case kAudioDVDLPCM:
            return DecodeLPCM(frame, FourCC("pcmd"));
        case kAudioHDDVDLPCM:
            return DecodeLPCM(frame, FourCC("pcmh"));
        case kAudioADTS:
            return DecodeAAC(frame, FourCC("aac "));
        case kAudioLATM:
            return DecodeAAC(frame, FourCC("loas"));
        default:
            return {};
    }
}

/// The decoders of MPEG audio make stereo themselves.
std::span<const float> PCMDecoder::DecodeMPEGAudio(std::span<const uint8_t> frame) {
    mpegSamples_.resize(2 * size_t(kMaxMPEGAudioFrameSamples));
    // The back end is chosen once; a later change of the preferred ID doesn't affect this object.
    if (!decoders_->mpeg) decoders_->mpeg = CreateMPEGAudioDecoder(GetMPEGAudioDecoderID());
    const auto& decoder = *decoders_->mpeg;
    const int32_t size =
        decoder ? decoder->DecodeFrame(frame, true, mpegSamples_.data())
                : MPAudioDecodeFrame(Need(decoders_->portableMPEG), frame, true, mpegSamples_.data());
    // The size is in bytes, and a negative one counts as no output. 1152 stereo samples are 9216
    // bytes, so 2304 floats. The span points into mpegSamples_ and is overwritten by the next MPEG
    // frame.
    return std::span(mpegSamples_).first(size_t(std::max(size, 0)) / sizeof(float));
}

DecodedFrame PCMDecoder::DecodeAAC(std::span<const uint8_t> frame, OSType format) {
    if (!decoders_->aac) decoders_->aac = CreateAACDecoder(GetAACDecoderID());
    // Passed on with every frame, so a changed option takes effect at the next one.
    decoders_->aac->SetImplicitSBR(isImplicitSBR_);
    return decoders_->aac->Decode(frame, format);
}

DecodedFrame PCMDecoder::DecodeLPCM(std::span<const uint8_t> frame, OSType kind) {
    std::unique_ptr<platform::AudioDecoder>& decoder = decoders_->lpcm;
    // The exchange stands first so that the new kind is recorded in any case. A change of kind
    // replaces the decoder, and a missing one, after Flush or a failed opening, is opened again
    // with the next frame.
    if (std::exchange(decoders_->lpcmKind, kind) != kind || !decoder) decoder = OpenLPCMDecoder(kind);
    const platform::AudioFrame decoded =
        decoder ? DecodePacket(*decoder, platform::Packet(frame)) : platform::AudioFrame();
    return {decoded, decoded.sampleRate, decoded.samples};
}

}  // namespace av
