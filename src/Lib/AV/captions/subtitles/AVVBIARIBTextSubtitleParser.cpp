/*
 * Keeps the last caption the reader completed; a group that completes none leaves it, and an empty
 * caption gets no duration, which hides the overlay.
 */
#include "Lib/AV/captions/subtitles/AVVBIARIBTextSubtitleParser.h"

#include "core/MediaTime.h"

namespace av {

bool AVVBIARIBTextSubtitleParser::Parse(std::span<const uint8_t> unit) {
    std::optional<ARIBCaption> caption = reader_.Read(unit);
    if (caption) caption_ = std::move(*caption);
    return caption.has_value();
}

int64_t AVVBIARIBTextSubtitleParser::GetDuration() const {
    return caption_.IsEmpty() ? 0 : ARIBCaption::kMostSeconds * kTicksPerSecond;
}

}  // namespace av
