#include "movies/decode/CodecTable.h"

#include "media/bitstream/CodecCodes.h"
#include "platform/codecs/Decoders.h"

#include <algorithm>

namespace {

constexpr CodecTableRow kVideo[] = {
    {FourCC("avc1"), "h264", "H.264/AVC"},
    {FourCC("H264"), "h264", "H.264/AVC"},
    {FourCC("h264"), "h264", "H.264/AVC"},
    {FourCC("avc3"), "h264", "H.264/AVC"},
    {FourCC("hvc1"), "hevc", "H.265/HEVC"},
    {FourCC("hev1"), "hevc", "H.265/HEVC"},
    {FourCC("dvh1"), "hevc", "H.265/HEVC"},  // with Dolby Vision
    {FourCC("dvhe"), "hevc", "H.265/HEVC"},
    {FourCC("mp4v"), "mpeg4", "MPEG-4 Video"},
    {FourCC("DIVX"), "mpeg4", "DivX"},
    {FourCC("DX50"), "mpeg4", "DivX"},
    {FourCC("XVID"), "mpeg4", "Xvid"},
    {FourCC("3IVD"), "msmpeg4v3", "MPEG-4 3IVX"},
    {FourCC("MPG4"), "msmpeg4v1", "Microsoft MPEG-4 v1"},
    {FourCC("MP42"), "msmpeg4v2", "Microsoft MPEG-4 v2"},
    {FourCC("DIV2"), "msmpeg4v2", "Microsoft MPEG-4 v2"},
    {FourCC("MP43"), "msmpeg4v3", "Microsoft MPEG-4 v3"},
    {FourCC("DIV3"), "msmpeg4v3", "DivX 3"},
    {FourCC("m2v1"), "mpeg2video", "MPEG-2"},
    {FourCC("mp2v"), "mpeg2video", "MPEG-2"},
    {FourCC("mpv "), "mpeg2video", "MPEG"},
    {FourCC("MPEG"), "mpeg1video", "MPEG"},
    {FourCC("mp1v"), "mpeg1video", "MPEG-1"},
    {FourCC("m1v1"), "mpeg1video", "MPEG-1"},
    {FourCC("WMV1"), "wmv1", "WMV 7"},
    {FourCC("WMV2"), "wmv2", "WMV 8"},
    {FourCC("WMV3"), "wmv3", "WMV 9 Standard"},
    {FourCC("WMVA"), "vc1", "WMV 9 Advanced"},
    {FourCC("WVC1"), "vc1", "VC-1"},
    {FourCC("vc-1"), "vc1", "VC-1"},
    {FourCC("FLV1"), "flv1", "Sorenson Spark"},
    {FourCC("FSV1"), "flashsv", "Flash Screen"},
    {FourCC("FSV2"), "flashsv2", "Flash Screen 2"},
    {FourCC("VP6F"), "vp6f", "VP6"},
    {FourCC("VP6A"), "vp6a", "VP6 with alpha"},
    {FourCC("VP30"), "vp3", "VP3"},
    {FourCC("VP31"), "vp3", "VP3"},
    {FourCC("VP80"), "vp8", "VP8"},
    {FourCC("vp08"), "vp8", "VP8"},
    {FourCC("vp09"), "vp9", "VP9"},
    {FourCC("av01"), "av1", "AV1"},
    {FourCC("RV10"), "rv10", "RealVideo 1"},
    {FourCC("RV20"), "rv20", "RealVideo 2"},
    {FourCC("RV30"), "rv30", "RealVideo 3"},
    {FourCC("RV40"), "rv40", "RealVideo 4"},
    {FourCC("XiTh"), "theora", "Theora"},
    {FourCC("drac"), "dirac", "Dirac"},
    {FourCC("SNOW"), "snow", "Snow"},
    {FourCC("h263"), "h263", "H.263"},
    {FourCC("dmb1"), "mjpeg", "Motion JPEG"},
    {FourCC("jpeg"), "mjpeg", "JPEG"},
    {FourCC("png "), "png", "PNG"},
    {FourCC("BMPf"), "bmp", "BMP"},
    {FourCC("msvc"), "msvideo1", "Microsoft Video 1"},
    {FourCC("rpza"), "rpza", "Apple Video"},
    {FourCC("CVID"), "cinepak", "Cinepak"},
    {FourCC("cvid"), "cinepak", "Cinepak"},
    {FourCC("IV31"), "indeo3", "Indeo 3"},
    {FourCC("IV32"), "indeo3", "Indeo 3"},
    {FourCC("IV41"), "indeo4", "Indeo 4"},
    {FourCC("IV50"), "indeo5", "Indeo 5"},
    {FourCC("SVQ1"), "svq1", "Sorenson Video"},
    {FourCC("SVQ3"), "svq3", "Sorenson Video 3"},
    {FourCC("dvc "), "dvvideo", "DV/DVCPRO - NTSC"},
    {FourCC("dvcp"), "dvvideo", "DV - PAL"},
    {FourCC("dvpp"), "dvvideo", "DVCPRO - PAL"},
    {FourCC("dv5n"), "dvvideo", "DVCPRO50 - NTSC"},
    {FourCC("dv5p"), "dvvideo", "DVCPRO50 - PAL"},
    {FourCC("dvh5"), "dvvideo", "DVCPRO HD 1080i50"},
    {FourCC("dvh6"), "dvvideo", "DVCPRO HD 1080i60"},
    {FourCC("dvhp"), "dvvideo", "DVCPRO HD 720p"},
    {FourCC("dvhq"), "dvvideo", "DVCPRO HD 720p50"},
    {FourCC("raw "), "rawvideo", "RGB"},
    {FourCC("WRAW"), "rawvideo", "RGB (Windows)"},
    {FourCC("ABGR"), "rawvideo", "RGB (Windows)"},
    {FourCC("RGBA"), "rawvideo", "RGB (Windows)"},
    {FourCC("L565"), "rawvideo", "RGB (Windows)"},
    {16, "rawvideo", "RGB (Windows)"},
    {24, "rawvideo", "RGB (Windows)"},
    {32, "rawvideo", "RGB (Windows)"},
    {FourCC("WRLE"), "msrle", "RLE (Windows)"},
    {FourCC("j420"), "rawvideo", "YUV 4:2:0"},
    {FourCC("2vuy"), "rawvideo", "YUV 4:2:2"},
    {FourCC("yuvs"), "rawvideo", "YUV 4:2:2"},
    // Picture subtitles, see Subtitles.h.
    {FourCC("SPU "), "dvd_subtitle", "DVD Subtitle"},
    {FourCC("spu "), "dvd_subtitle", "DVD Subtitle"},
    {FourCC("spub"), "dvd_subtitle", "DVD Subtitle"},
    {FourCC("XSUB"), "xsub", "DivX Subtitle"},
    {FourCC("DXSA"), "xsub", "DivX Subtitle"},
    {FourCC("DXSB"), "xsub", "DivX Subtitle"},
    {FourCC("bdpg"), "hdmv_pgs_subtitle", "HDMV PG Subtitle"},
};

constexpr CodecTableRow kAudio[] = {
    {FourCC("sowt"), "pcm_s16le", "PCM"},
    {FourCC("twos"), "pcm_s16be", "PCM"},
    {FourCC("lpcm"), "pcm_s16le", "PCM"},
    {FourCC("ipcm"), "pcm_s16be", "PCM"},
    {FourCC("fpcm"), "pcm_f32be", "PCM"},
    {FourCC("raw "), "pcm_u8", "PCM"},
    {FourCC("NONE"), "pcm_u8", "PCM"},
    {FourCC("in24"), "pcm_s24be", "PCM"},
    {FourCC("in32"), "pcm_s32be", "PCM"},
    {FourCC("fl32"), "pcm_f32be", "PCM"},
    {FourCC("fl64"), "pcm_f64be", "PCM"},
    {FourCC("42ni"), "pcm_s24le", "PCM"},
    {FourCC("23ni"), "pcm_s32le", "PCM"},
    {FourCC("23lf"), "pcm_f32le", "PCM"},
    {FourCC("46lf"), "pcm_f64le", "PCM"},
    {FourCC("alaw"), "pcm_alaw", "A-law"},
    {FourCC("ulaw"), "pcm_mulaw", "\u00B5-law"},
    {FourCC("ima4"), "adpcm_ima_qt", "IMA 4:1"},
    {FourCC("MAC3"), "mace3", "MACE 3:1"},
    {FourCC("MAC6"), "mace6", "MACE 6:1"},
    {FourCC("FlAd"), "adpcm_swf", "Flash ADPCM"},
    {FourCC(".mp1"), "mp1", "MPEG Layer 1"},
    {FourCC(".mp2"), "mp2", "MPEG Layer 2"},
    {FourCC("mpa "), "mp2", "MPEG"},
    {FourCC(".mp3"), "mp3", "MPEG Layer 3"},
    {FourCC("mp4a"), "aac", "MPEG-4 Audio"},
    {FourCC("aac "), "aac", "AAC"},
    {FourCC("ac-3"), "ac3", "Dolby Digital"},
    {FourCC("ec-3"), "eac3", "Dolby Digital Plus"},
    {FourCC("DTS "), "dts", "DTS"},
    {FourCC("dts "), "dts", "DTS"},
    {FourCC("dtsc"), "dts", "DTS"},
    {FourCC("dtsh"), "dts", "DTS HD"},
    {FourCC("dtsl"), "dts", "DTS HD"},
    {FourCC("dtse"), "dts", "DTS Express"},
    {FourCC("mlp "), "mlp", "Dolby Lossless"},
    {FourCC("mlpa"), "truehd", "Dolby Lossless"},
    {FourCC("trhd"), "truehd", "Dolby Lossless"},
    {FourCC("alac"), "alac", "Apple Lossless"},
    {FourCC("samr"), "amr_nb", "AMR Narrow Band"},
    {FourCC("sawb"), "amr_wb", "AMR Wide Band"},
    {FourCC("XiVs"), "vorbis", "Vorbis"},
    {FourCC("XoVs"), "vorbis", "Vorbis"},
    {FourCC("XiFL"), "flac", "FLAC"},
    {FourCC("fLaC"), "flac", "FLAC"},
    {FourCC("XiSp"), "speex", "Speex"},
    {FourCC("XoSp"), "speex", "Speex"},
    {FourCC("Opus"), "opus", "Opus"},
    {FourCC("TTA1"), "tta", "True Audio"},
    {FourCC("WVPK"), "wavpack", "WavPack"},
    {FourCC("14_4"), "ra_144", "RealAudio 14.4"},
    {FourCC("28_8"), "ra_288", "RealAudio 28.8"},
    {FourCC("COOK"), "cook", "RealAudio Cook"},
    {FourCC("SIPR"), "sipr", "RealAudio Sipro"},
    {FourCC("ATRC"), "atrac3", "ATRAC3"},
    {FourCC("RALF"), "ralf", "RealAudio Lossless"},
    {FourCC("NELL"), "nellymoser", "Nellymoser"},
    {FourCC("QDM2"), "qdm2", "QDesign Music 2"},
    {FourCC("QDMC"), "qdmc", "QDesign Music"},
    // Audio inside DV frames, see DVAudio.h.
    {FourCC("dvca"), "pcm_s16le", "DV Audio"},
    {FourCC("vdva"), "pcm_s16le", "DV Audio"},
};

const CodecTableRow* FindRow(std::span<const CodecTableRow> table, OSType code) {
    auto row = std::ranges::find(table, code, &CodecTableRow::code);
    return row == table.end() ? nullptr : &*row;
}

std::string IfDecodable(const std::string& codec) {
    return platform::HasDecoder(codec) ? codec : std::string();
}

}  // namespace

std::span<const CodecTableRow> GetVideoCodecTable() {
    return kVideo;
}

std::span<const CodecTableRow> GetAudioCodecTable() {
    return kAudio;
}

std::string FindVideoCodec(OSType code) {
    if (const CodecTableRow* row = FindRow(kVideo, code)) return row->codec;
    if (IsH264FourCC(code)) return "h264";
    if (IsMSMPEG4V1FourCC(code)) return "msmpeg4v1";
    if (IsMSMPEG4V2FourCC(code)) return "msmpeg4v2";
    if (IsMSMPEG4V3FourCC(code)) return "msmpeg4v3";
    if (IsMPEG4ASPFourCC(code)) return "mpeg4";
    const std::string codec = IfDecodable(platform::FindQuickTimeVideoCodec(code));
    return codec.empty() ? IfDecodable(platform::FindRIFFVideoCodec(code)) : codec;
}

std::string FindAudioCodec(OSType code) {
    if (const CodecTableRow* row = FindRow(kAudio, code)) return row->codec;
    if (IsWaveCode(code)) return IfDecodable(platform::FindRIFFAudioCodec(code & 0xFFFF));
    return IfDecodable(platform::FindQuickTimeAudioCodec(code));
}
