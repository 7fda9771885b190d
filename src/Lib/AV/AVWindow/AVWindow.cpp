#include "Lib/AV/AVWindow/AVWindow.h"

#include "Lib/AV/AVWindow/AVGLContext.h"
#include "Lib/AV/AVWindow/AVSurface.h"
#include "Lib/AV/AVWindow/AVView.h"
#include "Lib/AV/AVWindow/AVWindowState.h"
#include "platform/base/ApplicationFolder.h"
#include "platform/base/MainThreadRelease.h"
#include "platform/graphics/ImageFile.h"
#include "platform/ui/Input.h"
#include "platform/ui/View.h"

#include <iostream>
#include <utility>

namespace av {

using platform::Point;
using platform::Rect;

std::shared_ptr<AVWindow> AVWindow::Create(const AVDeviceList& displays, bool useOpenGL) {
    const auto window = std::make_shared<AVWindow>(Private(), useOpenGL);
    window->rootView_ = std::make_shared<AVRootView>(window, "root view");
    window->GetSurface()->SetExtentTracking(true);
    window->SetDisplays(displays);
    window->displayWatcher_ = std::make_unique<platform::DisplayWatcher>(
        [weak = std::weak_ptr(window)](platform::DisplayID display, bool isAdded) {
            if (const auto self = weak.lock()) self->OnDisplayReconfigured(display, isAdded);
        });
    return window;
}

AVWindow::AVWindow(Private, bool useOpenGL)
    : state_(std::make_shared<AVWindowState>()), context_(useOpenGL ? AVGLContext::Create() : nullptr) {}

AVWindow::~AVWindow() {
    displayLink_ = nullptr;
    GetSurface()->Detach();
    platform::ReleaseOnMainThread(std::move(accessibilityHandler_));
}

AVWindow::WindowLock AVWindow::Lock() const {
    return WindowLock(state_->mutex);
}

// Place

void AVWindow::SetWindowPort(platform::View* port) {
    if (!platform::IsMainThread()) return;
    const WindowLock lock = Lock();
    if (std::exchange(port_, port) == port) return;
    AttachDrawable();

    accessibilityHandler_ = nullptr;
    if (!port) return;
    accessibilityHandler_ = std::make_shared<platform::EventHandler>(
        *port, std::vector{platform::kEventAccessibleDescribe},
        [weak = weak_from_this()](platform::Event& event) {
            const platform::EventStatus status = event.CallNextHandler();
            if (const auto self = weak.lock()) {
                TAccessibleObject::AddToElement(self->rootView_, *event.Get(platform::kParamAccessible),
                                                self->GetBounds().GetOrigin());
            }
            return status;
        });
}

void AVWindow::AttachDrawable() {
    if (!context_) return;
    context_->SetDrawable(port_, [state = state_] { state->Request(AVWindowState::Redraw::kDisplay); });
    context_->UpdateViewport(bounds_);
}

platform::View* AVWindow::GetWindowPort() const {
    const WindowLock lock = Lock();
    return port_;
}

void AVWindow::SetTrackingPort(platform::View* port) {
    if (platform::IsMainThread()) trackingPort_ = port;
}

void AVWindow::SetBounds(const Rect& bounds) {
    if (bounds == GetBounds()) return;
    const StAVWindowAccess access(shared_from_this(),
                                  kAVAccessExclusive | kAVAccessChanged | kAVAccessDrawNow);
    const AVView::TreeLock treeLock = rootView_->LockTree();
    {
        const WindowLock lock = Lock();
        bounds_ = bounds;
        if (context_) context_->UpdateViewport(bounds);
    }
    rootView_->SetFrame(Rect::At({}, bounds.GetSize()));
    rootView_->RenderAndCommit(false);
}

Rect AVWindow::GetBounds() const {
    const WindowLock lock = Lock();
    return bounds_;
}

Rect AVWindow::GetGlobalFrame() const {
    if (!platform::IsMainThread()) return {};
    const Point origin = trackingPort_ ? trackingPort_->ConvertToGlobal({}) : Point();
    return GetBounds().Offset(origin.x, origin.y);
}

void AVWindow::SetDisplays(const AVDeviceList& displays) {
    const std::vector<platform::DisplayID> active = platform::GetActiveDisplays();
    AVDeviceList kept = displays;
    std::erase_if(
        kept, [&](const AVDevice& device) { return std::ranges::count(active, device.GetDisplayID()) == 0; });
    SetUpDisplayLink(kept);
    const WindowLock lock = Lock();
    displays_ = std::move(kept);
}

AVDeviceList AVWindow::GetDisplays() const {
    const WindowLock lock = Lock();
    return displays_;
}

void AVWindow::OnDisplayReconfigured(platform::DisplayID display, bool isAdded) {
    AVDeviceList displays = GetDisplays();
    if (isAdded && displays.empty()) SetDisplays({AVDevice(display)});
    if (!isAdded && std::erase(displays, AVDevice(display))) SetDisplays(displays);
}

void AVWindow::SetActive(bool isActive) {
    const StAVWindowAccess access(shared_from_this());
    if (isActive)
        rootView_->Show();
    else
        rootView_->Hide();
}

double AVWindow::GetContentScale() const {
    constexpr double kUnitsOfHeight = 5760;
    const double height = GetBounds().height;
    return height > 0 ? height / kUnitsOfHeight : 1;
}

double AVWindow::GetDensity() const {
    const auto context = GetGLContext();
    return context ? context->GetDensity() : 1;
}

// GL

std::shared_ptr<AVGLContext> AVWindow::GetGLContext() const {
    const WindowLock lock = Lock();
    return context_;
}

void AVWindow::SetGLContext(std::shared_ptr<AVGLContext> context) {
    {
        const WindowLock lock = Lock();
        if (context_) context_->SetDrawable(nullptr, nullptr);
        context_ = std::move(context);
        AttachDrawable();
    }
    SetUpDisplayLink(GetDisplays());
}

void AVWindow::EnableContexts() {
    if (const auto context = GetGLContext()) context->EnableDrawing();
    SetNeedsDisplay();
}

void AVWindow::DisableContexts() {
    if (const auto context = GetGLContext()) context->DisableDrawing();
}

void AVWindow::SetSwapInterval(bool waitsForRefresh) {
    if (const auto context = GetGLContext()) context->SetSwapInterval(waitsForRefresh);
}

void AVWindow::SetFrameDuration(double duration) {
    const WindowLock lock = Lock();
    frameDuration_ = duration;
}

// Surfaces

const std::shared_ptr<AVSurface>& AVWindow::GetSurface() const {
    return rootView_->GetSurface();
}

std::shared_ptr<AVBitmap> AVWindow::GetImageBitmap(const std::string& name) {
    const WindowLock lock = Lock();
    if (const auto known = images_.find(name); known != images_.end()) return known->second;
    const platform::Image image =
        platform::ReadSkinImage(platform::GetMainBundle() + "/Contents/Resources", name);
    const auto bitmap = std::make_shared<AVBitmap>(AVBitmap::Format::kRGBA);
    if (!bitmap->Resize(image.GetWidth(), image.GetHeight())) return bitmap;
    bitmap->DrawImage(image);
    return images_[name] = bitmap;
}

void AVWindow::AddSurfaceObserver(AVSurfaceObserver& observer) {
    GetSurface()->AddObserver(observer);
}

void AVWindow::RemoveSurfaceObserver(AVSurfaceObserver& observer) {
    GetSurface()->RemoveObserver(observer);
}

void AVWindow::DumpLayers() const {
    GetSurface()->DumpTree(std::cout);
}

// Input

bool AVWindow::RedrawIfHandled(bool isHandled) {
    if (isHandled) rootView_->RedrawNow(false);
    return isHandled;
}

bool AVWindow::HandleMouseDown(Point point) {
    return RedrawIfHandled(rootView_->MouseDown(point));
}

void AVWindow::HandleMouseMoved(Point point) {
    const auto hit = rootView_->HitTest(point);
    if (const auto previous = std::exchange(mouseView_, hit).lock(); previous != hit) {
        if (previous) previous->MouseExited();
        if (hit) hit->MouseEntered();
    }
    if (hit) hit->MouseMoved();
}

OSStatus AVWindow::HandleCommand(uint32_t command) {
    const OSStatus status = rootView_->HandleCommand(command);
    RedrawIfHandled(status != kErrNotHandled);
    return status;
}

OSStatus AVWindow::HandleCommandStatus(uint32_t command) {
    const OSStatus status = rootView_->HandleCommandStatus(command);
    RedrawIfHandled(status != kErrNotHandled);
    return status;
}

bool AVWindow::HandleKey(bool isDown, uint32_t key) {
    return RedrawIfHandled(rootView_->HandleKey(isDown, key));
}

bool AVWindow::TrackMouse(Point& inTrackingPort) {
    const platform::TrackedMouse mouse = platform::TrackMouse();
    inTrackingPort = trackingPort_ ? trackingPort_->ConvertFromGlobal(mouse.global) : mouse.global;
    return mouse.what != platform::TrackedMouse::kUp;
}

}  // namespace av
