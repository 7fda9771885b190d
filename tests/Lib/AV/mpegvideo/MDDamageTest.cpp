// Streams that were damaged on their way: nothing outside the pictures is touched, and nothing hangs. Run it
// under the address sanitizer; KAVEL_SEEDS=5000 tries harder.
#include "Lib/AV/mpegvideo/MDDecoding.h"
#include "Lib/AV/mpegvideo/MDRandomStream.h"

namespace av {

namespace {

using Random = std::minstd_rand;

size_t Below(Random& random, size_t limit) {
    return limit ? random() % limit : 0;
}

CodedFrames Damage(const CodedFrames& frames, Random& random) {
    CodedFrames damaged;
    for (const TCounted<CodedFrame>& frame : frames) {
        Bytes bytes = frame->bytes;
        const size_t kind = Below(random, 8);
        if (kind == 0) continue;                                       // lost
        if (kind == 1) bytes.resize(Below(random, bytes.size()) + 1);  // cut short
        if (kind == 2) bytes.erase(bytes.begin(), bytes.begin() + ptrdiff_t(Below(random, bytes.size())));
        if (kind == 3) damaged.push_back(frame);                                           // twice
        const size_t end = kind == 4 ? std::min<size_t>(bytes.size(), 50) : bytes.size();  // headers alone
        if (kind < 7)
            for (size_t i = Below(random, 12); i-- > 0;) bytes[Below(random, end)] = uint8_t(random() >> 8);
        damaged.push_back(MakeCodedFrame(std::move(bytes)));
    }
    return damaged;
}

MDProcessorSettings ChooseSettings(Random& random) {
    const MDPixelFormat formats[] = {kMDFormatNone,      kMDFormatPlanar420, kMDFormatPacked422,
                                     kMDFormatPacked422, kMDFormatPacked422, kMDFormatXRGB32,
                                     kMDFormatRGB565};
    MDProcessorSettings settings;
    settings.outputFormat = formats[Below(random, std::size(formats))];
    settings.outputMode.smallKind = int32_t(Below(random, 5)) + 1;
    settings.geometry.isHalfSize = Below(random, 4) == 0;
    settings.geometry.isBottomUp = Below(random, 4) == 0;
    settings.geometry.cropTop = settings.geometry.cropBottom = double(Below(random, 3)) * 8;
    settings.geometry.cropLeft = double(Below(random, 3)) * 16;
    settings.geometry.rowLength = Below(random, 6) == 0 ? 48 : 0;
    settings.geometry.rows = Below(random, 6) == 0 ? 40 : 0;
    settings.fillsBetweenSlices = Below(random, 2);
    settings.codedOrder = Below(random, 4) == 0;
    settings.padWidth = Below(random, 2);
    settings.samplingInterval = int32_t(Below(random, 3));
    settings.threadCount = Below(random, 2) ? 4 : 1;
    return settings;
}

TEST(MDDamage, StaysInsideThePictures) {
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "damaged slices may write the same pixels, in any order";
#endif
    ScratchFolder scratch;
    const std::string path = scratch / "clip.m2v";
    std::vector<CodedFrames> clips;
    for (const char* coding :
         {"-c:v mpeg2video -flags +ildct+ilme -bf 2", "-c:v mpeg1video -f mpeg1video -bf 1",
          "-c:v mpeg2video -pix_fmt yuv422p -bf 1 -intra_vlc 1"}) {
        RunFFmpeg(std::string("-f lavfi -i testsrc2=s=112x72 -frames:v 7 -g 4 -q:v 3 ") + coding + " " +
                  path);
        clips.push_back(ReadCodedFrames(path));
    }
    for (const RandomStreamOptions& options :
         {RandomStreamOptions{.hasCoefficients = true, .width = 112, .height = 72},
          RandomStreamOptions{.chromaFormat = 3, .width = 80, .height = 40},
          RandomStreamOptions{.isMPEG2 = false, .hasCoefficients = true}}) {
        WriteWholeFile(path, MDRandomStream(options, 1).GetBytes());
        clips.push_back(ReadCodedFrames(path));
    }

    const char* const wanted = std::getenv("KAVEL_SEEDS");
    const int seeds = wanted ? std::atoi(wanted) : 60;
    for (int seed = 1; seed <= seeds; ++seed) {
        SCOPED_TRACE(seed);
        Random random(uint32_t(seed) * 7919);
        random.discard(3);
        const CodedFrames frames = Damage(clips[Below(random, clips.size())], random);
        CodedFrameSource source(frames);
        PictureCollector pictures;
        pictures.keepsBytes = false;
        MDProcessor processor(source, pictures, ChooseSettings(random));
        processor.DecodeStream(false, true);
        processor.Flush(MDEmitStatus::All);
        source.Add(Damage(frames, random));
        processor.Decode(true);
    }
}

}  // namespace

}  // namespace av
