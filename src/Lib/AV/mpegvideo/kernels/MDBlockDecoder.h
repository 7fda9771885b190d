// The coefficients of one block, from the coded bits to the inverse DCT.
#pragma once

#include "Lib/AV/mpegvideo/kernels/MDBits.h"
#include "Lib/AV/mpegvideo/kernels/MDInverseDCT.h"
#include "Lib/AV/mpegvideo/records/MDPictureContext.h"

#include <optional>

namespace av {

/// What the blocks of a slice have in common. The two standards differ in the escape code and in how they
/// keep encoder and decoder from drifting apart.
template <bool isMPEG2>
class MDBlockDecoder {
public:
    explicit MDBlockDecoder(const MDPictureContext& context);

    void SetQuantiserScale(int32_t scale) { quantiserScale_ = scale; }
    void ResetDC() { dc_ = {}; }

    /// Plane 0 to 2. Nothing when the bits make no sense.
    std::optional<MDCoefficients> ReadIntra(MDBits& bits, size_t plane);
    std::optional<MDCoefficients> ReadNonIntra(MDBits& bits, size_t plane);

private:
    template <bool isIntra>
    std::optional<MDCoefficients> Read(MDBits& source, const MDQuantMatrix& matrix, int index, int32_t sum);

    const MDQuantMatrices& matrices_;
    const bool alternateScan_;
    const bool intraVLCFormat_;
    const int dcShift_;
    int32_t quantiserScale_ = 0;
    std::array<int32_t, 3> dc_{};                         // against the middle grey
    alignas(16) std::array<int16_t, 64> coefficients_{};  // zeros again after each transform
};

}  // namespace av
