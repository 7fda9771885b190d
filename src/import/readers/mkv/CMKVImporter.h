// Reads Matroska and WebM files.
#pragma once

#include "core/MediaTime.h"
#include "import/VideoSizes.h"
#include "import/readers/COwnReader.h"
#include "import/readers/mkv/MatroskaFile.h"

class CMKVImporter final : public COwnReader {
public:
    explicit CMKVImporter(const TFSSpec& source) : COwnReader(source) {}
    static bool IsMatroskaFile(const TFSSpec& source);

    OSType GetContainer() const override { return FourCC("mkv "); }
    OSType GetRefusedVideoCodec() const override;
    OSType GetRefusedAudioCodec() const override;
    bool IsScanning() const override;
    double GetScanProgress() const override;

protected:
    OSStatus OpenStreams(int32_t scanAmount) override;
    void ScanStep() override { matroska_->ParseNextCluster(); }
    ImporterMovieInfo DescribeStreams() override;
    ReaderKeyFrame FindKeyFrame(int64_t time) override;
    void BuildTracks(Movie& movie) override;

private:
    struct Span {
        int64_t frames = 0, duration = 0;  // time codes from the first frame to the last
        int64_t start = 0;                 // time codes
        int64_t firstPosition = 0, firstSize = 0;
    };
    /// Of the whole stream when it is indexed, else of its first frames.
    Span MeasureStream(const MatroskaStream& stream);
    double GetDuration() const;
    ImporterVideoInfo GetVideoInfo();
    CodedPictureSize ReadVideoSize(const Span& span);
    ImporterAudioInfo GetAudioInfo(const MatroskaStream& stream);
    int32_t FindHeardRate(const MatroskaStream& stream, const ImporterAudioInfo& audio);  // of AAC
    ImporterSubtitleInfo GetSubtitleInfo(const MatroskaStream& stream) const;

    ReaderKeyFrame ReadKeyFrame(int64_t position, int64_t size, int64_t time);
    int64_t ToTicks(int64_t timeCode) const {
        return matroska_->GetClock().Convert(timeCode, kTicksPerSecond);
    }

    void BuildVideoTrack(Movie& movie, const ImporterVideoInfo& info);
    void BuildAudioTrack(Movie& movie, const MatroskaStream& stream, uint32_t id);
    void BuildSubtitleTrack(Movie& movie, const MatroskaStream& stream, uint32_t id);
    struct SubtitleTime {
        int64_t start, duration;  // milliseconds
    };
    SubtitleTime GetSubtitleTime(const MatroskaStream& stream, size_t sample) const;
    SubtitleCueList ReadCues(const MatroskaStream& stream);

    std::optional<MatroskaFile> matroska_;
    std::optional<MatroskaFrameProbe> probe_;
    Handle keyFrameDescription_;
};
