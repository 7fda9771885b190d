/*
 * Watches the 8-bit time count of H.263 pictures and reports a missing reference when a count that
 * was even so far leaps. IsIntraPicture continues in the bit stream where AddPicture stopped, so
 * the fields before it must be read in full.
 */
#include "media/bitstream/H263References.h"

#include "core/BitStream.h"

#include <algorithm>
#include <utility>

namespace {

/// 5.1.3 and 5.1.4, from source_format on.
bool IsIntraPicture(CBitStream& in) {
    constexpr unsigned kExtended = 7, kOptionalPart = 18;
    if (in.GetBits(3) != kExtended) return !in.GetBit();
    if (in.GetBits(3) == 1) in.SkipBits(kOptionalPart);  // UFEP
    return in.GetBits(3) == 0;
}

}  // namespace

bool H263References::AddPicture(std::span<const uint8_t> picture) {
    constexpr unsigned kPictureStartCode = 0x20;
    constexpr int kEnoughSteps = 10, kHalfSecond = 15;
    CBitStream in(picture);
    if (in.GetBits(22) != kPictureStartCode) return false;
    const auto temporalReference = uint8_t(in.GetBits(8));
    in.SkipBits(5);  // 1, 0, split_screen, document_camera, freeze_picture_release
    const auto last = std::exchange(temporalReference_, temporalReference);
    if (!last) return false;
    // The cast lets the count wrap: from 250 to 4 is a step of 10.
    const int step = uint8_t(temporalReference - *last);
    // Steady steps of 3 need one of at least 19 to count as a leap. Returning here keeps the leap
    // out of shortest_ and longest_, so later ones are still noticed.
    if (steps_ >= kEnoughSteps && longest_ <= shortest_ + 1 && step > longest_ + kHalfSecond)
        return !IsIntraPicture(in);
    ++steps_;
    shortest_ = std::min(shortest_, step);
    longest_ = std::max(longest_, step);
    return false;
}
