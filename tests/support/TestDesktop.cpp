/*
 * Runs shell commands in process groups of their own and builds a private desktop from them. The
 * constructor starts the servers in order of need: what one prints, such as its display number or
 * bus address, is added to the variables that precede each later command. Controls are then found
 * and used through request and answer files shared with a screen reader script, mouse and keys go
 * through xdotool, and colors are read from the file in which the X server keeps its screen.
 * Waiting is mostly done by asking repeatedly, and a step that doesn't come about in time mostly
 * throws.
 */
#include "support/TestDesktop.h"

#include <signal.h>
#include <sys/prctl.h>

#include <chrono>
#include <thread>

using platform::Point;
using platform::Rect;

namespace {

constexpr uint32_t kDragSourceColor = 0xFE01FD;  // as in drag_source.py

// A file that isn't there reads as empty text, so callers can ask for output before there is any.
std::string ReadText(const std::string& path) {
    std::error_code error;
    const auto size = std::filesystem::file_size(path, error);
    std::string text(error ? 0 : size, '\0');
    std::ifstream(path, std::ios::binary).read(text.data(), std::ssize(text));
    return text;
}

// Empty pieces in the middle are kept, but none follows a last separator: "a,,b," gives "a", ""
// and "b". Empty text gives no pieces at all.
std::vector<std::string> Split(const std::string& text, char separator) {
    std::vector<std::string> pieces;
    std::istringstream in(text);
    for (std::string piece; std::getline(in, piece, separator);) pieces.push_back(piece);
    return pieces;
}

std::string Script(const std::string& name) {
    return kPython + " " + Quoted(KAVEL_TEST_SUPPORT "/" + name);
}

// Fractions are cut off, since xdotool takes whole pixels. The blanks let more xdotool commands
// follow on the same line.
std::string MoveTo(Point point) {
    return " mousemove " + std::to_string(int(point.x)) + " " + std::to_string(int(point.y));
}

void Require(bool holds, const std::string& otherwise) {
    if (!holds) throw std::runtime_error(otherwise);
}

/// The line that begins with the word, without the word.
std::string WaitForLine(Process& process, const std::string& word) {
    std::optional<std::string> found;
    const bool came = Eventually([&] {
        const std::string output = process.GetOutput();
        // Only finished lines count. If "12" has been written of "123", it has no line end yet and
        // waits for the next round. An empty word matches any line, and the last match wins.
        for (const std::string& line : Split(output.substr(0, output.rfind('\n') + 1), '\n'))
            if (line.starts_with(word)) found = line.substr(word.size());
        // A process that has ended won't print the line any more, so the wait stops early and the
        // check below throws with its output.
        return found || process.GetStatus();
    });
    Require(came && found, "a part of the desktop didn't start: " + process.GetOutput());
    return *found;
}

}  // namespace

const std::string kWeston = "weston --backend=x11-backend.so --use-pixman --idle-time=0 --config=" +
                            Quoted(KAVEL_TEST_SUPPORT "/weston.ini");

bool Eventually(const std::function<bool()>& holds) {
    using namespace std::chrono;
    // Asking costs the program that is waited for time. What takes long is asked for less often.
    nanoseconds waited = 0ns;
    // The pause is a fifth of the time waited so far, within limits: 20 ms up to 100 ms of
    // waiting, 100 ms after half a second, 200 ms from one second on. The condition is asked once
    // more after the last pause, before patience is found to be at an end.
    for (const auto start = steady_clock::now(); !holds(); waited = steady_clock::now() - start) {
        if (waited > kPatience) return false;
        std::this_thread::sleep_for(std::clamp<nanoseconds>(waited / 5, 20ms, 200ms));
    }
    return true;
}

Process::Process(const std::string& command, std::string outputPath) : outputPath_(std::move(outputPath)) {
    // The shell redirects itself first, so everything in the command inherits the file.
    // Redirections inside the command come later and go on top of these.
    const std::string line = "exec </dev/null >" + Quoted(outputPath_) + " 2>&1; " + command;
    id_ = fork();
    Require(id_ >= 0, "no process");
    setpgid(id_, id_);  // on both sides, whichever runs first
    if (id_ != 0) return;
    prctl(PR_SET_PDEATHSIG, SIGTERM);  // also when the test crashes
    execl("/bin/sh", "sh", "-c", line.c_str(), nullptr);
    _exit(127);
}

// The minus sign addresses the whole group, so children of the command end too. They get about a
// second (100 times 10 ms) to end by themselves. The second signal is sent even when the first
// process is gone, because others of its group may still run. Then the process is reaped, unless
// GetStatus has done that already.
Process::~Process() {
    kill(-id_, SIGTERM);
    for (int round = 0; round < 100 && !GetStatus(); ++round) usleep(10000);
    kill(-id_, SIGKILL);
    if (!status_) waitpid(id_, nullptr, 0);
}

std::string Process::GetOutput() const {
    return ReadText(outputPath_);
}

bool Process::WaitForOutput(const std::string& text) {
    const auto isThere = [&] { return GetOutput().find(text) != std::string::npos; };
    // The text is looked for again after the wait, because a process may print it and end between
    // two looks.
    return Eventually([&] { return GetStatus() || isThere(); }) && isThere();
}

std::optional<int> Process::GetStatus() {
    // The system hands out an exit status only once, so it is kept here and waitpid isn't called
    // again. A process ended by SIGTERM, signal 15, gives 143.
    if (int status = 0; !status_ && waitpid(id_, &status, WNOHANG) == id_)
        status_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    return status_;
}

std::optional<int> Process::WaitForEnd() {
    return Eventually([this] { return GetStatus().has_value(); }) ? status_ : std::nullopt;
}

double Process::GetProcessorSeconds() const {
    double sum = 0;
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
        // Names in /proc that aren't numbers, such as "meminfo", become 0 and are skipped.
        const pid_t id = std::atoi(entry.path().filename().c_str());
        clockid_t clock;
        timespec time{};
        // A process that ends between these calls makes one of them fail and isn't counted. One
        // that has moved to another group isn't either.
        if (id > 0 && getpgid(id) == id_ && clock_getcpuclockid(id, &clock) == 0 &&
            clock_gettime(clock, &time) == 0)
            sum += double(time.tv_sec) + double(time.tv_nsec) / 1e9;
    }
    Require(sum > 0, "the process is gone");
    return sum;
}

TestDesktop::TestDesktop(Options options) : options_(options) {
    const std::string home = Quoted(home_.GetPath());
    // This is shell code that Start and Run put before each command. It cuts the ties to the
    // session in which the test runs, so that programs don't reach that session's display, bus or
    // settings.
    variables_ =
        "unset WAYLAND_DISPLAY XDG_CONFIG_HOME XDG_DATA_HOME XDG_CACHE_HOME XDG_CURRENT_DESKTOP XAUTHORITY "
        "LANGUAGE LC_ALL"
        " LC_MESSAGES AT_SPI_BUS_ADDRESS QT_IM_MODULE XMODIFIERS; export HOME=" +
        home + " XDG_RUNTIME_DIR=" + home +
        " LANG=C.UTF-8 QT_QPA_PLATFORM=xcb QT_LINUX_ACCESSIBILITY_ALWAYS_ON=1 GSETTINGS_BACKEND=memory; ";
    const std::string width = std::to_string(int(1400 * options.scale)),
                      height = std::to_string(int(900 * options.scale));
    // The server picks a free display and writes its number to descriptor 3, which leads to the
    // output file, while its messages are thrown away. WaitForLine therefore finds nothing but the
    // number. The folder given here is where GetScreen later finds the screen.
    Process& server = Start("Xvfb -displayfd 3 -screen 0 " + width + "x" + height + "x24 -fbdir " + home +
                            " -nolisten tcp -noreset 3>&1 2>/dev/null");
    variables_ += "export DISPLAY=:" + WaitForLine(server, "") + "; ";
    Process& bus = Start("dbus-daemon --session --nofork --print-address=1 --address=unix:path=" +
                         Quoted(home_ / "bus"));
    variables_ += "export DBUS_SESSION_BUS_ADDRESS=" + Quoted("unix:" + WaitForLine(bus, "unix:")) + "; ";

    // Both branches make this path appear: weston as its socket, since the runtime folder is the
    // home folder, and openbox by touching it at startup. One wait at the end serves both.
    const std::string ready = home_ / "ready";
    if (options.wayland) {
        Start(kWeston +
              " --socket=ready --width=1400 --height=900 --scale=" + std::to_string(int(options.scale)));
        variables_ += "export WAYLAND_DISPLAY=ready QT_QPA_PLATFORM=wayland GDK_BACKEND=wayland; ";
    } else {
        // To raise windows that are clicked it holds up every click, and loses fast ones on a busy machine.
        const std::string settings = home_ / "openbox.xml";
        Run("sed '/context name=\"Client\"/,/context>/d' /etc/xdg/openbox/rc.xml >" + Quoted(settings));
        Start("openbox --config-file " + Quoted(settings) + " --startup " + Quoted("touch " + Quoted(ready)));
        variables_ += "export QT_SCALE_FACTOR=" + std::to_string(options.scale) + "; ";
    }
    reader_ = &Start(Script("screen_reader.py") + " " + Quoted(home_ / "requests"));
    WaitForLine(*reader_, "listening");
    Require(Eventually([&] { return std::filesystem::exists(ready); }), "the window manager didn't start");
}

// The list is emptied from the front, because its own destructor promises no order. Programs thus
// end before the bus and the display server that they use, which were started first.
TestDesktop::~TestDesktop() {
    while (!processes_.empty()) processes_.pop_front();
}

// With exec the shell is replaced, so the process's ID is that of the program itself. Entries
// leave the list only in the destructor: output names don't repeat, and the returned reference
// stays valid as more are started.
Process& TestDesktop::Start(const std::string& command) {
    return processes_.emplace_front(variables_ + "exec env " + command,
                                    home_ / ("output-" + std::to_string(processes_.size())));
}

std::string TestDesktop::Run(const std::string& command) const {
    return RunCommand(variables_ + command);
}

// Each request names a new file for its answer, so a late answer can't be taken for that to the
// next request. The file is read as soon as it exists, so the script must let it appear only when
// it is complete.
std::string TestDesktop::Ask(std::string request) {
    const std::string answer = home_ / ("answer-" + std::to_string(++requests_));
    std::ranges::replace(request, '\n', '\x1E');  // a request is a line
    std::ofstream(home_ / "requests") << answer << '\t' << request << '\n';
    Require(Eventually([&] { return std::filesystem::exists(answer); }),
            "no answer from the screen reader: " + reader_->GetOutput());
    const std::string text = ReadText(answer);
    std::filesystem::remove(answer);
    return text;
}

// An answer holds records, and a record holds seven fields in this order: role, name, description,
// text, states with commas between them, four numbers for the frame, and path. An empty answer
// gives an empty list, and a record with too few fields throws.
std::vector<Control> TestDesktop::ListControls(const std::string& role, const std::string& name) {
    std::vector<Control> controls;
    for (const std::string& record : Split(Ask("find\t" + role + '\t' + name), '\x1E')) {
        const auto fields = Split(record, '\x1F');
        Control& control = controls.emplace_back(
            Control{fields.at(0), fields.at(1), fields.at(2), fields.at(3), {}, {}, fields.at(6)});
        for (const std::string& state : Split(fields[4], ',')) control.states.insert(state);
        Rect frame;
        std::istringstream(fields[5]) >> frame.x >> frame.y >> frame.width >> frame.height;
        const double scale = options_.scale;  // the frames come in points
        // The origin is in pixels and so is added after scaling: at scale 2 with the origin at x
        // 100, a control at x 10 that is 50 wide comes out at 120 and 100 wide.
        control.frame =
            Rect{frame.x * scale, frame.y * scale, frame.width * scale, frame.height * scale}.Offset(
                windowOrigin_.x, windowOrigin_.y);
    }
    return controls;
}

std::optional<Control> TestDesktop::Look(const std::string& role, const std::string& name) {
    const std::vector<Control> controls = ListControls(role, name);
    return controls.empty() ? std::nullopt : std::optional(controls[0]);
}

Control TestDesktop::Find(const std::string& role, const std::string& name) {
    std::optional<Control> found;
    // The condition keeps what it finds, so the control returned is the one that ended the wait.
    // If none came, everything that is showing goes into the message.
    if (Eventually([&] { return (found = Look(role, name)).has_value(); })) return *found;
    std::string there;
    for (const Control& control : ListControls()) there += "\n  " + control.role + " \"" + control.name + '"';
    throw std::runtime_error("no " + role + " \"" + name + "\" among" + there);
}

// The control is a snapshot and is addressed by its path, so look it up again after the tree has
// changed. A refusal is recorded as a failure, but the test goes on.
void TestDesktop::Press(const Control& control) {
    EXPECT_EQ(Ask("press\t" + control.path), "done") << control.name;
}

void TestDesktop::SetText(const Control& control, const std::string& text) {
    EXPECT_EQ(Ask("write\t" + control.path + '\t' + text), "done") << control.name;
}

void TestDesktop::MoveMouse(Point point) {
    Run("xdotool" + MoveTo(point));
}

void TestDesktop::Click(Point point, int button, int count) {
    // Move and clicks share one xdotool call without a delay, so a count of 2 arrives as a double
    // click.
    Run("xdotool" + MoveTo(point) + " click --delay 0 --repeat " + std::to_string(count) + " " +
        std::to_string(button));
}

void TestDesktop::Drag(Point from, Point to) {
    MoveMouse(from);
    Run("xdotool mousedown 1");
    // The way is made in steps, so that the program sees the mouse move with the button down: from
    // (0, 0) to (100, 40) it passes (25, 10), (50, 20) and (75, 30).
    for (const double part : {0.25, 0.5, 0.75, 1.0})
        MoveMouse({from.x + (to.x - from.x) * part, from.y + (to.y - from.y) * part});
    Run("xdotool mouseup 1");
}

void TestDesktop::Keys(const std::string& keys) {
    Run("xdotool key " + keys);
}

void TestDesktop::Type(const std::string& text) {
    // The two dashes keep text that begins with a dash from being read as an option.
    Run("xdotool type -- " + Quoted(text));
}

bool TestDesktop::DropFiles(const std::vector<std::string>& paths, Point point,
                            const std::function<void()>& whileOver) {
    std::string words;
    for (const std::string& path : paths) words += " " + Quoted(path);
    return Drop("files", words, point, whileOver);
}

bool TestDesktop::DropText(const std::string& text, Point point) {
    return Drop("text", Quoted(text), point, {});
}

// The drag comes from a separate program, whose window is found on the screen by its color and
// whose printed words tell how far the drag has come. The button goes down in that window, the
// mouse is kept moving until the target has answered, and only then is the button released.
bool TestDesktop::Drop(const std::string& kind, const std::string& data, Point point,
                       const std::function<void()>& whileOver) {
    Process* source = nullptr;
    Rect window;
    // Under Wayland its place is random, and may be over the point.
    while (window.IsEmpty() || window.Inset(-30, -30).Contains(point)) {
        if (source) kill(source->GetID(), SIGTERM);
        // The old window must be off the screen first, or the search for the color would find it
        // in place of the new one.
        Require(Eventually([&] { return GetScreen().Find(kDragSourceColor).IsEmpty(); }),
                "the last drag's source stays");
        source = &Start(Script("drag_source.py") + " " + kind + " " + data);
        Require(Eventually([&] { return !(window = GetScreen().Find(kDragSourceColor)).IsEmpty(); }),
                "no window to drag from: " + source->GetOutput());
    }
    const auto says = [&](const char* word) { return source->GetOutput().find(word) != std::string::npos; };
    int moves = 0;
    const auto wiggle = [&](Point around, int distance) {
        // Each call goes back or forth, so every time the condition is asked the programs get a
        // fresh mouse movement. At scale 2, a distance of 14 moves between 28 and 0 pixels from
        // the place.
        MoveMouse(around + Point{++moves % 2 * distance * options_.scale, 0});
    };
    MoveMouse(window.GetCenter());
    Run("xdotool mousedown 1");
    Require(Eventually([&] { return wiggle(window.GetCenter(), 14), says("began"); }),
            "the drag didn't begin: " + source->GetOutput());
    // The target has answered after it has read the data.
    Require(Eventually([&] { return wiggle(point, 1), says("read"); }), "nobody asked for what is dragged");
    Require(Eventually([&] { return wiggle(point, 1), says("wanted") || says("unwanted"); }),
            "the target didn't answer");
    MoveMouse(point);
    if (whileOver) whileOver();
    Run("xdotool mouseup 1");
    Require(source->WaitForOutput("ended"), "the drag didn't end: " + source->GetOutput());
    // This holds only after "ended" has been printed, as the outcome isn't known before.
    const bool dropped = !says("failed");
    kill(source->GetID(), SIGTERM);
    source->WaitForEnd();
    return dropped;
}

void TestDesktop::SetClipboard(const std::string& type, const std::string& file) {
    Process& owner = Start("xclip -quiet -selection clipboard -t " + type + " -i " + Quoted(file));
    // Asking for the types fails while nobody owns the clipboard, and Run would fail the test,
    // hence "|| true". An earlier owner may offer the same type, so the new one must also say that
    // it is waiting.
    Require(Eventually([&] {
                return Run("xclip -selection clipboard -t TARGETS -o || true").find(type) !=
                       std::string::npos;
            }) &&
                owner.WaitForOutput("Waiting"),
            "nothing on the clipboard: " + owner.GetOutput());
}

void TestDesktop::SaveClipboard(const std::string& type, const std::string& file) {
    Run("xclip -selection clipboard -t " + type + " -o >" + Quoted(file));
}

/// The server keeps its screen in a file: a header of big-endian words, a color table, and rows of BGRX.
TestDesktop::Screen TestDesktop::GetScreen() const {
    const std::string file = ReadText(home_ / "Xvfb_screen0");
    const auto word = [&](int index) {
        uint32_t value = 0;
        // The cast keeps bytes from 0x80 up from turning negative and filling the upper bits. The
        // bytes 00 00 05 78 give 1400.
        for (int byte = 0; byte < 4; ++byte) value = value << 8 | uint8_t(file.at(index * 4 + byte));
        return value;
    };
    Screen screen{int(word(4)), int(word(5)), {}};
    screen.pixels.resize(size_t(screen.width) * screen.height);
    // Pixels start after the header, whose length is word 0, and the color table, which has word
    // 19 entries of 12 bytes: 160 and 256 would give 3232. On a little-endian machine the bytes
    // BGRX read as 0xXXRRGGBB, and the mask below clears the unused byte.
    file.copy(reinterpret_cast<char*>(screen.pixels.data()), screen.pixels.size() * 4,
              word(0) + word(19) * 12);
    for (uint32_t& pixel : screen.pixels) pixel &= 0xFFFFFF;
    return screen;
}

Rect TestDesktop::Screen::Find(uint32_t color) const {
    Rect found;
    // Pixels lie row by row: at a width of 1400, index 2805 is x 5, y 2. One stray pixel of the
    // color is enough to widen the result.
    for (size_t index = 0; index < pixels.size(); ++index)
        if (pixels[index] == color)
            found = found.United({double(index % width), double(index / width), 1, 1});
    return found;
}

void TestDesktop::SaveScreenshot(const std::string& pngPath) const {
    RunFFmpeg("-f xwd_pipe -i " + Quoted(home_ / "Xvfb_screen0") + " -frames:v 1 -pix_fmt rgb24 " +
              Quoted(pngPath));
}
