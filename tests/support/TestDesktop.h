// A desktop of its own for a test that drives a real program from outside: display server, window manager,
// session bus, a screen reader's eyes, mouse, keyboard and clipboard.
#pragma once

#include "support/Printers.h"
#include "support/Tools.h"

#include <functional>
#include <list>
#include <optional>
#include <set>

/// A command in a process group of its own, which ends with this object.
class Process {
public:
    /// What it prints goes into the file.
    Process(const std::string& command, std::string outputPath);
    ~Process();
    Process(const Process&) = delete;

    pid_t GetID() const { return id_; }
    std::string GetOutput() const;
    /// False when the process ends without having printed it.
    [[nodiscard]] bool WaitForOutput(const std::string& text);
    /// Its exit status, or 128 and the signal; nothing while it runs.
    std::optional<int> GetStatus();
    std::optional<int> WaitForEnd();
    /// With all that it has started and that still runs.
    double GetProcessorSeconds() const;

private:
    pid_t id_;
    std::string outputPath_;
    std::optional<int> status_;
};

/// Asks again and again; false when it never holds.
[[nodiscard]] bool Eventually(const std::function<bool()>& holds);

/// The Wayland compositor, in a window of the X server that DISPLAY names.
extern const std::string kWeston;

/// Something that a screen reader finds on the screen.
struct Control {
    std::string role;  // "push button", "check box", "combo box", "text", "label", "list item", "menu item",
                       // "dialog" …
    std::string name, description;
    std::string text;              // of a field; the value of a slider or a progress bar
    std::set<std::string> states;  // "focused", "focusable", "enabled", "checked", "selected" …, and "active"
                                   // for a window and all that is in it
    platform::Rect frame;  // on the screen, in pixels
    std::string path;      // where it hangs in the tree

    bool Is(const std::string& state) const { return states.contains(state); }
};

class TestDesktop {
public:
    struct Options {
        bool wayland = false;  // weston inside the X server, in place of openbox
        double scale = 1;      // whole numbers only under Wayland
    };

    TestDesktop() : TestDesktop(Options()) {}
    explicit TestDesktop(Options options);
    ~TestDesktop();

    /// A path in the desktop's home folder.
    std::string operator/(const std::string& name) const { return home_ / name; }
    /// Both with the desktop's variables set. A command that fails fails the test.
    Process& Start(const std::string& command);
    std::string Run(const std::string& command) const;

    // Through the accessibility bus.
    /// Those that are showing, in reading order. An empty role or name matches any.
    std::vector<Control> ListControls(const std::string& role = "", const std::string& name = "");
    std::optional<Control> Look(const std::string& role, const std::string& name);
    /// Waits for it. Throws, with what is there, when it doesn't come.
    Control Find(const std::string& role, const std::string& name);
    /// As a screen reader's user would: the first action, and a field's whole text.
    void Press(const Control& control);
    void SetText(const Control& control, const std::string& text);

    // Real input. Keys as xdotool names them: "ctrl+o Tab dead_acute e".
    void MoveMouse(platform::Point point);
    void Click(platform::Point point, int button = 1, int count = 1);
    void Click(const Control& control, int button = 1, int count = 1) {
        Click(control.frame.GetCenter(), button, count);
    }
    void Drag(platform::Point from, platform::Point to);
    void Keys(const std::string& keys);
    void Type(const std::string& text);
    /// From another program's window. `whileOver` runs while the mouse rests at the point. Answers whether
    /// that program was told of a drop.
    bool DropFiles(const std::vector<std::string>& paths, platform::Point point,
                   const std::function<void()>& whileOver = {});
    bool DropText(const std::string& text, platform::Point point);

    void SetClipboard(const std::string& type, const std::string& file);  // "image/png"
    void SaveClipboard(const std::string& type, const std::string& file);

    /// The screen as it is now, with the pointer in it.
    struct Screen {
        int width = 0, height = 0;
        std::vector<uint32_t> pixels;  // 0xRRGGBB

        uint32_t At(platform::Point point) const { return pixels.at(int(point.y) * width + int(point.x)); }
        /// Around all pixels of that color; empty when there are none.
        platform::Rect Find(uint32_t color) const;
    };
    Screen GetScreen() const;
    void SaveScreenshot(const std::string& pngPath) const;
    /// Wayland tells no program where its window is, so frames count from the window until this is told. A
    /// control's frame and the place of its color on the screen give the difference.
    void SetWindowOrigin(platform::Point origin) { windowOrigin_ = origin; }

private:
    std::string Ask(std::string request);
    bool Drop(const std::string& kind, const std::string& data, platform::Point point,
              const std::function<void()>& whileOver);

    ScratchFolder home_;
    Options options_;
    std::string variables_;
    std::list<Process> processes_;  // the newest first, which is also how they end
    Process* reader_ = nullptr;
    int requests_ = 0;
    platform::Point windowOrigin_;
};
