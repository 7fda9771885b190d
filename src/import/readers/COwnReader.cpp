#include "import/readers/COwnReader.h"

#include "import/readers/flv/CFLVImporter.h"
#include "movies/Movie.h"

#include <chrono>
#include <new>

namespace {

// Where exceptions end: a reader's operations answer a status.
template <class Operation>
OSStatus StatusOf(Operation operation) {
    try {
        return operation();
    } catch (const LException& error) {
        return error.GetCode();
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    } catch (const std::exception&) {
        return kErrNoUsableStream;
    }
}

}  // namespace

std::unique_ptr<COwnReader> COwnReader::ForSource(const TFSSpec& source) {
    if (CFLVImporter::IsFLVFile(source)) return std::make_unique<CFLVImporter>(source);
    return nullptr;
}

COwnReader::~COwnReader() = default;

OSStatus COwnReader::Open(int32_t scanAmount) {
    file_ = std::make_shared<CBigFile>(source_);
    if (StatusOf([&] { return file_->OpenDataFork(), noErr; }) != noErr) return kErrNoUsableStream;
    return StatusOf([&] { return OpenStreams(scanAmount); });
}

OSStatus COwnReader::ContinueScanning(int32_t milliseconds) {
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::milliseconds(milliseconds);
    return StatusOf([&] {
        while (IsScanning()) {
            ScanStep();
            if (Clock::now() >= end) break;
        }
        return noErr;
    });
}

OSStatus COwnReader::GetStreamInfo(ImporterMovieInfo& info) {
    info = {};
    return StatusOf([&]() -> OSStatus {
        info = DescribeStreams();
        if (info.selectedAudio >= info.audio.size()) info.selectedAudio = 0;
        if (info.selectedSubtitle >= info.subtitles.size()) info.selectedSubtitle = 0;
        const bool usable = info.video.codec != 0 || (!info.audio.empty() && info.audio[0].codec != 0);
        return usable ? noErr : kErrBadParameter;
    });
}

ReaderKeyFrame COwnReader::GetKeyFrameAtTime(int64_t time) {
    ReaderKeyFrame frame;
    const OSStatus status = StatusOf([&] { return frame = FindKeyFrame(time), noErr; });
    return status == noErr ? frame : ReaderKeyFrame();
}

OSStatus COwnReader::BuildMovie(std::unique_ptr<Movie>& movie) {
    movie.reset();
    return StatusOf([&]() -> OSStatus {
        while (IsScanning()) ScanStep();
        auto built = std::make_unique<Movie>();
        BuildTracks(*built);
        if (built->GetTrackCount() == 0) return kErrBadParameter;
        movie = std::move(built);
        return noErr;
    });
}
