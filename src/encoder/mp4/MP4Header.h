// The header of an MP4 file, ISO/IEC 14496-12: what is in it and where it lies.
#pragma once

#include "core/Status.h"
#include "media/mp4/Atoms.h"

#include <cstdint>
#include <span>
#include <vector>

/// Values of which many follow each other alike.
class RunList {
public:
    struct Run {
        uint32_t count;
        uint32_t value;
    };
    void Add(uint32_t value) {
        if (!runs_.empty() && runs_.back().value == value && runs_.back().count < UINT32_MAX) {
            ++runs_.back().count;
        } else {
            runs_.push_back({1, value});
        }
    }
    const std::vector<Run>& Get() const { return runs_; }

private:
    std::vector<Run> runs_;
};

struct MP4TrackInfo {
    bool isAudio = false;
    int32_t timeScale = 0;
    int32_t width = 0, height = 0;
    std::vector<uint8_t> sampleEntry = {};  // the whole atom: 'avc1', 'mp4a', 'ac-3'
    uint32_t language = 0;                  // three letters in the low 24 bits; 0: none
    bool isExtra = false;                   // a second version of the audio, switched off at first
};

/// With its samples; times are in the time scale.
struct MP4Track : MP4TrackInfo {
    struct Chunk {
        int64_t position;
        uint32_t samples;
    };

    /// Media time before the first moment that is shown; negative when the track begins late.
    int64_t lead = 0;
    int64_t shownDuration = 0;  // from the film's start, without the lead
    int64_t mediaDuration = 0;
    std::vector<uint32_t> sizes;
    RunList durations;
    RunList displayOffsets;
    std::vector<uint32_t> keySamples;  // from 1; for pictures only
    std::vector<Chunk> chunks;
};

/// Now, in seconds since 1904, as files count them.
uint64_t GetFileTime();

/// The 'moov' atom. The metadata is a whole 'meta' atom or empty.
std::vector<uint8_t> BuildMP4Header(std::span<const MP4Track> tracks, std::span<const uint8_t> metadata,
                                    uint64_t creationTime);
