// Decoded frames as pictures for people to look at.
#pragma once

#include "core/TCGImage.h"
#include "movies/decode/FrameReader.h"

/// The frame as a player shows it (upright, square pixels when the stream tells its shape), no larger than
/// asked. Its scale is the pixel ratio that remains. Empty when the frame can't be converted.
TCGImage CreateCGImageFromFrame(const platform::VideoFrame& frame, const ReaderStream& stream, int maxWidth,
                                int maxHeight);

/// Some part of it is clearly lighter than black.
bool IsBrightPicture(const platform::Image& picture);
