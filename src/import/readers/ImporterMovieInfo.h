// What one of the program's own readers found in a source.
#pragma once

#include "core/Status.h"
#include "core/text/TCFString.h"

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
    uint8_t kind = 0;       // as BasicAudioInfo has it
    bool isDefault = false;
};

struct ImporterSubtitleInfo {
    OSType codec = 0;
    int32_t width = 0, height = 0;  // of pictures; 0 when not known
    uint32_t language = 0;
    TCFString damagedFile = {};  // as BasicSubtitleInfo has it
    bool isDefault = false;
};

struct ImporterMovieInfo {
    static constexpr size_t kMaxAudio = 16, kMaxSubtitles = 32;

    double duration = 0;  // seconds
    ImporterVideoInfo video;
    bool hasOtherVideo = false;  // as BasicMovieInfo has it
    bool hasPartsInOtherFiles = false;
    std::vector<ImporterAudioInfo> audio;
    size_t selectedAudio = 0;                     // what a player would start with
    std::vector<ImporterSubtitleInfo> subtitles;  // the file's own, then the files beside it
    size_t selectedSubtitle = 0;
};
