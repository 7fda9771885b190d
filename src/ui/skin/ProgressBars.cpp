/*
 * Draws a bar as a background in three slices, with a fill as wide as the value or, when
 * indeterminate, a row of moving blobs. Attachments in windows and CustomDockProgressBar share
 * that drawing, while the plain DockProgressBar uses the theme's bar on its tile. For the
 * launcher, Begin comes first, SetProgress follows as often as wished, and End puts back the icon
 * and the window title.
 */
#include "ui/skin/ProgressBars.h"

#include "core/threads/LXTime.h"
#include "platform/desktop/Desktop.h"
#include "ui/draw/SkinImages.h"

#include <cmath>

using namespace platform;

namespace {

constexpr int kTileSize = 128;
constexpr HIRect kTileBar{0, 104, kTileSize, kThemeLargeProgressHeight};
constexpr double kTileInterval = 0.4, kBlobInterval = 0.025;

/// The ends keep their shape in a bar that is higher than the skin's.
ThreeSliceImages LoadSlices(const TCFString& name, double height) {
    const auto load = [&](const char* part) {
        TCGImage image = GetCachedBundleImage(name + part);
        // A picture 20 high at scale 1, in a bar 40 high, gets the scale 0.5 and so comes out
        // twice as high and twice as wide.
        if (image && height > 0) image.scale = image.GetHeight() / height;
        return image;
    };
    return {load("_left.png"), load("_center.png"), load("_right.png")};
}

double GetSkinBarHeight() {
    return GetCachedBundleImage("progressbg_center.png").GetHeight();
}

/// One for all bars.
int StepBlobPhase(int period) {
    static int phase = 0;
    static double lastStep = GetCurrentAbsoluteTime();
    // However many bars draw, the phase goes on by one step per interval, and a pause isn't made
    // up for.
    if (const double now = GetCurrentAbsoluteTime(); now - lastStep > kBlobInterval) {
        phase = (phase + 1) % period;
        lastStep = now;
    }
    // Another bar may have left a phase beyond this bar's period: 50 with a period of 30 gives 20.
    return phase % period;
}

void DrawBlobs(Canvas& canvas, const HIRect& bar, const TCGImage& blob) {
    const HIRect fill = GetProgressFillRect(bar);
    // The blob takes the fill's height and keeps its shape. One of 20 by 10 in a fill 12 high is
    // 24 wide, with a period of 36 and so a gap of 12.
    const double width = blob.GetWidth() * fill.height / blob.GetHeight();
    const int period = int(1.5 * width);
    // A period of 0 would divide by zero in StepBlobPhase and keep the loop below from ending.
    if (period < 1) return;
    for (double x = fill.x + StepBlobPhase(period); x + width < bar.GetRight(); x += period)
        canvas.DrawImage(blob.image, {x, fill.y, width, fill.height});
}

void DrawFill(Canvas& canvas, const HIRect& bar, double fraction) {
    const HIRect whole = GetProgressFillRect(bar);
    const HIRect filled{whole.x, whole.y, std::trunc(fraction * whole.width), whole.height};
    const ThreeSliceImages slices = LoadSlices("progress", whole.height);
    // A fill narrower than both ends can't hold them, so the full-length bar is drawn and clipped.
    // At 5 % of 200 points with ends of 8 each, the first 10 points of it show.
    const bool endsFit = filled.width >= slices.start.GetWidth() + slices.end.GetWidth();
    const CanvasStateSaver saver(canvas);
    if (!endsFit) canvas.Clip(filled);
    DrawThreeSlice(canvas, endsFit ? filled : whole, slices, Orientation::Horizontal);
}

}  // namespace

HIRect GetProgressFillRect(const HIRect& bar) {
    const double scale = GetSkinBarHeight() > 0 ? bar.height / GetSkinBarHeight() : 1;
    const double height = GetCachedBundleImage("progress_center.png").GetHeight() * scale;
    // The margin above also serves at the left. With a background picture 20 high, a fill picture
    // 14 high and a bar 40 high, the fill is 28 high, lies 6 in and is 12 narrower than the bar.
    const double margin = std::trunc((bar.height - height) / 2);
    return {bar.x + margin, bar.y + margin, bar.width - (bar.height - height), height};
}

void DrawSkinnedProgressBar(Canvas& canvas, const HIRect& rect, int32_t minimum, int32_t value,
                            int32_t maximum, bool isIndeterminate) {
    DrawThreeSlice(canvas, rect, LoadSlices("progressbg", rect.height), Orientation::Horizontal);
    const TCGImage blob =
        isIndeterminate ? GetCachedBundleImage("progress_indeterminate_blob.png") : TCGImage();
    // Without a blob picture an indeterminate bar shows its value instead. An empty range leaves
    // the bare background, which also avoids a division by zero.
    if (blob.GetHeight() > 0)
        DrawBlobs(canvas, rect, blob);
    else if (maximum > minimum)
        DrawFill(canvas, rect, std::clamp((double(value) - minimum) / (double(maximum) - minimum), 0.0, 1.0));
}

HIProgressbarCustomDrawAttachment::HIProgressbarCustomDrawAttachment(const CHIView& view, OSType key)
    : HIViewCustomDrawAttachment(view, key) {
    // A view that is already higher keeps its height.
    view.OffsetFrameEdges(0, 0, std::max(GetSkinBarHeight() - view.GetFrame().height, 0.0), 0);
}

void HIProgressbarCustomDrawAttachment::Draw(const Region&, Canvas& canvas) {
    View& view = *GetView();
    // Null for a view of another class, which then counts as determinate.
    const ProgressBar* const bar = view.As<ProgressBar>();
    DrawSkinnedProgressBar(canvas, view.GetBounds(), view.GetMinimum(), view.GetValue(), view.GetMaximum(),
                           bar && bar->IsIndeterminate());
}

DockProgressBar::DockProgressBar(const TCFString& baseImageName)
    : baseImage_(GetCachedBundleImage(baseImageName)) {}

void DockProgressBar::Begin(double fraction) {
    lastDrawingTime_ = 0;
    // Differs from the fraction, so that together with the zeroed time the first progress isn't
    // taken for a repeated or an early one.
    lastFraction_ = fraction - 1;
    SetProgress(fraction);
}

void DockProgressBar::SetProgress(double fraction) {
    // A call that comes too early is dropped, not kept for later.
    if (GetCurrentAbsoluteTime() - lastDrawingTime_ < kTileInterval) return;
    // A negative fraction is let through unchanged, since the blobs move only when drawn again.
    if (fraction == lastFraction_ && fraction >= 0) return;
    lastFraction_ = fraction;
    SetLauncherProgress(std::clamp(fraction, 0.0, 1.0));
    if (baseImage_) {
        StCGBitmapContext tile(kTileSize, kTileSize);
        tile.GetContext().DrawImage(baseImage_.image, {0, 0, kTileSize, kTileSize});
        DrawBar(tile.GetContext(), kTileBar, fraction);
        SetLauncherImage(tile.CopyImage(true).image);
    }
    // Read anew, so that the time spent on drawing doesn't shorten the pause.
    lastDrawingTime_ = GetCurrentAbsoluteTime();
}

void DockProgressBar::End() {
    SetLauncherProgress({});
    SetLauncherImage(baseImage_.image);
    // Letting go of the window allows a later SetMenuText to choose again.
    if (const Ref<Window> window = std::exchange(titledWindow_, nullptr)) window->SetTitle(plainTitle_);
}

void DockProgressBar::SetMenuText(const TCFString& text) {
    for (const Ref<Window>& window : Window::GetAll()) {
        // The first document window is taken and kept until End. Its title is read only then, so
        // texts don't pile up: "40 %" followed by "50 %" gives "50 % – Name".
        if (titledWindow_ || window->GetClass() != WindowClass::kDocument) continue;
        titledWindow_ = window;
        plainTitle_ = window->GetTitle();
    }
    if (!titledWindow_) return;
    titledWindow_->SetTitle(text.IsEmpty() ? plainTitle_ : text.GetUTF8CString() + " – " + plainTitle_);
}

void DockProgressBar::DrawBar(Canvas& canvas, const HIRect& rect, double fraction) {
    DrawThemeProgress(canvas, rect, Appearance::kDark, fraction);
}

void CustomDockProgressBar::DrawBar(Canvas& canvas, const HIRect& rect, double fraction) {
    constexpr int32_t kSteps = 10000;
    // The shared drawing takes whole numbers, so 0.25 becomes 2500 of 10000.
    DrawSkinnedProgressBar(canvas, rect, 0, int32_t(fraction * kSteps), kSteps, fraction < 0);
}
