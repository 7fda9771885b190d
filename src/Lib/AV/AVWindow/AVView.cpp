/*
 * Keeps a tree of overlay views in step with a parallel tree of surfaces, one for each view. A
 * change to a frame or to content sets flags on the view and goes to RequestRedraw, which posts
 * one redraw for the root. That redraw walks the tree twice: Render fills bitmaps that are out of
 * date, then Commit passes on frames and bitmaps inside a window access. A hidden view keeps its
 * flags, and DidShow takes the request up again. The mutex in the window's state is recursive, so
 * hooks called under it may call back into the tree.
 */
#include "Lib/AV/AVWindow/AVView.h"

#include "Lib/AV/AVWindow/AVSurface.h"
#include "Lib/AV/AVWindow/AVWindow.h"
#include "Lib/AV/AVWindow/AVWindowState.h"
#include "Lib/AV/runtime/AVTime.h"
#include "core/threads/MainThread.h"

#include <cmath>
#include <utility>

namespace av {

using platform::Point;
using platform::Rect;
using platform::Size;

AVView::AVView(const std::shared_ptr<AVWindow>& window, std::string name)
    : state_(window->GetState()), surface_(AVSurface::Create(window, std::move(name))) {
    constexpr int32_t kOverlayLayer = -50;
    surface_->SetLayer(kOverlayLayer);
    surface_->SetFrame(frame_);
}

// Subviews can outlive this view through other owners, so their surfaces are taken out of its
// surface here.
AVView::~AVView() {
    for (const auto& child : subviews_) surface_->RemoveSubsurface(child->surface_);
}

AVView::TreeLock AVView::LockTree() const {
    return TreeLock(state_->viewMutex);
}

std::shared_ptr<AVWindow> AVView::GetWindow() const {
    return surface_->GetWindow();
}

std::string AVView::CopyName() const {
    return surface_->GetName();
}

// The tree

void AVView::AddSubview(const std::shared_ptr<AVView>& child) {
    // A view has one superview at most, so the child leaves its old one first. Its surface frame
    // is in root coordinates, which depend on the chain above it, and must be committed again even
    // if frame_ stays the same.
    const TreeLock lock = LockTree();
    if (child->GetSuperview().get() == this) return;
    child->RemoveFromSuperview();
    subviews_.push_back(child);
    child->superview_ = weak_from_this();
    surface_->AddSubsurface(child->surface_);
    child->hasUncommittedFrame_ = true;
    child->DidMoveToSuperview();
}

void AVView::RemoveFromSuperview() {
    // The superview's list may hold the last reference. Being declared before the lock, `self`
    // also outlives it, so the view and its hold on the mutex aren't gone before the unlock.
    const auto self = shared_from_this();
    const TreeLock lock = LockTree();
    const auto parent = std::exchange(superview_, {}).lock();
    if (!parent) return;
    parent->surface_->RemoveSubsurface(surface_);
    std::erase(parent->subviews_, self);
}

std::shared_ptr<AVView> AVView::GetSuperview() const {
    const TreeLock lock = LockTree();
    return superview_.lock();
}

void AVView::UpdateTree() {
    const TreeLock lock = LockTree();
    Update();
    // Walks a copy, because an Update hook may add or remove subviews.
    for (const auto& child : std::vector(subviews_)) child->UpdateTree();
}

// A view takes its number before its subviews, and lower layers lie on top. From 0, a root with
// subviews A and B gets -1, A -2 and B -3, so B is in front.
void AVView::AssignSurfaceLevels(int32_t& counter) {
    const TreeLock lock = LockTree();
    surface_->SetLayer(--counter);
    for (const auto& child : subviews_) child->AssignSurfaceLevels(counter);
}

// Visibility

void AVView::Show() {
    const TreeLock lock = LockTree();
    if (!std::exchange(isShown_, true)) DidShow();
}

void AVView::Hide() {
    const TreeLock lock = LockTree();
    if (std::exchange(isShown_, false)) DidHide();
}

// If an ancestor is still hidden, SetNeedsDisplay sets isDisplayPending_ again, and the request
// waits for that ancestor. Otherwise the redraw is posted, and Commit passes on at once the frames
// that changed while hidden.
void AVView::DidShow() {
    surface_->Show();
    VisibilityChanged();
    if (std::exchange(isDisplayPending_, false)) {
        SetNeedsDisplay();
        const StAVWindowAccess access(GetWindow());
        Commit(false);
    }
    for (const auto& child : std::vector(subviews_))
        if (child->isShown_) child->DidShow();
}

// Leaves isShown_ of the subviews alone, so that a later DidShow brings back just those that
// weren't hidden themselves.
void AVView::DidHide() {
    surface_->Hide();
    VisibilityChanged();
    for (const auto& child : std::vector(subviews_)) child->DidHide();
}

bool AVView::IsShownInHierarchy() const {
    const TreeLock lock = LockTree();
    const auto parent = GetSuperview();
    return isShown_ && (!parent || parent->IsShownInHierarchy());
}

void AVView::SetEnabled(bool isEnabled) {
    isEnabled_ = isEnabled;
    SetNeedsDisplay();
}

void AVView::SetSurfaceAlpha(double alpha) {
    const StAVWindowAccess access(GetWindow());
    surface_->SetTransparency(1 - alpha);
}

// The first step runs at once on the calling thread. Raising fade_ makes a pending step of an
// earlier fade return without effect.
void AVView::FadeTo(double alpha, double seconds) {
    const TreeLock lock = LockTree();
    StepFade(++fade_, 1 - surface_->GetTransparency(), alpha, double(AVMicroseconds()) / 1e6, seconds);
}

void AVView::StepFade(uint32_t fade, double from, double to, double start, double seconds) {
    constexpr double kFadeInterval = 0.04;
    const TreeLock lock = LockTree();
    if (fade != fade_) return;
    const double elapsed = double(AVMicroseconds()) / 1e6 - start;
    // Also covers a duration of zero, which would otherwise be a divisor below.
    if (elapsed >= seconds) return SetSurfaceAlpha(to);
    // Alpha follows the clock, not a count of steps, so late steps don't lengthen the fade. From 1
    // to 0 in 0.2 s, a step at 0.04 s sets 0.8.
    SetSurfaceAlpha(std::lerp(from, to, elapsed / seconds));
    COneShot::Post(
        [=, weak = weak_from_this()] {
            // The weak pointer lets the view go in the middle of a fade.
            if (const auto view = weak.lock()) view->StepFade(fade, from, to, start, seconds);
        },
        kFadeInterval);
}

// Place

void AVView::SetFrame(const Rect& frame) {
    // Capturing afterwards makes the scheme start from the new place. Layout calls ApplyFrame
    // directly, so a frame that the scheme computed isn't captured again.
    const TreeLock lock = LockTree();
    ApplyFrame(frame);
    CaptureLayout();
}

void AVView::ApplyFrame(const Rect& frame) {
    if (frame == frame_) return;
    const Rect old = std::exchange(frame_, frame);
    // The exact size is kept for GetBounds and MakeBacking. With alignment, x 10.2 and width 99.2
    // become 10 and 100 in frame_, while exactSize_ keeps 99.2.
    exactSize_ = frame.GetSize();
    if (AlignsToPixels())
        frame_ = {std::floor(frame.x), std::floor(frame.y), std::ceil(frame.width), std::ceil(frame.height)};
    // A mere move keeps the bitmap and needs only a commit. The flag is or-ed in so that an
    // earlier request for a new bitmap isn't lost.
    needsNewBacking_ |= frame_.GetSize() != old.GetSize();
    hasUncommittedFrame_ = true;
    FrameChanged(old, frame_);
    LayoutSubviewsDeep();
    RequestRedraw();
}

Rect AVView::GetFrame() const {
    const TreeLock lock = LockTree();
    return frame_;
}

Rect AVView::GetBounds() const {
    const TreeLock lock = LockTree();
    return Rect::At({}, exactSize_);
}

Point AVView::GetOriginInRoot() const {
    const TreeLock lock = LockTree();
    const auto parent = GetSuperview();
    return frame_.GetOrigin() + (parent ? parent->GetOriginInRoot() : Point());
}

std::optional<Point> AVView::LocalToGlobal(Point point) const {
    const auto window = GetWindow();
    if (!window) return std::nullopt;
    return point + GetOriginInRoot() + window->GetGlobalFrame().GetOrigin();
}

std::optional<Point> AVView::GlobalToLocal(Point point) const {
    const auto origin = LocalToGlobal({});
    return origin ? std::optional(point - *origin) : std::nullopt;
}

double AVView::GetScale() const {
    const auto window = GetWindow();
    return window && UsesWindowScale() ? window->GetContentScale() : 1;
}

// The bitmap and the surface's frame both include the outset, so both must be made anew. Negative
// values count as 0.
void AVView::SetDrawingOutset(double horizontal, double vertical) {
    const TreeLock lock = LockTree();
    outset_ = {std::max(horizontal, 0.0), std::max(vertical, 0.0)};
    needsNewBacking_ = hasUncommittedFrame_ = true;
    RequestRedraw();
}

Size AVView::GetOutset() const {
    // Rounded up to whole points: an outset of 1.5 at scale 1.25 gives 3.75, thus 4 on each side.
    const double scale = 2 * GetScale();
    return {std::ceil(outset_.width * scale), std::ceil(outset_.height * scale)};
}

// Layout

void AVView::SetLayoutScheme(std::unique_ptr<TViewLayoutScheme> scheme) {
    const TreeLock lock = LockTree();
    scheme_ = std::move(scheme);
}

TViewLayoutScheme* AVView::GetLayoutScheme() const {
    const TreeLock lock = LockTree();
    return scheme_.get();
}

// `reference` must not be null. Both directions are weak, so neither view keeps the other alive.
void AVView::SetLayoutReference(const std::shared_ptr<AVView>& reference) {
    const TreeLock lock = LockTree();
    layoutReference_ = reference;
    reference->dependents_.push_back(weak_from_this());
}

std::shared_ptr<AVView> AVView::GetLayoutReference() const {
    const TreeLock lock = LockTree();
    return layoutReference_.lock();
}

void AVView::RemoveDependent(const std::shared_ptr<AVView>& view) {
    const TreeLock lock = LockTree();
    std::erase_if(dependents_, [&](const auto& dependent) { return dependent.lock() == view; });
}

void AVView::Layout() {
    const TreeLock lock = LockTree();
    const auto parent = GetSuperview();
    if (!scheme_ || !parent) return;
    Rect area = parent->GetBounds();
    // Root coordinates link the two views, which may have different superviews. A reference at
    // (120, 80) and a superview at (100, 50) give an area at (20, 30). If the reference is gone,
    // the superview's bounds serve.
    if (const auto reference = GetLayoutReference())
        area = Rect::At(reference->GetOriginInRoot() - parent->GetOriginInRoot(),
                        reference->GetBounds().GetSize());
    ApplyFrame(scheme_->Apply(frame_, area));
    // Dependents come after ApplyFrame, as they read the new place. They are called even if the
    // frame didn't change, so references must not form a circle.
    for (const auto& entry : std::vector(dependents_))
        if (const auto dependent = entry.lock()) dependent->Layout();
}

void AVView::LayoutSubviews() {
    const TreeLock lock = LockTree();
    for (const auto& child : std::vector(subviews_)) child->Layout();
}

void AVView::LayoutSubviewsDeep() {
    for (const auto& child : std::vector(subviews_.rbegin(), subviews_.rend())) {
        // Surface frames are in root coordinates, so a subview must be committed again when
        // something above it moves, even without a scheme of its own.
        child->hasUncommittedFrame_ = true;
        child->LayoutSubviewsDeep();
        child->Layout();
    }
}

void AVView::CaptureLayout() {
    const TreeLock lock = LockTree();
    if (const auto parent = GetSuperview(); parent && scheme_) scheme_->Capture(frame_, parent->GetBounds());
}

void AVView::SuspendLayout() {
    const TreeLock lock = LockTree();
    // The check keeps a second suspension from overwriting the stored scheme with null. Without
    // scheme_, Layout returns early and frames stay as they were set.
    if (scheme_) suspendedScheme_ = std::move(scheme_);
    for (const auto& child : subviews_) child->SuspendLayout();
}

void AVView::ResumeLayout() {
    const TreeLock lock = LockTree();
    if (suspendedScheme_) scheme_ = std::move(suspendedScheme_);
    CaptureLayout();
    for (const auto& child : subviews_) child->ResumeLayout();
}

// Redraw

void AVView::SetNeedsDisplay(bool now) {
    const TreeLock lock = LockTree();
    needsRender_ |= !KeepsContent();
    if (now)
        RedrawNow(true);
    else
        RequestRedraw();
}

void AVView::RequestRedraw() {
    const auto window = GetWindow();
    if (!window) return;
    const TreeLock lock = LockTree();
    if (!IsShownInHierarchy()) {
        // DidShow reads this flag; no redraw is posted for a view that can't be seen.
        isDisplayPending_ = true;
        return;
    }
    const std::shared_ptr<AVView> root = window->GetRootView();
    // The flag sits on the root, so requests from the whole tree share one posted call.
    if (std::exchange(root->isRedrawPosted_, true)) return;
    platform::CallOnMainLoop([weak = std::weak_ptr(root)] {
        const auto view = weak.lock();
        if (!view) return;
        const TreeLock treeLock = view->LockTree();
        // A full redraw of the root clears the flag in Render, and then this call has nothing left
        // to do.
        if (std::exchange(view->isRedrawPosted_, false)) view->RedrawNow(false);
    });
}

void AVView::RedrawNow(bool onlyThis) {
    const auto window = GetWindow();
    if (!window) return;
    const TreeLock lock = LockTree();
    // Rendering comes before the access, which then covers just the handover. RenderContent takes
    // one of its own when it draws into a displayed bitmap.
    Render(onlyThis);
    const StAVWindowAccess access(window, kAVAccessChanged);
    Commit(onlyThis);
}

bool AVView::RenderAndCommit(bool onlyThis) {
    const TreeLock lock = LockTree();
    const bool hasRendered = Render(onlyThis);
    // Commit stands first so that it runs even when something was rendered. Drawing again into the
    // same bitmap doesn't count as a commit, hence the second operand.
    return Commit(onlyThis) || hasRendered;
}

bool AVView::Render(bool onlyThis) {
    if (!isShown_) return false;
    // Cleared before drawing, so that a request made by a hook during the redraw can post a new
    // one.
    if (!onlyThis) isRedrawPosted_ = false;
    bool hasRendered = HasContent() && !superview_.expired() && RenderContent();
    if (!onlyThis)
        for (const auto& child : std::vector(subviews_)) hasRendered |= child->Render(false);
    return hasRendered;
}

bool AVView::RenderContent() {
    // The density is known only after the first frame, and changes with the screen.
    if (const auto window = GetWindow()) {
        const double density = window->GetDensity();
        needsNewBacking_ |= std::exchange(windowDensity_, density) != density;
    }
    if (needsNewBacking_) MakeBacking();
    // If no bitmap could be made, the first test ends the condition and needsRender_ stays set for
    // the next attempt.
    if (needsNewBacking_ || !std::exchange(needsRender_, false)) return false;

    // No frame may show it half drawn.
    const StAVWindowAccess access(backing_->IsDisplayed() ? GetWindow() : nullptr);
    platform::Canvas canvas = backing_->BeginDrawing();
    PrepareContext(canvas, backing_->GetBounds());
    // Units of Draw become points, shift by the outset and then become pixels. At scale 1.25,
    // outset 4 and density 2, x 10 goes to 12.5, 16.5 and 33.
    canvas.Scale(backingDensity_, backingDensity_);
    canvas.Translate(GetOutset().width, GetOutset().height);
    canvas.Scale(GetScale(), GetScale());
    Draw(canvas);
    backing_->FlushPixels();
    return true;
}

// The old bitmap stays on screen until the new one is committed with its frame.
void AVView::MakeBacking() {
    const Size outset = GetOutset();
    const Size offered = {std::max(exactSize_.width, 1.0) + 2 * outset.width,
                          std::max(exactSize_.height, 1.0) + 2 * outset.height};
    Size size = offered;
    AdjustBackingSize(size);
    // A size that the subclass changed is in pixels already. Otherwise 100 x 40 points with outset
    // 4 give 108 x 48, or 216 x 96 pixels at density 2.
    const double density = size == offered ? windowDensity_ : 1;
    size = {size.width * density, size.height * density};

    const auto pixels = [](double length) { return int32_t(std::clamp(std::ceil(length), 0.0, 1e6)); };
    auto bitmap = std::make_shared<AVBitmap>(AVBitmap::Format::kRGBA);
    // On failure the old bitmap stays, and needsNewBacking_ remains set.
    if (size.IsEmpty() || !bitmap->Resize(pixels(size.width), pixels(size.height))) return;
    backing_ = std::move(bitmap);
    // Kept unrounded as the source rectangle for Commit: of a bitmap 217 pixels wide, a size of
    // 216.5 shows just that much.
    backingSize_ = size;
    backingDensity_ = density;
    needsNewBacking_ = false;
    needsRender_ = true;
}

bool AVView::Commit(bool onlyThis) {
    bool hasCommitted = std::exchange(hasUncommittedFrame_, false);
    if (hasCommitted) {
        const Size outset = GetOutset();
        // Grows the frame by the outset: 100 x 40 at (100, 50) with outset 4 becomes 108 x 48 at
        // (96, 46).
        surface_->SetFrame(
            Rect::At(GetOriginInRoot(), frame_.GetSize()).Inset(-outset.width, -outset.height));
    }
    if (backing_ && backing_ != surface_->GetBitmap()) {
        surface_->SetBitmap(backing_, Rect::At({}, backingSize_));
        hasCommitted = true;
    }
    // Below a hidden view the flags stay set until a Commit after it is shown.
    if (isShown_ && !onlyThis)
        for (const auto& child : subviews_) hasCommitted |= child->Commit(false);
    return hasCommitted;
}

}  // namespace av
