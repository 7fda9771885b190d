// Our own MPEG-1/2 engine, until a stream has a picture that it refuses: from there on the platform's decoder
// goes on in its place.
#pragma once

#include "Lib/AV/mpegvideo/headers/MDHeaderParsers.h"
#include "Lib/AV/video/decoder/AVFFMPEGDecoderAdapter.h"

#include <deque>

namespace av {

class AVMPEG2DecoderAdapter : public AVFFMPEGDecoderAdapter {
public:
    AVMPEG2DecoderAdapter() : AVFFMPEGDecoderAdapter(FourCC("M2DX")) {}

private:
    OSStatus OpenCodec(CodecInstance& codec, const CodecDescription& description) override;
    void DisposeSession() override;
    void DecodeInput(const AVFrameVideo& frame, int64_t input, DecoderAdapterBuffer& buffer) override;
    void DeliverPicture(Picture picture, DecoderAdapterBuffer& buffer) override;
    void Remember(const AVFrameVideo& frame);
    void TakeOver(int64_t input, DecoderAdapterBuffer& buffer);

    MDHeaderWatch headers_;
    CodecDescription description_;
    bool hasTakenOver_ = false;
    struct Input {
        std::vector<uint8_t> bytes;
        bool isKey;
    };
    std::deque<Input> history_;                   // all that the next picture may refer to
    int64_t firstInput_ = 0, firstNewInput_ = 0;  // of the platform's decoder
};

}  // namespace av
