// Slices write the caller's packed 4:2:2 picture while their samples are still near: whole, at half the size,
// or with the fields of moving macroblocks blended.
#pragma once

#include "Lib/AV/mpegvideo/kernels/MDInverseDCT.h"
#include "Lib/AV/mpegvideo/kernels/MDPrediction.h"
#include "Lib/AV/mpegvideo/records/MDPictureContext.h"

namespace av {

/// Writes macroblocks of kMDPacked and kMDPackedHalf. At half the size only the even lines are seen, so that
/// moving edges stay whole.
class MDPackedWriter {
public:
    explicit MDPackedWriter(const MDPictureContext& context);
    void Write(const MDMacroblockPlanes& from, int32_t row, int32_t column) const;

private:
    const bool isHalf_, is420_;
    const int32_t columnBytes_, lineCount_;  // of a macroblock in the output
    const int32_t firstColumn_, endColumn_, firstRow_;
    const int32_t step_, firstLine_, endLine_;  // a field takes every second line
    uint8_t* const start_;
    const ptrdiff_t pitch_;
};

/// Decides in kMDPackedBlended whether a macroblock needs its lines blended, from what its blocks look like.
class MDBlendDecision {
public:
    explicit MDBlendDecision(const MDPictureContext& context)
        : threshold_(context.blendThreshold), factor_(context.blendFactor) {}

    void Begin() { activity_ = 0, hasComb_ = false; }
    /// Coefficients of vertical detail, before their transform.
    void AddCoefficients(const MDCoefficients& block);
    /// Eight lines of eight samples that follow each other in the frame.
    void AddLines(const int16_t* samples);
    bool IsBlended(bool isFieldDCT) const { return isFieldDCT || hasComb_ || 4 * activity_ > threshold_; }

private:
    const int32_t threshold_;
    const float factor_;
    int32_t activity_ = 0;
    bool hasComb_ = false;
};

/// Macroblocks of kMDPackedBlended come in order: a blended one finishes the last line of the one above it,
/// and looks at the picture's planes for that.
void MDWriteBlendedOutput(const MDPictureContext& context, int32_t row, int32_t column);

}  // namespace av
