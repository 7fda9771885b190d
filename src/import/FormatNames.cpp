/*
 * Turns codec codes, channel counts, rates and track kinds into text that people can read. A codec
 * code goes through a chain of sources: fixed tables first, for video and audio then the names of
 * components found in the system, and at the end the letters of the code. An empty string means
 * "no answer" along the chain and hands the question to the next source, so a new source has to
 * keep to that. The tables are constants and the functions share no changing state, so they can be
 * called in any order. Words that differ between languages come through GetText, while the names
 * in the tables are shown as written.
 */
#include "import/FormatNames.h"

#include "core/Texts.h"
#include "core/text/Numbers.h"
#include "media/BasicMovieInfo.h"
#include "media/bitstream/CodecCodes.h"
#include "movies/decode/Components.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace {

// A row of the tables that FindName searches from the top. Their order is free, but if a code were
// listed twice, the first row would win.
struct NamedCode {
    OSType code;
    const char* name;
};
// Codes are compared as whole numbers, so upper and lower case differ and a closing space belongs
// to the code, as in "mpv ". The table can't be merged with the audio ones: "raw " is RGB here and
// 8-bit PCM in kPCMCodes.
constexpr NamedCode kVideoNames[] = {
    {FourCC("MPEG"), "MPEG"},
    {FourCC("mpv "), "MPEG"},
    {FourCC("m1v "), "MPEG-1"},
    {FourCC("m2v "), "MPEG-2"},
    {FourCC("mp1v"), "MPEG-1"},
    {FourCC("mp2v"), "MPEG-2"},
    {FourCC("MPG1"), "MPEG-1"},
    {FourCC("MPG2"), "MPEG-2"},
    {FourCC("m1v1"), "MPEG-1"},
    {FourCC("m2v1"), "MPEG-2"},
    {FourCC("dvc "), "DV/DVCPRO - NTSC"},
    {FourCC("dvcp"), "DV - PAL"},
    {FourCC("dvpn"), "DV/DVCPRO - NTSC"},
    {FourCC("dvpp"), "DVCPRO - PAL"},
    {FourCC("dv5n"), "DVCPRO50 - NTSC"},
    {FourCC("dv5p"), "DVCPRO50 - PAL"},
    {FourCC("mp4v"), "MPEG-4 Video"},
    {FourCC("DX50"), "DivX"},
    {FourCC("h264"), "H.264/AVC"},
    {FourCC("avc1"), "H.264/AVC"},
    {FourCC("Jvt2"), "H.264/AVC"},
    {FourCC("X264"), "H.264/AVC"},
    {FourCC("VSSH"), "H.264/AVC"},
    {FourCC("DAVC"), "H.264/AVC"},
    {FourCC("WMV1"), "WMV 7"},
    {FourCC("WMV2"), "WMV 8"},
    {FourCC("WMV3"), "WMV 9 Standard"},
    {FourCC("WMVA"), "WMV 9 Advanced"},
    {FourCC("WVC1"), "VC-1"},
    {FourCC("icod"), "Apple Intermediate Codec"},
    {FourCC("dvh5"), "DVCPRO HD 1080i50"},
    {FourCC("dvh6"), "DVCPRO HD 1080i60"},
    {FourCC("dvh3"), "DVCPRO HD 1080p30"},
    {FourCC("dvh2"), "DVCPRO HD 1080p25"},
    {FourCC("dvhp"), "DVCPRO HD 720p"},
    {FourCC("dvhq"), "DVCPRO HD 720p50"},
    {FourCC("hdv2"), "HDV 1080i60"},
    {FourCC("hdv3"), "HDV 1080i50"},
    {FourCC("hdv6"), "HDV 1080p24"},
    {FourCC("hdv7"), "HDV 1080p25"},
    {FourCC("hdv8"), "HDV 1080p30"},
    {FourCC("hdv1"), "HDV 720p30"},
    {FourCC("hdv4"), "HDV 720p24"},
    {FourCC("hdv5"), "HDV 720p25"},
    {FourCC("hdva"), "HDV 720p50"},
    {FourCC("hdv9"), "HDV 720p60"},
    {FourCC("mx3n"), "MPEG IMX NTSC 30 Mbps"},
    {FourCC("mx4n"), "MPEG IMX NTSC 40 Mbps"},
    {FourCC("mx5n"), "MPEG IMX NTSC 50 Mbps"},
    {FourCC("mx3p"), "MPEG IMX PAL 30 Mbps"},
    {FourCC("mx4p"), "MPEG IMX PAL 40 Mbps"},
    {FourCC("mx5p"), "MPEG IMX PAL 50 Mbps"},
    {FourCC("xdhd"), "XDCAM HD"},
    {FourCC("xdv2"), "XDCAM HD 1080i60"},
    {FourCC("xdv3"), "XDCAM HD 1080i50"},
    {FourCC("xdv6"), "XDCAM HD 1080p24"},
    {FourCC("xdv7"), "XDCAM HD 1080p25"},
    {FourCC("xdv8"), "XDCAM HD 1080p30"},
    {FourCC("xdv4"), "XDCAM EX 720p24"},
    {FourCC("xdv5"), "XDCAM EX 720p25"},
    {FourCC("xdv1"), "XDCAM EX 720p30"},
    {FourCC("xdva"), "XDCAM EX 720p50"},
    {FourCC("xdv9"), "XDCAM EX 720p60"},
    {FourCC("xdvb"), "XDCAM EX 1080i60"},
    {FourCC("xdvc"), "XDCAM EX 1080i50"},
    {FourCC("xdvd"), "XDCAM EX 1080p24"},
    {FourCC("xdve"), "XDCAM EX 1080p25"},
    {FourCC("xdvf"), "XDCAM EX 1080p30"},
    {FourCC("raw "), "RGB"},
    {FourCC("WRAW"), "RGB (Windows)"},
    {FourCC("avs2"), "AVS"},
    {FourCC("drac"), "Dirac"},
    {FourCC("VP80"), "VP8"},
};

/// WAVE format tags, in ascending order.
struct NamedWaveTag {
    // The bare tag, without the two letters that stand before it in a codec code; WaveName cuts
    // those off before it searches.
    uint16_t tag;
    const char* name;
};
// WaveName does a binary search here, so a new tag must go to its place by number and not to the
// end. Codes that kAudioNames lists through WaveTag are answered there first, so changing the name
// of such a tag here doesn't change what is shown for them.
constexpr NamedWaveTag kWaveNames[] = {
    {0x0000, "Microsoft Unknown"},
    {0x0001, "Microsoft PCM"},
    {0x0002, "Microsoft ADPCM"},
    {0x0003, "IEEE Float"},
    {0x0004, "Compaq Computer's VSELP"},
    {0x0005, "IBM CVSD"},
    {0x0006, "Microsoft ALAW"},
    {0x0007, "Microsoft MULAW"},
    {0x0008, "Microsoft DTS"},
    {0x0009, "Microsoft DRM"},
    {0x000A, "WMA Voice 9"},
    {0x000B, "WMA Voice 10"},
    {0x0010, "OKI ADPCM"},
    {0x0011, "IMA ADPCM"},
    {0x0012, "Videologic's MediaSpace ADPCM"},
    {0x0013, "Sierra ADPCM"},
    {0x0014, "G.723 ADPCM"},
    {0x0015, "DSP Solution's DIGISTD"},
    {0x0016, "DSP Solution's DIGIFIX"},
    {0x0017, "Dialogic OKI ADPCM"},
    {0x0018, "MediaVision ADPCM"},
    {0x0019, "HP CU"},
    {0x0020, "Yamaha ADPCM"},
    {0x0021, "Speech Compression's Sonarc"},
    {0x0022, "DSP Group's True Speech"},
    {0x0023, "Echo Speech's EchoSC1"},
    {0x0024, "Audiofile AF36"},
    {0x0025, "APTX"},
    {0x0026, "AudioFile AF10"},
    {0x0027, "Prosody 1612"},
    {0x0028, "LRC"},
    {0x0030, "Dolby AC2"},
    {0x0031, "GSM610"},
    {0x0032, "MSNAudio"},
    {0x0033, "Antex ADPCME"},
    {0x0034, "Control Res VQLPC"},
    {0x0035, "Digireal"},
    {0x0036, "DigiADPCM"},
    {0x0037, "Control Res CR10"},
    {0x0038, "NMS VBXADPCM"},
    {0x0039, "Roland RDAC"},
    {0x003A, "EchoSC3"},
    {0x003B, "Rockwell ADPCM"},
    {0x003C, "Rockwell Digit LK"},
    {0x003D, "Xebec"},
    {0x0040, "Antex Electronics G.721"},
    {0x0041, "G.728 CELP"},
    {0x0042, "Microsoft G.723"},
    {0x0045, "Microsoft G.726"},
    {0x0050, "MPEG"},
    {0x0052, "RT24"},
    {0x0053, "PAC"},
    {0x0055, "MPEG Layer 3"},
    {0x0059, "Lucent G.723"},
    {0x0060, "Cirrus"},
    {0x0061, "ESPCM"},
    {0x0062, "Voxware"},
    {0x0063, "Canopus Atrac"},
    {0x0064, "G.726 ADPCM"},
    {0x0065, "G.722 ADPCM"},
    {0x0066, "DSAT"},
    {0x0067, "DSAT Display"},
    {0x0069, "Voxware Byte Aligned"},
    {0x0070, "Voxware AC8"},
    {0x0071, "Voxware AC10"},
    {0x0072, "Voxware AC16"},
    {0x0073, "Voxware AC20"},
    {0x0074, "Voxware MetaVoice"},
    {0x0075, "Voxware MetaSound"},
    {0x0076, "Voxware RT29HW"},
    {0x0077, "Voxware VR12"},
    {0x0078, "Voxware VR18"},
    {0x0079, "Voxware TQ40"},
    {0x0080, "Softsound"},
    {0x0081, "Voxware TQ60"},
    {0x0082, "MSRT24"},
    {0x0083, "G.729A"},
    {0x0084, "MVI MV12"},
    {0x0085, "DF G.726"},
    {0x0086, "DF GSM610"},
    {0x0088, "ISIAudio"},
    {0x0089, "Onlive"},
    {0x0091, "SBC24"},
    {0x0092, "Dolby AC3 SPDIF"},
    {0x0093, "Mediasonic G.723"},
    {0x0094, "Prosody 8kbps"},
    {0x0097, "ZyXEL ADPCM"},
    {0x0098, "Philips LPCBB"},
    {0x0099, "Packed"},
    {0x00A0, "Malden Phony Talk"},
    {0x00A1, "Racal GSM"},
    {0x00A2, "Racal G720.a"},
    {0x00A3, "Racal G723.1"},
    {0x00A4, "Racal Tetra ACELP"},
    {0x00B0, "NEC AAC"},
    {0x00FF, "AAC"},
    {0x0100, "Rhetorex ADPCM"},
    {0x0101, "BeCubed Software's IRAT"},
    {0x0111, "Vivo G.723"},
    {0x0112, "Vivo Siren"},
    {0x0120, "Philips CELP"},
    {0x0121, "Philips GRUNDIG"},
    {0x0123, "Digital G.723"},
    {0x0125, "Sanyo LD ADPCM"},
    {0x0130, "Sipro Lab ACELPTNET"},
    {0x0131, "Sipro Lab ACELP4800"},
    {0x0132, "Sipro Lab ACELP8V3"},
    {0x0133, "Sipro Lab G729"},
    {0x0134, "Sipro Lab G729A"},
    {0x0135, "Sipro Lab KELVIN"},
    {0x0136, "VoiceAge AMR"},
    {0x0140, "Dictaphone G.726 ADPCM"},
    {0x0141, "Dictaphone CELP68"},
    {0x0142, "Dictaphone CELP54"},
    {0x0150, "Qualcomm Purevoice"},
    {0x0151, "Qualcomm Halfrate"},
    {0x0155, "TUB GSM"},
    {0x0160, "Windows Media Audio 7"},
    {0x0161, "Windows Media Audio 9 Standard"},
    {0x0162, "Windows Media Audio 9 Professional"},
    {0x0163, "Windows Media Audio 9 Lossless"},
    {0x0164, "Windows Media Audio SPDIF"},
    {0x0170, "Unisys NAP ADPCM"},
    {0x0171, "Unisys NAP MULAW"},
    {0x0172, "Unisys NAP ALAW"},
    {0x0173, "Unisys NAP 16K"},
    {0x0200, "Creative ADPCM"},
    {0x0202, "Creative FastSpeech8"},
    {0x0203, "Creative FastSpeech10"},
    {0x0210, "UHER ADPCM"},
    {0x0220, "Quarterdeck"},
    {0x0230, "I-link VC"},
    {0x0240, "Aureal Raw Sport"},
    {0x0241, "ESST AC3"},
    {0x0249, "Generic Passthrough"},
    {0x0250, "IPI HSX"},
    {0x0251, "IPI RPELP"},
    {0x0260, "CS2"},
    {0x0270, "Sony SCX"},
    {0x0300, "FM Towns Snd"},
    {0x0400, "BTV Digital"},
    {0x0450, "QDesign QDX"},
    {0x0680, "VME VMPCM"},
    {0x0681, "TPC"},
    {0x1000, "OLIGSM"},
    {0x1001, "OLIADPCM"},
    {0x1002, "OLICELP"},
    {0x1003, "OLISBC"},
    {0x1004, "OLIOPR"},
    {0x1100, "LH Codec"},
    {0x1400, "Norris"},
    {0x1401, "ISIAudio"},
    {0x1500, "Soundspace Music Compression"},
    {0x1600, "ADTS AAC"},
    {0x1601, "Raw AAC"},
    {0x1608, "Nokia ADTS AAC"},
    {0x1609, "Nokia Raw AAC"},
    {0x160A, "Vodafone ADTS AAC"},
    {0x160B, "Vodafone ADTS AAC"},
    {0x2000, "AC3 DVM"},
    {0x2001, "DTS"},
    {0x706D, "AAC"},
    {0x7A21, "GSM-AMR Fixed"},
    {0x7A22, "GSM-AMR Variable"},
};
// Stops the build when a row stands in the wrong place, where the binary search would miss tags
// that are in the table. Equal neighbours pass this check; the search would then find the first of
// them.
static_assert(std::is_sorted(std::begin(kWaveNames), std::end(kWaveNames),
                             [](const NamedWaveTag& a, const NamedWaveTag& b) { return a.tag < b.tag; }));

// Asked before WaveName, so its WaveTag rows override kWaveNames: WaveTag(0x2000) reads "Dolby
// Digital" and not "AC3 DVM". Linear PCM that has a row in kPCMCodes doesn't get this far.
constexpr NamedCode kAudioNames[] = {{FourCC(".mp1"), "MPEG"},
                                     {FourCC(".mp2"), "MPEG"},
                                     {FourCC("MPEG"), "MPEG"},
                                     {FourCC("mpa "), "MPEG"},
                                     {WaveTag(0x0050), "MPEG"},
                                     {FourCC(".mp3"), "MPEG Layer 3"},
                                     {WaveTag(0x0055), "MPEG Layer 3"},
                                     {FourCC("aac "), "AAC"},
                                     {FourCC("loas"), "AAC"},
                                     {FourCC("ac-3"), "Dolby Digital"},
                                     {WaveTag(0x2000), "Dolby Digital"},
                                     {FourCC("ec-3"), "Dolby Digital Plus"},
                                     {FourCC("alac"), "Apple Lossless"},
                                     {FourCC("dra1"), "DRA"},
                                     {FourCC("dts "), "DTS"},
                                     {FourCC("dtsc"), "DTS"},
                                     {FourCC("dtsd"), "DTS"},
                                     {FourCC("dtsh"), "DTS HD"},
                                     {FourCC("dtsl"), "DTS HD"},
                                     {FourCC("dtse"), "DTS Express"},
                                     {FourCC("LBR "), "DTS Express"},
                                     {FourCC("lpcm"), "PCM"},
                                     {FourCC("m1a "), "MPEG-1"},
                                     {FourCC("m2a "), "MPEG-2"},
                                     {FourCC("mlp "), "Dolby Lossless"},
                                     {FourCC("mlpa"), "Dolby Lossless"},
                                     {FourCC("trhd"), "Dolby Lossless"},
                                     {FourCC("mp4a"), "MPEG-4 Audio"},
                                     {FourCC("sdds"), "SDDS"}};

// The ending decides about translation: CopySubtitleFormatName cuts " Subtitle" off and puts the
// rest into a text of the user's language. Names with another ending, such as "SSA Text" or
// "Closed Caption", are shown unchanged, so a new name should end in exactly that word if it is to
// be translated.
constexpr NamedCode kSubtitleNames[] = {
    {FourCC("ASS "), "SSA Text"},          {FourCC("SSA "), "SSA Text"},
    {FourCC("DXSA"), "DivX Subtitle"},     {FourCC("DXSB"), "DivX Subtitle"},
    {FourCC("XSUB"), "DivX Subtitle"},     {FourCC("xsub"), "DivX Subtitle"},
    {FourCC("SPU "), "DVD Subtitle"},      {FourCC("spu "), "DVD Subtitle"},
    {FourCC("spub"), "DVD Subtitle"},      {FourCC("SRT "), "Text Subtitle"},
    {FourCC("USF "), "USF Text"},          {FourCC("arib"), "ARIB Text Subtitle"},
    {FourCC("bdpg"), "HDMV PG Subtitle"},  {FourCC("bdtx"), "HDMV Text Subtitle"},
    {FourCC("c608"), "Closed Caption"},    {FourCC("c708"), "Closed Caption"},
    {FourCC("dvbs"), "DVB Subtitle"},      {FourCC("kate"), "Kate Subtitle"},
    {FourCC("telx"), "Teletext Subtitle"}, {FourCC("text"), "Formatted Text"},
    {FourCC("tx3g"), "Timed Text"}};

/// Linear PCM by its sample size.
struct PCMCode {
    // Code 0 has a row as well, so audio without a codec code is labelled as 16-bit PCM instead of
    // getting an empty name.
    OSType code;
    // Kept as text because it is only inserted into the label, not calculated with.
    const char* bits;
    bool isFloat;
};
// Some codes stand here a second time with their letters reversed, "in24" as "42ni" and "fl32" as
// "23lf". Both spellings get the same label, since the label tells the sample size and not the
// order of bytes.
constexpr PCMCode kPCMCodes[] = {{0, "16", false},
                                 {FourCC("NONE"), "16", false},
                                 {FourCC("sowt"), "16", false},
                                 {FourCC("twos"), "16", false},
                                 {FourCC("in24"), "24", false},
                                 {FourCC("42ni"), "24", false},
                                 {FourCC("in32"), "32", false},
                                 {FourCC("23ni"), "32", false},
                                 {FourCC("raw "), "8", false},
                                 {FourCC("fl32"), "32", true},
                                 {FourCC("23lf"), "32", true},
                                 {FourCC("fl64"), "64", true},
                                 {FourCC("46lf"), "64", true}};

// Gives the name of the first row whose code is exactly equal, or an empty string, which FirstOf
// takes as the sign to go on to the next source.
TCFString FindName(std::span<const NamedCode> names, OSType code) {
    const auto row =
        std::find_if(names.begin(), names.end(), [code](const NamedCode& name) { return name.code == code; });
    return row == names.end() ? TCFString() : TCFString(row->name);
}

/// The code itself, when nobody has a name for it.
TCFString CodeAsText(OSType code) {
    // Zero has no letters to show; the empty result lets callers see that there is no name at all.
    if (code == 0) return {};
    std::string text = GetFourCCText(code);
    // Codes shorter than four letters are filled up with spaces, and the last one would show in
    // the label: "abc " becomes "ABC". One space is removed, not more.
    if (text.back() == ' ') text.pop_back();
    return TCFString(text).ToUpper();
}

// Returns the first name that isn't empty, or the last one even if it is. The recursion drops one
// argument at each step and ends at compile time when none is left. The arguments are evaluated
// before the call, so the component lookups run even when the table has already given a name.
template <class... Names>
TCFString FirstOf(const TCFString& name, const Names&... others) {
    if constexpr (sizeof...(others) == 0)
        return name;
    else
        return name.IsEmpty() ? FirstOf(others...) : name;
}

/// Codes made of 'ms' or 'TS' and a WAVE format tag.
TCFString WaveName(OSType code) {
    // The upper 16 bits hold the two letters, the lower 16 the tag. 0x6D730055 splits into 0x6D73,
    // which is 'ms', and tag 0x0055, "MPEG Layer 3". With 'TS' in front, tag 0x0161 gives "Windows
    // Media Audio 9 Standard (ASF)".
    const uint32_t prefix = code >> 16;
    const bool isASF = prefix == (uint32_t('T') << 8 | 'S');
    // Other codes aren't WAVE tags; the empty result sends them on to CodeAsText.
    if (!isASF && prefix != (uint32_t('m') << 8 | 's')) return {};
    const auto tag = uint16_t(code);
    // Finds the first row whose tag isn't smaller than the wanted one. That can be a row with a
    // larger tag, or the end of the table.
    const auto* const row =
        std::lower_bound(std::begin(kWaveNames), std::end(kWaveNames), tag,
                         [](const NamedWaveTag& name, uint16_t wanted) { return name.tag < wanted; });
    // Both checks are needed, and in this order, as the end must not be read. Tag 0x0056 lands on
    // the row of 0x0059, isn't equal, and so becomes "WAVE 0x0056".
    const bool known = row != std::end(kWaveNames) && row->tag == tag;
    const TCFString name = known ? TCFString(row->name) : TCFString::Format("WAVE 0x%04X", tag);
    return isASF ? name + " (ASF)" : name;
}

}  // namespace

// The table comes first so that common codecs have the same name whatever components are found.
// After it the 'imco' components are asked, then the 'imdc' ones, and the letters of the code come
// last. For code 0 the table and CodeAsText have nothing to say, so the result can be empty.
TCFString CopyVideoCodecName(OSType codec) {
    return FirstOf(FindName(kVideoNames, codec), CopyComponentName(FourCC("imco"), codec),
                   CopyComponentName(FourCC("imdc"), codec), CodeAsText(codec));
}

// PCM is handled before the chain, because its label is put together from a translated text, the
// sample size and, for floating point, one more word: "fl32" gets the text with "32", a space and
// the word for float.
TCFString CopyAudioFormatName(OSType codec) {
    for (const PCMCode& pcm : kPCMCodes) {
        if (pcm.code == codec)
            return GetText(texts::kPCM, pcm.bits) +
                   (pcm.isFloat ? " " + GetText(texts::kFloat) : TCFString());
    }
    // The order matters at the end: CodeAsText has an answer even for codes that nobody knows, so
    // WaveName must be asked before it, or the tags would not be looked up.
    return FirstOf(FindName(kAudioNames, codec), CopyComponentName(FourCC("scom"), codec),
                   CopyComponentName(FourCC("sdec"), codec), WaveName(codec), CodeAsText(codec));
}

// Components aren't asked for subtitles; a code that isn't in the table is shown by its letters.
TCFString CopySubtitleFormatName(OSType codec) {
    constexpr std::string_view kEnding = " Subtitle";  // the names' only word that other languages have, too
    const TCFString name = FirstOf(FindName(kSubtitleNames, codec), CodeAsText(codec));
    // A code shown by its letters is too short to have this ending, so it is returned here, as are
    // table names that end in another word.
    if (!name.EndsWithNoCase(TCFString(kEnding))) return name;
    // Cuts the ending including its space: "DVB Subtitle" has 12 characters, the ending 9, so the
    // first 3, "DVB", go into the translated text.
    return GetText(texts::kSubtitleFormat, name.SubString(0, name.GetLength() - int32_t(kEnding.size())));
}

// The counts with a usual name of their own have their own texts. The others, 0 and 7 among them,
// are shown as a number.
TCFString CopyChannelCountLabel(int channels) {
    switch (channels) {
        case 1:
            return GetText(texts::kMono);
        case 2:
            return GetText(texts::kStereo);
        case 6:
            return GetText(texts::kSixChannels);
        case 8:
            return GetText(texts::kEightChannels);
        default:
            return GetText(texts::kChannels, TCFString::Format("%d", channels));
    }
}

// Shows kilohertz with just as many decimals as the rate needs.
TCFString CopySampleRateLabel(int hertz) {
    int decimals = 3;  // of the kilohertz
    // Each zero at the end of the hertz saves one decimal. 44100 has two, which leaves one decimal
    // for 44.1; 48000 has three, which leaves none for 48; 11025 has none and keeps all three for
    // 11.025. The lower bound on decimals also ends the loop for 0, which can be divided by 10
    // forever.
    for (int rest = hertz; decimals > 0 && rest % 10 == 0; rest /= 10) --decimals;
    return GetText(texts::kSampleRate, FormatDecimal(hertz / 1000.0, decimals));
}

TCFString CopyFrameRateLabel(double framesPerSecond) {
    // Rounding to whole hundredths first makes the number and the word behind it agree. 23.976
    // becomes 2398 and is shown with two decimals; 24.999 becomes 2500 and is shown with none;
    // 0.999 becomes 100 and gets the text for a single frame.
    const long hundredths = std::lround(framesPerSecond * 100);
    return FormatDecimal(framesPerSecond, hundredths % 100 ? 2 : 0) + " " +
           GetText(hundredths == 100 ? texts::kOneFramePerSecond : texts::kFramesPerSecond);
}

// The same number means different things for audio and for subtitles, so the flag has to fit the
// track that the kind was read from.
TCFString CopyTrackKindLabel(uint8_t kind, bool subtitle) {
    if (subtitle) {
        // The tests go from the highest numbers down, and each relies on the ones before it: the
        // next line only compares with the first commentary kind because what lies beyond the last
        // one has already returned. Changing their order would change the labels.
        if (kind > kLastSubtitleCommentary) return GetText(texts::kOtherTrackKind);
        if (kind >= kSubtitleCommentary) return GetText(texts::kCommentary);
        if (kind == kForcedSubtitles) return GetText(texts::kForced);
        const bool isForDeaf = kind >= kSubtitlesForDeaf && kind <= kChildrensSubtitlesForDeaf;
        // Subtitle kinds below the commentaries that fit no group count as ordinary and get no
        // label. Audio differs: there an unlisted kind is labelled as "other".
        return isForDeaf ? GetText(texts::kHearingImpaired) : TCFString();
    }
    switch (kind) {
        case 0:
        case 1:
            return {};
        case kAudioDescription:
            return GetText(texts::kVisuallyImpaired);
        case kAudioCommentary:
        case kSecondAudioCommentary:
            return GetText(texts::kCommentary);
        case kAudioForHardOfHearing:
            return GetText(texts::kHearingImpaired);
        case kAudioWithoutSpeech:
            return GetText(texts::kWithoutSpeech);
        default:
            return GetText(texts::kOtherTrackKind);
    }
}

// Takes the first component that fits, even if there are more, and strips the words that say
// nothing about the format. The result is empty when none is found, so that FirstOf goes on.
TCFString CopyComponentName(OSType type, OSType subType, OSType manufacturer) {
    const Component component = FindNextComponent(nullptr, {type, subType, manufacturer});
    if (!component) return {};
    TCFString name = component->name;
    // The leading space matters. Without it "Decompressor" would match "Compressor" too, as case
    // is ignored, and leave "De" behind.
    for (const char* suffix : {" Encoder", " Decoder", " Compressor", " Decompressor"}) {
        if (!name.EndsWithNoCase(suffix)) continue;
        name = name.SubString(0, name.GetLength() - TCFString(suffix).GetLength());
        // Only one ending is removed; the name is already changed, and the other endings aren't
        // tried on what remains.
        break;
    }
    const TCFString maker = "Apple ";
    // The maker is removed at the beginning only, so "Apple Video Decoder" ends up as "Video".
    // Names of other makers stay as they are.
    return name.BeginsWith(maker, TCFString::kIgnoreCase) ? name.SubString(maker.GetLength()) : name;
}
