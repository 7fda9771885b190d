// Headers of movies that state another size than that of their pictures.
#pragma once

#include "platform/codecs/Packet.h"

#include <functional>

class Movie;

struct CodedPictureSize {
    int32_t width = 0, height = 0;  // 0 unknown
    double pixelAspect = 0;         // width over height of a pixel; 0 unknown

    double GetShape() const { return width * (pixelAspect > 0 ? pixelAspect : 1) / height; }
};
/// What the codec's own headers say, in the sample description or else in the first picture.
CodedPictureSize ReadCodedSize(std::span<const uint8_t> description,
                               const std::function<platform::Packet()>& readFirstPicture);

/// Sample descriptions get the size that the pictures really have; what a track says of their shape stays.
/// Some describe square pixels though the coded ones are wide: there the stated size is the one to show, and
/// stays.
void CorrectVideoSizes(Movie& movie);
