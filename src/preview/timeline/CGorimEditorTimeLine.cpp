#include "preview/timeline/CGorimEditorTimeLine.h"

#include "preview/timeline/GorimEditorTimeLineDisplay.h"

CGorimEditorTimeLine::CGorimEditorTimeLine(WindowRef owner, const HIRect& frame,
                                           CGorimEditorTimeLineClient& client)
    : CHIView(GorimEditorTimeLineDisplay::Create(frame, owner)),
      display_(*GorimEditorTimeLineDisplay::FromHIView(*this)) {
    display_.SetClient(&client);
}

CGorimEditorTimeLine::~CGorimEditorTimeLine() {
    display_.SetClient(nullptr);
    RemoveFromSuperview();
}

void CGorimEditorTimeLine::SetCutRanges(const GorimMarkers& ranges) {
    display_.SetCutRanges(ranges);
}

const GorimMarkers& CGorimEditorTimeLine::GetCutRanges() const {
    return display_.GetCutRanges();
}

void CGorimEditorTimeLine::SetTimes(const PlayerTimes& times) {
    display_.SetTimes(times);
}

void CGorimEditorTimeLine::AddCutRangeAtPlayhead() {
    display_.AddCutRangeAtPlayhead();
}

std::optional<GorimMarker> CGorimEditorTimeLine::GetSelectedRange() const {
    return display_.GetSelectedRange();
}

void CGorimEditorTimeLine::DeleteSelectedRange() {
    display_.DeleteSelectedRange();
}

bool CGorimEditorTimeLine::MovePlayhead(int64_t time) {
    return display_.MovePlayhead(time);
}

void CGorimEditorTimeLine::GoToEdge(bool forward) {
    display_.GoToEdge(forward);
}
