// The captions of ISDB broadcasts over the preview.
#pragma once

#include "Lib/AV/captions/subtitles/AVVBISubtitleParser.h"
#include "movies/subtitles/ARIBCaptions.h"

namespace av {

class AVVBIARIBTextSubtitleParser : public AVVBISubtitleParser {
public:
    explicit AVVBIARIBTextSubtitleParser(int32_t dataComponent = 0) : reader_(dataComponent) {}

    /// The language stays.
    void Reset() override { caption_ = {}; }
    /// One data group.
    bool Parse(std::span<const uint8_t> unit) override;
    int64_t GetDuration() const override;
    bool Draw(platform::Canvas& canvas, const platform::Rect& video) const override {
        return !caption_.Draw(canvas, video).IsEmpty();
    }

private:
    ARIBCaptionReader reader_;
    ARIBCaption caption_;
};

}  // namespace av
