/*
 * Builds QuickTime-style image descriptions for video, from parsed stream parameters or from a
 * ready bitmap header. Each maker shapes the decoder's configuration as the body of one atom,
 * avcC, esds or strf, and passes it with codec and size to a shared helper, which writes the fixed
 * fields and then appends the atom. No state is kept between calls. An empty vector means that no
 * description could be made.
 */
#include "media/mp4/ImageDescription.h"

#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "media/bitstream/H264AnnexB.h"
#include "media/mp4/SampleDescription.h"

namespace {

constexpr size_t kBitmapHeaderBytes = 40;

// Sizes are checked here for all makers, as a description stores them in 16 bits. An empty body is
// refused too, so a configuration that couldn't be built gives no description instead of one with
// a hollow atom.
std::vector<uint8_t> MakeDescription(OSType codec, OSType manufacturer, std::string_view name, int32_t width,
                                     int32_t height, OSType atom, std::span<const uint8_t> body) {
    if (width <= 0 || height <= 0 || width > 0xFFFF || height > 0xFFFF || body.empty()) return {};
    ImageDescriptionFields fields;
    fields.codec = codec;
    fields.vendor = manufacturer;
    fields.name = name;
    fields.width = width;
    fields.height = height;
    std::vector<uint8_t> description = MakeImageDescription(fields);
    AddImageDescriptionAtom(description, atom, body);
    return description;
}

}  // namespace

std::vector<uint8_t> MakeH264ImageDescription(const H264StreamInfo& info, OSType codec, OSType manufacturer,
                                              std::string_view name) {
    return MakeDescription(codec, manufacturer, name, info.width, info.height, FourCC("avcC"),
                           BuildAVCCFromStreamInfo(info));
}

std::vector<uint8_t> MakeMPEG4ImageDescription(const MPEG4StreamInfo& info, OSType codec, OSType manufacturer,
                                               std::string_view name) {
    if (!(info.flags & MPEG4StreamInfo::kVideoObjectLayer)) return {};
    ByteWriter config;
    config.Bytes(info.visualObjectHeader)
        .BE32(0x100)
        .Bytes(info.layerHeader);  // a video object holds the layer
    const ElementaryStreamDescriptor stream{ElementaryStreamDescriptor::kVisual, config.Get()};
    return MakeDescription(codec, manufacturer, name, info.width, info.height, FourCC("esds"),
                           MakeElementaryStreamDescriptor(stream, 0));
}

std::vector<uint8_t> MakeVC1ImageDescription(const VC1StreamInfo& info, OSType codec, OSType manufacturer) {
    constexpr size_t kPrivateHeaderBytes = 8;  // start code, width and height
    if (!(info.flags & VC1StreamInfo::kSequenceHeader)) return {};
    const bool isAdvanced = info.profile == 2;
    ByteWriter strf;
    strf.LE32(kBitmapHeaderBytes).LE32(uint32_t(info.width)).LE32(uint32_t(info.height)).LE16(1).LE16(24);
    // The argument is evaluated after the codec is written: 20 bytes are there by then, so 20
    // zeros fill the header up to 40.
    strf.BE32(isAdvanced ? FourCC("WVC1") : FourCC("WMV3")).Zeros(kBitmapHeaderBytes - strf.GetSize());
    if (isAdvanced) {
        strf.U8(1).Bytes(info.sequenceHeader).Bytes(info.entryPoint);
    } else {
        // Width and height already stand in the bitmap header, so only what follows them is
        // appended.
        strf.Bytes(std::span(info.sequenceHeader).subspan(kPrivateHeaderBytes));
    }
    return MakeDescription(codec, manufacturer, {}, info.width, info.height, FourCC("strf"), strf.Get());
}

std::vector<uint8_t> MakeStrfImageDescription(std::span<const uint8_t> bitmapHeader, OSType manufacturer) {
    if (bitmapHeader.size() < kBitmapHeaderBytes) return {};
    ByteReader in(bitmapHeader);
    in.Skip(4);  // biSize
    const int32_t width = int32_t(in.LE32());
    // Widened to 64 bits before the sign is dropped, as the absolute value of -2^31 doesn't fit in
    // 32. A height of -480 is described as 480, while the atom keeps the header's bytes with the
    // sign.
    const int64_t height = int32_t(in.LE32());  // negative for pictures from the top down
    if (std::abs(height) > 0xFFFF) return {};
    in.Skip(4);  // biPlanes, biBitCount
    // The codec lies at byte 16, where the skips and reads above have led; any change to them
    // moves it. Big-endian keeps its four characters in file order. Bytes behind the first 40 go
    // into the atom as well.
    return MakeDescription(in.BE32(), manufacturer, {}, width, int32_t(std::abs(height)), FourCC("strf"),
                           bitmapHeader);
}
