// Shows a movie player's frames, with their subtitles, in a part of a view.
#pragma once

#include "movies/player/PlaybackReader.h"
#include "platform/gl/VideoPresenter.h"

#include <atomic>

class MovieView {
public:
    /// Main thread. Without a host nothing is shown.
    void SetHost(platform::View* host);
    /// Main thread; in the host's coordinates, and empty to hide.
    void SetFrame(const platform::Rect& frame);
    /// Any thread; drawn before it returns.
    void Show(const PlaybackFrame& frame);
    /// Any thread: the height over the width of the frame that was shown last; 0 before the first.
    double GetRatio() const { return ratio_; }

private:
    void Draw();
    void DrawSubtitle();

    std::mutex mutex_;
    std::unique_ptr<platform::VideoPresenter> presenter_;
    platform::Rect frame_;
    double density_ = 1;
    PlaybackFrame shown_;
    std::atomic<double> ratio_ = 0;
    std::shared_ptr<const SubtitleContent> drawnSubtitle_;
    std::vector<platform::Layer> subtitleLayers_;
};
