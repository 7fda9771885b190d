/*
 * Subtitle units wait in order of arrival until SetTimes, called by the timer, finds the first one
 * due. ParseUnit then hands it to a parser that suits its type and works out from when to when the
 * result is shown. SetTimes shows or hides the view by that span, and the view lets the same
 * parser draw. As drawing uses the parser too, it is parsed with, reset and replaced under the
 * lock of the view tree.
 */
#include "Lib/AV/captions/overlay/KavelSubtitlesOverlay.h"

#include "Lib/AV/AVWindow/AVSurface.h"
#include "Lib/AV/AVWindow/AVView.h"
#include "Lib/AV/AVWindow/AVWindow.h"
#include "Lib/AV/captions/subtitles/AVVBIARIBTextSubtitleParser.h"
#include "Lib/AV/captions/subtitles/AVVBIBDSubtitleParser.h"
#include "Lib/AV/captions/subtitles/AVVBIDVBSubtitleParser.h"
#include "Lib/AV/captions/subtitles/AVVBIDVDSubtitleParser.h"
#include "platform/graphics/Canvas.h"
#include "platform/process/ProcessorPin.h"

#include <utility>

namespace av {
namespace {

constexpr double kTickInterval = 0.04;
constexpr int64_t kJitter = kTicksPerSecond / 2;  // by which the player's time may go back without a seek
constexpr int64_t kMaxDistance = 30 * kTicksPerSecond;  // beyond it the timestamp is of another time line
constexpr size_t kMaxUnits = 1000;
constexpr int64_t kMaxWork = 50'000;  // microseconds of each tick

}  // namespace

/// Covers the video.
class KavelSubtitlesOverlayView : public AVView {
public:
    explicit KavelSubtitlesOverlayView(const std::shared_ptr<AVWindow>& window)
        : AVView(window, "KavelSubtitlesOverlayView") {}

    std::unique_ptr<AVVBISubtitleParser> parser;  // under the tree's lock

protected:
    void PrepareContext(platform::Canvas& canvas, const platform::Rect& bounds) override {
        canvas.ClearRect(bounds);
    }
    void Draw(platform::Canvas& canvas) override {
        if (parser) parser->Draw(canvas, GetBounds());
    }
    bool UsesWindowScale() const override { return false; }
};

KavelSubtitlesOverlay::KavelSubtitlesOverlay(const std::shared_ptr<AVWindow>& window, AVOverlayClock clock)
    : view_(std::make_shared<KavelSubtitlesOverlayView>(window)),
      timer_([this, clock = std::move(clock)] { SetTimes(clock()); }) {
    // Stays hidden until SetTimes finds a subtitle whose time has come.
    view_->Hide();
    view_->GetSurface()->SetLayer(kOverlayLayer);
    view_->SetLayoutScheme(std::make_unique<TFixedViewLayoutScheme>(kAnchorAll));
    window->GetRootView()->AddSubview(view_);
    view_->Layout();
}

KavelSubtitlesOverlay::~KavelSubtitlesOverlay() {
    view_->RemoveFromSuperview();
}

void KavelSubtitlesOverlay::OnSubtitleUnit(SubtitleUnit unit) {
    // A new generation makes everything before it obsolete. This comes before the payload is
    // looked at, so an empty unit can serve to clear the overlay.
    if (std::exchange(generation_, unit.generation) != unit.generation) Clear();
    // A full queue loses its oldest unit, not the newest.
    if (units_.size() == kMaxUnits) units_.pop_front();
    if (!unit.payload.empty()) units_.push_back(std::move(unit));
}

void KavelSubtitlesOverlay::SetPalette(std::span<const uint32_t> colors) {
    // A shorter palette replaces just the first entries. The colors reach a DVD parser when it is
    // created, so one that exists keeps its own.
    std::copy_n(colors.begin(), std::min(colors.size(), palette_.size()), palette_.begin());
}

void KavelSubtitlesOverlay::Clear() {
    units_.clear();
    startTime_ = endTime_ = 0;
    view_->Hide();
    const AVView::TreeLock lock = view_->LockTree();
    // The parser is kept along with type_, so the next unit of the same type goes on with it.
    if (view_->parser) view_->parser->Reset();
}

void KavelSubtitlesOverlay::SetEnabled(bool isEnabled) {
    // Only the timer stops when disabled: units still arrive and wait, up to the limit of the
    // queue.
    if (isEnabled) return timer_.Start(kTickInterval, true);
    timer_.Stop();
    view_->Hide();
}

void KavelSubtitlesOverlay::SetProcessing(bool isProcessing) {
    isProcessing_ = isProcessing;
    Clear();
}

bool KavelSubtitlesOverlay::IsShowing() const {
    return view_->IsShownInHierarchy();
}

void KavelSubtitlesOverlay::SetTimes(const AVOverlayTimes& times) {
    const auto isDue = [&](const SubtitleUnit& unit) {
        // The unit's timestamp is compared with the stream's clock while they are at most 30
        // seconds apart. Beyond that the two can't be compared, and the reference time decides
        // against the continuous time.
        if (std::abs(unit.pts - times.clockTime) > kMaxDistance)
            return unit.referenceTime <= times.currentTime;
        return unit.pts <= times.clockTime;
    };
    // A strange film may hold more than there is time to draw: the rest waits for the next tick.
    const int64_t end = platform::GetThreadProcessorMicroseconds() + kMaxWork;
    for (; isProcessing_ && !units_.empty() && isDue(units_.front()); units_.pop_front()) {
        if (platform::GetThreadProcessorMicroseconds() > end) break;
        ParseUnit(units_.front(), times);
    }
    // Equal start and end mean that there is nothing to show, as after Clear or a parse that gives
    // a duration of zero.
    if (IsEnabled() && endTime_ > startTime_ && times.currentTime >= startTime_ - kJitter &&
        times.currentTime < endTime_)
        view_->Show();
    else
        view_->Hide();
}

void KavelSubtitlesOverlay::ParseUnit(const SubtitleUnit& unit, const AVOverlayTimes& times) {
    const AVView::TreeLock lock = view_->LockTree();
    // A parser's state means nothing to another type, so a change of type starts with a fresh
    // parser and no span. Where CreateParser gives none, units of that type are dropped.
    if (std::exchange(type_, unit.type) != unit.type) {
        view_->parser = CreateParser(unit.type);
        startTime_ = endTime_ = 0;
    }
    // A unit that completes no picture leaves the current span as it is.
    if (!view_->parser || !view_->parser->Parse(unit.payload)) return;
    const int64_t lateness = times.clockTime - unit.pts;
    // Moves the timestamp to continuous time. With the clock at 100 s, a unit of 98 s is 2 s late;
    // if the continuous time is 500 s, it starts at 498 s, and a duration of 5 s ends it at 503 s.
    startTime_ = unit.pts >= 0 && std::abs(lateness) <= kMaxDistance ? times.currentTime - lateness
                                                                     : unit.referenceTime;
    endTime_ = startTime_ + view_->parser->GetDuration();
    view_->SetNeedsDisplay();
}

/// None for the text subtitles of Blu-ray discs.
std::unique_ptr<AVVBISubtitleParser> KavelSubtitlesOverlay::CreateParser(VBIUnit::Type type) const {
    if (type == VBIUnit::kDVBSubtitle) return std::make_unique<AVVBIDVBSubtitleParser>();
    if (type == VBIUnit::kBluRayGraphics) return std::make_unique<AVVBIBDSubtitleParser>();
    if (type == VBIUnit::kARIBCaption)
        return std::make_unique<AVVBIARIBTextSubtitleParser>(captionComponent_);
    if (type != VBIUnit::kDVDSubpicture) return nullptr;
    auto parser = std::make_unique<AVVBIDVDSubtitleParser>();
    parser->SetVideoSize(videoWidth_, videoHeight_);
    parser->SetPalette(palette_, false);
    return parser;
}

}  // namespace av
