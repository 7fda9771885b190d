#include "Lib/YouTube/FTPClient.h"
#include "app/AppTest.h"
#include "app/assistant/TabTransitions.h"
#include "media/mp4/MP4MetadataAtom.h"
#include "platform/graphics/ImageFile.h"
#include "ui/Transitions.h"
#include "ui/services/Pasteboard.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

platform::Image MakePlainImage(platform::Color color) {
    platform::Canvas canvas(96, 64);
    canvas.FillRect({0, 0, 96, 64}, color);
    return canvas.TakeImage();
}

constexpr platform::Color kRed{255, 0, 0}, kBlue{0, 0, 255};

}  // namespace

using Panels = AppTest;

TEST_F(Panels, TheInfoWindowChangesOnlyWhatIsTypedAndFollowsItsRow) {
    Start();
    RunFFmpeg(
        "-f lavfi -i testsrc2=d=1 -f lavfi -i sine=d=1 -map 0 -map 1 -map 1 -metadata:s:a:0 language=eng "
        "-metadata:s:a:1 language=ger -metadata title=Walk -metadata comment=Windy -pix_fmt yuv420p " +
        Quoted(home / "two.mp4"));
    GetWindow().AddFiles({TFSSpec(home / "two.mp4")}, -1, true);
    Add({"plain.mp4"});
    const KavelAsset& item = *GetWindow().GetGroup(1)->GetAsset(0);
    const std::vector<uint8_t> before = item.GetMetadataAtom();
    Row(1).Click("INFo");
    const Form info(FindWindow("Info"));
    EXPECT_EQ(info.Text("DESC"), "Windy");
    EXPECT_TRUE(info["AUDP"].IsVisible() && !info["EPTI"].IsVisible());
    GetTable().SelectRow(2, false, true);
    EXPECT_TRUE(info.Text("LOCA") == home / "plain.mp4" && info["AUDI"].IsVisible() &&
                info.Text("SUBI") == "None");
    GetTable().SelectRow(1, false, true);
    EXPECT_EQ(item.GetMetadataAtom(), before);

    info.Choose("AUDP", info["AUDP"].GetMenuRef().GetItem(2).text);
    EXPECT_EQ(item.GetSelectedAudioTrack(), 1);
    info.Type("TITL", "Stroll");
    EXPECT_EQ(MP4MetadataAtom(item.GetMetadataAtom()).GetLongDescription(), "");
    info.Choose("TYPE", "TV series");
    info.Type("TITL", "Hills");
    info.Type("EPTI", "The pass");
    info.Type("SEAN", "3");
    info.Type("EPIN", "7");
    EXPECT_EQ(Row(1).Text("File"), "Hills - The pass");
    const MP4MetadataAtom atom(item.GetMetadataAtom());
    EXPECT_TRUE(atom.GetTVShow() == "Hills" && atom.GetMediaKind() == 10);
    EXPECT_TRUE(atom.GetSeason() == 3 && atom.GetEpisodeNumber() == 7);

    // A series keeps its names when its row is renamed, until it becomes a film.
    GetWindow().GetGroup(1)->SetDisplayName("Alps", true);
    info.Type("SEAN", "4");
    EXPECT_TRUE(info.Text("TITL") == "Hills" && item.GetDisplayName() == "Alps");
    info.Choose("TYPE", "Film");
    EXPECT_TRUE(info.Text("TITL") == "Alps" && item.GetDisplayName() == "Alps");
    GetWindow().GetGroup(1)->SetDisplayName("Peaks", true);
    info.Choose("TYPE", "TV series");
    EXPECT_TRUE(info.Text("TITL") == "Peaks" && item.GetDisplayName() == "Peaks");

    WriteImageToPasteboard(TCGImage(MakePlainImage(kRed)));
    info["Thmb"].SetFocus();
    info["Thmb"].SendCommand(kCommandPaste);
    EXPECT_EQ(item.GetCustomThumbnail().image.GetPixel(5, 5), kRed);
    info["Thmb"].SendCommand(kCommandCut);
    EXPECT_FALSE(item.GetCustomThumbnail());
    std::vector<uint8_t> torn = platform::WritePNG(MakePlainImage(kRed));
    torn.resize(45);
    WriteWholeFile(home / "torn.png", torn);
    ExpectAlert("can’t read this picture");
    EXPECT_TRUE(user::DropFiles(*info["Thmb"].Get(), {home / "torn.png"}));
    WaitForDialogs();

    ExpectAlert("covers are lost", "Discard");
    Row(1).Click("KiLL");
    EXPECT_FALSE(FindWindow("Info"));
}

TEST_F(Panels, ACustomFormatIsCheckedChangedAndRemovedInAllRows) {
    Start();
    Add({"a.mp4", "b.mp4"});
    const auto width = [&](int row) { return GetWindow().GetGroup(row)->GetSettings().params.width; };
    ExpectDialog([&](const Form& dialog) {
        dialog.Choose("Base", "HD 720p");
        EXPECT_EQ(dialog.Text("PicW"), "1280");
        ExpectAlert("Please give it a name");
        dialog.Click("Save");
        dialog.Type("Name", "iphone");
        ExpectAlert("Another format is called");
        dialog.Click("Save");
        dialog.Type("Name", " Mine ");
        dialog.Type("PicW", "3");
        ExpectAlert("from 16 to 8192");
        dialog.Click("Save");
        dialog.Type("PicW", "801");
        dialog.Click("Save");
    });
    Row(1).Choose("Sett", "Custom…");
    Row(2).Choose("Sett", "Mine");
    EXPECT_TRUE(width(1) == 800 && width(2) == 800);

    ExpectDialog([](const Form& dialog) {
        dialog.Type("PicW", "640");
        dialog.Click("Cncl");
    });
    Row(1).Choose("Sett", "Custom…");
    EXPECT_TRUE(Row(1).Text("Sett") == "Mine" && width(1) == 800);
    ExpectDialog([](const Form& dialog) {
        dialog.Type("PicW", "640");
        dialog.Click("Save");
    });
    Row(1).Choose("Sett", "Custom…");
    EXPECT_TRUE(width(1) == 640 && width(2) == 640);

    ExpectDialog([&](const Form& dialog) {
        ExpectAlert("get another format", "Remove");
        dialog.Click("Remv");
    });
    Row(2).Choose("Sett", "Custom…");
    EXPECT_TRUE(Row(1).Text("Sett") == "HD 720p" && Row(2).Text("Sett") == "HD 720p" && width(1) == 1280);
    EXPECT_EQ(FindCustomPresetByName("Mine"), 0);
}

TEST_F(Panels, AnFTPPasswordIsKeptAsLongAsAFormatNeedsIt) {
    Start();
    Add({"a.mp4"});
    const auto edit = [&](const std::string& format, std::function<void(const Form&)> work) {
        Row(1).Choose("Sett", format);
        ExpectDialog(std::move(work));
        Row(1).Choose("Sett", "Custom…");
    };
    const auto saveWithPassword = [&](const Form& dialog) {
        dialog.Type("Pass", "secret");
        ExpectAlert("forgets the password");  // there is no keyring here
        dialog.Click("Save");
    };
    const auto remove = [&](const Form& dialog) {
        ExpectAlert("Remove the format", "Remove");
        dialog.Click("Remv");
    };
    const auto password = [] { return CopyFTPPassword("example.org", "anna"); };

    edit("HD 720p", [&](const Form& dialog) {
        dialog.Type("Name", "First");
        dialog.Choose("Dest", "FTP server");
        dialog.Type("User", "anna");
        dialog.Type("Host", "ftp://anna:secret@example.org/films");  // or it would lie in the preferences
        ExpectAlert("just the name");
        dialog.Click("Save");
        dialog.Type("Host", " FTP://example.org/ ");
        saveWithPassword(dialog);
    });
    edit("First", [](const Form& dialog) {
        EXPECT_EQ(dialog.Text("Pass"), "secret");
        EXPECT_TRUE(dialog["Name"].HasFocus());  // also after the keyring was asked
        dialog.Type("Pass", "");
        dialog.Click("Save");
    });
    EXPECT_EQ(password(), "");

    edit("First", saveWithPassword);
    edit("First", [](const Form& dialog) {
        dialog.Type("Name", "Second");
        dialog.Click("Save");
    });
    edit("First", remove);
    EXPECT_EQ(password(), "secret");
    edit("Second", remove);
    EXPECT_EQ(password(), "");
}

TEST_F(Panels, PreferencesOfferALibraryOnlyWhereThereIsOne) {
    Start();
    Command("pref");
    const WindowRef window = FindWindow("Preferences");
    const Form preferences(window);
    EXPECT_EQ(window->GetContentBounds().height, 212);
    EXPECT_EQ(preferences.Text("LocP"), "Videos");
    preferences.Choose("LocP", "Desktop");
    EXPECT_EQ(preferences.Text("LocP"), "Desktop");
}

TEST_F(Panels, PreferencesNameTheChosenFolderAlsoWhileItsDiskIsUnplugged) {
    Start();
    const std::string disk = home / "Disk";
    std::filesystem::create_directory(disk);
    SetEncoderDestination(kToCustomFolder);
    SetEncoderCustomDestination(TFSSpec(disk));
    std::filesystem::remove(disk);
    Command("pref");
    EXPECT_EQ(Form(FindWindow("Preferences")).Text("Path"), disk);
}

TEST_F(Panels, PreferencesHoldAtOnceButNotTheFolderDuringARun) {
    std::filesystem::create_directories(home / "Music/iTunes");
    std::ofstream(home / "Music/iTunes/iTunes Music Library.xml") << "<plist><dict/></plist>";
    Start();
    Add({"a.mp4"});
    Command("pref");
    const WindowRef window = FindWindow("Preferences");
    const Form preferences(window);
    EXPECT_EQ(window->GetContentBounds().height, 248);
    EXPECT_EQ(preferences.Text("LocP"), "Media library");
    preferences.Choose("LocP", "Beside each film");
    ServeUntil([&] { return window->GetContentBounds().height == 212 && !preferences["PSPi"].IsVisible(); });
    preferences.Click("CiaE");

    Main().Click("Star");
    ExpectAlert("can’t be changed now");
    preferences.Choose("LocP", "Desktop");
    EXPECT_EQ(preferences.Text("LocP"), "Beside each film");
    ServeUntil([&] { return !GetWindow().IsEncoding(); });
    EXPECT_TRUE(std::filesystem::exists(home / "a[1].mp4"));
    EXPECT_EQ(GetWindow().GetItemCount(), 1);
}

TEST_F(Panels, TheyLieOverTheMainWindowAndCloseWithEscape) {
    Start();
    Add({"a.mp4"});
    const std::pair<OSType, const char*> panels[] = {
        {FourCC("abou"), "About Kavel"}, {FourCC("pref"), "Preferences"}, {FourCC("INFo"), "Info"}};
    for (const auto& [command, title] : panels) {
        GetWindow().GetWindowRef()->SendCommand({command});
        const WindowRef panel = FindWindow(title);
        ASSERT_TRUE(panel) << title;
        EXPECT_EQ(panel->GetParent(), GetWindow().GetWindowRef()) << title;
        TCarbonEvent escape(kEventTextInput);
        escape.Set(kParamCharacter, char32_t(kKeyEscape));
        panel->Send(escape);
        ServeUntil([&, name = title] { return !FindWindow(name); });
    }
    EXPECT_FALSE(GetWindow().GetFeedbackListener());  // the About window is gone
}

TEST_F(Panels, TheAssistantGoesBackAndForthAndWantsAnAnswer) {
    ExpectDialog([&](const Form& assistant) {
        app->OpenDocuments(MakeFilms({"early.mp4"}));
        EXPECT_THAT(assistant.Text("EULA"), HasSubstr("without any warranty"));
        assistant.Click("Prev");
        EXPECT_TRUE(assistant.Text("Head") == "Welcome" && !assistant["Prev"].IsEnabled() &&
                    !assistant["EULA"].IsVisible());
        assistant.Click("Next");
        ExpectAlert("Do you accept", "Back");
        assistant.Click("Next");
        EXPECT_TRUE(assistant["EULA"].IsVisible() && !IsEULAAcceptedForCurrentBuild() &&
                    !app->GetMainWindow());
        ExpectAlert("Do you accept", "Accept");
        assistant.Click("Next");
    });
    Launch();
    ASSERT_TRUE(IsEULAAcceptedForCurrentBuild());
    ServeUntil([&] { return GetWindow().GetItemCount() == 1 && GetWindow().IsFreeForRequests(); });
}

TEST_F(Panels, EveryTabTransitionLeadsFromOnePictureToTheOther) {
    for (int style = 0; style <= 9; ++style) {
        const auto blueShare = [&](double time) {
            platform::Canvas canvas(96, 64);
            DrawTransition(canvas, TransitionStyle(style), MakePlainImage(kRed), MakePlainImage(kBlue),
                           {96, 64}, time);
            const platform::Image image = canvas.TakeImage();
            double sum = 0;
            for (int i = 0; i < 96 * 64; ++i)
                sum += image.GetPixel(i % 96, i / 96).blue - image.GetPixel(i % 96, i / 96).red;
            return (sum / (96 * 64 * 255) + 1) / 2;
        };
        EXPECT_NEAR(blueShare(0), 0, 0.01) << style;
        EXPECT_NEAR(blueShare(0.5), 0.5, 0.4) << style;
        EXPECT_NEAR(blueShare(1), 1, 0.01) << style;
    }
}

TEST_F(Panels, AViewIsHiddenWhileItsSnapshotSlides) {
    Start();
    const CHIView footer = Main()["Foot"], root = footer.GetRootView();
    const HIRect open = footer.GetFrame(), closed{0, open.GetBottom(), open.width, 0};
    const size_t viewCount = root.GetSubviews().size();
    std::vector<TransitionPhase> phases;
    const Transition opening = StartViewZoomTransition(
        {footer, closed, open, [&](TransitionPhase phase) { phases.push_back(phase); }, false});
    EXPECT_FALSE(footer.IsVisible());
    WaitForTransitionWindowAnimation(opening);
    EXPECT_THAT(phases, ElementsAre(TransitionPhase::kStarted, TransitionPhase::kEnded));
    EXPECT_TRUE(footer.IsVisible());
    EXPECT_EQ(root.GetFirstSubview().GetFrame(), footer->ConvertTo(nullptr, footer.GetBounds()));
    CloseZoomTransition(opening);

    StartViewZoomTransition({footer, open, closed});  // keeps itself
    EXPECT_EQ(root.GetSubviews().size(), viewCount + 1);
    ServeUntil([&] { return root.GetSubviews().size() == viewCount; });
    EXPECT_FALSE(footer.IsVisible());
}
