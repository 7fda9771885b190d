#include "platform/gl/VideoPresenter.h"

#include "platform/gl/GLContext.h"
#include "platform/gl/GLRenderer.h"
#include "platform/gl/VideoView.h"
#include "platform/graphics/Canvas.h"

#include <cmath>
#include <numbers>

namespace platform {
namespace {

/// The size of a layer's picture before it is turned.
Size GetUnturnedSize(const Layer& layer) {
    const Size size = layer.target.GetSize();
    return layer.quarterTurns & 1 ? Size{size.height, size.width} : size;
}

bool IsPlainFrame(const Layer& layer, Size size) {
    return layer.frame && layer.target == Rect::At({}, size) && layer.quarterTurns == 0 &&
           layer.opacity >= 1 && !layer.clip;
}

}  // namespace

VideoPresenter::VideoPresenter(View& host, Mode mode)
    : context_(mode == Mode::kAutomatic ? GLContext::Create() : nullptr),
      renderer_(context_ ? std::make_unique<GLRenderer>(*context_) : nullptr),
      view_(std::make_unique<VideoView>(host, context_ ? VideoView::Mode::kGL : VideoView::Mode::kImages,
                                        [this, guard = guard_] {
                                            const std::lock_guard lock(guard->mutex);
                                            if (guard->isAlive) Draw();
                                        })) {
    if (context_) context_->SetView(view_.get());
}

VideoPresenter::~VideoPresenter() {
    const std::lock_guard lock(guard_->mutex);
    guard_->isAlive = false;
}

void VideoPresenter::SetBounds(const Rect& bounds) {
    if (!bounds.IsEmpty()) {
        const std::lock_guard lock(guard_->mutex);
        if (!size_.IsEmpty()) {
            const double x = bounds.width / size_.width, y = bounds.height / size_.height;
            const auto stretch = [&](Rect& rect) {
                rect = {rect.x * x, rect.y * y, rect.width * x, rect.height * y};
            };
            for (Layer& layer : layers_) {
                stretch(layer.target);
                if (layer.clip) stretch(*layer.clip);
            }
        }
        size_ = bounds.GetSize();
    }
    view_->SetBounds(bounds);
}

void VideoPresenter::Show(std::vector<Layer> layers) {
    const std::lock_guard lock(guard_->mutex);
    layers_ = std::move(layers);
    Draw();
}

void VideoPresenter::Draw() {
    if (context_)
        DrawWithGL();
    else
        DrawInSoftware();
}

void VideoPresenter::DrawWithGL() {
    const std::lock_guard lock(*context_);
    if (!renderer_->BeginFrame()) return;
    if (layers_.empty() || !IsPlainFrame(layers_.front(), context_->GetDrawableSize())) renderer_->Clear();
    for (const Layer& layer : layers_) renderer_->Draw(layer);
    renderer_->EndFrame();
    context_->SwapBuffers();
}

void VideoPresenter::DrawInSoftware() {
    const Size size = view_->GetSize();
    if (size.IsEmpty()) return;
    const double density = view_->GetDensity();
    if (layers_.size() == 1 && IsPlainFrame(layers_.front(), size))
        return view_->ShowImage(ConvertFrame(layers_.front(), density));

    Canvas canvas(size, density);
    canvas.FillRect(Rect::At({}, size), kBlack);
    for (const Layer& layer : layers_) {
        const CanvasStateSaver state(canvas);
        if (layer.clip) canvas.Clip(*layer.clip);
        const Point center = layer.target.GetCenter();
        canvas.Translate(center.x, center.y);
        if (layer.quarterTurns) canvas.Rotate(layer.quarterTurns * std::numbers::pi / 2);
        const Size unturned = GetUnturnedSize(layer);
        canvas.DrawImage(layer.frame ? ConvertFrame(layer, density) : layer.image,
                         Rect::At({-unturned.width / 2, -unturned.height / 2}, unturned), layer.opacity);
    }
    view_->ShowImage(canvas.TakeImage());
}

Image VideoPresenter::ConvertFrame(const Layer& layer, double density) {
    const Size size = GetUnturnedSize(layer);
    const int width = int(std::lround(size.width * density)),
              height = int(std::lround(size.height * density));
    const VideoFrame rgb = scaler_.Convert(layer.frame, PixelFormat::BGRX, width, height);
    if (!rgb) return {};
    return Image(std::shared_ptr<uint8_t[]>(rgb.native, rgb.planes[0]), PixelLayout::BGRX, width, height,
                 rgb.rowBytes[0]);
}

}  // namespace platform
