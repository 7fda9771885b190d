#include "encoder/video/VideoEncoder.h"

#include "core/ByteWriter.h"
#include "core/Errors.h"
#include "media/bitstream/H264AnnexB.h"
#include "platform/base/Log.h"

#include <cmath>

namespace {

// Finer steps can't be told apart at the usual distance, coarser ones can.
constexpr const char* kQuality = "20";
constexpr double kKeyFrameSeconds = 5;

const char* ProfileName(int32_t profile) {
    return profile == 66 ? "baseline" : profile == 77 ? "main" : "high";
}

}  // namespace

VideoEncoder::VideoEncoder(const PictureFormat& format, const VideoQuality& quality, Output output)
    : format_(format), output_(std::move(output)) {
    const AVCodec* encoder = avcodec_find_encoder_by_name("libx264");
    if (!encoder) ThrowLException(kErrNoVideoDecoder);
    codec_.reset(CheckMemory(avcodec_alloc_context3(encoder)));
    AVCodecContext& codec = *codec_;
    codec.width = format.width;
    codec.height = format.height;
    codec.pix_fmt = AV_PIX_FMT_YUV420P;
    codec.sample_aspect_ratio = {1, 1};
    codec.time_base = {1, format.timeScale};
    const double rate = format.frameRate > 0 ? format.frameRate : 30;
    codec.framerate = av_d2q(rate, 1'000'000);
    codec.gop_size = int(std::lround(rate * kKeyFrameSeconds));
    codec.color_range = AVCOL_RANGE_MPEG;
    codec.color_primaries = AVColorPrimaries(format.color.primaries);
    codec.color_trc = AVColorTransferCharacteristic(format.color.transfer);
    codec.colorspace = AVColorSpace(format.color.matrix);
    codec.rc_max_rate = quality.bitRate;
    codec.rc_buffer_size = int(std::min<int64_t>(quality.buffer, INT32_MAX));
    codec.flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    codec.thread_count = 0;

    AVDictionary* options = nullptr;
    av_dict_set(&options, "preset", quality.choice == FourCC("TcQT") ? "veryfast" : "medium", 0);
    av_dict_set(&options, "profile", ProfileName(quality.profile), 0);
    av_dict_set(&options, "crf", kQuality, 0);
    av_dict_set(&options, "a53cc", "0", 0);
    av_dict_set(&options, "x264-params", "annexb=0", 0);  // units behind their lengths, as the file has them
    const int result = avcodec_open2(codec_.get(), encoder, &options);
    av_dict_free(&options);
    CheckFFmpeg(result);
    platform::Log("encodes ", codec.width, "x", codec.height, ", ", rate, " a second, ",
                  ProfileName(quality.profile), ", at most ", quality.bitRate, " bits a second");
}

MP4TrackInfo VideoEncoder::GetTrack() const {
    const std::span<const uint8_t> headers(codec_->extradata, size_t(codec_->extradata_size));
    const std::vector<uint8_t> configuration =
        platform::IsMP4Configuration(headers) ? std::vector<uint8_t>(headers.begin(), headers.end())
                                              : BuildAVCCFromAnnexB(ConvertLengthPrefixedNALs(headers, 4));

    ByteWriter color, entry;
    color.Text("nclx")
        .BE16(format_.color.primaries)
        .BE16(format_.color.transfer)
        .BE16(format_.color.matrix)
        .U8(0);
    entry.Zeros(6).BE16(1).Zeros(16).BE16(uint32_t(format_.width)).BE16(uint32_t(format_.height));
    entry.BE32(0x480000).BE32(0x480000).BE32(0).BE16(1).Zeros(32).BE16(24).BE16(0xFFFF);
    return {.timeScale = format_.timeScale,
            .width = format_.width,
            .height = format_.height,
            .sampleEntry = MakeAtom(FourCC("avc1"), {entry.Get(), MakeAtom(FourCC("avcC"), {configuration}),
                                                     MakeAtom(FourCC("colr"), {color.Get()})})};
}

void VideoEncoder::Encode(FramePtr picture) {
    durations_[picture->pts] = platform::GetDuration(*picture);
    CheckFFmpeg(avcodec_send_frame(codec_.get(), picture.get()));
    picture.reset();
    Receive();
}

void VideoEncoder::Finish() {
    CheckFFmpeg(avcodec_send_frame(codec_.get(), nullptr));
    Receive();
}

void VideoEncoder::Receive() {
    PacketPtr packet(CheckMemory(av_packet_alloc()));
    for (;;) {
        const int result = avcodec_receive_packet(codec_.get(), packet.get());
        if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return;
        CheckFFmpeg(result);
        const auto duration = durations_.extract(packet->pts);
        output_({.bytes = {packet->data, packet->data + packet->size},
                 .decodeTime = packet->dts,
                 .displayTime = packet->pts,
                 .duration = duration ? duration.mapped() : 1,
                 .isKey = (packet->flags & AV_PKT_FLAG_KEY) != 0});
        av_packet_unref(packet.get());
    }
}
