/*
 * Moves a content view behind a fixed container and keeps the surrounding scroll view informed.
 * The scroll view asks the container for sizes and origin by event, and the container asks its
 * content. A scroll event goes the other way and ends in the content's ScrollTo, which moves the
 * content's frame. When the frame changes for another reason, a broadcaster on the content
 * notifies the container, which has the scroll view ask again; isScrolling_ breaks that circle
 * while the scroll view itself is the cause. The container also draws the content's background and
 * passes on hits, tracking and drags that reach it.
 */
#include "ui/core/TScrollingView.h"

#include "core/Errors.h"
#include "platform/ui/Input.h"
#include "ui/attachments/HIViewBinder.h"
#include "ui/attachments/MouseAttachments.h"

#include <cmath>

using platform::Canvas;
using platform::Color;
using platform::Drag;
using platform::Region;

namespace {

// The message that the broadcaster attached to the content sends; HandleMessage compares against
// the same constant.
constexpr int32_t kSizeChanged = FourCC("SiZC");
constexpr double kTick = 1 / 60.0;

/// How far the mouse is inside the zone at one end of a length; negative at its start.
double GetDepthInEdgeZone(double mouse, double length) {
    // With a length of 200, a mouse at 5 gives 5 - 20 = -15 and one at 180 gives 180 - 165 = 15.
    // Between 20 and 165 the answer is 0, as it is at or beyond either end. In a length so short
    // that the zones overlap, the start zone wins.
    constexpr double kStartZone = 20, kEndZone = 35;
    if (mouse > 0 && mouse < kStartZone) return mouse - kStartZone;
    return mouse > length - kEndZone && mouse < length ? mouse - (length - kEndZone) : 0;
}

HIViewBroadcaster* FindBroadcaster(const CHIView& view) {
    return HIViewAttachment::Find<HIViewBroadcaster>(view, HIViewBroadcaster::kKey);
}

}  // namespace

TScrollContainerView* TScrollingView::GetScrollContainer(bool mustExist) const {
    return TScrollContainerView::FromHIView(view_.GetSuperview(), mustExist);
}

// Two levels up, past the container. The handle is null when the view has no superview, so callers
// must test it.
CHIView TScrollingView::GetScrollView() const {
    return view_.GetSuperview() ? view_.GetSuperview()->GetSuperview() : nullptr;
}

void TScrollingView::BindToContainer() {
    GetView().BindToSuperview(0, HIViewBinder::kHorizontal);
}

// The frame is as large as the whole content, not just the part that shows.
HISize TScrollingView::GetContentSize() const {
    return Frame().GetSize();
}

// The frame's origin with its sign turned: a frame at y = -120 means that the content is scrolled
// down by 120.
HIPoint TScrollingView::GetScrollOrigin() const {
    return HIPoint() - Frame().GetOrigin();
}

void TScrollingView::ScrollTo(HIPoint origin, bool) {
    SetFrame(HIRect::At(HIPoint() - origin, Frame().GetSize()));
}

void TScrollingView::ScrollToTop() {
    ScrollTo({GetScrollOrigin().x, 0});
}

// Content 500 high in a container 200 high goes to 300. Content 100 high would give -100, which
// the maximum turns into 0, so short content stays at the top.
void TScrollingView::ScrollToBottom() {
    const double visibleHeight = GetView().GetSuperview().GetBounds().height;
    ScrollTo({GetScrollOrigin().x, std::max(0.0, GetContentSize().height - visibleHeight)});
}

// If the content shrinks to 250 while 200 are visible and the origin is 300, then 300 + 200
// exceeds 250 and ScrollToBottom moves the origin to 50. An origin that still fits is left alone.
void TScrollingView::ConstrainScroll() {
    const double top = GetScrollOrigin().y;
    if (top < 0) return ScrollToTop();
    if (top + GetView().GetSuperview().GetBounds().height > GetContentSize().height) ScrollToBottom();
}

void TScrollingView::SetScrollBarsVisible(bool visible) {
    const CHIView scrollView = GetScrollView();
    if (!scrollView) return;
    for (const CHIView& view : scrollView.GetSubviews())
        if (view.GetKind().kind == platform::kKindScrollBar) view.SetVisible(visible);
}

// Works in small steps: each call that gets past the time check scrolls once and keeps the timer
// running, and the timer calls again through ContinueAutoScroll. A mouse outside both edge zones
// stops the timer.
void TScrollingView::AutoScroll(Drag* drag) {
    const double now = platform::GetCurrentEventTime();
    // After a pause of more than 50 ticks, scrolling must first wait 10 ticks, about a sixth of a
    // second. The timer isn't started yet, so another call after that wait has to begin the
    // scrolling.
    if (nextAutoScroll_ < now - 50 * kTick) nextAutoScroll_ = now + 10 * kTick;  // a drag that only passes
    if (now < nextAutoScroll_) return;
    // Drag events and the timer both lead here; the half tick keeps them from scrolling twice at
    // nearly the same moment.
    nextAutoScroll_ = now + kTick / 2;

    // The edges are those that the user sees.
    const HIRect visible = view_.GetVisibleRect();
    // Relative to the visible part, since the edge zones are measured from its corner and not from
    // that of the content.
    const HIPoint mouse = (drag ? GetDragMouseLocation(*drag) : GetMouseLocation()) - visible.GetOrigin();
    const HIPoint depth{autoScrollsHorizontally_ ? GetDepthInEdgeZone(mouse.x, visible.width) : 0,
                        autoScrollsVertically_ ? GetDepthInEdgeZone(mouse.y, visible.height) : 0};
    if (depth == HIPoint()) return autoScrollTimer_.Stop();
    autoScrollTimer_.Start(kTick, true);

    const HIPoint origin = GetScrollOrigin();
    const HISize content = GetContentSize();
    // Scrolling can run code that removes the view; the handle keeps it alive until this method is
    // done.
    const CHIView held = GetView();
    // The deeper in the zone, the faster: at depth 15 an origin of 100 goes to 130. The outer
    // maximum comes last, so that content smaller than the visible part yields 0 and not a
    // negative origin.
    ScrollTo({std::max(0.0, std::min(origin.x + 2 * depth.x, content.width - visible.width)),
              std::max(0.0, std::min(origin.y + 2 * depth.y, content.height - visible.height))},
             true);
    // A subclass that scrolls without moving its frame causes no bounds change, so the container
    // is told directly.
    if (TScrollContainerView* container = GetScrollContainer(false)) container->ScrollInfoChanged();
}

// The timer's task. It ends when there is neither a drag nor a pressed mouse button; otherwise the
// mouse location stands in for the drag's.
void TScrollingView::ContinueAutoScroll() {
    if (!GetCurrentDrag() && !platform::StillDown()) return autoScrollTimer_.Stop();
    AutoScroll(nullptr);
}

// Scrolls first, so that the drop target is updated against the content's new position.
void TScrollingView::TrackDrag(Drag& drag) {
    AutoScroll(&drag);
    UpdateDropTarget(drag);
}

/// Whichever of the two the drag has reached, the container draws the frame around what can be seen.
bool TScrollingView::DragEnter(Drag& drag) {
    const bool accepts = TContainerView::DragEnter(drag);
    if (TScrollContainerView* const container = GetScrollContainer(false))
        container->SetDragHilite(accepts && !drag.isInsideSenderWindow);
    return accepts;
}

bool TScrollingView::DragLeave(Drag& drag) {
    if (TScrollContainerView* const container = GetScrollContainer(false)) container->SetDragHilite(false);
    return TContainerView::DragLeave(drag);
}

void TScrollingView::SetBackgroundOpacity(double opacity) {
    SetBackgroundColor(backgroundColor_.WithAlpha(opacity));
}

void TScrollingView::SetBackgroundImage(const TCGImage& image) {
    backgroundImage_ = image;
    BackgroundChanged();
}

// The superview is invalidated too, because inside a container it is the container that draws this
// background.
void TScrollingView::BackgroundChanged() {
    Invalidate();
    if (view_.GetSuperview()) view_.GetSuperview()->Invalidate();
}

// Draws its own background just when it has no container. Otherwise the container paints it over
// the visible area, where it stays put while the content moves.
void TScrollingView::Draw(const Region& dirty, Canvas& canvas) {
    if (!GetScrollContainer(false)) DrawBackground(dirty, canvas, Bounds());
}

void TScrollingView::DrawDropHilite(const Region& dirty, Canvas& canvas) {
    if (!GetScrollContainer(false)) TViewPlus::DrawDropHilite(dirty, canvas);
}

// The rectangle is that of whoever draws, the container or this view. The image keeps its size and
// is centered: 100 wide in 300 leaves 100 on both sides, while 400 wide extends 50 beyond each.
// Without the background there is no image either, but the frame is independent of both.
void TScrollingView::DrawBackground(const Region&, Canvas& canvas, const HIRect& rect) {
    if (drawsBackground_) canvas.FillRect(rect, backgroundColor_);
    if (drawsBackground_ && backgroundImage_) {
        const HISize size = backgroundImage_.GetSize();
        canvas.DrawImage(backgroundImage_.image,
                         rect.Inset((rect.width - size.width) / 2, (rect.height - size.height) / 2),
                         backgroundAlpha_);
    }
    if (!drawsFrame_) return;
    const double opacity = GetBackgroundOpacity();
    // The half puts the middle of the line on the middle of a pixel, so that it stays sharp: x =
    // 10.3 becomes 10.5. One less in width and height keeps the far sides inside. Without a color,
    // opacity 1 gives black and 0.25 a light grey of 0.75 at alpha 0.25.
    canvas.StrokeRect({std::trunc(rect.x) + 0.5, std::trunc(rect.y) + 0.5, rect.width - 1, rect.height - 1},
                      frameColor_.value_or(Color::FromGray(1 - opacity, opacity)));
}

TScrollContainerView::TScrollContainerView(platform::View& view) : TContainerView(view) {
    ChangeAutoInvalidateFlags(kAutoInvalidateOnActivate | kAutoInvalidateOnHilite | kAutoInvalidateOnEnable,
                              0);
    scrollHandler_.Install(view, {kEventScrollableGetInfo, kEventScrollableScrollTo,
                                  kEventControlAddedSubview, kEventControlRemovingSubview});
}

OSStatus TScrollContainerView::HandleScrollEvent(TCarbonEvent& event) {
    const CHIView subview = event.Get(kParamView);
    switch (event.GetType()) {
        case kEventScrollableGetInfo:
            GetScrollInfo(event);
            break;
        case kEventScrollableScrollTo:
            ScrollToEvent(event);
            break;
        case kEventControlAddedSubview:
            // The enabler view is a helper among the subviews and must not take the place of the
            // content.
            if (subview.GetID() != TPostDrawEnablerView::kID) HoldScrollingSubview(subview);
            break;
        default:
            // The remaining event is the removal of a subview; one that isn't the held content
            // changes nothing.
            if (subview == subview_) ForgetScrollingSubview();
    }
    return noErr;
}

// Lets go of the former content first, so that its bounds changes no longer arrive here. A
// broadcaster already on the new subview is shared instead of attaching a second one.
void TScrollContainerView::HoldScrollingSubview(const CHIView& subview) {
    ForgetScrollingSubview();
    subview_ = subview;
    HIViewBroadcaster* broadcaster = FindBroadcaster(subview);
    if (!broadcaster) broadcaster = &Attach<HIViewBroadcaster>(subview, kSizeChanged);
    broadcaster->AddListener(this);
    broadcaster->AddEventType(kEventControlBoundsChanged);
    ScrollInfoChanged();
}

void TScrollContainerView::ForgetScrollingSubview() {
    // Must come before the handle is cleared, since the broadcaster is found through it.
    if (HIViewBroadcaster* broadcaster = FindBroadcaster(subview_)) broadcaster->RemoveListener(this);
    subview_ = {};
}

void TScrollContainerView::GetScrollInfo(TCarbonEvent& event) const {
    event.Set(kParamScrollInfo, {GetImageSize(), GetViewSize(), GetLineSize(), GetOrigin()});
}

// Negative origins become 0 here, because ScrollTo doesn't clamp; the far end is passed on as it
// came.
void TScrollContainerView::ScrollToEvent(const TCarbonEvent& event) {
    TScrollingView* content = GetScrollingView();
    if (!content) return;
    const HIPoint origin = event.Get(kParamOrigin);
    // While this is set, the frame change caused by ScrollTo isn't reported back to the scroll
    // view that asked for it. The former value is put back rather than false, so a nested scroll
    // doesn't end the outer one's silence.
    const bool wasScrolling = std::exchange(isScrolling_, true);
    CatchAndReport("scrolling", [&] {
        content->ScrollTo({std::max(0.0, origin.x), std::max(0.0, origin.y)});
    });
    isScrolling_ = wasScrolling;
}

void TScrollContainerView::HandleMessage(int32_t message, void*) {
    if (message == kSizeChanged) ScrollInfoChanged();
}

void TScrollContainerView::ScrollInfoChanged() {
    if (!isScrolling_ && view_.GetSuperview())
        view_.GetSuperview()->Send(TCarbonEvent(kEventScrollableInfoChanged));
}

HISize TScrollContainerView::GetImageSize() const {
    return GetScrollingView() ? GetScrollingView()->GetContentSize() : HISize();
}

// The container's own frame is the window onto the content, so its size is the visible size.
HISize TScrollContainerView::GetViewSize() const {
    return Frame().GetSize();
}

HISize TScrollContainerView::GetLineSize() const {
    return GetScrollingView() ? GetScrollingView()->GetLineSize() : HISize{16, 16};
}

HIPoint TScrollContainerView::GetOrigin() const {
    return GetScrollingView() ? GetScrollingView()->GetScrollOrigin() : HIPoint();
}

platform::ScrollView* TScrollContainerView::GetScrollView() const {
    return view_.GetSuperview() ? view_.GetSuperview()->As<platform::ScrollView>() : nullptr;
}

bool TScrollContainerView::GetScrollBarAutoHide() const {
    return GetScrollView() && GetScrollView()->AutoHidesScrollBars();
}

void TScrollContainerView::SetScrollBarAutoHide(bool hide) {
    if (GetScrollView()) GetScrollView()->SetAutoHidesScrollBars(hide);
}

void TScrollContainerView::SetDropFrameColor(Color color) {
    dropFrameColor_ = color;
    Invalidate();
}

void TScrollContainerView::Draw(const Region& dirty, Canvas& canvas) {
    if (TScrollingView* content = GetScrollingView()) content->DrawBackground(dirty, canvas, Bounds());
}

Part TScrollContainerView::HitTest(HIPoint point) {
    return GetScrollingView() ? GetScrollingView()->ContainerHitTest(point) : Part(kPartNone);
}

OSStatus TScrollContainerView::Track(TCarbonEvent& event, Part& hit) {
    // Tracking may run code that removes the content; the handle keeps it alive until tracking
    // returns.
    const CHIView held = subview_;
    return GetScrollingView() ? GetScrollingView()->ContainerTrack(event, hit) : kErrNotHandled;
}

bool TScrollContainerView::AcceptsDrops() const {
    return GetScrollingView() && GetScrollingView()->ContainerAcceptsDrops();
}

bool TScrollContainerView::DragEnter(Drag& drag) {
    const bool accepts = GetScrollingView() && GetScrollingView()->ContainerDragEnter(drag);
    SetDragHilite(accepts && !drag.isInsideSenderWindow);
    return accepts;
}

bool TScrollContainerView::DragWithin(Drag& drag) {
    return GetScrollingView() && GetScrollingView()->ContainerDragWithin(drag);
}

bool TScrollContainerView::DragLeave(Drag& drag) {
    const bool answer = GetScrollingView() && GetScrollingView()->ContainerDragLeave(drag);
    SetDragHilite(false);
    return answer;
}

OSStatus TScrollContainerView::DragReceive(Drag& drag) {
    return GetScrollingView() ? GetScrollingView()->ContainerDragReceive(drag) : kErrNotHandled;
}

// The content's feedback is drawn first and so lies beneath the inherited one.
void TScrollContainerView::DrawDropFeedback(const Region& dirty, Canvas& canvas) {
    if (TScrollingView* content = GetScrollingView())
        content->DrawContainerDropFeedback(dirty, canvas, Bounds());
    TViewPlus::DrawDropFeedback(dirty, canvas);
}

void TScrollContainerView::DrawDropFrame(Canvas& canvas, const HIRect& rect) {
    if (!dropFrameColor_) return TViewPlus::DrawDropFrame(canvas, rect);
    StrokeDropFrame(canvas, rect, *dropFrameColor_);
    // A second line, 1.5 further in and at half the opacity: an alpha of 255 becomes 0.5, one of
    // 204 becomes 0.4.
    StrokeDropFrame(canvas, rect.Inset(1.5, 1.5),
                    dropFrameColor_->WithAlpha(dropFrameColor_->alpha / 255.0 / 2));
}
