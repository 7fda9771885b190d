// Sub-pictures of DVDs, and the extended form of HD DVDs.
#pragma once

#include "Lib/AV/captions/subtitles/AVVBIBitmapSubtitleParser.h"

#include <array>
#include <optional>

namespace av {

class AVVBIDVDSubtitleParser : public AVVBIBitmapSubtitleParser {
public:
    void Reset() override { Hide(); }
    bool Parse(std::span<const uint8_t> unit) override;

    /// A unit doesn't tell the size of its display. Without this, or when the sub-picture doesn't fit into
    /// it, the usual size is taken in which it lies nearest to the middle of the lower edge.
    void SetVideoSize(int width, int height) { videoWidth_ = width, videoHeight_ = height; }
    /// 0x00RRGGBB or 0x00YYCrCb. Without one, or with zeros only, text is white with a gray and black edge.
    void SetPalette(const std::array<uint32_t, 16>& words, bool isYCrCb);

private:
    std::pair<int, int> ChooseCanvasSize(int left, int right, int bottom) const;

    int videoWidth_ = 0, videoHeight_ = 0;
    std::optional<std::array<platform::Color, 16>> palette_;
};

}  // namespace av
