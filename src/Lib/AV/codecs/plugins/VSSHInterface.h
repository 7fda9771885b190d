// The calls and records of the H.264 library behind 'H2VS'.
#pragma once

#include <cstdint>

namespace av {

struct VSSHDecoder;

struct VSSHParameters {
    int32_t flags, reserved[2], processors;
};

struct VSSHPicture {
    int32_t width, height;
    const uint8_t* planes[3];
    int32_t picStruct;
    int32_t lumaRowBytes, chromaRowBytes;
};

struct VSSHSequenceInfo {
    int32_t profile, level, width, height;
};

}  // namespace av

extern "C" {
int32_t vssh_dec_open_ex(av::VSSHDecoder** decoder, const av::VSSHParameters* parameters);
int32_t vssh_dec_feed_data(av::VSSHDecoder* decoder, const uint8_t* bytes, int32_t length, int32_t flags);
/// Above 0 while it gets on; there is a picture when the planes are set.
int32_t vssh_dec_decode_frame(av::VSSHDecoder* decoder, av::VSSHPicture* picture);
int32_t vssh_dec_get_sps_info(av::VSSHDecoder* decoder, av::VSSHSequenceInfo* info);
int32_t vssh_dec_flush(av::VSSHDecoder* decoder, int32_t deliversAll);
void vssh_dec_close(av::VSSHDecoder* decoder);
}
