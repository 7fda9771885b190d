/*
 * Turns measured borders and the picture's format into a symmetric crop. Sample feeds the four
 * edge smoothers and then calls Evaluate, which picks the wanted height / width, computes the crop
 * and stores it; StepCrop hands the stored crop to the client. The side bar detectors keep state
 * from one evaluation to the next, so the number of Evaluate calls matters as well as their input.
 */
#include "Lib/AV/core/picture/MDOverscanController.h"

#include <algorithm>
#include <cmath>

namespace av {
namespace {

constexpr double kFourToThree = 0.75;

bool Is625Lines(const MDOverscanInfo& info) {
    return info.frameRateCode == 3 || info.frameRateCode == 6;
}
bool Is525Lines(const MDOverscanInfo& info) {
    return info.frameRateCode == 4 || info.frameRateCode == 5 || info.frameRateCode == 7 ||
           info.frameRateCode == 8;
}
bool HasSize(const MDOverscanInfo& info, int32_t width, int32_t height) {
    return info.width == width && info.height == height;
}

/// MPEG-1's pixel shapes for television only come near to 4:3.
bool IsMPEG1Television(const MDOverscanInfo& info) {
    if (info.pictureKind != 1) return false;
    const bool isSmallest = HasSize(info, 176, 144);
    if (Is525Lines(info) && info.aspectCode == 12)
        return HasSize(info, 352, 240) || HasSize(info, 704, 480) || isSmallest;
    if (Is625Lines(info) && info.aspectCode == 8)
        return HasSize(info, 352, 288) || HasSize(info, 704, 576) || isSmallest;
    return Is525Lines(info) && info.aspectCode == 8 && isSmallest;
}

/// In pixels; less for pictures of less than full resolution.
double GetMargin(const MDOverscanInfo& info) {
    const int32_t fullHeight = Is625Lines(info) ? 576 : 480;
    // 720 x 480 gets 12, while 480 x 480 and 352 x 240 get 5.
    return info.height < fullHeight || (info.height == fullHeight && info.width <= fullHeight) ? 5 : 12;
}

}  // namespace

// The first border counts at once, and a smaller one always does; a larger one has to repeat. With
// `required` 3 and 0 chosen, 14, 14, 14 takes effect at the third sample, and a following 13
// immediately.
void MDOverscanController::EdgeSmoother::Add(int32_t border, int32_t required) {
    const bool isFirst = run == 0;
    run = border == last ? run + 1 : 1;
    last = border;
    if (isFirst || run >= required || border < chosen) chosen = border;
}

// A stream that matches from the start is accepted at once; after any mismatch three matching
// evaluations in a row are needed. A 4:3 picture in 1920 x 1080 is 1440 wide and leaves 240
// pixels, or 15 macroblocks, at each side, which lies within 14 to 17.
bool MDOverscanController::SideBarDetector::Detect(const MDOverscanInfo& info,
                                                   const std::array<EdgeSmoother, 4>& edges) {
    constexpr int32_t kRequired = 3;
    const bool isCandidate = Is525Lines(info) && HasSize(info, width, height);
    hasDisagreed |= !isCandidate;
    agreeing = isCandidate ? std::min(agreeing + 1, kRequired) : 0;
    const auto [narrower, wider] = std::minmax(edges[0].chosen, edges[2].chosen);
    if ((hasDisagreed && agreeing < kRequired) || narrower < narrowest) return isActive = false;
    // Dark scenes widen the borders; they don't end a 4:3 picture.
    return isActive = isActive || (wider <= widest && edges[1].chosen == 0 && edges[3].chosen == 0);
}

void MDOverscanController::Attach(MDOverscanClient& client, bool keepsMargin,
                                  const MDOverscanSettings& settings, int32_t required) {
    *this = {};
    client_ = &client;
    keepsMargin_ = keepsMargin;
    required_ = required;
    client.AttachController(this);
    client.SetEnabled(true);
    // Comes last because it evaluates, which needs the client and the values set above.
    SetSettings(settings);
}

void MDOverscanController::Detach() {
    if (!client_) return;
    client_->SetEnabled(false);
    client_->AttachController(nullptr);
    client_ = nullptr;
    isActive_ = false;
}

void MDOverscanController::SetSettings(const MDOverscanSettings& settings) {
    settings_ = settings;
    Evaluate();
}

void MDOverscanController::Refresh() {
    if (!isActive_) Evaluate();
}

void MDOverscanController::Sample() {
    if (!client_) return;
    const MDActiveArea area = client_->ReadActiveArea();
    // The order has to match edges_, where the detectors take 0 and 2 for the sides.
    for (size_t edge = 0; const int32_t border : {area.left, area.top, area.right, area.bottom})
        edges_[edge++].Add(border, required_);
    client_->AreaSampled();
    Evaluate();
}

double MDOverscanController::ChooseRatio(const MDOverscanInfo& info) {
    if (settings_.ratioMode == MDOverscanSettings::kFixedRatio) return settings_.fixedRatio;
    if (settings_.ratioMode != MDOverscanSettings::kDetectRatio) return info.displayRatio;
    bool isFourToThree = IsMPEG1Television(info);
    // |= runs each detector even after a match; || would skip some and leave their counts behind.
    for (SideBarDetector& detector : detectors_) isFourToThree |= detector.Detect(info, edges_);
    return isFourToThree ? kFourToThree : info.displayRatio;
}

void MDOverscanController::Evaluate() {
    MDOverscanInfo info;
    isActive_ = client_ && client_->GetOverscanInfo(info);
    if (!isActive_) return;
    const double slope = ChooseRatio(info) / info.pixelRatio;  // lines of the wanted picture for each column
    horizontalCrop_ = verticalCrop_ = 0;
    // Still active with a crop of zero, so StepCrop clears an earlier crop.
    if (!(slope > 0) || !std::isfinite(slope) || (info.pictureKind == 3 && HasSize(info, 176, 144))) return;

    constexpr double kRoundingSlack = 1e-10;
    const bool keepsMargin = !settings_.followsCaller || keepsMargin_ || info.forbidsOverscan;
    // The slack keeps a rounding error from pushing ceil() up by a whole unit.
    const double margin = (keepsMargin ? 0 : GetMargin(info)) - kRoundingSlack;
    const double bar =
        (info.height - info.width * slope) / 2;  // above and below; negative for bars at the sides
    const double unit = client_->GetCrop().isHalfSize ? 16 : 8;
    // Wanting 0.75 from 1920 x 1080 with square pixels gives a bar of -180 and 240 columns. A
    // margin of 12 makes that 252, rounded up to 256; the vertical crop is then 256 * 0.75 - 180 =
    // 12, and the remaining 1408 x 1056 is again 4:3.
    const double columns = std::ceil(std::max(info.pixelRatio * margin - bar / slope, margin) / unit) * unit;

    constexpr double kMinHalfSize = 32;
    // Leaves at least 64 columns and lines; smaller pictures aren't cropped.
    horizontalCrop_ = std::max(0.0, std::min(info.width / 2.0 - kMinHalfSize, columns));
    verticalCrop_ = std::max(0.0, std::min(info.height / 2.0 - kMinHalfSize, columns * slope + bar));
}

void MDOverscanController::StepCrop() {
    // Being active implies a client, since Detach clears both.
    if (!isActive_) return;
    MDOutputGeometry crop = client_->GetCrop();
    crop.cropLeft = crop.cropRight = horizontalCrop_;
    crop.cropTop = crop.cropBottom = verticalCrop_;
    client_->SetCrop(crop);
}

}  // namespace av
