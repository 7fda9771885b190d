// The gauge: a dial, a needle with its shadow and a reflection, composed into one picture. It is no view; its
// delegate shows the picture. Main thread only.
#pragma once

#include "core/TCGImage.h"
#include "ui/skin/ValueTransitionTimers.h"

#include <optional>

class KavelSpeedometer;

class KavelSpeedometerDelegate {
public:
    virtual ~KavelSpeedometerDelegate() = default;
    virtual void SpeedometerImageChanged(KavelSpeedometer&) {}
};

class KavelSpeedometer : public KavelSpeedometerDelegate {
public:
    explicit KavelSpeedometer(KavelSpeedometerDelegate* delegate = nullptr) : delegate_(delegate) {}

    void SetDelegate(KavelSpeedometerDelegate* delegate) { delegate_ = delegate; }
    /// As the delegate of another gauge, it follows that one's needle.
    void SpeedometerImageChanged(KavelSpeedometer& other) override;

    void SetSize(double width, double height);
    /// Radians from upright; positive is to the left.
    void SetIndicatorRotation(float radians);
    float GetIndicatorRotation() const { return rotation_; }
    // These two take effect with the next change of anything else.
    void SetRotationCenter(double x, double y);  // on the face, from its lower left; else its middle
    void SetDrawsFace(bool drawsFace) { drawsFace_ = drawsFace; }

    void SetFaceImage(const TCGImage& face);
    void SetAlternateFaceImage(const TCGImage& face);  // shows once the images are prepared again
    void SetUsesAlternateFace(bool usesAlternateFace);

    /// Scales all parts to the size, so that a step of the needle needn't.
    void PrepareImages();
    /// Composed anew only after a change; empty without a face.
    TCGImage GetImage();

private:
    KavelSpeedometerDelegate* delegate_;
    TCGImage face_, alternateFace_;
    TCGImage scaledFace_, scaledAlternateFace_, scaledNeedle_, scaledReflection_;
    TCGImage composed_;
    platform::Size size_{128, 128};
    std::optional<platform::Point> center_;
    float rotation_ = 0;
    bool isDirty_ = true, drawsFace_ = true, usesAlternateFace_ = false;
};

class TBiquadraticValueTransitionTimer_KavelSpeedometerIndicatorRotation
    : public TBiquadraticValueTransitionTimer {
public:
    explicit TBiquadraticValueTransitionTimer_KavelSpeedometerIndicatorRotation(KavelSpeedometer* gauge)
        : TValueTransitionTimer(gauge, &KavelSpeedometer::GetIndicatorRotation,
                                &KavelSpeedometer::SetIndicatorRotation) {}
};
