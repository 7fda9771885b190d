#include "app/AppTest.h"
#include "app/services/Devices.h"
#include "app/shell/Menus.h"
#include "conversion/run/MediaLibrary.h"
#include "platform/base/FileCalls.h"
#include "support/FaultyDisk.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

void SetAge(const std::string& path, int minutes) {
    std::filesystem::last_write_time(
        path, std::filesystem::file_time_type::clock::now() - std::chrono::minutes(minutes));
}

std::vector<std::string> GetItemTexts(const platform::Menu& menu) {
    std::vector<std::string> texts;
    for (int item = 1; item <= menu.CountItems(); ++item)
        if (!menu.GetItem(item).isHidden) texts.push_back(menu.GetItem(item).text);
    return texts;
}
std::vector<std::string> GetItemTexts(int menuID) {
    return GetItemTexts(*platform::GetMenuBar().FindMenu(menuID));
}

}  // namespace

using MainWindow = AppTest;

TEST_F(MainWindow, WhatIsLeftOutGetsOneReport) {
    Start();
    Add({"first.mp4", "last.mp4"});
    std::vector<TFSSpec> files = MakeFilms({"a \"b\"\nc.mp4"});
    std::filesystem::create_directory(home / "empty");
    WriteWholeFile(home / "notes.txt", {'h', 'i'});
    RunFFmpeg("-f lavfi -i testsrc2=size=64x48:rate=5:duration=4 -c:v libvpx-vp9 " +
              Quoted(home / "new.webm"));
    const TFSSpec half = MakeFilms({"half.mp4"}).front();
    std::filesystem::resize_file(home / "half.mp4", std::filesystem::file_size(home / "half.mp4") / 2);
    files.insert(files.end(),
                 {TFSSpec(home / "empty"), TFSSpec(home / "notes.txt"), TFSSpec(home / "new.webm"), half});
    ExpectAlert(
        "• empty (holds no films)\n• notes.txt\n• new.webm (VP9 in WebM)\n• half.mp4 (incomplete)\n\nThe "
        "manual shows how to "
        "copy such pictures into a file that can be read.\n4 files are not films");
    EXPECT_EQ(GetWindow().AddFiles(files, 2, true), kErrBadParameter);  // left out for several reasons
    EXPECT_THAT(GetRowNames(), ElementsAre("first", "a \"b\"\nc", "last"));
    EXPECT_EQ(Main().Text("Des2"), "3 films, ready to convert.");
    EXPECT_EQ(GetWindow().AddFiles({TFSSpec(home / "notes.txt")}, -1, false),
              kErrNoUsableStream);  // in silence
}

TEST_F(MainWindow, EscapeEndsTheAddingButNotOneThatBeginsLater) {
    Start();
    const std::vector<TFSSpec> films = MakeFilms({"a.mp4", "b.mp4", "c.mp4"});
    Present(*GetWindow().GetWindowRef());
    const auto pressEscape = [] { user::Type(platform::kKeyEscape); };
    pressEscape();
    EXPECT_EQ(GetWindow().AddFiles({films[0]}, -1, true), noErr);
    EXPECT_THAT(GetRowNames(), ElementsAre("a"));

    TimerTask person(pressEscape);
    person.Start(0);
    EXPECT_EQ(GetWindow().AddFiles({films[1], films[2]}, -1, true), kErrCancelled);
    EXPECT_THAT(GetRowNames(), testing::Not(testing::Contains("c")));
}

TEST_F(MainWindow, FilmsWaitForNoDiskButTheirOwn) {
    Start();
    std::filesystem::create_directory(home / "disk");
    const std::vector<TFSSpec> films = MakeFilms({"disk/a.mp4", "b.mp4"});
    platform::SetOtherDisk(home / "disk");
    std::optional<StalledDisk> silent(std::in_place, home / "disk", false);
    EXPECT_EQ(GetWindow().AddFiles(films, -1, true), noErr);
    EXPECT_THAT(GetRowNames(), ElementsAre("b"));
    silent.reset();
    ServeUntil([&] { return GetWindow().GetItemCount() == 2; });
    platform::SetOtherDisk("");
}

TEST_F(MainWindow, EventsGatherAndPartAgain) {
    Start();
    const std::vector<TFSSpec> films = MakeFilms({"a.mp4", "b.mp4", "c.mp4"});
    SetAge(home / "a.mp4", 60);
    // Copied since, which gave the file a new date.
    RunFFmpeg("-i " + Quoted(home / "a.mp4") +
              " -c copy -metadata creation_time=$(date -u -d '40 minutes ago' +%FT%TZ) " +
              Quoted(home / "b.mp4"));
    GetWindow().AddFiles(films, -1, true);
    GetTable().SelectRow(2, false, true);
    GetTable().MoveSelectedRowsTo(4);
    EXPECT_THAT(GetRowNames(), ElementsAre("a", "c", "b"));

    Main().Click("Evts");
    EXPECT_THAT(GetRowNames(), ElementsAre("a", "c"));
    EXPECT_EQ(Row(1).Text("Desc"), "00:00:02 (2 clips)");
    EXPECT_TRUE(GetEventsMode());
    Main().Click("EvtR");
    EXPECT_THAT(GetRowNames(), ElementsAre("a", "b", "c"));

    Main().Click("Swtc");
    EXPECT_TRUE(Row(1)["Sett"].IsVisible() && Row(1)["ChnT"].IsVisible() && !Row(1)["ChnB"].IsVisible());
    EXPECT_TRUE(!Row(3)["Sett"].IsVisible() && !Row(3)["ChnT"].IsVisible() && Row(3)["ChnB"].IsVisible());
    Convert();
    Add({"d.mp4", "e.mp4"});
    EXPECT_FALSE(GetWindow().IsJoinMode()) << "that was for the last films";
}

TEST_F(MainWindow, ADoubleClickRemovesOneRow) {
    Start();
    Add({"a.mp4", "b.mp4", "c.mp4"});
    Present(*GetWindow().GetWindowRef());
    user::DoubleClick(*Main()["Evts"].Get());
    EXPECT_FALSE(GetEventsMode()) << "both presses are for the switch";
    user::DoubleClick(*Row(1)["KiLL"].Get());
    EXPECT_THAT(GetRowNames(), ElementsAre("b", "c"));
    Add({"d.mp4", "e.mp4", "f.mp4"});
    user::Do({user::Press(*Row(1)["KiLL"].Get()), user::Release(), user::PressAgain(), user::Release(),
              user::PressAgain(), user::Release(), user::PressAgain(0.5), user::Release(),
              user::PressAgain(0.3), user::Release()});
    EXPECT_THAT(GetRowNames(), ElementsAre("f")) << "only the second of many clicks is lost";
    Add({"g.mp4", "h.mp4"});
    user::Do({user::Press(*Row(1)["KiLL"].Get()), user::Release(), user::PressAgain(0.1), user::Release(),
              user::PressAgain(0.5), user::Release(), user::PressAgain(0.1), user::Release()});
    EXPECT_THAT(GetRowNames(), ElementsAre("h")) << "two double clicks remove two rows";

    // Films may come in while the person is busy above the list.
    Row(1).Click("INFo");
    const Form info(FindWindow("Info"));
    platform::Window& above = *info["TITL"].GetOwner();
    above.SetStructureBounds(platform::Rect::At(GetWindow().GetStructureBounds().GetOrigin(),
                                                above.GetStructureBounds().GetSize()));
    Present(above);
    user::Do({user::Press(*info["TITL"].Get()), user::Release(), [&] { GetTable().Reload(); },
              user::PressAgain(), user::Release(), user::Key('x')});
    EXPECT_EQ(info.Text("TITL"), "x") << "the second press selects the word";
}

TEST_F(MainWindow, AListLeftAloneConvertsWhatItCanAndReportsTheRestOnce) {
    SetAppPreference(
        "UploadDestinations",
        platform::PropertyArray{platform::PropertyDictionary{{"Host", "127.0.0.1"}, {"Port", 1}}},
        "com.ostrev.Kavel.encoder");
    Start();
    std::vector<std::string> names;
    for (int film = 10; film < 50; ++film) names.push_back(std::to_string(film) + ".mp4");
    Add(names);
    std::filesystem::resize_file(home / "13.mp4", 1024);
    std::filesystem::remove(home / "20.mp4");
    const std::string folder = home / "elsewhere";
    std::filesystem::create_directory(folder);
    GetWindow().SetItemOutput(15, TFSSpec(folder), false);
    std::filesystem::remove(folder);
    KavelAsset& unsent = *GetWindow().GetGroup(30)->GetAsset(0);
    KavelSettings settings = unsent.GetSettings();
    settings.params.uploadDestinationID = 1;
    unsent.SetSettings(settings);

    ExpectDialog([&](const Form& report) {
        EXPECT_THAT(report.AllTexts(), AllOf(HasSubstr("“13” holds no pictures"), HasSubstr("“20” could not"),
                                             HasSubstr("“24” could not"), HasSubstr(folder),
                                             HasSubstr("“39” is finished, but could not be sent"),
                                             HasSubstr("just sends them again")));
        // Whatever comes in under the alert finds the list busy.
        EXPECT_EQ(GetWindow().AddFiles(MakeFilms({"late.mp4"}), -1, true), kErrBusy);
        app->OpenDocument(TFSSpec(home / "late.mp4"));
        Command("eQue");
        Command("Cnv!");
        report.Press("OK");
    });
    Convert();
    EXPECT_NE(GetWindow().GetLastError(), noErr);
    const auto countResults = [&] {
        return std::ranges::distance(std::filesystem::directory_iterator(home / "Videos"));
    };
    EXPECT_EQ(countResults(), 37);
    ServeUntil([&] { return GetWindow().GetItemCount() == 5 && GetWindow().IsFreeForRequests(); });
    EXPECT_THAT(GetRowNames(), ElementsAre("13", "20", "24", "39", "late"));

    GetWindow().ClearList(3);
    ExpectAlert("“39” is finished");
    Convert();
    EXPECT_EQ(countResults(), 38) << "the one that only has to be sent was converted again";
}

TEST_F(MainWindow, ARunMarksTheRowsThatAreDoneOrHaveFailed) {
    Start();
    Add({"gone.mp4", "a.mp4"});
    AddEndlessFilm();
    std::filesystem::remove(home / "gone.mp4");
    Present(*GetWindow().GetWindowRef());
    const double height = GetWindow().GetStructureBounds().height, start = platform::GetCurrentEventTime();
    user::Click(*Main()["Star"].Get());
    ServeUntil([&] { return GetWindow().GetStructureBounds().height < height; });
    EXPECT_GT(platform::GetCurrentEventTime() - start, 0.4) << "a second press would miss the window";
    ServeUntil([&] { return GetWindow().GetGroup(3)->IsConverting(); });
    GetWindow().SetHeight(700, false);
    ServeUntil([&] { return GetTable().GetCell(1) && GetTable().GetCell(3); });
    const auto read = [&](int row) { return Row(row).GetView()->Describe().name; };
    EXPECT_EQ(read(1), "gone, 00:00:01, HD 1080p, Failed");
    EXPECT_EQ(read(2), "a, 00:00:01, HD 1080p, Converted");
    EXPECT_FALSE(Row(3)["Done"].IsVisible() || Row(3)["Fail"].IsVisible());

    // Its buttons are in sight afterwards, when it needs more room.
    platform::Window& window = *GetWindow().GetWindowRef();
    window.SetStructureBounds({0, 390, 800, 391});
    GetWindow().StopEncoding();
    ExpectAlert("“gone” could not be converted");
    ServeUntil([&] { return window.GetStructureBounds().height == 540; });
    EXPECT_EQ(window.GetStructureBounds().GetBottom(), window.GetScreenBounds().GetBottom());
}

TEST_F(MainWindow, TheFirstRowThatIsLeftIsInSight) {
    SetClearItemListAfterEncoding(false);
    Start();
    for (int row = 0; row < 12; ++row) Add({std::to_string(row) + ".mp4"});
    Add({"gone.mp4"});
    std::filesystem::remove(home / "gone.mp4");
    ExpectAlert("no longer where it was");
    Convert();
    EXPECT_EQ(GetTable().FirstSelectedRow(), 13);
    ASSERT_NE(GetTable().GetCell(13), nullptr);
    EXPECT_EQ(GetTable().GetCell(13)->GetView().GetVisibleRect().height, GetTable().GetRowHeight());
}

TEST_F(MainWindow, TheLineAboveTheListSaysWhereResultsAre) {
    Start();
    Add({"a.mp4"});
    Convert();
    EXPECT_EQ(Main().Text("Desc"), "The result is in “Videos”.");
    Add({"b.mp4", "c.mp4"});
    EXPECT_EQ(Main().Text("Desc"), "2 films, ready to convert.");
    std::filesystem::create_directory(home / "Films");
    SetEncoderDestination(OSType(-1));
    SetEncoderCustomDestination(TFSSpec(home / "Films"));
    std::filesystem::remove(home / "Films");
    Convert();
    EXPECT_EQ(Main().Text("Desc"), "The results are in “Videos”.");
    EXPECT_EQ(Main().Text("Note"), "“Films” is missing or locked.");
    SetClearItemListAfterEncoding(false);
    Add({"d.mp4", "e.mp4"});
    EXPECT_EQ(Main().Text("Note"), "");
    Convert();
    EXPECT_EQ(Main().Text("Des2"), "2 films, ready to convert.");
    EXPECT_EQ(Main().Text("Note"), "The results are in “Videos”. “Films” is missing or locked.");
}

TEST_F(MainWindow, WhoQuitsInARunMeetsNoReport) {
    Start();
    Add({"gone.mp4"});
    std::filesystem::remove(home / "gone.mp4");
    AddEndlessFilm();
    Main().Click("Star");
    ServeUntil([&] { return GetWindow().GetGroup(2)->IsConverting(); });
    ExpectAlert("still being converted", "Stop and Quit");
    testing::internal::CaptureStderr();
    EXPECT_TRUE(GetWindow().MayQuit());
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("“gone” could not be converted"));
}

TEST_F(MainWindow, OnlyThePersonIsAskedAboutRoomAndAStopTakesTheQuestionAway) {
    Start();
    AddEndlessFilm();
    AskForTooMuchRoom(1);
    testing::internal::CaptureStderr();
    GetWindow().StartEncoding(false, false);
    ServeUntil([&] { return GetWindow().GetGroup(1)->IsConverting(); });
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("may have too little room"));
    GetWindow().StopEncoding();
    ServeUntil([&] { return !GetWindow().IsEncoding(); });

    ExpectDialog([&](const Form& question) {
        EXPECT_THAT(question.AllTexts(), HasSubstr("may have too little room"));
        GetWindow().StopEncoding();
    });
    Convert();
    EXPECT_EQ(GetWindow().GetLastError(), kErrCancelled);
    EXPECT_EQ(GetWindow().GetItemCount(), 1);
}

TEST_F(MainWindow, AFileThatWasRefusedIsTakenOnceItIsWhole) {
    Start();
    Present(*GetWindow().GetWindowRef());
    const std::string path = home / "download.mp4";
    WriteWholeFile(path, {});
    SetAge(path, 1);
    EXPECT_FALSE(user::DropFiles(*GetTable().GetView().Get(), {path}));
    MakeClip(path, "-y -preset ultrafast");
    EXPECT_TRUE(user::DropFiles(*GetTable().GetView().Get(), {path}));
    ServeUntil([&] { return GetWindow().GetItemCount() == 1 && GetWindow().IsFreeForRequests(); });
}

TEST_F(MainWindow, ResultsGoToTheMediaLibraryWhereThereIsOne) {
    std::filesystem::create_directories(home / "Music/iTunes");
    std::filesystem::create_directories(home / "my media");
    RunCommand(kPython +
               " -c \"import plistlib, pathlib, sys; plistlib.dump({'Music Folder': pathlib.Path(sys.argv[1])"
               ".as_uri().replace('///', '//localhost/') + '/'}, open(sys.argv[2], 'wb'))\" " +
               Quoted(home / "my media") + " " + Quoted(home / "Music/iTunes/iTunes Music Library.xml"));
    SetClearItemListAfterEncoding(false);
    Start();
    Add({"a.mp4", "b.mp4"});
    Row(2).Choose("Sett", "PSP");
    GetWindow().GetGroup(1)->SetMarkersEdited(true);
    ExpectAlert("covers are lost", "Cancel");
    EXPECT_FALSE(GetWindow().MayQuit());
    Convert();
    EXPECT_TRUE(std::filesystem::exists(home / "my media/Movies/a.mp4"));
    EXPECT_TRUE(std::filesystem::exists(home / "Videos/b.mp4"));
    EXPECT_EQ(GetWindow().GetItemCount(), 2);
    EXPECT_TRUE(GetWindow().MayQuit());

    // Only a folder that the library watches takes files, and none of its own is replaced.
    const std::vector results{TFSSpec(home / "Videos/b.mp4")};
    EXPECT_EQ(AddFilesToITunes(results), kErrNotFound);
    const std::string watched = home / "my media/Automatically Add to iTunes";
    std::filesystem::create_directory(watched);
    WriteWholeFile(watched + "/b.mp4", {'o', 'l', 'd'});
    EXPECT_EQ(AddFilesToITunes(results), noErr);
    EXPECT_FALSE(results[0].Exists());
    EXPECT_EQ(std::filesystem::file_size(watched + "/b.mp4"), 3u);
    EXPECT_EQ(std::ranges::distance(std::filesystem::directory_iterator(watched)), 2);
}

TEST_F(MainWindow, RecentItemsSurviveAndTellEqualNamesApart) {
    SetAppPreference("DisplayOpenRecentMenu", true);
    Start();
    Add({"x/same.mp4", "y/same.mp4", "gone.mp4", "other.mp4"});
    app->WillTerminate();
    std::filesystem::remove(home / "gone.mp4");
    Start();
    EXPECT_THAT(GetItemTexts(kRecentItemsMenuID),
                ElementsAre("other.mp4", home / "y/same.mp4", home / "x/same.mp4", "", "Clear Menu"));
    OpenRecentItem(3);
    ServeUntil([&] { return GetWindow().GetItemCount() == 1 && GetWindow().IsFreeForRequests(); });
    EXPECT_EQ(GetItemTexts(kRecentItemsMenuID).front(), home / "x/same.mp4");
}

TEST_F(MainWindow, WhatNeedsAServerIsShownOnceOneIsNamed) {
    constexpr int kProgramMenuID = 128, kHelpMenuID = 133;
    for (const bool isNamed : {false, true}) {
        for (const char* key : {"UpdateFeedURL", "SupportLinkHost", "YouTubeUploadHost"})
            SetAppPreference(key, isNamed ? "https://127.0.0.1:1" : "");
        Start();
        Add({isNamed ? "a.mp4" : "b.mp4"});
        Command("pref");
        const auto count = [](const std::vector<std::string>& texts, const char* text) {
            return std::ranges::count(texts, text);
        };
        EXPECT_EQ(count(GetItemTexts(kProgramMenuID), "Look for Updates…"), isNamed);
        EXPECT_EQ(Form(FindWindow("Preferences"))["ChkU"].IsVisible(), isNamed);
        EXPECT_EQ(GetItemTexts(kHelpMenuID).size(), isNamed ? 3 : 1);
        EXPECT_EQ(count(GetItemTexts(Row(1)["Sett"].GetMenuRef()), "YouTube HD"), isNamed);
        app->WillTerminate();
        app.reset();
    }
}

TEST_F(MainWindow, DevicesAtSlowPortsAndWithOldFirmwareAreToldOf) {
    Start();
    ExpectAlert("slow USB port");
    SetEncoderDeviceCounts({.encoders = 1, .needingFirmware = 1, .onSlowPorts = 1});
    SetEncoderDeviceCounts({.encoders = 1, .needingFirmware = 1, .inFirmwareMode = 1});
    ExpectDialog([](const Form& sheet) {
        EXPECT_THAT(sheet.AllTexts(), HasSubstr("firmware"));
        SetEncoderDeviceCounts({});
    });
    Command("CmpI");
    EXPECT_EQ(GetAppPreferenceInteger("LastFirmwareUpdateBuildNumber"), GetBuildNumber());
    Command("CmpI");  // nothing to ask
}

TEST(RunFigures, AreSteadyAndInUnitsThatPeopleSay) {
    const std::pair<double, TimeLeft> times[] = {
        {59.2, {60, TimeLeft::kSeconds}},  {61, {2, TimeLeft::kMinutes}}, {3568, {60, TimeLeft::kMinutes}},
        {3569, {1, TimeLeft::kHours}},     {3630, {1, TimeLeft::kHours}}, {3631, {61, TimeLeft::kMinutes}},
        {7199, {120, TimeLeft::kMinutes}}, {7201, {3, TimeLeft::kHours}}};
    for (const auto& [seconds, shown] : times) EXPECT_EQ(TimeLeft::FromSeconds(seconds), shown) << seconds;

    SteadyFrameRate rate;
    const struct {
        double now;
        int measured, shown;
    } steps[] = {{100, 50, 50}, {101, 45, 50}, {102, 51, 51}, {103, 45, 45}, {108, 44, 45}, {108.1, 44, 44}};
    for (const auto& step : steps) EXPECT_EQ(rate.Update(step.measured, step.now), step.shown) << step.now;
}
