// Writes an MP4 file in one pass: the samples of all tracks side by side, the header in front of them.
#pragma once

#include "core/files/TFSSpec.h"
#include "encoder/mp4/MP4Header.h"
#include "platform/base/Files.h"

#include <deque>
#include <memory>
#include <string>

struct MP4Sample {
    std::vector<uint8_t> bytes;
    int64_t decodeTime = 0;  // in the track's time scale
    int64_t displayTime = 0;
    int64_t duration = 0;
    bool isKey = true;
};

/// The file gets its name when it is complete; until then what stood there is untouched. Errors are thrown.
class MP4Writer {
public:
    /// The metadata is a whole 'meta' atom or empty. The expected length leaves room for the header at the
    /// front of the file, so that playing over a network can begin at once; when the room is too small the
    /// header comes last.
    MP4Writer(const TFSSpec& location, size_t trackCount, std::vector<uint8_t> metadata,
              double expectedSeconds, double expectedFrameRate);

    /// In seconds since 1904. Else the film was made now.
    void SetCreationTime(uint64_t time) { creationTime_ = time; }
    /// Before the track's first sample. Tracks that never get one are left out.
    void SetTrack(size_t track, MP4TrackInfo info);
    /// In decoding order, each track for itself. What is to be shown first has the display time 0; samples
    /// before it in decoding order have negative times.
    void Write(size_t track, MP4Sample sample);
    /// No more samples of this track; the others needn't wait for it.
    void EndTrack(size_t track);
    /// Answers where the file is: in its folder, wherever that was moved, and with a number in its name when
    /// something there must stay.
    TFSSpec Finish(bool replace);

private:
    struct State {
        std::deque<MP4Sample> waiting;
        size_t waitingBytes = 0;
        bool ended = false;
    };

    double NextTime(size_t track) const;
    bool HasChunk(size_t track) const;
    void WriteChunks();
    void WriteChunk(size_t track);
    void BeginFile();
    void FitRoomToHeader();
    void WriteHeader();
    void Append(std::span<const uint8_t> bytes);

    platform::OutputFile file_;
    std::vector<uint8_t> metadata_;
    uint64_t creationTime_ = GetFileTime();
    int64_t position_ = 0;
    int64_t reservedSize_ = 0, dataStart_ = 0;
    std::vector<uint8_t> beginning_;  // of the data, until the file begins
    bool hasBegun_ = false;
    std::vector<MP4Track> tracks_;
    std::vector<State> states_;
};
