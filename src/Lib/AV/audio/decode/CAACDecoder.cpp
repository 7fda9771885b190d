#include "Lib/AV/audio/decode/CAACDecoder.h"

#include "import/AudioConversion.h"

namespace av {
namespace {

constexpr int32_t kAACLC = 2;

/// The AudioSpecificConfig of ISO/IEC 14496-3. A decoder looks for SBR unless it is told that there is none.
std::vector<uint8_t> MakeConfig(const AACFrameInfo& info, bool allowsSBR) {
    std::vector<uint8_t> config(16);
    CBitStream out(config.data(), config.size());
    // Configuration 0: the stream brings its own program_config_element, or is two single channels.
    const bool needsProgram = info.channelConfiguration == 0;
    const int layout = ChannelConfigForLayoutTag(AudioChannelLayoutForCount(info.channels), false);
    out.PutBits(5, kAACLC);
    out.PutBits(4, uint32_t(AudioSampleRateIndex(info.sampleRate, false)));
    out.PutBits(4, needsProgram ? 0 : uint32_t(layout));
    out.PutBits(3, 0);  // GASpecificConfig
    if (needsProgram) {
        out.PutBits(4 + 2, 1);  // element_instance_tag, object_type
        out.PutBits(4, uint32_t(AudioSampleRateIndex(info.sampleRate, false)));
        out.PutBits(4, 2);                      // num_front_channel_elements
        out.PutBits(4 + 4 + 2 + 3 + 4 + 3, 0);  // no other elements, no mixdowns
        out.PutBits(5, 0);                      // single channels with the tags 0 and 1
        out.PutBits(5, 1);
        out.ByteAlign();
        out.PutBits(8, 0);  // comment_field_bytes
    }
    if (!allowsSBR) {
        out.PutBits(11, 0x2B7);  // syncExtensionType
        out.PutBits(5, 5);       // SBR
        out.PutBits(1, 0);       // is not present
    }
    out.ByteAlign();
    config.resize(out.GetBytePosition());
    return config;
}

}  // namespace

int32_t CAACDecoder::GetFactor(const AACFrameInfo& info) const {
    return isImplicitSBR_ && IsImplicitSBRRate(info.sampleRate) ? 2 : 1;
}

int32_t CAACDecoder::Decode(std::span<const uint8_t> frame, OSType format, const PCMTarget& out) {
    AACFrameInfo info;
    const OSStatus status = format == FourCC("loas")   ? ParseLOASFrameInfo(frame, info, latm_)
                            : format == FourCC("aac ") ? ParseADTSFrameInfo(frame, info)
                                                       : kErrBadParameter;
    if (status != noErr) {
        info = info_;
    } else if (info.audioObjectType == kAACLC && size_t(info.frameLength) <= frame.size() &&
               Configure(info)) {
        if (const int32_t size = DecodePayload(GetPayload(frame, info), out)) return size;
    }
    return out.WriteSilence(size_t(info.samplesPerFrame * GetFactor(info)));
}

bool CAACDecoder::Configure(const AACFrameInfo& info) {
    info_ = info;
    std::vector<uint8_t> config = MakeConfig(info, DecodesSBR() && GetFactor(info) == 2);
    if (config != config_) {
        platform::CodecParameters parameters;
        parameters.codec = "aac";
        parameters.extradata = config_ = std::move(config);
        decoder_ = platform::OpenAudioDecoder(parameters);
    }
    return decoder_ != nullptr;
}

platform::Packet CAACDecoder::GetPayload(std::span<const uint8_t> frame, const AACFrameInfo& info) const {
    if (info.format == FourCC("aac "))
        return platform::Packet(frame.first(size_t(info.frameLength)).subspan(size_t(info.headerLength)));
    const LATMState::Stream& stream = latm_.streams.front();
    CBitStream in(frame);
    in.SkipBits(stream.payloadStart);
    if (stream.payloadLength > in.BitsLeft()) return {};
    platform::Packet payload((stream.payloadLength + 7) / 8);
    return in.GetBytes(payload.WritableData(), payload.Size()) ? payload : platform::Packet();
}

int32_t CAACDecoder::DecodePayload(const platform::Packet& payload, const PCMTarget& out) {
    const platform::AudioFrame decoded = DecodePacket(*decoder_, payload);
    if (!decoded) return 0;
    const std::span<const float> samples = interleaver_.Convert(decoded, decoded.sampleRate, decoded.samples);
    const int32_t wanted = info_.samplesPerFrame * GetFactor(info_);
    if (decoded.samples == wanted) return out.WriteDownmix(samples, decoded.channels, decoded.channelLayout);
    if (2 * decoded.samples != wanted) return 0;
    std::vector<float> stereo(2 * size_t(decoded.samples));
    const PCMTarget core = {{reinterpret_cast<uint8_t*>(stereo.data()), stereo.size() * sizeof(float)}};
    core.WriteDownmix(samples, decoded.channels, decoded.channelLayout);
    return Upsample2x(stereo, out);
}

int32_t CAACDecoder::Upsample2x(std::span<const float> stereo, const PCMTarget& out) {
    std::vector<float> doubled(2 * stereo.size());
    for (size_t i = 0; i < stereo.size(); ++i) {
        float& previous = previousPair_[i % 2];
        const size_t place = 2 * i - i % 2;
        doubled[place] = previous;
        doubled[place + 2] = (previous + stereo[i]) / 2;
        previous = stereo[i];
    }
    return out.WriteDownmix(doubled, 2);
}

}  // namespace av
