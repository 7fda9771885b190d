/*
 * Turns a provider's frames into blocks of 16-bit words of one fixed size. Fill pulls frames until
 * enough words wait, and Append adds them as bursts or as PCM, both through Extend. A frame of
 * another format is parked until the words of the old one are used up. PullFrame cuts a block from
 * the front and reckons its time back from the end of the last frame.
 */
#include "Lib/AV/audio/digital/AVDigitalAudioPad.h"

#include "Lib/AV/audio/AVAudioDevice.h"
#include "Lib/AV/audio/decode/CAACDecoder.h"
#include "Lib/AV/codecs/audio/AC3DecoderContext.h"
#include "Lib/AV/core/clock/AVSynchronizer.h"
#include "Lib/AV/runtime/AVTime.h"
#include "core/ByteReader.h"
#include "core/MediaTime.h"
#include "import/AudioConversion.h"
#include "platform/sound/DigitalAudioOutput.h"

#include <algorithm>
#include <utility>

namespace av {
namespace {

constexpr size_t kBlockWords = 2 * platform::DigitalAudioOutput::kBlockFrames;
constexpr size_t kPreambleWords = 4;

size_t GetMaxPayload(size_t periodFrames) {
    // Two bytes a word, less the preamble: a period of 1536 frames has 3072 words and room for
    // 6136 bytes.
    return 2 * (2 * periodFrames - kPreambleWords);
}

bool IsLate(const AVFrameAudio& frame) {
    return (frame.GetFlags() & AVFrame::kHasHostTime) &&
           !AVSynchronizer::IsWithinTolerance(AVMicroseconds() - frame.GetHostTime(), true);
}

}  // namespace

OSType PassThroughFormatForDecoderID(AVAudioIndex id) {
    const bool isBurst =
        id == kAudioAC3 || id == kAudioDTS || (id == kAudioEAC3 && IsEAC3ConverterAvailable());
    return isBurst ? kCompressedAudioFormat : kLinearPCMFormat;
}

PassThroughFormat GetPassThroughFormat(AVAudioIndex id, int32_t sampleRate) {
    // Has to agree with the pad's decoder, which has implicit SBR on: where 24000 counts as such a
    // rate, its AAC comes out at 48000.
    const bool isDoubled = (id == kAudioADTS || id == kAudioLATM) && IsImplicitSBRRate(sampleRate);
    return {sampleRate * (isDoubled ? 2 : 1), PassThroughFormatForDecoderID(id)};
}

AVDigitalAudioPad::AVDigitalAudioPad(AVAudioProvider& provider) : provider_(provider) {
    decoder_.SetImplicitSBR(true);
}

AVDigitalAudioPad::~AVDigitalAudioPad() = default;

/// Makes a block ready. Silence follows the last words of a format.
bool AVDigitalAudioPad::Fill() {
    while (words_.size() < kBlockWords) {
        const TCounted<AVFrameAudio> frame = other_ ? std::exchange(other_, nullptr) : provider_.PullFrame();
        const PassThroughFormat format =
            frame ? GetPassThroughFormat(GetAudioIndex(*frame), frame->GetFormat().sampleRate) : format_;
        if (frame && format == format_) {
            // A late frame adds no words, but the end times below still move past it.
            if (!IsLate(*frame)) Append(*frame);
            endPTS_ = frame->GetPTS() + frame->GetDuration();
            endCTS_ = frame->GetCTS() + frame->GetDuration();
            continue;
        }
        other_ = frame;
        // The limiter's samples belong to the old format, so they come out before its last block
        // is closed.
        if (limiter_.GetHeldSamples() > 0) {
            AppendLimited(limiter_.Exchange({}));
        } else if (!frame || !words_.empty()) {
            // With a parked frame, a short rest becomes the format's last block; without one, it
            // waits for more frames.
            return frame != nullptr;
        } else {
            format_ = format;
        }
    }
    return true;
}

std::optional<PassThroughFormat> AVDigitalAudioPad::GetNextFormat() {
    return Fill() ? std::optional(format_) : std::nullopt;
}

TCounted<AVFrameAudio> AVDigitalAudioPad::PullFrame() {
    if (!Fill()) return nullptr;
    // Taken before the padding, which has no part in the time. At 48000 Hz, 4320 words and 240
    // held pairs make 4800 words or 50 ms, so with an end at 2 s the block begins at 1.95 s.
    const int64_t waiting = ToTicks(words_.size() + 2 * size_t(limiter_.GetHeldSamples()));
    words_.resize(std::max(words_.size(), kBlockWords));
    auto block = MakeCounted<AVFrameAudio>(kFramePCM);
    block->SetPayload({reinterpret_cast<const uint8_t*>(words_.data()), kBlockWords * sizeof(int16_t)});
    block->SetTimes(endPTS_ - waiting, endCTS_ - waiting, ToTicks(kBlockWords));
    words_.erase(words_.begin(), words_.begin() + kBlockWords);
    return block;
}

void AVDigitalAudioPad::Append(const AVFrameAudio& frame) {
    if (frame.GetType() == kFrameAC3) return AppendAC3(frame);
    if (frame.GetType() != kFrameDTS || !AppendDTSBurst(frame)) AppendPCM(frame);
}

void AVDigitalAudioPad::AppendAC3(const AVFrameAudio& frame) {
    if (frame.GetFormat().codec != kAudioCodecEAC3)
        return AppendBurst(kAC3, frame.GetPayload(), kAC3FrameSamples);
    if (!converter_) converter_ = std::make_unique<AC3DecoderContext>();
    uint8_t converted[kMaxAC3FrameSize];
    if (const int32_t size = ConvertEAC3ToAC3(*converter_, frame.GetPayload(), converted); size > 0)
        AppendBurst(kAC3, {converted, size_t(size)}, kAC3FrameSamples);
}

/// The core alone; false when there is none, or it is too large for a burst.
bool AVDigitalAudioPad::AppendDTSBurst(const AVFrameAudio& frame) {
    constexpr uint32_t kCoreSync = 0x7FFE8001;
    constexpr size_t kHeaderSize = 16;
    std::span<const uint8_t> core = frame.GetPayload();
    ByteReader in(core);
    if (core.size() < kHeaderSize || in.BE32() != kCoreSync) return false;
    // The field is one less than the size: 2011 means a core of 2012 bytes, and what follows it is
    // left out. A size below the header's is ignored and the whole payload used.
    if (const size_t size = (in.BE32() >> 4 & 0x3FFF) + 1; size >= kHeaderSize)
        core = core.first(std::min(size, core.size()));
    const auto samples = size_t(frame.GetFormat().samplesPerFrame);
    const DataType type = samples == 512    ? kDTS512
                          : samples == 1024 ? kDTS1024
                          : samples == 2048 ? kDTS2048
                                            : kPCM;
    // At 512 samples a burst has room for 2040 bytes; Append has a larger core decoded to PCM
    // instead.
    if (type == kPCM || core.size() > GetMaxPayload(samples)) return false;
    AppendBurst(type, core, samples);
    return true;
}

void AVDigitalAudioPad::AppendBurst(DataType type, std::span<const uint8_t> payload, size_t periodFrames) {
    // Decoded samples still in the limiter would otherwise come out after the burst and count in
    // its time.
    limiter_ = {};
    payload = payload.first(std::min(payload.size(), GetMaxPayload(periodFrames)));
    // The burst takes up its whole period, with zeros after the payload, so that its words last as
    // long as its sound.
    const std::span<int16_t> burst = Extend(type, 2 * periodFrames);
    burst[0] = int16_t(0xF872);              // Pa
    burst[1] = 0x4E1F;                       // Pb
    burst[2] = int16_t(type);                // Pc
    // The length is in bits. The largest payload, 8184 bytes at 2048 frames, gives 65472 and still
    // fits 16 bits.
    burst[3] = int16_t(payload.size() * 8);  // Pd
    // The high byte comes first: 0x0B and 0x77 become 0x0B77. Combining by OR relies on the zeros
    // from Extend.
    for (size_t i = 0; i < payload.size(); ++i)
        burst[kPreambleWords + i / 2] |= int16_t(payload[i] << (i % 2 ? 0 : 8));
}

void AVDigitalAudioPad::AppendPCM(const AVFrameAudio& frame) {
    if (frame.GetFlags() & AVFrame::kHasPCM) {
        const int channels = std::max(frame.GetFormat().outputChannels, 1);
        const size_t frames = frame.GetPCM().size() / size_t(channels);
        DownmixFloatToInt16Stereo(frame.GetPCM().data(), Extend(kPCM, 2 * frames).data(), frames, channels,
                                  nullptr);
        return;
    }
    const std::span<const float> pcm = decoder_.DecodeToFloat(GetAudioIndex(frame), frame.GetPayload());
    platform::AudioFrame stereo = platform::AudioFrame::Allocate(platform::SampleFormat::F32, false,
                                                                 format_.sampleRate, 2, int(pcm.size() / 2));
    if (pcm.empty() || !stereo) return;
    std::ranges::copy(pcm, reinterpret_cast<float*>(stereo.Plane()));
    AppendLimited(limiter_.Exchange(std::move(stereo)));
}

void AVDigitalAudioPad::AppendLimited(const platform::AudioFrame& frame) {
    const size_t words = 2 * size_t(frame.samples);
    if (frame)
        DownmixFloatToInt16Stereo(reinterpret_cast<const float*>(frame.Plane()), Extend(kPCM, words).data(),
                                  words / 2, 2, nullptr);
}

/// Zeros at the end of the waiting words. Those of another type are dropped.
std::span<int16_t> AVDigitalAudioPad::Extend(DataType type, size_t words) {
    // PCM and bursts, or bursts of two types, never share the waiting words.
    if (std::exchange(dataType_, type) != type) words_.clear();
    words_.resize(words_.size() + words);
    return std::span(words_).last(words);
}

int64_t AVDigitalAudioPad::ToTicks(size_t words) const {
    return int64_t(words / 2) * kTicksPerSecond / std::max(format_.sampleRate, 1);
}

}  // namespace av
