// A track: its media laid out on the movie's time line by edits, and its place in the picture.
#pragma once

#include "core/text/TCFString.h"
#include "movies/Matrix.h"
#include "movies/Media.h"

class Movie;

/// No pixel is that many times wider than high, or the other way round; what says so is damaged.
constexpr double kMaxPixelRatio = 16;

/// A stretch of the track's time line.
struct Edit {
    int64_t start = 0, duration = 0;  // in the movie's time scale
    int64_t mediaStart = -1;          // in the media's; -1 for an empty stretch
    int64_t mediaDuration = 0;

    bool IsEmpty() const { return mediaStart < 0; }
    int64_t GetEnd() const { return start + duration; }
};

/// In the movie's time scale.
struct MovieTimeRange {
    int64_t start = 0, end = 0;  // the end is not part of it
};

class Track {
public:
    /// Made by Movie::NewTrack.
    Track(Movie& movie, uint32_t id, double width, double height, double volume);
    Track(Movie& movie, const Track& other);
    Track(const Track&) = delete;

    uint32_t GetID() const { return id_; }
    Movie& GetMovie() const { return movie_; }
    bool IsEnabled() const { return enabled_; }
    void SetEnabled(bool enabled) { enabled_ = enabled; }
    /// Bits 0x02 in the movie, 0x04 in its preview, 0x08 in its poster.
    uint32_t GetUsage() const { return usage_; }
    void SetUsage(uint32_t usage) { usage_ = usage; }

    double GetWidth() const { return width_; }
    double GetHeight() const { return height_; }
    void SetSize(double width, double height) { width_ = width, height_ = height; }
    const MatrixRecord& GetMatrix() const { return matrix_; }
    void SetMatrix(const MatrixRecord& matrix) { matrix_ = matrix; }
    int16_t GetLayer() const { return layer_; }  // lower ones lie in front
    void SetLayer(int16_t layer) { layer_ = layer; }
    double GetVolume() const { return volume_; }  // 1 is full
    void SetVolume(double volume) { volume_ = volume; }

    /// Tracks of one group (not 0) are versions of each other. Groups only group: nothing is switched by
    /// itself.
    int32_t GetAlternateGroup() const { return alternateGroup_; }
    void SetAlternateGroup(int32_t group) { alternateGroup_ = group; }
    /// Joins the other's group, which is opened when the other has none yet.
    void MakeAlternateOf(Track& other);

    /// For comparisons: the bytes of the file. Most writers name all tracks of a kind alike.
    const std::string& GetName() const { return name_; }
    void SetName(std::string name) { name_ = std::move(name); }

    /// What people call it; often empty.
    const std::string& GetTitle() const { return title_; }
    void SetTitle(std::string title) { title_ = std::move(title); }
    /// AudioKind or SubtitleKind.
    uint8_t GetKind() const { return kind_; }
    void SetKind(uint8_t kind) { kind_ = kind; }

    /// The name of the subtitle file beside the movie that the track was made of, if some of that can't be
    /// read; else empty.
    const TCFString& GetDamagedFile() const { return damagedFile_; }
    void SetDamagedFile(const TCFString& name) { damagedFile_ = name; }

    /// References to other tracks: 'chap' names the chapters' titles and pictures, 'tmcd' the time code.
    void AddReference(OSType type, uint32_t trackID) { references_.push_back({type, trackID}); }
    std::vector<Track*> GetReferences(OSType type) const;  // those that exist

    Media& NewMedia(OSType type, int32_t timeScale, DataReference data);
    bool HasMedia() const { return media_ != nullptr; }
    Media& GetMedia() { return *media_; }
    const Media& GetMedia() const { return *media_; }

    const std::vector<Edit>& GetEdits() const { return edits_; }
    int64_t GetDuration() const { return edits_.empty() ? 0 : edits_.back().start + edits_.back().duration; }
    /// Track times are in the movie's time scale, media times in the media's. What lies behind an insertion
    /// moves on; a gap before it becomes an empty stretch. Bad arguments throw kErrBadParameter.
    void InsertMedia(int64_t trackTime, int64_t mediaTime, int64_t mediaDuration, double rate = 1.0);
    void InsertEmptySegment(int64_t trackTime, int64_t duration);
    void DeleteSegment(int64_t trackTime, int64_t duration);
    /// In order, not overlapping.
    void DeleteSegments(std::span<const MovieTimeRange> segments);
    /// At the end, as a header lists them.
    void AppendEdit(int64_t duration, int64_t mediaStart, int64_t mediaDuration);

    /// -1 in an empty stretch and outside the track.
    int64_t TrackTimeToMediaTime(int64_t trackTime) const;
    /// The start, in movie time, of the next sample at or after this time; -1 when there is none.
    int64_t GetNextSampleTime(int64_t trackTime) const;

private:
    void Insert(int64_t trackTime, const Edit& edit);
    size_t SplitAt(int64_t trackTime);
    void CloseGaps();

    Movie& movie_;
    uint32_t id_;
    bool enabled_ = true;
    uint32_t usage_ = 0x0E;
    double width_, height_, volume_;
    MatrixRecord matrix_;
    int16_t layer_ = 0;
    int32_t alternateGroup_ = 0;
    struct Reference {
        OSType type;
        uint32_t trackID;
    };
    std::vector<Reference> references_;
    std::string name_, title_;
    uint8_t kind_ = 0;
    TCFString damagedFile_;
    std::unique_ptr<Media> media_;
    std::vector<Edit> edits_;  // without gaps, from time 0
};
