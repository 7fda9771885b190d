// How many bits a second an output takes. The estimate and the encoder's rate control use the same numbers.
#pragma once

#include "encoder/video/PictureShape.h"

struct BasicMovieInfo;

/// Frames a second in the output; 0 when the source's rate isn't known.
double GetOutputFrameRate(const KavelParams& params, double sourceRate);
/// Bits a second that the picture never exceeds for long.
int64_t GetVideoBitRate(const KavelParams& params, const PictureShape& shape, double outputFrameRate);
int64_t GetAudioBitRate(const KavelParams& params, int channels);

/// Picture, audio and the file's own tables together.
int32_t EstimateBitRate(const KavelParams& params, const BasicMovieInfo& source);
