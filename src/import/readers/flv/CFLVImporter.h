// Reads Flash Video files.
#pragma once

#include "import/readers/COwnReader.h"
#include "import/readers/ReadWindow.h"
#include "import/readers/flv/FLVFormats.h"
#include "movies/TimeScale.h"

#include <optional>

/// The payload of a tag, behind the bytes that say what it is.
struct FLVFrame {
    int64_t offset = 0;
    int32_t size = 0;
    int32_t timestamp = 0;          // milliseconds
    int32_t compositionOffset = 0;  // milliseconds, AVC only
    uint8_t flags = 0;              // the body's first byte: codec and frame type

    FLVVideoCodec GetVideoCodec() const { return FLVVideoCodec(flags & 0x0F); }
    FLVAudioCodecID GetAudioFormat() const { return FLVAudioCodecID(flags >> 4); }
    bool IsKeyFrame() const { return flags >> 4 == 1; }
};

class CFLVImporter final : public COwnReader {
public:
    explicit CFLVImporter(const TFSSpec& source) : COwnReader(source) {}
    static bool IsFLVFile(const TFSSpec& source);

    OSType GetContainer() const override { return FourCC("flv "); }
    bool IsScanning() const override { return nextTag_ > 0; }
    double GetScanProgress() const override;

protected:
    OSStatus OpenStreams(int32_t scanAmount) override;
    void ScanStep() override { ScanTags(0); }
    ImporterMovieInfo DescribeStreams() override;
    ReaderKeyFrame FindKeyFrame(int64_t time) override;
    void BuildTracks(Movie& movie) override;

private:
    /// Brings the clock of the tags in line with the length of the audio.
    struct TimestampScale {
        int64_t numerator = 1, denominator = 1;
        int64_t Apply(int64_t timestamp) const {
            return MultiplyDivide(timestamp, numerator, denominator, Rounding::kDown);
        }
    };

    // Indexing
    void ScanTags(int64_t milliseconds);
    bool IsSizeBehind(int64_t tag, int64_t size);
    int64_t FindTag(int64_t offset);
    int32_t ReadLastTimestamp();
    bool AddTag(int type, FLVFrame& frame, std::span<const uint8_t> body);
    int32_t ContinueTimestamp(bool isAudio, int32_t timestamp);
    std::span<const uint8_t> Read(const FLVFrame& frame, int64_t most = INT32_MAX);

    /// What the decoder needs to know from a frame on: another sender may have gone on with the stream.
    struct DecoderHeader {
        size_t firstFrame;
        std::vector<uint8_t> bytes;
    };
    void AddHeader(std::vector<DecoderHeader>& headers, const FLVFrame& tag, size_t firstFrame);

    void FindParameterSets();

    // What the first frames say
    void ReadMetadata();
    FLVVideoFormat DetectVideoFormat(size_t frame = 0);
    FLVAudioFormat DetectAudioFormat();
    std::vector<int64_t> GetAudioSteps() const;
    TimestampScale GetTimestampScale(const FLVAudioFormat& audio) const;
    double GetFrameRate(const TimestampScale& scale) const;
    double GetDuration(const TimestampScale& scale);
    bool LacksEverySecondPacket(const TimestampScale& scale, const FLVAudioFormat& audio) const;
    Movie::Damage GetDamage(const TimestampScale& scale, const FLVAudioFormat& audio) const;

    // The movie
    bool HasBPictures(const FLVVideoFormat& format);
    void BuildVideoTrack(Movie& movie, const FLVVideoFormat& format, const TimestampScale& scale);
    void BuildAudioTrack(Movie& movie, const FLVAudioFormat& format, const TimestampScale& scale);

    std::optional<ReadWindow> window_;
    int64_t nextTag_ = 0;  // where indexing goes on; 0 when the whole file is indexed
    std::optional<int32_t> firstTimestamp_;
    std::optional<uint32_t> clockStart_;  // taken off all timestamps
    std::vector<FLVFrame> video_, audio_;
    struct Clock {
        int64_t shift = 0;        // from the tags' timestamps to the frames'
        int64_t shiftBefore = 0;  // what it was for the frame before the last one
    } videoClock_, audioClock_;
    std::vector<DecoderHeader> avcHeaders_, aacHeaders_;
    bool hasStartCodes_ = false;                 // in front of the units of H.264, instead of their lengths
    std::optional<FLVFrame> script_;             // the first one
    double statedSeconds_ = 0, statedSize_ = 0;  // by the file's metadata
    double statedFrameRate_ = 0;                 // likewise, or by the header of its H.264 pictures
    std::optional<bool> statesAudio_;            // likewise
    bool isEndDamaged_ = false;
    std::vector<std::pair<int32_t, int32_t>>
        holes_;  // the timestamps around places where damaged bytes were passed over
    std::optional<int32_t> timestampBeforeHole_;
    int32_t lastTimestamp_ = 0;                          // the latest of any frame
    std::vector<std::pair<int32_t, int32_t>> silences_;  // when neither pictures nor audio come
    int32_t statedWidth_ = 0, statedHeight_ = 0;         // by the file's metadata
};
