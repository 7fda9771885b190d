// The structure of a Matroska file: its streams, and the clusters that hold their frames.
#pragma once

#include "import/readers/FrameTypes.h"
#include "import/readers/ImporterMovieInfo.h"
#include "import/readers/mkv/MatroskaSyntax.h"
#include "movies/Movie.h"
#include "movies/TimeScale.h"

#include <set>

/// One frame. A movie has a million of these.
struct MatroskaSample {
    int64_t position = 0;  // of its bytes in the file
    int64_t time = 0;      // of decoding, in time codes
    int32_t size = 0;
    int32_t displayOffset = 0;  // time codes from decoding to showing
    int32_t duration = 0;       // time codes; 0 unknown
    bool isKeyFrame = false;    // of audio: the first of its block, whose time is the file's own
};

struct MatroskaStream {
    MatroskaTrackEntry entry;
    OSType codec = 0;
    std::vector<MatroskaSample> samples = {};  // in decoding order, once all clusters are parsed
};

/// How long the file's time codes last.
struct MatroskaClock {
    int64_t unitsPerSecond = 1000, unitsPerCode = 1;

    static MatroskaClock FromTimecodeScale(uint64_t nanoseconds);
    int64_t Convert(int64_t timeCode, int64_t timeScale) const {
        return MultiplyDivide(timeCode, unitsPerCode * timeScale, unitsPerSecond, Rounding::kDown);
    }
    double GetSeconds(double timeCode) const {
        return timeCode * double(unitsPerCode) / double(unitsPerSecond);
    }
};

/// Tells key frames by their bytes, for codecs where that's possible.
class MatroskaFrameProbe {
public:
    static std::optional<MatroskaFrameProbe> ForStream(const MatroskaStream& video);
    bool IsVC1() const { return vc1_.has_value(); }
    bool IsMPEG2() const { return isMPEG2_; }
    FrameType Classify(std::span<const uint8_t> frame) const {
        return vc1_       ? ClassifyVC1Frame(frame, *vc1_)
               : isMPEG2_ ? ClassifyMPEG2Frame(frame)
                          : ClassifyAVCFrame(frame, lengthSize_);
    }

private:
    std::optional<VC1StreamInfo> vc1_;
    bool isMPEG2_ = false;
    int lengthSize_ = 4;
};

class MatroskaFile {
public:
    explicit MatroskaFile(SourceFile file);

    /// 0, kErrRead or kErrNoUsableStream. Behind the header, the file can be walked.
    OSStatus ReadHeader();
    /// Finds streams and clusters. Of a cluster, only the time is read.
    OSStatus ReadSegment();

    const std::vector<MatroskaCluster>& GetClusters() const { return clusters_; }
    size_t GetParsedClusterCount() const { return parsedClusters_; }
    /// Reads the blocks of a cluster, if that hasn't been done. When all clusters are parsed, their blocks
    /// become the streams' samples.
    void ParseCluster(size_t index);
    void ParseNextCluster();
    bool IsIndexed() const { return isIndexed_; }

    const MatroskaStream* GetVideo() const { return video_ ? &*video_ : nullptr; }
    bool HasOtherVideo() const { return hasOtherVideo_; }  // as BasicMovieInfo has it
    bool HasPartsInOtherFiles() const { return chapters_.areOrdered && chapters_.areInOtherFiles; }
    const std::vector<MatroskaStream>& GetAudio() const { return audio_; }
    const std::vector<MatroskaStream>& GetSubtitles() const { return subtitles_; }
    const MatroskaClock& GetClock() const { return clock_; }
    double GetStatedDuration() const { return info_.Duration; }  // time codes
    Movie::Damage GetDamage() const;                             // once it is indexed
    /// Time codes before the first picture, for pictures whose decoding times begin at 0.
    int64_t GetVideoStart() const { return videoStart_; }
    /// When the file says that the picture is shown, in time codes.
    int64_t GetDisplayTime(const MatroskaSample& picture) const {
        return picture.time + picture.displayOffset + videoStart_ - displayShift_;
    }

    /// Whether a picture can be decoded by itself, as far as the container tells.
    bool IsKeyBlock(const MatroskaBlock& block, int64_t time) const;
    /// A frame's bytes, unpacked; or its first ones, which can't be unpacked when zlib packed them. Valid
    /// until the next call.
    std::span<const uint8_t> ReadFrame(const MatroskaStream& stream, int64_t position, int64_t size);

private:
    void ReadTopLevel(int64_t position, int64_t end);
    /// False for one that is damaged; the position is then where reading had to stop.
    bool ReadTopLevelElement(int64_t& position, int64_t end);
    std::optional<int64_t> FindClusterOrFile(int64_t position, int64_t end);
    bool AddCluster(MatroskaCluster cluster, int64_t segmentEnd);
    int64_t FindLastChild(const MatroskaCluster& cluster, int64_t segmentEnd);
    void JoinRecordings();
    int64_t FindSetback(size_t index, int64_t shift);
    void DropMistimedClusters();
    bool ReadBlocks(MatroskaCluster& cluster);
    MatroskaCluster ReadContent(const MatroskaCluster& cluster);
    bool IsWholeWithoutAudio(const MatroskaCluster& cluster);
    void DropMistimedBlocks(size_t index);
    void SetTimesOfTracks(MatroskaCluster& cluster);
    void AddTracks(MatroskaTracks tracks);
    void ChooseVideo();
    std::set<uint64_t> FindTracksInMiddle();
    MatroskaStream* FindStream(uint64_t trackNumber);

    void BuildSampleIndex();
    void StartAtZero();
    void SetDecodingOrder();
    void SetKeyFramesFromData();

    EBMLByteReader in_;
    ReadWindow frames_;
    std::vector<uint8_t> unpacked_;
    int64_t headerEnd_ = 0;
    MatroskaInfo info_;
    MatroskaChapters chapters_;
    MatroskaClock clock_;
    std::vector<uint64_t> cueTimes_;  // in ascending order
    std::vector<MatroskaCluster> clusters_;
    size_t parsedClusters_ = 0, nextCluster_ = 0;  // the first one not parsed
    bool isIndexed_ = false;
    bool hasInfo_ = false, isEndDamaged_ = false;
    bool isFollowedByFile_ = false;                   // another one was joined to its end, and isn't read
    std::vector<std::pair<int64_t, int64_t>> holes_;  // the time codes around damaged bytes
    bool usesReferences_ = false;                     // blocks of the video name others that they need
    std::vector<MatroskaStream> videos_;              // until one of them is chosen
    std::optional<MatroskaStream> video_;
    bool hasOtherVideo_ = false;
    std::vector<MatroskaStream> audio_, subtitles_;
    int64_t videoStart_ = 0, displayShift_ = 0;
};
