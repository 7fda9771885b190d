// Shapes and times of pictures.
#include "encoder/presets/BitRates.h"
#include "encoder/presets/Presets.h"
#include "encoder/video/FrameTimer.h"
#include "encoder/video/SubtitlePainter.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

KavelParams Box(int width, int height, double aspectRatio = 0, double sourceAspect = 0) {
    KavelParams params{};
    params.width = width;
    params.height = height;
    params.aspectRatio = aspectRatio;
    params.sourceAspect = sourceAspect;
    return params;
}

TEST(PictureShape, CutsAndScales) {
    struct Case {
        const char* what;
        KavelParams params;
        int width, height;
        double pixelRatio;
        PictureShape shape;
    };
    const Case cases[] = {
        {"as it is", Box(1920, 1080), 1280, 720, 1, {0, 0, 1280, 720, 1280, 720}},
        {"a window on a screen", Box(1920, 1080), 1365, 767, 1, {0, 0, 1364, 766, 1364, 766}},
        {"never larger", Box(1920, 1080), 320, 240, 1, {0, 0, 320, 240, 320, 240}},
        {"four times the lines", Box(1920, 1080), 3840, 2160, 1, {0, 0, 3840, 2160, 1920, 1080}},
        {"PAL 4:3", Box(1920, 1080), 720, 576, 0.9375, {0, 0, 720, 576, 768, 576}},
        {"NTSC 4:3", Box(1920, 1080), 720, 480, 1.125, {0, 0, 720, 480, 640, 480}},
        {"HDV", Box(1920, 1080), 1440, 1080, 0.75, {0, 0, 1440, 1080, 1920, 1080}},
        {"upright", Box(1280, 720), 1080, 1920, 1, {0, 0, 1080, 1920, 720, 1280}},
        {"cut above and below", Box(640, 480, 0.5625), 640, 480, 1, {0, 60, 640, 360, 640, 360}},
        {"cut at the sides", Box(1920, 1080, 0.5625), 1920, 800, 1, {248, 0, 1422, 800, 1422, 800}},
        {"another shape than it says",
         Box(1920, 1080, 0, 0.5625),
         720,
         576,
         0.9375,
         {0, 0, 720, 576, 1024, 576}},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(FitPicture(c.params, c.width, c.height, c.pixelRatio), c.shape) << c.what;
    }
}

using Lines = std::vector<std::pair<int, int>>;  // first row and end

/// Several pictures, each with white lines, and as wide as the film or side by side.
class WhiteLines : public SubtitleContent {
public:
    WhiteLines(std::vector<Lines> pictures, bool areSideBySide)
        : pictures_(std::move(pictures)), areSideBySide_(areSideBySide) {}
    std::vector<SubtitlePicture> Draw(int wholeWidth, int) const override {
        const int width = areSideBySide_ ? wholeWidth / int(pictures_.size()) : wholeWidth;
        std::vector<SubtitlePicture> drawn;
        for (const Lines& lines : pictures_) {
            const int top = lines.front().first, height = lines.back().second - top;
            std::vector<uint8_t> pixels(size_t(width * height * 4));
            for (const auto& [first, end] : lines)
                std::fill(&pixels[size_t((first - top) * width * 4)], &pixels[0] + (end - top) * width * 4,
                          255);
            drawn.push_back({areSideBySide_ ? width * int(drawn.size()) : 0, top,
                             platform::Image::Copy(pixels.data(), platform::PixelLayout::BGRA, width, height,
                                                   width * 4)});
        }
        return drawn;
    }

private:
    std::vector<Lines> pictures_;
    bool areSideBySide_;
};

TEST(SubtitlePainter, KeepsLinesApartWhereThePictureIsCut) {
    struct Case {
        const char* what;
        std::vector<Lines> subtitle;
        Lines shown;  // at the left border
        bool areSideBySide = false;
    };
    const Case cases[] = {
        {"a picture for each line", {{{470, 500}}, {{510, 540}}}, {{362, 392}, {402, 432}}},
        {"one that stays", {{{510, 540}}, {{300, 330}}}, {{228, 258}, {402, 432}}},
        {"a picture higher than what is left",
         {{{30, 60}, {480, 500}, {510, 540}}},
         {{0, 30}, {372, 392}, {402, 432}}},
        {"more than there is room for", {{{80, 440}}, {{500, 530}}}, {{8, 368}, {402, 432}}},
        {"a sign beside a line", {{{460, 490}}, {{510, 540}}}, {{388, 418}}, true},
    };
    const PictureShape shape = {0, 72, 64, 432, 64, 432};
    for (const Case& c : cases) {
        const FramePtr frame(av_frame_alloc());
        frame->format = AV_PIX_FMT_YUV420P;
        frame->width = shape.width;
        frame->height = shape.height;
        ASSERT_EQ(av_frame_get_buffer(frame.get(), 0), 0);
        for (int plane : {0, 1, 2})
            std::fill_n(frame->data[plane], frame->linesize[plane] * shape.height / (plane ? 2 : 1), 16);
        SubtitlePainter().Paint(std::make_shared<WhiteLines>(c.subtitle, c.areSideBySide), *frame, shape, 64,
                                576, 0, 0);
        Lines shown;
        for (int y = 0; y < shape.height; ++y) {
            if (frame->data[0][y * frame->linesize[0]] < 128) continue;
            if (shown.empty() || shown.back().second < y) shown.push_back({y, y});
            shown.back().second = y + 1;
        }
        EXPECT_EQ(shown, c.shown) << c.what;
    }
}

// The output's times of pictures that come at these milliseconds.
std::vector<int64_t> PlaceAll(double sourceRate, double highestRate,
                              const std::vector<double>& milliseconds) {
    KavelParams params{};
    params.frameRate = highestRate;
    const double rate = GetOutputFrameRate(params, sourceRate);
    FrameTimer timer(FrameTimer::ChooseTimeScale(rate));
    timer.SetRates(sourceRate, rate, highestRate);
    std::vector<int64_t> places;
    for (double time : milliseconds) {
        places.push_back(timer.Place(std::llround(time * kReaderTimeScale / 1000), 0).value_or(-1));
    }
    return places;
}

TEST(FrameTimer, KeepsPicturesEven) {
    constexpr int64_t kOut = -1;
    struct Case {
        const char* what;
        double sourceRate, highestRate;
        std::vector<double> times;
        std::vector<int64_t> places;
    };
    const Case cases[] = {
        {"rounded to milliseconds", 30000 / 1001., 0, {0, 33, 67, 100, 133}, {0, 1001, 2002, 3003, 4004}},
        {"film in television's rhythm",
         24000 / 1001.,
         0,
         {0, 50.05, 83.42, 133.47, 166.83},
         {0, 1001, 2002, 3003, 4004}},
        {"every second one", 50, 30, {0, 20, 40, 60, 80}, {0, kOut, 1000, kOut, 2000}},
        {"every second one, rounded", 60000 / 1001., 30, {0, 17, 33, 50, 67}, {0, kOut, 1001, kOut, 2002}},
        {"five of six", 30, 25, {0, 33, 67, 100, 133, 167, 200}, {0, 1000, 2000, kOut, 3000, 4000, 5000}},
        {"two of five", 60, 24, {0, 16.7, 33.3, 50, 66.7, 83.3}, {0, kOut, 1000, kOut, kOut, 2000}},
        {"every second one, at film's rate",
         48,
         30,
         {0, 20.8, 41.7, 62.5, 83.3},
         {0, kOut, 1000, kOut, 2000}},
        {"a hole", 25, 0, {0, 40, 500, 540}, {0, 1000, 12500, 13500}},
        {"no even rate", 17.3, 0, {0, 100, 110, 400}, {0, 9000, 9900, 36000}},
        {"no even rate, but too dense", 17.3, 30, {0, 100, 110, 400}, {0, 9000, kOut, 36000}},
        {"a late first one", 25, 0, {80, 120}, {0, 3000}},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(PlaceAll(c.sourceRate, c.highestRate, c.times), c.places) << c.what;
    }
}

/// It shows every second one of their pictures for a third field. Copies may have even times already, and
/// still tell of it.
TEST(FrameTimer, KeepsMoviesFromTelevisionEven) {
    constexpr double kField = kReaderTimeScale * 1.001 / 60;
    const struct {
        std::vector<double> fields;  // of each picture
        std::vector<int64_t> places;
    } films[] = {{{2, 2, 3, 2, 3, 2}, {0, 801, 1602, 2603, 3604, 4605}},
                 {{2, 2, 3, 3, 2, 3}, {0, 801, 1602, 2603, 3804, 4805}},
                 {{2.5, 2.5, 2.5, 2.5}, {0, 1001, 2002, 3003}}};
    for (const auto& [fields, places] : films) {
        FrameTimer timer(24000);
        timer.SetRates(30 / 1.001, 30 / 1.001, 0);
        double time = 0;
        for (size_t i = 0; i < fields.size(); ++i) {
            const int64_t place =
                timer.Place(int64_t(time), int64_t(fields[i] * kField), i > 0 && fields[i] > 2).value_or(-1);
            EXPECT_NEAR(double(place), double(places[i]), 1) << i;
            time += fields[i] * kField;
        }
        timer.SetRates(0, 0, 0);  // another film follows, without an even rate
        EXPECT_NEAR(double(timer.Place(int64_t(time), 0).value_or(-1)), time / kReaderTimeScale * 24000, 1);
    }
}

TEST(FrameTimer, TakesNoMorePicturesOfFastFilmsThanFitIn) {
    struct Case {
        double sourceRate, highestRate;
        int pictures;  // of one second
    };
    for (const auto& [sourceRate, highestRate, pictures] :
         {Case{50, 30, 25}, {100, 30, 25}, {120, 30, 30}, {144, 30, 29}, {240, 30, 30}, {240, 25, 24}}) {
        for (const bool isRounded : {false, true}) {
            std::vector<double> times;
            for (int i = 0; i < sourceRate; ++i)
                times.push_back(isRounded ? std::round(i * 1000 / sourceRate) : i * 1000 / sourceRate);
            const std::vector<int64_t> places = PlaceAll(sourceRate, highestRate, times);
            EXPECT_EQ(std::ranges::count_if(places, [](int64_t place) { return place >= 0; }), pictures)
                << sourceRate << (isRounded ? ", rounded" : "");
        }
    }
}

TEST(FrameTimer, KeepsPicturesOfEveryLength) {
    const struct {
        const char* what;
        double rate;
        std::vector<int> milliseconds;
    } films[] = {
        {"a screen recording whose mean rate is even by chance", 5, {720, 40, 40, 40, 800, 40, 40, 40, 40}},
        {"a camera at daybreak", 10, {100, 100, 100, 33, 33, 34, 33, 33, 34}},
        {"a burst that begins shortly before the next even time", 10, {100, 80, 20, 20, 20, 20, 100}},
    };
    for (const auto& [what, rate, milliseconds] : films) {
        FrameTimer timer(FrameTimer::ChooseTimeScale(rate));
        timer.SetRates(rate, rate, 0);
        int64_t time = 0;
        for (const int duration : milliseconds) {
            const int64_t length = duration * kReaderTimeScale / 1000;
            EXPECT_TRUE(timer.Place(time, length)) << what << ", " << time * 1000 / kReaderTimeScale << " ms";
            time += length;
        }
    }
}

}  // namespace
