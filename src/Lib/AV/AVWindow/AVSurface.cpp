#include "Lib/AV/AVWindow/AVSurface.h"

#include "Lib/AV/AVWindow/AVGLContext.h"
#include "Lib/AV/AVWindow/AVWindow.h"
#include "Lib/AV/AVWindow/AVWindowState.h"

#include <cmath>
#include <ostream>

namespace av {

using platform::Rect;

std::shared_ptr<AVSurface> AVSurface::Create(const std::shared_ptr<AVWindow>& window, std::string name) {
    return std::make_shared<AVSurface>(window, std::move(name));
}

AVSurface::AVSurface(const std::shared_ptr<AVWindow>& window, std::string name)
    : window_(window), state_(window->GetState()), name_(std::move(name)) {}

AVSurface::~AVSurface() {
    if (bitmap_) bitmap_->RemoveDisplayUser();
}

std::unique_lock<std::recursive_mutex> AVSurface::Lock() const {
    return std::unique_lock(state_->mutex);
}

void AVSurface::RequestDisplay() {
    state_->Request(AVWindowState::Redraw::kDisplay);
}

void AVSurface::SetBitmap(std::shared_ptr<AVBitmap> bitmap, const Rect& source) {
    const auto lock = Lock();
    if (isDetached_) return;
    source_ = source;
    if (bitmap == bitmap_) return;
    if (bitmap_) bitmap_->RemoveDisplayUser();
    bitmap_ = std::move(bitmap);
    if (!bitmap_) return;  // what is on screen stays until something else asks for a frame
    bitmap_->AddDisplayUser();
    RequestDisplay();
}

void AVSurface::AddSubsurface(const std::shared_ptr<AVSurface>& child) {
    const auto lock = Lock();
    const auto firstAbove =
        std::ranges::find_if(children_, [&](const auto& sibling) { return sibling->layer_ < child->layer_; });
    children_.insert(firstAbove, child);
    Set(child->parent_, weak_from_this());
}

void AVSurface::RemoveSubsurface(const std::shared_ptr<AVSurface>& child) {
    const auto lock = Lock();
    if (std::erase(children_, child)) Set(child->parent_, {});
}

std::shared_ptr<AVSurface> AVSurface::GetSubsurface(size_t index) const {
    const auto lock = Lock();
    return index < children_.size() ? children_[index] : nullptr;
}

void AVSurface::AddObserver(AVSurfaceObserver& observer) {
    const auto lock = Lock();
    if (observer.ObserveSurface(*this)) observers_.push_back(&observer);
    for (const auto& child : children_) child->AddObserver(observer);
}

void AVSurface::RemoveObserver(AVSurfaceObserver& observer) {
    const auto lock = Lock();
    std::erase(observers_, &observer);
    for (const auto& child : children_) child->RemoveObserver(observer);
}

void AVSurface::DumpTree(std::ostream& out, int depth) const {
    const auto lock = Lock();
    out << std::string(size_t(2 * depth), ' ') << name_ << '\n';
    for (const auto& child : children_) child->DumpTree(out, depth + 1);
}

void AVSurface::Detach() {
    const auto lock = Lock();
    SetBitmap(nullptr, {});
    isDetached_ = true;
    for (const auto& child : children_) child->Detach();
}

int32_t AVSurface::CountVisibleBitmaps() const {
    const auto lock = Lock();
    int32_t count = bitmap_ && isVisible_;
    for (const auto& child : children_) count += child->CountVisibleBitmaps();
    return count;
}

bool AVSurface::IsAreaUncovered(const Rect& area) const {
    constexpr double kTolerance = 0.001;
    const auto lock = Lock();
    if (!isVisible_ || transparency_ > 0) return true;
    if (bitmap_ && !bitmap_->IsRGBA() && bitmap_->GetPixels() && !edgeFade_.IsActive()) {
        const Rect covered = frame_.Inset(-kTolerance, -kTolerance);
        if (covered.Contains(area.GetOrigin()) && covered.Contains({area.GetRight(), area.GetBottom()}))
            return false;
    }
    return clipsChildren_ ||
           std::ranges::all_of(children_, [&](const auto& child) { return child->IsAreaUncovered(area); });
}

std::optional<platform::Size> AVSurface::GetContentExtent() const {
    const auto lock = Lock();
    platform::Size extent;
    if (isVisible_ && bitmap_) {
        if (!tracksExtent_) return std::nullopt;
        extent = {std::trunc(frame_.x + bitmap_->GetWidth()), std::trunc(frame_.y + bitmap_->GetHeight())};
    }
    for (const auto& child : children_) {
        const auto other = child->GetContentExtent();
        if (!other) return std::nullopt;
        extent = {std::max(extent.width, other->width), std::max(extent.height, other->height)};
    }
    return extent;
}

/// From the rear to the front.
void AVSurface::ForEachBitmap(const ShowBitmap& show, double opacity, std::optional<Rect> clip) {
    const auto lock = Lock();
    opacity *= 1 - transparency_;
    if (!isVisible_ || opacity <= 0) return;
    if (bitmap_) show(*this, {.target = frame_, .opacity = opacity, .edgeFade = edgeFade_, .clip = clip});
    if (clipsChildren_) clip = clip.value_or(frame_).Intersected(frame_);
    for (const auto& child : children_) child->ForEachBitmap(show, opacity, clip);
}

static platform::Layer PlaceLayer(platform::Layer layer, const platform::Layer& place) {
    layer.target = place.target;
    layer.opacity = place.opacity;
    layer.edgeFade = place.edgeFade;
    layer.clip = place.clip;
    return layer;
}

void AVSurface::Draw(AVGLContext& context) {
    ForEachBitmap([&](AVSurface& surface, const auto& place) { surface.DrawBitmap(context, place); }, 1, {});
}

std::vector<platform::Layer> AVSurface::CopyLayers() {
    std::vector<platform::Layer> layers;
    const auto copy = [&](AVSurface& surface, const platform::Layer& place) {
        layers.push_back(PlaceLayer(surface.bitmap_->Clone()->MakeLayer(surface.source_), place));
    };
    ForEachBitmap(copy, 1, {});
    return layers;
}

void AVSurface::DrawBitmap(AVGLContext& context, const platform::Layer& place) {
    platform::Layer layer = PlaceLayer(bitmap_->MakeLayer(source_), place);
    if (!context.GetRenderer().Draw(layer)) return;

    layer.opacity = 1;
    for (AVSurfaceObserver* observer : observers_) {
        layer.target = frame_;
        if (!observer->BeginPass(*this, context, layer.target)) continue;
        context.GetRenderer().Draw(layer);
        observer->EndPass();
    }
}

}  // namespace av
