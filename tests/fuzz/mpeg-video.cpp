// Our own decoder of MPEG-1 and MPEG-2 video. The length of the input chooses the kind of output.
// $ ff $V -bf 2 a.m1v; ff $V -bf 2 a.m2v; ff $V -bf 1 -flags +ilme+ildct -intra_vlc 1 -alternate_scan 1 b.m2v
// $ ff $V -pix_fmt yuv422p c.m2v
#include "Lib/AV/mpegvideo/MDDecoding.h"
#include "fuzz/support/Fuzz.h"

void Fuzz(std::span<const uint8_t> bytes) {
    using namespace av;
    constexpr MDPixelFormat kFormats[] = {kMDFormatNone, kMDFormatPlanar420, kMDFormatPacked422,
                                          kMDFormatXRGB32};
    MDProcessorSettings settings;
    settings.outputFormat = kFormats[bytes.size() % 4];
    settings.outputMode.smallKind = int32_t(bytes.size() % 5) + 1;
    settings.geometry.isHalfSize = bytes.size() % 7 == 0;
    CodedFrameSource source({MakeCodedFrame({bytes.begin(), bytes.end()})});
    PictureCollector pictures;
    pictures.keepsBytes = false;
    MDProcessor processor(source, pictures, settings);
    processor.Decode(false);
    processor.Flush(MDEmitStatus::All);
}
