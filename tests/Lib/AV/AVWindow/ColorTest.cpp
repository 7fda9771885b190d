// What reaches the screen, against the equations of ITU-R BT.601, BT.709 and BT.2020.
#include "Lib/AV/AVWindow/AVGLContext.h"
#include "Lib/AV/AVWindow/AVSurface.h"
#include "Lib/AV/AVWindow/AVView.h"
#include "Lib/AV/AVWindow/AVWindow.h"
#include "platform/gl/OpenGL.h"
#include "platform/gl/VideoPresenter.h"
#include "support/Screen.h"

#include <cmath>

using namespace av;
using namespace platform;

namespace {

constexpr Color kRed = {255, 0, 0}, kGreen = {0, 255, 0}, kBlue = {0, 0, 255};

struct Coding {
    int32_t code;
    uint8_t matrix;
    double kr, kb;
    bool isFullRange;

    std::array<uint8_t, 3> Encode(Color color) const {
        const double r = color.red / 255., g = color.green / 255., b = color.blue / 255.;
        const double y = kr * r + (1 - kr - kb) * g + kb * b, chromaRange = isFullRange ? 255 : 224;
        const auto level = [](double value) { return uint8_t(std::min(255l, std::lround(value))); };
        return {level(isFullRange ? 255 * y : 16 + 219 * y),
                level(128 + chromaRange * (b - y) / (2 - 2 * kb)),
                level(128 + chromaRange * (r - y) / (2 - 2 * kr))};
    }
};
constexpr Coding kCodings[] = {{16, 6, 0.299, 0.114, false},
                               {17, 1, 0.2126, 0.0722, false},
                               {18, 6, 0.299, 0.114, true},
                               {19, 1, 0.2126, 0.0722, true}};
constexpr Coding kBT2020 = {0, 9, 0.2627, 0.0593, false};

/// 16 by 4 patches: bars at 100 % and 75 % but for the ground's color, then a ramp of 48 greys from black to
/// white.
constexpr int kColumns = 16, kRows = 4;
Color GetPatch(int column, int row) {
    if (row > 0) return Color::FromGray(((row - 1) * kColumns + column) / 47.);
    const uint8_t level = column == 5 ? 250 : column < 8 ? 255 : 191;
    return {uint8_t(column & 4 ? level : 0), uint8_t(column & 2 ? level : 0),
            uint8_t(column & 1 ? level : 0)};
}

template <class Pattern>
void Fill422(uint8_t* pixels, int rowBytes, int width, int height, const Coding& coding, Pattern getColor) {
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; x += 2) {
            const auto [luma, cb, cr] = coding.Encode(getColor(x, y));
            std::ranges::copy(std::array{cb, luma, cr, luma}, pixels + y * rowBytes + 2 * x);
        }
    }
}

Image MakeImage(Color color) {
    Canvas canvas(8, 8);
    canvas.FillRect({0, 0, 8, 8}, color);
    return canvas.TakeImage();
}

class PatchTest : public ScreenTest {
protected:
    static constexpr Rect kBounds = {0, 0, 640, 360};

    void ExpectPatches(int levels = 2) {
        for (int row = 0; row < kRows; ++row) {
            for (int column = 0; column < kColumns; ++column)
                ASSERT_TRUE(Shows((column + 0.5) * kBounds.width / kColumns,
                                  (row + 0.5) * kBounds.height / kRows, GetPatch(column, row), levels));
        }
    }
};

class AVWindowColors : public PatchTest {
protected:
    AVWindowColors() {
        window->SetWindowPort(host.get());
        window->SetBounds(kBounds);
    }
    ~AVWindowColors() override { window->SetWindowPort(nullptr); }

    std::shared_ptr<AVSurface> Add(const std::shared_ptr<AVBitmap>& bitmap, const Rect& frame,
                                   std::shared_ptr<AVSurface> parent = {}) {
        const auto surface = AVSurface::Create(window);
        surface->SetFrame(frame);
        if (bitmap) surface->SetBitmap(bitmap, bitmap->GetBounds());
        (parent ? parent : window->GetSurface())->AddSubsurface(surface);
        return surface;
    }
    template <class Pattern>
    static std::shared_ptr<AVBitmap> MakeVideo(int width, int height, const Coding& coding, Pattern getColor,
                                               int lineStep = 1) {
        const auto bitmap = std::make_shared<AVBitmap>(AVBitmap::Format::kYCbCr422);
        bitmap->Resize(width, height, lineStep);
        bitmap->SetColorCode(coding.code);
        Fill422(bitmap->GetPixels(), bitmap->GetRowBytes(), width, height, coding, getColor);
        return bitmap;
    }
    static std::shared_ptr<AVBitmap> MakeOverlay(Color color) {
        const auto bitmap = std::make_shared<AVBitmap>(AVBitmap::Format::kRGBA);
        bitmap->Resize(8, 8);
        bitmap->DrawImage(MakeImage(color));
        return bitmap;
    }

    const std::shared_ptr<AVWindow> window = AVWindow::Create({}, true);
};

TEST_F(AVWindowColors, BarsAndRampsInEveryMatrixAndRange) {
    for (const Coding& coding : kCodings) {
        SCOPED_TRACE(coding.code);
        const auto surface =
            Add(MakeVideo(768, 576, coding, [](int x, int y) { return GetPatch(x / 48, y / 144); }), kBounds);
        ExpectPatches();
        EXPECT_TRUE(Shows(20, 130, kBlack, 0));
        EXPECT_TRUE(Shows(620, 350, kWhite, 0));
        window->GetSurface()->RemoveSubsurface(surface);
        ASSERT_TRUE(Shows(620, 350, kBlack));
    }
}

TEST_F(AVWindowColors, OverlaysKeepColorAndAlphaOverHD) {
    Add(MakeVideo(1920, 1080, kCodings[3], [](int, int) { return Color{40, 200, 120}; }), kBounds);
    Add(MakeOverlay({200, 30, 90}), {0, 0, 100, 100});
    Add(MakeOverlay({200, 30, 90, 64}), {100, 0, 100, 100});
    const auto parent = Add(nullptr, {200, 0, 50, 50});
    parent->SetTransparency(0.5);
    parent->SetClippingChildren(true);
    Add(MakeOverlay({200, 30, 90}), {200, 0, 100, 100}, parent)->SetTransparency(0.5);
    Add(MakeOverlay({200, 30, 90}), {0, 200, 400, 50})->SetEdgeFade({0.1, 0.4, 0.2, 0});

    const Color video = {40, 200, 120}, quarter = {80, 157, 112};
    EXPECT_TRUE(Shows(250, 220, {200, 30, 90}, 0));
    EXPECT_TRUE(Shows(50, 50, {200, 30, 90}, 0));
    EXPECT_TRUE(Shows(150, 50, quarter));
    EXPECT_TRUE(Shows(248, 48, quarter));
    EXPECT_TRUE(Shows(252, 48, video));
    EXPECT_TRUE(Shows(248, 52, video));
    EXPECT_TRUE(Shows(30, 220, video));
    EXPECT_TRUE(Shows(80, 220, quarter));
    EXPECT_TRUE(Shows(379.5, 220, quarter));
}

TEST_F(AVWindowColors, ShowsOnlyTheSourceRectAndOneField) {
    const auto bordered = MakeVideo(64, 64, kCodings[0], [](int x, int y) {
        return x >= 8 && x < 56 && y >= 4 && y < 60 ? kGreen : kRed;
    });
    Add(bordered, {0, 0, 300, 300})->SetBitmapRect({8, 4, 48, 56});
    Add(MakeVideo(
            64, 64, kCodings[0], [](int, int y) { return y % 2 ? kRed : kBlue; }, 2),
        {320, 0, 300, 300});
    for (const double edge : {0, 299}) {
        EXPECT_TRUE(Shows(edge, edge, kGreen));
        EXPECT_TRUE(Shows(320 + edge, edge, kBlue));
    }
}

TEST_F(AVWindowColors, LowerLayersLieOnTopAndObserversDrawAgain) {
    struct Mirror : AVSurfaceObserver {
        bool ObserveSurface(AVSurface& surface) override { return surface.GetLayer() == 5; }
        bool BeginPass(AVSurface&, AVGLContext&, Rect& target) override { return target.x += 200, true; }
        void EndPass() override {}
    } mirror;
    for (const auto& [layer, color] : {std::pair(1, kGreen), {5, kRed}, {3, kBlue}}) {
        const auto surface = AVSurface::Create(window);
        surface->SetLayer(layer);
        surface->SetFrame({0, 0, 20.0 * layer, 100});
        surface->SetBitmap(MakeOverlay(color), {0, 0, 8, 8});
        window->GetSurface()->AddSubsurface(surface);
    }
    window->AddSurfaceObserver(mirror);
    window->SetNeedsDisplay();
    for (const auto& [x, color] : {std::pair(210, kRed), {10, kGreen}, {40, kBlue}, {80, kRed}})
        EXPECT_TRUE(Shows(x, 50, color));
    window->RemoveSurfaceObserver(mirror);
}

TEST_F(AVWindowColors, FollowsTheDensityWithViewsThatAreOlderThanTheFirstFrame) {
    const auto view = std::make_shared<AVView>(window, "early");
    window->GetRootView()->AddSubview(view);
    view->SetFrame({0, 0, 40, 40});
    view->SetNeedsDisplay(true);
    Add(MakeOverlay(kRed), kBounds);
    ASSERT_TRUE(Shows(50, 50, kRed));
    view->SetNeedsDisplay(true);
    EXPECT_EQ(view->GetSurface()->GetBitmap()->GetWidth(), 40 * window->GetDensity());
}

TEST_F(AVWindowColors, NoFrameDuringAnAccessASuspensionOrAFreeze) {
    const auto surface = Add(MakeOverlay(kRed), kBounds);
    Color shown = kRed;
    const auto expectHeldBack = [&](Color color, const std::function<void()>& hold,
                                    const std::function<void()>& release) {
        ASSERT_TRUE(Shows(5, 5, shown));
        hold();
        surface->SetBitmap(MakeOverlay(color), {0, 0, 8, 8});
        RunMainLoopSlice(0.15);
        EXPECT_EQ(GetPixel(5, 5), shown);
        release();
        EXPECT_TRUE(Shows(5, 5, shown = color));
    };
    expectHeldBack(
        kGreen, [&] { window->BeginAccess(0); }, [&] { window->EndAccess(0); });
    expectHeldBack(
        kBlue, [&] { window->SuspendDrawing(); }, [&] { window->ResumeDrawing(); });
    expectHeldBack(
        kRed, [&] { window->DisableContexts(); }, [&] { window->EnableContexts(); });
    expectHeldBack(
        kWhite, [&] { window->Freeze(); }, [&] { const StAVWindowAccess flush(window, kAVAccessFlush); });
    window->Thaw();
    window->SetNeedsClear();
    EXPECT_TRUE(Shows(5, 5, kBlack));
}

TEST_F(AVWindowColors, TakesAnotherContextAndTexturesOfItsOwner) {
    Add(MakeOverlay(kRed), {0, 0, 100, 100});
    ASSERT_TRUE(Shows(5, 5, kRed));
    const auto context = AVGLContext::Create();
    GLuint name = 0;
    {
        const StAVGLContextLock lock(*context);
        glGenTextures(1, &name);
        glBindTexture(GL_TEXTURE_RECTANGLE, name);
        const uint8_t texels[] = {0, 255, 0, 255, 0, 0, 255, 255};
        glTexImage2D(GL_TEXTURE_RECTANGLE, 0, GL_RGBA, 2, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, texels);

        auto broken = std::make_unique<GLProgram>("broken");
        broken->AddShader(GL_FRAGMENT_SHADER, "void main() { nothing; }");
        EXPECT_FALSE(context->GetRenderer().AddProgram(std::move(broken)).IsBuilt());
    }
    window->SetGLContext(context);
    const auto bitmap = std::make_shared<AVBitmap>(AVBitmap::Format::kRGBA);
    bitmap->SetExternalTexture(GL_TEXTURE_RECTANGLE, name, 2, 1);
    Add(bitmap, {100, 0, 100, 100});
    for (const auto& [x, color] : {std::pair(110, kGreen), {190, kBlue}, {5, kRed}})
        EXPECT_TRUE(Shows(x, 50, color));
}

class VideoPresenterTest : public PatchTest {
protected:
    VideoPresenterTest() { presenter.SetBounds(kBounds); }

    static VideoFrame MakeFrame(PixelFormat format, const Coding& coding, int width = 768, int height = 576) {
        VideoFrame frame = VideoFrame::Allocate(PixelFormat::UYVY, width, height);
        frame.color = {.matrix = coding.matrix, .fullRange = coding.isFullRange};
        Fill422(frame.planes[0], frame.rowBytes[0], width, height, coding,
                [&](int x, int y) { return GetPatch(x * kColumns / width, y * kRows / height); });
        return format == PixelFormat::UYVY ? frame
                                           : Scaler(ScaleQuality::Best).Convert(frame, format, width, height);
    }

    VideoPresenter presenter{*host};
};

TEST_F(VideoPresenterTest, ShowsEveryLayoutInItsMatrixAndRange) {
    using enum PixelFormat;
    EXPECT_EQ(presenter.UsesGL(), !Screen::Is("software"));
    const auto expectShown = [&](const VideoFrame& frame, int levels = 2) {
        SCOPED_TRACE(testing::Message()
                     << int(frame.format) << " " << int(frame.color.matrix) << " " << frame.color.fullRange);
        presenter.Show({{.frame = frame, .target = kBounds}});
        ExpectPatches(levels);
        presenter.Show({});
        ASSERT_TRUE(Shows(620, 350, kBlack));
    };
    for (const Coding& coding : kCodings) expectShown(MakeFrame(YUV420P, coding));
    for (const PixelFormat format : {YUV422P, YUV444P, NV12, UYVY, YUYV})
        expectShown(MakeFrame(format, kBT2020, 767, 575));
    expectShown(MakeFrame(RGB24, kCodings[1]), 4);  // converted twice

    VideoFrame untagged = MakeFrame(YUV420P, kCodings[1], 1280, 720);
    untagged.color = {};
    expectShown(untagged);
}

TEST_F(VideoPresenterTest, TurnsFramesAndLaysImagesOverThem) {
    presenter.Show({{.frame = MakeFrame(PixelFormat::YUV420P, kCodings[0]),
                     .target = {100, 0, 200, 320},
                     .quarterTurns = 1},
                    {.image = MakeImage({255, 0, 0, 128}), .target = {0, 300, 640, 60}}});
    EXPECT_TRUE(Shows(50, 330, {128, 0, 0}));
    EXPECT_TRUE(Shows(275, 30, GetPatch(1, 0)));  // the top row has become the right column
    EXPECT_TRUE(Shows(125, 310, {255, 127, 127}));
    EXPECT_TRUE(Shows(50, 50, kBlack));
}

TEST_F(VideoPresenterTest, FollowsItsHostAndDrawsAgainByItself) {
    presenter.Show({{.image = MakeImage(kGreen), .target = kBounds}});
    ASSERT_TRUE(Shows(639, 359, kGreen));
    EXPECT_TRUE(Shows(640, 360, Screen::kGround));
    host->MoveBy(100, 50);
    EXPECT_TRUE(Shows(639, 359, kGreen));
    EXPECT_TRUE(Shows(-1, -1, Screen::kGround));
    presenter.SetBounds({0, 0, 800, 400});
    EXPECT_TRUE(Shows(799, 399, kGreen));
    for (int round = 0; round < 3; ++round) {
        host->SetVisible(false);
        ASSERT_TRUE(Shows(100, 100, Screen::kGround));
        host->SetVisible(true);
        ASSERT_TRUE(Shows(100, 100, kGreen));

        desktopWindow->Hide();
        ASSERT_TRUE(ServeUntil([&] { return !screen.FindGround(); }));
        desktopWindow->Show();
        ASSERT_TRUE(ServeUntil([&] { return screen.FindGround() && GetPixel(100, 100) == kGreen; }));
    }
}

TEST_F(VideoPresenterTest, ClicksReachTheViewBeneath) {
    presenter.Show({{.image = MakeImage(kGreen), .target = kBounds}});
    ASSERT_TRUE(Shows(100, 60, kGreen));
    std::optional<Point> clicked;
    const EventHandler handler(*desktopWindow, {kEventMouseDown}, [&](Event& event) {
        clicked = host->ConvertFromGlobal(event.Get(kParamGlobalMouse));
        return kEventHandled;
    });
    const Point place = screen.ToScreen(host->GetFrame().GetOrigin() + Point{100, 60});
    // Weston learns where the mouse is from a move after its start.
    RunCommand("xdotool mousemove 0 0 mousemove " + std::to_string(int(place.x)) + " " +
               std::to_string(int(place.y)) + " click 1 mousemove 1399 999");
    ASSERT_TRUE(ServeUntil([&] { return clicked.has_value(); }));
    EXPECT_EQ(*clicked, (Point{100, 60}));
}

}  // namespace
