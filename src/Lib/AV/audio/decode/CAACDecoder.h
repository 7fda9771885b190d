// AAC in ADTS or LATM/LOAS framing.
#pragma once

#include "Lib/AV/codecs/audio/FrameDecoding.h"
#include "media/bitstream/AACHeaders.h"

#include <memory>
#include <vector>

namespace av {

/// Whether AAC at this rate may hide spectral band replication, and so is played at twice the rate.
constexpr bool IsImplicitSBRRate(int32_t sampleRate) {
    return sampleRate >= 1 && sampleRate < 32000;
}

/// Decodes the LC core. With the implicit-SBR option, low rates are doubled by interpolation.
class CAACDecoder {
public:
    virtual ~CAACDecoder() = default;

    void SetImplicitSBR(bool isOn) { isImplicitSBR_ = isOn; }
    bool IsImplicitSBR() const { return isImplicitSBR_; }
    int32_t GetOutputSampleRate() const { return info_.sampleRate * GetFactor(info_); }

    /// `format` is 'aac ' (ADTS) or 'loas'.
    DecodedFrame Decode(std::span<const uint8_t> frame, OSType format);

private:
    virtual bool DecodesSBR() const { return false; }

    int32_t GetFactor(const AACFrameInfo& info) const;
    bool Configure(const AACFrameInfo& info);
    platform::Packet GetPayload(std::span<const uint8_t> frame, const AACFrameInfo& info) const;
    platform::AudioFrame DecodePayload(const platform::Packet& payload);
    platform::AudioFrame Upsample2x(const platform::AudioFrame& core);

    bool isImplicitSBR_ = false;
    LATMState latm_;
    AACFrameInfo info_;
    std::vector<uint8_t> config_;
    std::unique_ptr<platform::AudioDecoder> decoder_;
    std::vector<float> previous_;  // of each channel
};

/// Where a doubled stream really carries band replication, it is decoded.
class CAACDecoderMC : public CAACDecoder {
    bool DecodesSBR() const override { return true; }
};

}  // namespace av
