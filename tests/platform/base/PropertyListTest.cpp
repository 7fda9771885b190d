#include "platform/base/PropertyList.h"
#include "support/PropertyLists.h"

#include <gtest/gtest.h>

#include <random>

using namespace platform;

namespace {

std::vector<uint8_t> Bytes(std::string_view text) {
    return {text.begin(), text.end()};
}

PropertyValue EveryType() {
    PropertyArray many;
    for (int i = 0; i < 300; ++i) many.push_back(PropertyDictionary{{"number", i}, {"Zahl", i * 1000003}});
    return PropertyDictionary{
        {"true", true},
        {"false", false},
        {"integers", PropertyArray{0, -1, 255, 256, 65536, INT64_MAX, INT64_MIN}},
        {"real", 0.1},
        {"huge", 1e300},
        {"text", "a <b> & \"c\"\n\r\t 🎬 ü"},
        {"", ""},
        {"date", PropertyDate{-3600.0}},
        {"distant", PropertyDate{63113904000.0}},
        {"data", PropertyData{0, 255, 128, 7}},
        {"empty", PropertyArray{PropertyDictionary{}, PropertyArray{}, PropertyData{}}},
        {"many", many},
        {"Schlüssel", "x"},
    };
}

TEST(PropertyList, PythonReadsWhatWeWrite) {
    ScratchFolder scratch;
    const std::string path = scratch / "list.plist";
    WriteWholeFile(path, WritePropertyListXML(EveryType()));
    EXPECT_EQ(RunCommand("python3 -c \"\n"
                         "import plistlib, sys\n"
                         "v = plistlib.load(open(sys.argv[1], 'rb'))\n"
                         "m = v.pop('many')\n"
                         "print(m[299], len(m))\n"
                         "for k in sorted(v): print(ascii(k), ascii(v[k]))\" " +
                         path),
              "{'Zahl': 299000897, 'number': 299} 300\n"
              "'' ''\n"
              "'Schl\\xfcssel' 'x'\n"
              "'data' b'\\x00\\xff\\x80\\x07'\n"
              "'date' datetime.datetime(2000, 12, 31, 23, 0)\n"
              "'distant' datetime.datetime(4001, 1, 1, 0, 0)\n"
              "'empty' [{}, [], b'']\n"
              "'false' False\n"
              "'huge' 1e+300\n"
              "'integers' [0, -1, 255, 256, 65536, 9223372036854775807, -9223372036854775808]\n"
              "'real' 0.1\n"
              "'text' 'a <b> & \"c\"\\n\\r\\t \\U0001f3ac \\xfc'\n"
              "'true' True\n");
}

TEST(PropertyList, ReadsWhatPythonWrites) {
    ScratchFolder scratch;
    for (const std::string format : {"FMT_XML", "FMT_BINARY"}) {
        const std::string path = scratch / "list.plist";
        RunCommand(
            "python3 -c \"\n"
            "import plistlib, sys, datetime\n"
            "v = dict(t=True, f=False, i=[0, -1, 255, 65536, 2**63-1, -2**63, 2**64-1], r=[0.1, "
            "float('inf')],\n"
            "  s='a <b>\\n\\U0001f3ac', d=datetime.datetime(1999, 2, 3, 4, 5, 6), b=bytes(range(256)),\n"
            "  e=[{}, [], b'', ''], m=[dict(k=i, x='same') for i in range(300)])\n"
            "plistlib.dump(v, open(sys.argv[1], 'wb'), fmt=plistlib." +
            format + ")\" " + path);
        const auto value = ParsePropertyList(ReadWholeFile(path));
        ASSERT_TRUE(value) << format;
        PropertyData all;
        for (int i = 0; i < 256; ++i) all.push_back(uint8_t(i));
        PropertyArray many;
        for (int i = 0; i < 300; ++i) many.push_back(PropertyDictionary{{"k", i}, {"x", "same"}});
        const PropertyDictionary expected{
            {"t", true},
            {"f", false},
            {"i", PropertyArray{0, -1, 255, 65536, INT64_MAX, INT64_MIN, 0x1p64}},
            {"r", PropertyArray{0.1, HUGE_VAL}},
            {"s", "a <b>\n🎬"},
            {"d", PropertyDate{-60292494.0}},
            {"b", all},
            {"e", PropertyArray{PropertyDictionary{}, PropertyArray{}, PropertyData{}, ""}},
            {"m", many},
        };
        for (const auto& [key, item] : expected) EXPECT_EQ(*value->Find(key), item) << format << " " << key;
    }
}

TEST(PropertyList, RefusesWhatIsNone) {
    const std::string header = "<?xml version='1.0'?><plist>";
    for (const char* body :
         {"", "<dict><string>no key</string></dict>", "<dict><key>k</key></dict><true/>",
          "<integer>12a</integer>", "<integer/>", "<real>x</real>", "<date>2001-02-30T00:00:00Z</date>",
          "<date>today</date>", "<data>*</data>", "<unknown/>", "<string>open"}) {
        EXPECT_FALSE(ParsePropertyList(Bytes(header + body + "</plist>"))) << body;
    }
    EXPECT_FALSE(ParsePropertyList({}));
    EXPECT_FALSE(ParsePropertyList(Bytes("bplist00")));
    EXPECT_TRUE(WritePropertyListXML("\x01\xFF") == WritePropertyListXML("\uFFFD\uFFFD"));
}

std::vector<uint8_t> BinaryFile(const std::vector<std::string>& objects) {
    std::string file = "bplist00", table;
    for (const std::string& object : objects) {
        table += {char(file.size() >> 8), char(file.size())};
        file += object;
    }
    const size_t start = file.size();
    file += table + std::string(6, '\0') + "\2\1";
    for (const size_t number : {objects.size(), size_t(0), start}) {
        file += std::string(6, '\0') + char(number >> 8) + char(number);
    }
    return Bytes(file);
}

TEST(PropertyList, EndlessTreesEnd) {
    EXPECT_TRUE(ParsePropertyList(BinaryFile({"\xA2\1\1", "\x09"})));
    EXPECT_FALSE(ParsePropertyList(BinaryFile({std::string("\xA1\0", 2)})));  // an array that holds itself
    std::vector<std::string> levels;  // each array holds the next one ten times
    for (char next = 1; next <= 30; ++next) levels.push_back("\xAA" + std::string(10, next));
    levels.push_back("\x09");
    EXPECT_FALSE(ParsePropertyList(BinaryFile(levels)));
}

TEST(PropertyList, DamagedFilesDoNoHarm) {
    std::mt19937 random(1);
    for (const auto& whole : {WritePropertyListXML(EveryType()), WriteBinaryPropertyList(EveryType())}) {
        for (int round = 0; round < 2000; ++round) {
            std::vector<uint8_t> damaged = whole;
            for (int i = 0; i < 3; ++i) damaged[random() % damaged.size()] = uint8_t(random());
            // The trailer decides most: every other round hits it.
            if (round % 2) damaged[damaged.size() - 1 - random() % 32] = uint8_t(random());
            if (round % 5 == 0) damaged.resize(random() % damaged.size());
            ParsePropertyList(damaged);
        }
    }
}

}  // namespace
