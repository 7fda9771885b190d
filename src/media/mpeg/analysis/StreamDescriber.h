// Finds out from its data what one stream of a source is.
#pragma once

#include "media/mpeg/MPSFileInfo.h"
#include "media/mpeg/analysis/AudioCodecFinder.h"

#include <memory>
#include <optional>
#include <vector>

class StreamDescriber {
public:
    enum class Kind { kVideo, kAudio, kSubtitle };

    /// With a codec of 0 the data tells it; also when the data holds no frame of the one that is named.
    StreamDescriber(int32_t streamID, Kind kind, OSType codec);

    void Add(const MPSPacket& packet);
    void Finish();  // there is no more data

    int32_t GetStreamID() const { return streamID_; }
    Kind GetKind() const { return kind_; }
    /// More data would tell nothing new. Subtitles come too seldom to be waited for.
    bool IsDone() const { return isDone_ || kind_ == Kind::kSubtitle; }
    OSType GetCodec() const { return codec_; }
    bool IsUnknown() const { return codec_ == 0; }
    /// The codec is known, and of video and audio what their headers say.
    bool IsDescribed() const;

    const MPSVideoInfo& GetVideo() const { return video_; }
    const MPSAudioInfo& GetAudio() const { return audio_; }
    const MPSSubtitleInfo& GetSubtitle() const { return subtitle_; }
    int GetPictureCount() const { return pictures_; }  // that were looked at
    int32_t GetPulldown() const;
    bool IsMPEG1() const { return isMPEG1_; }
    bool HasClosedCaptions() const { return hasClosedCaptions_; }
    int64_t GetFirstTimestamp() const { return firstTimestamp_; }  // 0 none

private:
    void FindVideoCodec(const MPSPacket& packet);
    void TryVideoCodec();
    void FindAudioCodec(const MPSPacket& packet);
    void ChooseAudioCodec();
    void TakeUnits(AccessUnitSplitter& splitter);
    void TakePicture(const AccessUnit& unit);
    void MeasureFrameRate(const AccessUnit& unit);
    void TakeAudio(const AccessUnit& unit);
    void TakeSubtitle(const AccessUnit& unit);

    const int32_t streamID_;
    const Kind kind_;
    OSType codec_;  // of LPCM its kind; 0 not known yet
    std::unique_ptr<AccessUnitSplitter> splitter_;
    std::optional<AudioCodecFinder> audioFinder_;  // until audio is described
    std::vector<uint8_t> beginning_;               // of video of an unknown codec
    size_t nextTry_ = 4096;

    MPSVideoInfo video_;
    MPSAudioInfo audio_;
    MPSSubtitleInfo subtitle_;
    bool isDone_ = false, isMPEG1_ = false, hasClosedCaptions_ = false;
    int64_t firstTimestamp_ = 0;

    int pictures_ = 0, interlacedPictures_ = 0;
    double shownTime_ = 0, plainTime_ = 0;  // with and without repeated fields
    double leastStep_ = 0;                  // from one picture's timestamp to the next; 0 not seen yet
    std::vector<double> steps_;             // the same to ever later ones, ascending
    int64_t timestampBefore_ = 0;           // of the last picture
    int64_t lastDecodeTimestamp_ = 0, picturesAtLastTimestamp_ = 0;
    int64_t firstDecodeTimestamp_ = 0, picturesSinceTimestamp_ = 0;
    bool hasEarlierClock_ = false;  // a joined recording begins, and repeats times
};
