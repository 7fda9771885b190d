// The preview in the main window's layout, without a display: the video is drawn in software.
#include "conversion/items/KavelAssetGroup.h"
#include "core/AppPreferences.h"
#include "core/threads/LXThread.h"
#include "platform/ui/Application.h"
#include "platform/ui/Layout.h"
#include "preview/KavelPlayerView.h"
#include "preview/MainLayout.h"
#include "preview/OpenPlayerWindow.h"
#include "preview/clips/TKavelClipTable.h"
#include "support/FaultyDisk.h"
#include "support/NumberedClip.h"
#include "support/User.h"
#include "ui/core/TWindow.h"
#include "ui/core/Utilities.h"
#include "ui/skin/T6Button.h"
#include "ui/skin/T6Picture.h"
#include "ui/skin/TOdometerView.h"
#include "ui/table/TTableViewCell.h"

namespace {

constexpr int64_t kFrame = 3600;
const std::string kMovie = "-c:v libx264 -g 25 -bf 2 -sc_threshold 0 -c:a aac",
                  kBroadcast = "-c:v mpeg2video -g 10 -bf 2 -sc_threshold 1000000000 -c:a mp2";

class PreviewTest : public WindowTest {
protected:
    PreviewTest() {
        setenv("ALSA_CONFIG_PATH", "/dev/null", 1);
        T6Button::RegisterClass();
        T6Picture::RegisterClass();
        TOdometerView::RegisterClass();
        window = CreateWindowFromNibCached("main", "MainWindow");
        const CHIView titleBar = platform::View::Create();
        LoadNibWindowContentIntoView(titleBar, "main", "KavelTitleBar");
        Root().AddSubview(titleBar);
        Present(*window);
    }
    ~PreviewTest() override {
        // Closed players end on threads of their own. The program waits for them, too, before it ends.
        EXPECT_TRUE(LXThread::WaitForAll(GetCurrentLXTime() + std::chrono::nanoseconds(kPatience).count()));
    }

    /// Each clip's numbers begin a hundred further on.
    KavelAsset& Add(const std::string& name, const std::string& coding) {
        const std::string path =
            MakeNumberedClip(folder / name, coding, 4, "25", "320x180", 100 * group.GetCount());
        auto item = std::make_unique<KavelAsset>();
        EXPECT_EQ(item->AnalyzeSource(TFSSpec(path)), noErr);
        return *group.GetAsset(group.AddAsset(std::move(item)));
    }

    user::Step Open() {
        return [this] {
            OpenPlayerWindow(group, window.get(), Find("Dash"), 1,
                             CreateClipListScrollView(Find("Cont"), noRows));
        };
    }
    /// For steps on views that don't exist yet.
    user::Step Later(std::function<user::Step()> make) {
        return [make] { make()(); };
    }
    user::Step Press(const char (&id)[5]) {
        return Later([this, &id] { return user::Press(*Find(id)); });
    }
    user::Step Sees(int number) {
        return user::Await([this, number] { return GetShownNumber() == number; });
    }

    CHIView Root() const { return CHIView::GetRoot(window.get()); }
    CHIView Find(const char (&id)[5]) const { return Root().FindSubview(MakeViewID(id), false); }
    TKavelClipTable& Clips() const {
        return *TKavelClipTable::FromHIView(Find("CLCT").FindSubview(MakeViewID("CLIP")));
    }

    int GetShownNumber() const {
        const CHIView stage = Find("PLAY");
        if (!stage.IsVisible()) return -1;
        const platform::Image screen = TakeScreenshot(*window);
        const HIPoint center = stage->ConvertTo(nullptr, stage.GetBounds().GetCenter());
        const double width = stage.GetBounds().height * 16 / 9;
        int number = 0;
        for (int bit = 0; bit < kNumberBits; ++bit) {
            const double x = center.x + width * ((bit + 0.5) / kNumberBits - 0.5);
            number |= (screen.GetPixel(int(x), int(center.y)).green > 127) << bit;
        }
        return number;
    }

    const ScratchFolder folder;
    KavelAssetGroup group, noRows;
    platform::Ref<platform::Window> window;
};

TEST_F(PreviewTest, StepsWidenACutThatTheItemKeeps) {
    const struct {
        std::string name, coding;
        int first, second, third;  // the frames that the steps show
    } cases[] = {{"a.mp4", kMovie, 50, 51, 52},
                 {"a.mkv", kMovie, 50, 51, 52},
                 {"a.wmv", "-c:v wmv2 -an", 50, 51, 52},
                 {"a.ts", kBroadcast, 48, 57, 66},
                 {"a.vob", kBroadcast, 48, 57, 66}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.name);
        group.RemoveAllAssets();
        KavelAsset& item = Add(test.name, test.coding + (test.name == "a.mkv" ? " -an" : ""));
        user::Do({Open(), Sees(test.first), Press("MrkB"), user::Release(), user::Key(kKeyRight),
                  Sees(test.second), user::Key(kKeyRight), Sees(test.third), user::Key(kKeyEscape)});
        EXPECT_EQ(item.GetCutRanges().GetRanges(),
                  (std::vector<GorimMarker>{{test.first * kFrame, test.third * kFrame}}));
        EXPECT_TRUE(item.AreMarkersEdited());
        EXPECT_FALSE(Find("PLAY"));
        EXPECT_TRUE(Find("Foot").IsVisible());
    }
}

TEST_F(PreviewTest, ACutThatIsTakenBackIsNoChangeToAskAbout) {
    KavelAsset& item = Add("a.mp4", kMovie);
    user::Do({Open(), Sees(50), Press("MrkB"), user::Release(), user::Key(kKeyRight), Sees(51),
              user::Key(kKeyDelete), user::Key(kKeyEscape)});
    EXPECT_EQ(item.GetCutRanges().GetCount(), 0);
    EXPECT_FALSE(item.AreMarkersEdited());
}

TEST_F(PreviewTest, APausedRecordingWakesHardlyAnybody) {
    Add("a.ts", kBroadcast);
    user::Do({Open(), Sees(48), user::Await([] { return CountWakeups(1) < 150; }), user::Key(kKeyEscape)});
}

TEST_F(PreviewTest, StepsGoBackAndPlayingBeginsAnewAtTheEnd) {
    for (const auto& [name, coding, steps] :
         {std::tuple("a.mp4", kMovie, std::array{50, 49, 48}), {"a.ts", kBroadcast, {48, 39, 30}}}) {
        SCOPED_TRACE(name);
        group.RemoveAllAssets();
        Add(name, coding);
        const user::Step toEnd = [this] {
            platform::ProcessCommand(FourCC("Edg+"));
            window->SetFocus(Find("MrkB").Get());  // nobody sees that, so Space isn't for it
        };
        const auto playsFromStart = [this] { return GetShownNumber() < 30; };
        user::Do({Open(), Sees(steps[0]), user::Key(kKeyLeft), Sees(steps[1]), user::Key(kKeyLeft),
                  Sees(steps[2]), toEnd, Sees(99), user::Key(' '), user::Await(playsFromStart),
                  user::Key(kKeyEscape)});
    }
}

TEST_F(PreviewTest, WhiteIsWhiteAlsoInFilmsForHDRScreens) {
    const std::string coding =
        "-vf drawbox=color=white:t=fill,scale=out_color_matrix=bt709:out_range=tv,format=yuv420p,"
        "setparams=color_primaries=bt709:color_trc=bt709:colorspace=bt709:range=tv,"
        "zscale=t=linear:npl=203,format=gbrpf32le,zscale=p=bt2020,"
        "zscale=t=smpte2084:m=bt2020nc:r=tv:npl=203:agamma=0,format=yuv420p10le "
        "-color_primaries bt2020 -color_trc smpte2084 -colorspace bt2020nc ";
    const auto isWhite = [this] {
        const CHIView stage = Find("PLAY");
        const HIPoint center = stage->ConvertTo(nullptr, stage.GetBounds().GetCenter());
        return TakeScreenshot(*window).GetPixel(int(center.x), int(center.y)).green > 220;
    };
    for (const auto& [name, codec] :
         {std::pair("a.mp4", "-c:v libx265 -x265-params log-level=none -tag:v hvc1"),
          {"a.ts", "-c:v libx264 -preset veryfast"}}) {
        SCOPED_TRACE(name);
        group.RemoveAllAssets();
        Add(name, coding + codec);
        user::Do({Open(), user::Await(isWhite), user::Key(kKeyEscape)});
    }
}

TEST_F(PreviewTest, AHeldKeyIsFasterThanPlayingAndTheFocusHasAName) {
    for (const auto& [name, coding] : {std::pair{"a.mp4", kMovie}, {"a.ts", kBroadcast}}) {
        group.RemoveAllAssets();
        Add(name, coding);
        double began = 0, passed = 0;
        const auto hold = [&] {  // half a second, as the keyboard repeats
            const auto press = [&](EventType type) {
                TCarbonEvent key(type);
                key.Set(kParamCharacter, char32_t(kKeyLeft));
                window->Send(key);
            };
            const std::string role = window->GetFocus()->Describe().name;
            EXPECT_TRUE(role.starts_with("Time line")) << role;
            began = platform::GetCurrentEventTime();
            press(kEventRawKeyDown);
            while ((passed = platform::GetCurrentEventTime() - began) < 0.5) {
                platform::RunMainLoopSlice(0.04);
                press(kEventRawKeyRepeat);
            }
            const double time = Find("EDIT").GetFirstSubview()->GetValue() / 10.0;
            EXPECT_LE(time, std::max(0.0, 2 - passed)) << name;
        };
        user::Do(
            {Open(), user::Await([this] { return GetShownNumber() >= 48; }), hold, user::Key(kKeyEscape)});
    }
}

TEST_F(PreviewTest, ARecordingKeepsItsMarginsAsItsResultWill) {
    Add("a.ts", kBroadcast + " -vf drawbox=color=red:thickness=4");
    const auto seesRedEdge = [this] {
        const CHIView stage = Find("PLAY");
        const HIPoint top = stage->ConvertTo(nullptr, HIPoint{stage.GetBounds().GetCenter().x, 3});
        const platform::Color color = TakeScreenshot(*window).GetPixel(int(top.x), int(top.y));
        EXPECT_GT(color.red, color.green + 100);
    };
    user::Do({Open(), Sees(48), seesRedEdge, user::Key(kKeyEscape)});
}

TEST_F(PreviewTest, ARecordingThatBeginsWithSoundGoesBackToItsFirstPicture) {
    Add("a.ts", kBroadcast + " -b:a 384k -vf setpts=PTS+0.7/TB -fps_mode passthrough");
    user::Do({Open(), user::Await([this] { return GetShownNumber() > 0; }),
              [] { platform::ProcessCommand(FourCC("Edg-")); }, Sees(0), user::Key(kKeyEscape)});
}

TEST_F(PreviewTest, LookingAtAFilmIsNoChoiceOfItsLanguage) {
    constexpr int32_t kGerman = 0x646520;
    SetPreferredAudioLanguage(kGerman);
    Add("a.ts", kBroadcast + " -metadata:s:a language=eng");
    user::Do({Open(), Sees(48), user::Key(kKeyEscape)});
    EXPECT_EQ(GetPreferredAudioLanguage(), kGerman);
}

TEST_F(PreviewTest, AnOldCutIsChangedAndTakenBackWithKeys) {
    KavelAsset& item = Add("a.mp4", kMovie);
    GorimMarkers cuts;
    cuts.Add({10 * kFrame, 20 * kFrame});
    cuts.Add({70 * kFrame, 80 * kFrame});
    item.SetCutRanges(cuts);
    const user::Step next = [] { platform::ProcessCommand(FourCC("Edg+")); };
    const user::Step previous = [] { platform::ProcessCommand(FourCC("Edg-")); };
    user::Do({Open(), Sees(50), previous, Sees(20), user::Key(kKeyDelete), next, Sees(70),
              user::Key(kKeyLeft), Sees(69), user::Key(kKeyEscape)});
    EXPECT_EQ(item.GetCutRanges().GetRanges(), (std::vector<GorimMarker>{{69 * kFrame, 80 * kFrame}}));
}

TEST_F(PreviewTest, ASourceThatShrinksWhileItIsOpenIsTold) {
    for (const auto& [name, coding, first] : {std::tuple("a.mp4", kMovie, 50), {"a.ts", kBroadcast, 48}}) {
        SCOPED_TRACE(name);
        group.RemoveAllAssets();
        Add(name, coding + " -b:v 4M -vf noise=alls=30:allf=t");
        user::Do({Open(), Sees(first), [&] { std::filesystem::resize_file(folder / name, 0); },
                  [] { platform::ProcessCommand(FourCC("Edg-")); }, user::Answer("OK"),
                  user::Key(kKeyEscape)});
    }
}

TEST_F(PreviewTest, BadPlacesOnADiscArePlayedOver) {
    for (const auto& [name, coding, first] : {std::tuple("a.mp4", kMovie, 50), {"a.ts", kBroadcast, 48}}) {
        SCOPED_TRACE(name);
        group.RemoveAllAssets();
        Add(name, coding + " -b:v 4M -vf noise=alls=30:allf=t");
        SetBadPlace(int64_t(std::filesystem::file_size(folder / name) * 3 / 5));
        // A busy machine would miss the last pictures before the film goes back to its start.
        const auto isBehindIt = [this] { return GetShownNumber() > 70; };
        user::Do({Open(), Sees(first), user::Key(' '), user::Await(isBehindIt), user::Key(kKeyEscape)});
        EXPECT_GT(badPlace.tries, 0);
        SetBadPlace(-1);
    }
}

TEST_F(PreviewTest, ClipsAreSwitchedReorderedAndRemovedWhileOnePlays) {
    const KavelAsset* const first = &Add("a.mp4", kMovie);
    const KavelAsset* const second = &Add("b.ts", kBroadcast);
    Add("c.mkv", kMovie + " -an");
    const auto playsOn = [this](int from) {
        return user::Await([this, from] { return GetShownNumber() > from && GetShownNumber() < from + 50; });
    };
    const auto remove = [this](int row) -> user::Step {
        return
            [this, row] { Clips().CellForRow(row)->GetView().FindSubview(MakeViewID("KiLL")).SendCommand(); };
    };
    user::Do({Open(), Sees(50), user::Key(' '), playsOn(50), user::Key(kKeyDown), Sees(148), user::Key(' '),
              playsOn(148), user::Key(kKeyUp, kCommandKey | kShiftKey),
              user::Await([&] { return group.GetAsset(0) == second; }), user::Key(kKeyDelete), Sees(50),
              [&] { EXPECT_EQ(group.GetAsset(0), first); }, user::Key(kKeyDown), Sees(250), user::Key(' '),
              [] { platform::ProcessCommand(kCommandSelectAll); }, remove(1), user::Answer("Remove")});
    EXPECT_EQ(group.GetCount(), 0);
}

TEST_F(PreviewTest, TheDeleteKeyThatTakesACutBackLeavesTheClips) {
    KavelAsset& item = Add("a.mp4", kMovie);
    Add("b.mp4", kMovie);
    user::Do({Open(), Sees(50), Press("MrkB"), user::Release(), user::Key(kKeyRight), Sees(51),
              [&] { EXPECT_EQ(item.GetCutRanges().GetCount(), 1); }, user::Key(kKeyDelete),
              user::Key(kKeyDelete), user::Key(kKeyEscape)});
    EXPECT_EQ(item.GetCutRanges().GetCount(), 0);
    EXPECT_EQ(group.GetCount(), 2);
}

TEST_F(PreviewTest, AMissingSourceIsToldAndTheOpenClipStays) {
    Add("a.mp4", kMovie);
    Add("b.ts", kBroadcast);
    std::filesystem::remove(folder / "b.ts");
    user::Do({Open(), Sees(50), user::Key(kKeyDown), user::Answer("OK"),
              user::Await([&] { return Clips().IsRowSelected(1); }), Sees(50),
              [] { platform::ProcessCommand(kCommandClose); }});
    std::filesystem::remove(folder / "a.mp4");
    user::Do({Open(), user::Answer("OK")});
    EXPECT_FALSE(Find("PLAY"));
}

TEST_F(PreviewTest, LongFilmsHoldNoTablesUntilTheyAreOpened) {
    KavelAsset& item = Add("a.mp4",
                           "-c:v libx264 -g 25 -map 0 -map 1 -map 1"  // 96,000 packets of audio
                           " -c:a flac -ar 192000 -frame_size 16 -strict -2");
    user::Do({user::Await([&] { return bool(item.GetPreviewImage(true)); })});
    EXPECT_FALSE(item.GetMovie());
    user::Do({Open(), Sees(50), user::Key(kKeyEscape)});
    EXPECT_TRUE(item.GetMovie());
}

TEST_F(PreviewTest, NobodyWaitsForADiskThatStandsStill) {
    std::optional<StalledDisk> disk;
    const user::Step stall = [&] { disk.emplace(folder.GetPath()); };
    const user::Step isRead = user::Await([&] { return disk->CountReaders() > 0; });
    const auto isIndexing = [this] { return Find("IdxO").IsVisible(); };
    for (const auto& [name, coding, first] :
         {std::tuple("a.mkv", kMovie + " -an", 50), {"a.ts", kBroadcast, 48}}) {
        SCOPED_TRACE(name);
        group.RemoveAllAssets();
        const KavelAsset& item = Add(name, coding);
        user::Do({stall, Open(), user::Await(isIndexing), isRead, Press("IdxC"), user::Release()});
        EXPECT_FALSE(item.GetMovie());
        disk.reset();
        user::Do({Open(), Sees(first), user::Key(kKeyEscape)});
    }
    group.RemoveAllAssets();
    Add("a.mp4", kMovie);
    user::Do({stall, Open(), user::Await([this] { return Find("PLAY").IsVisible(); }), isRead,
              user::Answer("OK"), user::Key(kKeyEscape)});  // the person is told why nothing moves
    disk.reset();
    group.RemoveAllAssets();
    Add("a.ts", kBroadcast + " -b:v 8M -vf noise=alls=60:allf=t");  // more than is read ahead
    Add("b.ts", kBroadcast);
    user::Do({Open(), Sees(48), user::Key(kKeyDown), Sees(148), user::Key(kKeyUp), Sees(48), stall,
              user::Key(' '), isRead, user::Key(kKeyRight), user::Key(kKeyDown), user::Answer("OK"),
              user::Await([&] { return Clips().IsRowSelected(1); }), user::Key(kKeyEscape)});
    group.RemoveAllAssets();
}

TEST_F(PreviewTest, EscapeAndQuitCloseItWhileItIsStillOpening) {
    const user::Step quit = [] { platform::ProcessCommand(kCommandQuit); };
    for (const auto& [name, coding] : {std::pair("a.mp4", kMovie), {"a.mkv", kMovie}, {"a.ts", kBroadcast}}) {
        SCOPED_TRACE(name);
        group.RemoveAllAssets();
        Add(name, coding);
        for (const user::Step& close : {user::Key(kKeyEscape), quit}) {
            user::Do({Open(), close});
            EXPECT_TRUE(Find("WRAP").IsVisible());
        }
        RunEventLoopForSeconds(0.6);  // until all pictures that slide have come to rest
        EXPECT_TRUE(Find("Foot").IsVisible());
    }
    group.RemoveAllAssets();
}

TEST_F(PreviewTest, ItsMenusWorkWhileItIsStillOpening) {
    std::ofstream(folder / "a.srt") << "1\n00:00:00,000 --> 00:00:04,000\nHello\n";
    KavelAsset& item = Add("a.mp4", kMovie);
    item.SelectSubtitle(-1);
    user::Do({Open(), user::Await([this] { return bool(Find("PLAY")); }),
              [this] {
                  EXPECT_FALSE(Find("PLAY").IsVisible());
                  platform::ProcessCommand(kCommandFirstSubtitle);
              },
              Sees(50), user::Key(kKeyEscape)});
    EXPECT_EQ(item.GetSelectedSubtitle(), 0);
}

TEST_F(PreviewTest, IndexingCanBeCancelled) {
    KavelAsset& item = Add("a.ts", kBroadcast);
    const StSuspendPeriodicals takesForEver;
    user::Do({Open(), user::Await([&] { return Find("IdxO").IsVisible() && Find("IdxP").HasFocus(); }),
              Press("IdxC"), user::Release()});
    EXPECT_FALSE(item.IsSourceIndexed());
    EXPECT_TRUE(Find("WRAP").IsVisible());
}

}  // namespace
