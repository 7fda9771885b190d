// Forms the prediction of a macroblock from the reference pictures, straight where the macroblock is decoded
// to.
#pragma once

#include "Lib/AV/mpegvideo/records/MDPictureContext.h"

namespace av {

/// A macroblock's place in planes: the first of its lines, and the way to the next. In field pictures, and
/// for one field of a frame picture's macroblock, that skips the other field's lines.
struct MDMacroblockPlanes {
    MDPlanePointers first;
    ptrdiff_t lumaPitch, chromaPitch;
};

/// In half samples, luma.
struct MDVector {
    int32_t x = 0, y = 0;
};

/// Samples of a reference picture.
struct MDReference {
    const MDPlanePointers& planes;       // of one field, or of the frame
    ptrdiff_t lumaOffset, chromaOffset;  // where the macroblock lies without a vector
    ptrdiff_t lumaPitch, chromaPitch;
};

class MDPredictor {
public:
    explicit MDPredictor(const MDPictureContext& context);

    /// `lines` of luma. Averaged with what stands there already when `isSecond`. False, and nothing is
    /// written, when the vector points out of the picture.
    bool Predict(const MDReference& from, MDVector vector, const MDMacroblockPlanes& to, int lines,
                 bool isSecond) const;
    /// What a macroblock without any valid vector is predicted from.
    void Clear(const MDMacroblockPlanes& to, int lines) const;

private:
    int chromaWidth_;       // of a macroblock
    int chromaLineShift_;   // 1: half as many chroma lines
    ptrdiff_t lastOffset_;  // the last luma sample that a macroblock may begin at
};

}  // namespace av
