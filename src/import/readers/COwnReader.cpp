#include "import/readers/COwnReader.h"

#include "core/Errors.h"
#include "import/readers/MovieTracks.h"
#include "import/readers/avi/CAVIImporter.h"
#include "import/readers/flv/CFLVImporter.h"
#include "import/readers/mkv/CMKVImporter.h"
#include "media/TrackChoice.h"
#include "movies/Pauses.h"

#include <algorithm>
#include <chrono>
#include <new>

namespace {

// A piece of a longer recording counts from that one's start. The movie begins with its first picture or
// audio.
void BeginWithFirstSample(Movie& movie) {
    int64_t start = INT64_MAX;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        const Track& track = movie.GetTrack(i);
        const OSType type = track.HasMedia() ? track.GetMedia().GetType() : 0;
        const bool isFilm = track.GetID() == kVideoTrackID || type == FourCC("soun");
        const auto& edits = track.GetEdits();
        if (isFilm && !edits.empty()) start = std::min(start, edits[0].IsEmpty() ? edits[0].duration : 0);
    }
    if (start <= 0 || start == INT64_MAX) return;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) movie.GetTrack(i).DeleteSegment(0, start);
}

// One audio and one subtitle are switched on. Subtitles are alternatives to each other and end with the
// video and audio.
void SelectTracks(Movie& movie, const ImporterMovieInfo& record, OSType container) {
    BasicMovieInfo info = MakeMovieInfo(record, container);
    ChooseTracks(info);
    const auto audio = uint32_t(info.audio[size_t(info.selectedAudio)].streamID);
    const auto subtitle = uint32_t(info.subtitles[size_t(info.selectedSubtitle)].streamID);
    const uint32_t firstSubtitle = kFirstAudioTrackID + uint32_t(record.audio.size());
    Track* head = nullptr;
    int64_t end = 0;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        Track& track = movie.GetTrack(i);
        if (track.GetID() < firstSubtitle) {
            end = std::max(end, track.GetDuration());
            if (track.GetID() >= kFirstAudioTrackID) track.SetEnabled(track.GetID() == audio);
            continue;
        }
        track.SetEnabled(track.GetID() == subtitle);
        track.DeleteSegment(end, track.GetDuration());
        if (head)
            track.MakeAlternateOf(*head);
        else
            head = &track;
    }
}

}  // namespace

std::unique_ptr<COwnReader> COwnReader::ForSource(const TFSSpec& source) {
    if (CFLVImporter::IsFLVFile(source)) return std::make_unique<CFLVImporter>(source);
    if (CMKVImporter::IsMatroskaFile(source)) return std::make_unique<CMKVImporter>(source);
    if (CAVIImporter::IsAVIFile(source)) return std::make_unique<CAVIImporter>(source);
    return nullptr;
}

COwnReader::~COwnReader() = default;

OSStatus COwnReader::WithOpenFile(const std::function<OSStatus()>& operation) {
    if (file_->IsOpen()) return operation();
    if (const int error = file_->Open(source_.GetPOSIXPath())) return StatusFromErrno(error);
    OSStatus status = noErr;
    const OSStatus thrown = CatchStatus(
        "reader", [&] { status = operation(); }, kErrNoUsableStream);
    file_->Close();
    return thrown != noErr ? thrown : status;
}

OSStatus COwnReader::Open(int32_t scanAmount) {
    return WithOpenFile([&] {
        const OSStatus status = OpenStreams(scanAmount);
        if (status == noErr) subtitleFiles_ = SubtitleFileImporter::Import(source_);
        return status;
    });
}

OSStatus COwnReader::ContinueScanning(int32_t milliseconds) {
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::milliseconds(milliseconds);
    return WithOpenFile([&] {
        while (IsScanning()) {
            ScanStep();
            if (Clock::now() >= end) break;
        }
        return noErr;
    });
}

OSStatus COwnReader::GetStreamInfo(ImporterMovieInfo& info) {
    info = {};
    return WithOpenFile([&]() -> OSStatus {
        info = DescribeStreams();
        info.duration = shortened_.value_or(info.duration);
        if (info.subtitles.size() + subtitleFiles_.size() > ImporterMovieInfo::kMaxSubtitles) {
            subtitleFiles_.resize(ImporterMovieInfo::kMaxSubtitles - info.subtitles.size());
        }
        for (SubtitleTrackSource& file : subtitleFiles_) {
            file.CheckEnd(info.duration, info.video.frameRate);
            info.subtitles.push_back({.codec = file.codec,
                                      .width = file.width,
                                      .height = file.height,
                                      .language = file.language,
                                      .kind = file.kind,
                                      .name = file.name,
                                      .damagedFile = file.GetDamagedFile()});
        }
        const bool usable = info.video.codec != 0 || (!info.audio.empty() && info.audio[0].codec != 0);
        return usable ? noErr : kErrBadParameter;
    });
}

ReaderKeyFrame COwnReader::GetKeyFrameAtTime(int64_t time) {
    ReaderKeyFrame frame;
    const OSStatus status = WithOpenFile([&] { return frame = FindKeyFrame(time), noErr; });
    return status == noErr ? frame : ReaderKeyFrame();
}

void COwnReader::AddSubtitleFiles(Movie& movie, const ImporterMovieInfo& info) const {
    uint32_t id =
        kFirstAudioTrackID + uint32_t(info.audio.size() + info.subtitles.size() - subtitleFiles_.size());
    for (const SubtitleTrackSource& file : subtitleFiles_) {
        const auto build = [&] { BuildSubtitleTrack(movie, file, id); };
        Track* track = nullptr;
        // A file that is gone by now mustn't keep the movie from opening.
        if (CatchStatus("subtitles", build) != noErr && (track = movie.FindTrack(id)))
            movie.DisposeTrack(*track);
        ++id;
    }
}

OSStatus COwnReader::BuildMovie(std::unique_ptr<Movie>& movie) {
    movie.reset();
    return WithOpenFile([&]() -> OSStatus {
        while (IsScanning()) ScanStep();
        ImporterMovieInfo info;
        if (const OSStatus status = GetStreamInfo(info); status != noErr) return status;
        auto built = std::make_unique<Movie>();
        BuildTracks(*built);
        BeginWithFirstSample(*built);
        AddSubtitleFiles(*built, info);
        SelectTracks(*built, info, GetContainer());
        LeaveOutPauses(*built);
        constexpr double kOneHour = 3600;
        if (info.duration > built->GetSeconds() + kOneHour) shortened_ = built->GetSeconds();
        movie = std::move(built);
        return noErr;
    });
}
