// What a player is playing. Each stage fills in what it knows.
#pragma once

#include "core/text/TCFString.h"

#include <cstdint>

namespace av {

constexpr int32_t kNoPID = -2;

struct AVPlayerStatus {
    // Video
    bool videoPresent = false;  // and a decoder serves it
    int32_t videoFormat = 0;    // codec id
    uint32_t backEndID = 0;     // the decoder's four characters
    bool hasFieldPictures = false;
    int32_t width = 0, height = 0;
    int32_t aspectCode = 0;  // aspect_ratio_information of MPEG-2
    double frameRate = 0;
    int32_t droppedPictures = 0;  // within the last second
    bool isBitRateUnknown = false;
    int32_t lastGOPMask = 0;  // bit n: the last group had pictures of AVPictureType n
    bool fieldMode = false;   // the picture on screen is woven
    int32_t dataRate = 0;     // bytes per second
    bool hasTimeJump = false;
    bool isQualityReduced = false;
    bool fieldFlag = false;  // the decoder's last picture was interlaced

    // Audio
    int32_t audioCodec = 0;  // AVAudioCodec
    int32_t audioChannels = 0;
    int32_t sampleRate = 0;
    int32_t audioDataRate = 0;  // bytes per second

    // The streams that are chosen
    int32_t videoID = kNoPID, audioID = kNoPID, vbiID = kNoPID, subtitleID = kNoPID;

    TCFString text1, text2;  // free for a stage to tell more
    double clockRate = 0;
};

}  // namespace av
