/*
 * Works in two stages: PrepareImages scales the parts to the size, and GetImage lays them over
 * each other and keeps the result. A change of size, faces or needle marks the kept picture as
 * outdated, and the next GetImage replaces it. Only the needle is also announced to the delegate.
 */
#include "ui/skin/KavelSpeedometer.h"

#include "ui/draw/ImageUtilities.h"
#include "ui/draw/SkinImages.h"

#include <cmath>

using namespace platform;

// This announces the change to its own delegate in turn, so gauges may form a chain but not a
// ring, which would call itself without end.
void KavelSpeedometer::SpeedometerImageChanged(KavelSpeedometer& other) {
    SetIndicatorRotation(other.GetIndicatorRotation());
}

void KavelSpeedometer::SetSize(double width, double height) {
    size_ = {width, height};
    PrepareImages();
}

void KavelSpeedometer::SetIndicatorRotation(float radians) {
    rotation_ = radians;
    isDirty_ = true;
    // Comes after isDirty_ is set, so that a delegate which calls GetImage at once gets the new
    // needle.
    if (delegate_) delegate_->SpeedometerImageChanged(*this);
}

void KavelSpeedometer::SetRotationCenter(double x, double y) {
    center_ = Point{x, y};
}

void KavelSpeedometer::SetFaceImage(const TCGImage& face) {
    face_ = face;
    // An empty scaled face makes GetImage prepare all parts again.
    scaledFace_ = {};
    isDirty_ = true;
}

void KavelSpeedometer::SetAlternateFaceImage(const TCGImage& face) {
    alternateFace_ = face;
    // GetImage doesn't prepare for this one; the normal face stands in meanwhile.
    scaledAlternateFace_ = {};
    isDirty_ = true;
}

void KavelSpeedometer::SetUsesAlternateFace(bool usesAlternateFace) {
    isDirty_ |= usesAlternateFace != usesAlternateFace_;
    usesAlternateFace_ = usesAlternateFace;
}

void KavelSpeedometer::PrepareImages() {
    isDirty_ = true;
    if (!face_) {
        face_ = GetCachedBundleImage("gauge_face.png");
        // Loaded only along with the default face, so that a face of the caller's own isn't paired
        // with the skin's alternate.
        if (!alternateFace_) alternateFace_ = GetCachedBundleImage("gauge_face_alt.png");
    }
    const auto scale = [&](const TCGImage& image) {
        return ScaleImageToSize(image, size_.width, size_.height);
    };
    scaledFace_ = scale(face_);
    scaledAlternateFace_ = scale(alternateFace_);
    scaledNeedle_ = scale(GetCachedBundleImage("gauge_needle.png"));
    scaledReflection_ = scale(GetCachedBundleImage("gauge_reflection.png"));
}

TCGImage KavelSpeedometer::GetImage() {
    if (!isDirty_ && composed_) return composed_;
    if (!scaledFace_) PrepareImages();
    const Size face = face_.GetSize();
    if (!scaledFace_ || face.IsEmpty()) return composed_;

    const double scaleX = size_.width / face.width, scaleY = size_.height / face.height;
    const Point center = center_.value_or(Point{std::trunc(face.width / 2), std::trunc(face.height / 2)});
    // The centre counts from below, the canvas from above. A face of 256 by 256 with the centre
    // (128, 100), shown at 128 by 128, has its pivot at (64, 78).
    const Point pivot{center.x * scaleX, (face.height - center.y) * scaleY};
    const Rect whole = Rect::At({}, scaledFace_.GetSize());

    StCGBitmapContext bitmap(int(whole.width), int(whole.height));
    Canvas& canvas = bitmap.GetContext();
    if (drawsFace_)
        canvas.DrawImage(
            (usesAlternateFace_ && scaledAlternateFace_ ? scaledAlternateFace_ : scaledFace_).image, whole);
    {
        const StCGContextShadow shadow(canvas, {0, 12 * scaleY}, 18 * scaleX, kBlack.WithAlpha(0.7));
        canvas.Translate(pivot.x, pivot.y);
        canvas.Rotate(-rotation_);
        canvas.DrawImage(scaledNeedle_.image, whole.Offset(-pivot.x, -pivot.y));
    }
    canvas.DrawImage(scaledReflection_.image, whole);
    composed_ = bitmap.CopyImage(true);
    isDirty_ = false;
    return composed_;
}
