#include "Bench.h"
#include "Lib/AV/mpegvideo/convert/MDBasicConverter.h"

#include <cstdio>

extern "C" {
#include <libswscale/swscale.h>
}

using namespace av;

namespace {

constexpr int kWidth = 1920, kHeight = 1080, kPictures = 20;

/// Against libswscale's quickest way between the same formats.
double Measure(MDPixelFormat format, AVPixelFormat theirFormat, int bytesPerPixel) {
    std::vector<uint8_t> luma(kWidth * (kHeight + 10), 120), cb(luma.size() / 4, 100),
        cr(luma.size() / 4, 140);
    std::vector<uint8_t> out(luma.size() * size_t(bytesPerPixel));
    MDPlaneLayout source, destination;
    source.width = destination.width = kWidth;
    source.height = destination.height = kHeight;
    source.format = kMDFormatPlanar420;
    source.planes = {luma.data(), cb.data(), cr.data()};
    destination.format = format;
    destination.planes = {out.data()};
    const double ours = Seconds([&] {
        for (int i = 0; i < kPictures; ++i) MDBasicConverter::Convert(source, destination);
    });

    SwsContext* scaler = sws_getContext(kWidth, kHeight, AV_PIX_FMT_YUV420P, kWidth, kHeight, theirFormat,
                                        SWS_POINT, nullptr, nullptr, nullptr);
    const uint8_t* const from[] = {luma.data(), cb.data(), cr.data()};
    const int fromPitch[] = {kWidth, kWidth / 2, kWidth / 2}, toPitch[] = {kWidth * bytesPerPixel};
    uint8_t* const to[] = {out.data()};
    const double theirs = Seconds([&] {
        for (int i = 0; i < kPictures; ++i) sws_scale(scaler, from, fromPitch, 0, kHeight, to, toPitch);
    });
    sws_freeContext(scaler);
    std::printf("# ours %.2f, theirs %.2f ms a picture\n", ours / kPictures * 1000,
                theirs / kPictures * 1000);
    return theirs / ours;
}

}  // namespace

BENCHMARK_RATIO("picture-conversion-packed-422") {
    return Measure(kMDFormatPacked422, AV_PIX_FMT_UYVY422, 2);
}
BENCHMARK_RATIO("picture-conversion-rgb-32") {
    return Measure(kMDFormatXRGB32, AV_PIX_FMT_BGR0, 4);
}
BENCHMARK_RATIO("picture-conversion-rgb-565") {
    return Measure(kMDFormatRGB565, AV_PIX_FMT_RGB565LE, 2);
}
