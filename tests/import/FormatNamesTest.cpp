#include "core/text/Numbers.h"
#include "import/FormatNames.h"

#include <gtest/gtest.h>

namespace {

constexpr OSType Wave(const char (&prefix)[3], uint16_t tag) {
    return uint32_t(prefix[0]) << 24 | uint32_t(prefix[1]) << 16 | tag;
}

TEST(FormatNames, CodesAreNamedForPeople) {
    EXPECT_EQ(CopyVideoCodecName(FourCC("rpza")), "Video");
    const struct {
        TCFString name;
        const char* expected;
    } cases[] = {
        {CopyVideoCodecName(FourCC("avc1")), "H.264/AVC"},
        {CopyVideoCodecName(FourCC("dvhp")), "DVCPRO HD 720p"},
        {CopyVideoCodecName(FourCC("abc ")), "ABC"},  // nobody knows it
        {CopyAudioFormatName(FourCC("ac-3")), "Dolby Digital"},
        {CopyAudioFormatName(Wave("ms", 0x55)), "MPEG Layer 3"},
        {CopyAudioFormatName(Wave("ms", 0x9999)), "WAVE 0x9999"},
        {CopyAudioFormatName(Wave("TS", 0x0161)), "Windows Media Audio 9 Standard (ASF)"},
        {CopySubtitleFormatName(FourCC("SPU ")), "DVD Subtitle"},
        {CopySubtitleFormatName(FourCC("tx3g")), "Timed Text"},
        {CopyTrackKindLabel(0, false), ""},
    };
    for (const auto& row : cases) EXPECT_EQ(row.name.GetUTF8CString(), std::string(row.expected));
    // What is said in the person's own language: the numbers are in it.
    EXPECT_NE(CopyAudioFormatName(0).GetUTF8CString().find("16"), std::string::npos);
    EXPECT_EQ(CopyAudioFormatName(0), CopyAudioFormatName(FourCC("sowt")));
    EXPECT_NE(CopyAudioFormatName(FourCC("23lf")), CopyAudioFormatName(FourCC("23ni")))
        << "floats are marked";
    EXPECT_NE(CopyChannelCountLabel(4).GetUTF8CString().find('4'), std::string::npos);
    EXPECT_EQ(CopySampleRateLabel(48000), "48 kHz");
    EXPECT_EQ(CopySampleRateLabel(22050), TCFString("22") + GetLocaleDecimalSeparator() + "05 kHz");
    EXPECT_FALSE(CopyTrackKindLabel(2, false).IsEmpty());
}

}  // namespace
