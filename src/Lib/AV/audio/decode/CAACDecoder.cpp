/*
 * Decodes AAC by parsing the ADTS or LOAS header, describing the stream to a platform decoder and
 * giving it the bare payload. Configure stores the header in info_, which later steps and damaged
 * frames rely on, and must succeed before DecodePayload uses decoder_. With implicit SBR, low
 * rates come out doubled, either by the decoder itself or by Upsample2x.
 */
#include "Lib/AV/audio/decode/CAACDecoder.h"

#include "import/AudioConversion.h"

namespace av {
namespace {

constexpr int32_t kAACLC = 2;

/// The AudioSpecificConfig of ISO/IEC 14496-3. A decoder looks for SBR unless it is told that there is none.
std::vector<uint8_t> MakeConfig(const AACFrameInfo& info, bool allowsSBR) {
    // Enough for the longest case: 60 bits, aligned to 64, then 8 for the comment length and 17
    // for the SBR refusal make 89 bits, or 12 bytes.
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

DecodedFrame CAACDecoder::Decode(std::span<const uint8_t> frame, OSType format) {
    AACFrameInfo info;
    const OSStatus status = format == FourCC("loas")   ? ParseLOASFrameInfo(frame, info, latm_)
                            : format == FourCC("aac ") ? ParseADTSFrameInfo(frame, info)
                                                       : kErrBadParameter;
    // A damaged frame takes rate and length from the last one that reached Configure, so it still
    // has a duration, but no audio.
    if (status != noErr) info = info_;
    // Doubling both keeps the duration: 1024 samples at 24000 Hz become 2048 at 48000.
    DecodedFrame decoded = {.sampleRate = info.sampleRate * GetFactor(info),
                            .samples = info.samplesPerFrame * GetFactor(info)};
    if (status == noErr && info.audioObjectType == kAACLC && size_t(info.frameLength) <= frame.size() &&
        Configure(info))
        decoded.audio = DecodePayload(GetPayload(frame, info));
    return decoded;
}

bool CAACDecoder::Configure(const AACFrameInfo& info) {
    info_ = info;
    std::vector<uint8_t> config = MakeConfig(info, DecodesSBR() && GetFactor(info) == 2);
    // The decoder carries state from frame to frame, so it is replaced only when the configuration
    // changes. As config_ is stored before opening, a failed opening isn't repeated for the same
    // configuration.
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
    // A LATM payload is placed and measured in bits and may begin inside a byte, so it is copied
    // out; 1001 bits take 126 bytes.
    in.SkipBits(stream.payloadStart);
    if (stream.payloadLength > in.BitsLeft()) return {};
    platform::Packet payload((stream.payloadLength + 7) / 8);
    return in.GetBytes(payload.WritableData(), payload.Size()) ? payload : platform::Packet();
}

platform::AudioFrame CAACDecoder::DecodePayload(const platform::Packet& payload) {
    platform::AudioFrame decoded = DecodePacket(*decoder_, payload);
    const int32_t wanted = info_.samplesPerFrame * GetFactor(info_);
    // For a doubled frame of 1024, 2048 samples mean that the decoder applied SBR itself and 1024
    // that it gave the core only. Any other count is discarded.
    if (decoded.samples == wanted) return decoded;
    return 2 * decoded.samples == wanted ? Upsample2x(decoded) : platform::AudioFrame();
}

platform::AudioFrame CAACDecoder::Upsample2x(const platform::AudioFrame& core) {
    if (core.format != platform::SampleFormat::F32 || !core.planar) return {};
    auto doubled = platform::AudioFrame::Allocate(core.format, true, 2 * core.sampleRate, core.channels,
                                                  2 * core.samples, core.channelLayout);
    if (!doubled) return {};
    previous_.resize(size_t(core.channels));
    for (int channel = 0; channel < core.channels; ++channel) {
        const auto* in = reinterpret_cast<const float*>(core.Plane(channel));
        auto* out = reinterpret_cast<float*>(doubled.Plane(channel));
        // Carried over from the last frame, so that no step arises at the border.
        float& previous = previous_[size_t(channel)];
        // Each input yields the sample before it and the mean of both: after 0, the inputs 1 and 3
        // give 0, 0.5, 1, 2. The output thus lags by one core sample.
        for (int i = 0; i < core.samples; ++i) {
            *out++ = previous;
            *out++ = (previous + in[i]) / 2;
            previous = in[i];
        }
    }
    return doubled;
}

}  // namespace av
