#include "Lib/AV/AVWindow/AVGLContext.h"

#include "platform/gl/GLContext.h"
#include "platform/gl/VideoView.h"

namespace av {

std::shared_ptr<AVGLContext> AVGLContext::Create() {
    auto context = platform::GLContext::Create();
    return context ? std::make_shared<AVGLContext>(std::move(context)) : nullptr;
}

AVGLContext::AVGLContext(std::unique_ptr<platform::GLContext> context)
    : context_(std::move(context)), renderer_(*context_) {}

AVGLContext::~AVGLContext() = default;

void AVGLContext::SetDrawable(platform::View* port, std::function<void()> needsDrawing) {
    using platform::VideoView;
    view_ =
        port ? std::make_unique<VideoView>(*port, VideoView::Mode::kGL, std::move(needsDrawing)) : nullptr;
    context_->SetView(view_.get());
}

void AVGLContext::UpdateViewport(const platform::Rect& bounds) {
    if (view_) view_->SetBounds(bounds);
}

void AVGLContext::FlushDrawing() {
    density_ = context_->GetDensity();
    context_->SetSwapInterval(waitsForRefresh_);
    context_->SwapBuffers();
}

StAVGLContextLock::StAVGLContextLock(AVGLContext& context) : context_(context) {
    context_.context_->lock();
}

StAVGLContextLock::~StAVGLContextLock() {
    context_.context_->unlock();
}

bool StAVGLContextLock::IsCurrent() const {
    return context_.context_->IsCurrent();
}

}  // namespace av
