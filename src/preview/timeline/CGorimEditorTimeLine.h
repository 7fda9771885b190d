// The strip under the preview's picture, on which the playhead is dragged and cuts are marked.
#pragma once

#include "conversion/items/GorimMarkers.h"
#include "preview/players/PlayerTimes.h"
#include "ui/core/CHIView.h"

class GorimEditorTimeLineDisplay;
class MPEGStreamInfo;

/// All that the time line knows of players and items. Times are in the player's units.
class CGorimEditorTimeLineClient {
public:
    virtual ~CGorimEditorTimeLineClient() = default;
    /// Dragged times snap to its access points; may be null.
    virtual const MPEGStreamInfo* GetAccessPointIndex() = 0;
    /// Without an index they snap to this: the start of the frame that is shown at the time.
    virtual int64_t SnapToFrame(int64_t time) = 0;
    virtual bool IsPlaying() = 0;
    virtual void Pause() = 0;
    virtual void Play() = 0;
    virtual void Seek(int64_t time) = 0;
    /// After every change of the list and of the selection.
    virtual void CutRangesChanged(const GorimMarkers& ranges) = 0;
};

/// Takes its view out of the window when it ends, also in the middle of a drag.
class CGorimEditorTimeLine : public CHIView {
public:
    CGorimEditorTimeLine(WindowRef owner, const HIRect& frame, CGorimEditorTimeLineClient& client);
    ~CGorimEditorTimeLine();
    CGorimEditorTimeLine(const CGorimEditorTimeLine&) = delete;

    void SetCutRanges(const GorimMarkers& ranges);  // the client isn't told
    const GorimMarkers& GetCutRanges() const;
    void SetTimes(const PlayerTimes& times);

    /// An empty one, selected. Beeps inside a range.
    void AddCutRangeAtPlayhead();
    std::optional<GorimMarker> GetSelectedRange() const;
    void DeleteSelectedRange();  // beeps without one
    /// Seeks to a time of the player. When the playhead stands on an edge of the selected range, that
    /// follows. True when the time has changed.
    bool MovePlayhead(int64_t time);
    /// Seeks to the next edge of a range in that direction and selects the range; behind the last one to the
    /// film's end or start, with none selected.
    void GoToEdge(bool forward);

private:
    GorimEditorTimeLineDisplay& display_;
};
