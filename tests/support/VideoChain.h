// Video decoder, display and logic joined as a player joins them, fed with frames that FFmpeg has cut.
#pragma once

#include "Lib/AV/video/AVImageReverse.h"
#include "Lib/AV/video/AVVideoDisplay.h"
#include "Lib/AV/video/AVVideoOutput.h"
#include "Lib/AV/video/decoder/AVVideoDecoder.h"
#include "core/MediaTime.h"
#include "platform/codecs/Demuxer.h"
#include "support/NumberedClip.h"

#include <thread>

namespace video_chain {

using namespace av;

class CodedFrame : public AVFrameVideo {
public:
    CodedFrame(AVFrameType type, AVVideoIndex index) : AVFrameVideo(type, index) {}
    TCounted<AVFrame> Clone() const override { return MakeCounted<CodedFrame>(*this); }
    AVPictureType GetPictureType() const override { return pictureType; }
    AVVideoGeometry GetGeometry() const override { return geometry; }
    double GetFrameRate() const override { return double(kTicksPerSecond) / double(GetDuration()); }
    bool IsInterlaced() const override { return isInterlaced; }
    bool IsTopFieldFirst() const override { return isTopFieldFirst; }

    AVPictureType pictureType = kPictureI;
    AVVideoGeometry geometry;
    bool isInterlaced = false, isTopFieldFirst = true;
};
using Clip = std::vector<TCounted<CodedFrame>>;

/// The frames of the first stream in coded order, as ffprobe describes them. The first one shown has the PTS
/// `start`.
inline Clip ReadClip(const std::string& path, int64_t start = 0) {
    const auto demuxer = platform::Demuxer::Open(path);
    const platform::DemuxerStream& stream = demuxer->GetStreams().at(0);
    const std::map<std::string, std::pair<AVFrameType, AVVideoIndex>> codings = {
        {"mpeg2video", {kFrameMPEG12, kVideoMPEG12}},
        {"mpeg4", {kFrameMPEG4, kVideoMPEG4}},
        {"h264", {kFrameH264, kVideoH264}},
        {"h263", {kFrameH263, kVideoH263}}};
    std::map<int64_t, ProbeRow> pictures;
    for (const ProbeRow& row : Probe(path, "-select_streams v:0 -show_frames"))
        pictures[std::stoll(row.at("pts"))] = row;
    const auto ticks = [&](int64_t time) {
        return std::llround(double(time) * stream.timeBase.AsDouble() * kTicksPerSecond);
    };

    Clip clip;
    demuxer->SelectStreams({0});
    for (platform::Packet packet; demuxer->Read(packet) == 0;) {
        const ProbeRow& picture = pictures.at(packet.pts);
        const auto [type, index] = codings.at(stream.codec.codec);
        const auto frame = MakeCounted<CodedFrame>(type, index);
        frame->SetPayload(packet.Data());
        frame->AppendZeros(AVFrame::kPadding);
        const int64_t time = start + ticks(packet.pts - pictures.begin()->first);
        frame->SetTimes(time, time, ticks(packet.duration));
        frame->SetFlags(packet.key ? uint32_t(AVFrame::kSequenceStart) : 0);
        frame->pictureType = AVPictureType(std::string("#IPB").find(picture.at("pict_type")));
        frame->geometry = {stream.codec.width, stream.codec.height, 1};
        frame->isInterlaced = picture.at("interlaced_frame") == "1";
        frame->isTopFieldFirst = picture.at("top_field_first") == "1";
        clip.push_back(frame);
    }
    return clip;
}

/// The luma of a pixel, by its place in the whole picture.
inline int GetLuma(const AVFrameVideo& frame, int x, int y) {
    AVImageBuffer& buffer = *frame.GetImageBuffer();
    const AVPictureInfo& info = buffer.GetPictureInfo();
    x = std::max(0, x - info.GetRemovedColumns()) >> int(info.isHalfSize);
    y = (y - info.GetRemovedRows()) >> int(info.isHalfSize);
    return buffer.GetBaseAddress()[y * buffer.GetRowBytes() + 2 * x + 1];
}

/// The number that NumberedInputs has burnt into the picture.
inline int ReadNumber(const AVFrameVideo& frame) {
    const AVPictureInfo& info = frame.GetImageBuffer()->GetPictureInfo();
    int number = 0;
    for (int bit = 0; bit < kNumberBits; ++bit)
        number |= (GetLuma(frame, info.width * (2 * bit + 1) / (2 * kNumberBits), info.height / 2) > 127)
                  << bit;
    return number;
}

template <class Condition>
[[nodiscard]] bool WaitUntil(Condition holds) {
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    while (!holds()) {
        if (std::chrono::steady_clock::now() > deadline) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

/// Its clock all but stands, and leaps to each frame that is still to come: time passes as the frames are
/// shown, however fast the machine is. Whoever wants real time sets the rate to 1.
class VideoChain : public AVPlayerOwner, AVPublicInterface, AVPrefsInterface {
public:
    explicit VideoChain(TCounted<AVVideoOutput> output, AVVideoSettings videoSettings = {5, 4},
                        std::optional<int32_t> transferMode = {})
        : settings_(videoSettings), transferMode_(transferMode) {
        logic->SetClock(clock);
        logic->SetSynchronizer(synchronizer);
        logic->SetDropper(dropper);
        logic->SetVideoOutput(std::move(output));
        dropper->SetVideoLogic(logic);
        display.SetVideoLogic(logic);
        decoder.SetVideoLogic(logic);
        clock->SetRate(0.001);
        clock->Start();
    }
    ~VideoChain() override {
        display.Stop();
        logic->SetDropper(nullptr);
        logic->SetVideoOutput(nullptr);
    }

    void Push(std::span<const TCounted<CodedFrame>> frames) {
        for (const auto& frame : frames) decoder.PushFrame(frame->Clone());
    }
    /// Returns when the last picture has been shown.
    void Finish() {
        const int before = ends_;
        decoder.PushFrame(AVFrameFactory::CreateFrame(kFrameMarker));
        ASSERT_TRUE(WaitUntil([&] { return ends_ > before; }));
    }
    void Play(std::span<const TCounted<CodedFrame>> frames) {
        Push(frames);
        Finish();
    }
    int CountEnds() const { return ends_; }
    /// As before a seek.
    void Reset() {
        decoder.SetOutputEnabled(false);
        const StVideoDisplayReset displayReset(display);
        const StImageReverseSuspend suspend(reverse);
        display.Flush();
        decoder.Reset();
        synchronizer->Reset();
        decoder.SetOutputEnabled(true);
    }

    /// On the decoder's thread, for each picture that is about to be queued.
    std::function<void(const AVFrameVideo&)> onDecoded = [](const AVFrameVideo&) {};

private:
    AVPublicInterface& GetPublicInterface() override { return *this; }
    AVPrefsInterface& GetPrefsInterface() override { return *this; }
    AVVideoSettings GetVideoSettings() override { return settings_; }
    bool OnVideoFrameDecoded(AVFrameVideo& frame, bool hasStarted) override {
        return onDecoded(frame), hasStarted;
    }
    bool HasTransferTarget() const override { return transferMode_.has_value(); }
    int32_t GetTransferMode() const override { return transferMode_.value_or(0); }
    void OnVideoEnded() override { ++ends_; }

    const AVVideoSettings settings_;
    const std::optional<int32_t> transferMode_;
    std::atomic<int> ends_ = 0;

public:
    static constexpr int32_t kBuffers = 4;
    const TCounted<CTimeBase> clock = MakeCounted<CTimeBase>();
    const TCounted<AVSynchronizer> synchronizer = MakeCounted<AVSynchronizer>(clock);
    const AVPipelineConfig config = {this, synchronizer, clock};
    const TCounted<AVVideoLogic> logic = MakeCounted<AVVideoLogicPlayer>(this);
    const TCounted<AVFrameDropper> dropper = MakeCounted<AVFrameDropper>(clock, synchronizer);
    AVImageBufferPool pool{kBuffers, AVImageBufferPool::kNeverWaitsForSelf};
    AVVideoDisplay display{config, [this] { return decoder.GetGeneration(); }};
    AVImageReverse reverse{display, clock};
    AVVideoDecoder decoder{config, pool, reverse, dropper};
};

}  // namespace video_chain
