// What a source holds, whatever its container: the one description that items, previews and the encoder
// share.
#pragma once

#include "core/Status.h"
#include "core/text/TCFString.h"

#include <array>
#include <cstdint>
#include <span>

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

/// What a track is for, as DVDs number it ('code extension'); from 16 on what those have no number for.
enum AudioKind : uint8_t {
    kAudioDescription = 2,  // for people who don't see
    kAudioCommentary = 3,
    kSecondAudioCommentary = 4,
    kAudioForHardOfHearing = 16,
    kAudioWithoutSpeech = 17,
};
enum SubtitleKind : uint8_t {
    kSubtitlesForDeaf = 5,
    kLargeSubtitlesForDeaf = 6,
    kChildrensSubtitlesForDeaf = 7,
    kForcedSubtitles = 9,  // only what a film in the person's own language leaves to be read
    kSubtitleCommentary = 13,
    kLastSubtitleCommentary = 15,
};

/// The id of audio that was found and can't be read.
constexpr int32_t kNoTrack = -1;

struct BasicAudioInfo {
    OSType codec = 0;
    OSType subCode = 0;  // the kind of LPCM
    int32_t streamID = 0;
    int32_t sampleRate = 0;
    int32_t channels = 0;
    int32_t bitsPerSample = 0;
    uint32_t language = 0;  // three letters of ISO 639 in the low 24 bits; 0: none
    uint8_t kind = 0;       // AudioKind; 0 and 1 are ordinary
    TCFString name = {};    // what the file calls it
    bool isDefault = false;
    bool beginsLate = false;  // long after the film's other audio

    OSType GetFormat() const { return codec == FourCC("lpcm") && subCode ? subCode : codec; }
};

struct BasicSubtitleInfo {
    OSType codec = 0;
    int32_t streamID = 0;
    int32_t width = 0;  // of bitmap subtitles; 0 when not given
    int32_t height = 0;
    uint32_t language = 0;
    uint8_t kind = 0;  // SubtitleKind; others are ordinary
    TCFString name = {};
    bool isDefault = false;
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

    std::span<const BasicAudioInfo> GetAudio() const { return std::span(audio).first(size_t(audioCount)); }
    std::span<const BasicSubtitleInfo> GetSubtitles() const {
        return std::span(subtitles).first(size_t(subtitleCount));
    }
};
