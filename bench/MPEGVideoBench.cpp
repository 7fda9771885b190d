#include "Bench.h"
#include "Lib/AV/mpegvideo/MDDecoding.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace {

using namespace av;

/// Interlaced HD as broadcasters send it, 25 Mbit/s.
const CodedFrames& GetHDClip() {
    static const CodedFrames frames = [] {
        const ScratchFolder folder;
        const std::string path = folder / "hd.m2v";
        RunFFmpeg(
            "-f lavfi -i mandelbrot=s=1920x1080:r=50 -vf noise=alls=12:allf=t,tinterlace=interleave_top "
            "-frames:v 50 -c:v mpeg2video -flags +ildct+ilme -bf 2 -g 12 -b:v 25M -maxrate 25M "
            "-bufsize 9M -pix_fmt yuv420p " +
            path);
        return ReadCodedFrames(path);
    }();
    return frames;
}

/// Keeps its memory from one picture to the next, as players do.
class QuickEmitter : public MDEmitter {
public:
    void* AllocatePlaneMemory(int32_t, int32_t, size_t bytes) override { return std::malloc(bytes); }
    void FreePlaneMemory(void* block, int32_t, int32_t, size_t) override { std::free(block); }
    TCounted<MDOTFBuffer> CreateOutputBuffer(const MDPlaneLayout& output,
                                             const TCounted<MDExternalRef>&) override {
        if (free_.empty()) return new PictureMemory(output);
        TCounted<MDOTFBuffer> buffer = free_.back();
        free_.pop_back();
        return buffer;
    }
    void ReleaseOutputBuffer(const TCounted<MDOTFBuffer>& buffer, bool) override { free_.push_back(buffer); }
    void OutputPicture(const MDOutputPicture&) override { ++pictures; }
    int pictures = 0;

private:
    std::vector<TCounted<MDOTFBuffer>> free_;
};

void DecodeOurs(const MDProcessorSettings& settings) {
    const CodedFrames& frames = GetHDClip();
    CodedFrameSource source(frames);
    QuickEmitter emitter;
    MDProcessor(source, emitter, settings).Decode(false);
    if (emitter.pictures != int(frames.size())) std::printf("# %d pictures\n", emitter.pictures);
}

void DecodeTheirs(int threads) {
    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_MPEG2VIDEO));
    context->thread_count = threads;
    context->thread_type = FF_THREAD_SLICE;
    avcodec_open2(context, nullptr, nullptr);
    AVPacket* packet = av_packet_alloc();
    ::AVFrame* picture = av_frame_alloc();
    for (const TCounted<CodedFrame>& frame : GetHDClip()) {
        av_new_packet(packet, int(frame->bytes.size()));
        std::copy(frame->bytes.begin(), frame->bytes.end(), packet->data);
        avcodec_send_packet(context, packet);
        while (avcodec_receive_frame(context, picture) == 0) av_frame_unref(picture);
        av_packet_unref(packet);
    }
    av_frame_free(&picture);
    av_packet_free(&packet);
    avcodec_free_context(&context);
}

}  // namespace

BENCHMARK_RATIO("mpeg-video-1080i-1-thread") {
    GetHDClip();
    return CompareSpeed([] { DecodeOurs({}); }, [] { DecodeTheirs(1); }, GetProcessorSeconds);
}

BENCHMARK_RATIO("mpeg-video-1080i-4-threads") {
    GetHDClip();
    return CompareSpeed([] { DecodeOurs({.threadCount = 4}); }, [] { DecodeTheirs(4); });
}
