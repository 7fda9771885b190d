#include "media/mpeg/StreamKinds.h"

namespace {

struct Row {
    OSType codec;
    int32_t key;
};
constexpr Row kRows[] = {
    {FourCC("mpv "), av::kStreamMPEGVideo},     {FourCC("mpa "), av::kStreamMPEGAudio},
    {FourCC("c608"), av::kStreamVBI},           {FourCC("ac-3"), av::kStreamAC3},
    {FourCC("dts "), av::kStreamDTS},           {FourCC("pcms"), av::kStreamS302M},
    {FourCC("mp4v"), av::kStreamMPEG4Video},    {FourCC("loas"), av::kStreamLATM},
    {FourCC("aac "), av::kStreamADTS},          {FourCC("h264"), av::kStreamH264},
    {FourCC("dvbs"), av::kStreamDVBSubtitles},  {FourCC("WVC1"), av::kStreamVC1},
    {FourCC("ec-3"), av::kStreamEAC3},          {FourCC("mlp "), av::kStreamMLP},
    {FourCC("pcmv"), av::kStreamHDMVLPCM},      {FourCC("bdpg"), av::kStreamPresentationGraphics},
    {FourCC("bdtx"), av::kStreamTextSubtitle},  {FourCC("pcmd"), av::kStreamDVDLPCM},
    {FourCC("pcma"), av::kStreamDVDAudioLPCM},  {FourCC("pcmh"), av::kStreamHDDVDLPCM},
    {FourCC("SPU "), av::kStreamDVDSubpicture}, {FourCC("dra1"), av::kStreamDRA},
    {FourCC("arib"), av::kStreamARIBCaption},
};

}  // namespace

int32_t AVStreamKindFromCodec(OSType codec) {
    for (const Row& row : kRows)
        if (row.codec == codec) return row.key;
    return av::kStreamNone;
}

OSType CodecFromAVStreamKind(int32_t key) {
    for (const Row& row : kRows)
        if (row.key == key) return row.codec;
    return 0;
}

std::string GetDecoderName(OSType codec) {
    constexpr std::pair<OSType, const char*> kNames[] = {
        {FourCC("mpv "), "mpeg2video"}, {FourCC("mp4v"), "mpeg4"},    {FourCC("h264"), "h264"},
        {FourCC("WVC1"), "vc1"},        {FourCC("mpa "), "mp3"},      {FourCC("ac-3"), "ac3"},
        {FourCC("ec-3"), "eac3"},       {FourCC("dts "), "dts"},      {FourCC("mlp "), "truehd"},
        {FourCC("aac "), "aac"},        {FourCC("loas"), "aac_latm"}, {FourCC("pcms"), "s302m"},
        {FourCC("pcmv"), "pcm_bluray"}, {FourCC("pcmd"), "pcm_dvd"},  {FourCC("pcmh"), "pcm_dvd"},
    };
    for (const auto& [code, name] : kNames)
        if (code == codec) return name;
    return {};
}

OSType GetSubstreamCodec(uint8_t substreamID, bool isHighRate) {
    struct Range {
        uint8_t first, last;
        OSType codec;
    };
    constexpr Range kRanges[] = {
        {0x20, 0x3F, FourCC("SPU ")}, {0x80, 0x87, FourCC("ac-3")}, {0x88, 0x8F, FourCC("dts ")},
        {0x98, 0x9F, FourCC("dts ")}, {0xA0, 0xA7, FourCC("pcmd")}, {0xB0, 0xB7, FourCC("mlp ")},
        {0xC0, 0xCF, FourCC("ec-3")},
    };
    for (const Range& range : kRanges) {
        if (substreamID < range.first || substreamID > range.last) continue;
        return range.codec == FourCC("pcmd") && isHighRate ? FourCC("pcmh") : range.codec;
    }
    return 0;
}

std::pair<int, int> GetSubtitleCanvasSize(int videoWidth, int videoHeight) {
    if (videoHeight > 576 || videoWidth >= 704) return {videoWidth, videoHeight};
    const bool isHalfHeight = videoHeight == 240 || videoHeight == 288;
    return {720, videoHeight * (isHalfHeight ? 2 : 1)};
}
