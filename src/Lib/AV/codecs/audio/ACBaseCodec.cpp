/*
 * Keeps the formats, bit rate, properties and cookie layout that decoder components share, and
 * wraps such a codec as a decoder for the movie pipeline. The wrapper asks its describer about
 * each packet that isn't empty: an accepted one at a supported rate goes through the codec, the
 * others through the platform's decoder, and both put their frames into one queue that Receive
 * empties. The codec's formats can be set only while it is uninitialized, so the wrapper
 * uninitializes it before a change of format.
 */
#include "Lib/AV/codecs/audio/ACBaseCodec.h"

#include "core/ByteWriter.h"
#include "core/Errors.h"
#include "import/AudioConversion.h"
#include "media/bitstream/CodecCodes.h"

#include <algorithm>
#include <deque>
#include <numeric>
#include <utility>

namespace av {
namespace {

using platform::DecodeResult;

// 4 bytes of size, 4 of format and the 18 of a WAVEFORMATEX.
constexpr uint32_t kWaveAtomSize = 26;  // without the extension

bool IsSupportedRate(double rate) {
    return rate == 32000 || rate == 44100 || rate == 48000;
}

// Send does all the decoding at once; Receive only hands out what waits in frames_.
class ComponentAudioDecoder : public platform::AudioDecoder {
public:
    ComponentAudioDecoder(std::unique_ptr<ACBaseCodec> codec, ACPacketDescriber describe,
                          const platform::CodecParameters& parameters)
        : codec_(std::move(codec)), describe_(std::move(describe)), parameters_(parameters) {}

    DecodeResult Send(const platform::Packet& packet) override {
        if (packet.Size() == 0) return DecodeResult::Done;
        const std::optional<ACFormat> format = describe_(packet.Data());
        if (!format || !IsSupportedRate(format->sampleRate)) return SendToPlatform(packet);
        bool isWhole = false;
        const OSStatus status = CatchStatus("audio component", [&] { isWhole = Decode(packet, *format); });
        // An exception can leave part of the packet queued in the codec; Reset drops it so that it
        // isn't decoded with the next one. isWhole is still false then, so the packet counts as
        // damaged.
        if (status != noErr) codec_->Reset();
        return isWhole ? DecodeResult::Done : DecodeResult::Damaged;
    }
    void Finish() override { isFinished_ = true; }
    DecodeResult Receive(platform::AudioFrame& frame) override {
        if (frames_.empty()) return isFinished_ ? DecodeResult::End : DecodeResult::NeedsInput;
        frame = std::move(frames_.front());
        frames_.pop_front();
        return DecodeResult::Done;
    }
    void Flush() override {
        codec_->Reset();
        if (fallback_) fallback_->Flush();
        frames_.clear();
        isFinished_ = false;
    }

private:
    DecodeResult SendToPlatform(const platform::Packet& packet) {
        if (!fallback_) fallback_ = platform::OpenAudioDecoder(parameters_);
        if (!fallback_) return DecodeResult::Damaged;
        bool isWhole = fallback_->Send(packet) == DecodeResult::Done;
        // Drains the decoder until it wants input or has ended. A damaged frame doesn't stop the
        // loop, it only marks the packet.
        for (;;) {
            platform::AudioFrame frame;
            const DecodeResult result = fallback_->Receive(frame);
            if (result == DecodeResult::Done)
                frames_.push_back(frame);
            else if (result == DecodeResult::Damaged)
                isWhole = false;
            else
                return isWhole ? DecodeResult::Done : DecodeResult::Damaged;
        }
    }

    /// False when a part of the packet is lost.
    bool Decode(const platform::Packet& packet, const ACFormat& format) {
        // Comparing whole formats keeps the codec's state across packets of the same kind.
        // Uninitialize has no state check, so it also serves before the first Initialize.
        if (!codec_->IsInitialized() || codec_->GetInputFormat() != format) {
            codec_->Uninitialize();
            codec_->Initialize(format, ACFormat::PCM(true, format.sampleRate, format.channels), {});
        }
        constexpr size_t kMaxPacketFrames = 1536;
        // Six channels take 1536 * 6 = 9216 floats, or 36864 bytes. ProduceOutputPackets may throw
        // on a buffer that is too small, even if the frame at hand would yield nothing.
        samples_.resize(kMaxPacketFrames * size_t(format.channels));
        int64_t timestamp = packet.pts;
        bool isWhole = true;
        for (std::span<const uint8_t> rest = packet.Data(); !rest.empty();) {
            const size_t taken = codec_->AppendInputData(rest, {}).bytes;
            // A codec that takes nothing ends the loop after one more round of output, instead of
            // being offered the same bytes forever.
            rest = taken > 0 ? rest.subspan(taken) : rest.first(0);
            ACProduced produced;
            do {
                produced = codec_->ProduceOutputPackets(
                    {reinterpret_cast<uint8_t*>(samples_.data()), samples_.size() * sizeof(float)});
                isWhole &= !produced.isLost;
                // In a do loop, continue goes on to the condition below, so frames behind a lost
                // one are still fetched. Packets marked discard are decoded all the same, which
                // moves the codec's state on, but nothing is queued.
                if (produced.bytes == 0 || produced.isLost || packet.discard) continue;
                frames_.push_back(MakeFrame(produced.bytes / sizeof(float)));
                // The packet's time goes to the first frame queued; exchange leaves kNoTime for
                // those behind it.
                frames_.back().pts = std::exchange(timestamp, platform::kNoTime);
            } while (produced.status == ACProduced::kSuccessHasMore);
        }
        return isWhole;
    }

    platform::AudioFrame MakeFrame(size_t sampleCount) const {
        const std::vector<platform::Speaker> speakers = codec_->GetSpeakers();
        const uint64_t layout = std::accumulate(speakers.begin(), speakers.end(), uint64_t(0));
        const size_t channels = speakers.size(), length = sampleCount / channels;
        platform::AudioFrame frame = platform::AudioFrame::Allocate(platform::SampleFormat::F32, true,
                                                                    int(codec_->GetOutputFormat().sampleRate),
                                                                    int(channels), int(length), layout);
        if (!frame) ThrowLException(kErrNoMemory);
        for (size_t slot = 0; slot < channels; ++slot) {
            // The codec interleaves in the order of GetSpeakers, while the planes follow the
            // platform's order, so each speaker's plane is looked up.
            auto* plane =
                reinterpret_cast<float*>(frame.Plane(platform::GetChannelIndex(layout, speakers[slot])));
            for (size_t i = 0; i < length; ++i) plane[i] = samples_[i * channels + slot];
        }
        return frame;
    }

    const std::unique_ptr<ACBaseCodec> codec_;
    const ACPacketDescriber describe_;
    const platform::CodecParameters parameters_;
    std::unique_ptr<platform::AudioDecoder> fallback_;
    std::vector<float> samples_;
    std::deque<platform::AudioFrame> frames_;
    bool isFinished_ = false;
};

}  // namespace

ACBaseCodec::ACBaseCodec(std::vector<ACFormat> supportedInputs)
    : supportedInputs_(std::move(supportedInputs)), output_(ACFormat::PCM(true)) {
    // The list must not be empty. Its entries may leave rate and channels at 0, so both are filled
    // in before the format is set.
    ACFormat first = supportedInputs_.front();
    first.sampleRate = 44100;
    first.channels = 2;
    SetInputFormat(first);
}

void ACBaseCodec::RequireInitialized(bool isInitialized) const {
    if (isInitialized_ != isInitialized) ThrowLException(kErrCodecState);
}

void ACBaseCodec::SetInputFormat(const ACFormat& format) {
    RequireInitialized(false);
    if (!std::ranges::count(supportedInputs_, format.formatID, &ACFormat::formatID))
        ThrowLException(kErrCodecFormat);
    input_ = format;
    // The output keeps its sample type but loses a rate and channel count set before, so
    // SetOutputFormat has to come after this.
    output_.sampleRate = format.sampleRate;
    output_.channels = format.channels;
}

void ACBaseCodec::SetOutputFormat(const ACFormat& format) {
    RequireInitialized(false);
    // Builds the one PCM format with this sample type, rate and channel count and compares every
    // field, so other flags or widths are refused.
    if (format != ACFormat::PCM(format.IsFloat(), format.sampleRate, format.channels))
        ThrowLException(kErrCodecFormat);
    output_ = format;
}

std::vector<platform::Speaker> ACBaseCodec::GetSpeakers() const {
    if (output_.channels == 1) return {platform::kSpeakerCenter};
    return {platform::kSpeakerLeft, platform::kSpeakerRight};
}

ACProperty ACBaseCodec::GetProperty(OSType id) const {
    switch (id) {
        case FourCC("cisr"):
            return input_.sampleRate;
        case FourCC("cosr"):
            return output_.sampleRate;
        case FourCC("aicl"):  // the channel layouts on offer
        case FourCC("aocl"):
            return std::vector<uint32_t>{kMono, kStereo};
        case FourCC("prim"):  // leading and trailing frames
            return std::vector<uint32_t>{GetFramesPerPacket(), 0};
        case FourCC("pakb"):
            return uint32_t(GetInputBufferSize());
        case FourCC("pakd"):  // needs packet descriptions
        case FourCC("prmm"):  // method of priming
        case FourCC("lmrc"):  // limits its rate
            return 0u;
        case FourCC("pakf"):
            return GetFramesPerPacket();
        case FourCC("vpk?"):  // packets vary in size
            return 1u;
        case FourCC("brat"):
            return bitRate_;
        default:
            ThrowLException(kErrCodecUnknownProperty);
    }
}

ACPropertyInfo ACBaseCodec::GetPropertyInfo(OSType id) const {
    // Strings and vectors count their contents, the rest their own size: two layout tags are 8
    // bytes, a sample rate is a double of 8. An unknown id throws out of GetProperty.
    const auto getSize = [](const auto& value) {
        if constexpr (requires { value.size(); })
            return std::span(value).size_bytes();
        else
            return sizeof value;
    };
    return {std::visit(getSize, GetProperty(id)), id == FourCC("brat")};
}

void ACBaseCodec::SetProperty(OSType id, const ACProperty& value) {
    if (!GetPropertyInfo(id).isWritable) ThrowLException(kErrCodecReadOnly);
    RequireInitialized(false);
    const uint32_t* rate = std::get_if<uint32_t>(&value);
    if (!rate) ThrowLException(kErrCodecPropertySize);
    if (!std::ranges::count(GetBitRates(), *rate)) ThrowLException(kErrCodecFormat);
    bitRate_ = *rate;
}

void ACBaseCodec::ApproachBitRate(uint64_t bitRate) {
    const std::span<const uint32_t> rates = GetBitRates();
    const auto above = std::ranges::lower_bound(rates, bitRate);
    if (bitRate < rates.front() || above == rates.end())
        bitRate_ = kDefaultBitRate;
    else
        bitRate_ = *above == bitRate || *above - bitRate <= bitRate - above[-1] ? *above : above[-1];
}

std::vector<uint8_t> ACBaseCodec::MakeCookie(OSType format, uint16_t formatTag, const ACFormat& audio,
                                             std::span<const uint8_t> extension) const {
    const auto extensionSize = uint32_t(extension.size());
    ByteWriter out;
    out.BE32(12).Text("frma").BE32(format);
    out.BE32(kWaveAtomSize + extensionSize).BE32(format);
    // Atom sizes are big-endian, the WAVE fields inside little-endian. The rate is stored in
    // bytes, 128000 / 8 = 16000, and ReadCookie multiplies it back.
    out.LE16(formatTag).LE16(uint32_t(audio.channels)).LE32(uint32_t(audio.sampleRate)).LE32(bitRate_ / 8);
    out.LE16(1).LE16(0).LE16(extensionSize).Bytes(extension);  // nBlockAlign, wBitsPerSample, cbSize
    out.BE32(10).Text("enda").BE16(0);
    return out.BE32(8).BE32(0).Take();
}

ACBaseCodec::WaveFormat ACBaseCodec::ReadCookie(std::span<const uint8_t> cookie) const {
    constexpr size_t kMaxCookieSize = 256;
    RequireInitialized(false);
    if (cookie.size() > kMaxCookieSize) ThrowLException(kErrCodecPropertySize);
    ByteReader in(cookie);
    // The 'frma' atom may be missing; a cookie can start right at the wave atom.
    if (in.At(4).BE32() == FourCC("frma")) in.Skip(12);
    const uint32_t size = in.BE32();
    const OSType format = in.BE32();
    const uint16_t formatTag = in.LE16();
    in.Skip(6);  // nChannels, nSamplesPerSec
    const uint64_t bitRate = uint64_t(in.LE32()) * 8;
    in.Skip(6);  // nBlockAlign, wBitsPerSample, cbSize
    // One check covers all the reads above, and a size below 26 has to be refused before the
    // subtraction, which would wrap. A size of 31 leaves 5 bytes of extension.
    if (!in.IsGood() || size < kWaveAtomSize) return {};
    return {format, formatTag, bitRate, in.Take(std::min<size_t>(size - kWaveAtomSize, in.GetLeft()))};
}

void ACBaseCodec::Initialize(const std::optional<ACFormat>& input, const std::optional<ACFormat>& output,
                             std::span<const uint8_t> cookie) {
    RequireInitialized(false);
    const ACFormat wanted = input.value_or(input_);
    if (!IsSupportedRate(wanted.sampleRate) || (output && output->sampleRate != wanted.sampleRate))
        ThrowLException(kErrCodecFormat);
    // The order counts: the input overwrites the output's rate and channels, and the format
    // setters refuse to work once isInitialized_ is true, so that comes last. A throw on the way
    // leaves the codec uninitialized.
    SetInputFormat(wanted);
    if (output) SetOutputFormat(*output);
    if (!cookie.empty()) SetMagicCookie(cookie);
    isInitialized_ = true;
}

void ACBaseCodec::Uninitialize() {
    Reset();
    isInitialized_ = false;
}

std::unique_ptr<platform::AudioDecoder> MakeComponentAudioDecoder(
    std::unique_ptr<ACBaseCodec> codec, ACPacketDescriber describe,
    const platform::CodecParameters& parameters) {
    return std::make_unique<ComponentAudioDecoder>(std::move(codec), std::move(describe), parameters);
}

}  // namespace av
