#include "Lib/AV/AVWindow/AVSurface.h"
#include "Lib/AV/AVWindow/AVView.h"
#include "Lib/AV/AVWindow/AVWindow.h"
#include "Lib/AV/AVWindow/AVWindowState.h"
#include "core/threads/MainThread.h"
#include "support/Screen.h"

#include <cmath>
#include <semaphore>
#include <utility>

using namespace av;
using platform::Point;
using platform::Rect;

namespace {

TEST(TViewLayoutScheme, KeepsDistancesOrFractions) {
    const Rect frame = {10, 20, 30, 40}, area = {0, 0, 100, 100}, larger = {0, 0, 200, 400};
    const struct {
        int32_t anchors;
        Rect fixed, proportional;
    } cases[] = {
        {0, frame, {85, 180, 30, 40}},
        {kAnchorMinX | kAnchorMinY, frame, {20, 80, 30, 40}},
        {kAnchorMaxX | kAnchorMaxY, {110, 320, 30, 40}, {50, 200, 30, 40}},
        {kAnchorAll, {10, 20, 130, 340}, {20, 80, 70, 150}},
    };
    for (const auto& [anchors, fixedFrame, proportionalFrame] : cases) {
        TFixedViewLayoutScheme fixed(anchors);
        TProportionalViewLayoutScheme proportional(anchors);
        proportional.SetMinimumSize({70, 0});
        proportional.SetMaximumSize({1000, 150});
        fixed.Capture(frame, area);
        proportional.Capture(frame, area);
        proportional.Capture(frame, {});  // while the video is hidden
        EXPECT_EQ(fixed.Clone()->Apply(frame, larger), fixedFrame) << anchors;
        EXPECT_EQ(proportional.Clone()->Apply(frame, larger), proportionalFrame) << anchors;
    }
}

class Spy : public AVView {
public:
    Spy(const std::shared_ptr<AVWindow>& window, const std::string& name, std::string& log)
        : AVView(window, name), log_(log) {}
    int16_t part = 1;
    uint32_t processed = 0;

private:
    void Note(const std::string& what) { log_ += CopyName() + ":" + what + " "; }
    void Draw(platform::Canvas& canvas) override {
        canvas.FillRect({0, 0, 100, 100}, platform::kWhite), Note("draw");
    }
    void PrepareContent() override { Note("step"); }
    int16_t HitTestPart(Point point) override { return Note(std::to_string(std::lround(point.x))), part; }
    void MouseEntered() override { Note("in"); }
    void MouseExited() override { Note("out"); }
    OSStatus ProcessCommand(uint32_t command) override {
        return command == processed ? Note("command"), noErr : kErrNotHandled;
    }

    std::string& log_;
};

class AVViewTest : public ScreenTest {
protected:
    AVViewTest() { window->SetBounds({5, 7, 768, 576}); }

    std::shared_ptr<Spy> Add(const std::string& name, const Rect& frame,
                             std::shared_ptr<AVView> parent = {}) {
        const auto view = std::make_shared<Spy>(window, name, log);
        (parent ? parent : window->GetRootView())->AddSubview(view);
        view->SetFrame(frame);
        return view;
    }
    std::string TakeLog() {
        platform::RunMainLoopSlice(0);
        return std::exchange(log, {});
    }

    std::string log;
    std::shared_ptr<AVWindow> window = AVWindow::Create({}, false);
};

TEST_F(AVViewTest, DrawsOnceForManyRequestsAndOnlyWhatIsShown) {
    const auto a = Add("a", {10, 10, 50, 50}), b = Add("b", {5, 5, 20, 20}, a);
    EXPECT_EQ(TakeLog(), "a:draw b:draw ");
    std::jthread([&] { b->SetNeedsDisplay(), b->SetNeedsDisplay(); }).join();
    EXPECT_EQ(TakeLog(), "b:draw ");

    const auto bitmap = b->GetSurface()->GetBitmap();
    a->SetFrame({30, 10, 50, 50});
    EXPECT_EQ(TakeLog(), "");
    EXPECT_EQ(b->GetSurface()->GetFrame(), (Rect{35, 15, 20, 20}));
    EXPECT_EQ(b->GetSurface()->GetBitmap(), bitmap);

    window->SetActive(false);
    b->SetNeedsDisplay();
    a->Hide();
    window->SetActive(true);
    EXPECT_EQ(TakeLog(), "");
    a->Show();
    EXPECT_EQ(TakeLog(), "b:draw ");

    b->SetNeedsDisplay();
    window = nullptr;
    b->SetNeedsDisplay(true);
    EXPECT_EQ(TakeLog(), "");
}

TEST_F(AVViewTest, ResizingLeavesNothingForWhichTheMainLoopWaitsWhileAFrameIsDrawn) {
    Add("a", {10, 10, 50, 50});
    window->SetBounds({0, 0, 640, 360});
    std::binary_semaphore hasBegun(0), isServed(0);
    std::jthread drawing([&] {
        const std::lock_guard lock(window->GetState()->mutex);
        hasBegun.release();
        EXPECT_TRUE(isServed.try_acquire_for(kPatience));
    });
    hasBegun.acquire();
    platform::RunMainLoopSlice(0);
    isServed.release();
}

TEST_F(AVViewTest, DrawsInTheWindowsUnitsInsideItsOutset) {
    const auto view = Add("a", {100, 100, 40, 40});
    view->SetDrawingOutset(20, 10);
    view->SetNeedsDisplay(true);
    EXPECT_EQ(view->GetSurface()->GetFrame(), (Rect{96, 98, 48, 44}));
    const platform::Image image = view->GetSurface()->GetBitmap()->MakeLayer({0, 0, 48, 44}).image;
    for (const auto& [x, y, alpha] :
         {std::tuple(3, 2, 0), {4, 1, 0}, {4, 2, 255}, {13, 11, 255}, {14, 11, 0}})
        EXPECT_EQ(image.GetPixel(x, y).alpha, alpha) << x << " " << y;
}

TEST_F(AVViewTest, FollowsTheWindowOrItsReference) {
    const auto a = Add("a", {0, 0, 100, 100}), b = Add("b", {0, 0, 10, 10});
    a->SetLayoutScheme(std::make_unique<TFixedViewLayoutScheme>(kAnchorMaxX | kAnchorMaxY));
    a->SetFrame({600, 400, 100, 100});
    b->SetLayoutScheme(std::make_unique<TFixedViewLayoutScheme>(kAnchorAll));
    b->SetLayoutReference(a);
    window->SetBounds({0, 0, 868, 676});
    EXPECT_EQ(b->GetSurface()->GetFrame(), (Rect{700, 500, 100, 100}));
    a->SuspendLayout();
    window->SetBounds({0, 0, 900, 700});
    EXPECT_EQ(a->GetFrame(), (Rect{700, 500, 100, 100}));
}

TEST_F(AVViewTest, TheFrontmostViewGetsTheMouseAndItsCommandClimbs) {
    const auto a = Add("a", {10, 10, 50, 50}), b = Add("b", {5, 5, 20, 20}, a);
    TakeLog();
    window->HandleMouseMoved({35, 35});
    window->HandleMouseMoved({36, 35});
    window->HandleMouseMoved({200, 35});
    EXPECT_EQ(TakeLog(), "b:200 b:in a:260 b:out a:in a:out ");

    b->SetCommandID(a->processed = 7);
    EXPECT_TRUE(window->HandleMouseDown({20, 20}));
    EXPECT_EQ(TakeLog(), "b:50 a:command ");
    b->part = 0;
    EXPECT_FALSE(window->HandleMouseDown({20, 20}));

    EXPECT_EQ(b->SendCommand(8, true), kErrNotHandled);
    uint32_t arrived = 0;
    const platform::EventHandler handler(
        *host, {platform::kEventCommandProcess}, [&](platform::Event& event) {
            return arrived = event.Get(platform::kParamCommand).commandID, platform::kEventHandled;
        });
    a->SetCommandTarget(host.get());
    EXPECT_EQ(b->SendCommand(8, true), noErr);
    EXPECT_TRUE(ServeUntil([&] { return arrived == 8; }));
}

TEST_F(AVViewTest, AnimatesAndFadesOnTheMainLoop) {
    COneShotMgr::CreateInstance();
    const auto view = Add("a", {0, 0, 10, 10});
    TakeLog();
    window->StartAnimating(view);
    view->FadeTo(0.25, 0.1);
    EXPECT_TRUE(ServeUntil(
        [&] { return log.starts_with("a:step a:step ") && view->GetSurface()->GetTransparency() == 0.75; }));
    window->StopAnimating(*view);
    log.clear();
    platform::RunMainLoopSlice(0.1);
    EXPECT_EQ(log, "");
    COneShotMgr::DestroyInstance();
}

TEST_F(AVViewTest, ScreenReadersFindThePictureAndWhatIsShownOverIt) {
    window->SetWindowPort(host.get());
    Add("a", {10, 10, 50, 50});
    Add("b", {0, 0, 5, 5})->Hide();
    const platform::Accessible picture = host->Describe().children.at(0);
    EXPECT_EQ(std::tuple(picture.role, picture.name, picture.frame),
              std::tuple(platform::Role::kGroup, "Television Picture", Rect{5, 7, 768, 576}));
    ASSERT_EQ(picture.children.size(), 1u);
    EXPECT_EQ(picture.children[0].frame, (Rect{15, 17, 50, 50}));
    window->SetWindowPort(nullptr);
    EXPECT_TRUE(host->Describe().children.empty());
}

}  // namespace
