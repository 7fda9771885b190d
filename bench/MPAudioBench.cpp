#include "Bench.h"
#include "Lib/AV/mpegaudio/MPAudioVector.h"
#include "core/BitStream.h"
#include "support/Tools.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

using namespace av;

// One core decodes stereo at 48 kHz to float samples. Above 1: faster than the libraries' own decoder.
BENCHMARK_RATIO("mpeg-audio-layer2") {
    constexpr int kSeconds = 60;
    const ScratchFolder folder;
    RunFFmpeg("-f lavfi -i anoisesrc=r=48000:a=0.3:d=" + std::to_string(kSeconds) +
              " -ac 2 -c:a mp2 -b:a 256k " + (folder / "noise.mp2"));
    std::vector<uint8_t> stream = ReadWholeFile(folder / "noise.mp2");
    alignas(16) static float output[2304];

    const double ours = Seconds([&] {
        MPAudioVectorHeader header;
        MPAudioVectorState state(header);
        for (size_t place = 0; place + 4 <= stream.size(); place += size_t(header.frameLength)) {
            if (!MPAudioVectorParseHeader(header, GetBE32(&stream[place]))) break;
            CBitSource source(new CBitSourceInlineManager(&stream[place], header.frameLength));
            source.Prefetch(32);
            source.bitPosition = 32;
            state.DecodeLayer2(source, output, kMPAudioOutF32);
        }
    });
    const double theirs = Seconds([&] {
        AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder_by_name("mp2float"));
        context->thread_count = 1;
        avcodec_open2(context, nullptr, nullptr);
        AVPacket* packet = av_packet_alloc();
        AVFrame* frame = av_frame_alloc();
        MPAudioHeaderInfo info;
        for (size_t place = 0; MPAudioParseHeader(&stream[place], stream.size() - place, info) == 0;) {
            packet->data = &stream[place];
            packet->size = int(info.frameBytes);
            avcodec_send_packet(context, packet);
            avcodec_receive_frame(context, frame);
            place += info.frameBytes;
            if (place >= stream.size()) break;
        }
        av_frame_free(&frame);
        packet->data = nullptr;
        av_packet_free(&packet);
        avcodec_free_context(&context);
    });
    std::printf("# Layer II, stereo, 48 kHz: %.0f times real time\n", kSeconds / ours);
    return theirs / ours;
}
