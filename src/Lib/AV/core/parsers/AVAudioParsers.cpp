#include "Lib/AV/core/parsers/AVAudioParsers.h"

#include "core/ByteReader.h"
#include "media/bitstream/DRAHeaders.h"
#include "media/bitstream/LPCMHeaders.h"
#include "media/bitstream/MPEGAudioHeaders.h"

namespace av {

AVParserAudioBase::Header AVParserAudioMPEG::ParseHeader(std::span<const uint8_t> bytes,
                                                         AVAudioFormatInfo& format) {
    if (bytes[0] != 0xFF) return Header::kInvalid;
    const MPEGAudioHeaderInfo header = ParseMPEGAudioHeader(CBitStream(bytes), false);
    format.SetFromHeader(header);
    return header ? Header::kValid : Header::kInvalid;
}

AVParserAudioBase::Header AVParserAudioAC3::ParseHeader(std::span<const uint8_t> bytes,
                                                        AVAudioFormatInfo& format) {
    const uint16_t sync = ByteReader(bytes).BE16();
    if (sync != 0x0B77 && sync != 0x770B) return Header::kInvalid;
    const AC3HeaderInfo header = ParseAC3Header(CBitStream(bytes), false);
    format.SetFromHeader(header);
    return header ? Header::kValid : Header::kInvalid;
}

AVParserAudioBase::Header AVParserAudioAAC::ParseHeader(std::span<const uint8_t> bytes,
                                                        AVAudioFormatInfo& format) {
    AACFrameInfo info;
    if (audioIndex_ == kAudioLATM) {
        const uint32_t header = ByteReader(bytes).BE24();
        if (header >> 13 != 0x2B7) return Header::kInvalid;
        const size_t size = 3 + (header & 0x1FFF);
        if (bytes.size() < size) return Header::kIncomplete;
        if (ParseLOASFrameInfo(bytes.first(size), info, latm_) != noErr) return Header::kInvalid;
    } else if (ParseADTSFrameInfo(bytes, info) != noErr) {
        return Header::kInvalid;
    }
    format.SetFromAAC(info);
    return Header::kValid;
}

AVParserAudioBase::Header AVParserAudioDTS::ParseHeader(std::span<const uint8_t> bytes,
                                                        AVAudioFormatInfo& format) {
    constexpr size_t kSubstreamHeader = 16;
    DTSFrameInfo info;
    const OSStatus status = ParseDTSFrameHeader(bytes, info, true, lbr_);
    if (status != noErr) return status == kErrNeedMoreBytes ? Header::kIncomplete : Header::kInvalid;
    // An extension substream belongs to its core frame, but counts only once its header is in sight.
    const auto size = size_t(info.frameSize);
    if (info.variant == 0 && bytes.size() > size && bytes.size() < size + kSubstreamHeader &&
        bytes[size] == 0x64) {
        return Header::kIncomplete;
    }
    format.SetFromDTS(info);
    return Header::kValid;
}

bool AVParserAudioMLP::AcceptPacket(const AVFeedPacket& packet) {
    // A Blu-ray stream carries AC-3 packets between those of TrueHD.
    constexpr int32_t kExtendedStream = 0xFD, kTrueHD = 0x72;
    if (packet.flags & AVFeedPacket::kPESStart) {
        isInOtherSubstream_ = packet.streamID == kExtendedStream && packet.extensionStreamID != kTrueHD;
    }
    return !isInOtherSubstream_;
}

AVParserAudioBase::Header AVParserAudioMLP::ParseHeader(std::span<const uint8_t> bytes,
                                                        AVAudioFormatInfo& format) {
    MLPFrameInfo info;
    const OSStatus status = ParseMLPFrameInfo(bytes, info, sync_);
    if (status != noErr) return status == kErrNeedMoreBytes ? Header::kIncomplete : Header::kInvalid;
    format.SetFromMLPHeader(info);
    return Header::kValid;
}

AVParserAudioBase::Header AVParserAudioDRA::ParseHeader(std::span<const uint8_t> bytes,
                                                        AVAudioFormatInfo& format) {
    DRAFrameInfo info;
    if (ParseDRAFrameHeader(bytes, info) != noErr) return Header::kInvalid;
    format.SetFromDRAHeader(info);
    return Header::kValid;
}

AVParserAudioBase::Header AVParserAudioPCM::ParseHeader(std::span<const uint8_t> bytes,
                                                        AVAudioFormatInfo& format) {
    static constexpr MPEGAudioHeaderInfo (*kParsers[])(const CBitStream&) = {
        ParseLPCMHeaderPCMS, ParseLPCMHeaderPCMV, ParseLPCMHeaderPCMD, ParseLPCMHeaderPCMH};
    const MPEGAudioHeaderInfo header = kParsers[audioIndex_ - kAudioS302M](CBitStream(bytes));
    if (!header || header.frameLength <= 0 || header.samplesPerFrame <= 0) return Header::kInvalid;
    format.SetFromHeader(header);
    return size_t(header.frameLength) <= bytes.size() ? Header::kValid : Header::kIncomplete;
}

bool AVParserAudioPCM::AcceptPacket(const AVFeedPacket& packet) {
    if (packet.remainingPESLength > 0) {
        CutPacket();
        isInPacket_ = true;
    }
    return isInPacket_;
}

void AVParserAudioPCM::CutPacket() {
    AVAudioFormatInfo format;
    if (GetBuffered().size() >= kLookAhead && ParseHeader(GetBuffered(), format) == Header::kValid) {
        EmitFrame(format);
    }
    Consume(GetBuffered().size());
}

void AVParserAudioPCM::Finish(Ending ending) {
    CutPacket();
    AVParserAudioBase::Finish(ending);
}

void AVParserAudioPCM::ResetState() {
    AVParserAudioBase::ResetState();
    isInPacket_ = false;
}

}  // namespace av
