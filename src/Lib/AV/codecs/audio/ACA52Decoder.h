// The program's own decoder component for AC-3 and E-AC-3.
#pragma once

#include "Lib/AV/codecs/audio/AC3DecoderContext.h"
#include "Lib/AV/codecs/audio/ACBaseCodec.h"
#include "movies/decode/Components.h"

namespace av {

/// Registers 'ac-3', 'ec-3' and the WAVE format 0x2000, once; answers the first.
Component RegisterAC3DecoderComponent();

/// Formats, properties and the magic cookie.
class ACA52Codec : public ACBaseCodec {
public:
    ACProperty GetProperty(OSType id) const override;
    std::vector<uint8_t> GetMagicCookie() const override;
    void SetMagicCookie(std::span<const uint8_t> cookie) override;
    void Initialize(const std::optional<ACFormat>& input, const std::optional<ACFormat>& output,
                    std::span<const uint8_t> cookie) override;

protected:
    ACA52Codec();

private:
    uint32_t GetFramesPerPacket() const override { return kAC3FrameSamples; }
    std::span<const uint32_t> GetBitRates() const override;

    uint8_t bsid_ = 8;
};

/// Decodes into one to six channels: C, L R, L R S, L R Ls Rs, L C R Ls Rs, and these with LFE.
class ACA52Decoder : public ACA52Codec {
public:
    std::vector<platform::Speaker> GetSpeakers() const override { return context_.GetOutput().GetSpeakers(); }
    void Initialize(const std::optional<ACFormat>& input, const std::optional<ACFormat>& output,
                    std::span<const uint8_t> cookie) override;
    size_t GetInputBufferSize() const override { return 65536; }
    size_t GetUsedInputBufferSize() const override { return input_.size() - consumed_; }
    /// Makes room for that many bytes beforehand; appending does so by itself.
    void ReallocateInputBuffer(size_t size) { input_.reserve(size); }
    ACAppended AppendInputData(std::span<const uint8_t> data,
                               std::span<const ACPacketDescription> packets) override;
    ACProduced ProduceOutputPackets(std::span<uint8_t> output) override;
    void Reset() override;

private:
    bool LacksSyncWord(std::span<const uint8_t> packet) const;
    std::span<const uint8_t> FindFrame();

    AC3DecoderContext context_;
    std::vector<uint8_t> input_;
    size_t consumed_ = 0;
};

}  // namespace av
