/*
 * Keeps a list of layers and draws it on a thread of its own whenever the list is replaced or the
 * view asks. Both only raise a counter under the requests' mutex. The thread then copies the
 * layers, draws them unlocked, with GL or through a Canvas, and publishes the number it has
 * served, which releases the callers waiting in Show.
 */
#include "platform/gl/VideoPresenter.h"

#include "platform/base/Status.h"
#include "platform/base/Threads.h"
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
    // An odd number of quarter turns swaps the sides: a target of 90 x 160 turned once needs a
    // picture of 160 x 90.
    const Size size = layer.target.GetSize();
    return layer.quarterTurns & 1 ? Size{size.height, size.width} : size;
}

// Such a frame hides all that is under it, so clearing first, or composing on a canvas, can be
// left out.
bool IsPlainFrame(const Layer& layer, Size size) {
    return layer.frame && layer.target == Rect::At({}, size) && layer.quarterTurns == 0 &&
           layer.opacity >= 1 && !layer.clip;
}

}  // namespace

VideoPresenter::VideoPresenter(View& host, Mode mode)
    : context_(mode == Mode::kAutomatic ? GLContext::Create() : nullptr),
      renderer_(context_ ? std::make_unique<GLRenderer>(*context_) : nullptr),
      view_(std::make_unique<VideoView>(host, context_ ? VideoView::Mode::kGL : VideoView::Mode::kImages,
                                        [requests = requests_] { requests->Make(); })) {
    if (context_) context_->SetView(view_.get());
    // Started last, since the thread uses the context, the renderer and the view.
    thread_ = std::jthread([this](const std::stop_token& stop) { DrawRequested(stop); });
}

// The thread is the last member and so goes first: it is stopped and joined while what it draws
// with still exists.
VideoPresenter::~VideoPresenter() = default;

void VideoPresenter::SetBounds(const Rect& bounds) {
    if (!bounds.IsEmpty()) {
        const std::lock_guard lock(requests_->mutex);
        // Empty bounds leave size_ alone, so a view that was hidden stretches from its last
        // visible size. From 640 x 360 to 1280 x 720 a target {10, 20, 100, 50} becomes {20, 40,
        // 200, 100}.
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
    std::unique_lock lock(requests_->mutex);
    layers_.swap(layers);  // the old ones are freed behind the lock
    const uint64_t request = ++requests_->made;
    requests_->changed.notify_all();
    // One drawing can serve several calls: when 5 is done, the callers that wait for 4 and 5 both
    // go on.
    if (!IsMainThread()) requests_->changed.wait(lock, [&] { return requests_->done >= request; });
}

void VideoPresenter::DrawRequested(const std::stop_token& stop) {
    SetThreadName("video presenter");
    Requests& requests = *requests_;
    std::unique_lock lock(requests.mutex);
    // A request still open when the stop comes is drawn before the loop ends.
    while (requests.changed.wait(lock, stop, [&] { return requests.done < requests.made; })) {
        // Number and layers are read under one lock, so they belong together. A request made
        // during the drawing leaves done below made and causes another round.
        const uint64_t request = requests.made;
        const std::vector<Layer> layers = layers_;
        lock.unlock();
        CatchAndReport("video presenter", [&] { context_ ? DrawWithGL(layers) : DrawInSoftware(layers); });
        lock.lock();
        requests.done = request;
        requests.changed.notify_all();
    }
}

void VideoPresenter::DrawWithGL(const std::vector<Layer>& layers) {
    const std::lock_guard lock(*context_);
    if (!renderer_->BeginFrame()) return;
    if (layers.empty() || !IsPlainFrame(layers.front(), context_->GetDrawableSize())) renderer_->Clear();
    for (const Layer& layer : layers) renderer_->Draw(layer);
    renderer_->EndFrame();
    context_->SwapBuffers();
}

void VideoPresenter::DrawInSoftware(const std::vector<Layer>& layers) {
    const Size size = view_->GetSize();
    // The request counts as done all the same, so nobody waits for a view that can't be seen.
    if (size.IsEmpty()) return;
    const double density = view_->GetDensity();
    if (layers.size() == 1 && IsPlainFrame(layers.front(), size))
        return view_->ShowImage(ConvertFrame(layers.front(), density));

    Canvas canvas(size, density);
    canvas.FillRect(Rect::At({}, size), kBlack);
    for (const Layer& layer : layers) {
        const CanvasStateSaver state(canvas);
        if (layer.clip) canvas.Clip(*layer.clip);
        const Point center = layer.target.GetCenter();
        // Turning around the target's center keeps the picture in place: for a target of 90 x 160
        // turned once, {-80, -45, 160, 90} is drawn around (45, 80).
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
    // Scaled to the pixels it will cover: 640 x 360 points at density 1.5 make 960 x 540.
    const int width = int(std::lround(size.width * density)),
              height = int(std::lround(size.height * density));
    const VideoFrame rgb = scaler_.Convert(layer.frame, PixelFormat::BGRX, width, height);
    if (!rgb) return {};
    // The pointer shares the frame's ownership but points at its first plane, so the pixels live
    // as long as the image, without a copy.
    return Image(std::shared_ptr<uint8_t[]>(rgb.native, rgb.planes[0]), PixelLayout::BGRX, width, height,
                 rgb.rowBytes[0]);
}

}  // namespace platform
