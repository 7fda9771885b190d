// The parsers of the audio codings.
#pragma once

#include "Lib/AV/core/parsers/AVParserAudioBase.h"
#include "media/bitstream/AACHeaders.h"
#include "media/bitstream/DTSHeaders.h"
#include "media/bitstream/MLPHeaders.h"

namespace av {

class AVParserAudioMPEG : public AVParserAudioBase {
    using AVParserAudioBase::AVParserAudioBase;
    Header ParseHeader(std::span<const uint8_t> bytes, AVAudioFormatInfo& format) override;
};

/// AC-3 and E-AC-3, also with swapped bytes.
class AVParserAudioAC3 : public AVParserAudioBase {
    using AVParserAudioBase::AVParserAudioBase;
    Header ParseHeader(std::span<const uint8_t> bytes, AVAudioFormatInfo& format) override;
};

/// In ADTS or LATM.
class AVParserAudioAAC : public AVParserAudioBase {
    using AVParserAudioBase::AVParserAudioBase;
    Header ParseHeader(std::span<const uint8_t> bytes, AVAudioFormatInfo& format) override;
    int32_t GetBitRateStep() const override { return 32; }

    LATMState latm_;
};

class AVParserAudioDTS : public AVParserAudioBase {
    using AVParserAudioBase::AVParserAudioBase;
    Header ParseHeader(std::span<const uint8_t> bytes, AVAudioFormatInfo& format) override;
    int32_t GetBitRateStep() const override { return 8; }

    DTSSubstreamLBRInfo lbr_;
};

/// MLP and TrueHD.
class AVParserAudioMLP : public AVParserAudioBase {
    using AVParserAudioBase::AVParserAudioBase;
    bool AcceptPacket(const AVFeedPacket& packet) override;
    Header ParseHeader(std::span<const uint8_t> bytes, AVAudioFormatInfo& format) override;
    int32_t GetBitRateStep() const override { return 8; }

    MLPSyncState sync_;
    bool isInOtherSubstream_ = false;
};

class AVParserAudioDRA : public AVParserAudioBase {
    using AVParserAudioBase::AVParserAudioBase;
    Header ParseHeader(std::span<const uint8_t> bytes, AVAudioFormatInfo& format) override;
    int32_t GetBitRateStep() const override { return 32; }
};

/// LPCM has no sync words: each PES packet is a frame, with its header.
class AVParserAudioPCM : public AVParserAudioBase {
    using AVParserAudioBase::AVParserAudioBase;
    bool AcceptPacket(const AVFeedPacket& packet) override;
    Header ParseHeader(std::span<const uint8_t> bytes, AVAudioFormatInfo& format) override;
    void ParseBuffer() override {}
    void Finish(Ending ending) override;
    void ResetState() override;
    void CutPacket();

    bool isInPacket_ = false;
};

}  // namespace av
