// Reads AVI files, with the OpenDML extensions and DV streams of type 1.
#pragma once

#include "import/readers/COwnReader.h"
#include "import/readers/FrameTypes.h"
#include "import/readers/avi/AVIFile.h"

/// One frame lasts numerator / denominator seconds.
struct AVITimeBase {
    int64_t numerator = 1, denominator = 30;
};

/// The exact rate of American television for one that is rounded to it.
AVITimeBase SnapNTSCTimeBase(AVITimeBase base);

class CAVIImporter final : public COwnReader {
public:
    explicit CAVIImporter(const TFSSpec& source) : COwnReader(source) {}
    static bool IsAVIFile(const TFSSpec& source);

    OSType GetContainer() const override { return FourCC("avi "); }

protected:
    OSStatus OpenStreams(int32_t scanAmount) override;  // always complete
    ImporterMovieInfo DescribeStreams() override;
    ReaderKeyFrame FindKeyFrame(int64_t time) override;
    void BuildTracks(Movie& movie) override;

private:
    AVITimeBase GetVideoTimeBase() const;
    ImporterVideoInfo GetVideoInfo() const;
    ImporterAudioInfo GetAudioInfo(const AVIStream& stream) const;
    ImporterSubtitleInfo GetSubtitleInfo(const AVIStream& stream) const;

    size_t GetReorderDepth();
    void BuildVideoTrack(Movie& movie, const ImporterVideoInfo& info);
    std::pair<int, int> FindBitRates(const AVIStream& audio);
    size_t CountWaitingChunks(const AVIStream& audio);
    void BuildAudioTrack(Movie& movie, const AVIStream& stream, uint32_t id);
    void BuildSubtitleTrack(Movie& movie, const AVIStream& stream, uint32_t id);

    std::optional<AVIFile> avi_;
    int64_t pictureDelay_ = 0;  // how many chunks a decoder takes before it shows the first picture
    Handle keyFrameDescription_;
};
