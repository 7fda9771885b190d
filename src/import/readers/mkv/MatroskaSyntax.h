// The elements of Matroska and WebM files that matter for a movie, as records with the names of RFC 9559.
#pragma once

#include "import/readers/mkv/EBMLByteReader.h"

#include <algorithm>
#include <memory>

template <class Record>
using EBMLTable = std::span<const EBMLSyntax<Record>>;

struct MatroskaEBMLHeader {
    uint64_t EBMLVersion = 1;
    uint64_t EBMLMaxIDLength = 4;
    uint64_t EBMLMaxSizeLength = 8;
    std::string DocType;

    static EBMLTable<MatroskaEBMLHeader> GetSyntax();
};

struct MatroskaInfo {
    uint64_t TimecodeScale = 1'000'000;  // nanoseconds
    double Duration = 0;                 // time codes

    static EBMLTable<MatroskaInfo> GetSyntax();
};

/// By the code points of ITU-T H.273.
struct MatroskaColour {
    static constexpr uint64_t kFullRange = 2;
    uint64_t MatrixCoefficients = 2, Range = 0, TransferCharacteristics = 2, Primaries = 2;

    static EBMLTable<MatroskaColour> GetSyntax();
};

struct MatroskaProjection {
    uint64_t ProjectionType = 0;  // 0: a flat picture
    // Degrees. The roll comes last, and is counter-clockwise.
    double ProjectionPoseYaw = 0, ProjectionPosePitch = 0, ProjectionPoseRoll = 0;

    static EBMLTable<MatroskaProjection> GetSyntax();
};

struct MatroskaVideo {
    static constexpr uint64_t kInterlaced = 1;
    uint64_t FlagInterlaced = 0;
    uint64_t FieldOrder = 2;  // by the codes of QuickTime; 2 unknown
    uint64_t PixelWidth = 0, PixelHeight = 0;
    uint64_t DisplayWidth = 0, DisplayHeight = 0;
    uint64_t ColorSpace = 0;  // of uncompressed video: a four-character code
    double FrameRate = 0;
    std::optional<MatroskaColour> Colour;
    MatroskaProjection Projection;

    static EBMLTable<MatroskaVideo> GetSyntax();
    bool IsMirrored() const;      // left to right, before it is turned
    int GetQuarterTurns() const;  // clockwise, 0 to 3, as phones turn their films
};

struct MatroskaAudio {
    double SamplingFrequency = 8000;
    uint64_t Channels = 1;
    uint64_t BitDepth = 0;

    static EBMLTable<MatroskaAudio> GetSyntax();
};

struct MatroskaCompression {
    enum Algorithm : uint64_t { kZlib = 0, kHeaderStripping = 3 };
    uint64_t ContentCompAlgo = 0;
    std::vector<uint8_t> ContentCompSettings;

    static EBMLTable<MatroskaCompression> GetSyntax();
    /// As sample descriptions say it: the method, then its settings.
    std::vector<uint8_t> GetPacking() const;
};

struct MatroskaContentEncoding {
    uint64_t ContentEncodingScope = 1;  // 1: the frames
    uint64_t ContentEncodingType = 0;   // 0: compression
    MatroskaCompression ContentCompression;

    static EBMLTable<MatroskaContentEncoding> GetSyntax();
};

struct MatroskaContentEncodings {
    std::vector<MatroskaContentEncoding> ContentEncoding;

    static EBMLTable<MatroskaContentEncodings> GetSyntax();
};

struct MatroskaTrackEntry {
    enum Type : uint64_t { kVideo = 1, kAudio = 2, kSubtitle = 0x11 };

    uint64_t TrackNumber = 0, TrackUID = 0, TrackType = 0;
    uint64_t DefaultDuration = 0;    // nanoseconds a frame
    uint64_t CodecDelay = 0;         // nanoseconds by which the frames' times are too late
    double TrackTimestampScale = 1;  // of the blocks' times, not of the clusters'
    uint64_t FlagDefault = 1, FlagForced = 0;
    uint64_t FlagHearingImpaired = 0, FlagVisualImpaired = 0, FlagCommentary = 0;
    std::string Name;
    std::string Language = "eng";
    std::string CodecID;
    std::vector<uint8_t> CodecPrivate;
    MatroskaVideo Video;
    std::optional<MatroskaAudio> Audio;
    MatroskaContentEncodings ContentEncodings;

    static EBMLTable<MatroskaTrackEntry> GetSyntax();
    /// How the frames were packed; null when they weren't.
    const MatroskaCompression* GetCompression() const;
};

struct MatroskaTracks {
    std::vector<MatroskaTrackEntry> TrackEntry;

    static EBMLTable<MatroskaTracks> GetSyntax();
};

struct MatroskaCuePoint {
    uint64_t CueTime = 0;

    static EBMLTable<MatroskaCuePoint> GetSyntax();
};

struct MatroskaCues {
    std::vector<MatroskaCuePoint> CuePoint;

    static EBMLTable<MatroskaCues> GetSyntax();
};

/// What chapters say about all of them.
struct MatroskaChapters {
    bool areOrdered = false;       // the film is made of them, one after the other
    bool areInOtherFiles = false;  // some of them

    static EBMLTable<MatroskaChapters> GetSyntax();
};

/// One or several frames of a track that lie end to end. A movie has a million of these.
struct MatroskaBlock {
    enum Flags : uint8_t { kKeyFrame = 0x80 };

    uint64_t trackNumber = 0;
    int64_t position = 0;                  // of the first frame's bytes
    std::unique_ptr<int32_t[]> laceSizes;  // when the frames are of different sizes
    int32_t frameSize = 0;                 // else
    uint32_t duration = 0;                 // time codes, for all frames; 0 unknown
    int16_t relativeTime = 0;              // from the cluster's time code
    uint8_t flags = 0;
    uint8_t laceCount = 0;       // frames less 1
    bool isSimple = false;       // only these say in their flags whether they are key frames
    bool hasReferences = false;  // to other blocks; a picture without them is a key frame

    int32_t GetFrameSize(int frame) const { return laceSizes ? laceSizes[size_t(frame)] : frameSize; }
    int GetFrameCount() const { return laceCount + 1; }
};
/// The header of a Block or SimpleBlock of that size, with its lacing; leaves the reader at the end of the
/// block.
void MatroskaReadBlock(EBMLByteReader& in, int64_t size, MatroskaBlock& block);

struct MatroskaCluster {
    static constexpr uint64_t kLatestTime = uint64_t(1) << 48;  // later ones come from damaged files

    int64_t position = 0, size = 0;  // of its data
    std::optional<uint64_t> Timecode = {};
    bool followsHole = false;  // unreadable bytes lie before it
    bool isParsed = false;     // the blocks have been read
    std::vector<MatroskaBlock> blocks = {};

    /// Has a row for each element that a cluster may have: others come from damaged files.
    static EBMLTable<MatroskaCluster> GetSyntax();
    int64_t GetTime() const { return int64_t(std::min(Timecode.value_or(0), kLatestTime)); }
    int64_t GetTime(const MatroskaBlock& block) const { return GetTime() + block.relativeTime; }
};

/// Ids that decide how a file is walked.
enum MatroskaID : uint32_t {
    kEBMLHeaderID = 0x1A45DFA3,
    kSegmentID = 0x18538067,
    kInfoID = 0x1549A966,
    kTracksID = 0x1654AE6B,
    kCuesID = 0x1C53BB6B,
    kChaptersID = 0x1043A770,
    kClusterID = 0x1F43B675,
    kVoidID = 0xEC,
    kCRC32ID = 0xBF,
    // In clusters
    kTimecodeID = 0xE7,
    kBlockGroupID = 0xA0,
    kSimpleBlockID = 0xA3,
    kEncryptedBlockID = 0xAF,
    kSilentTracksID = 0x5854,
    kPositionID = 0xA7,
    kPrevSizeID = 0xAB,
};
