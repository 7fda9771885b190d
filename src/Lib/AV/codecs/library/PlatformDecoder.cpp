/*
 * Feeds access units to a platform decoder, collects its frames in frames_ and hands them out one
 * by one as planar 4:2:0. Packets are also kept in history_, because a drained decoder has to be
 * flushed before it takes more. The first Send after a drain replays them to rebuild the
 * references, and Collect throws away the pictures that this yields a second time.
 */
#include "Lib/AV/codecs/library/PlatformDecoder.h"

#include "core/SystemInfo.h"

#include <algorithm>

namespace av {
namespace {

constexpr size_t kMaxWaitingFrames = 32;
/// Enough for those who drain after every picture; who drains after a long run is at the end of the stream.
constexpr size_t kMaxHistory = 32;

}  // namespace

bool PlatformDecoder::Send(std::span<const uint8_t> accessUnit, int64_t number) {
    // Has to happen before the new packet joins history_, or the replay would send it twice.
    if (isDrained_) Resume();
    platform::Packet packet(accessUnit);
    packet.pts = lastInput_ = number;
    if (history_.size() == kMaxHistory) history_.pop_front();
    history_.push_back(packet);
    return SendPacket(packet);
}

bool PlatformDecoder::SendPacket(const platform::Packet& packet) {
    platform::DecodeResult result = decoder_->Send(packet);
    Collect();
    if (result == platform::DecodeResult::NeedsOutput) {  // what it held is collected now
        result = decoder_->Send(packet);
        Collect();
    }
    return result == platform::DecodeResult::Done;
}

void PlatformDecoder::Drain() {
    if (isDrained_) return;
    decoder_->Finish();
    Collect();
    isDrained_ = true;
    // Marks what has already come out. After a drain at input 40, replayed pictures up to 40 are
    // dropped in Collect and 41 is the first to pass.
    lastDrainedInput_ = lastInput_;
}

void PlatformDecoder::Replace(std::unique_ptr<platform::VideoDecoder> decoder) {
    // Moves the old decoder's pictures into frames_ before it is destroyed. Its packets mean
    // nothing to the new decoder, which therefore starts with an empty history and needs no
    // replay.
    Drain();
    decoder_ = std::move(decoder);
    history_.clear();
    isDrained_ = false;
}

void PlatformDecoder::Resume() {
    isDrained_ = false;
    decoder_->Flush();
    // Iterates over a copy, since SendPacket leads to Collect, which removes packets from history_
    // at a key frame.
    for (const platform::Packet& packet : std::deque(history_)) SendPacket(packet);
}

void PlatformDecoder::Collect() {
    using enum platform::DecodeResult;
    // Only failures count towards the limit, so a decoder that reports nothing but errors can't
    // hold the loop forever.
    for (size_t damaged = 0; damaged < kMaxWaitingFrames;) {
        platform::VideoFrame frame;
        const platform::DecodeResult result = decoder_->Receive(frame);
        if (result == NeedsInput || result == End) return;
        if (result != Done) ++damaged;
        if (result != Done || frame.pts <= lastDrainedInput_) continue;
        while (frame.key && !history_.empty() && history_.front().pts < frame.pts) history_.pop_front();
        if (frames_.size() == kMaxWaitingFrames) frames_.pop_front();
        frames_.push_back(std::move(frame));
    }
}

std::optional<DecodedPicture> PlatformDecoder::TakePicture() {
    if (frames_.empty()) return {};
    platform::VideoFrame frame = std::move(frames_.front());
    frames_.pop_front();
    return converter_.Convert(std::move(frame));
}

std::optional<DecodedPicture> PlanarConverter::Convert(platform::VideoFrame frame) {
    // Read before a conversion replaces the frame, so the number doesn't depend on what the
    // converters pass on.
    const int64_t input = frame.pts;
    if (frame && platform::IsHighDynamicRange(frame.color))
        frame = toneMapper_.ConvertQuickly(frame);
    else if (frame && frame.format != platform::PixelFormat::YUV420P)
        frame = scaler_.Convert(frame, platform::PixelFormat::YUV420P, frame.width, frame.height);
    if (!frame) return {};
    // Kept because the returned picture has only pointers to the planes.
    converted_ = frame;
    return DecodedPicture{
        .planes = GetPlanes420(frame),
        .width = frame.width,
        .height = frame.height,
        .fields = {frame.interlaced, frame.topFieldFirst, frame.repeatFields},
        .input = input,
    };
}

platform::VideoDecoderOptions ChooseDecoderOptions(const CodecDescription& description) {
    constexpr double kPixelRateOfOneThread = 1024 * 576 * 31.0;
    constexpr int kMaxThreads = 8;
    const double pixelRate = double(description.width) * description.height * description.frameRate;
    platform::VideoDecoderOptions options;
    // 1920x1080 at 25 frames makes 51840000 pixels a second, above the limit of 18284544, and gets
    // up to eight threads. 720x576 at 25 makes 10368000 and stays with one.
    options.threads = pixelRate > kPixelRateOfOneThread ? std::min(GetCPUInfo().processors, kMaxThreads) : 1;
    return options;
}

}  // namespace av
