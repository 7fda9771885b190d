// Decoded pictures and samples as the host gets them: instead of their presentation (export), or beside it.
#pragma once

#include "Lib/AV/core/frames/AVFrameAudio.h"
#include "Lib/AV/core/frames/AVFrameVideo.h"

#include <functional>
#include <memory>
#include <optional>

namespace av {

class AVMovieConstraints;

/// From the display it carries the frame alone; in transfer mode everything but a frame.
struct AVDecodedVideoChunk {
    TCounted<AVFrameVideo> frame{};
    const uint8_t* pixels = nullptr;
    int32_t rowBytes = 0, width = 0, height = 0;
    double displayAspect = 0;
    int64_t time = 0, tag = 0, frameDuration = 0;
};

/// Likewise.
struct AVDecodedAudioChunk {
    TCounted<AVFrameAudio> frame{};
    const int16_t* samples = nullptr;
    int32_t byteCount = 0, channels = 0, sampleRate = 0, duration = 0, samplesPerChannel = 0;
    int64_t tag = 0, time = 0;
};

/// Called on the player's threads; a chunk lives as long as the call.
class AVChunkClient {
public:
    virtual ~AVChunkClient() = default;
    virtual void ReceiveChunk(const AVDecodedVideoChunk&) {}
    virtual void ReceiveChunk(const AVDecodedAudioChunk&) {}
};

/// Keeps one of the decoder's few picture buffers for as long as it lives.
struct AVVideoExportChunk {
    int64_t pts = 0, cts = 0, duration = 0;
    AVPictureInfo pictureInfo;
    bool endOfStream = false;  // the last chunk, without a picture
    bool topFieldFirst = true;
    const uint8_t* pixels = nullptr;
    int32_t rowBytes = 0;
    AVFrameType frameType = kFrameMarker;
    uint32_t frameFlags = 0;
    AVPictureType codingType = kPictureUnknown;
    TCounted<AVFrameVideo> frame;
};

struct AVAudioExportChunk {
    int64_t pts = 0, cts = 0;
    int32_t sampleRate = 0, channels = 0;
    std::span<const float> pcm;
    AVFrameType frameType = kFrameMarker;
    uint32_t frameFlags = 0;
    TCounted<AVFrameAudio> frame;
};

/// Takes everything that is decoded, as fast as it comes, on the player's threads.
class AVExportClient {
public:
    virtual ~AVExportClient() = default;
    virtual void ReceiveVideoChunk(std::unique_ptr<AVVideoExportChunk> chunk) = 0;
    virtual void ReceiveAudioChunk(std::unique_ptr<AVAudioExportChunk> chunk) = 0;

    virtual AVVideoSettings GetExportVideoSettings() { return {}; }
    virtual bool WantsActiveAreaDetection() { return false; }
    virtual void SetConstraints(AVMovieConstraints*) {}
    /// Pixels per microsecond that the decoder should not exceed.
    virtual std::optional<int32_t> GetPacingRate() { return std::nullopt; }
    // With kPlayerReaderPerKind each kind that is wanted gets a reader of its own.
    virtual bool WantsVideo() { return true; }
    virtual bool WantsAudio() { return true; }
    /// Gets the bytes of closed captions with their time, in place of the overlay.
    virtual std::function<void(int64_t, std::span<const uint8_t>)> GetCaptionExportTarget() {
        return nullptr;
    }
};

}  // namespace av
