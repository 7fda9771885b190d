// Where the time line's parts lie, and how they look. Without its skin it is drawn in plain rectangles.
#include "core/MediaTime.h"
#include "platform/ui/Theme.h"
#include "preview/timeline/GorimEditorTimeLineDisplay.h"
#include "ui/draw/SkinImages.h"

#include <cmath>

using platform::Canvas;
using platform::Color;

namespace {

constexpr double kTrackHeight = 27, kCapWidth = 4, kPlayheadWidth = 27;
constexpr int64_t kTicksPerHour = 3600 * kTicksPerSecond;

TCGImage GetHandle(bool isBegin, bool isSelected) {
    const TCFString name = isBegin ? "TLDMarkerBegin" : "TLDMarkerEnd";
    return GetCachedBundleImage(name + (isSelected ? "CutOut_Selected.png" : ".png"));
}

bool HasHandles() {
    return GetHandle(true, false) && GetHandle(false, false);
}

/// The tiles are laid from `origin` on, so that the pattern stays while the area moves.
void DrawTiledImage(Canvas& canvas, const TCGImage& tile, const HIRect& area, double origin) {
    const double width = tile.GetWidth();
    if (width <= 1) return canvas.DrawImage(tile.image, area);
    const platform::CanvasStateSaver saved(canvas);
    canvas.Clip(area);
    for (double x = origin + std::floor((area.x - origin) / width) * width; x < area.GetRight(); x += width)
        canvas.DrawImage(tile.image, {x, area.y, width, area.height});
}

}  // namespace

HIRect GorimEditorTimeLineDisplay::GetTrackRect() const {
    return {15, 12, Bounds().width - 27, kTrackHeight};
}

double GorimEditorTimeLineDisplay::TimeToX(int64_t position) const {
    const HIRect track = GetTrackRect();
    const double fraction = duration_ > 0 ? double(std::min(position, duration_)) / double(duration_) : 0;
    return std::trunc(track.x + (track.width - 1) * fraction);
}

int64_t GorimEditorTimeLineDisplay::XToTime(double x) const {
    const HIRect track = GetTrackRect();
    if (x < track.x) return 0;
    if (x >= track.GetRight() - 1) return duration_;
    return Snap(int64_t((x - track.x) * double(duration_) / (track.width - 1)));
}

HIRect GorimEditorTimeLineDisplay::GetPlayheadRect() const {
    const TCGImage playhead = GetCachedBundleImage("TLDPlayhead.png");
    const double center = TimeToX(dragOrigin_.value_or(position_));
    return {center - std::ceil(playhead.GetWidth() / 2), 2, kPlayheadWidth, playhead.GetHeight()};
}

GorimEditorTimeLineDisplay::RangeRects GorimEditorTimeLineDisplay::GetRangeRects(
    const GorimMarker& range) const {
    const HIRect track = GetTrackRect();
    const double left = TimeToX(range.start), right = TimeToX(range.end) + 1;
    const HISize plain{6, 6};
    const HISize begin = HasHandles() ? GetHandle(true, false).GetSize() : plain;
    const HISize end = HasHandles() ? GetHandle(false, false).GetSize() : plain;
    const double top = HasHandles() ? track.y + 5 : track.GetBottom();
    return {{left, track.y, right - left, track.height},
            HIRect::At({left - begin.width, top}, begin),
            HIRect::At({right, top}, end)};
}

TCFString GorimEditorTimeLineDisplay::FormatTimeLabel(int64_t position, int32_t frameDuration,
                                                      int64_t frameNumber) {
    const int64_t seconds = position / kTicksPerSecond;
    TCFString label = TCFString::Format("%.2d:%.2d", seconds / 60 % 60, seconds % 60);
    if (position >= kTicksPerHour) label = TCFString::Format("%.2d:", seconds / 3600) + label;
    if (frameNumber < 0 && frameDuration > 0) {
        // The duration is rounded, so that the start of a frame may seem to lie just before it.
        const int64_t inSecond = position % kTicksPerSecond + frameDuration / 8;
        frameNumber = std::min(inSecond, kTicksPerSecond - 1) / frameDuration;
    }
    return frameNumber < 0 ? label : label + TCFString::Format(".%.2d", frameNumber);
}

void GorimEditorTimeLineDisplay::Draw(const platform::Region&, Canvas& canvas) {
    DrawSlider(canvas);
    const std::vector<int32_t> order = GetRangesFromFront();
    for (auto index = order.rbegin(); index != order.rend(); ++index)
        DrawRange(canvas, *ranges_.GetAt(*index), *index == selected_);
    DrawPlayheadAndLabel(canvas);
}

void GorimEditorTimeLineDisplay::DrawSlider(Canvas& canvas) const {
    const HIRect track = GetTrackRect();
    const TCGImage left = GetCachedBundleImage("TL_Slider_Left.png"),
                   middle = GetCachedBundleImage("TL_Slider_Middle.png"),
                   right = GetCachedBundleImage("TL_Slider_Right.png");
    if (left && middle && right) {
        const HIRect leftCap{track.x - kCapWidth, track.y, kCapWidth, kTrackHeight};
        const HIRect rightCap{track.GetRight() + 3 - right.GetWidth(), track.y, kCapWidth, kTrackHeight};
        canvas.DrawImage(left.image, leftCap);
        canvas.DrawImage(middle.image,
                         {leftCap.GetRight(), track.y, rightCap.x - leftCap.GetRight(), kTrackHeight});
        canvas.DrawImage(right.image, rightCap);
    } else {
        canvas.FillRect(track, Color::FromFloats(0.1, 0.1, 1, 0.3));
    }
    const double elapsed = TimeToX(dragOrigin_.value_or(position_)) - track.x;
    canvas.DrawImage(GetCachedBundleImage("TL_Slider_Selected.png").image,
                     {track.x, track.y, elapsed, kTrackHeight});
}

void GorimEditorTimeLineDisplay::DrawRange(Canvas& canvas, const GorimMarker& range, bool isSelected) const {
    const RangeRects rects = GetRangeRects(range);
    if (!HasHandles()) {
        for (const HIRect& rect : {rects.body, rects.beginHandle, rects.endHandle})
            canvas.FillRect(rect, platform::kBlack.WithAlpha(isSelected ? 0.5 : 0.2));
        return;
    }
    const char* const hatch =
        isSelected ? "TL_Slider_MarkerArea_SelectedCutOut.png" : "TL_Slider_MarkerAreaCutOut.png";
    DrawTiledImage(canvas, GetCachedBundleImage(hatch), rects.body, GetTrackRect().x);
    canvas.DrawImage(GetHandle(true, isSelected).image, rects.beginHandle);
    canvas.DrawImage(GetHandle(false, isSelected).image, rects.endHandle);
}

void GorimEditorTimeLineDisplay::DrawPlayheadAndLabel(Canvas& canvas) const {
    const HIRect playhead = GetPlayheadRect();
    canvas.DrawImage(GetCachedBundleImage("TLDPlayhead.png").image, playhead);

    const HIRect mark{playhead.GetCenter().x + 0.5, 16, 1, 21};
    if (ranges_.FindContaining(position_) >= 0) canvas.FillRect(mark, platform::kBlack.WithAlpha(0.3));
    const std::optional<GorimMarker> selected = GetSelectedRange();
    if (selected && FindEdgeAtPlayhead(*selected) && dragOrigin_.value_or(position_) == position_)
        canvas.FillRect(mark, Color::FromFloats(1, 0, 0, 0.8));

    const platform::Font font = platform::GetThemeFont(11, 500);
    const double width = platform::MeasureText(position_ >= kTicksPerHour ? "00:00:00.00" : "00:00.00", font);
    const double right = playhead.GetRight() + 3, left = playhead.x - width - 3;
    const TCFString label = FormatTimeLabel(position_, times_.frameDuration, times_.frameNumber);
    canvas.DrawText(platform::TextLayout({{label.GetUTF8CString(), font, labelColor_}}),
                    right + width > Bounds().width && left > 0 ? left : right, 0);
}
