// The program's own readers: for sources whose samples it finds itself, so that a movie can refer to them
// where they lie.
#pragma once

#include "core/Handle.h"
#include "import/readers/ImporterMovieInfo.h"
#include "import/readers/ReadWindow.h"
#include "import/subtitles/SubtitleFiles.h"

#include <functional>
#include <memory>
#include <span>

class Movie;

struct ReaderKeyFrame {
    std::span<const uint8_t> bytes = {};  // as the codec knows them; empty: none found
    Handle description;
    int64_t time = 0;  // ticks of 90 kHz
    int rotation = 0;  // as ReaderStream has them
    bool mirrored = false;
};

/// One source. Used by one thread at a time; no operation throws. The file is open during operations only, so
/// that thousands of readers may wait.
///
///     std::unique_ptr<COwnReader> reader = COwnReader::ForSource(location);
///     if (reader && reader->Open(1) == noErr) reader->GetStreamInfo(info);
class COwnReader {
public:
    /// The reader that knows the file by its first bytes; null when none does.
    static std::unique_ptr<COwnReader> ForSource(const TFSSpec& source);
    virtual ~COwnReader();
    COwnReader(const COwnReader&) = delete;

    virtual OSType GetContainer() const = 0;  // 'flv ', 'mkv ' or 'avi '

    /// Called once. Indexes the file's beginning: `scanAmount` steps of some seconds, all for a negative
    /// amount. kErrRead for a file that can't be read, kErrNoUsableStream for one that can't be used, or the
    /// error of opening it.
    OSStatus Open(int32_t scanAmount);

    /// When Open has refused the file for its pictures: a code that reads as their coding's name ('VP9 ').
    virtual OSType GetRefusedVideoCodec() const { return 0; }
    virtual OSType GetRefusedAudioCodec() const { return 0; }  // likewise

    virtual bool IsScanning() const { return false; }  // a part of the file remains to be indexed
    virtual double GetScanProgress() const { return 1.0; }
    /// Indexes further for about that long, but at least one step.
    OSStatus ContinueScanning(int32_t milliseconds);

    /// kErrBadParameter when there is neither a video nor a first audio stream of a known codec.
    OSStatus GetStreamInfo(ImporterMovieInfo& info);
    /// The first key frame at or after the time, in ticks of 90 kHz. Its bytes are valid until the next call.
    ReaderKeyFrame GetKeyFrameAtTime(int64_t time);
    /// A new movie whose tracks refer to the file. Their ids: 1 for video, 2 and up for audio in the order of
    /// the stream information, then the subtitles. Completes the index first.
    OSStatus BuildMovie(std::unique_ptr<Movie>& movie);

protected:
    explicit COwnReader(const TFSSpec& source) : source_(source) {}

    // What the readers supply. These may throw.
    virtual OSStatus OpenStreams(int32_t scanAmount) = 0;
    virtual void ScanStep() {}
    virtual ImporterMovieInfo DescribeStreams() = 0;  // without the subtitle files and the selection
    virtual ReaderKeyFrame FindKeyFrame(int64_t time) = 0;
    virtual void BuildTracks(Movie& movie) = 0;

    const TFSSpec source_;
    const std::shared_ptr<platform::InputFile> file_ = std::make_shared<platform::InputFile>();

private:
    /// Where exceptions end, too.
    OSStatus WithOpenFile(const std::function<OSStatus()>& operation);
    void AddSubtitleFiles(Movie& movie, const ImporterMovieInfo& info) const;

    std::vector<SubtitleTrackSource> subtitleFiles_;  // beside the source
    std::optional<double> shortened_;                 // the movie's length, if the file states hours more
};
