#include "encoder/SourceReaders.h"

#include "import/SourceOpening.h"
#include "media/sources/Probes.h"

#include <algorithm>

namespace {

std::vector<ReaderTimeRange> MakeCuts(std::vector<GorimMarker> ranges) {
    std::ranges::sort(ranges);
    std::vector<ReaderTimeRange> cuts;
    for (const GorimMarker& range : ranges) {
        const int64_t start = std::max<int64_t>(range.start, 0) * kReaderTimePerTick;
        const int64_t end = range.end * kReaderTimePerTick;
        if (end <= start) continue;
        if (!cuts.empty() && start <= cuts.back().end) {
            cuts.back().end = std::max(cuts.back().end, end);
        } else {
            cuts.push_back({start, end});
        }
    }
    return cuts;
}

std::unique_ptr<FrameReader> OpenSource(const KavelEncoderSource& source, const ReaderOptions& options) {
    if (source.movie) return FrameReader::Open(*source.movie, options);
    if (!source.source.Exists()) ThrowLException(kErrNotFound);
    if (ProbeMPEGSource(source.source)) {
        return FrameReader::Open(MPEGSource{source.source, source.programNumber, {}, {}}, options);
    }
    std::unique_ptr<Movie> movie;
    if (const OSStatus status = OpenMovieFromSource(source.source, movie)) ThrowLException(status);
    return FrameReader::Open(*movie, options);
}

/// Audio that nobody can decode doesn't keep the pictures from being converted.
std::unique_ptr<FrameReader> OpenWhatPlays(const KavelEncoderSource& source, ReaderOptions options) {
    try {
        return OpenSource(source, options);
    } catch (const LException& error) {
        if (error.GetCode() != kErrNoVideoDecoder || options.audio < 0) throw;
    }
    options.audio = -1;
    return OpenSource(source, options);
}

}  // namespace

ExportSource MakeExportSource(const KavelEncoderSource& source) {
    ReaderOptions options;
    options.audio = source.audioID;
    options.subtitle = source.subtitleID > 0 ? source.subtitleID : -1;
    options.cuts = MakeCuts(source.cutRanges);
    options.fromFirstPicture = true;
    return {[source](const ReaderOptions& chosen) { return OpenWhatPlays(source, chosen); }, options};
}
