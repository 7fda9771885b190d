// Decoders: packets in, frames out. One thread at a time uses a decoder; any thread may.
#pragma once

#include "platform/base/Status.h"
#include "platform/codecs/Frames.h"
#include "platform/codecs/Packet.h"

#include <memory>

namespace platform {

enum class DecodeResult {
    Done,
    NeedsInput,   // Receive: nothing ready, send the next packet
    NeedsOutput,  // Send: full, receive frames first, then send this packet again
    End,          // Receive: all frames after Finish were delivered
    Damaged,      // this packet gave nothing; go on with the next one
};

struct VideoDecoderOptions {
    int threads = 0;           // 0: as many as the process may use
    bool lowDelay = false;     // no frame threads: a frame comes out as soon as it can (single pictures)
    bool showDamaged = false;  // deliver frames from before the first whole one, too
    int lowres = 0;            // 1 half, 2 a quarter of the size, where the coding can; for small previews
    bool codedOrder = false;   // each packet gives its own picture at once; one thread
    bool hardware = false;     // on the graphics device where that takes the stream, else in software
};

class VideoDecoder {
public:
    virtual ~VideoDecoder() = default;
    virtual DecodeResult Send(const Packet& packet) = 0;
    /// No packet follows; Receive delivers what is left, then End.
    virtual void Finish() = 0;
    virtual DecodeResult Receive(VideoFrame& frame) = 0;
    /// Forgets everything, for a new position in the stream. Also allowed after Finish.
    virtual void Flush() = 0;
    /// Pictures that no other one needs aren't decoded while it is on.
    virtual void SetSkipsUnreferenced(bool) {}
};

class AudioDecoder {
public:
    virtual ~AudioDecoder() = default;
    virtual DecodeResult Send(const Packet& packet) = 0;
    virtual void Finish() = 0;
    virtual DecodeResult Receive(AudioFrame& frame) = 0;
    virtual void Flush() = 0;
};

/// A bitmap of a subtitle at its place on a canvas: premultiplied alpha, BGRA in memory.
struct SubtitleBitmap {
    int x = 0, y = 0, width = 0, height = 0;
    std::vector<uint8_t> pixels;  // rows of 4 * width bytes
};
struct SubtitleBitmaps {
    int canvasWidth = 0, canvasHeight = 0;  // 0 when the stream doesn't say
    int64_t startMilliseconds = 0;          // after the packet's time
    int64_t endMilliseconds = -1;           // after the packet's time; -1 until the next one
    bool forced = false;
    std::vector<SubtitleBitmap> bitmaps;  // none: nothing is shown from now on
    std::vector<std::string> texts;  // codings that carry text (closed captions, teletext pages): ASS events
};

/// Subtitles that are pictures (DVD, Blu-ray, DVB, DivX) or text inside a video signal.
class PictureSubtitleDecoder {
public:
    virtual ~PictureSubtitleDecoder() = default;
    /// Done with something to show or to clear, NeedsInput while a unit goes on in the next packet.
    virtual DecodeResult Decode(const Packet& packet, SubtitleBitmaps& out) = 0;
    virtual void Flush() = 0;
};

/// Null and a status when the coding has no decoder or refuses its parameters.
std::unique_ptr<VideoDecoder> OpenVideoDecoder(const CodecParameters& parameters,
                                               const VideoDecoderOptions& options, int32_t* status = nullptr);
std::unique_ptr<AudioDecoder> OpenAudioDecoder(const CodecParameters& parameters, int32_t* status = nullptr);
/// Headers of HE-AAC may tell half the rate that is heard. The first frame tells the whole one.
int FindHeardAACRate(const CodecParameters& parameters, const Packet& firstFrame);
std::unique_ptr<PictureSubtitleDecoder> OpenPictureSubtitleDecoder(const CodecParameters& parameters,
                                                                   int32_t* status = nullptr);

/// What a coding's own headers say of its pictures; 0 where only the container tells.
struct CodedShape {
    int width = 0, height = 0;
    double pixelAspect = 0;  // width over height of a pixel
};
CodedShape ReadCodedShape(CodecParameters parameters, const Packet& firstPicture);

/// True when a decoder is installed that opens for this coding ("h264").
bool HasDecoder(const std::string& codec);
/// True when a graphics device offers to decode video.
bool HasVideoDecodingHardware();
/// The coding's long name ("H.264 / AVC / …"); empty when unknown.
std::string GetCodecLongName(const std::string& codec);
/// The coding that a code stands for in AVI files (also WAVE format tags) or in QuickTime files; empty when
/// there is none. Codes are four characters, the first one highest.
std::string FindRIFFVideoCodec(uint32_t fourCC);
std::string FindRIFFAudioCodec(uint32_t formatTag, int bitsPerSample = 0);
std::string FindQuickTimeVideoCodec(uint32_t fourCC);
std::string FindQuickTimeAudioCodec(uint32_t fourCC);

}  // namespace platform
