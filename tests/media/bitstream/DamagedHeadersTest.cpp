// Every header parser on damaged, cut off and random bytes. The sanitizers judge: nothing behind the bytes is
// read, no sum overflows; and whatever was parsed can be written again.
#include "core/BitStream.h"
#include "media/bitstream/AACHeaders.h"
#include "media/bitstream/CodecCodes.h"
#include "media/bitstream/DRAHeaders.h"
#include "media/bitstream/DTSHeaders.h"
#include "media/bitstream/H264AnnexB.h"
#include "media/bitstream/LPCMHeaders.h"
#include "media/bitstream/MLPHeaders.h"
#include "media/bitstream/MPEG2VideoHeaders.h"
#include "media/bitstream/MPEGAudioHeaders.h"
#include "media/mp4/ImageDescription.h"
#include "media/mpeg/PESHeaders.h"
#include "support/FieldVideo.h"
#include "support/Tools.h"

#include <random>

namespace {

using ByteSpan = std::span<const uint8_t>;

void ReadVideo(ByteSpan bytes) {
    static MPEG2SequenceInfo mpeg2;  // kept from round to round, as their users do
    static MPEG4StreamInfo mpeg4;
    static H264StreamInfo h264;
    static VC1StreamInfo vc1;
    for (size_t start = FastFindStartCodePrefix(bytes); start + 4 <= bytes.size();
         start = FastFindStartCodePrefix(bytes, start + 3)) {
        const auto read = [&](auto parse, auto& info) {
            CBitStream in(bytes);
            in.SetBytePosition(int64_t(start) + 4);
            parse(in, info);
            EXPECT_LE(in.GetBytePosition(), bytes.size());
        };
        for (auto parse : {ParseMPEG2SequenceHeader, ParseMPEG2GOPHeader, ParseMPEG2PictureHeader})
            read(parse, mpeg2);
        read(ParseMPEG2Extension, mpeg2);
        for (auto parse : {ParseMPEG4VisualObject, ParseMPEG4VOL, ParseMPEG4GOVHeader, ParseMPEG4VOPHeader}) {
            read(parse, mpeg4);
            ComputeMPEG4VOPTiming(mpeg4);
        }
        for (auto parse : {ParseVC1SequenceHeader, ParseVC1EntryPoint, ParseVC1FrameHeader}) read(parse, vc1);
        UpdateVC1FrameTiming(vc1);
        const auto unit = bytes.subspan(start + 4);
        ParseH264SPS(unit, h264);
        ParseH264PPS(unit, h264);
        ParseH264SEI(unit, h264);
        for (const uint8_t header : {0x65, 0x41, 0x01}) {
            if (ParseH264SliceHeader(unit, header, h264)) ComputeH264PictureOrderCount(h264);
        }
        GetH264SliceType(unit, h264);
        GetVC1FrameType(unit, vc1);
    }
    EXPECT_GT(GetMPEG2PixelAspect(mpeg2), 0);
    ParseH264AccessUnit(bytes, h264);
    ParseVC1Stream(bytes, vc1);
    MakeH264ImageDescription(h264, 0, 0);
    MakeMPEG4ImageDescription(mpeg4, 0, 0);
    MakeVC1ImageDescription(vc1, 0, 0);
    MakeStrfImageDescription(bytes, 0);
}

void ReadForms(ByteSpan bytes) {
    std::vector<uint8_t> copy(bytes.begin(), bytes.end());
    ConvertAVCCToAnnexB(bytes);
    for (int prefixSize = 0; prefixSize <= 5; ++prefixSize) ConvertLengthPrefixedNALs(bytes, prefixSize);
    ConvertAnnexBToLengthPrefixed(bytes);
    ConvertAnnexBToLengthPrefixedAll(bytes);
    BuildAVCCFromAnnexB(bytes);
    PrepareJvt2Frame(copy);
}

void ReadAudio(ByteSpan bytes) {
    static LATMState latm;
    static MLPSyncState mlp;
    static DTSSubstreamLBRInfo lbr;
    CBitStream in(bytes);
    for (const bool search : {false, true}) {
        EXPECT_GE(ParseMPEGAudioHeader(in, search).duration, 0);
        EXPECT_GE(ParseAC3Header(in, search).duration, 0);
    }
    for (auto parse : {ParseLPCMHeaderPCMS, ParseLPCMHeaderPCMV, ParseLPCMHeaderPCMD, ParseLPCMHeaderPCMH})
        parse(in);
    AACFrameInfo aac;
    ParseADTSFrameInfo(bytes, aac);
    ParseLOASFrameInfo(bytes, aac, latm);
    ParseLATMAudioMuxElement(latm, true, in);
    MLPFrameInfo unit;
    ParseMLPFrameInfo(bytes, unit, mlp);
    DTSFrameInfo dts;
    ParseDTSFrameHeader(bytes, dts, true, lbr);
    ParseDTSLBRHeader(bytes, dts, lbr);
    DRAFrameInfo dra;
    ParseDRAFrameHeader(bytes, dra);
}

void ReadPackets(ByteSpan bytes) {
    ProgramStreamMap map;
    for (size_t start = FastFindStartCodePrefix(bytes); start < bytes.size();
         start = FastFindStartCodePrefix(bytes, start + 3)) {
        ParsePESHeaderBytes(bytes.subspan(start));
        GetPESExtendedStreamId(bytes.subspan(start));
        ParseProgramStreamMap(bytes.subspan(start), map);
    }
    DetectProgramStreamPackSize(bytes);
    ReadMPEG4DescriptorLength(bytes);
}

std::vector<std::vector<uint8_t>> MakeSeeds() {
    ScratchFolder scratch;
    std::vector<std::vector<uint8_t>> seeds = {field_video::MakeMPEG2(2, true),
                                               field_video::MakeH264(1, true)};
    const std::pair<std::string, std::string> clips[] = {
        {"m4v", "-c:v mpeg4 -flags +ilme+ildct -f m4v"},
        {"264", "-c:v libx264 -x264-params nal-hrd=cbr:vbv-maxrate=900:vbv-bufsize=900:bitrate=900"},
        {"vob", "-c:v mpeg2video -c:a ac3"},
        {"latm", "-vn -c:a aac"},
        {"dts", "-vn -c:a dca -strict -2"},
        {"thd", "-vn -c:a truehd -strict -2"},
        {"eac3", "-vn"},
        {"mp2", "-vn"},
        {"aac", "-vn"},
        {"mp4", "-c:v libx264"}};
    for (const auto& [extension, coding] : clips) {
        seeds.push_back(ReadWholeFile(MakeClip(scratch / ("clip." + extension), coding, 0.2, "64x64")));
    }
    return seeds;
}

}  // namespace

TEST(DamagedHeaders, HarmNobody) {
    std::mt19937 random(11);
    const auto seeds = MakeSeeds();
    for (int round = 0; round < 6000; ++round) {
        const std::vector<uint8_t>& seed = seeds[random() % seeds.size()];
        // A piece from the start, where the headers are, in memory of just its size.
        const size_t start = random() % 2 ? 0 : random() % seed.size();
        const size_t length = std::min<size_t>(seed.size() - start, random() % (random() % 4 ? 200 : 3000));
        std::vector<uint8_t> bytes(seed.begin() + ptrdiff_t(start), seed.begin() + ptrdiff_t(start + length));
        bytes.shrink_to_fit();
        for (size_t i = random() % 12; i > 0 && !bytes.empty(); --i) {
            bytes[random() % bytes.size()] = random() % 3 ? uint8_t(random()) : random() % 2 ? 0xFF : 0;
        }
        ReadVideo(bytes);
        ReadForms(bytes);
        ReadAudio(bytes);
        ReadPackets(bytes);
    }
}
