#include "platform/codecs/Decoders.h"

#include "platform/base/Log.h"
#include "platform/codecs/FFmpegFrame.h"

extern "C" {
#include <libavutil/cpu.h>
#include <libavutil/crc.h>
#include <libavutil/hwcontext.h>
}

#include <algorithm>
#include <array>
#include <atomic>
#include <climits>
#include <cstring>
#include <future>
#include <new>
#include <span>
#include <string_view>
#include <thread>
#include <utility>

namespace platform {
namespace {

/// Opened once; null without one.
AVBufferRef* GetDecodingDevice() {
    static AVBufferRef* const device = [] {
        AVBufferRef* opened = nullptr;
        av_hwdevice_ctx_create(&opened, AV_HWDEVICE_TYPE_VAAPI, nullptr, nullptr, 0);
        return opened;
    }();
    return device;
}

/// A frame that lies on the graphics device comes into memory; null when that fails.
std::shared_ptr<NativeFrame> Download(std::shared_ptr<NativeFrame> frame) {
    if (!frame || !frame->frame->hw_frames_ctx) return frame;
    auto copy = std::make_shared<NativeFrame>();
    const bool isCopied = copy->frame && av_hwframe_transfer_data(copy->frame, frame->frame, 0) >= 0 &&
                          av_frame_copy_props(copy->frame, frame->frame) >= 0;
    return isCopied ? copy : nullptr;
}

/// Each thread has a frame in work, and huge ones would take gigabytes: together the threads get no more
/// pixels than 16 frames of 4K have.
void BoundMemory(AVCodecContext& context, int threads) {
    constexpr int64_t kMaxPixelsInWork = int64_t(16) * 3840 * 2160, kAlwaysAllowed = 4096 * 4096;
    const int64_t stated = std::max<int64_t>(int64_t(context.width) * context.height, 1);
    const int most = int(std::clamp<int64_t>(kMaxPixelsInWork / stated, 1, INT_MAX));
    const int wanted = threads ? threads : std::min(av_cpu_count() + 1, 16);
    context.thread_count = wanted > most ? most : threads;
    // The stream's own headers may ask for more than the container stated.
    context.max_pixels = std::clamp(stated + stated / 4, kAlwaysAllowed, context.max_pixels);
}

/// Of H.264 and H.265: how many bytes tell a unit's length; 0 when start codes separate them.
size_t GetUnitLengthSize(const AVCodecContext& context) {
    const std::span description(context.extradata, size_t(context.extradata_size));
    const size_t place = context.codec_id == AV_CODEC_ID_H264 ? 4 : 21;
    const bool hasStartCode = description.size() > 2 && description[0] == 0 && description[1] == 0;
    return description.size() <= place || hasStartCode ? 0 : (description[place] & 3) + 1;
}

/// The decoder takes 4 KB for each unit. A small packet of nothing but empty ones would cost gigabytes.
bool HasTooManyUnits(const AVCodecContext& context, std::span<const uint8_t> packet) {
    constexpr size_t kMaxUnits = 8192;  // a slice for each macroblock of a picture in HD
    if (context.codec_id != AV_CODEC_ID_H264 && context.codec_id != AV_CODEC_ID_HEVC) return false;
    if (packet.size() < 2 * kMaxUnits) return false;
    const size_t lengthSize = GetUnitLengthSize(context);
    size_t units = 0;
    for (size_t i = 0; i + 3 < packet.size() && units <= kMaxUnits; ++units) {
        if (lengthSize) {
            size_t length = 0;
            for (size_t k = 0; k < lengthSize; ++k) length = length << 8 | packet[i++];
            i += length;
        } else {
            constexpr uint8_t kStartCode[] = {0, 0, 1};
            i = size_t(std::ranges::search(packet.subspan(i), kStartCode).end() - packet.begin());
        }
    }
    return units > kMaxUnits;
}

/// FFV1's slices may have checksums. The decoder conceals what contradicts them without telling us.
class FFV1Checksums {
public:
    bool IsDamaged(std::span<const uint8_t> packet) {
        constexpr size_t kFooterSize = 8;  // slice_size, error_status, slice_crc_parity
        constexpr int kEnough = 4;         // no chance makes that many right
        bool isWhole = true;
        while (packet.size() > kFooterSize) {
            const auto footer = packet.last(kFooterSize);
            const size_t length = size_t(footer[0]) << 16 | size_t(footer[1]) << 8 | footer[2];
            if (length == 0 || length > packet.size() - kFooterSize) break;
            const auto slice = packet.last(length + kFooterSize);
            const bool isRight = av_crc(av_crc_get_table(AV_CRC_32_IEEE), 0, slice.data(), slice.size()) == 0;
            rightOnes_ = std::min(rightOnes_ + isRight, kEnough);
            isWhole &= isRight;
            packet = packet.first(packet.size() - slice.size());
        }
        return rightOnes_ >= kEnough && !(isWhole && packet.empty());
    }

private:
    int rightOnes_ = 0;
};

/// Size and aspect of the MPEG-1 or MPEG-2 sequence that a packet begins; 0 for any other.
uint32_t GetSequenceShape(const AVCodecContext& context, std::span<const uint8_t> packet) {
    constexpr uint8_t kSequenceHeader[] = {0, 0, 1, 0xB3};
    const bool isMPEG =
        context.codec_id == AV_CODEC_ID_MPEG1VIDEO || context.codec_id == AV_CODEC_ID_MPEG2VIDEO;
    if (!isMPEG || packet.size() < 8 || !std::ranges::equal(packet.first(4), kSequenceHeader)) return 0;
    return uint32_t(packet[4]) << 20 | packet[5] << 12 | packet[6] << 4 | packet[7] >> 4;
}

/// 1080 lines are coded as 1088, and the headers of many broadcasts don't say that the last eight are filler.
void CutFiller(const AVCodecContext& context, AVFrame& frame) {
    const bool isBroadcast = context.codec_id == AV_CODEC_ID_MPEG2VIDEO ||
                             (context.codec_id == AV_CODEC_ID_H264 && context.extradata_size == 0);
    if (isBroadcast && frame.height == 1088 >> context.lowres) frame.height = 1080 >> context.lowres;
}

/// The decoder looks for the bit that ends a picture of VC-1. WMV 9 has none: where its last block takes a
/// single bit, that would be called lost, and dozens of good ones would be concealed with it.
bool AddEnd(AVPacket* picture) {
    if (av_grow_packet(picture, 1) < 0) return false;
    picture->data[picture->size - 1] = 0;
    return true;
}

/// How lines of the log begin that tell of a picture with wrong parts. Many decoders say it nowhere else.
bool TellsOfDamage(AVCodecID codec, std::string_view line) {
    struct Row {
        AVCodecID codec;
        std::string_view start;
    };
    constexpr Row kLines[] = {
        {AV_CODEC_ID_MJPEG, "error y="},
        {AV_CODEC_ID_CINEPAK, "cinepak_decode failed"},
        {AV_CODEC_ID_HEVC, "CABAC_MAX_BIN"},
        {AV_CODEC_ID_HEVC, "The cu_qp_delta"},
        // Not of WMV1: there FFmpeg doesn't know how small films predict their brightness.
        {AV_CODEC_ID_WMV2, "dc overflow"},
        {AV_CODEC_ID_MSMPEG4V2, "dc overflow"},
        {AV_CODEC_ID_MSMPEG4V3, "dc overflow"},
    };
    return line.starts_with("concealing") || std::ranges::any_of(kLines, [&](const Row& row) {
               return row.codec == codec && line.starts_with(row.start);
           });
}

/// Uncompressed pictures, for one, have no place for it.
bool TellsFields(const AVCodecDescriptor& codec) {
    return !(codec.props & AV_CODEC_PROP_INTRA_ONLY) && codec.id != AV_CODEC_ID_FFV1;
}

/// What all decoders share: FFmpeg's context and the hand-over of packets.
class CodecContext {
public:
    ~CodecContext() { avcodec_free_context(&context_); }

    int32_t Open(const CodecParameters& parameters, AVMediaType type, const VideoDecoderOptions& options) {
        int32_t status;
        avcodec_free_context(&context_);
        context_ = AllocateDecoder(parameters, type, status);
        if (!context_) return status;
        BoundMemory(*context_, options.threads);
        context_->thread_type = options.lowDelay ? FF_THREAD_SLICE : FF_THREAD_FRAME | FF_THREAD_SLICE;
        context_->lowres = std::min(options.lowres, int(context_->codec->max_lowres));
        if (options.lowDelay) context_->flags |= AV_CODEC_FLAG_LOW_DELAY;
        // Behind a lost picture newer versions would drop all of H.265 up to the next key picture.
        if (options.showDamaged || context_->codec_id == AV_CODEC_ID_HEVC)
            context_->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
        context_->err_recognition = 0;
        // Cameras don't say how far their H.264 reorders. Left to find that out, the decoder drops the first
        // B pictures; this makes it hold as many frames as the level allows.
        // Others state less than they need, and would lose pictures on the way.
        if (context_->codec_id == AV_CODEC_ID_H264 && !options.lowDelay && !options.codedOrder) {
            context_->strict_std_compliance = FF_COMPLIANCE_STRICT;
            context_->has_b_frames = 2;
        }
        for (PacketNote& note : notes_) note.decoder = this;
        context_->opaque = &notes_.front();
        codedOrder_ = options.codedOrder;
        if (codedOrder_) {
            context_->thread_count = 1;
            context_->get_buffer2 = NoteBuffer;
        }
        [[maybe_unused]] static const bool kListens = (av_log_set_callback(ReadLog), true);
        if (options.hardware && GetDecodingDevice())
            context_->hw_device_ctx = av_buffer_ref(GetDecodingDevice());
        if (const int error = avcodec_open2(context_, nullptr, nullptr); error < 0)
            return error == AVERROR(ENOMEM) || error == AVERROR(EAGAIN) ? kStatusNoMemory : kStatusNoDecoder;
        SetPalette(parameters.palette);
        if (!TellsFields(*context_->codec_descriptor)) fields_ = parameters.fields;
        return kStatusOK;
    }

    DecodeResult Send(const Packet& packet) {
        if (packet.Size() == 0) return DecodeResult::Done;  // FFmpeg would take it for the end
        if (HasTooManyUnits(*context_, packet.Data())) return DecodeResult::Damaged;
        if (restarts_) return DecodeResult::NeedsOutput;  // it still has frames of the last sequence
        if (const uint32_t shape = GetSequenceShape(*context_, packet.Data()); shape && !codedOrder_) {
            // The decoder would forget the frame that it holds.
            const uint32_t before = std::exchange(shape_, shape);
            if (before && shape != before) {
                finishing_ = restarts_ = true;
                return DecodeResult::NeedsOutput;
            }
        }
        AVPacket* native = av_packet_alloc();
        DecodeResult result = DecodeResult::Damaged;
        if (native && NativePacket::Reference(packet, native) &&
            (context_->codec_id != AV_CODEC_ID_WMV3 || AddEnd(native))) {
            AddPalette(native);
            PacketNote& note = GetNote(sentPackets_ + 1);
            note.position = packet.position;
            note.isDamaged = packet.damaged ||
                             (context_->codec_id == AV_CODEC_ID_FFV1 && checksums_.IsDamaged(packet.Data()));
            Announce(sentPackets_ + 1, *native);
            result = ToResult(avcodec_send_packet(context_, native), DecodeResult::NeedsOutput);
            if (result == DecodeResult::NeedsOutput) {
                Announce(sentPackets_, *native);  // the one before still waits inside
            } else {
                ++sentPackets_;
                paletteSent_ = true;
            }
        }
        av_packet_free(&native);
        return result;
    }

    void Finish() { finishing_ = true; }

    std::shared_ptr<NativeFrame> Receive(DecodeResult& result) {
        result = DecodeResult::Damaged;
        auto frame = std::make_shared<NativeFrame>();
        if (!frame->frame) return nullptr;
        int error = avcodec_receive_frame(context_, frame->frame);
        if (finishing_ && error == AVERROR(EAGAIN)) {
            // Told earlier, the end would take the place of a packet that still waits inside.
            avcodec_send_packet(context_, nullptr);
            finishing_ = false;
            error = avcodec_receive_frame(context_, frame->frame);
        }
        result = ToResult(error, DecodeResult::NeedsInput);
        if (result == DecodeResult::End && restarts_) {
            Flush();
            result = DecodeResult::NeedsInput;
        }
        if (codedOrder_) return ReceiveInCodedOrder(result);
        if (result != DecodeResult::Done) return nullptr;
        PacketNote* const note = FindNote(*frame->frame);
        if (note && note->isDamaged.exchange(false)) frame->frame->flags |= AV_FRAME_FLAG_CORRUPT;
        if (fields_ != FieldOrder::Unknown && !IsInterlaced(*frame->frame))
            SetFields(*frame->frame, true, fields_ == FieldOrder::Top);
        frame = Download(std::move(frame));
        if (frame)
            CutFiller(*context_, *frame->frame);
        else
            result = DecodeResult::Damaged;
        return frame;
    }

    void Flush() {
        avcodec_flush_buffers(context_);
        paletteSent_ = finishing_ = restarts_ = false;
        newest_ = nullptr;
    }

    /// Of the packet that a frame was decoded from; -1 unknown.
    int64_t GetPosition(const AVFrame& frame) {
        const PacketNote* const note = FindNote(frame);
        return note ? note->position : -1;
    }

    AVCodecContext* get() const { return context_; }

private:
    /// What else is known of a packet, until its frame comes out.
    struct PacketNote {
        CodecContext* decoder = nullptr;
        int64_t position = -1;
        std::atomic<bool> isDamaged = false;
    };
    PacketNote& GetNote(int64_t packet) { return notes_[size_t(packet) % notes_.size()]; }

    PacketNote* FindNote(const AVFrame& frame) {
        const int64_t packet = GetPacketNumber(frame);
        const bool isKept =
            packet > 0 && packet > sentPackets_ - std::ssize(notes_) && packet <= sentPackets_;
        return isKept ? &GetNote(packet) : nullptr;
    }

    /// Each of FFmpeg's threads has a context of its own, which gets this "opaque" with the packet.
    void Announce(int64_t number, AVPacket& packet) {
        context_->opaque = &GetNote(number);
        NumberPacket(*context_, packet, number);
    }

    static DecodeResult ToResult(int error, DecodeResult again) {
        if (error >= 0) return DecodeResult::Done;
        if (error == AVERROR(EAGAIN)) return again;
        if (error == AVERROR_EOF) return DecodeResult::End;
        if (error == AVERROR(ENOMEM)) throw std::bad_alloc();
        return DecodeResult::Damaged;
    }

    /// Where several threads decode, frames come out without the flags that tell of what was made up in them.
    /// But each thread writes that to the log in time.
    static void ReadLog(void* object, int level, const char* format, va_list arguments) {
        av_log_default_callback(object, level, format, arguments);
        const bool isCodec = object && *static_cast<const AVClass**>(object) == avcodec_get_class();
        const auto* context = static_cast<const AVCodecContext*>(object);
        if (isCodec && context->opaque && TellsOfDamage(context->codec_id, format))
            static_cast<PacketNote*>(context->opaque)->isDamaged = true;
    }

    // FFmpeg always reorders. The picture of a packet is the last one that it asked memory for.
    static int NoteBuffer(AVCodecContext* context, AVFrame* frame, int flags) {
        if (const int error = avcodec_default_get_buffer2(context, frame, flags); error < 0) return error;
        auto& newest = static_cast<PacketNote*>(context->opaque)->decoder->newest_ =
            std::make_shared<NativeFrame>();
        if (!newest->frame || av_frame_ref(newest->frame, frame) < 0) newest = nullptr;
        return 0;
    }

    std::shared_ptr<NativeFrame> ReceiveInCodedOrder(DecodeResult& result) {
        if (result == DecodeResult::Done) return Receive(result);  // one that was delivered before, or is now
        if (!newest_) return nullptr;
        newest_->frame->width = std::min(newest_->frame->width, context_->width);
        newest_->frame->height = std::min(newest_->frame->height, context_->height);
        std::shared_ptr<NativeFrame> frame = Download(std::exchange(newest_, nullptr));
        result = frame ? DecodeResult::Done : DecodeResult::Damaged;
        return frame;
    }

    void SetPalette(const std::vector<uint32_t>& colors) {
        if (colors.empty()) return;
        palette_.assign(AVPALETTE_COUNT, 0xFF000000);
        std::copy_n(colors.begin(), std::min<size_t>(colors.size(), AVPALETTE_COUNT), palette_.begin());
    }

    // Decoders take a container's palette from beside the first packet.
    void AddPalette(AVPacket* packet) {
        if (palette_.empty() || paletteSent_) return;
        if (av_packet_get_side_data(packet, AV_PKT_DATA_PALETTE, nullptr)) return;
        uint8_t* bytes = av_packet_new_side_data(packet, AV_PKT_DATA_PALETTE, AVPALETTE_SIZE);
        if (bytes) std::memcpy(bytes, palette_.data(), AVPALETTE_SIZE);
    }

    AVCodecContext* context_ = nullptr;
    std::shared_ptr<NativeFrame> newest_;
    std::vector<uint32_t> palette_;
    FFV1Checksums checksums_;
    FieldOrder fields_ = FieldOrder::Unknown;  // as the container tells, where the pictures may not
    std::array<PacketNote, 256> notes_;        // more than a decoder holds at a time
    int64_t sentPackets_ = 0;
    bool codedOrder_ = false;
    bool paletteSent_ = false;
    bool finishing_ = false;  // the end is still to be told
    uint32_t shape_ = 0;      // of an MPEG sequence
    bool restarts_ = false;   // behind the end comes a sequence of another shape
};

/// Where a frame's thread had too little memory, those of the next frames wait for it for ever, and to close
/// the decoder would be to wait for them. What takes that long goes on without us.
struct CloseWithPatience {
    void operator()(CodecContext* codec) const {
        constexpr std::chrono::seconds kPatience(2);
        const AVCodecContext* const context = codec->get();
        if (!context || !(context->active_thread_type & FF_THREAD_FRAME)) return delete codec;
        try {
            std::packaged_task<void()> close([codec] { delete codec; });
            const std::future<void> closed = close.get_future();
            std::thread(std::move(close)).detach();
            closed.wait_for(kPatience);
        } catch (const std::exception&) {  // not even a thread can start: it stays open
        }
    }
};

class FFmpegVideoDecoder : public VideoDecoder {
public:
    const std::unique_ptr<CodecContext, CloseWithPatience> codec{new CodecContext};

    DecodeResult Send(const Packet& packet) override { return codec->Send(packet); }
    void Finish() override { codec->Finish(); }
    DecodeResult Receive(VideoFrame& frame) override {
        DecodeResult result;
        if (auto native = codec->Receive(result)) {
            const int64_t position = codec->GetPosition(*native->frame);
            frame = MakeVideoFrame(std::move(native));
            frame.position = position;
            EstimateTime(frame);
        }
        return result;
    }
    void Flush() override {
        codec->Flush();
        lastTold_ = kNoTime;
        untold_ = 0;
    }
    void SetSkipsUnreferenced(bool skips) override {
        codec->get()->skip_frame = skips ? AVDISCARD_NONREF : AVDISCARD_DEFAULT;
    }

private:
    /// Files that tell decoding times only leave the last frames without one, television recordings those
    /// that the broadcast gave none. They come in the same steps as those before.
    void EstimateTime(VideoFrame& frame) {
        constexpr int64_t kMaxStep = int64_t(1) << 40;
        if (frame.pts == kNoTime) {
            if (lastTold_ != kNoTime) frame.pts = lastTold_ + ++untold_ * step_;
            return;
        }
        if (lastTold_ != kNoTime)
            step_ = std::clamp<int64_t>((frame.pts - lastTold_) / (untold_ + 1), 0, kMaxStep);
        lastTold_ = frame.pts;
        untold_ = 0;
    }

    int64_t lastTold_ = kNoTime, step_ = 0;
    int untold_ = 0;  // frames since then
};

/// In an AudioSpecificConfig.
int GetChannelConfiguration(const CodecParameters& parameters) {
    const std::vector<uint8_t>& config = parameters.extradata;
    return parameters.codec == "aac" && config.size() > 1 ? config[1] >> 3 & 15 : 0;
}

class FFmpegAudioDecoder : public AudioDecoder {
public:
    explicit FFmpegAudioDecoder(const CodecParameters& parameters) : parameters_(parameters) {}

    int32_t Open() {
        const int32_t status = codec_.Open(parameters_, AVMEDIA_TYPE_AUDIO, kOptions);
        // Only mono may turn out to be stereo, unless the description leaves the channels to the stream.
        if (GetChannelConfiguration(parameters_) != 0 && status == kStatusOK)
            mostChannels_ = std::max(codec_.get()->ch_layout.nb_channels, 2);
        return status;
    }
    DecodeResult Send(const Packet& packet) override {
        FollowChannels(packet);
        return codec_.Send(packet);
    }
    void Finish() override { codec_.Finish(); }
    DecodeResult Receive(AudioFrame& frame) override {
        DecodeResult result;
        auto native = codec_.Receive(result);
        if (!native) return result;
        // In place of what it can't read a decoder repeats what came before.
        if (native->frame->decode_error_flags) return DecodeResult::Damaged;
        // What the decoder takes from garbage for other channels stays with it for good.
        if (native->frame->ch_layout.nb_channels > mostChannels_) {
            if (Open() != kStatusOK) throw std::bad_alloc();
            return DecodeResult::Damaged;
        }
        frame = MakeAudioFrame(std::move(native));
        return result;
    }
    void Flush() override { codec_.Flush(); }

private:
    static constexpr VideoDecoderOptions kOptions{.threads = 1, .lowDelay = true};

    /// Films that were made of a broadcast describe only the channels with which it began.
    void FollowChannels(const Packet& packet) {
        const int described = GetChannelConfiguration(parameters_);
        if (described == 0) return;
        const std::vector<int> possible = GetPossibleConfigurations(packet.Data());
        if (std::ranges::count(possible, described)) return;
        for (const int configuration : possible) {
            CodecParameters changed = parameters_;
            changed.extradata[1] = uint8_t((changed.extradata[1] & 0x87) | configuration << 3);
            if (!Decodes(changed, packet)) continue;
            parameters_ = changed;
            if (Open() != kStatusOK) throw std::bad_alloc();
            return;
        }
    }

    /// Of a frame of AAC; the usual ones come first.
    static std::vector<int> GetPossibleConfigurations(std::span<const uint8_t> frame) {
        constexpr int kSingleChannel = 0, kChannelPair = 1;  // syntactic elements
        if (frame.size() < 4) return {};
        if (frame[0] == 0xFF && frame[1] >> 4 == 0xF) return {(frame[2] & 1) << 2 | frame[3] >> 6};  // ADTS
        const int firstElement = frame[0] >> 5;
        if (firstElement == kChannelPair) return {2};
        return firstElement == kSingleChannel ? std::vector{1, 6, 5, 3, 4, 7} : std::vector<int>();
    }

    static bool Decodes(const CodecParameters& parameters, const Packet& packet) {
        CodecContext codec;
        DecodeResult result;
        if (codec.Open(parameters, AVMEDIA_TYPE_AUDIO, kOptions) != kStatusOK ||
            codec.Send(packet) != DecodeResult::Done)
            return false;
        const auto frame = codec.Receive(result);
        return frame && !frame->frame->decode_error_flags;
    }

    CodecParameters parameters_;
    CodecContext codec_;
    int mostChannels_ = INT_MAX;
};

/// Null when it can't be opened.
template <class Decoder>
std::unique_ptr<Decoder> IfOpen(std::unique_ptr<Decoder> decoder, const CodecParameters& parameters,
                                int32_t result, int32_t* status) {
    Log("opens the decoder for ", parameters.codec, ": status ", result);
    if (status) *status = result;
    return result == kStatusOK ? std::move(decoder) : nullptr;
}

}  // namespace

std::unique_ptr<VideoDecoder> OpenVideoDecoder(const CodecParameters& parameters,
                                               const VideoDecoderOptions& options, int32_t* status) {
    auto decoder = std::make_unique<FFmpegVideoDecoder>();
    const int32_t result = decoder->codec->Open(parameters, AVMEDIA_TYPE_VIDEO, options);
    return IfOpen(std::move(decoder), parameters, result, status);
}

CodedShape ReadCodedShape(CodecParameters parameters, const Packet& firstPicture) {
    parameters.width = parameters.height = 0;
    parameters.pixelAspect = {};
    CodecContext codec;
    if (codec.Open(parameters, AVMEDIA_TYPE_VIDEO, {.threads = 1, .lowDelay = true}) != kStatusOK) return {};
    AVCodecContext& context = *codec.get();
    // A decoder that asks for the picture's memory has read the headers. Without any it gives up.
    context.get_buffer2 = [](AVCodecContext*, AVFrame*, int) { return AVERROR_EXIT; };
    try {
        codec.Send(firstPicture);
    } catch (const std::bad_alloc&) {  // so some put it
    }
    return {context.width, context.height, FromAVRational(context.sample_aspect_ratio).AsDouble()};
}

bool HasVideoDecodingHardware() {
    return GetDecodingDevice() != nullptr;
}

std::unique_ptr<AudioDecoder> OpenAudioDecoder(const CodecParameters& parameters, int32_t* status) {
    auto decoder = std::make_unique<FFmpegAudioDecoder>(parameters);
    const int32_t result = decoder->Open();
    return IfOpen(std::move(decoder), parameters, result, status);
}

int FindHeardAACRate(const CodecParameters& parameters, const Packet& firstFrame) {
    constexpr int kMostHalved = 24000;
    if (parameters.sampleRate < 1 || parameters.sampleRate > kMostHalved) return parameters.sampleRate;
    AudioFrame frame;
    const std::unique_ptr<AudioDecoder> decoder = OpenAudioDecoder(parameters);
    if (decoder && decoder->Send(firstFrame) == DecodeResult::Done) decoder->Receive(frame);
    return frame ? frame.sampleRate : parameters.sampleRate;
}

}  // namespace platform
