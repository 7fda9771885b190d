// A person's tasks, done to the real program with real clicks, keys and drops; foreign tools judge the
// results.
#include "support/RunningKavel.h"
#include "support/Servers.h"

#include <gmock/gmock.h>

using platform::Point;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class Person : public testing::Test {
protected:
    std::string MakeFilm(const std::string& name, double seconds) const {
        // Grey, since the desktop finds the source of a drag by its color.
        return MakeClip(desktop / name, "-vf hue=s=0 -c:v libx264 -preset ultrafast -c:a aac", seconds);
    }
    /// Fifty minutes, of which no machine converts much before the test stops it.
    std::string MakeEndlessFilm() const {
        RunFFmpeg("-f lavfi -i testsrc2=size=1280x720:rate=5:duration=2 -preset ultrafast -crf 51 " +
                  Quoted(desktop / "piece.mp4"));
        RunFFmpeg("-stream_loop 1500 -i " + Quoted(desktop / "piece.mp4") + " -c copy " +
                  Quoted(desktop / "endless.mp4"));
        return desktop / "endless.mp4";
    }

    /// A new window has its final place only once the desktop has made it the active one.
    void Click(const std::string& role, const std::string& name) {
        Control control;
        ASSERT_TRUE(Eventually([&] {
            control = desktop.Find(role, name);
            return control.Is("active") || role == "menu item";
        })) << name;
        desktop.Click(control);
    }
    void Press(const std::string& button) { Click("push button", button); }
    void Fill(const std::string& field, const std::string& text) {
        Click("text", field);
        desktop.Keys("ctrl+a");
        desktop.Type(text);
    }
    void WaitUntilGone(const std::string& role, const std::string& name) {
        ASSERT_TRUE(Eventually([&] { return !desktop.Look(role, name); })) << name;
    }

    /// Waits for rows of these names, with their controls.
    std::vector<Control> ExpectRows(const std::vector<std::string>& names) {
        std::vector<Control> rows;
        std::vector<std::string> shown;
        const bool hasCome = Eventually([&] {
            shown.clear();
            for (const Control& row : rows = desktop.ListControls("list item"))
                shown.push_back(row.name.substr(0, row.name.find(',')));
            return shown == names &&
                   desktop.ListControls("push button", "Remove from List").size() == names.size();
        });
        if (!hasCome) throw std::runtime_error("the rows are " + testing::PrintToString(shown));
        return rows;
    }
    void ChooseFormat(size_t row, const std::string& format) {
        desktop.Click(desktop.ListControls("combo box").at(row));
        Click("menu item", format);
        WaitUntilGone("menu item", format);
    }

    /// What a screen reader says when it is asked where the keys go.
    std::string GetFocus() {
        std::string name = "nothing";
        for (const Control& control : desktop.ListControls())
            if (control.Is("focused")) name = control.name;
        return name;
    }
    void ExpectFocus(const std::string& name) {
        EXPECT_TRUE(Eventually([&] { return GetFocus() == name; })) << GetFocus() << ", not " << name;
    }
    /// One stop after the other: a Tab that the program hasn't taken yet would lead on from the one looked
    /// for.
    void TabTo(const std::string& name) {
        std::string focus = GetFocus();
        for (int stops = 0; focus != name; ++stops) {
            ASSERT_LT(stops, 20) << name;
            ASSERT_THAT(focus, testing::Not(testing::AnyOf("", "nothing")));
            desktop.Keys("Tab");
            const std::string last = focus;
            ASSERT_TRUE(Eventually([&] { return (focus = GetFocus()) != last && focus != "nothing"; }))
                << last;
        }
    }

    std::vector<std::string> ListResults() const {
        std::vector<std::string> names;
        for (const auto& file : std::filesystem::directory_iterator(desktop / "Videos"))
            names.push_back(file.path().filename());
        std::ranges::sort(names);
        return names;
    }
    static double GetDuration(const std::string& path) {
        return std::stod(Probe(path, "-show_format").at(0).at("duration"));
    }
    static std::string GetWidth(const std::string& path) {
        return Probe(path, "-select_streams V -show_streams").at(0).at("width");
    }
    static std::string GetEncoder(const std::string& path) {
        const std::vector<uint8_t> film = ReadWholeFile(path);
        return std::string(film.begin(), film.end()).find("subme=7") == std::string::npos ? "fast"
                                                                                          : "thorough";
    }
    std::vector<uint32_t> GetPixels(const platform::Rect& area) const {
        const TestDesktop::Screen screen = desktop.GetScreen();
        std::vector<uint32_t> pixels;
        for (double y = area.y; y < area.GetBottom(); ++y) {
            for (double x = area.x; x < area.GetRight(); ++x) pixels.push_back(screen.At({x, y}));
        }
        return pixels;
    }

    RunningKavel desktop;
};

}  // namespace

TEST_F(Person, StartsDropsArrangesDescribesAndJoins) {
    Process& kavel = desktop.Launch();
    for (const char* key : {"Escape", "alt+F4"}) {
        Press("Continue");
        ExpectFocus("Accept");
        desktop.Keys(key);
        WaitUntilGone("push button", "Accept");
    }
    Press("Continue");
    Press("Accept");
    std::ofstream(desktop / "notes.txt") << "no film";
    EXPECT_TRUE(desktop.DropFiles({MakeFilm("one.mp4", 1), MakeFilm("two ü 100%.mkv", 2),
                                   desktop / "notes.txt", MakeFilm("three.ts", 3)},
                                  desktop.Find("list", "Films").frame.GetCenter()));
    desktop.Find("label", "“notes.txt” is not a film that Kavel can read");
    Press("OK");
    std::vector<Control> rows = ExpectRows({"one", "two ü 100%", "three"});

    const Point name{200, 27}, gap{400, 60};
    desktop.Click(rows[0].frame.GetOrigin() + name, 1, 2);
    desktop.Find("text", "");
    desktop.Type("first");
    desktop.Keys("Return");
    ExpectRows({"first", "two ü 100%", "three"});
    desktop.Drag(rows[2].frame.GetOrigin() + gap, rows[0].frame.GetOrigin() + Point{400, 10});
    ExpectRows({"three", "first", "two ü 100%"});
    desktop.Click(desktop.ListControls("push button", "Remove from List").at(1));
    Press("Discard");  // its new name
    ExpectRows({"three", "two ü 100%"});
    ChooseFormat(0, "iPod Standard");

    // Before the button on the picture has faded in.
    desktop.Click(rows[0].frame.GetOrigin() + Point{74, 40});
    Press("Done");
    WaitUntilGone("push button", "Done");

    desktop.Click(desktop.ListControls("push button", "Info").at(0));
    Fill("Title:", "Harbour");
    RunFFmpeg("-f lavfi -i color=lime:s=320x180 -frames:v 1 " + Quoted(desktop / "cover.png"));
    EXPECT_TRUE(desktop.DropFiles({desktop / "cover.png"}, desktop.Find("", "Cover").frame.GetCenter()));
    desktop.Click(desktop.Find("text", "Title:"));
    desktop.Keys("ctrl+w");
    WaitUntilGone("text", "Title:");
    ExpectRows({"Harbour", "two ü 100%"});

    Press("Separate films");
    desktop.Find("push button", "Join into one");
    Press("Convert");
    desktop.Find("label", "The result is in “Videos”.");
    desktop.Keys("ctrl+q");
    EXPECT_EQ(kavel.WaitForEnd(), 0) << kavel.GetOutput();

    ASSERT_THAT(ListResults(), ElementsAre("Harbour.mp4"));
    const std::string result = desktop / "Videos/Harbour.mp4";
    EXPECT_NEAR(GetDuration(result), 5, 0.15);
    EXPECT_EQ(Probe(result, "-select_streams V -show_streams").at(0).at("profile"), "Constrained Baseline");
    EXPECT_EQ(
        desktop.Run(kPython +
                    " -c \"import mutagen, sys; tags = mutagen.File(sys.argv[1]); print(tags['\\xa9nam'][0]);"
                    "open(sys.argv[2], 'wb').write(tags['covr'][0])\" " +
                    Quoted(result) + " " + Quoted(desktop / "found.jpg")),
        "Harbour\n");
    const std::string color = RunCommand("ffmpeg -v error -i " + Quoted(desktop / "found.jpg") +
                                         " -vf format=rgb24,crop=1:1 -f rawvideo -");
    ASSERT_EQ(color.size(), 3u);
    EXPECT_TRUE(uint8_t(color[0]) < 60 && uint8_t(color[1]) > 200 && uint8_t(color[2]) < 60);
}

TEST_F(Person, MakesAFormatThatUploadsAndFindsItAfterARestart) {
    const ScratchFolder serverFolder;
    std::filesystem::create_directories(serverFolder / "served/my films");
    const Server server(kFTPServer, serverFolder);
    desktop.Agree();
    const std::string film = Quoted(MakeFilm("film.mp4", 1));
    Process& first = desktop.Launch(film);
    ExpectRows({"film"});
    ChooseFormat(0, "Custom…");
    Fill("Name:", "Archive");
    Fill("Width", "160");
    desktop.Click(desktop.ListControls("combo box").back());
    Click("menu item", "FTP server");
    Fill("Server:", "127.0.0.1");
    Fill("Port:", std::to_string(server.port));
    Fill("Folder:", "my films");
    Fill("User name:", "anonymous");
    desktop.Click(desktop.Find("password text", "Password:"));
    desktop.Type("guest");
    Press("Save");
    desktop.Find("label", "Choose password for new keyring");
    desktop.Keys("Escape");
    desktop.Find("label", "The password was not saved");
    Press("OK");
    ExpectFocus("Password:");
    desktop.Keys("ctrl+a BackSpace");
    Press("Save");
    WaitUntilGone("text", "Name:");
    for (const char* item : {"Program", "Encoder", "Fast"}) Click("menu item", item);
    WaitUntilGone("menu item", "Fast");
    desktop.Keys("ctrl+q");
    EXPECT_EQ(first.WaitForEnd(), 0) << first.GetOutput();

    desktop.Launch();
    desktop.Find("list", "Films");
    EXPECT_EQ(desktop.Launch("unplugged/gone.mp4").WaitForEnd(), 0);  // hands it to the running window
    desktop.Find("label", "“gone.mp4” could not be opened");
    Press("OK");
    EXPECT_EQ(desktop.Launch(film).WaitForEnd(), 0);
    ExpectRows({"film"});
    desktop.Keys("Return");
    desktop.Find("label", "The result is in “Videos”.");
    EXPECT_EQ(GetWidth(desktop / "Videos/film.mp4"), "160");
    EXPECT_EQ(GetEncoder(desktop / "Videos/film.mp4"), "fast");
    EXPECT_EQ(ReadWholeFile(serverFolder / "served/my films/film.mp4"),
              ReadWholeFile(desktop / "Videos/film.mp4"));

    // A keyring's question holds keyboard and mouse. A stop takes it away.
    desktop.Run(R"(printf secret | gnome-keyring-daemon --replace --unlock --components=secrets >/dev/null
        printf 1 | secret-tool store --label=1 protocol ftp server 127.0.0.1 user anonymous
        dbus-send --print-reply --dest=org.freedesktop.secrets /org/freedesktop/secrets \
            org.freedesktop.Secret.Service.Lock array:objpath:/org/freedesktop/secrets/collection/login)");
    EXPECT_EQ(desktop.Launch(film).WaitForEnd(), 0);
    ExpectRows({"film"});
    desktop.Keys("Return");
    desktop.Find("dialog", "Unlock Login Keyring");
    EXPECT_EQ(desktop.Call("StopEncoding"), "0");
    WaitUntilGone("dialog", "Unlock Login Keyring");
}

TEST_F(Person, WatchesStopsAndQuitsARun) {
    desktop.Agree();
    Process& kavel = desktop.Launch(Quoted(MakeEndlessFilm()));
    const platform::Rect row = ExpectRows({"endless"}).at(0).frame;
    const platform::Rect gauge{row.x + 20, row.y - 96, 88, 88};
    const std::vector<uint32_t> restingGauge = GetPixels(gauge);
    const auto startAndWaitForFigures = [&] {
        Press("Convert");
        desktop.Find("push button", "Stop");
        EXPECT_TRUE(Eventually([&] {
            const std::vector<Control> labels = desktop.ListControls("label");
            return std::ranges::any_of(labels,
                                       [](const Control& label) { return label.name.ends_with(" left"); });
        }));
    };
    startAndWaitForFigures();
    EXPECT_NE(GetPixels(gauge), restingGauge);
    EXPECT_THAT(desktop.Find("list item", "").name, testing::Not(HasSubstr("00:00:00")));
    for (const platform::Rect& area : {platform::Rect{row.x + 24, row.y + 42 + 12, 100, 56},
                                       platform::Rect{row.x + 140, row.y + 42 + 42, 100, 16}}) {
        const std::vector<uint32_t> before = GetPixels(area);  // the live picture, and the time that is done
        EXPECT_TRUE(Eventually([&] { return GetPixels(area) != before; }));
    }
    Press("Stop");
    ExpectRows({"endless"});
    EXPECT_THAT(ListResults(), ElementsAre());

    startAndWaitForFigures();
    desktop.Run("xdotool keydown shift");
    Press("Stop");
    ExpectRows({"endless"});
    desktop.Run("xdotool keyup shift");
    ASSERT_THAT(ListResults(), ElementsAre("endless.mp4"));
    EXPECT_GT(GetDuration(desktop / "Videos/endless.mp4"), 0.1);

    Press("Convert");
    desktop.Find("push button", "Stop");
    desktop.Keys("ctrl+q");
    Press("Keep Converting");
    WaitUntilGone("push button", "Keep Converting");
    EXPECT_EQ(desktop.Get("IsEncoding"), "true");
    desktop.Keys("alt+F4");
    Press("Stop and Quit");
    EXPECT_EQ(kavel.WaitForEnd(), 0) << kavel.GetOutput();
    EXPECT_THAT(ListResults(), ElementsAre("endless.mp4"));
}

TEST_F(Person, WorksTheListByKeyboardAndLosesNeitherFocusNorNames) {
    desktop.Agree();
    Process& kavel = desktop.Launch(Quoted(MakeFilm("one.mp4", 1)) + " " + Quoted(MakeFilm("two.mp4", 1)));
    ExpectRows({"one", "two"});
    ExpectFocus("Films");
    desktop.Keys("Tab");
    ExpectFocus("Add Films…");  // without a selection no row is in the way
    desktop.Keys("space");
    desktop.Find("push button", "Cancel");
    desktop.Keys("Escape");
    ExpectFocus("Add Films…");
    desktop.Keys("shift+Tab");
    desktop.Keys("Down");
    for (const char* control : {"Format", "Info", "Remove from List"}) TabTo(control);
    desktop.Keys("shift+Tab shift+Tab shift+Tab");
    ExpectFocus("Films");
    desktop.Keys("F2");
    desktop.Type("Renamed");
    desktop.Keys("Return");
    ExpectRows({"Renamed", "two"});
    ExpectFocus("Films");

    desktop.Keys("ctrl+i");
    ExpectFocus("Title:");
    EXPECT_EQ(desktop.Find("text", "Title:").text, "Renamed");
    EXPECT_TRUE(desktop.DropText("A walk", desktop.Find("text", "Description:").frame.GetCenter()));
    EXPECT_TRUE(Eventually([&] { return desktop.Find("text", "Description:").text == "A walk"; }));
    ExpectFocus("Description:");
    desktop.Keys("Escape");
    WaitUntilGone("text", "Title:");
    ExpectFocus("Films");

    for (const char* key : {"Delete", "ctrl+q", "ctrl+w"}) {
        desktop.Keys(key);
        desktop.Find("label", "Discard your changes?");
        ExpectFocus("Cancel");
        desktop.Keys("Escape");
        WaitUntilGone("push button", "Discard");
        ExpectFocus("Films");
    }
    ExpectRows({"Renamed", "two"});

    TabTo("Convert");
    desktop.Keys("space");
    desktop.Find("label", "The results are in “Videos”.");
    ExpectFocus("Films");
    desktop.Keys("ctrl+q");
    EXPECT_EQ(kavel.WaitForEnd(), 0) << kavel.GetOutput();
    ASSERT_THAT(ListResults(), ElementsAre("Renamed.mp4", "two.mp4"));
    EXPECT_EQ(desktop.Run(kPython +
                          " -c \"import mutagen, sys; tags = mutagen.File(sys.argv[1]); print(*(tags[key][0] "
                          "for key in ('\\xa9nam', 'tvsh', 'desc')), sep='|')\" " +
                          Quoted(desktop / "Videos/Renamed.mp4")),
              "Renamed|Renamed|A walk\n");
}

TEST_F(Person, StaysWithTheRunAndSeesWhereARowWillGo) {
    // The screen that the window was on is gone.
    desktop.Agree("<key>KavelMainWindow position</key><string>{2000, 300}</string>");
    const std::string film = MakeFilm("one.mp4", 1);
    desktop.Launch(Quoted(film) + " " + Quoted(MakeEndlessFilm()));
    std::vector<Control> rows = ExpectRows({"one", "endless"});
    const platform::Rect convert = desktop.Find("push button", "Convert").frame;
    EXPECT_TRUE((platform::Rect{0, 0, 1400, 900}.Contains({convert.GetRight(), convert.GetBottom()})));

    const Point from = rows[0].frame.GetOrigin() + Point{400, 10},
                to = rows[1].frame.GetOrigin() + Point{400, 70};
    desktop.MoveMouse(from);
    desktop.Run("xdotool mousedown 1");
    for (const double part : {0.5, 0.9, 1.0}) desktop.MoveMouse({from.x, from.y + (to.y - from.y) * part});
    const Point line{rows[1].frame.x + 700, rows[1].frame.GetBottom() - 1};
    EXPECT_TRUE(Eventually([&] { return (desktop.GetScreen().At(line) & 0xFF) > 200; })) << "no line";
    desktop.Run("xdotool mouseup 1");
    ExpectRows({"endless", "one"});

    TabTo("Convert");
    desktop.Keys("space");
    desktop.Find("push button", "Stop");
    ExpectFocus("Films");
    desktop.Keys("space");
    EXPECT_EQ(desktop.Launch(Quoted(film)).WaitForEnd(), 0);
    desktop.Find("label", "“one.mp4” is added after the conversion.");
    EXPECT_TRUE(desktop.DropFiles({film}, desktop.Find("list", "Films").frame.GetCenter()));
    desktop.Find("label", "2 more are added after the conversion.");
    for (const char* key : {"Escape", "alt+F4"}) {
        desktop.Keys("ctrl+q");
        ExpectFocus("Keep Converting");
        desktop.Keys(key);
        WaitUntilGone("push button", "Keep Converting");
        EXPECT_EQ(desktop.Get("IsEncoding"), "true");
    }
    desktop.Keys("ctrl+period");
    ExpectRows({"endless", "one", "one", "one"});
    ExpectFocus("Convert");
}

TEST_F(Person, LogsOutDuringARun) {
    desktop.Agree("<key>KeepIncompleteFilesWhenEncodeIsCanceled</key><true/>");
    const std::string torn = MakeFilm("torn.mp4", 4), endless = MakeEndlessFilm();
    Process& kavel = desktop.Launch(Quoted(torn) + " " + Quoted(endless));
    ExpectRows({"torn", "endless"});
    std::filesystem::remove(torn);
    Press("Convert");
    desktop.Find("label", "Converting: 00:50:06 in all");
    desktop.Find("label", "min left");
    kill(kavel.GetID(), SIGTERM);
    EXPECT_EQ(kavel.WaitForEnd(), 128 + SIGTERM);
    EXPECT_THAT(kavel.GetOutput(), HasSubstr("“torn” could not be converted"));
    EXPECT_THAT(ListResults(), ElementsAre("endless.mp4"));
}

TEST_F(Person, ConvertsByScript) {
    desktop.Agree("<key>Encoder</key><integer>" + std::to_string(FourCC("TcQT")) + "</integer>");
    Process& kavel = desktop.Launch();
    ASSERT_TRUE(Eventually([&] { return desktop.Get("IsEncoding") == "false"; }));
    EXPECT_EQ(desktop.Get("BuildNumber"), std::to_string(GetBuildNumber()));
    EXPECT_THAT(desktop.Run("dbus-send --print-reply --dest=com.ostrev.Kavel /com/ostrev/Kavel "
                            "org.freedesktop.DBus.Introspectable.Introspect"),
                HasSubstr("customName"));
    EXPECT_EQ(desktop.Call("SetEncoder", "string:HW"), "0");
    EXPECT_EQ(desktop.Get("HasEncoder"), "false");
    EXPECT_EQ(desktop.Call("SetEncoder", "string:MC"), "0");

    const std::string out = desktop / "out", films = desktop / "films";
    std::filesystem::create_directory(out);
    std::filesystem::create_directory(films);
    const std::string film = MakeFilm("films/film.mp4", 2);
    std::filesystem::copy(film, films + "/more.mp4");
    std::ofstream(desktop / "notes.txt") << "no film";
    EXPECT_EQ(desktop.AddFile("film.mp4"), "-50");
    EXPECT_EQ(desktop.AddFile(film, out, "None"), "-50");
    EXPECT_EQ(desktop.AddFile(film, desktop / "gone"), "-50");
    EXPECT_EQ(desktop.AddFile(film, desktop / "gone/film.mp4"), "-50");
    EXPECT_EQ(
        desktop.Call("AddFile", "string:" + Quoted(film) + " string: string:Cust string:gone boolean:false"),
        "-50");
    EXPECT_EQ(desktop.Call("StartEncoding", "boolean:true"), "-1728") << "all were refused";
    EXPECT_EQ(desktop.Call("StopEncoding"), "-1728");
    EXPECT_EQ(desktop.AddFile("file://" + films, out, "PspH"), "0");
    EXPECT_EQ(desktop.AddFile(desktop / "notes.txt", "", "H720"),
              "-208");  // and the row before keeps its format
    EXPECT_EQ(desktop.AddFile(film, out + "/By another name.mp4", "PspH"), "0");
    EXPECT_EQ(desktop.AddFile(MakeEndlessFilm(), out, "H720"), "0");
    EXPECT_EQ(desktop.Call("StartEncoding", "boolean:true"), "0");
    for (const std::string& refused :
         {desktop.Call("StartEncoding", "boolean:true"), desktop.Call("ClearList"), desktop.AddFile(film),
          desktop.Call("Quit")})
        EXPECT_EQ(refused, "-47");
    desktop.Find("label", "Converting: 00:50:08 in all");
    EXPECT_EQ(desktop.Call("StopEncoding"), "0");
    ASSERT_TRUE(Eventually([&] { return desktop.Get("IsEncoding") == "false"; }));
    EXPECT_EQ(desktop.Get("LastError"), "-128");
    EXPECT_EQ(GetEncoder(out + "/film.mp4"), "thorough") << "the menu's choice is the person's";
    for (const char* name : {"/film.mp4", "/more.mp4", "/By another name.mp4"}) {
        EXPECT_NEAR(GetDuration(out + name), 2, 0.1);
        EXPECT_EQ(Probe(out + name, "-select_streams V -show_streams").at(0).at("profile"), "Main");
    }

    // Whoever keeps the properties' values is told of new ones.
    Process& listener = desktop.Start("stdbuf -oL dbus-monitor");
    ASSERT_TRUE(Eventually([&] {
        desktop.Get("Version");
        return listener.GetOutput().find("member=Get") != std::string::npos;
    }));
    std::filesystem::remove(desktop / "endless.mp4");
    EXPECT_EQ(desktop.Call("StartEncoding", "boolean:true"), "0");
    ASSERT_TRUE(Eventually([&] { return desktop.Get("IsEncoding") == "false"; }));
    EXPECT_EQ(desktop.Get("LastError"), "-43");
    EXPECT_TRUE(listener.WaitForOutput("int32 -43")) << listener.GetOutput();
    EXPECT_TRUE(listener.WaitForOutput("boolean false")) << listener.GetOutput();
    EXPECT_TRUE(listener.WaitForOutput("member=Inhibit")) << "the computer may go to sleep during a run";
    EXPECT_EQ(desktop.Call("ClearList"), "0");

    // Sound that nobody decodes is told on standard error, and no alert stands in the next call's way.
    RunFFmpeg("-i " + Quoted(film) + " -c:v copy -c:a libopus " + Quoted(desktop / "opus.ts"));
    EXPECT_EQ(desktop.AddFile(desktop / "opus.ts"), "0");
    EXPECT_TRUE(kavel.WaitForOutput("opus.ts"));
    EXPECT_EQ(desktop.AddFile(film, out), "0");
    std::filesystem::remove_all(out);
    EXPECT_EQ(desktop.Call("StartEncoding", "boolean:true"), "0");
    ASSERT_TRUE(Eventually([&] { return desktop.Get("IsEncoding") == "false"; }));
    EXPECT_EQ(desktop.Call("ClearList"), "0");
    EXPECT_EQ(desktop.Call("Quit"), "0");
    EXPECT_EQ(kavel.WaitForEnd(), 0) << kavel.GetOutput();
}

TEST_F(Person, ChoosesAFilmInAGermanDialog) {
    desktop.Agree();
    const std::string film = MakeFilm("film.mp4", 1);
    desktop.Launch("", "LC_ALL=de_DE.UTF-8 LANGUAGE=");
    Press("Hinzufügen");
    desktop.Find("push button", "Abbrechen");
    Fill("Dateiname:", film);
    desktop.Keys("Return");
    desktop.Find("label", "Bereit zum Umwandeln.");
}

TEST_F(Person, StartsOnAPoorDesktop) {
    Process& blind = desktop.Launch("", "DISPLAY= QT_QPA_PLATFORM=");
    EXPECT_EQ(blind.WaitForEnd(), 1);
    EXPECT_THAT(blind.GetOutput(), HasSubstr("kavel-convert"));

    // Broken preferences count as none; who doesn't agree gets no window.
    desktop.Agree("<key>");
    Process& refusing = desktop.Launch();
    Press("Cancel");
    EXPECT_EQ(refusing.WaitForEnd(), 0) << refusing.GetOutput();

    // Letters too large for the screen become smaller, so that the window's buttons lie on it.
    desktop.Agree();
    Process& large = desktop.Launch("", "QT_SCALE_FACTOR=4");
    desktop.Find("push button", "Add Films…");
    const std::string width = "xdotool getactivewindow getwindowgeometry --shell | sed -n s/WIDTH=//p";
    EXPECT_TRUE(Eventually([&] { return std::atoi(desktop.Run(width).c_str()) >= 800; }));
    EXPECT_LE(std::stoi(desktop.Run(width)), 1400);
    EXPECT_EQ(desktop.Call("Quit"), "0");
    EXPECT_EQ(large.WaitForEnd(), 0) << large.GetOutput();

    // On a small screen the window is narrower, and nothing smaller than the toolkit can draw it.
    Process& screen = desktop.Start("Xvfb -displayfd 1 -screen 0 768x1366x24 -nolisten tcp 2>/dev/null");
    ASSERT_TRUE(screen.WaitForOutput("\n"));
    const std::string display = "DISPLAY=:" + std::to_string(std::stoi(screen.GetOutput())) + " ";
    Process& narrow = desktop.Launch("", display);
    EXPECT_THAT(
        desktop.Run(display + "xdotool search --sync --onlyvisible --name '^Kavel$' getwindowgeometry"),
        HasSubstr("Geometry: 768x540"));
    EXPECT_EQ(desktop.Call("Quit"), "0");
    EXPECT_EQ(narrow.WaitForEnd(), 0) << narrow.GetOutput();

    // Without a bus there is no keyring either, and no screen reader: keys and files must do. One that never
    // answers counts as none.
    const std::string film = Quoted(MakeFilm("film.mp4", 1)), result = desktop / "Videos/film.mp4";
    Process& buses = desktop.Start(kPython + R"( -c 'import os, signal, socket, sys
os.chdir(sys.argv[1])
mute, full, first = (socket.socket(socket.AF_UNIX) for _ in range(3))
mute.bind("mute"); mute.listen()
full.bind("full"); full.listen(0); first.connect("full")  # the next one has to wait
print(1, flush=True); signal.pause()' )" +
                                   Quoted(desktop / "."));
    ASSERT_TRUE(buses.WaitForOutput("1"));
    for (const std::string bus : {"nonexistent", "mute", "full"}) {
        Process& alone = desktop.Launch(film, "DBUS_SESSION_BUS_ADDRESS=unix:path=" + Quoted(desktop / bus));
        ASSERT_TRUE(Eventually([&] {
            desktop.Keys("Return");
            return std::filesystem::exists(result);
        })) << bus;
        // The file is there a moment before the run has ended, and until then Kavel asks. Return takes that
        // away.
        EXPECT_TRUE(Eventually([&] {
            desktop.Keys("ctrl+q Return");
            return alone.GetStatus().has_value();
        })) << bus;
        EXPECT_EQ(alone.GetStatus(), 0) << alone.GetOutput();
        std::filesystem::remove(result);
    }
}

TEST(Gnome, FramesAndPlacesOurWindowsThroughItsXServer) {
    RunningKavel desktop(TestDesktop::Options{.wayland = true});
    desktop.Agree();
    Process& kavel = desktop.Launch("", "XDG_CURRENT_DESKTOP=GNOME QT_QPA_PLATFORM=");
    EXPECT_TRUE(Eventually([&] { return !desktop.Run("xdotool search --name '^Kavel$' || true").empty(); }))
        << kavel.GetOutput();
}

/// The X server's programs can't end a start that began under Wayland.
TEST(Gnome, SeesThatEachStartHasEnded) {
    RunningKavel desktop;
    desktop.Agree();
    Process& compositor = desktop.Start(kPython + R"( -c 'import socket, struct, sys
def words(*numbers): return struct.pack("%dI" % len(numbers), *numbers)
def offer(number, name):
    arguments = words(number, len(name) + 1) + name + bytes(4 - len(name) % 4) + words(1)
    return words(2, 8 + len(arguments) << 16) + arguments
server = socket.socket(socket.AF_UNIX)
server.bind(sys.argv[1]); server.listen()
print("ready", flush=True)
while True:
    program = server.accept()[0]
    program.recv(4096)
    program.sendall(offer(3, b"wl_shm"))
    program.sendall(offer(7, b"gtk_shell1"))
    heard = program.recv(4096)
    size = struct.unpack("I", heard[4:8])[0] >> 16  # of the first request
    print(struct.unpack("I", heard[8:12])[0], heard[size + 12:].rstrip(bytes(1)).decode(), flush=True)
    program.sendall(words(3, 12 << 16, 0))' )" +
                                        Quoted(desktop / "compositor"));
    ASSERT_TRUE(compositor.WaitForOutput("ready\n"));
    const std::string gnome = "XDG_CURRENT_DESKTOP=GNOME WAYLAND_DISPLAY=" + Quoted(desktop / "compositor") +
                              " DESKTOP_STARTUP_ID=";
    desktop.Launch("", gnome + "first");
    desktop.Find("push button", "Add Films…");
    EXPECT_EQ(desktop.Launch("", gnome + "second").WaitForEnd(), 0);
    EXPECT_EQ(compositor.GetOutput(), "ready\n7 first\n7 second\n");
}

/// Its session manager asks as under X, where the toolkit answers for us.
TEST(KDE, KeepsItsSessionForAConversion) {
    RunningKavel desktop(TestDesktop::Options{.wayland = true});
    desktop.Agree();
    Process& manager = desktop.Start(kPython + R"( -c 'import socket, struct, sys, time
server = socket.socket(socket.AF_UNIX)
server.bind(sys.argv[1]); server.listen()
print("ready", flush=True)
program = server.accept()[0]
def hear():
    head = program.recv(8, socket.MSG_WAITALL)
    program.recv(struct.unpack("I", head[4:])[0] * 8, socket.MSG_WAITALL)
    return head[1], head[2]
def say(protocol, message, details=b"", more=b""):
    program.sendall(struct.pack("BB2sI", protocol, message, details, len(more) // 8) + more)
hear(); say(0, 1)                       # the order of bytes
hear(); say(0, 6, more=bytes(8))        # the connection
hear(); say(0, 8, b"\0\1", bytes(8))    # the protocol, as number 1
hear(); say(1, 2, more=struct.pack("I4s", 1, b"1"))
while True:
    say(1, 3, more=b"\2\1\2" + bytes(5))  # the person logs out
    message = details = 0
    while message != 8:                 # the program is ready
        message, details = hear()
        if message == 5: say(1, 6)      # it may ask the person
        if message == 7: print("kept" if details else "left", flush=True)
    time.sleep(0.1)' )" + Quoted(desktop / "manager"));
    ASSERT_TRUE(manager.WaitForOutput("ready\n"));
    RunFFmpeg("-f lavfi -i color=size=64x64:rate=5:duration=6000 -preset ultrafast " +
              Quoted(desktop / "long.mp4"));
    Process& kavel =
        desktop.Launch(Quoted(desktop / "long.mp4"),
                       "XDG_CURRENT_DESKTOP=KDE SESSION_MANAGER=unix/unix:" + Quoted(desktop / "manager"));
    ASSERT_TRUE(manager.WaitForOutput("left\n")) << "without a conversion nobody is asked";
    ASSERT_TRUE(Eventually([&] { return desktop.Call("StartEncoding", "boolean:true") == "0"; }));
    desktop.Press(desktop.Find("push button", "Keep Converting"));
    EXPECT_TRUE(manager.WaitForOutput("kept\n"));
    EXPECT_EQ(desktop.Get("IsEncoding"), "true");
    desktop.Press(desktop.Find("push button", "Stop and Quit"));
    EXPECT_EQ(kavel.WaitForEnd(), 0) << kavel.GetOutput();
}
