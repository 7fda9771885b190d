#include "Lib/AV/ts/SIText.h"

#include <gtest/gtest.h>

namespace av {

namespace {

std::string DVB(const std::string& bytes, uint32_t language = 0) {
    std::string text = "before";
    const int size =
        DVBTextDecoder({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()}, 0, language, text);
    EXPECT_EQ(size, int(bytes.size()) + 1);
    return text;
}
std::string ATSC(const std::vector<uint8_t>& bytes, int compression, int mode) {
    return ATSCTextToCFString(bytes, compression, mode).GetUTF8CString();
}
using namespace std::string_literals;

}  // namespace

TEST(SIText, DVBCharacterTables) {
    constexpr uint32_t kCzech = 0x637320, kGerman = 0x646520, kHungarian = 0x687520;
    struct Case {
        std::string bytes, text;
        uint32_t language = 0;
    };
    for (const Case& c : {Case{"", ""},
                          {"\x05"s, "before"},
                          {"\xC2"
                           "e"s,
                           "\u00e9", kCzech},
                          {"\xC2"
                           "e"s,
                           "\u00c2"
                           "e",
                           kGerman},
                          {"\xF5"s, "\u0151", kHungarian},
                          {"\x10\x00\x02\xB1"s, "\u0105"},
                          {"\x10\x00\x0A\xB1"s, "\u00b1"},
                          {"\x05"
                           "a\x86"
                           "b\x87\x8A"
                           "c"s,
                           "ab\nc"},
                          {"\x11\0A\xE0\x8A\0B\xE0\x86"s, "A\nB"},
                          {"\x15\xC3\xA9"s, "\u00e9"},
                          {"\x15\x8A"s, ""},
                          {"\x01\xB0"s, "\u0410"}})
        EXPECT_EQ(DVB(c.bytes, c.language), c.text);
    const std::string text = "\xCAU\xC1W\xE9\xC2 \0x"s;
    EXPECT_EQ(ISO6937ToUTF8({reinterpret_cast<const uint8_t*>(text.data()), text.size()}),
              "\u016e\u00c1W\u00d8\u00b4");
}

TEST(SIText, ATSCSegments) {
    EXPECT_EQ(ATSC({0x41}, 0, 0x01), "\u0141");
    EXPECT_EQ(ATSC({'N', 'e', 'w', 's'}, 0, 0xFF), "News");
    EXPECT_EQ(ATSC({0x41}, 0, 0x3E), "");
    EXPECT_EQ(ATSC({0x41}, 3, 0), "");
    EXPECT_EQ(ATSC({0x00, 0xE9}, 0, 0x3F), "\u00e9");
    // Coded by hand after the tables.
    EXPECT_EQ(ATSC({0x43, 0xB9, 0xD8, 0x85, 0x3B, 0x60}, 1, 0), "The Simpsons");
    EXPECT_EQ(ATSC({0xD7, 0xD2, 0x71, 0x96, 0x7B, 0xAC, 0xE0, 0x00}, 2, 0), "The Simpsons");
    // Any bits end, and so does what they decode to.
    for (int compression : {1, 2})
        for (int seed = 0; seed < 200; ++seed) {
            std::vector<uint8_t> bytes;
            for (int i = 0; i < 40; ++i) bytes.push_back(uint8_t((seed * 7919 + i * 104729) >> 3));
            EXPECT_LE(ATSC(bytes, compression, 0).size(), 4096u);
        }
}

}  // namespace av
