// Finds audio frames by their headers and gives each its times.
#pragma once

#include "Lib/AV/core/frames/AVFrameAudio.h"
#include "Lib/AV/core/parsers/AVParser.h"

namespace av {

class AVParserAudioBase : public AVParser {
public:
    AVParserAudioBase(const AVStreamFormatRow& format, const AVParserParams& params);
    void SetPresentationMode(int32_t streamKinds) override;
    std::optional<double> GetAudioEnd() const override { return end_; }

protected:
    enum class Header { kValid, kInvalid, kIncomplete };
    /// ParseHeader gets at least so many bytes, and sees as many behind the frame before the frame is cut.
    static constexpr size_t kLookAhead = 8;

    virtual Header ParseHeader(std::span<const uint8_t> bytes, AVAudioFormatInfo& format) = 0;
    /// For codings whose headers don't tell the bit rate: its mean is reported in steps of so many kbit/s.
    virtual int32_t GetBitRateStep() const { return 0; }

    void ParseBuffer() override { CutFrames(false); }
    void Finish(Ending ending) override;
    void ResetState() override { state_ = {}; }
    /// Cuts the frame at the start of the buffer.
    void EmitFrame(AVAudioFormatInfo format);

    const AVAudioIndex audioIndex_;

private:
    void CutFrames(bool isAtEnd);
    Header CheckFrame(std::span<const uint8_t> bytes, bool isAtEnd, AVAudioFormatInfo& format);
    void TakePacketTime(int64_t stamp, double duration);
    void UpdateCTS(int64_t indexTime, double duration);
    void DeliverWaiting();
    int32_t EstimateBitRate(const AVAudioFormatInfo& format);

    const AVFrameType frameType_;
    bool followsVideo_ = true;
    std::optional<double> start_;  // the first frame's time, as long as no time stamp tells it
    std::optional<double> end_;    // of the last frame

    struct State {
        std::optional<AVAudioFormatInfo> lastFormat;
        bool isSynced = false;
        size_t bytesNeeded = 0;
        std::optional<double> pts;         // of the next frame
        int64_t frameEnd = 0;              // the offset behind the last frame
        std::optional<int64_t> ctsOffset;  // CTS - PTS
        int64_t lastStamp = 0, lastIndexTime = 0;
        int64_t untrustedUntil = 0;
        std::vector<TCounted<AVFrameAudio>> untimed;  // wait for the first time stamp
        std::vector<TCounted<AVFrame>> waiting;       // for the video's first time
    } state_;
    struct BitRateSums {
        int32_t channels = 0, sampleRate = 0;
        double bytes = 0, samples = 0;
    } sums_;
};

}  // namespace av
