// One elementary stream as stream lists carry it, the numbering of stream formats, and the choice of one
// stream by a person's preference.
#pragma once

#include <cstdint>
#include <span>

namespace av {

/// Keys of stream formats; they also key the rows of the AV library's stream-format table.
enum StreamFormatKey : int32_t {
    kStreamNone = -1,
    kStreamMPEGVideo = 0,
    kStreamMPEGAudio = 1,
    kStreamVBI = 2,
    kStreamPCR = 3,
    kStreamPMT = 4,
    kStreamUnspecified = 5,
    kStreamAC3 = 6,
    kStreamDTS = 7,
    kStreamS302M = 8,
    kStreamSection = 9,
    kStreamMPEG4Video = 10,
    kStreamLATM = 11,
    kStreamADTS = 12,
    kStreamH264 = 13,
    kStreamDVBSubtitles = 14,
    kStreamDVBH = 15,
    kStreamH263 = 16,
    kStreamVC1 = 17,
    kStreamAMR = 18,
    kStreamWMA = 19,
    kStreamEAC3 = 20,
    kStreamMLP = 21,
    kStreamHDMVLPCM = 22,
    kStreamPresentationGraphics = 24,
    kStreamInteractiveGraphics = 25,
    kStreamTextSubtitle = 26,
    kStreamDVDLPCM = 27,
    kStreamDVDAudioLPCM = 28,
    kStreamHDDVDLPCM = 29,
    kStreamDVDSubpicture = 30,
    kStreamDRA = 34,
    kStreamARIBCaption = 35,
};

constexpr bool IsVideoStreamKey(int32_t key) {
    return key == kStreamMPEGVideo || key == kStreamMPEG4Video || key == kStreamH264 || key == kStreamH263 ||
           key == kStreamVC1;
}
constexpr bool IsAudioStreamKey(int32_t key) {
    return key == kStreamMPEGAudio || (key >= kStreamAC3 && key <= kStreamS302M) || key == kStreamLATM ||
           key == kStreamADTS || (key >= kStreamAMR && key <= kStreamHDMVLPCM) || key == kStreamDRA;
}

/// The data components of captions: those of ordinary broadcasts, and of one-segment ones for mobile devices.
inline constexpr int32_t kARIBCaptionComponent = 0x0008, kARIBMobileCaptionComponent = 0x0012;

struct AVStreamPIDEntry {
    int32_t pid = 0;            // or the stream id of a program stream; 0 or negative for none
    int32_t key = 0;            // StreamFormatKey
    int32_t language = 0;       // after NormalizeLanguageCode; 0 for none
    int32_t dataComponent = 0;  // ARIB's data_component_id, of captions

    bool operator==(const AVStreamPIDEntry&) const = default;
};

/// The index of the entry that suits the preference best, -1 when none has an allowed key. An entry with the
/// preferred stream id (above 0) wins at once, whatever its key; else the language counts more than the key,
/// and the first of equals wins.
int SelectPreferredStream(std::span<const AVStreamPIDEntry> items, const AVStreamPIDEntry& preference,
                          std::span<const int32_t> allowedKeys);

}  // namespace av
