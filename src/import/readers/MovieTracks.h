// What the readers' movies have in common: audio and subtitles that keep in step with the picture.
#pragma once

#include "movies/Movie.h"

#include <vector>

/// Ids of the tracks that readers build; conversion items know their streams by them.
constexpr uint32_t kVideoTrackID = 1, kFirstAudioTrackID = 2;

/// Samples in decoding order, as they get ready.
struct TrackSamples {
    std::vector<SampleReference> references;
    std::vector<int64_t> displayOffsets;  // one for each reference, or none at all
    /// Where the description changes, in order: the first sample that has the new one.
    std::vector<std::pair<size_t, Handle>> changes;

    bool IsEmpty() const { return references.empty(); }
};

/// Makes sure that no display offset is negative; answers when the first picture is shown, at least 0.
int64_t ShiftDisplayOffsets(TrackSamples& samples);

/// Adds the pictures and shows them from the start of the track on, or behind an empty stretch, in the
/// media's time scale.
void InsertVideo(Track& track, const TrackSamples& samples, const Handle& description, int64_t start = 0);

/// Adds the audio, which begins at `start` in the media's time scale and may go on behind the movie's video.
void InsertAudio(Track& track, const TrackSamples& samples, const Handle& description, int64_t start = 0);

/// False for timestamps that (nearly) stand still. Then the packets follow each other at their own length.
bool LeavesTimeForPackets(int64_t span, size_t packetCount, int64_t packetLength);

/// Theora tracks have a byte in front of each frame, which their samples include.
int GetBytesBeforeFrame(const Handle& description);

/// Cuts a track at the end of the movie's video.
void CutAtVideoEnd(Track& track);

struct PictureSize {
    int width = 640, height = 480;
};
/// Of the movie's pictures; the usual one when it has none.
PictureSize GetPictureSize(const Movie& movie);

/// A track in front of the video, as large, for subtitles that are pictures.
Track& NewSubtitlePictureTrack(Movie& movie, uint32_t id, uint32_t language, int32_t timeScale,
                               DataReference data);

/// Lays subtitle pictures end to end, as a media needs them: each stays for at least a second when there is
/// room, a new one ends the one before it, and a filler of one byte stands where nothing is shown.
class SubtitlePictureList {
public:
    explicit SubtitlePictureList(int32_t timeScale) : second_(timeScale) {}

    /// In order of time. A picture without bytes or duration isn't shown.
    void Add(int64_t offset, int64_t size, int64_t start, int64_t duration);
    const std::vector<SampleReference>& GetReferences() const { return references_; }
    int64_t GetStart() const { return start_; }

private:
    void ShortenTo(int64_t end);

    int64_t second_, start_ = 0, end_ = 0;
    std::vector<SampleReference> references_;
};

/// Adds the pictures and inserts them at their start.
void InsertSubtitlePictures(Track& track, const SubtitlePictureList& pictures, const Handle& description);
