// What the library knows about each coding of an elementary stream.
#pragma once

#include "Lib/AV/core/frames/AVFrameVideo.h"

namespace av {

/// Also selects the audio decoder and the framing for digital outputs.
enum AVAudioIndex : int32_t {
    kAudioNone,
    kAudioMPEG,
    kAudioAC3,
    kAudioEAC3,
    kAudioDTS,
    kAudioMLP,
    kAudioDRA,
    kAudioS302M,
    kAudioBluRayLPCM,
    kAudioDVDLPCM,
    kAudioHDDVDLPCM,
    kAudioADTS,
    kAudioLATM,
};

struct AVStreamFormatRow {
    int32_t key;          // StreamFormatKey
    int32_t formatIndex;  // the kind of its feed packets
    int32_t codecId;      // video and audio count apart
    AVFrameType frameType;
    AVVideoIndex videoIndex;
    AVAudioIndex audioIndex;
};

/// Where several rows match, the first counts.
struct AVStreamFormatTable {
    static const AVStreamFormatRow* GetRow(int32_t key);  // null without one
    static const AVStreamFormatRow* GetRowOfFormatIndex(int32_t formatIndex);
    static AVAudioIndex AudioIndexOfFrameType(AVFrameType type);
    static int32_t CodecIdOfFrameType(AVFrameType type);
    static int32_t KeyOfFormatIndex(int32_t formatIndex);
    /// In the order in which they are preferred.
    static std::vector<int32_t> ListAudioKeys();
};

}  // namespace av
