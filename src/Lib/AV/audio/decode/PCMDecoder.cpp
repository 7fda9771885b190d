#include "Lib/AV/audio/decode/PCMDecoder.h"

#include "Lib/AV/audio/decode/CAACDecoder.h"
#include "Lib/AV/audio/decode/CDRAAudioDecoder.h"
#include "Lib/AV/audio/decode/CMLPDecoder.h"
#include "Lib/AV/audio/decode/LPCMDecoder.h"
#include "Lib/AV/codecs/CodecRegistry.h"
#include "Lib/AV/codecs/audio/AC3DecoderContext.h"
#include "Lib/AV/codecs/audio/DTSDecoderContext.h"
#include "Lib/AV/codecs/audio/MPEGAudioDecoders.h"
#include "Lib/AV/mpegaudio/MPAudioDecoder.h"

namespace av {
namespace {

// The longest frame is a whole PES packet of 16-bit mono.
constexpr size_t kMaxFrameSamples = 32768;
static_assert(kMaxFrameSamples >= kMaxDTSFrameSamples && kMaxFrameSamples >= kAC3FrameSamples &&
              kMaxFrameSamples >= kMaxMPEGAudioFrameSamples);

template <class Decoder>
Decoder& Need(std::optional<Decoder>& slot) {
    return slot ? *slot : slot.emplace();
}

/// Null for the portable decoder.
std::unique_ptr<MPEGAudioDecoder> CreateMPEGAudioDecoder(CodecBackEndID id) {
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
    if ((format.codec == kAudioCodecADTS || format.codec == kAudioCodecLATM) &&
        IsImplicitSBRRate(format.sampleRate) && format.samplesPerFrame <= 1024) {
        format.sampleRate *= 2;
        format.samplesPerFrame *= 2;
    }
    return format;
}

struct PCMDecoder::Decoders {
    std::optional<std::unique_ptr<MPEGAudioDecoder>> mpeg;
    std::optional<MPAudioDecoderState> portableMPEG;
    std::optional<AC3DecoderContext> ac3;
    std::optional<DTSDecoderContext> dts;
    CMLPDecoder mlp;
    LPCMDecoderState lpcm;
    CDRAAudioDecoder dra;
    std::unique_ptr<CAACDecoder> aac;
};

PCMDecoder::PCMDecoder() : decoders_(std::make_unique<Decoders>()) {}
PCMDecoder::~PCMDecoder() = default;

std::span<const float> PCMDecoder::DecodeToFloat(AVAudioIndex id, std::span<const uint8_t> frame) {
    return Decode(id, frame, floats_);
}

std::span<const int16_t> PCMDecoder::DecodeToInt16(AVAudioIndex id, std::span<const uint8_t> frame) {
    return Decode(id, frame, integers_);
}

void PCMDecoder::Flush() {
    decoders_->mlp.Flush();
    decoders_->lpcm = {};
}

template <class Sample>
std::span<const Sample> PCMDecoder::Decode(AVAudioIndex id, std::span<const uint8_t> frame,
                                           std::vector<Sample>& buffer) {
    buffer.resize(2 * kMaxFrameSamples);
    const PCMTarget out = {{reinterpret_cast<uint8_t*>(buffer.data()), buffer.size() * sizeof(Sample)},
                           std::is_same_v<Sample, float>};
    return std::span(buffer).first(size_t(std::max(Decode(id, frame, out), 0)) / sizeof(Sample));
}

int32_t PCMDecoder::Decode(AVAudioIndex id, std::span<const uint8_t> frame, const PCMTarget& out) {
    switch (id) {
        case kAudioMPEG:
            return DecodeMPEGAudio(frame, out);
        case kAudioAC3:
        case kAudioEAC3:
            return AC3DecodeFrame(Need(decoders_->ac3), frame, out.isFloat, out.bytes.data());
        case kAudioDTS:
            return DTSDecodeFrame(Need(decoders_->dts), frame, out.isFloat, out.bytes.data());
        case kAudioMLP:
            return decoders_->mlp.Decode(frame, out);
        case kAudioDRA:
            return decoders_->dra.Decode(frame, out);
        case kAudioS302M:
            return DecodeSMPTE302MAudio(frame, out);
        case kAudioBluRayLPCM:
            return DecodeBluRayLPCM(frame, out);
        case kAudioDVDLPCM:
            return DecodeDVDLPCM(decoders_->lpcm, frame, out);
        case kAudioHDDVDLPCM:
            return DecodeHDDVDLPCM(decoders_->lpcm, frame, out);
        case kAudioADTS:
            return DecodeAAC(frame, FourCC("aac "), out);
        case kAudioLATM:
            return DecodeAAC(frame, FourCC("loas"), out);
        default:
            return 0;
    }
}

int32_t PCMDecoder::DecodeMPEGAudio(std::span<const uint8_t> frame, const PCMTarget& out) {
    if (!decoders_->mpeg) decoders_->mpeg = CreateMPEGAudioDecoder(GetMPEGAudioDecoderID());
    if (const auto& decoder = *decoders_->mpeg)
        return decoder->DecodeFrame(frame, out.isFloat, out.bytes.data());
    return MPAudioDecodeFrame(Need(decoders_->portableMPEG), frame, out.isFloat, out.bytes.data());
}

int32_t PCMDecoder::DecodeAAC(std::span<const uint8_t> frame, OSType format, const PCMTarget& out) {
    if (!decoders_->aac) decoders_->aac = CreateAACDecoder(GetAACDecoderID());
    decoders_->aac->SetImplicitSBR(isImplicitSBR_);
    return decoders_->aac->Decode(frame, format, out);
}

}  // namespace av
