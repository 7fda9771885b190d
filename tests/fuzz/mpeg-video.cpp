// Our own decoder of MPEG-1 and MPEG-2 video. The length of the input chooses the kind of output.
// $ ff $V -bf 2 a.m1v; ff $V -bf 2 a.m2v; ff $V -bf 1 -flags +ilme+ildct -intra_vlc 1 -alternate_scan 1 b.m2v
// $ ff $V -pix_fmt yuv422p c.m2v; ff $V -s 352x64 -bf 1 -seq_disp_ext 1 -non_linear_quant 1 -qmax 28 d.m2v
#include "Lib/AV/mpegvideo/MDDecoding.h"
#include "fuzz/support/Fuzz.h"

void Fuzz(std::span<const uint8_t> bytes) {
    using namespace av;
    constexpr MDPixelFormat kFormats[] = {kMDFormatNone, kMDFormatPlanar420, kMDFormatPacked422,
                                          kMDFormatXRGB32, kMDFormatRGB565};
    MDProcessorSettings settings;
    settings.outputFormat = kFormats[bytes.size() % std::size(kFormats)];
    settings.outputMode.smallKind = int32_t(bytes.size() / 5 % 5) + 1;
    settings.geometry.isHalfSize = bytes.size() % 7 == 0;
    settings.samplingInterval = 1;
    settings.threadCount = bytes.size() % 11 == 0 ? 3 : 1;
    CodedFrameSource source({MakeCodedFrame({bytes.begin(), bytes.end()})});
    PictureCollector pictures;
    pictures.keepsBytes = false;
    MDProcessor processor(source, pictures, settings);
    processor.Decode(false);
    processor.Flush(MDEmitStatus::All);
    processor.MeasureActiveArea(0, 0, true);
}
