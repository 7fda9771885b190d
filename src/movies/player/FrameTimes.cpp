#include "movies/player/FrameTimes.h"

#include "movies/TimeScale.h"
#include "movies/decode/FrameReader.h"

std::optional<int64_t> FindFrameStart(const Track& track, int64_t time) {
    const int32_t movieScale = track.GetMovie().GetTimeScale();
    const Media& media = track.GetMedia();
    for (const Edit& edit : track.GetEdits()) {
        const int64_t start = ConvertTime(edit.start, movieScale, kReaderTimeScale);
        const int64_t length = ConvertTime(edit.duration, movieScale, kReaderTimeScale);
        if (time < start || time - start >= length) continue;
        // An edit's length is rounded to the movie's clock: only a larger difference is another speed.
        const int64_t mediaLength = ConvertTime(edit.mediaDuration, media.GetTimeScale(), kReaderTimeScale);
        if (edit.IsEmpty() || std::abs(mediaLength - length) > kReaderTimeScale / 10) return std::nullopt;

        const int64_t inEdit =
            ConvertTime(time - start, kReaderTimeScale, media.GetTimeScale(), Rounding::kDown);
        const std::optional<size_t> entry = media.GetSamples().FindEntryShownAt(edit.mediaStart + inEdit);
        if (!entry) return std::nullopt;
        const int64_t shown = media.GetSamples().GetEntry(*entry).GetDisplayTime() - edit.mediaStart;
        return start +
               ConvertTime(std::clamp<int64_t>(shown, 0, inEdit), media.GetTimeScale(), kReaderTimeScale);
    }
    return std::nullopt;
}
