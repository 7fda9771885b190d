// What a source holds, whatever its container: the one description that items, previews and the encoder
// share.
#pragma once

#include "core/Status.h"
#include "core/text/TCFString.h"

#include <array>
#include <cstdint>

struct BasicVideoInfo {
    OSType codec = 0;  // 0: no picture
    int32_t streamID = 0;
    int32_t width = 0;
    int32_t height = 0;
    double pixelRatio = 1.0;  // height of a pixel divided by its width
    double frameRate = 0;
    bool interlaced = false;
    bool secondFlag = false;  // as the MPEG analysis gives it
    bool hasColorDescription = false;
    uint8_t colorPrimaries = 0;  // code points of ISO/IEC 13818-2
    uint8_t transferCharacteristics = 0;
    uint8_t matrixCoefficients = 0;
};

struct BasicAudioInfo {
    OSType codec = 0;
    OSType subCode = 0;  // the kind of LPCM
    int32_t streamID = 0;
    int32_t sampleRate = 0;
    int32_t channels = 0;
    int32_t bitsPerSample = 0;
    uint32_t language = 0;  // three letters of ISO 639 in the low 24 bits; 0: none
    uint8_t kind = 0;       // the stream's role, as DVDs have it
};
/// Descriptions for the visually impaired and comments, which nobody wants who doesn't ask for them.
constexpr bool IsAudioForFew(int kind) {
    return kind >= 2 && kind <= 4;
}

struct BasicSubtitleInfo {
    OSType codec = 0;
    int32_t streamID = 0;
    int32_t width = 0;  // of bitmap subtitles; 0 when not given
    int32_t height = 0;
    uint32_t language = 0;
    uint8_t kind = 0;
    TCFString damagedFile = {};  // the name of a file beside the source, if some of that can't be read
};

struct BasicMovieInfo {
    double duration = 0;    // seconds
    double secondTime = 0;  // time code at the start, in seconds
    int32_t pulldown = 0;
    OSType container = 0;  // 'mpeg', 'flv ', 'mkv ', 'avi ', 'qt  ', 'qtmg'
    BasicVideoInfo video;
    bool hasOtherVideo = false;  // of the same coding and length, as of a second camera; it isn't converted
    bool hasPartsInOtherFiles = false;  // which aren't converted
    int32_t audioCount = 0;
    int32_t selectedAudio = 0;
    int32_t microphones = 0;  // with a track each, one of which was selected without asking; else 0
    std::array<BasicAudioInfo, 16> audio{};
    TCFString missingAudioFile = {};  // beside the source; it would have been the first of them
    int32_t subtitleCount = 0;
    int32_t selectedSubtitle = 0;
    std::array<BasicSubtitleInfo, 32> subtitles{};
};
