// What refers to a lost key picture isn't worth to be seen. These rules hold for the conversion and the
// preview.
#pragma once

#include <cmath>
#include <optional>

/// Pictures are numbered anew from each key picture on. Where one was lost, the next number doesn't belong to
/// its time: `expected` is the time that the number foretells from the picture before, `last`. Repeated
/// fields stretch the numbers, and some encoders count half as fast.
inline bool BelongsToLostGroup(double time, double expected, double last, double duration) {
    return std::abs(time - expected) > duration / 2 + 0.6 * std::abs(expected - last);
}

/// Follows the pictures of a stream in the order of decoding.
class LostKeyPictures {
public:
    struct Picture {
        double time;  // of decoding, in seconds
        bool isKey = false;
        bool lacksKey = false, lacksReference = false;  // with packets that were lost before it
    };
    enum class Place {
        kWhole,
        kBeginsAnew,  // the key picture behind a lost one
        kHidden,      // the picture before the lost one stays up to that
        kSpoiled,     // shown all the same
    };
    Place Add(const Picture& picture);
    void Restart() { lostTime_.reset(); }

private:
    std::optional<double> lostTime_;         // of a key picture; no other one has come since
    int groupSize_ = 0, lastGroupSize_ = 0;  // pictures from one key picture to the next
};
