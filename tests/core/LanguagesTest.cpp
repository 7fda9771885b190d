#include "core/text/Languages.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <string_view>

namespace {

// Letters with blanks above them, as the table answers.
uint32_t Code(std::string_view letters) {
    uint32_t code = 0x20202020;
    for (const char letter : letters) code = code << 8 | uint8_t(letter);
    return code;
}
// The letters alone.
uint32_t Low(std::string_view letters) {
    return Code(letters) & 0xFFFFFF;
}

TEST(Languages, TwoAndThreeLettersFindEachOther) {
    EXPECT_EQ(ISO639TwoToThreeLetter(Code("de")), Code("deu"));
    EXPECT_EQ(ISO639TwoToThreeLetter('D' << 8 | 'E'), Code("deu"));
    EXPECT_EQ(ISO639TwoToThreeLetter(Code("iw")), Code("heb"));
    EXPECT_EQ(ISO639TwoToThreeLetter(Code("br")), Code("bre"));
    EXPECT_EQ(ISO639TwoToThreeLetter(Code("be")), Code("bel"));
    EXPECT_EQ(ISO639TwoToThreeLetter(Code("bs")), Code("bos"));
    EXPECT_EQ(ISO639ThreeToTwoLetter(Low("GER")), Code("de"));
    EXPECT_EQ(ISO639ThreeToTwoLetter(Low("bre")), Code("br"));
    EXPECT_EQ(ISO639ThreeToTwoLetter(Low("chr")), 0u);
    EXPECT_EQ(ISO639CanonicalThreeLetter(Low("nno")), Code("nno"));
    EXPECT_EQ(ISO639CanonicalTwoLetter(Code("iw")), Code("he"));
    EXPECT_EQ(ISO639TwoToThreeLetter(0), 0u);
    EXPECT_EQ(ISO639ThreeToTwoLetter(Low("e1g")), 0u);
}

TEST(Languages, MovieFilesNumberThem) {
    EXPECT_EQ(ISO639ToQuickTimeLanguage(Low("eng")), 0);
    EXPECT_EQ(ISO639ToQuickTimeLanguage(Low("nno")), 151);
    EXPECT_EQ(ISO639ToQuickTimeLanguage(Low("und")), 32767);
    EXPECT_EQ(ISO639ToQuickTimeLanguage(Low("und"), true), 21956);
    EXPECT_EQ(ISO639ToQuickTimeLanguage(0), 32767);
    EXPECT_EQ(ISO639ToQuickTimeLanguage(Low("yue")), 25 << 10 | 21 << 5 | 5);
    EXPECT_EQ(ISO639ToQuickTimeLanguage(Low("ger"), true), 4 << 10 | 5 << 5 | 21);
    EXPECT_EQ(QuickTimeLanguageToISO639(9), Code("nob"));
    EXPECT_EQ(QuickTimeLanguageToISO639(151), Code("nno"));
    EXPECT_EQ(QuickTimeLanguageToISO639(25 << 10 | 21 << 5 | 5), Code("yue"));
    EXPECT_EQ(QuickTimeLanguageToISO639(4 << 10 | 5 << 5 | 21), Code("deu"));
    EXPECT_EQ(QuickTimeLanguageToISO639(21956), 0u);
    EXPECT_EQ(QuickTimeLanguageToISO639(32767), 0u);
}

TEST(Languages, StreamCodesTakeOneForm) {
    const std::pair<uint32_t, uint32_t> cases[] = {
        {Low("ENG"), Low("en ")},           {Low("ger"), Low("de ")},
        {Low("deu"), Low("de ")},           {Low("cze"), Low("cs ")},
        {'E' << 16 | 'N' << 8, Low("en ")}, {Low(" fr"), Low("fr ")},
        {Low("UND"), Low("und")},           {Low("chr"), Low("chr")},
        {0xFFE96E67, 0xFFE96E67},           {0, 0},
    };
    for (const auto& [code, normal] : cases)
        EXPECT_EQ(NormalizeLanguageCode(code), normal) << std::hex << code;
}

TEST(Languages, HaveNames) {
    setenv("LC_ALL", "en_GB.UTF-8", 1);
    for (const uint32_t english : {Low("ENG"), Low("en "), Code("en"), uint32_t('e' << 8 | 'n')}) {
        EXPECT_EQ(CopyLanguageDisplayName(english), "English");
    }
    EXPECT_EQ(CopyLanguageDisplayName(Low("bre")), "Breton");
    EXPECT_EQ(CopyLanguageDisplayName(Low("fil")), "Filipino");
    EXPECT_EQ(CopyLanguageDisplayName(Low("xyz")), "xyz");
    EXPECT_EQ(CopyLanguageDisplayName(0), "");
    setenv("LC_ALL", "de_DE.UTF-8", 1);
    EXPECT_EQ(CopyLanguageDisplayName(Low("fre")), "Französisch");
    unsetenv("LC_ALL");
}

}  // namespace
