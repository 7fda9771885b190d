// One run of caption characters over the video, on the grid of 15 rows and 32 columns.
#pragma once

#include "Lib/AV/AVWindow/AVView.h"
#include "Lib/AV/captions/eia608/CaptionScreen.h"

namespace av {

class AVCCSingleLineView : public AVView {
public:
    explicit AVCCSingleLineView(const std::shared_ptr<AVWindow>& window);

    /// A run that has only moved isn't drawn again.
    void SetRun(const CaptionRun& run);

protected:
    void PrepareContext(platform::Canvas& canvas, const platform::Rect& bounds) override;
    void Draw(platform::Canvas& canvas) override;
    bool UsesWindowScale() const override { return false; }

private:
    CaptionRun run_;
};

}  // namespace av
