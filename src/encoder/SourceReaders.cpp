#include "encoder/SourceReaders.h"

#include "core/Errors.h"
#include "import/SourceOpening.h"
#include "import/subtitles/SubtitleFiles.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "media/mpeg/StreamPieces.h"
#include "media/sources/Probes.h"
#include "media/sources/SourceFiles.h"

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

bool HasNoCuts(const KavelEncoderSource& source) {
    return source.cutRanges.empty();
}

using Sources = std::span<const KavelEncoderSource>;

/// The second goes on in the first's tracks: the recording was split there.
bool AreNeighbors(const KavelEncoderSource& source, const KavelEncoderSource& next) {
    const auto hasSame = [&](auto field) { return source.*field == next.*field; };
    return !source.movie && !next.movie && hasSame(&KavelEncoderSource::programNumber) &&
           hasSame(&KavelEncoderSource::audioID) && hasSame(&KavelEncoderSource::subtitleID) &&
           IsContinuedBy(source.source, next.source);
}

std::vector<TFSSpec> GetFiles(Sources pieces) {
    std::vector<TFSSpec> files;
    for (const KavelEncoderSource& piece : pieces) files.push_back(piece.source);
    return files;
}

/// The last piece of a raw stream isn't known as such: it looks like a movie of its own, with times that
/// nobody else knows. So there must be no cuts.
bool GoesOnWithinPicture(Sources pieces) {
    return pieces.back().movie && std::ranges::all_of(pieces, HasNoCuts) && GoesOnInPicture(GetFiles(pieces));
}

bool HasSubtitleFile(const KavelEncoderSource& source) {
    return !source.movie && source.subtitleID >= kFirstSubtitleFileID;
}

std::shared_ptr<const Movie> OpenSubtitlesBeside(const KavelEncoderSource& source) {
    if (!HasSubtitleFile(source)) return nullptr;
    const MPSAnalysis analysis = AnalyzeMPEGStreams(source.source, source.programNumber);
    return OpenSubtitleFile(source.source, analysis.info, source.subtitleID);
}

/// How many of the first sources are pieces of one recording. A subtitle file is for one of them only.
size_t CountPieces(Sources sources) {
    if (HasSubtitleFile(sources.front())) return 1;
    size_t count = 1;
    while (
        count < sources.size() && !sources.front().movie &&
        (AreNeighbors(sources[count - 1], sources[count]) || GoesOnWithinPicture(sources.first(count + 1))))
        ++count;
    return count;
}

/// The cuts of all pieces in the time of their film.
std::vector<GorimMarker> JoinCuts(Sources pieces) {
    std::vector<GorimMarker> cuts;
    if (std::ranges::all_of(pieces, HasNoCuts)) return cuts;
    const std::vector<PieceTime> times = FindPieceTimes(GetFiles(pieces), pieces.front().programNumber);
    for (size_t i = 0; i < pieces.size(); ++i) {
        const bool isLast = i + 1 == pieces.size();
        for (const GorimMarker& cut : pieces[i].cutRanges) {
            const int64_t start = cut.start <= 0 ? times[i].begin : times[i].zero + cut.start;
            const int64_t end = times[i].zero + cut.end;
            cuts.push_back({start, isLast ? end : std::min(end, times[i + 1].begin)});
        }
    }
    return cuts;
}

std::unique_ptr<FrameReader> OpenSource(Sources pieces, const ReaderOptions& options) {
    const KavelEncoderSource& source = pieces.front();
    if (pieces.size() > 1) {
        return FrameReader::Open(
            MPEGSource{source.source, source.programNumber, {}, OpenMPEGPieces(GetFiles(pieces))}, options);
    }
    if (source.movie) return FrameReader::Open(*source.movie, options);
    if (const OSStatus status = source.source.GetStatus()) ThrowLException(status);
    if (ProbeMPEGSource(source.source)) {
        return FrameReader::Open(
            MPEGSource{source.source, source.programNumber, {}, {}, OpenSubtitlesBeside(source)}, options);
    }
    std::unique_ptr<Movie> movie;
    if (const OSStatus status = OpenMovieFromSource(source.source, movie)) ThrowLException(status);
    return FrameReader::Open(*movie, options);
}

/// Audio that nobody can decode doesn't keep the pictures from being converted.
std::unique_ptr<FrameReader> OpenWhatPlays(Sources pieces, ReaderOptions options) {
    try {
        return OpenSource(pieces, options);
    } catch (const LException& error) {
        if (error.GetCode() != kErrNoVideoDecoder || options.audio < 0) throw;
    }
    options.audio = -1;
    return OpenSource(pieces, options);
}

}  // namespace

std::vector<ExportSource> MakeExportSources(Sources sources) {
    std::vector<ExportSource> result;
    while (!sources.empty()) {
        const Sources pieces = sources.first(CountPieces(sources));
        sources = sources.subspan(pieces.size());
        ReaderOptions options;
        options.audio = pieces.front().audioID;
        options.subtitle = pieces.front().subtitleID > 0 ? pieces.front().subtitleID : -1;
        options.cuts = MakeCuts(pieces.size() > 1 ? JoinCuts(pieces) : pieces.front().cutRanges);
        options.fromFirstPicture = true;
        result.push_back({[pieces](const ReaderOptions& chosen) { return OpenWhatPlays(pieces, chosen); },
                          options, pieces.size()});
    }
    return result;
}
