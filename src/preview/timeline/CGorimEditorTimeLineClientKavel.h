// Joins the time line to a player, to its item's index and to whoever keeps the cuts.
#pragma once

#include "preview/players/CKavelPlayer.h"
#include "preview/timeline/CGorimEditorTimeLine.h"

class CKavelEditorClientDelegate {
public:
    virtual void CutRangesChanged(const GorimMarkers& ranges) = 0;

protected:
    ~CKavelEditorClientDelegate() = default;
};

/// Each of the three may be null; all outlive it.
class CGorimEditorTimeLineClientKavel : public CGorimEditorTimeLineClient {
public:
    CGorimEditorTimeLineClientKavel(CKavelPlayer* player, const MPEGStreamInfo* index,
                                    CKavelEditorClientDelegate* delegate)
        : player_(player), index_(index), delegate_(delegate) {}

    const MPEGStreamInfo* GetAccessPointIndex() override { return index_; }
    int64_t SnapToFrame(int64_t time) override { return player_ ? player_->SnapToFrame(time) : time; }
    bool IsPlaying() override { return player_ && !player_->IsPaused(); }
    void Pause() override {
        if (player_) player_->SetPaused(true);
    }
    void Play() override {
        if (player_) player_->SetPaused(false);
    }
    void Seek(int64_t time) override {
        if (player_) player_->Seek(time);
    }
    void CutRangesChanged(const GorimMarkers& ranges) override {
        if (delegate_) delegate_->CutRangesChanged(ranges);
    }

private:
    CKavelPlayer* const player_;
    const MPEGStreamInfo* const index_;
    CKavelEditorClientDelegate* const delegate_;
};
