// Numbered frames all the way from the decoder to the screen.
#include "Lib/AV/AVWindow/AVView.h"
#include "support/Screen.h"
#include "support/VideoChain.h"

#include <dlfcn.h>

#include <random>

using namespace platform;
using namespace video_chain;

struct wl_proxy;
std::atomic<bool> areOtherThreadsSlow = false;

/// Found before the library's, it gives the main thread time to do the same meanwhile.
extern "C" void wl_proxy_destroy(wl_proxy* proxy) {
    if (areOtherThreadsSlow && !IsMainThread()) std::this_thread::sleep_for(std::chrono::milliseconds(50));
    static const auto destroy = reinterpret_cast<decltype(&wl_proxy_destroy)>(
        dlsym(dlopen("libwayland-client.so.0", RTLD_NOW | RTLD_NOLOAD), "wl_proxy_destroy"));
    destroy(proxy);
}

namespace {

TEST_F(ScreenTest, WindowsHideJustWhenTheirNextFrameIsDue) {
    areOtherThreadsSlow = true;
    for (int round = 0; round < 4; ++round) {
        desktopWindow->Hide();
        ASSERT_TRUE(ServeUntil([&] { return !screen.FindGround(); }));
        desktopWindow->Show();
        ASSERT_TRUE(ServeUntil([&] { return screen.FindGround(); }));
    }
    areOtherThreadsSlow = false;
}

class Caption : public AVView {
public:
    using AVView::AVView;
    std::atomic<int> draws = 0;

private:
    void Draw(Canvas& canvas) override { canvas.FillRect({0, 0, 1e5, 500}, {0, 0, 255}), ++draws; }
};

class Playback : public ScreenTest {
protected:
    Playback() {
        output->SetPort(host.get());
        output->SetBounds({0, 0, 640, 360});
        chain.decoder.SetOverscanSettings({});
    }
    ~Playback() override { output->SetPort(nullptr); }

    int ReadScreen() const {
        const Rect bounds = output->GetBounds();
        int number = 0;
        for (int bit = 0; bit < kNumberBits; ++bit)
            number |=
                (GetPixel(bounds.x + bounds.width * (bit + 0.5) / kNumberBits, bounds.y + bounds.height / 2)
                     .green > 127)
                << bit;
        return number;
    }

    ScratchFolder folder;
    const Clip clip = ReadClip(
        MakeNumberedClip(folder / "clip.ts", "-an -c:v mpeg2video -q:v 4 -bf 2", 1, "25", "640x360", 1),
        3600);
    const std::shared_ptr<AVWindow> window = AVWindow::Create({AVDevice(GetDisplayOfView(*host))}, true);
    const TCounted<AVVideoOutput> output = AVImageBufferContext(window).CreateVideoOutput();
    VideoChain chain{output};
};

TEST_F(Playback, EveryFrameReachesTheScreenWhileTheMainThreadIsBlocked) {
    chain.clock->Stop();
    chain.Push(clip);
    ASSERT_TRUE(ServeUntil([&] { return ReadScreen() == 1; }));
    for (int number = 2; number <= 20; ++number) {
        ASSERT_TRUE(WaitUntil([&] { return chain.display.GetNextPictureTime() == number * 3600; }));
        chain.logic->InvalidateClock();
        const auto isShown = [&] { return ReadScreen() == number; };
        // Without GL it is the main thread that paints.
        ASSERT_TRUE(window->HasGLContext() ? WaitUntil(isShown) : ServeUntil(isShown)) << number;
    }
}

TEST_F(Playback, AStandingPictureWakesHardlyAnybody) {
    chain.clock->Stop();
    chain.Push(clip);
    ASSERT_TRUE(ServeUntil([&] { return ReadScreen() == 1; }));
    EXPECT_TRUE(WaitUntil([] { return CountWakeups(1) < 60; }));
}

TEST_F(Playback, TheLastPictureOutlivesASeekAndAResize) {
    chain.Play(clip);
    ASSERT_TRUE(ServeUntil([&] { return ReadScreen() == 25; }));
    chain.Reset();
    for (int i = 0; i < VideoChain::kBuffers; ++i) {
        AVPictureInfo info;
        info.width = 640, info.height = 360;
        chain.pool.GetBuffer(info)->GetBitmap()->Clear();
    }
    output->SetBounds({30, 20, 900, 500});
    EXPECT_TRUE(Shows(925, 515, kBlack));
    EXPECT_TRUE(ServeUntil([&] { return ReadScreen() == 25; }));
}

// STRESS_SECONDS makes it longer.
TEST_F(Playback, ResizingAndHidingWhileOneThreadPlaysAndAnotherRedraws) {
    const auto caption = std::make_shared<Caption>(window, "caption");
    window->GetRootView()->AddSubview(caption);
    caption->SetLayoutScheme(std::make_unique<TFixedViewLayoutScheme>(av::kAnchorAll));
    caption->Layout();
    std::atomic<int> plays = 0;
    std::jthread player([&](std::stop_token stop) {
        for (; !stop.stop_requested(); ++plays) {
            {
                const StAVWindowSuspendDrawing suspension(window);
                chain.Reset();
            }
            chain.Play(clip);
        }
    });
    std::jthread redrawer([&](std::stop_token stop) {
        for (int i = 0; !stop.stop_requested();
             ++i, std::this_thread::sleep_for(std::chrono::milliseconds(1)))
            caption->SetNeedsDisplay(i % 2);
    });

    std::mt19937 random(5);
    const auto end = std::chrono::steady_clock::now() +
                     std::chrono::seconds(getenv("STRESS_SECONDS") ? atoi(getenv("STRESS_SECONDS")) : 3);
    int changes = 0;
    for (; changes < 100 || plays < 2 || std::chrono::steady_clock::now() < end; ++changes) {
        switch (random() % 12) {
            case 0:
                host->SetVisible(random() % 2);
                break;
            case 1:
                window->SetActive(random() % 2);
                break;
            case 2:
                output->SetPort(random() % 3 ? host.get() : nullptr);
                break;
            case 3:
                window->SetDisplays({AVDevice(GetDisplayOfView(*host))});
                break;
            case 4:
                random() % 4 ? desktopWindow->Show() : desktopWindow->Hide();
                break;
            case 5:
                output->SetBounds({});
                break;
            case 6:
                chain.display.RedrawCurrentPicture();
                break;
            default:
                output->SetBounds({0, 0, 100. + random() % 800, 60. + random() % 400});
        }
        RunMainLoopSlice(0.003);
    }
    player = {};
    redrawer = {};
    std::printf("%d changes, %d plays, %d captions\n", changes, plays.load(), caption->draws.load());

    desktopWindow->Show();
    host->SetVisible(true);
    window->SetActive(true);
    output->SetPort(host.get());
    output->SetBounds({0, 0, 640, 360});
    EXPECT_TRUE(ServeUntil([&] { return screen.FindGround() && ReadScreen() == 25; }));
    EXPECT_TRUE(Shows(320, 10, {0, 0, 255}));
}

// A process has one display server: these run the tests above again, each in a process of its own.
class OtherScreens : public testing::TestWithParam<std::pair<std::string, std::string>> {};
INSTANTIATE_TEST_SUITE_P(
    Video, OtherScreens,
    testing::Values(std::pair("wayland", "ScreenTest.*:Playback.*:VideoPresenterTest.*:*.OverlaysKeep*"),
                    std::pair("software", "Playback.*:VideoPresenterTest.*"),
                    std::pair("dense", "*.OverlaysKeep*:*.Turns*:*.Follows*")),
    [](const auto& test) { return test.param.first; });

TEST_P(OtherScreens, ShowTheSame) {
    const auto [kind, filter] = GetParam();
    RunCommand("SCREEN=" + kind + " " + Quoted(std::filesystem::read_symlink("/proc/self/exe")) +
               " --gtest_filter=" + Quoted(filter) + " >&2");
}

}  // namespace
