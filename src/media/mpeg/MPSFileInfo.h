// What is in an MPEG stream: its container, video, audio and subtitles, and the programs of a transport
// stream. Times are ticks of 90 kHz. Stream ids are PIDs or, in program streams, PES stream ids and 0x100 +
// sub-stream id inside private stream 1.
#pragma once

#include "media/BasicMovieInfo.h"

#include <vector>

struct MPSVideoInfo {
    OSType codec = 0;  // 'mpv ', 'mp4v', 'h264' or 'WVC1'; 0 for no video
    int32_t streamID = 0;
    int32_t width = 0, height = 0;
    double pixelRatio = 1.0;   // height of one pixel divided by its width
    double frameRate = 0;      // as the sequence says it; callers take the pulldown off
    double falseDuration = 0;  // of a frame: H.264 states it, but the frames come much faster; 0 none
    bool interlaced = false;   // the pictures really are
    bool topFieldFirst = false;
    bool hasColorDescription = false;
    uint8_t colorPrimaries = 0, transferCharacteristics = 0, matrixCoefficients = 0;
};

struct MPSAudioInfo {
    OSType codec = 0;    // 'mpa ', 'ac-3', 'ec-3', 'dts ', 'mlp ', 'lpcm', 'aac ', 'loas', 'dra1'
    OSType subCode = 0;  // the kind of 'lpcm' ('pcms', 'pcmv', 'pcmd', 'pcmh'); 'LBR ' for DTS Express
    int32_t streamID = 0;
    int32_t sampleRate = 0, channels = 0, bitsPerSample = 0;
    int32_t language = 0;     // three lower-case letters (ISO 639-2); 0 none
    int32_t kind = 0;         // AudioKind
    bool beginsLate = false;  // long after the film's other audio

    OSType GetFormat() const { return codec == FourCC("lpcm") && subCode ? subCode : codec; }
};

struct MPSSubtitleInfo {
    OSType codec = 0;  // 'SPU ', 'dvbs', 'bdpg', 'bdtx', 'arib'; 'c608' lies in the video stream
    int32_t streamID = 0;
    int32_t width = 0, height = 0;  // 0 when not given
    int32_t language = 0;
    int32_t kind = 0;           // SubtitleKind
    int32_t dataComponent = 0;  // of 'arib', as AVStreamPIDEntry has it
};

struct MPSFileInfo {
    static constexpr size_t kMaxAudio = 16, kMaxSubtitles = 32;

    OSType container = 0;  // 'm1s ', 'm2s ', 'm2t ', 'm2ts', of elementary streams 'm1v ', 'm2v ' or the
                           // video codec; 0 for nothing analysed
    bool beginsWithTables = false;
    int32_t titleOrProgram = 0;  // the disc title as given, else the selected program
    int64_t byteSize = 0;        // as the bytes lie in the files; with ranges their sum
    int64_t startTime = 0;       // the first video timestamp
    int64_t duration = 0;
    int32_t pulldown = 0;  // 1 film at 24 shown at 29.97, 2 film at 24 shown at 25
    int32_t pmtPID = -1;
    MPSVideoInfo video;
    bool hasOtherVideo = false;               // as BasicMovieInfo has it
    std::vector<MPSAudioInfo> audio;          // at most kMaxAudio
    std::vector<MPSSubtitleInfo> subtitles;   // at most kMaxSubtitles
    std::vector<uint32_t> subpicturePalette;  // 16 colors (red, green, blue) of a DVD; else empty

    bool IsTransportStream() const { return container == FourCC("m2t ") || container == FourCC("m2ts"); }
};

/// In the common layout, with the tracks in the same order. None is chosen yet.
BasicMovieInfo MakeMovieInfo(const MPSFileInfo& mpeg);
