/*
 * Keeps a native window for GL, or a widget that paints images, over a rectangle of a host widget.
 * The Follower does this on the main thread: it filters the events of the host and its ancestors
 * and places the child anew when they move, hide or show. Other threads leave bounds and images
 * under the surface's mutex and post the rest to the main loop. What the drawing threads need to
 * know, namely window, size and density, is published in the shared VideoSurface.
 */
#include "platform/gl/VideoView.h"

#include "platform/base/MainThreadRelease.h"
#include "platform/gl/QtVideoSurface.h"
#include "platform/graphics/QtImage.h"
#include "platform/ui/QtView.h"

#include <QPainter>
#include <QPointer>
#include <QWidget>
#include <QWindow>
#include <utility>

namespace platform {
namespace {

// Publishes itself in the surface while it is exposed, and withdraws before its native surface or
// the window itself goes.
class ChildWindow : public QWindow {
public:
    ChildWindow(QWindow* parent, std::shared_ptr<VideoSurface> surface, std::function<void()> exposed)
        : QWindow(parent), surface_(std::move(surface)), exposed_(std::move(exposed)) {
        // Type and format have to be set before the native window is created, which takes them
        // over.
        setSurfaceType(OpenGLSurface);
        setFormat(GetVideoSurfaceFormat());
        setFlags(flags() | Qt::WindowTransparentForInput | Qt::WindowDoesNotAcceptFocus);
    }
    ~ChildWindow() override { SetDrawable(false); }

    // Waits for a thread that is drawing under the mutex. After a call with false no thread finds
    // the window any more. The density stays as it was.
    void SetDrawable(bool isDrawable) {
        const std::lock_guard lock(surface_->mutex);
        surface_->window = isDrawable ? this : nullptr;
        surface_->size = isDrawable ? Size{double(width()), double(height())} : Size();
        if (isDrawable) surface_->density = devicePixelRatio();
    }

private:
    bool event(QEvent* event) override {
        switch (event->type()) {
            case QEvent::Expose:
                // Qt sends this event when the window gets covered or hidden too, so the state has
                // to be asked for.
                SetDrawable(isExposed() && isVisible());
                if (isExposed()) exposed_();
                return true;
            // Comes when the native surface has been created and when it is about to be destroyed.
            // In both cases there is nothing to draw into until the next Expose.
            case QEvent::PlatformSurface:
                SetDrawable(false);
                break;
            default:
                break;
        }
        return QWindow::event(event);
    }

    std::shared_ptr<VideoSurface> surface_;
    std::function<void()> exposed_;
};

class ImageWidget : public QWidget {
public:
    explicit ImageWidget(QWidget* parent) : QWidget(parent) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
        // Spares Qt erasing the ground, which is right only because paintEvent covers the whole
        // rectangle in either case.
        setAttribute(Qt::WA_OpaquePaintEvent);
    }
    void SetImage(Image image) {
        image_ = std::move(image);
        update();
    }

private:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        if (image_)
            painter.drawImage(rect(), ShareAsQImage(image_));
        else
            painter.fillRect(rect(), Qt::black);
    }

    Image image_;
};

}  // namespace

/// Keeps the child window or the widget at its place. Lives on the main thread.
class VideoView::Follower : public QObject, public std::enable_shared_from_this<Follower> {
public:
    Follower(QWidget* host, Mode mode, std::shared_ptr<VideoSurface> surface,
             std::function<void()> needsDrawing)
        : host_(host), mode_(mode), surface_(std::move(surface)), needsDrawing_(std::move(needsDrawing)) {
        // Nothing may be posted from here: weak_from_this is empty until make_shared has finished.
        WatchAncestors();
    }
    // Both are QPointers, so a child that its Qt parent has already deleted is null here and not
    // deleted twice.
    ~Follower() override {
        delete window_;
        delete widget_;
    }

    void SetBounds(const Rect& bounds) {
        {
            const std::lock_guard lock(surface_->mutex);
            bounds_ = QRectF(bounds.x, bounds.y, bounds.width, bounds.height).toRect();
        }
        if (IsMainThread())
            Follow();
        else
            Later(&Follower::Follow);
    }

    // A call is posted only if no image was waiting: of three images shown while the main thread
    // is busy, one TakeImage gets the third. An empty image counts as waiting too, since it sits
    // in an optional.
    void ShowImage(Image image) {
        const std::lock_guard lock(surface_->mutex);
        // A main thread that has been busy gets the newest image only.
        if (!std::exchange(nextImage_, std::move(image))) Later(&Follower::TakeImage);
    }

private:
    // The action does nothing if the Follower is gone by then, and keeps it alive while it runs.
    std::function<void()> Deferred(void (Follower::*action)()) {
        return [weak = weak_from_this(), action] {
            if (const auto self = weak.lock()) (*self.*action)();
        };
    }
    void Later(void (Follower::*action)()) { CallOnMainLoop(Deferred(action)); }

    // Can be repeated after each change of parent, because Qt doesn't install the same filter
    // twice on an object.
    void WatchAncestors() {
        for (QWidget* widget = host_; widget; widget = widget->parentWidget())
            widget->installEventFilter(this);
    }

    bool eventFilter(QObject*, QEvent* event) override {
        switch (event->type()) {
            case QEvent::ParentChange:
                WatchAncestors();
                [[fallthrough]];
            case QEvent::Show:  // comes before the window is mapped
            case QEvent::Expose:
                // Posted, because a filter sees an event before its receiver has dealt with it.
                Later(&Follower::Follow);
                break;
            case QEvent::Hide:
            case QEvent::Move:
                // At once, so that the child doesn't lag behind its host.
                Follow();
                break;
            default:
                break;
        }
        return false;
    }

    void Follow() {
        if (!host_) return;
        // Posted even on the main thread, so that needsDrawing_ never runs inside a caller's
        // SetBounds.
        if (mode_ == Mode::kGL ? PlaceWindow() : PlaceWidget()) Later(&Follower::RequestDrawing);
    }

    // Both answer whether the size has changed.
    bool PlaceWindow() {
        // SetDrawable takes the mutex again below, which works because it is recursive.
        const std::lock_guard lock(surface_->mutex);
        QWindow* parent = host_->window()->windowHandle();
        if (parent) parent->installEventFilter(this);
        // The host has come into another top-level window. The QPointer turns null with this, and
        // a new child is made below.
        if (window_ && window_->parent() != parent) delete window_;
        if (!parent || !parent->isExposed() || !host_->isVisible() || bounds_.isEmpty()) {
            // Withdrawn before it is hidden, so that no thread draws into a hidden window.
            if (window_) window_->SetDrawable(false), window_->hide();
            return false;
        }
        if (!window_) {
            // The callback can hold a plain this, because the Follower's destructor deletes the
            // window.
            window_ = new ChildWindow(parent, surface_,
                                      [this] { Later(&Follower::RequestDrawing); });  // Qt's to delete
            // Under Wayland it gets the mouse although it is transparent for input.
            if (View* view = ViewPeer::FindView(host_)) RouteMouseOfChild(*window_, *view);
        }
        const bool isResized = window_->size() != bounds_.size();
        // From the host's coordinates to those of its top-level window: bounds at (10, 20) in a
        // host at (100, 50) give (110, 70).
        window_->setGeometry(bounds_.translated(host_->mapTo(host_->window(), QPoint())));
        if (isResized || !window_->isVisible()) {
            // Under Wayland a child appears only with a repaint of its parent that follows its own first
            // frame.
            surface_->afterNextSwap = Deferred(&Follower::RepaintHost);
        }
        window_->show();
        // Publishes the new size. A window that was only just shown isn't exposed yet; its Expose
        // event makes it drawable later.
        window_->SetDrawable(window_->isExposed());
        return isResized;
    }

    bool PlaceWidget() {
        const std::lock_guard lock(surface_->mutex);
        if (!widget_) widget_ = new ImageWidget(host_);  // Qt's to delete
        widget_->setGeometry(bounds_);
        widget_->setVisible(!bounds_.isEmpty());
        surface_->density = host_->devicePixelRatio();
        // Empty also while an ancestor is hidden, so that coming back counts as a change of size
        // and asks for a drawing.
        const Size size =
            widget_->isVisible() ? Size{double(bounds_.width()), double(bounds_.height())} : Size();
        return std::exchange(surface_->size, size) != size;
    }

    void RequestDrawing() { needsDrawing_(); }

    void RepaintHost() {
        if (host_) host_->update();
    }

    void TakeImage() {
        const std::lock_guard lock(surface_->mutex);
        // There is a value here, because ShowImage posts one call each time it fills an empty
        // nextImage_.
        Image image = *std::exchange(nextImage_, std::nullopt);
        if (widget_) widget_->SetImage(std::move(image));
    }

    const QPointer<QWidget> host_;
    const Mode mode_;
    const std::shared_ptr<VideoSurface> surface_;
    const std::function<void()> needsDrawing_;
    QPointer<ChildWindow> window_;
    QPointer<ImageWidget> widget_;
    QRect bounds_;                    // under the surface's mutex
    std::optional<Image> nextImage_;  // too
};

VideoView::VideoView(View& host, Mode mode, std::function<void()> needsDrawing)
    : surface_(std::make_shared<VideoSurface>()),
      follower_(std::make_shared<Follower>(GetWidget(host), mode, surface_, std::move(needsDrawing))) {}

VideoView::~VideoView() {
    // Windows and widgets may be destroyed on the main thread only. The Follower holds the surface
    // as well, so the window can still withdraw from it then.
    ReleaseOnMainThread(std::move(follower_));
}

void VideoView::SetBounds(const Rect& bounds) {
    follower_->SetBounds(bounds);
}

Size VideoView::GetSize() const {
    const std::lock_guard lock(surface_->mutex);
    return surface_->size;
}

double VideoView::GetDensity() const {
    const std::lock_guard lock(surface_->mutex);
    return surface_->density;
}

void VideoView::ShowImage(Image image) {
    follower_->ShowImage(std::move(image));
}

QSurfaceFormat GetVideoSurfaceFormat() {
    QSurfaceFormat format;
    format.setRenderableType(QSurfaceFormat::OpenGL);
    format.setVersion(2, 1);
    format.setAlphaBufferSize(0);
    format.setDepthBufferSize(0);
    format.setStencilBufferSize(0);
    format.setSwapInterval(0);  // under Wayland, each synchronized swap of a covered window waits 100 ms
    return format;
}

}  // namespace platform
