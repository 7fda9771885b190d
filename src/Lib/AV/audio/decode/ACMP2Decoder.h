// The program's own decoder component for MPEG audio.
#pragma once

#include "Lib/AV/codecs/CodecInstance.h"
#include "Lib/AV/codecs/audio/ACBaseCodec.h"
#include "movies/decode/Components.h"

namespace av {

struct MPAudioHeaderInfo;

/// Registers the WAVE format 0x0050, once; null without the MPEG-4 library.
Component RegisterMPEGAudioDecoderComponent();

/// Formats, properties and the magic cookie.
class ACMP2Codec : public ACBaseCodec {
public:
    ACProperty GetProperty(OSType id) const override;
    std::vector<uint8_t> GetMagicCookie() const override;
    void SetMagicCookie(std::span<const uint8_t> cookie) override;
    void Initialize(const std::optional<ACFormat>& input, const std::optional<ACFormat>& output,
                    std::span<const uint8_t> cookie) override;

protected:
    ACMP2Codec();
    uint32_t GetFramesPerPacket() const override;

private:
    std::span<const uint32_t> GetBitRates() const override;

    int layer_ = 2;
};

class ACMP2Decoder : public ACMP2Codec {
public:
    void Initialize(const std::optional<ACFormat>& input, const std::optional<ACFormat>& output,
                    std::span<const uint8_t> cookie) override;
    size_t GetInputBufferSize() const override { return 8192; }
    size_t GetUsedInputBufferSize() const override { return input_.size(); }
    /// Of described packets it takes one.
    ACAppended AppendInputData(std::span<const uint8_t> data,
                               std::span<const ACPacketDescription> packets) override;
    /// Without any input the packet is silence.
    ACProduced ProduceOutputPackets(std::span<uint8_t> output) override;
    void Reset() override;

private:
    bool FindFrame(MPAudioHeaderInfo& header);
    void DecodeFrame(const MPAudioHeaderInfo& header);

    CodecInstance library_;
    std::vector<uint8_t> input_;
    std::vector<int16_t> pending_;
};

}  // namespace av
