// 'M2DX': MPEG-1/2 video by our own engine, in this process.
#pragma once

#include "Lib/AV/codecs/VideoBackEnd.h"
#include "Lib/AV/codecs/mpeg2/CMDDecoder.h"

namespace av {

/// The engine's format for 'y420', '2vuy' or 'L565'.
MDPixelFormat GetEngineFormat(OSType pictureFormat);
/// An engine's picture for the dispatcher. 4:2:2 planes pass for 4:2:0 by every other chroma row; 4:4:4
/// planes give nothing.
std::optional<DecodedPicture> DescribeEnginePicture(const CMDDecoder::Picture& picture);

class MPEGVideoBackEnd : public VideoBackEnd {
protected:
    bool DescribesMPEGVideo() const {
        return Describes({kCodecMPEG1Video, kCodecMPEG2Video},
                         {kPicturePlanar420, kPicture2vuy, kPictureRGB565});
    }
};

class CMDXDecoder : public MPEGVideoBackEnd {
    OSStatus Start() override;
    std::optional<DecodedPicture> Decode(std::span<const uint8_t> input, void* output) override;

    std::optional<CMDDecoder> decoder_;
};

}  // namespace av
