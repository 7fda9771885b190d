// AVI streams of type 1 DV: whole frames of the tape, picture and audio together.
#pragma once

#include "import/readers/avi/AVIFile.h"

/// What the first frame says about its audio; 48,000 when it says nothing.
int GetDVSampleRate(std::span<const uint8_t> frame);

AVIStream MakeDVVideoStream(const AVIStream& dv);
AVIStream MakeDVAudioStream(const AVIStream& dv, int sampleRate);
