#include "core/Errors.h"
#include "core/text/Xml.h"
#include "support/Tools.h"

#include <gtest/gtest.h>

namespace {

XmlNode Parse(const std::string& text, bool withNamespaces = false) {
    return XmlNode::Parse(text.data(), text.size(), withNamespaces);
}

std::string FaultOf(const std::string& text) {
    try {
        Parse(text);
    } catch (const LException& exception) {
        EXPECT_EQ(exception.GetCode(), kErrBadParameter);
        return exception.GetMessage().GetUTF8CString();
    }
    return "";
}

TEST(Xml, IsATreeThatCanBeAskedForAnything) {
    const XmlNode list = Parse(
        "<list kind='a&amp;b'>one<item n='1'>x</item> two<other/><item n='2'><![CDATA[<y>]]></item></list>");
    EXPECT_EQ(list.GetName(), "list");
    EXPECT_EQ(list.GetText(), "one two");
    EXPECT_EQ(list.GetAttribute("kind").GetText(), "a&b");
    EXPECT_EQ(list.GetElementCount("item"), 2u);
    EXPECT_EQ(list.GetElementCount(), 3u);
    EXPECT_EQ(list.GetElement("item").GetAttribute("n").GetText(), "1");
    EXPECT_EQ(list.GetElement(2).GetText(), "<y>");
    EXPECT_TRUE(list.GetElement("missing").GetElement(5).GetAttribute("x").IsEmpty());
}

TEST(Xml, NamesCarryTheirNamespace) {
    const std::string text = "<a:feed xmlns:a='http://a.org/1' xmlns='urn:b'><entry a:id='7'/></a:feed>";
    const XmlNode feed = Parse(text, true);
    EXPECT_EQ(feed.GetName(), "http://a.org/1:feed");
    EXPECT_EQ(feed.GetElement("urn:b:entry").GetAttribute("http://a.org/1:id").GetText(), "7");
    EXPECT_EQ(Parse(text).GetName(), "a:feed");
}

TEST(Xml, ReadsEncodingsThatExpatLacks) {
    const std::pair<const char*, std::string> cases[] = {
        {"windows-1251", "\xCF\xF0\xE8\xE2\xE5\xF2"},
        {"Shift_JIS", "\x83\x65\x83\x58\x83\x67"},
        {"GB18030", "\xD6\xD0\x81\x30\x84\x36"},
        {"ISO-2022-JP", "\x1B$B%F%9%H\x1B(B"},
        {"UTF-8", "é"},
        {"ISO-8859-1", "\xE9"},
    };
    const char* const texts[] = {"Привет", "テスト", "中¥", "テスト", "é", "é"};
    for (size_t i = 0; i < std::size(cases); ++i) {
        const auto& [encoding, bytes] = cases[i];
        const std::string document =
            std::string("<?xml version='1.0' encoding='") + encoding + "'?>\n<t>" + bytes + "</t>";
        EXPECT_EQ(Parse(document).GetText(), texts[i]) << encoding;
    }
    EXPECT_NE(FaultOf("<?xml version='1.0' encoding='klingon'?><t/>"), "");
    EXPECT_NE(FaultOf("<?xml version='1.0' encoding='Shift_JIS'?><t>\x83</t>"), "");
}

TEST(Xml, TellsWhereADocumentIsBroken) {
    EXPECT_EQ(FaultOf("<a>\n  <b></c>\n</a>"), "mismatched tag, line 2, column 8");
    EXPECT_NE(FaultOf(""), "");
    EXPECT_NE(FaultOf("<?xml version='1.0' encoding='windows-1251'?>\n<a>").find("line 2"),
              std::string::npos);
    EXPECT_THROW(XmlNode::ParseFile(TFSSpec("/nowhere/at-all.xml")), LException);
}

TEST(Xml, KeepsHostileDocumentsOut) {
    ScratchFolder scratch;
    std::ofstream(scratch / "secret") << "secret";
    const XmlNode outside =
        Parse("<!DOCTYPE t [<!ENTITY e SYSTEM 'file://" + (scratch / "secret") + "'>]><t>a&e;b</t>");
    EXPECT_EQ(outside.GetText(), "ab");

    const auto nested = [](int levels) {
        std::string text;
        for (int i = 0; i < levels; ++i) text += "<a>";
        for (int i = 0; i < levels; ++i) text += "</a>";
        return text;
    };
    EXPECT_EQ(FaultOf(nested(256)), "");
    EXPECT_NE(FaultOf(nested(257)), "");
    EXPECT_NE(FaultOf(nested(1'000'000)), "");

    std::string laughs = "<!DOCTYPE t [<!ENTITY e0 'ha'>";
    for (int i = 1; i < 30; ++i) {
        const std::string inner = "&e" + std::to_string(i - 1) + ";";
        laughs += "<!ENTITY e" + std::to_string(i) + " '";
        for (int j = 0; j < 10; ++j) laughs += inner;
        laughs += "'>";
    }
    EXPECT_NE(FaultOf(laughs + "]><t>&e29;</t>"), "");
}

}  // namespace
