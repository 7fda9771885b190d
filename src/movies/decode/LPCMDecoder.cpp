#include "movies/decode/LPCMDecoder.h"

#include "core/ByteWriter.h"
#include "media/bitstream/LPCMHeaders.h"

#include <algorithm>
#include <string_view>
#include <utility>

using platform::AudioFrame;
using platform::DecodeResult;
using platform::Packet;

namespace {

struct Kind {
    OSType code;
    const char* codec;
    OSStatus (*parse)(std::span<const uint8_t> bytes, LPCMFrameInfo& info);
    size_t headerSize;
};
constexpr Kind kKinds[] = {{FourCC("pcms"), "s302m", ParseSMPTE302MHeader, 4},
                           {FourCC("pcmv"), "pcm_bluray", ParseBluRayLPCMHeader, 4},
                           {FourCC("pcmd"), "pcm_dvd", ParseDVDLPCMHeader, 3},
                           {FourCC("pcmh"), "pcm_dvd", ParseHDDVDLPCMHeader, 5}};

/// The bytes of a DVD that belong together. Beyond 16 bits, the upper words of four samples are followed by
/// their low bits, and a group may begin amid the channels.
size_t GetGroupSize(const LPCMFrameInfo& info) {
    if (info.bitsPerSample == 16) return 2 * size_t(info.channels);
    const int groups = 4 % info.channels == 0 ? 1 : info.channels == 8 ? 2 : info.channels;
    return size_t(groups * info.bitsPerSample / 2);
}

/// Whether the first pair that isn't zero holds the sync words Pa and Pb of SMPTE 337M.
template <class Sample>
bool HoldsDataBurst(std::span<const Sample> samples) {
    constexpr std::pair<uint32_t, uint32_t> kSyncWords[] = {
        {0xF8720000, 0x4E1F0000}, {0x6F872000, 0x54E1F000}, {0x96F87200, 0xA54E1F00}};
    constexpr int kShift = 32 - 8 * int(sizeof(Sample));
    for (size_t i = 0; i + 1 < samples.size(); i += 2) {
        const std::pair words(uint32_t(samples[i]) << kShift, uint32_t(samples[i + 1]) << kShift);
        if (words != std::pair(0u, 0u)) return std::ranges::count(kSyncWords, words) > 0;
    }
    return false;
}

template <class Sample>
void SilenceDataBurst(const AudioFrame& frame) {
    const std::span samples(reinterpret_cast<Sample*>(frame.Plane()), size_t(frame.samples) * 2);
    if (HoldsDataBurst(std::span<const Sample>(samples))) std::ranges::fill(samples, Sample(0));
}

class LPCMDecoder : public platform::AudioDecoder {
public:
    explicit LPCMDecoder(const Kind& kind) : kind_(kind) { Open(); }
    bool IsOpen() const { return decoder_ != nullptr; }

    DecodeResult Send(const Packet& packet) override {
        if (kind_.parse(packet.Data(), info_) != noErr || !IsOpen()) return DecodeResult::Damaged;
        if (std::string_view(kind_.codec) == "pcm_dvd") FollowGroups(packet.Size() - kind_.headerSize);
        return decoder_->Send(Convert(packet));
    }
    void Finish() override { decoder_->Finish(); }
    DecodeResult Receive(AudioFrame& frame) override {
        const DecodeResult result = decoder_->Receive(frame);
        if (result != DecodeResult::Done) return result;
        frame.sampleRate = info_.sampleRate;
        if (kind_.code == FourCC("pcms") && frame.channels == 2) {
            if (frame.format == platform::SampleFormat::S16) SilenceDataBurst<int16_t>(frame);
            if (frame.format == platform::SampleFormat::S32) SilenceDataBurst<int32_t>(frame);
        }
        return result;
    }
    void Flush() override { Open(); }

private:
    void Open() {
        platform::CodecParameters parameters;
        parameters.codec = kind_.codec;
        parameters.sampleRate = 48000;  // each packet tells its own
        parameters.channels = 2;
        if (auto decoder = platform::OpenAudioDecoder(parameters)) decoder_ = std::move(decoder);
        rest_ = 0;
    }

    /// Some muxers let a group go on in the next packet. But where packet after packet is whole groups, a
    /// rest comes from damage and would shift all that follows.
    void FollowGroups(size_t size) {
        const size_t group = GetGroupSize(info_);
        const bool isSplit = size % group != 0;
        if (!std::exchange(wasSplit_, isSplit) && !isSplit && rest_ > 0) Open();
        rest_ = (rest_ + size) % group;
    }

    Packet Convert(const Packet& packet) const {
        const std::span<const uint8_t> bytes = packet.Data();
        // Some recordings call six channels stereo, which the parser has seen through.
        if (constexpr int kStereo = 3;
            kind_.code == FourCC("pcmv") && info_.channels == 6 && bytes[2] >> 4 == kStereo) {
            constexpr uint8_t kFiveOneAt48kHz = 0x91;
            Packet corrected = packet.WithBytes(bytes);
            if (corrected.Size() > 0) corrected.WritableData()[2] = kFiveOneAt48kHz;
            return corrected;
        }
        if (kind_.code == FourCC("pcmh")) {  // as on a DVD, but for the header
            const uint32_t format = uint32_t(info_.bitsPerSample - 16) << 4 | uint32_t(info_.channels - 1);
            ByteWriter out;
            out.U8(0).U8(format).U8(0).Bytes(bytes.subspan(kind_.headerSize));
            return packet.WithBytes(out.Get());
        }
        return packet.Slice(0, size_t(info_.frameLength));
    }

    const Kind& kind_;
    std::unique_ptr<platform::AudioDecoder> decoder_;
    LPCMFrameInfo info_;
    size_t rest_ = 0;  // bytes of a group that the decoder holds
    bool wasSplit_ = false;
};

}  // namespace

std::unique_ptr<platform::AudioDecoder> OpenLPCMDecoder(OSType kind) {
    const auto* const found = std::ranges::find(kKinds, kind, &Kind::code);
    if (found == std::end(kKinds)) return nullptr;
    auto decoder = std::make_unique<LPCMDecoder>(*found);
    return decoder->IsOpen() ? std::move(decoder) : nullptr;
}
