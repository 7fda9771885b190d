#include "media/StreamKinds.h"

namespace {

struct Row {
    OSType codec;
    int32_t key;
};
constexpr Row kRows[] = {
    {FourCC("mpv "), kStreamMPEGVideo},     {FourCC("mpa "), kStreamMPEGAudio},
    {FourCC("c608"), kStreamVBI},           {FourCC("ac-3"), kStreamAC3},
    {FourCC("dts "), kStreamDTS},           {FourCC("pcms"), kStreamS302M},
    {FourCC("mp4v"), kStreamMPEG4Video},    {FourCC("loas"), kStreamLATM},
    {FourCC("aac "), kStreamADTS},          {FourCC("h264"), kStreamH264},
    {FourCC("dvbs"), kStreamDVBSubtitles},  {FourCC("WVC1"), kStreamVC1},
    {FourCC("ec-3"), kStreamEAC3},          {FourCC("mlp "), kStreamMLP},
    {FourCC("pcmv"), kStreamHDMVLPCM},      {FourCC("bdpg"), kStreamPresentationGraphics},
    {FourCC("bdtx"), kStreamTextSubtitle},  {FourCC("pcmd"), kStreamDVDLPCM},
    {FourCC("pcma"), kStreamDVDAudioLPCM},  {FourCC("pcmh"), kStreamHDDVDLPCM},
    {FourCC("SPU "), kStreamDVDSubpicture}, {FourCC("dra1"), kStreamDRA},
    {FourCC("arib"), kStreamARIBCaption},
};

}  // namespace

int32_t AVStreamKindFromCodec(OSType codec) {
    for (const Row& row : kRows)
        if (row.codec == codec) return row.key;
    return kStreamNone;
}

OSType CodecFromAVStreamKind(int32_t key) {
    for (const Row& row : kRows)
        if (row.key == key) return row.codec;
    return 0;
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
