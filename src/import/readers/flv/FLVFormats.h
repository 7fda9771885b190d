// What FLV tags say about pictures and audio, and the sample descriptions made from it.
#pragma once

#include "core/Handle.h"
#include "import/readers/ImporterMovieInfo.h"

#include <span>

enum class FLVVideoCodec { kH263 = 2, kScreen = 3, kVP6 = 4, kVP6Alpha = 5, kScreen2 = 6, kAVC = 7 };
enum class FLVAudioCodecID {
    kADPCM = 1,
    kMP3 = 2,
    kNellymoser16 = 4,
    kNellymoser8 = 5,
    kNellymoser = 6,
    kAAC = 10,
    kSpeex = 11,
    kMP3At8 = 14,
};

struct FLVVideoFormat : ImporterVideoInfo {
    std::vector<uint8_t> avcC;  // of H.264
    int reorderDepth = 0;       // likewise: how many pictures may stand before one that is shown earlier
};
struct FLVAudioFormat : ImporterAudioInfo {
    std::vector<uint8_t> config;  // of AAC
};

/// A picture that is narrower or lower than this is none.
constexpr int kLeastFLVSize = 16;
/// A decoder configuration of fewer bytes has no parameter sets.
constexpr int kLeastAVCRecord = 16;

/// From the beginning of the first frame, or the decoder's record for H.264. The sizes that the file's
/// metadata state are kept where the bytes have none. Codec 0 when it can't be used.
FLVVideoFormat ParseFLVVideo(FLVVideoCodec codec, std::span<const uint8_t> bytes, int statedWidth,
                             int statedHeight);
/// From the flags and the beginning of the first frame, or the configuration for AAC.
FLVAudioFormat ParseFLVAudio(uint8_t flags, std::span<const uint8_t> bytes, int64_t frameSize);

// Null for codec 0.
Handle MakeFLVImageDescription(const FLVVideoFormat& format);
Handle MakeFLVSoundDescription(const FLVAudioFormat& format);

/// A code for the name of audio that ParseFLVAudio doesn't take.
OSType NameFLVAudio(FLVAudioCodecID kind);
