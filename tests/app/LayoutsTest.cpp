// Layouts, texts and pictures against the code that asks for them. CMake runs this once for each language.
#include "app/AppTest.h"
#include "platform/base/ApplicationFolder.h"
#include "ui/draw/SkinImages.h"
#include "ui/skin/T6Button.h"
#include "ui/skin/T6Picture.h"

#include <regex>
#include <set>

namespace {

void ExpectWhole(const CHIView& view) {
    if (const auto* text = view->As<platform::StaticText>()) {
        EXPECT_EQ(text->GetHiddenText(), "");
    }
    if (view->As<platform::Button>() || (view->As<platform::CheckBox>() && !view->GetTitle().empty())) {
        const double spareMargin = view->As<platform::Button>() ? 16 : 0;
        EXPECT_LE(view->GetOptimalSize().width - spareMargin, view.GetFrame().width) << view->GetTitle();
    }
    if (const auto* button = T6Button::FromHIView(view, false)) {
        EXPECT_EQ(button->GetOptimalSize(), view.GetFrame().GetSize()) << view->GetTitle();
    }
    if (T6Picture::FromHIView(view, false) && !view->GetTitle().empty()) {
        const auto exists = [&](const char* part) {
            return bool(GetCachedBundleImage(view.GetTitle() + part + ".png"));
        };
        EXPECT_TRUE(exists("") || exists(".scaled") || exists(".fscaled") || exists(".topleft"))
            << view->GetTitle();
    }
}

/// What the pattern's first group matches in the program's sources.
std::set<std::string> FindInSources(const std::regex& pattern) {
    std::set<std::string> found;
    for (const char* folder : {"app", "preview", "encoder/dialogs", "ui/skin"}) {
        for (const auto& file :
             std::filesystem::recursive_directory_iterator(std::string(KAVEL_SOURCES "/") + folder)) {
            if (!file.is_regular_file()) continue;
            const std::vector<uint8_t> bytes = ReadWholeFile(file.path());
            const std::string text(bytes.begin(), bytes.end());
            if (file.path().extension() == ".h" && folder == std::string("ui/skin"))
                continue;  // examples in comments
            for (std::sregex_iterator match(text.begin(), text.end(), pattern), end; match != end; ++match)
                found.insert((*match)[1]);
        }
    }
    return found;
}

}  // namespace

using Layouts = AppTest;

TEST_F(Layouts, HoldWhatTheCodeAsksForAndTheirTextsFit) {
    Start();
    std::set<OSType> ids;
    const auto toCode = [](const std::string& id) { return FourCC({id[0], id[1], id[2], id[3], 0}); };
    for (const std::string& id : FindInSources(std::regex(R"re(SetID\(MakeViewID\("(....)")re")))
        ids.insert(toCode(id));
    for (const auto& file :
         std::filesystem::directory_iterator(platform::GetMainBundle() + "/Contents/Resources/layouts")) {
        const platform::Layout layout = platform::Layout::Open(file.path().stem());
        for (const std::string& name : layout.GetWindowNames()) {
            SCOPED_TRACE(name);
            const auto window = layout.CreateWindow(name);
            EXPECT_LE(window->GetStructureBounds().height, 560) << "small screens have 600 lines";
            for (const CHIView& view : GetDescendants(&window->GetContentView())) {
                ids.insert(view.GetID().signature);
                ExpectWhole(view);
            }
        }
    }
    std::set<std::string> askedIDs = FindInSources(std::regex(R"re(\b(?:Field|MakeViewID)\("(....)")re"));
    askedIDs.merge(FindInSources(std::regex(R"re(\n    k(?!Command)\w+ = FourCC\("(....)"\))re")));
    EXPECT_GT(askedIDs.size(), 80u);
    for (const std::string& id : askedIDs) EXPECT_TRUE(ids.contains(toCode(id))) << id;

    // Whole names, not the endings of those that are put together.
    const auto pictures = FindInSources(std::regex(R"re("([a-zA-Z][\w.]*\.png)"(?! : "\.png"))re"));
    EXPECT_GT(pictures.size(), 15u);
    for (const std::string& name : pictures) EXPECT_TRUE(GetCachedBundleImage(name)) << name;
}
