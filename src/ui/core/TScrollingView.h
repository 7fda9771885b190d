// Scrolling: a platform::ScrollView holds a TScrollContainerView, which holds a TScrollingView.
#pragma once

#include "core/LBroadcaster.h"
#include "ui/core/TViewPlus.h"

#include <utility>

class TScrollContainerView;

/// The content. It scrolls by moving its frame; a subclass that keeps its frame overrides GetContentSize,
/// GetScrollOrigin and ScrollTo.
class TScrollingView : public TContainerView {
    VIEW_CLASS(TScrollingView, "com.ostrev.hif.TScrollingView", "OsVK", "SCR1")
    explicit TScrollingView(platform::View& view) : TContainerView(view) {}

    // The container is looked for in the direct superview and nowhere further up. Pass false where
    // the view may also stand alone; the answer is then null.
    TScrollContainerView* GetScrollContainer(bool mustExist = true) const;
    CHIView GetScrollView() const;
    virtual void BindToContainer();  // its width follows

    // The size of a line step, which the container reports to the scroll view.
    virtual HISize GetLineSize() const { return lineSize_; }
    void SetLineSize(HISize size) { lineSize_ = size; }
    virtual HISize GetContentSize() const;
    virtual HIPoint GetScrollOrigin() const;
    // The container already raises negative origins to 0 when the scroll view asks; other callers
    // must bring an origin within range. An override that leaves the frame alone must see to it
    // that ScrollInfoChanged is called where AutoScroll doesn't do it.
    virtual void ScrollTo(HIPoint origin, bool fromAutoScroll = false);  // doesn't clamp
    virtual void ScrollToTop();
    virtual void ScrollToBottom();
    virtual void ConstrainScroll();  // after the content shrank
    void SetScrollBarsVisible(bool visible);

    /// Scrolls when the drag, or without one the mouse, is near an edge, and goes on while it rests there.
    virtual void AutoScroll(platform::Drag* drag);
    // The switches count per direction: with one off, the depth there is 0 and that coordinate
    // gets no push from the mouse.
    bool AutoScrollsHorizontally() const { return autoScrollsHorizontally_; }
    void SetAutoScrollsHorizontally(bool scrolls) { autoScrollsHorizontally_ = scrolls; }
    bool AutoScrollsVertically() const { return autoScrollsVertically_; }
    void SetAutoScrollsVertically(bool scrolls) { autoScrollsVertically_ = scrolls; }

    bool DrawsFrame() const { return drawsFrame_; }
    void SetDrawsFrame(bool draws) { ChangeBackground(drawsFrame_, draws); }
    /// Without a color the frame is a grey that goes with the background's opacity.
    std::optional<platform::Color> GetFrameColor() const { return frameColor_; }
    void SetFrameColor(std::optional<platform::Color> color) { frameColor_ = color; }
    bool DrawsBackground() const { return drawsBackground_; }
    void SetDrawsBackground(bool draws) { ChangeBackground(drawsBackground_, draws); }
    platform::Color GetBackgroundColor() const { return backgroundColor_; }
    void SetBackgroundColor(platform::Color color) { ChangeBackground(backgroundColor_, color); }
    // Derived from the color's alpha, not stored: an alpha of 51 is an opacity of 0.2. Setting a
    // new background color therefore changes the opacity as well.
    double GetBackgroundOpacity() const { return backgroundColor_.alpha / 255.0; }
    void SetBackgroundOpacity(double opacity);
    const TCGImage& GetBackgroundImage() const { return backgroundImage_; }
    void SetBackgroundImage(const TCGImage& image);
    double GetBackgroundAlpha() const { return backgroundAlpha_; }  // of the image
    // Applies to the image alone; the color beneath it has its own opacity.
    void SetBackgroundAlpha(double alpha) { ChangeBackground(backgroundAlpha_, alpha); }
    bool HasHeaderFlag() const { return hasHeader_; }
    void SetHeaderFlag(bool hasHeader) { hasHeader_ = hasHeader; }

    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    void DrawDropHilite(const platform::Region& dirty, platform::Canvas& canvas) override;
    void TrackDrag(platform::Drag& drag) override;
    bool DragEnter(platform::Drag& drag) override;
    bool DragLeave(platform::Drag& drag) override;
    virtual void BackgroundChanged();
    // Called by the container with the container's bounds, or by Draw with the view's own, so an
    // override must use the rectangle it is given.
    virtual void DrawBackground(const platform::Region& dirty, platform::Canvas& canvas, const HIRect& rect);

    // What happens to the container, in its coordinates.
    virtual void DrawContainerDropFeedback(const platform::Region&, platform::Canvas&,
                                           const HIRect& /*bounds*/) {}
    // By default the container's events are treated like the view's own, which lets a drop beside
    // short content reach it. The point isn't converted, so a HitTest that depends on positions in
    // the content needs its own override here.
    virtual Part ContainerHitTest(HIPoint point) { return HitTest(point); }
    virtual OSStatus ContainerTrack(TCarbonEvent& event, Part& hit) { return Track(event, hit); }
    virtual bool ContainerDragEnter(platform::Drag& drag) { return DragEnter(drag); }
    virtual bool ContainerDragWithin(platform::Drag& drag) { return DragWithin(drag); }
    virtual bool ContainerDragLeave(platform::Drag& drag) { return DragLeave(drag); }
    virtual OSStatus ContainerDragReceive(platform::Drag& drag) { return DragReceive(drag); }
    virtual bool ContainerAcceptsDrops() const { return AcceptsDrops(); }

private:
    template <class T>
    void ChangeBackground(T& field, const T& value) {
        // The exchange stores the new value and hands back the old one for the comparison, so
        // setting the same value again causes no redraw. The field is already up to date when an
        // override of BackgroundChanged runs.
        if (std::exchange(field, value) != value) BackgroundChanged();
    }
    void ContinueAutoScroll();

    bool drawsFrame_ = false, drawsBackground_ = true, hasHeader_ = false;
    platform::Color backgroundColor_{255, 255, 255};
    // White from the start, so the grey derived from the opacity appears after SetFrameColor was
    // given no color.
    std::optional<platform::Color> frameColor_ = platform::Color{255, 255, 255};
    TCGImage backgroundImage_;
    double backgroundAlpha_ = 1;
    HISize lineSize_{16, 16};
    bool autoScrollsHorizontally_ = false, autoScrollsVertically_ = true;
    // The event time, in seconds, before which AutoScroll returns without doing anything. It
    // serves both the waiting time at the start and the spacing between steps.
    double nextAutoScroll_ = 0;
    // Runs while the mouse rests in an edge zone; AutoScroll starts and stops it, and
    // ContinueAutoScroll stops it when the button is up and no drag is left.
    TTimerTask<TScrollingView> autoScrollTimer_{this, &TScrollingView::ContinueAutoScroll};
};

/// Answers the scroll view for the subview that was added last, and hands that what happens beside it.
class TScrollContainerView : public TContainerView, public LListener {
    VIEW_CLASS(TScrollContainerView, "com.ostrev.hif.TScrollContainerView", "OsVK", "SCR0")
    explicit TScrollContainerView(platform::View& view);

    // The held subview of whatever class, whereas GetScrollingView answers null if it isn't a
    // TScrollingView. In that case the sizes and origin fall back to empty ones, the line size to
    // 16 by 16, and drops are refused.
    CHIView GetScrollingSubview() const { return subview_; }
    TScrollingView* GetScrollingView() const { return TScrollingView::FromHIView(subview_, false); }
    void ForgetScrollingSubview();
    virtual HISize GetImageSize() const;
    virtual HISize GetViewSize() const;
    virtual HISize GetLineSize() const;
    virtual HIPoint GetOrigin() const;
    /// Has the scroll view ask again. A new frame of the content does so by itself.
    virtual void ScrollInfoChanged();
    bool GetScrollBarAutoHide() const;
    void SetScrollBarAutoHide(bool hide);
    using TContainerView::SetDragHilite;
    // Replaces the inherited drop frame by two lines in this color.
    void SetDropFrameColor(platform::Color color);

    // TView listens for drag events just after this activation; without it the drag methods below
    // would not be called by events.
    void FinishInitialize(TCarbonEvent&) override { ActivateInterface(kDragAndDrop); }
    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    Part HitTest(HIPoint point) override;
    OSStatus Track(TCarbonEvent& event, Part& hit) override;
    bool AcceptsDrops() const override;
    bool DragEnter(platform::Drag& drag) override;
    bool DragWithin(platform::Drag& drag) override;
    bool DragLeave(platform::Drag& drag) override;
    OSStatus DragReceive(platform::Drag& drag) override;
    void DrawDropFeedback(const platform::Region& dirty, platform::Canvas& canvas) override;
    void DrawDropFrame(platform::Canvas& canvas, const HIRect& rect) override;

private:
    OSStatus HandleScrollEvent(TCarbonEvent& event);
    void GetScrollInfo(TCarbonEvent& event) const;
    void ScrollToEvent(const TCarbonEvent& event);
    void HoldScrollingSubview(const CHIView& subview);
    void HandleMessage(int32_t message, void* parameter) override;
    platform::ScrollView* GetScrollView() const;

    // A counted handle: it keeps the content alive until the content is removed, another subview
    // is added, or ForgetScrollingSubview is called.
    CHIView subview_;
    // True while ScrollToEvent moves the content; mutes ScrollInfoChanged.
    bool isScrolling_ = false;
    std::optional<platform::Color> dropFrameColor_;
    TEventHandler<TScrollContainerView> scrollHandler_{this, &TScrollContainerView::HandleScrollEvent};
};

inline CHIView CreateScrollContainerView(const HIRect& frame = {}, WindowRef window = nullptr) {
    return TScrollContainerView::Create(frame, window);
}
