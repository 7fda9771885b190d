// A movie: tracks that refer to samples in files or in memory. Nothing here copies sample data.
#pragma once

#include "core/text/TCFString.h"
#include "movies/Track.h"

#include <map>

/// Used by one thread at a time; several may read one that nobody changes. A copy has tracks and switches of
/// its own and shares the sample tables, so that it costs next to nothing, whatever the movie's length.
///
///     auto movie = std::make_unique<Movie>();
///     Track& track = movie->NewTrack(1280, 720, 0);
///     Media& media = track.NewMedia(FourCC("vide"), 1000, DataReference::ForFile(file));
///     media.AddSampleReferences(references, imageDescription, displayOffsets);
///     track.InsertMedia(0, media.GetDisplayStartTime(), media.GetDisplayDuration());
class Movie {
public:
    explicit Movie(int32_t timeScale = 600) : timeScale_(timeScale) {}
    Movie(const Movie& other);
    Movie& operator=(const Movie&) = delete;

    int32_t GetTimeScale() const { return timeScale_; }
    int64_t GetDuration() const;  // the longest track's
    double GetSeconds() const { return double(GetDuration()) / timeScale_; }
    /// What the reader of a file noticed that is cut off or damaged.
    struct Damage {
        double statedSeconds = 0;  // as long as the file says that it is; 0 when its end is in order
        bool breaksOff = false;    // its end is damaged, and it doesn't say how long it is
        struct Hole {
            double start, end;  // seconds, of the frames on both sides of unreadable bytes
        };
        std::vector<Hole> holes = {};
        double pauseSeconds = 0;          // of pauses that were left out
        bool lacksAudio = false;          // wherever there are gaps between its packets
        TCFString missingAudioFile = {};  // beside the source; its audio would have been heard
    };
    const Damage& GetDamage() const { return damage_; }
    void SetDamage(const Damage& damage) { damage_ = damage; }
    /// Around the enabled tracks that can be seen, after all matrices.
    Rect GetBox() const;
    const MatrixRecord& GetMatrix() const { return matrix_; }
    void SetMatrix(const MatrixRecord& matrix) { matrix_ = matrix; }
    double GetVolume() const { return volume_; }
    void SetVolume(double volume) { volume_ = volume; }

    /// Ids count up from 1 in the order of creation, unless the caller names one that is free (else
    /// kErrBadParameter thrown).
    Track& NewTrack(double width, double height, double volume, uint32_t id = 0);
    void DisposeTrack(Track& track);
    size_t GetTrackCount() const { return tracks_.size(); }
    Track& GetTrack(size_t index) { return *tracks_.at(index); }  // from 0
    const Track& GetTrack(size_t index) const { return *tracks_.at(index); }
    Track* FindTrack(uint32_t id) const;  // null when there is none

    /// The next time after this one at which a key frame of the pictures is shown; -1 at the end.
    int64_t GetNextVideoSyncTime(int64_t time) const;

    /// The first user-data item of this type; null when there is none.
    Handle GetUserData(OSType type) const;
    void SetUserData(OSType type, Handle data) { userData_[type] = std::move(data); }
    /// Its samples are encrypted.
    bool IsProtected() const { return protected_; }
    void SetProtected(bool flag) { protected_ = flag; }

private:
    int32_t timeScale_;
    MatrixRecord matrix_;
    double volume_ = 1;
    std::vector<std::unique_ptr<Track>> tracks_;
    std::map<OSType, Handle> userData_;
    bool protected_ = false;
    Damage damage_;
};
