#include "platform/gl/GLContext.h"

#include "platform/base/MainThreadRelease.h"
#include "platform/gl/QtVideoSurface.h"
#include "platform/gl/VideoView.h"

#include <QGuiApplication>
#include <QOffscreenSurface>
#include <QOpenGLContext>
#include <QWindow>
#include <utility>

namespace platform {

struct GLContext::Implementation {
    QOffscreenSurface offscreen;
    QOpenGLContext context;
    int (*setSwapInterval)(unsigned) = nullptr;
    GLint maxTextureSize = 0;

    std::recursive_mutex mutex;
    int depth = 0;
    bool isCurrent = false;
    bool waitsForRefresh = false;
    std::shared_ptr<VideoSurface> surface;
    std::shared_ptr<VideoSurface> drawable;  // the surface, locked, while the context is current on it
};

static bool MayHaveGL() {
    return qGuiApp && QGuiApplication::platformName() != "offscreen";
}

void GLContext::LoadDriver() {
    static std::once_flag isLoaded;
    std::call_once(isLoaded, [] {
        QOpenGLContext context;
        context.setFormat(GetVideoSurfaceFormat());
        if (MayHaveGL()) context.create();
    });
}

std::unique_ptr<GLContext> GLContext::Create() {
    if (!IsMainThread() || !MayHaveGL()) return nullptr;
    QCoreApplication::setAttribute(Qt::AA_DontCheckOpenGLContextThreadAffinity);

    auto gl = std::make_shared<Implementation>();
    gl->context.setFormat(GetVideoSurfaceFormat());
    if (!gl->context.create() || gl->context.isOpenGLES()) return nullptr;
    gl->offscreen.setFormat(gl->context.format());
    gl->offscreen.create();
    if (gl->context.format().majorVersion() < 2 || !gl->context.makeCurrent(&gl->offscreen)) return nullptr;
    glGetIntegerv(GL_MAX_TEXTURE_SIZE, &gl->maxTextureSize);
    if (QGuiApplication::platformName() == "xcb")
        gl->setSwapInterval =
            reinterpret_cast<int (*)(unsigned)>(gl->context.getProcAddress("glXSwapIntervalMESA"));
    gl->context.doneCurrent();
    return std::unique_ptr<GLContext>(new GLContext(std::move(gl)));
}

GLContext::GLContext(std::shared_ptr<Implementation> implementation)
    : implementation_(std::move(implementation)) {}

GLContext::~GLContext() {
    ReleaseOnMainThread(std::move(implementation_));
}

void GLContext::lock() {
    Implementation& gl = *implementation_;
    gl.mutex.lock();
    if (gl.depth++ > 0) return;
    if (gl.surface) {
        std::unique_lock surfaceLock(gl.surface->mutex);
        if (gl.surface->window && gl.context.makeCurrent(gl.surface->window)) {
            gl.drawable = gl.surface;
            surfaceLock.release();
        }
    }
    gl.isCurrent = gl.drawable || gl.context.makeCurrent(&gl.offscreen);
}

void GLContext::unlock() {
    Implementation& gl = *implementation_;
    if (--gl.depth == 0) {
        if (gl.isCurrent) gl.context.doneCurrent();
        if (gl.drawable) gl.drawable->mutex.unlock();
        gl.drawable = nullptr;
        gl.isCurrent = false;
    }
    gl.mutex.unlock();
}

void GLContext::SetView(const VideoView* view) {
    const std::lock_guard lock(implementation_->mutex);
    implementation_->surface = view ? view->surface_ : nullptr;
}

bool GLContext::IsCurrent() const {
    return implementation_->isCurrent;
}

Size GLContext::GetDrawableSize() const {
    return implementation_->drawable ? implementation_->drawable->size : Size();
}

double GLContext::GetDensity() const {
    return implementation_->drawable ? implementation_->drawable->density : 1;
}

int GLContext::GetMaxTextureSize() const {
    return implementation_->maxTextureSize;
}

void GLContext::SetSwapInterval(bool waitsForRefresh) {
    Implementation& gl = *implementation_;
    if (!gl.drawable || !gl.setSwapInterval || gl.waitsForRefresh == waitsForRefresh) return;
    gl.waitsForRefresh = waitsForRefresh;
    gl.setSwapInterval(waitsForRefresh);
}

void GLContext::SwapBuffers() {
    Implementation& gl = *implementation_;
    if (!gl.drawable) return;
    gl.context.swapBuffers(gl.drawable->window);
    if (gl.drawable->afterNextSwap) CallOnMainLoop(std::exchange(gl.drawable->afterNextSwap, nullptr));
}

}  // namespace platform
