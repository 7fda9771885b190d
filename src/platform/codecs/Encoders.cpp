#include "platform/codecs/Encoders.h"

#include "platform/codecs/FFmpegFrame.h"

extern "C" {
#include <libavutil/opt.h>
}

#include <algorithm>
#include <bit>

namespace platform {
namespace {

constexpr const char* kH264Encoder = "libx264";

class FFmpegEncoder : public Encoder {
public:
    explicit FFmpegEncoder(const char* name) {
        if (const AVCodec* codec = avcodec_find_encoder_by_name(name))
            context = avcodec_alloc_context3(codec);
    }
    ~FFmpegEncoder() override { avcodec_free_context(&context); }

    std::vector<Packet> Encode(const VideoFrame& frame) override {
        return Send(GetAVFrame(frame), frame.pts);
    }
    std::vector<Packet> Encode(const AudioFrame& frame) override {
        return Send(GetAVFrame(frame), frame.pts);
    }
    std::vector<Packet> Finish() override {
        avcodec_send_frame(context, nullptr);
        return Receive();
    }

    AVCodecContext* context = nullptr;

private:
    std::vector<Packet> Send(const AVFrame* frame, int64_t timestamp) {
        NativeFrame copy;
        if (!frame || !copy.frame || av_frame_ref(copy.frame, frame) < 0) return {};
        copy.frame->pts = timestamp;
        copy.frame->pict_type = AV_PICTURE_TYPE_NONE;
        SetFields(*copy.frame, IsInterlaced(*copy.frame), true);
        avcodec_send_frame(context, copy.frame);
        return Receive();
    }

    std::vector<Packet> Receive() {
        std::vector<Packet> packets;
        for (;;) {
            auto native = std::make_shared<NativePacket>();
            if (!native->packet || avcodec_receive_packet(context, native->packet) < 0) return packets;
            packets.push_back(NativePacket::Share(std::move(native)));
        }
    }
};

std::unique_ptr<Encoder> Start(std::unique_ptr<FFmpegEncoder> encoder) {
    if (avcodec_open2(encoder->context, nullptr, nullptr) < 0) return nullptr;
    return encoder;
}

}  // namespace

bool HasH264Encoder() {
    return avcodec_find_encoder_by_name(kH264Encoder) != nullptr;
}

std::unique_ptr<Encoder> OpenH264Encoder(const H264EncoderSettings& settings) {
    auto encoder = std::make_unique<FFmpegEncoder>(kH264Encoder);
    if (!encoder->context) return nullptr;
    AVCodecContext& context = *encoder->context;
    context.width = settings.width;
    context.height = settings.height;
    context.pix_fmt = AV_PIX_FMT_YUV420P;
    context.framerate = ToAVRational(settings.frameRate);
    context.time_base = av_inv_q(context.framerate);
    context.sample_aspect_ratio = ToAVRational(settings.pixelAspect);
    context.bit_rate = settings.bitRate;
    context.rc_max_rate = settings.peakBitRate;
    context.rc_buffer_size = int(settings.bufferBits);
    context.level = settings.level;
    context.gop_size = settings.keyFrameInterval;
    context.max_b_frames = settings.bFrames;
    context.color_primaries = AVColorPrimaries(settings.color.primaries);
    context.color_trc = AVColorTransferCharacteristic(settings.color.transfer);
    context.colorspace = AVColorSpace(settings.color.matrix);
    if (settings.fieldCoding != FieldCoding::Progressive) context.flags |= AV_CODEC_FLAG_INTERLACED_DCT;

    constexpr const char* kVideoFormats[] = {"component", "pal", "ntsc", "secam", "mac", "undef"};
    const std::string parameters = std::string("videoformat=") +
                                   kVideoFormats[std::clamp(settings.videoFormat, 0, 5)] +
                                   (settings.isOpenGOP ? ":open-gop=1" : "");
    av_opt_set(context.priv_data, "profile", settings.profile == H264Profile::Baseline ? "baseline" : "main",
               0);
    av_opt_set(context.priv_data, "x264-params", parameters.c_str(), 0);
    return Start(std::move(encoder));
}

std::unique_ptr<Encoder> OpenAC3Encoder(int sampleRate, uint64_t channelLayout, int bitRate) {
    auto encoder = std::make_unique<FFmpegEncoder>("ac3");
    if (!encoder->context) return nullptr;
    AVCodecContext& context = *encoder->context;
    context.sample_fmt = AV_SAMPLE_FMT_FLTP;
    context.sample_rate = sampleRate;
    context.time_base = {1, sampleRate};
    context.ch_layout = ToAVChannelLayout(channelLayout, std::popcount(channelLayout));
    context.bit_rate = bitRate;
    return Start(std::move(encoder));
}

}  // namespace platform
