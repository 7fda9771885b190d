#include "preview/players/MovieView.h"

#include "movies/subtitles/Subtitles.h"
#include "platform/graphics/Canvas.h"

#include <cmath>

void MovieView::SetHost(platform::View* host) {
    const std::lock_guard lock(mutex_);
    presenter_ = host ? std::make_unique<platform::VideoPresenter>(*host) : nullptr;
    if (presenter_) presenter_->SetBounds(frame_);
    Draw();
}

void MovieView::SetFrame(const platform::Rect& frame) {
    const std::lock_guard lock(mutex_);
    if (frame == frame_) return;
    frame_ = frame;
    density_ = platform::GetScreenDensity();
    if (presenter_) presenter_->SetBounds(frame);
    DrawSubtitle();
    Draw();
}

void MovieView::Show(const PlaybackFrame& frame) {
    const std::lock_guard lock(mutex_);
    shown_ = frame;
    ratio_ = frame.ratio;
    if (shown_.subtitle != drawnSubtitle_) DrawSubtitle();
    Draw();
}

void MovieView::Draw() {
    if (!presenter_ || !shown_.picture || frame_.IsEmpty()) return;
    std::vector<platform::Layer> layers = {
        {.frame = shown_.picture, .target = {0, 0, frame_.width, frame_.height}}};
    layers.insert(layers.end(), subtitleLayers_.begin(), subtitleLayers_.end());
    presenter_->Show(std::move(layers));
}

/// For the screen's own pixels, so that its letters are sharp.
void MovieView::DrawSubtitle() {
    drawnSubtitle_ = shown_.subtitle;
    subtitleLayers_.clear();
    if (!drawnSubtitle_ || frame_.IsEmpty()) return;
    const auto pixels = [&](double points) { return int(std::lround(points * density_)); };
    for (const SubtitlePicture& part : drawnSubtitle_->Draw(pixels(frame_.width), pixels(frame_.height))) {
        subtitleLayers_.push_back(
            {.image = part.image,
             .target = {part.x / density_, part.y / density_, part.image.GetWidth() / density_,
                        part.image.GetHeight() / density_}});
    }
}
