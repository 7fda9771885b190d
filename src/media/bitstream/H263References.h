// Headers of H.263 pictures (ITU-T H.263) count the time from one to the next. Where an encoder that counts
// evenly leaps, the picture that the next one refers to is missing.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

class H263References {
public:
    /// One coded picture. True when it refers to one that wasn't there.
    bool AddPicture(std::span<const uint8_t> picture);

private:
    std::optional<uint8_t> temporalReference_;  // of the last picture
    int steps_ = 0, shortest_ = 255, longest_ = 0;
};
