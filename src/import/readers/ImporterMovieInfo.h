// What one of the program's own readers found in a source.
#pragma once

#include "core/Status.h"
#include "core/text/TCFString.h"
#include "media/BasicMovieInfo.h"

#include <cstdint>
#include <vector>

struct ImporterVideoInfo {
    OSType codec = 0;  // 0: no video
    int32_t width = 0, height = 0;
    double pixelRatio = 1.0;  // height of a pixel divided by its width
    double frameRate = 0;     // frames a second, never below 1
    bool interlaced = false;
};

struct ImporterAudioInfo {
    static constexpr int32_t kMaxSampleRate = 768'000;
    enum FormatFlags { kFloat = 1, kBigEndian = 2, kSigned = 4, kPacked = 8, kAlignedHigh = 16 };

    OSType codec = 0;
    OSType refusedCodec = 0;  // where the codec is 0 because the reader doesn't take it: a code for its name
    int32_t sampleRate = 0, channels = 0, bitsPerSample = 0;
    int32_t formatFlags = 0;  // of linear PCM
    int32_t samplesPerPacket = 0, bytesPerPacket = 0;
    uint32_t language = 0;  // three letters of ISO 639 in the low 24 bits; 0 unknown
    uint8_t kind = 0;       // AudioKind
    TCFString name = {};
    bool isDefault = false;
    double start = 0;  // of its first frame, in seconds
};

struct ImporterSubtitleInfo {
    OSType codec = 0;
    int32_t width = 0, height = 0;  // of pictures; 0 when not known
    uint32_t language = 0;
    uint8_t kind = 0;  // SubtitleKind
    TCFString name = {};
    bool isDefault = false;
    TCFString damagedFile = {};  // as BasicSubtitleInfo has it
};

struct ImporterMovieInfo {
    static constexpr size_t kMaxAudio = 16, kMaxSubtitles = 32;

    double duration = 0;  // seconds
    ImporterVideoInfo video;
    bool hasOtherVideo = false;  // as BasicMovieInfo has it
    bool hasPartsInOtherFiles = false;
    std::vector<ImporterAudioInfo> audio;
    std::vector<ImporterSubtitleInfo> subtitles;  // the file's own, then the files beside it
};

/// In the common layout. Tracks are known by the ids that they have in the reader's movie, and audio without
/// a frame isn't there. None is chosen yet.
BasicMovieInfo MakeMovieInfo(const ImporterMovieInfo& record, OSType container);
