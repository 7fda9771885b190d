#include "platform/base/ApplicationFolder.h"
#include "support/Tools.h"

#include <gtest/gtest.h>

using namespace platform;

namespace {

TEST(TextTables, SkipWhatIsNoEntry) {
    int faults = 0;
    const auto table = ParseTextTable(
        "\uFEFF/* a \"b\" = \"c\"; */ \"one\" = \"1 \\\"x\\\"\\n// no comment\"; // two\n"
        "\"broken = 2;\n\"three\"=\"3\";\"four\"\n= /* . */ \"ä\";\n\"open\" = \"",
        &faults);
    const std::map<std::string, std::string> expected = {
        {"one", "1 \"x\"\n// no comment"}, {"three", "3"}, {"four", "ä"}};
    EXPECT_EQ(table, expected);
    EXPECT_EQ(faults, 2);
}

TEST(TextTables, SpeakThePersonsLanguageElseEnglish) {
    ScratchFolder bundle;
    const auto write = [&](const std::string& language, const std::string& text) {
        const std::string folder = bundle / ("Contents/Resources/" + language + ".lproj");
        std::filesystem::create_directories(folder);
        std::ofstream(folder + "/Table.strings") << text;
    };
    write("en", "\"a\" = \"colour\"; \"b\" = \"two\"; \"c\" = \"three\";");
    write("pt", "\"a\" = \"cor\"; \"b\" = \"dois\";");
    write("pt_BR", "\"a\" = \"cor!\";");
    const std::string path = bundle.GetPath();
    setenv("LC_ALL", "pt_BR.UTF-8", 1);
    EXPECT_EQ(FindBundleText(path, "Table", "a"), "cor!");
    EXPECT_EQ(FindBundleText(path, "Table", "b"), "dois");
    EXPECT_EQ(FindBundleText(path, "Table", "c"), "three");
    EXPECT_EQ(FindBundleText(path, "Table", "d"), "");
    EXPECT_EQ(FindBundleText(path, "Missing", "a"), "");
    unsetenv("LC_ALL");
}

}  // namespace
