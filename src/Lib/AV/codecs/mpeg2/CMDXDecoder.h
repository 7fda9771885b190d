// 'M2DX': MPEG-1/2 video by our own engine, in this process.
#pragma once

#include "Lib/AV/codecs/VideoBackEnd.h"
#include "Lib/AV/codecs/mpeg2/CMDDecoder.h"

namespace av {

/// MPEG-1 or MPEG-2 video into 'y420', '2vuy' or 'L565'.
bool IsMDXDescription(const CodecDescription& description);
CodecFieldOrder GetMPEGFieldOrder(const MDPictureInfo& info, bool isProgressiveSequence);

/// As 'y420', 4:2:2 planes pass for 4:2:0 by every other chroma row, and 4:4:4 planes give nothing.
class CMDXDecoder : public VideoBackEnd {
    OSStatus Start() override;
    std::optional<DecodedPicture> Decode(std::span<const uint8_t> input, void* output) override;

    std::optional<CMDDecoder> decoder_;
};

}  // namespace av
