#include "movies/decode/DecodedAudioStream.h"

#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/Zeros.h"
#include "media/bitstream/AC3Headers.h"
#include "movies/TimeScale.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <type_traits>
#include <utility>

namespace {

/// Containers round the times of audio frames. Up to this the samples simply go on; beyond it they would be
/// heard beside the picture.
constexpr int64_t kTolerance = kReaderTimeScale / 30;
/// With exact times a single lost frame shows.
constexpr int64_t kExactTolerance = kReaderTimeScale / 60;

/// How long it takes to make up for a clock that is off. The pitch changes by less than people hear.
constexpr int64_t kCatchUpTime = 8 * kReaderTimeScale;
constexpr double kMaxDrift = 0.01;  // no clock is further off

/// At other rates a few bytes would last for hours, or a moment take gigabytes.
constexpr int kMinSampleRate = 1000, kMaxSampleRate = 768'000;

int64_t ToSamples(int64_t time, int rate) {
    return MultiplyDivide(time, rate, kReaderTimeScale);
}
int64_t ToTime(int64_t samples, int rate) {
    return MultiplyDivide(samples, kReaderTimeScale, rate);
}

platform::AudioFrame AllocateLike(const platform::AudioFrame& frame, int samples) {
    auto made = platform::AudioFrame::Allocate(frame.format, frame.planar, frame.sampleRate, frame.channels,
                                               samples, frame.channelLayout);
    if (!made) ThrowLException(kErrNoMemory);
    return made;
}

platform::AudioFormat GetFormat(const platform::AudioFrame& frame) {
    return {.format = frame.format,
            .planar = frame.planar,
            .sampleRate = frame.sampleRate,
            .channels = frame.channels,
            .channelLayout = frame.channelLayout};
}

int CountPlanes(const platform::AudioFrame& frame) {
    return frame.planar ? frame.channels : 1;
}

/// Bytes from one sample of a plane to the next.
size_t StepOf(const platform::AudioFrame& frame) {
    return size_t(platform::BytesPerSample(frame.format)) * (frame.planar ? 1 : size_t(frame.channels));
}

platform::AudioFrame CopySamples(const platform::AudioFrame& frame, int first, int count) {
    platform::AudioFrame part = AllocateLike(frame, count);
    for (int plane = 0; plane < CountPlanes(frame); ++plane)
        std::memcpy(part.Plane(plane), frame.Plane(plane) + size_t(first) * StepOf(frame),
                    size_t(count) * StepOf(frame));
    return part;
}

platform::AudioFrame MakeSilence(const platform::AudioFrame& like, int samples) {
    platform::AudioFrame silence = AllocateLike(like, samples);
    for (int plane = 0; plane < CountPlanes(like); ++plane)
        std::memset(silence.Plane(plane), like.format == platform::SampleFormat::U8 ? 0x80 : 0,
                    size_t(samples) * StepOf(like));
    return silence;
}

/// Beside a cut; 5 ms, as in the preview.
int GetFadeLength(int sampleRate) {
    return sampleRate / 200;
}

/// The samples jump where a cut joins two moments, and that clicks. So the audio fades out before it, and in
/// behind it.
template <class Sample>
void Fade(platform::AudioFrame& audio, int64_t sinceCut, int64_t untilCut) {
    constexpr Sample kSilence = std::is_same_v<Sample, uint8_t> ? 0x80 : 0;
    const double length = GetFadeLength(audio.sampleRate);
    const int channels = audio.channels / CountPlanes(audio);
    for (int plane = 0; plane < CountPlanes(audio); ++plane) {
        auto* sample = reinterpret_cast<Sample*>(audio.Plane(plane));
        for (int i = 0; i < audio.samples; ++i) {
            const double gain =
                std::min(double(sinceCut + i) / length, 1.0) * std::min(double(untilCut - i) / length, 1.0);
            for (int channel = 0; channel < channels; ++channel, ++sample)
                if (gain < 1) *sample = Sample((*sample - kSilence) * gain + kSilence);
        }
    }
}

void FadeAtCut(platform::AudioFrame& audio, int64_t sinceCut, int64_t untilCut) {
    using enum platform::SampleFormat;
    switch (audio.format) {
        case U8:
            return Fade<uint8_t>(audio, sinceCut, untilCut);
        case S16:
            return Fade<int16_t>(audio, sinceCut, untilCut);
        case S32:
            return Fade<int32_t>(audio, sinceCut, untilCut);
        case S64:
            return Fade<int64_t>(audio, sinceCut, untilCut);
        case F32:
            return Fade<float>(audio, sinceCut, untilCut);
        case F64:
            return Fade<double>(audio, sinceCut, untilCut);
        case None:
            break;
    }
}

/// Many decoders make something of zeros, though only PCM and its closest relative write silence so. Vorbis
/// does it in a byte or two.
bool IsUnwritten(const platform::Packet& packet, std::string_view codec) {
    constexpr size_t kShort = 8;
    return packet.Size() > kShort && !codec.starts_with("pcm") && !codec.starts_with("adpcm_ima") &&
           IsAllZero(packet.Data());
}

/// Behind a frame that is whole in itself, E-AC-3 may have another one with further channels.
platform::Packet TakeMainFrame(const platform::Packet& packet) {
    constexpr uint16_t kSync = 0x0B77;
    constexpr int kDependent = 1;  // strmtyp
    AC3FrameInfo main;
    if (ParseAC3SyncFrame(packet.Data(), main) != noErr || size_t(main.frameSize) >= packet.Size())
        return packet;
    ByteReader further(packet.Data().subspan(size_t(main.frameSize)));
    const bool isFollowed = further.BE16() == kSync && further.U8() >> 6 == kDependent;
    return isFollowed ? packet.Slice(0, size_t(main.frameSize)) : packet;
}

}  // namespace

DecodedAudioStream::DecodedAudioStream(const PacketSource::Stream& stream, const ReaderOptions& options)
    : FrameStream(stream, [](const SampleAdapter& adapter, OSType format,
                             OSStatus* status) { return OpenAudioDecoder(adapter, format, status); }),
      keepsPackets_(options.audioPackets),
      tolerance_(stream.info.hasExactTimes ? kExactTolerance : kTolerance),
      before_(options.audioBefore) {}

void DecodedAudioStream::BeginSegment(const SourceSegment& segment) {
    FrameStream::BeginSegment(segment);
    isExact_ = true;
    hasSourceTime_ = false;
    GoOnFrom(std::exchange(before_, {}));
}

/// Frames overlap: the half that the last one left behind belongs to the next.
void DecodedAudioStream::GoOnFrom(const AudioEnd& before) {
    const auto& codec = adapter_->GetParameters();
    const auto hasSame = [&](auto field) { return before.codec.*field == codec.*field; };
    using Codec = platform::CodecParameters;
    if (before.lastPacket.Size() == 0 || !hasSame(&Codec::codec) || !hasSame(&Codec::extradata) ||
        !hasSame(&Codec::sampleRate) || !hasSame(&Codec::channels))
        return;
    decoder_->Send(before.lastPacket);
    for (platform::AudioFrame heard; decoder_->Receive(heard) == platform::DecodeResult::Done;) {
    }
}

AudioEnd DecodedAudioStream::GetAudioEnd() const {
    return adapter_ ? AudioEnd{adapter_->GetParameters(), lastPacket_} : AudioEnd();
}

void DecodedAudioStream::Send(const platform::Packet& packet) {
    continues_ = packet.continues;
    const std::vector<platform::Packet> parts = adapter_->Convert(packet);
    for (const platform::Packet& part : parts) SendToDecoder(part);
    if (!parts.empty()) return;
    // A frame may go on in the next packets. But whoever looks for frames also passes over what is none.
    constexpr size_t kMaxFrame = 4096;
    const ReaderTimeRange unread = AddUnread(packet);
    if (unreadBytes_ > kMaxFrame || IsAllZero(packet.Data())) lossMeter_.AddDamage(unread);
}

/// Answers since when nothing could be read.
ReaderTimeRange DecodedAudioStream::AddUnread(const platform::Packet& packet) {
    const ReaderTimeRange range = GetRange(packet);
    if (unreadBytes_ == 0) unreadStart_ = range.start;
    unreadBytes_ += packet.Size();
    return {unreadStart_, range.end};
}

/// Of a damaged packet. Its time may be rounded, and the last frame's end is exact.
ReaderTimeRange DecodedAudioStream::GetRange(const platform::Packet& packet) const {
    const int64_t time = packet.pts != platform::kNoTime   ? packet.pts
                         : packet.dts != platform::kNoTime ? packet.dts
                                                           : nextSourceTime_;
    return {time - tolerance_, time + packet.duration};
}

void DecodedAudioStream::SendToDecoder(const platform::Packet& packet) {
    if (IsUnwritten(packet, adapter_->GetParameters().codec)) return lossMeter_.AddDamage(GetRange(packet));
    platform::Packet sent = takesMainFrames_ ? TakeMainFrame(packet) : packet;
    if (sent.pts == platform::kNoTime) sent.pts = sent.dts;
    lastPacket_ = sent;
    if (keepsPackets_) packets_.push_back(sent);
    const int64_t timeBefore = nextSourceTime_;
    bool isRead = DecodePacket(sent);
    if (!isRead && nextSourceTime_ == timeBefore && adapter_->GetParameters().codec == "eac3") {
        const platform::Packet mainFrame = TakeMainFrame(sent);
        if (mainFrame.Size() < sent.Size() && DecodePacket(mainFrame)) {
            isRead = takesMainFrames_ = true;
            if (keepsPackets_) packets_.back() = mainFrame;
        }
    }
    if (isRead) {
        unreadBytes_ = 0;
    } else {
        lossMeter_.AddDamage(AddUnread(sent));
        packets_.clear();
    }
}

void DecodedAudioStream::Drain() {
    FrameStream::Drain();
    EndDrift();
}

void DecodedAudioStream::Flush() {
    FrameStream::Flush();
    packets_.clear();
}

void DecodedAudioStream::Reset() {
    FrameStream::Reset();
    end_ = packetEnd_ = kFromWindow;
    stretcher_.reset();
}

/// The times move away from the samples little by little, as where a camera's clocks differ. Else audio is
/// missing there, or comes twice.
bool DecodedAudioStream::Drifts(int64_t gap) const {
    return !isExact_ && std::abs(gap - gap_) < tolerance_ / 2 && std::abs(gap) < tolerance_ * 5 / 4;
}

/// Follows the clock: its speed is learned from what remains to be made up for.
platform::AudioFrame DecodedAudioStream::Stretch(const platform::AudioFrame& frame) {
    const double missing = double(gap_) / kCatchUpTime;
    drift_ += missing * double(ToTime(frame.samples, frame.sampleRate)) / (4 * kCatchUpTime);
    drift_ = std::clamp(drift_, -kMaxDrift, kMaxDrift);
    return stretcher_->Stretch(frame, missing + drift_);
}

void DecodedAudioStream::EndDrift() {
    if (!stretcher_) return;
    if (platform::AudioFrame rest = stretcher_->Finish()) Add(std::move(rest));
    stretcher_.reset();
}

/// Puts a decoded frame behind what is there, cut to what is shown.
void DecodedAudioStream::Take(platform::AudioFrame frame) {
    const int rate = frame.sampleRate;
    if (rate < kMinSampleRate || rate > kMaxSampleRate || frame.samples < 1) return;
    hasFrames_ = true;
    const bool follows = frame.pts == platform::kNoTime || (continues_ && hasSourceTime_);
    const int64_t time = follows ? nextSourceTime_ : frame.pts;
    hasSourceTime_ = true;
    nextSourceTime_ = time + ToTime(frame.samples, rate);
    lossMeter_.FollowClock({time, nextSourceTime_});
    const ReaderTimeRange shown = GetShown();
    if (end_ == kFromWindow) end_ = packetEnd_ = window_.shown.start - window_.removed;
    if (keepsPackets_) TakePacket(time, nextSourceTime_ - time);
    if (time >= shown.end || nextSourceTime_ <= shown.start) return;
    lossMeter_.AddFrame({time, nextSourceTime_}, kExactTolerance);

    int64_t first = std::max<int64_t>(ToSamples(shown.start - time, rate), 0);
    const int64_t last = std::min<int64_t>(ToSamples(shown.end - time, rate), frame.samples);
    const int64_t start = time + ToTime(first, rate) - window_.removed;
    const int64_t gap = start - end_;
    if (std::abs(gap) <= (isExact_ ? 0 : tolerance_)) {
        gap_ = gap;
    } else if (Drifts(gap)) {
        gap_ = gap;
        if (!stretcher_) stretcher_.emplace(GetFormat(frame)), drift_ = 0;
    } else {
        EndDrift();
        gap_ = 0;
        const int64_t samples = ToSamples(start - end_, rate);
        if (samples > 0) AddSilence(frame, samples);
        if (samples < 0) first -= samples;
    }
    if (first >= last) return;
    platform::AudioFrame part = TakePart(frame, time, first, last);
    isExact_ = false;
    if (stretcher_) part = Stretch(part);
    if (part) Add(std::move(part));
}

/// Faded where it lies at a cut.
platform::AudioFrame DecodedAudioStream::TakePart(const platform::AudioFrame& frame, int64_t time,
                                                  int64_t first, int64_t last) {
    // Where times are rounded, the piece may begin between two frames.
    if (window_.followsCut && isExact_ && time <= window_.pieceStart + tolerance_) sinceCut_ = 0;
    const int64_t sinceCut = sinceCut_, fadeLength = GetFadeLength(frame.sampleRate);
    const int64_t untilCut =
        window_.endsInCut ? ToSamples(window_.shown.end - time, frame.sampleRate) - first : kFarFromCut;
    sinceCut_ += last - first;
    const bool isFaded = sinceCut < fadeLength || untilCut - (last - first) < fadeLength;
    if (!isFaded && first == 0 && last == frame.samples) return frame;
    platform::AudioFrame part = CopySamples(frame, int(first), int(last - first));
    if (isFaded) FadeAtCut(part, sinceCut, untilCut);
    return part;
}

void DecodedAudioStream::AddSilence(const platform::AudioFrame& like, int64_t samples) {
    const int blockLength = std::max(like.sampleRate / 4, 1);
    if (const int rest = int(samples % blockLength)) Add(MakeSilence(like, rest));
    if (samples >= blockLength) Add(MakeSilence(like, blockLength), samples / blockLength);
}

void DecodedAudioStream::Add(platform::AudioFrame frame, int64_t times) {
    ReaderItem item;
    item.kind = ReaderItem::Kind::kAudio;
    item.time = end_;
    item.duration = ToTime(frame.samples, frame.sampleRate);
    end_ += item.duration * times;
    item.audioFrame = std::move(frame);
    Put(std::move(item), times);
}

/// Coded frames can't be cut: one belongs to the audio when its middle does, and each follows the last.
void DecodedAudioStream::TakePacket(int64_t time, int64_t duration) {
    if (packets_.empty()) return;
    const platform::Packet packet = std::move(packets_.front());
    packets_.pop_front();
    const ReaderTimeRange shown = GetShown();
    const int64_t middle = time + duration / 2;
    if (middle < shown.start || middle >= shown.end || middle - window_.removed < packetEnd_) return;
    ReaderItem item;
    item.kind = ReaderItem::Kind::kAudioPacket;
    item.time =
        std::abs(time - window_.removed - packetEnd_) < duration ? packetEnd_ : time - window_.removed;
    item.duration = duration;
    item.packet = packet;
    packetEnd_ = item.time + duration;
    Put(std::move(item));
}
