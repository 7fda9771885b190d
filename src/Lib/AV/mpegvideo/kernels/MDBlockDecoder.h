// The coefficients of one block, from the coded bits to the inverse DCT.
#pragma once

#include "Lib/AV/mpegvideo/kernels/MDBits.h"
#include "Lib/AV/mpegvideo/kernels/MDInverseDCT.h"
#include "Lib/AV/mpegvideo/records/MDPictureContext.h"

#include <optional>

/// What the blocks of a slice have in common. The two standards differ in the escape code and in how they
/// keep encoder and decoder from drifting apart.
template <bool isMPEG2>
class MDBlockDecoder {
public:
    /// `coefficients`: 64 zeros on a 16-byte boundary; they are zeros again after each transform.
    MDBlockDecoder(const MDPictureContext& context, int16_t* coefficients);

    void SetQuantiserScale(int32_t scale) { quantiserScale_ = scale; }
    void ResetDC() { dc_ = {}; }

    /// Plane 0 to 2. Nothing when the bits make no sense.
    std::optional<MDCoefficients> ReadIntra(MDBits& bits, size_t plane);
    std::optional<MDCoefficients> ReadNonIntra(MDBits& bits, size_t plane);

private:
    template <bool isIntra>
    std::optional<MDCoefficients> Read(MDBits& source, const MDQuantMatrix& matrix, int index, int32_t sum);

    int16_t* const coefficients_;
    const MDQuantMatrices& matrices_;
    const bool alternateScan_;
    const bool intraVLCFormat_;
    const int dcShift_;
    int32_t quantiserScale_ = 0;
    std::array<int32_t, 3> dc_{};  // against the middle grey
};
