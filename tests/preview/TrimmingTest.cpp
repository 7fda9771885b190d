// A person trims a film in the real program, and the result is judged by the numbers in its frames.
#include "support/RunningKavel.h"
#include "support/WatchedPlayer.h"

namespace {

constexpr int kFrames = 250;

/// A steady tone first, German beeps second, and a white box as the subtitle of every second.
std::string MakeSource(const TestDesktop& desktop, const std::string& name, const std::string& coding) {
    MakeBusyNumberedClip(desktop / "plain.mpg", "-target pal-dvd -aspect 4:3 -b:v 2M", kFrames / 25, "25",
                         720, 576);
    RunFFmpeg("-f lavfi -i color=white:size=120x40,format=rgb24 -frames:v 1 " + Quoted(desktop / "box.png"));
    std::ofstream list(desktop / "list.xml");
    list << "<subpictures format='PAL'><stream>";
    for (int second = 0; second < kFrames / 25; ++second)
        list << "<spu start='0:00:0" << second << ".1' end='0:00:0" << second
             << ".9' image='box.png' xoffset='300' yoffset='480'/>";
    list << "</stream></subpictures>" << std::flush;
    RunCommand("cd " + Quoted(desktop / "") + " && spumux -m dvd list.xml < plain.mpg > box.mpg");
    RunFFmpeg("-probesize 50M -analyzeduration 50M -i " + Quoted(desktop / "box.mpg") +
              " -f lavfi -i sine=d=10 " +
              "-map 0:v -map 1:a -map 0:a -map 0:s -metadata:s:a:1 language=deu -metadata:s:s language=fra " +
              coding + " " + Quoted(desktop / name));
    return desktop / name;
}

void OpenPreview(TestDesktop& desktop) {
    desktop.MoveMouse(desktop.Find("list item", "").frame.GetOrigin() + platform::Point{74, 40});
    desktop.Click(desktop.Find("push button", "Preview and Cut"));
}

class Trimming : public testing::TestWithParam<std::pair<const char*, const char*>> {};

TEST_P(Trimming, CutsExactlyTheFramesThatWereShown) {
    RunningKavel desktop;
    desktop.Agree();
    const std::string source = MakeSource(desktop, GetParam().first, GetParam().second);
    Process& kavel = desktop.Launch(Quoted(source));
    OpenPreview(desktop);
    const Control markButton = desktop.Find("push button", "Mark a Cut");
    const platform::Rect timeLine = desktop.Find("slider", "").frame;
    const NumberOnScreen screen(desktop);

    const auto showsSubtitle = [&] {  // over the blue bar
        return (desktop.GetScreen().At({timeLine.GetCenter().x + 15, timeLine.y - 50}) & 0xC0C0C0) ==
               0xC0C0C0;
    };
    const auto choose = [&](const std::string& menu, const std::string& language) {
        desktop.Click(desktop.Find("menu item", menu));
        std::optional<Control> track;
        ASSERT_TRUE(Eventually([&] {
            for (const Control& control : desktop.ListControls())
                if (control.name.starts_with(language)) track = control;
            return track.has_value();
        }));
        desktop.Click(*track);
    };
    choose("Sound", "German");
    EXPECT_FALSE(showsSubtitle());
    choose("Subtitles", "French");
    desktop.Click(desktop.Find("push button", "Play"));
    EXPECT_TRUE(Eventually([&] { return showsSubtitle() && screen.Get() > 55; }));
    if (const auto pause = desktop.Look("push button", "Pause")) desktop.Click(*pause);
    desktop.Find("push button", "Play");

    // The time line's own label says when the screen has caught up with it.
    const auto getShownFrame = [&] {
        int frame = -1;
        EXPECT_TRUE(Eventually([&] {
            const std::string label = desktop.Find("slider", "").name;  // …SS.FF
            frame =
                std::stoi(label.substr(label.size() - 5, 2)) * 25 + std::stoi(label.substr(label.size() - 2));
            return screen.Get() == frame;
        })) << frame
            << " is told, " << screen.Get() << " is shown";
        return frame;
    };
    const auto step = [&] {
        const int before = getShownFrame();
        desktop.Keys("Right");
        EXPECT_TRUE(Eventually([&] { return screen.Get() > before; }));
    };
    const auto at = [&](double frame, double y) {
        return platform::Point{timeLine.x + 12 + (timeLine.width - 25) * frame / kFrames, timeLine.y + y};
    };
    const auto dragPlayhead = [&](int from, int to) {
        desktop.Drag(at(from, 6), at(to + 0.5, 6));
        EXPECT_TRUE(Eventually([&] { return screen.Get() <= to && screen.Get() > to - 16; })) << screen.Get();
    };

    // One cut is widened with the keys, the other with the mouse.
    dragPlayhead(240, 33);
    step();
    const int firstStart = getShownFrame();
    desktop.Click(markButton);
    for (int i = 0; i < 3; ++i) step();
    const int firstEnd = getShownFrame();
    dragPlayhead(240, 160);
    const int secondStart = getShownFrame();
    desktop.Click(markButton);
    desktop.Drag(at(secondStart, 27) + platform::Point{6, 0}, at(210, 27));
    EXPECT_TRUE(Eventually([&] { return screen.Get() > 190; }));
    const int secondEnd = getShownFrame();

    // The cuts aren't given up without a question.
    desktop.Keys("ctrl+q");
    desktop.Find("label", "Discard your changes?");
    desktop.Click(desktop.Find("push button", "Cancel"));
    desktop.Click(desktop.Find("push button", "Convert"));
    desktop.Find("label", "The result is in “Videos”.");
    desktop.Keys("ctrl+q");
    EXPECT_EQ(kavel.WaitForEnd(), 0) << kavel.GetOutput();

    const std::string result = std::filesystem::directory_iterator(desktop / "Videos")->path();
    std::vector<int> kept = Count(0, kFrames);
    std::erase_if(kept, [&](int frame) {
        return (frame >= firstStart && frame < firstEnd) || (frame >= secondStart && frame < secondEnd);
    });
    EXPECT_EQ(ReadNumbers(result, "crop=h=ih/16:y=ih/20"), kept);
    EXPECT_GT(ReadBeeps(result).size(), 4u);
}

INSTANTIATE_TEST_SUITE_P(
    Sources, Trimming,
    testing::Values(std::pair("film.mp4", "-c:v libx264 -preset veryfast -c:a aac -c:s copy"),
                    std::pair("film.ts", "-c:v mpeg2video -b:v 2M -g 12 -bf 2 -c:a mp2 -c:s dvbsub")),
    [](const auto& info) { return std::string(info.param.first + 5); });

TEST(Indexing, EndsAtOnceWhenThePersonQuits) {
    RunningKavel desktop;
    desktop.Agree();
    // A recorder has reserved room and never filled it: reading through that would take many minutes.
    const std::string source = MakeNumberedClip(desktop / "film.ts", "-c:v mpeg2video -c:a mp2");
    std::filesystem::resize_file(source, 1'000'000'000'000);
    Process& kavel = desktop.Launch(Quoted(source));
    OpenPreview(desktop);
    desktop.Find("label", "Getting the film ready…");
    EXPECT_EQ(desktop.Call("Quit"), std::to_string(kErrBusy));
    desktop.Keys("ctrl+q");
    EXPECT_EQ(kavel.WaitForEnd(), 0) << kavel.GetOutput();
}

TEST(DiscPreview, SubtitlesHaveTheColorsOfTheirTitle) {
    RunningKavel desktop;
    desktop.Agree();
    RunFFmpeg("-f lavfi -i color=black:size=720x576:duration=3 -target pal-dvd " +
              Quoted(desktop / "plain.mpg"));
    RunFFmpeg("-f lavfi -i color=yellow:size=200x60,format=rgb24 -frames:v 1 " + Quoted(desktop / "box.png"));
    std::ofstream(desktop / "list.xml")
        << "<subpictures format='PAL'><stream><spu start='0:00:00.2' end='0:00:02.9' image='box.png' "
           "xoffset='260' yoffset='460'/></stream></subpictures>";
    std::ofstream(desktop / "disc.xml")
        << "<dvdauthor><vmgm/><titleset><titles><video format='pal'/><subpicture lang='fr'/>"
           "<pgc><vob file='box.mpg'/></pgc></titles></titleset></dvdauthor>";
    RunCommand(
        "cd " + Quoted(desktop / "") +
        " && spumux -m dvd list.xml < plain.mpg > box.mpg && VIDEO_FORMAT=PAL dvdauthor -o disc -x disc.xml");
    desktop.Launch(Quoted(desktop / "disc/VIDEO_TS/VTS_01_1.VOB"));
    OpenPreview(desktop);
    const platform::Rect timeLine = desktop.Find("slider", "").frame;
    desktop.Keys("alt+s");
    desktop.Click(desktop.Find("", "French, DVD Subtitle"));
    EXPECT_TRUE(Eventually([&] {
        if (const auto play = desktop.Look("push button", "Play")) desktop.Click(*play);
        const uint32_t color = desktop.GetScreen().At({timeLine.GetCenter().x, timeLine.y - 55});
        return (color & 0xC0C0C0) == 0xC0C000;
    }));
}

}  // namespace
