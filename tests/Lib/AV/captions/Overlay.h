// A video window without a screen, whose overlays can be looked at, and a clock that the test sets.
#pragma once

#include "Lib/AV/AVWindow/AVSurface.h"
#include "Lib/AV/AVWindow/AVView.h"
#include "Lib/AV/AVWindow/AVWindow.h"
#include "Lib/AV/captions/AVVBIDecoder.h"
#include "Lib/AV/captions/overlay/AVOverlayClock.h"
#include "Lib/AV/core/host/AVHostInterfaces.h"
#include "Lib/AV/core/input/AVFeedPacket.h"
#include "core/MediaTime.h"
#include "platform/base/MainLoop.h"
#include "platform/graphics/Canvas.h"

#include <gmock/gmock.h>

using namespace av;
using Bytes = std::vector<uint8_t>;

/// Serves the calls that wait for the main loop, and those that they make.
inline void ServeCalls() {
    for (int pass = 0; pass < 2; ++pass) {
        bool isDone = false;
        platform::CallOnMainLoop([&] { isDone = true; });
        while (!isDone) platform::RunMainLoopSlice(0);
    }
}

class Overlay : public AVVBIOutput {
public:
    Overlay(int width, int height) {
        platform::EnsureApplication();
        window = AVWindow::Create({}, false);
        window->SetBounds({0, 0, double(width), double(height)});
    }

    /// What lies over the video when the main loop has caught up.
    platform::Image Look() const {
        ServeCalls();
        platform::Canvas canvas(int(window->GetBounds().width), int(window->GetBounds().height));
        const AVSurface& root = *window->GetSurface();
        for (size_t i = 0; i < root.CountSubsurfaces(); ++i) {
            const auto surface = root.GetSubsurface(i);
            if (const auto bitmap = surface->GetBitmap(); bitmap && surface->IsVisible())
                canvas.DrawImage(
                    platform::Image::Copy(bitmap->GetPixels(), platform::PixelLayout::BGRA,
                                          bitmap->GetWidth(), bitmap->GetHeight(), bitmap->GetRowBytes()),
                    surface->GetFrame());
        }
        return canvas.TakeImage();
    }
    /// Around all pixels that match; by default those that aren't transparent.
    platform::Rect Measure(
        const std::function<bool(platform::Color)>& matches = &platform::Color::alpha) const {
        const platform::Image image = Look();
        platform::Rect bounds;
        for (int y = 0; y < image.GetHeight(); ++y)
            for (int x = 0; x < image.GetWidth(); ++x)
                if (matches(image.GetPixel(x, y))) bounds = bounds.United({double(x), double(y), 1, 1});
        return bounds;
    }

    void Push(int32_t kind, const Bytes& payload, int64_t time = 0,
              uint32_t flags = AVFeedPacket::kPESStart) {
        decoder.PushPacket(
            {.kind = kind, .payload = payload, .pts = time, .indexTime = time, .flags = flags});
    }

    void UnitProcessed(int64_t, int64_t) override { ++unitCount; }
    void SetAspect(double aspect) override { aspects.push_back(aspect); }
    void SetStatusText(const TCFString&) override {}

    std::shared_ptr<AVWindow> window;
    AVOverlayTimes times;
    const AVOverlayClock clock = [this] { return times; };
    AVVBIDecoder decoder{*this};
    int unitCount = 0;
    std::vector<double> aspects;
};

MATCHER_P2(IsNearRect, expected, tolerance, "") {
    *result_listener << arg.x << ", " << arg.y << ", " << arg.width << " x " << arg.height;
    return std::max({std::abs(arg.x - expected.x), std::abs(arg.y - expected.y),
                     std::abs(arg.GetRight() - expected.GetRight()),
                     std::abs(arg.GetBottom() - expected.GetBottom())}) <= tolerance;
}

inline Bytes operator+(Bytes first, const Bytes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}
inline Bytes ToBytes(std::string_view text) {
    return {text.begin(), text.end()};
}
