// The views that lie over the video: captions, subtitles. Each draws into a bitmap of its own, which its
// surface shows. A redraw has two steps: Render draws what has changed, Commit hands frames and new bitmaps
// to the surfaces.
#pragma once

#include "Lib/AV/AVWindow/TAccessibleObject.h"
#include "Lib/AV/AVWindow/TViewLayoutScheme.h"

#include <mutex>
#include <optional>

namespace platform {
class Canvas;
class EventTarget;
}  // namespace platform

namespace av {

class AVBitmap;
class AVSurface;
class AVWindow;
struct AVWindowState;

/// Always held by a shared pointer. Any thread: every operation takes the lock that the views of a window
/// share, and the hooks are called under it.
class AVView : public TAccessibleObject, public std::enable_shared_from_this<AVView> {
public:
    using TreeLock = std::unique_lock<std::recursive_mutex>;
    static constexpr uint32_t kOwnCommand = 0xFFFFFFFF;

    AVView(const std::shared_ptr<AVWindow>& window, std::string name);
    ~AVView() override;

    /// Subclasses change what their Draw reads under it.
    [[nodiscard]] TreeLock LockTree() const;
    std::shared_ptr<AVWindow> GetWindow() const;                               // empty once it is gone
    const std::shared_ptr<AVSurface>& GetSurface() const { return surface_; }  // at layer -50
    std::string CopyName() const;

    // The tree. A view holds its subviews; the last one is in front.
    void AddSubview(const std::shared_ptr<AVView>& child);
    void RemoveFromSuperview();
    std::shared_ptr<AVView> GetSuperview() const;
    /// Update of this view and all below it.
    void UpdateTree();
    /// Counts down and gives each surface of the tree that layer.
    void AssignSurfaceLevels(int32_t& counter);

    void Show();
    void Hide();
    bool IsShownInHierarchy() const;
    void SetEnabled(bool isEnabled);
    bool IsEnabled() const override { return isEnabled_; }
    void SetSurfaceAlpha(double alpha);
    /// On the main loop, from the present alpha.
    void FadeTo(double alpha, double seconds);

    // Place, in points. A frame lies in the superview.
    void SetFrame(const platform::Rect& frame);
    platform::Rect GetFrame() const;
    virtual platform::Rect GetBounds() const;
    platform::Point GetOriginInRoot() const;
    /// None without a window.
    std::optional<platform::Point> LocalToGlobal(platform::Point point) const;
    std::optional<platform::Point> GlobalToLocal(platform::Point point) const;
    platform::Point GetMouseLocation() const;  // in the units of Draw
    /// Points for each of the units in which the view draws.
    double GetScale() const;
    /// Room beyond the frame for shadows and outlines: twice this many units on each side.
    void SetDrawingOutset(double horizontal, double vertical);

    void SetLayoutScheme(std::unique_ptr<TViewLayoutScheme> scheme);
    TViewLayoutScheme* GetLayoutScheme() const;
    /// The scheme places the view against that one instead of its superview.
    void SetLayoutReference(const std::shared_ptr<AVView>& reference);
    std::shared_ptr<AVView> GetLayoutReference() const;
    void RemoveDependent(const std::shared_ptr<AVView>& view);
    /// Takes the frame that the scheme gives.
    virtual void Layout();
    void LayoutSubviews();
    void CaptureLayout();
    /// For this view and all below it. Resuming captures their places anew.
    void SuspendLayout();
    void ResumeLayout();

    /// The content has changed. `now` redraws this view on the calling thread; else the main loop redraws the
    /// tree, once for any number of requests.
    void SetNeedsDisplay(bool now = false);
    void RequestRedraw();
    void RedrawNow(bool onlyThis);
    /// For a caller that holds a window access and asks for the frame itself.
    bool RenderAndCommit(bool onlyThis);
    /// One step of an animation (AVWindow::StartAnimating).
    virtual void PrepareContent() {}

    // Input, on the main thread.
    bool MouseDown(platform::Point inSuperview);
    std::shared_ptr<AVView> HitTest(platform::Point point);
    virtual void MouseEntered() {}
    virtual void MouseMoved() {}
    virtual void MouseExited() {}
    // These three ask the subviews.
    virtual bool HandleKey(bool isDown, uint32_t key);
    virtual OSStatus HandleCommand(uint32_t command);
    virtual OSStatus HandleCommandStatus(uint32_t command);
    void SetCommandID(uint32_t command) { commandID_ = command; }
    uint32_t GetCommandID() const { return commandID_; }
    /// Gets the commands that no view processes. It outlives the view.
    void SetCommandTarget(platform::EventTarget* target) { commandTarget_ = target; }
    platform::EventTarget* GetCommandTarget() const { return commandTarget_; }
    /// To this view and up the tree, at once or from the main loop.
    OSStatus SendCommand(uint32_t command, bool isSynchronous);

    platform::Role CopyAccessibleRole() const override;
    platform::Rect GetAccessibleFrame() const override;
    std::vector<std::shared_ptr<TAccessibleObject>> CopyAccessibleChildren() const override;
    int32_t CountAccessibleActions() const override { return 0; }

protected:
    /// In points, or with UsesWindowScale in the window's units; y down.
    virtual void Draw(platform::Canvas& /*canvas*/) {}
    /// Before Draw, in pixels of the bitmap. It still holds what was drawn last.
    virtual void PrepareContext(platform::Canvas& /*canvas*/, const platform::Rect& /*bounds*/) {}
    /// A view may draw at a size of its own, in pixels, which is then stretched over its frame.
    virtual void AdjustBackingSize(platform::Size& /*size*/) {}
    virtual bool UsesWindowScale() const { return true; }
    virtual bool AlignsToPixels() const { return false; }
    virtual bool HasContent() const { return true; }
    virtual bool KeepsContent() const { return false; }  // SetNeedsDisplay doesn't draw it anew

    virtual void Update() {}
    virtual void FrameChanged(const platform::Rect& /*old*/, const platform::Rect& /*current*/) {}
    virtual void VisibilityChanged() {}
    virtual void DidMoveToSuperview() {}

    // Points are in the units of Draw; part 0 is none.
    virtual int16_t HitTestPart(platform::Point /*point*/) { return 0; }
    virtual OSStatus TrackHit(platform::Point /*point*/, int16_t& /*part*/) { return kErrNotHandled; }
    virtual OSStatus HandleHit(int16_t part);
    virtual void SubviewWasClicked(AVView& subview);
    virtual OSStatus ProcessCommand(uint32_t /*command*/) { return kErrNotHandled; }
    virtual void CommandProcessed(uint32_t /*command*/) {}

private:
    void DidShow();
    void DidHide();
    void ApplyFrame(const platform::Rect& frame);
    void LayoutSubviewsDeep();
    void StepFade(uint32_t fade, double from, double to, double start, double seconds);

    platform::Size GetOutset() const;  // on each side, in points
    bool Render(bool onlyThis);
    bool RenderContent();
    void MakeBacking();
    bool Commit(bool onlyThis);

    // AVViewInput.cpp
    bool ContainsWithEdges(platform::Point point) const;
    platform::Point ToContentUnits(platform::Point point) const;
    OSStatus AskSubviews(OSStatus (AVView::*handle)(uint32_t), uint32_t command);

    const std::shared_ptr<AVWindowState> state_;
    const std::shared_ptr<AVSurface> surface_;
    std::weak_ptr<AVView> superview_;
    std::vector<std::shared_ptr<AVView>> subviews_;
    bool isShown_ = true;
    std::atomic<bool> isEnabled_ = true;
    uint32_t fade_ = 0;  // a new one ends the last

    platform::Rect frame_ = {-1, -1, -1, -1};
    platform::Size exactSize_ = {-1, -1};  // before it was aligned to pixels
    platform::Size outset_;
    std::unique_ptr<TViewLayoutScheme> scheme_, suspendedScheme_;
    std::weak_ptr<AVView> layoutReference_;
    std::vector<std::weak_ptr<AVView>> dependents_;

    std::shared_ptr<AVBitmap> backing_;
    platform::Size backingSize_;  // in pixels
    double backingDensity_ = 1;
    double windowDensity_ = 1;  // when the backing was made
    bool needsRender_ = true;
    bool needsNewBacking_ = true;
    bool hasUncommittedFrame_ = false;
    bool isDisplayPending_ = false;  // requested while hidden
    bool isRedrawPosted_ = false;    // of the root; a redraw that comes before it replaces it

    std::atomic<uint32_t> commandID_ = 0;
    std::atomic<platform::EventTarget*> commandTarget_ = nullptr;
};

/// The whole area of the video. It draws nothing itself.
class AVRootView : public AVView {
public:
    using AVView::AVView;
    std::string CopyAccessibleDescription() const override { return "Television Picture"; }
};

}  // namespace av
