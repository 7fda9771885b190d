// The support library: Layers I and II by our own decoder, the rest by the platform's.
#include "Lib/AV/codecs/library/MPEG4Library.h"
#include "Lib/AV/codecs/library/VC1Decoders.h"
#include "Lib/AV/mpegaudio/MPAudioDecoder.h"
#include "Lib/AV/mpegaudio/MPAudioVector.h"
#include "core/ByteReader.h"
#include "core/Errors.h"
#include "media/bitstream/MPEG4VideoHeaders.h"
#include "platform/codecs/Resampler.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>

namespace av {
namespace {

/// Codings whose streams describe themselves.
class StreamDecoder : public VideoBackEnd {
public:
    explicit StreamDecoder(const char* codec) : codec_(codec) {}

protected:
    OSStatus Start() override {
        const CodecDescription& description = GetDescription();
        // Refuses another kind of stream before the platform's decoder is opened.
        if (!Describes({description.codecKind}, {kPicturePlanar420, kPicture2vuy, kPictureYuvs}))
            return kErrBadParameter;
        platform::CodecParameters parameters;
        parameters.codec = codec_;
        parameters.width = description.width;
        parameters.height = description.height;
        // Never copies more than the array holds, even if the description claims a greater length.
        const size_t length = std::min(size_t(description.codecDataLength), description.codecData.size());
        parameters.extradata.assign(description.codecData.data(), description.codecData.data() + length);
        OSStatus status = noErr;
        // decoder_ stays empty when the platform has none to give. Decode uses it unchecked, so it
        // may follow only a successful Start.
        if (auto decoder = platform::OpenVideoDecoder(parameters, ChooseDecoderOptions(description), &status))
            decoder_.emplace(std::move(decoder));
        return status;
    }

    // Empty input marks the end and drains the decoder. Each call takes at most one picture, so
    // the caller repeats empty calls to get the rest.
    std::optional<DecodedPicture> Decode(std::span<const uint8_t> input, void*) override {
        if (input.empty())
            decoder_->Drain();
        else
            decoder_->Send(input, GetInputNumber());
        return decoder_->TakePicture();
    }

    // Only the pointer is kept; the string must outlive the decoder, as the literals given by
    // MakeCodec and MPEG4Decoder do.
    const char* codec_;
    std::optional<PlatformDecoder> decoder_;
};

/// The platform's decoder would lose the picture that waits for its turn when the size changes.
class MPEG4Decoder : public StreamDecoder {
public:
    MPEG4Decoder() : StreamDecoder("mpeg4") {}

private:
    std::optional<DecodedPicture> Decode(std::span<const uint8_t> input, void* output) override {
        constexpr uint8_t kFirstLayer = 0x20, kLastLayer = 0x2F, kPicture = 0xB6;
        // Copied before the loop, because ParseMPEG4VOL overwrites stream_ and the comparison
        // below needs the old size.
        const std::pair size(stream_.width, stream_.height);
        // Each step moves to just past a four-byte start code, whose last byte is the code. With a
        // start code at 0, at becomes 4 and input[3] is the code. The search ends at the first
        // picture, or when nothing follows the code.
        for (size_t at = 0;
             (at = FastFindStartCodePrefix(input, at) + 4) < input.size() && input[at - 1] != kPicture;) {
            CBitStream header(&input[at], input.size() - at);
            if (input[at - 1] >= kFirstLayer && input[at - 1] <= kLastLayer) ParseMPEG4VOL(header, stream_);
        }
        // Must come before the new input is sent, so that the pictures of the old size are let out
        // first. A previous width of 0 means that no size was known yet, and there is nothing to
        // drain.
        if (size != std::pair(stream_.width, stream_.height) && size.first > 0) decoder_->Drain();
        return StreamDecoder::Decode(input, output);
    }

    MPEG4StreamInfo stream_;
};

/// Whole frames, as many as the input holds, into 16-bit samples of the stream's own channels.
class AudioDecoder : public CodecBackEnd {
public:
    // Opens nothing yet: the layer, rate and channels come from the frames themselves, and the
    // Layer III decoder is made when the first such frame arrives.
    OSStatus Open(const CodecDescription& description) override {
        context_.description = description;
        return noErr;
    }

    // Answers the bytes written. The output must have room for all frames of the input: a stereo
    // Layer II frame gives 1152 * 2 * 2 = 4608 bytes. Decoding stops at the first header that
    // doesn't parse or frame that is cut short, and the bytes from there on are not kept for the
    // next call.
    int32_t ProcessFrame(std::span<const uint8_t> input, void* output) override {
        auto* const first = static_cast<uint8_t*>(output);
        uint8_t* next = first;
        MPAudioHeaderInfo header;
        while (MPAudioParseHeader(input.data(), input.size(), header) == noErr &&
               header.frameBytes <= input.size()) {
            const size_t size = header.samplesPerFrame * header.channels * sizeof(int16_t);
            std::memcpy(next, Decode(header, input.first(header.frameBytes)), size);
            next += size;
            input = input.subspan(header.frameBytes);
            // Updated only after Decode, since DecodeLayer3 compares the new frame with these
            // values to notice a change.
            context_.description.sampleRate = int32_t(header.sampleRate);
            context_.description.bitRate = int32_t(header.bitRate);
            context_.description.channels = header.channels;
        }
        return int32_t(next - first);
    }

private:
    const int16_t* Decode(const MPAudioHeaderInfo& header, std::span<const uint8_t> frame) {
        if (header.layer == 3) return DecodeLayer3(header, frame);
        // A damaged frame still yields its full length, as silence, so that the audio after it
        // keeps its place in time.
        samples_.fill(0);
        if (!MPAudioIsIntact(frame)) return samples_.data();
        MPAudioVectorParseHeader(header_, ByteReader(frame).BE32());
        CBitSource reader(
            new CBitSourceInlineManager(const_cast<uint8_t*>(frame.data()), int32_t(frame.size())));
        reader.Prefetch(int32_t(frame.size()) * 8);
        // The samples' side data starts after the 32-bit header, or after 48 bits when a 16-bit
        // CRC follows it.
        reader.bitPosition = header_.crcPresent ? 48 : 32;
        const auto decode =
            header.layer == 1 ? &MPAudioVectorState::DecodeLayer1 : &MPAudioVectorState::DecodeLayer2;
        (layers12_.*decode)(reader, samples_.data(), kMPAudioOutS16);
        return samples_.data();
    }

    const int16_t* DecodeLayer3(const MPAudioHeaderInfo& header, std::span<const uint8_t> frame) {
        const CodecDescription& last = context_.description;
        // A change from 44100 to 48000 Hz, or from stereo to mono, needs a new decoder and a
        // converter with the new output format. If opening failed, the next frame tries again.
        if (!layer3_ || last.sampleRate != int32_t(header.sampleRate) || last.channels != header.channels) {
            platform::CodecParameters parameters;
            parameters.codec = "mp3";
            layer3_ = platform::OpenAudioDecoder(parameters);
            interleaver_.emplace(platform::AudioFormat{platform::SampleFormat::S16, false,
                                                       int(header.sampleRate), header.channels});
        }
        samples_.fill(0);
        platform::AudioFrame decoded;
        // Any step that fails or has no frame to give yet leaves the silence from above in place.
        if (layer3_ && layer3_->Send(platform::Packet(frame)) == platform::DecodeResult::Done &&
            layer3_->Receive(decoded) == platform::DecodeResult::Done &&
            (decoded = interleaver_->Convert(decoded))) {
            // A decoded frame that is shorter than expected leaves silence at its end; a longer
            // one is cut to the buffer.
            const size_t count = std::min(size_t(decoded.samples * decoded.channels), samples_.size());
            std::memcpy(samples_.data(), decoded.Plane(), count * sizeof(int16_t));
        }
        return samples_.data();
    }

    // Must stay declared before layers12_, which is constructed from it.
    MPAudioVectorHeader header_;
    MPAudioVectorState layers12_{header_};
    std::unique_ptr<platform::AudioDecoder> layer3_;
    std::optional<platform::Resampler> interleaver_;
    // Room for the largest frame, 1152 samples in two channels. ProcessFrame copies from it before
    // the next frame overwrites it.
    std::array<int16_t, 2 * 1152> samples_;
};

// Null for an unknown kind, which Session::Open turns into kErrBadParameter.
std::unique_ptr<CodecBackEnd> MakeCodec(OSType kind) {
    switch (kind) {
        case kCodecMPEG1Video:
        case kCodecMPEG2Video:
            return std::make_unique<StreamDecoder>("mpeg2video");
        case kCodecMPEG4Video:
            return std::make_unique<MPEG4Decoder>();
        case kCodecH264:
            return std::make_unique<StreamDecoder>("h264");
        case kCodecH263:
            return std::make_unique<StreamDecoder>("h263");
        case kCodecVC1:
            return std::make_unique<VC1Decoder>();
        case kCodecMPEGAudio:
            return std::make_unique<AudioDecoder>();
        default:
            return nullptr;
    }
}

// Shared by all sessions. At 0 or below, a failure to open prints nothing.
std::atomic<int32_t> logLevel = 0;

// Callers hold it as a CodecContext. Decoding overwrites that base part, so the description given
// at the start is kept apart in opened for a later flush.
struct Session : CodecContext {
    CodecDescription opened;
    std::unique_ptr<CodecBackEnd> codec;

    // Serves both the first opening and a flush. The new back end replaces the old one, along with
    // any pictures it still held.
    OSStatus Open() {
        description = opened;
        codec = MakeCodec(opened.codecKind);
        const OSStatus status = codec ? codec->Open(opened) : kErrBadParameter;
        if (status != noErr && logLevel > 0)
            std::fprintf(stderr, "MPEG4Lib: codec kind %08x fails to open with %d\n", opened.codecKind,
                         status);
        return status;
    }
};

}  // namespace
}  // namespace av

// On success the caller owns the session and must give it to MPEG4LibClose; on failure it is
// destroyed here and the answer is null.
av::CodecContext* MPEG4LibInit(const av::CodecDescription* description) {
    if (!description) return nullptr;
    auto session = std::make_unique<av::Session>();
    session->opened = *description;
    return session->Open() == noErr ? session.release() : nullptr;
}

int64_t MPEG4LibDecode(av::CodecContext* handle, const uint8_t* input, int32_t length, void* output) {
    av::CodecBackEnd& codec = *static_cast<av::Session*>(handle)->codec;
    int32_t result = 0;
    const OSStatus status = CatchStatus("MPEG4LibDecode", [&] {
        // A null input or a negative length becomes an empty input, which makes a video decoder
        // drain.
        result = codec.ProcessFrame({input, input ? size_t(std::max(length, 0)) : 0}, output);
    });
    *handle = codec.GetContext();
    // A failure answers 0, the same as a call that gives nothing. The caller's context has been
    // refreshed in both cases.
    return status == noErr ? result : 0;
}

int32_t MPEG4LibClose(av::CodecContext* handle) {
    // Cast back to Session so that its destructor runs and frees the codec with it. A null handle
    // does nothing.
    const std::unique_ptr<av::Session> session(static_cast<av::Session*>(handle));
    return noErr;
}

int64_t MPEG4LibEncode(av::CodecContext*, const uint8_t*, int32_t, void*) {
    return kErrBadParameter;
}

// Starts again from the description given to MPEG4LibInit, not from the values that decoding has
// changed since.
int32_t MPEG4LibFlush(av::CodecContext* handle) {
    return static_cast<av::Session*>(handle)->Open();
}

void MPEG4LibSetLogLevel(int32_t level) {
    av::logLevel = level;
}
