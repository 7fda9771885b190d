#include "import/readers/mkv/MatroskaSyntax.h"

#include "core/ByteWriter.h"

#include <algorithm>
#include <cmath>

EBMLTable<MatroskaEBMLHeader> MatroskaEBMLHeader::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaEBMLHeader> kTable[] = {
        {0x4286, EBMLField<&MatroskaEBMLHeader::EBMLVersion>},
        {0x42F2, EBMLField<&MatroskaEBMLHeader::EBMLMaxIDLength>},
        {0x42F3, EBMLField<&MatroskaEBMLHeader::EBMLMaxSizeLength>},
        {0x4282, EBMLField<&MatroskaEBMLHeader::DocType>},
    };
    return kTable;
}

EBMLTable<MatroskaInfo> MatroskaInfo::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaInfo> kTable[] = {
        {0x2AD7B1, EBMLField<&MatroskaInfo::TimecodeScale>},
        {0x4489, EBMLField<&MatroskaInfo::Duration>},
    };
    return kTable;
}

EBMLTable<MatroskaChapters> MatroskaChapters::GetSyntax() {
    // Left unread, an element's children are taken as if they stood beside it.
    constexpr auto enter = [](EBMLByteReader&, int64_t, MatroskaChapters&) {};
    static constexpr EBMLSyntax<MatroskaChapters> kTable[] = {
        {0x45B9, enter},  // an edition
        {0xB6, enter},    // a chapter
        {0x45DD, [](EBMLByteReader& in, int64_t size,
                    MatroskaChapters& chapters) { chapters.areOrdered |= in.ReadUInt(size) != 0; }},
        {0x6E67,
         [](EBMLByteReader& in, int64_t size, MatroskaChapters& chapters) {
             chapters.areInOtherFiles |= size > 0;
             in.Skip(size);
         }},
    };
    return kTable;
}

EBMLTable<MatroskaColour> MatroskaColour::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaColour> kTable[] = {
        {0x55B1, EBMLField<&MatroskaColour::MatrixCoefficients>},
        {0x55B9, EBMLField<&MatroskaColour::Range>},
        {0x55BA, EBMLField<&MatroskaColour::TransferCharacteristics>},
        {0x55BB, EBMLField<&MatroskaColour::Primaries>},
    };
    return kTable;
}

EBMLTable<MatroskaProjection> MatroskaProjection::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaProjection> kTable[] = {
        {0x7671, EBMLField<&MatroskaProjection::ProjectionType>},
        {0x7673, EBMLField<&MatroskaProjection::ProjectionPoseYaw>},
        {0x7674, EBMLField<&MatroskaProjection::ProjectionPosePitch>},
        {0x7675, EBMLField<&MatroskaProjection::ProjectionPoseRoll>},
    };
    return kTable;
}

bool MatroskaVideo::IsMirrored() const {
    return Projection.ProjectionType == 0 && std::abs(Projection.ProjectionPoseYaw) == 180 &&
           Projection.ProjectionPosePitch == 0;
}

int MatroskaVideo::GetQuarterTurns() const {
    const double turns = -Projection.ProjectionPoseRoll / 90;
    return Projection.ProjectionType == 0 && std::abs(turns) <= 4 ? int(std::lround(turns) + 4) % 4 : 0;
}

EBMLTable<MatroskaVideo> MatroskaVideo::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaVideo> kTable[] = {
        {0x9A, EBMLField<&MatroskaVideo::FlagInterlaced>}, {0x9D, EBMLField<&MatroskaVideo::FieldOrder>},
        {0xB0, EBMLField<&MatroskaVideo::PixelWidth>},     {0xBA, EBMLField<&MatroskaVideo::PixelHeight>},
        {0x54B0, EBMLField<&MatroskaVideo::DisplayWidth>}, {0x54BA, EBMLField<&MatroskaVideo::DisplayHeight>},
        {0x2EB524, EBMLField<&MatroskaVideo::ColorSpace>}, {0x2383E3, EBMLField<&MatroskaVideo::FrameRate>},
        {0x55B0, EBMLField<&MatroskaVideo::Colour>},       {0x7670, EBMLField<&MatroskaVideo::Projection>},
    };
    return kTable;
}

EBMLTable<MatroskaAudio> MatroskaAudio::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaAudio> kTable[] = {
        {0xB5, EBMLField<&MatroskaAudio::SamplingFrequency>},
        {0x9F, EBMLField<&MatroskaAudio::Channels>},
        {0x6264, EBMLField<&MatroskaAudio::BitDepth>},
    };
    return kTable;
}

EBMLTable<MatroskaCompression> MatroskaCompression::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaCompression> kTable[] = {
        {0x4254, EBMLField<&MatroskaCompression::ContentCompAlgo>},
        {0x4255, EBMLField<&MatroskaCompression::ContentCompSettings>},
    };
    return kTable;
}

std::vector<uint8_t> MatroskaCompression::GetPacking() const {
    return ByteWriter().U8(uint32_t(ContentCompAlgo)).Bytes(ContentCompSettings).Take();
}

EBMLTable<MatroskaContentEncoding> MatroskaContentEncoding::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaContentEncoding> kTable[] = {
        {0x5032, EBMLField<&MatroskaContentEncoding::ContentEncodingScope>},
        {0x5033, EBMLField<&MatroskaContentEncoding::ContentEncodingType>},
        {0x5034, EBMLField<&MatroskaContentEncoding::ContentCompression>},
    };
    return kTable;
}

EBMLTable<MatroskaContentEncodings> MatroskaContentEncodings::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaContentEncodings> kTable[] = {
        {0x6240, EBMLField<&MatroskaContentEncodings::ContentEncoding>},
    };
    return kTable;
}

EBMLTable<MatroskaTrackEntry> MatroskaTrackEntry::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaTrackEntry> kTable[] = {
        {0xD7, EBMLField<&MatroskaTrackEntry::TrackNumber>},
        {0x73C5, EBMLField<&MatroskaTrackEntry::TrackUID>},
        {0x83, EBMLField<&MatroskaTrackEntry::TrackType>},
        {0x88, EBMLField<&MatroskaTrackEntry::FlagDefault>},
        {0x55AA, EBMLField<&MatroskaTrackEntry::FlagForced>},
        {0x55AB, EBMLField<&MatroskaTrackEntry::FlagHearingImpaired>},
        {0x55AC, EBMLField<&MatroskaTrackEntry::FlagVisualImpaired>},
        {0x55AF, EBMLField<&MatroskaTrackEntry::FlagCommentary>},
        {0x23E383, EBMLField<&MatroskaTrackEntry::DefaultDuration>},
        {0x56AA, EBMLField<&MatroskaTrackEntry::CodecDelay>},
        {0x23314F, EBMLField<&MatroskaTrackEntry::TrackTimestampScale>},
        {0x536E, EBMLField<&MatroskaTrackEntry::Name>},
        {0x22B59C, EBMLField<&MatroskaTrackEntry::Language>},
        {0x86, EBMLField<&MatroskaTrackEntry::CodecID>},
        {0x63A2, EBMLField<&MatroskaTrackEntry::CodecPrivate>},
        {0xE0, EBMLField<&MatroskaTrackEntry::Video>},
        {0xE1, EBMLField<&MatroskaTrackEntry::Audio>},
        {0x6D80, EBMLField<&MatroskaTrackEntry::ContentEncodings>},
    };
    return kTable;
}

const MatroskaCompression* MatroskaTrackEntry::GetCompression() const {
    if (ContentEncodings.ContentEncoding.empty()) return nullptr;
    const MatroskaContentEncoding& first = ContentEncodings.ContentEncoding[0];
    const bool ofFrames = first.ContentEncodingScope == 1 && first.ContentEncodingType == 0;
    return ofFrames ? &first.ContentCompression : nullptr;
}

EBMLTable<MatroskaTracks> MatroskaTracks::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaTracks> kTable[] = {{0xAE, EBMLField<&MatroskaTracks::TrackEntry>}};
    return kTable;
}

EBMLTable<MatroskaCuePoint> MatroskaCuePoint::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaCuePoint> kTable[] = {{0xB3, EBMLField<&MatroskaCuePoint::CueTime>}};
    return kTable;
}

EBMLTable<MatroskaCues> MatroskaCues::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaCues> kTable[] = {{0xBB, EBMLField<&MatroskaCues::CuePoint>}};
    return kTable;
}

namespace {

struct BlockGroup {
    MatroskaBlock block;

    static void ReadBlock(EBMLByteReader& in, int64_t size, BlockGroup& group) {
        MatroskaReadBlock(in, size, group.block);
    }
    static void ReadDuration(EBMLByteReader& in, int64_t size, BlockGroup& group) {
        group.block.duration = uint32_t(std::min<uint64_t>(in.ReadUInt(size), INT32_MAX));
    }
    static void ReadReference(EBMLByteReader& in, int64_t size, BlockGroup& group) {
        in.Skip(size);
        group.block.hasReferences = true;
    }
    static EBMLTable<BlockGroup> GetSyntax() {
        static constexpr EBMLSyntax<BlockGroup> kTable[] = {
            {0xA1, ReadBlock}, {0x9B, ReadDuration}, {0xFB, ReadReference}};
        return kTable;
    }
};

// A second one is rubbish.
void ReadTimecode(EBMLByteReader& in, int64_t size, MatroskaCluster& cluster) {
    const uint64_t time = in.ReadUInt(size);
    if (in.IsGood() && !cluster.Timecode) cluster.Timecode = time;
}

void Skip(EBMLByteReader& in, int64_t size, MatroskaCluster&) {
    in.Skip(size);
}

void ReadBlockGroup(EBMLByteReader& in, int64_t size, MatroskaCluster& cluster) {
    BlockGroup group;
    EBMLParseMaster(in, size, group);
    if (group.block.position > 0) cluster.blocks.push_back(std::move(group.block));
}

void ReadSimpleBlock(EBMLByteReader& in, int64_t size, MatroskaCluster& cluster) {
    MatroskaBlock block;
    block.isSimple = true;
    MatroskaReadBlock(in, size, block);
    if (block.position > 0) cluster.blocks.push_back(std::move(block));
}

}  // namespace

EBMLTable<MatroskaCluster> MatroskaCluster::GetSyntax() {
    static constexpr EBMLSyntax<MatroskaCluster> kTable[] = {
        {kTimecodeID, ReadTimecode},
        {kSimpleBlockID, ReadSimpleBlock},
        {kBlockGroupID, ReadBlockGroup},
        {kEncryptedBlockID, Skip},
        {kSilentTracksID, Skip},
        {kPositionID, Skip},
        {kPrevSizeID, Skip},
        {kVoidID, Skip},
        {kCRC32ID, Skip},
    };
    return kTable;
}
