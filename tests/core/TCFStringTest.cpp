#include "core/text/TCFString.h"

#include <gtest/gtest.h>

namespace {

TCFString Text(const char16_t* units) {
    return TCFString(std::u16string(units));
}

TEST(TCFString, TakesOnlyWholeUTF8) {
    EXPECT_EQ(TCFString("Ünï 🎬").GetUTF8CString(), "Ünï 🎬");
    EXPECT_EQ(TCFString("Ünï 🎬").GetLength(), 6);
    for (const char* broken : {"a\xFF", "\xC3", "\xED\xA0\x80", "\xC0\x80", "\xF4\x90\x80\x80"}) {
        EXPECT_TRUE(TCFString(broken).IsEmpty()) << broken;
    }
    EXPECT_TRUE(TCFString(static_cast<const char*>(nullptr)).IsEmpty());
    EXPECT_EQ(TCFString(std::string_view("a\0b", 3)).GetLength(), 3);
}

TEST(TCFString, LeavesAsUTF8CutAtACharacter) {
    EXPECT_EQ(TCFString("aé🎬").GetUTF8CString(6), "aé");
    EXPECT_EQ(TCFString("aé🎬").GetUTF8CString(2), "a");
    EXPECT_EQ(Text(u"a\xD83Cz\xDFAC").GetUTF8CString(), "a\uFFFDz\uFFFD");
    char16_t units[4] = {9, 9, 9, 9};
    TCFString("ab").GetCharacters(4, units);
    EXPECT_EQ(std::u16string(units, 4), std::u16string(u"ab\0\0", 4));
    uint8_t pascal[5] = {};
    TCFString("abcé").GetPascalString(pascal, 4);
    EXPECT_EQ(std::string(pascal, pascal + 5), std::string("\3abc\0", 5));
}

TEST(TCFString, ReadsForeignEncodings) {
    struct {
        const char* bytes;
        uint32_t encoding;
        const char* text;
    } const cases[] = {
        {"\x8Apfel \xDB", TCFString::kMacRoman, "äpfel €"},
        {"\xE9", TCFString::kASCII, ""},
        {"\xE9", 0x0201, "é"},
        {"\xCF\xF0", 0x0502, "Пр"},
        {"\x83\x65\x83\x58", 0x0A01, "テス"},
        {"\x83", 0x0A01, ""},  // half a character
        {"\xD6\xD0", 0x0930, "中"},
        {"abc", 0xFFFF, ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(TCFString::FromBytes(c.bytes, strlen(c.bytes), c.encoding), TCFString(c.text)) << c.text;
    }
    EXPECT_EQ(TCFString::FromBytes("\xFE\xFF\0a", 4, 0x10000100, true), "a");
    EXPECT_EQ(TCFString::FromBytes("\xFE\xFF\0a", 4, TCFString::kUTF16, true), "a");
    EXPECT_EQ(TCFString::FromBytes("\xEF\xBB\xBF"
                                   "a",
                                   4, TCFString::kUTF8, true),
              "a");
    EXPECT_EQ(TCFString::FromBytes("\xEF\xBB\xBF"
                                   "a",
                                   4, TCFString::kUTF8, false),
              Text(u"\xFEFF"
                   u"a"));
}

TEST(TCFString, FindsWithCaseAndCanonicalForms) {
    const TCFString text = Text(u"Cafe\u0301 STRASSE caf\u00E9");
    const auto find = [&](const char16_t* sought, int flags) {
        const TCFString::Range found = text.Find(Text(sought), flags);
        return std::pair(found.location, found.length);
    };
    using T = TCFString;
    EXPECT_EQ(find(u"caf\u00E9", T::kExact), std::pair(14, 4));
    EXPECT_EQ(find(u"caf\u00E9", T::kIgnoreCase | T::kCanonical), std::pair(0, 5));
    EXPECT_EQ(find(u"CAFE\u0301", T::kIgnoreCase | T::kCanonical | T::kBackwards), std::pair(14, 4));
    EXPECT_EQ(find(u"stra\u00DFe", T::kIgnoreCase), std::pair(6, 7));
    EXPECT_EQ(find(u"e", T::kCanonical), std::pair(-1, 0));  // every "e" here wears an accent
    EXPECT_EQ(find(u"", T::kExact), std::pair(-1, 0));
    EXPECT_TRUE(text.BeginsWith("CAFÉ", T::kIgnoreCase | T::kCanonical));
    EXPECT_FALSE(text.BeginsWith("Cafe", T::kCanonical));
    EXPECT_TRUE(TCFString("Film.MKV").EndsWithNoCase(".mkv"));
    EXPECT_FALSE(TCFString("kv").EndsWithNoCase(".mkv"));
    EXPECT_EQ(TCFString("é").Compare(Text(u"E\u0301"), T::kIgnoreCase | T::kCanonical), 0);
    EXPECT_LT(TCFString("a").Compare("B", T::kIgnoreCase), 0);
    EXPECT_GT(TCFString("a").Compare("B"), 0);
}

TEST(TCFString, Replaces) {
    EXPECT_EQ(TCFString("aaa").FindAndReplace("aa", "b"), "ba");
    EXPECT_EQ(TCFString("a-a").FindAndReplace("a", "aa", false), "aa-a");
    EXPECT_EQ(TCFString("abc").FindAndReplace("", "x"), "abc");
    // What is filled in is never looked through for markers.
    EXPECT_EQ(TCFString::ReplaceParams("^1 of ^0, ^0 ^2 ^", "^1", "x"), "x of ^1, ^0 ^2 ^");
    EXPECT_EQ(TCFString("straße ı").ToUpper(), "STRASSE I");
}

TEST(TCFString, ReadsLeadingNumbers) {
    bool ok = false;
    EXPECT_EQ(TCFString(" -12").ToLong(10, &ok), -12);
    EXPECT_TRUE(ok);
    EXPECT_EQ(TCFString("12 fps").ToLong(10, &ok), 12);
    EXPECT_FALSE(ok);
    EXPECT_EQ(TCFString("0x1F").ToLong(16), 31);
    EXPECT_EQ(TCFString("99999999999").ToLong(), INT32_MAX);
    EXPECT_EQ(TCFString("99999999999").ToLongLong(), 99999999999);
    EXPECT_EQ(TCFString("-99999999999999999999").ToLongLong(), INT64_MIN);
}

TEST(TCFString, MakesFileNames) {
    const std::pair<const char*, const char*> extensions[] = {
        {"Film.m4v", "Film"}, {"Mr. Bean", "Mr. Bean"}, {".mkv", ".mkv"},
        {"a.b.c", "a.b"},     {"Film.", "Film"},        {"Film.12345678901234", "Film.12345678901234"},
    };
    for (const auto& [name, base] : extensions) EXPECT_EQ(TCFString(name).WithoutExtension(), base);
    EXPECT_EQ(TCFString("a/b\n?").ToFileName(), "a-b-?");
    EXPECT_EQ(TCFString("\u202Eexe").ToFileName(), "-exe");
    EXPECT_EQ(TCFString("..").ToFileName(), "_");
    EXPECT_EQ(TCFString("").ToFileName(), "_");
    EXPECT_EQ(TCFString(".profile").ToFileName(), "_profile");
    EXPECT_EQ(TCFString("ééé").ToFileName(5), "éé");
}

TEST(TCFString, FormatsWhatPrintfWould) {
    const auto format = [](const char* directives, const auto&... arguments) {
        return TCFString::Format(directives, arguments...).GetUTF8CString();
    };
    EXPECT_EQ(format("%d%% of %@: %s", 50, TCFString("Ü"), "ö"), "50% of Ü: ö");
    EXPECT_EQ(format("%2$@ %1$@", "a", "b"), "b a");
    EXPECT_EQ(format("%04X|%x|%02d|%09d|%-4d|%4d|%+d", 0xAB, -1, 7, -123, 5, 6, 7),
              "00AB|ffffffff|07|-00000123|5   |   6|+7");
    EXPECT_EQ(format("%.2f %.0f %5.1f %g", 1234.567, 2.5, -0.25, 0.1), "1234.57 2  -0.2 0.1");
    EXPECT_EQ(format("%lld %lu %llx", INT64_MIN, UINT64_MAX, uint64_t(1) << 40),
              "-9223372036854775808 18446744073709551615 10000000000");
    EXPECT_EQ(format("%.4s|%.2s|%C%c", "avc1 and more", "aé", u'é', 'x'), "avc1|a\uFFFD|éx");
    EXPECT_EQ(format("only one %d", 1, 2, "three"), "only one 1");
}

TEST(TCFString, FormatRefusesWhatDoesNotFit) {
    EXPECT_TRUE(TCFString::Format("%s", 5).IsEmpty());
    EXPECT_TRUE(TCFString::Format("%@", 5).IsEmpty());
    EXPECT_TRUE(TCFString::Format("%d", "five").IsEmpty());
    EXPECT_TRUE(TCFString::Format("%d", 5.0).IsEmpty());
    EXPECT_TRUE(TCFString::Format("%f", 5).IsEmpty());
    EXPECT_TRUE(TCFString::Format("%d %d", 5).IsEmpty());
    for (const char* malformed : {"%", "100%", "%9$d", "%0$d", "%n", "%*d", "%99999999999d", "%.", "%l"}) {
        EXPECT_TRUE(TCFString::Format(malformed, 5, 6).IsEmpty()) << malformed;
    }
}

}  // namespace
