#include "support/TestSkin.h"
#include "support/User.h"
#include "ui/skin/KavelSpeedometer.h"

#include <numbers>

using namespace platform;

namespace {

class Gauge : public WindowTest {
protected:
    Gauge() {
        skin.Add("gauge_face", 400, 400, kWhite);
        skin.Add("gauge_face_alt", 400, 400, kYellow);
        skin.Add("gauge_needle", 400, 400, kTransparent, {{{180, 140, 40, 160}, kRed}});
        skin.Add("gauge_reflection", 400, 400, kTransparent, {{{0, 0, 40, 40}, kBlue}});
        gauge.SetRotationCenter(200, 100);
        gauge.SetSize(100, 100);
    }
    TestSkin skin;
    KavelSpeedometer gauge;
};

}  // namespace

TEST_F(Gauge, TheNeedleTurnsLeftAboutACenterCountedFromBelow) {
    EXPECT_EQ(FindColor(gauge.GetImage().image, kRed), (Rect{45, 35, 10, 40}));
    gauge.SetIndicatorRotation(std::numbers::pi_v<float> / 2);
    const Image turned = gauge.GetImage().image;
    EXPECT_EQ(FindPixels(turned, [](Color c) { return c.red > 200 && c.green < 50; }),
              (Rect{10, 70, 40, 10}));
    EXPECT_LT(ColorAt(turned, 30, 81).red, ColorAt(turned, 30, 68).red - 50) << "the shadow still falls down";
    EXPECT_EQ(FindColor(turned, kBlue), (Rect{0, 0, 10, 10}));
    EXPECT_EQ(gauge.GetImage().image, turned) << "composed once";

    gauge.SetUsesAlternateFace(true);
    EXPECT_EQ(ColorAt(gauge.GetImage().image, 90, 10), kYellow);
    gauge.SetDrawsFace(false);
    gauge.SetIndicatorRotation(0);
    EXPECT_EQ(ColorAt(gauge.GetImage().image, 90, 10), kTransparent);

    const TestSkin empty;
    EXPECT_FALSE(KavelSpeedometer().GetImage());
}

TEST_F(Gauge, ATransitionEndsExactlyAtItsLastTargetAndTakesAFollowerAlong) {
    KavelSpeedometer follower;
    gauge.SetDelegate(&follower);
    TBiquadraticValueTransitionTimer_KavelSpeedometerIndicatorRotation timer(&gauge);
    timer.Start(1, 1000);
    timer.Tick();
    EXPECT_NEAR(gauge.GetIndicatorRotation(), 0, 0.01);
    for (const double duration : {0.15, 0.0}) {
        timer.Start(float(duration) - 0.3f, duration);
        ASSERT_TRUE(WaitUntil([&] { return !timer.IsActive(); }));
        EXPECT_EQ(follower.GetIndicatorRotation(), float(duration) - 0.3f);
    }
}

static_assert(EaseInOutQuadratic(1, 4, 80) == 10 && EaseInOutQuadratic(3, 4, -80) == -70);
static_assert(EaseInOutBiquadratic(1, 4, 80) == 2.5 && EaseInOutBiquadratic(2, 4, 80) == 40);
