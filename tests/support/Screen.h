// A display server of the test's own, a window on it, and the pixels that really reach its screen.
//
// SCREEN=wayland puts a compositor in between, SCREEN=software takes GL away, SCREEN=dense doubles the
// density.
#pragma once

#include "platform/base/MainLoop.h"
#include "platform/ui/Application.h"
#include "platform/ui/Window.h"
#include "support/Printers.h"
#include "support/TestDesktop.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <sys/mman.h>

#include <chrono>

inline bool IsNear(platform::Color a, platform::Color b, int levels = 2) {
    return std::max({std::abs(a.red - b.red), std::abs(a.green - b.green), std::abs(a.blue - b.blue)}) <=
           levels;
}

/// Serves the main loop meanwhile.
template <class Condition>
[[nodiscard]] bool ServeUntil(Condition holds) {
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    while (!holds()) {
        if (std::chrono::steady_clock::now() > deadline) return false;
        platform::RunMainLoopSlice(0.002);
    }
    return true;
}

/// One for the process, with the application connected to it. Its servers end with the process.
class Screen {
public:
    static constexpr int kWidth = 1400, kHeight = 1000;
    static constexpr int kContentWidth = 960, kContentHeight = 560;
    static constexpr platform::Color kGround = {255, 0, 255};

    static Screen& Get() {
        static Screen screen;
        return screen;
    }
    static bool Is(const std::string& kind) { return getenv("SCREEN") && getenv("SCREEN") == kind; }

    /// Shows a new window and finds it. Its content has the color kGround.
    platform::Ref<platform::Window> OpenWindow() {
        EXPECT_TRUE(ServeUntil([&] { return !FindGround(); }));
        const auto window =
            platform::Window::Create(platform::WindowClass::kDocument, {kContentWidth, kContentHeight});
        window->SetContentBounds({20, 40, kContentWidth, kContentHeight});
        window->GetContentView().SetBackground(kGround);
        window->Show();
        EXPECT_TRUE(ServeUntil(
            [&] { return FindGround() && GetPixel(kContentWidth - 1, kContentHeight - 1) == kGround; }));
        return window;
    }

    /// In points of the window's content. Any thread.
    platform::Color GetPixel(double x, double y) const {
        return Read(left_ + int(x * density_), top_ + int(y * density_));
    }
    platform::Point ToScreen(platform::Point point) const {
        return {left_ + point.x * density_, top_ + point.y * density_};
    }

    /// Again, for a window that was hidden: a compositor puts it where it likes.
    bool FindGround() {
        for (int y = 0; y < kHeight * density_; ++y) {
            for (int x = 0; x < kWidth * density_; ++x)
                if (Read(x, y) == kGround) return left_ = x, top_ = y, true;
        }
        return false;
    }

private:
    Screen() : density_(Is("dense") ? 2 : 1) {
        const std::string width = std::to_string(kWidth * density_),
                          height = std::to_string(kHeight * density_);
        Process& server = Start("Xvfb -displayfd 1 -screen 0 " + width + "x" + height +
                                    "x24 -fbdir . -nolisten tcp -noreset -nocursor 2>/dev/null",
                                "display");
        if (!server.WaitForOutput("\n")) throw std::runtime_error("no display server");
        setenv("DISPLAY", (":" + std::to_string(std::stoi(server.GetOutput()))).c_str(), 1);
        setenv("XDG_RUNTIME_DIR", folder_.GetPath().c_str(), 1);
        setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
        setenv("QT_QPA_PLATFORM", Is("wayland") ? "wayland" : "xcb", 1);
        setenv("QT_SCALE_FACTOR", std::to_string(density_).c_str(), 1);
#ifdef __SANITIZE_THREAD__
        // The sanitizer can't see how software GL and GLib wait for threads of their own.
        setenv("LP_NUM_THREADS", "0", 1);
        setenv("QT_NO_GLIB", "1", 1);
#endif
        if (Is("software")) setenv("QT_XCB_GL_INTEGRATION", "none", 1);
        if (Is("wayland")) {
            Start(kWeston + " --socket=wayland --width=" + width + " --height=" + height, "log");
            EXPECT_TRUE(Eventually([&] { return std::filesystem::exists(folder_ / "wayland"); }));
            setenv("WAYLAND_DISPLAY", "wayland", 1);
        }

        // An X window dump: big-endian header, color table, then the rows.
        const std::string dump = folder_ / "Xvfb_screen0";
        const auto* header =
            static_cast<const uint32_t*>(mmap(nullptr, std::filesystem::file_size(dump), PROT_READ,
                                              MAP_SHARED, open(dump.c_str(), O_RDONLY | O_CLOEXEC), 0));
        pixels_ = reinterpret_cast<const uint8_t*>(header) + ntohl(header[0]) + 12 * ntohl(header[19]);
        rowBytes_ = int(ntohl(header[12]));
        EXPECT_TRUE(platform::StartApplication("Test", "test"));
    }

    Process& Start(const std::string& command, const std::string& log) {
        return servers_.emplace_front("cd " + Quoted(folder_.GetPath()) + " && exec " + command,
                                      folder_ / log);
    }

    platform::Color Read(int x, int y) const {
        if (x < 0 || y < 0 || x >= kWidth * density_ || y >= kHeight * density_) return {};
        const volatile uint8_t* pixel = pixels_ + y * rowBytes_ + 4 * x;
        return {pixel[2], pixel[1], pixel[0]};
    }

    const int density_;
    ScratchFolder folder_;
    std::list<Process>& servers_ = *new std::list<Process>;  // never ended before the application
    const uint8_t* pixels_ = nullptr;
    int rowBytes_ = 0, left_ = 0, top_ = 0;
};

class ScreenTest : public testing::Test {
protected:
    ScreenTest() {
        host->SetBackground(platform::kTransparent);
        desktopWindow->GetContentView().AddSubview(host);
    }
    ~ScreenTest() override { desktopWindow->Dispose(); }

    /// In the host's coordinates.
    platform::Color GetPixel(double x, double y) const {
        return screen.GetPixel(host->GetFrame().x + x, host->GetFrame().y + y);
    }
    testing::AssertionResult Shows(double x, double y, platform::Color color, int levels = 2) const {
        if (ServeUntil([&] { return IsNear(GetPixel(x, y), color, levels); }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << testing::PrintToString(GetPixel(x, y)) << " at " << x << ", "
                                           << y << " instead of " << testing::PrintToString(color);
    }

    Screen& screen = Screen::Get();
    const platform::Ref<platform::Window> desktopWindow = screen.OpenWindow();
    const platform::Ref<platform::View> host = platform::View::Create({10, 10, 940, 540});
};
