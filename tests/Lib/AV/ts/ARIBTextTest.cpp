#include "Lib/AV/ts/AVARIBTextDecoder.h"
#include "Lib/AV/ts/SIText.h"

#include <gmock/gmock.h>

namespace av {
namespace {

using Bytes = std::vector<uint8_t>;

TEST(ARIBText, DecodesItsSetsAndShifts) {
    const std::tuple<ARIBCodeType, Bytes, const char*> cases[] = {
        {kARIBJapanese, {0x30, 0x21, 0x30, 0x22, 0x0E, 'A', '\\', 0x0D, 0xA2, 0xFA}, "亜唖A¥\nあ。"},
        {kARIBJapanese, {0x19, 0x21, 0x21, 0x21, 0x1D, 0x74, 0x1B, 0x7C, 0xA2}, "ぁ　ヴア"},
        {kARIBJapanese,
         {0x7A, 0x56, 0x1B, '$', 0x3B, 0x75, 0x22, 0x1B, '$', 0x29, 0x3A, 0x0E, 0x21, 0x22},
         "🈑𠅘丂"},
        {kARIBJapanese,
         {0x24, 0x77, 0x1B, 0x28, ' ', 0x70, 'x', 0x1B, 0x28, 0x49, 0x31, 0x1B, '$', 0x42, 0x30},
         "ｱ"},
        {kARIBMobileCaptions, {'A', 0xB0, 0xA1}, "A亜"},
        {kARIBLatin, {0xA4, 0xE7, 0x1B, 0x6F, 0x30, 0x21, 0x22, 0x4B}, "€ç¤♪⅞"},
        {kARIBLatin,
         {0x9B, '7', ' ', 'S', 0x1C, 'x', 'x', 0x90, ' ', 'x', 0x9D, ' ', 'x', 0x8B, 'x', 'a', 0x9B, '1'},
         "a"},
    };
    for (const auto& [type, bytes, text] : cases)
        EXPECT_EQ(TCFString(AVARIBTextDecoder(bytes, type).text).GetUTF8CString(), text);
    EXPECT_THAT(AVARIBTextDecoder(Bytes{0x81, 'a', 0x86, 0x82, 'b', 'c'}, kARIBLatin).runs,
                testing::ElementsAre(ARIBColorRun{0, 1, 0xFF0000}, ARIBColorRun{1, 2, 0x00FF00}));
    std::string utf8;
    DVBTextDecoder(Bytes{0x30, 0x21}, 1, 0, utf8);
    EXPECT_EQ(utf8, "亜");
}

}  // namespace
}  // namespace av
