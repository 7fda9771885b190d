// The view behind the time line: its state and gestures, and in TimeLineDrawing.cpp its geometry and look.
#pragma once

#include "core/text/TCFString.h"
#include "preview/timeline/CGorimEditorTimeLine.h"
#include "ui/core/TViewPlus.h"

/// Positions and ranges are in ticks from the player's start.
class GorimEditorTimeLineDisplay : public TViewPlus {
    VIEW_CLASS(GorimEditorTimeLineDisplay, "com.ostrev.gorim.EditorTimeLineDisplay", "Gorv", "Etld")
    explicit GorimEditorTimeLineDisplay(platform::View& view);

    /// Without a client a running drag ends.
    void SetClient(CGorimEditorTimeLineClient* client);
    void SetCutRanges(const GorimMarkers& ranges);
    const GorimMarkers& GetCutRanges() const { return ranges_; }
    void SetTimes(const PlayerTimes& times);
    void AddCutRangeAtPlayhead();
    std::optional<GorimMarker> GetSelectedRange() const;
    void DeleteSelectedRange();
    bool MovePlayhead(int64_t time);
    void GoToEdge(bool forward);

    void SetLabelColor(platform::Color color);
    platform::Color GetLabelColor() const { return labelColor_; }
    /// "02:47.12": hours when there are any, and frames when their duration or number is known.
    static TCFString FormatTimeLabel(int64_t position, int32_t frameDuration, int64_t frameNumber);

    void Draw(const platform::Region& dirty, platform::Canvas& canvas) override;
    Part HitTest(HIPoint point) override { return Bounds().Contains(point) ? 1 : kPartNone; }
    OSStatus Track(TCarbonEvent& event, Part& hit) override;
    OSStatus ControlHit(Part part, Modifiers modifiers) override;
    void BoundsChanged(uint32_t, const HIRect&, const HIRect&) override { Invalidate(); }
    platform::Role GetAccessibilityRole() const override { return platform::Role::kSlider; }
    TCFString GetAccessibilityTitle() const override;

private:
    using Edge = int64_t GorimMarker::*;
    struct RangeRects {
        HIRect body, beginHandle, endHandle;
    };
    struct Limits {
        int64_t lower, upper;
    };

    // Geometry and drawing.
    HIRect GetTrackRect() const;
    double TimeToX(int64_t position) const;
    int64_t XToTime(double x) const;  // snapped
    HIRect GetPlayheadRect() const;
    RangeRects GetRangeRects(const GorimMarker& range) const;
    void DrawSlider(platform::Canvas& canvas) const;
    void DrawRange(platform::Canvas& canvas, const GorimMarker& range, bool isSelected) const;
    void DrawPlayheadAndLabel(platform::Canvas& canvas) const;

    // Gestures.
    void TrackPlayhead(HIPoint click);
    void TrackRangeEdge(int32_t index, Edge edge, HIPoint click);
    /// Calls `step` with the mouse's x until its button comes up.
    void FollowMouse(const std::function<void(double x)>& step);

    int64_t Snap(int64_t position) const;
    int64_t ToPosition(int64_t time) const;
    int64_t ToPlayerTime(int64_t position) const;
    void SeekTo(int64_t position);
    void PositionChanged();
    /// Null when the playhead is more than a frame from both edges.
    Edge FindEdgeAtPlayhead(const GorimMarker& range) const;
    Limits GetEdgeLimits(int32_t index, Edge edge) const;
    void MoveEdge(int32_t index, Edge edge, int64_t position);
    /// The selected one first.
    std::vector<int32_t> GetRangesFromFront() const;
    void SelectRange(int32_t index);
    bool SeemsAtStart() const;
    void NormalizeCutRanges();
    void RangesChanged();

    CGorimEditorTimeLineClient* client_ = nullptr;
    const MPEGStreamInfo* index_ = nullptr;
    PlayerTimes times_;
    int64_t duration_ = 0, position_ = 0;
    bool isPlaceChosen_ = false;         // the playhead's, by the person
    std::optional<int64_t> dragOrigin_;  // where the playhead stays drawn while an edge is dragged
    bool isDragging_ = false;
    GorimMarkers ranges_;
    int32_t selected_ = -1;
    platform::Color labelColor_ = platform::kWhite;
};
