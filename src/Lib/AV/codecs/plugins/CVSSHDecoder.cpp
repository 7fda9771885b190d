/*
 * Decodes H.264 through a library bound at run time. Each Decode feeds one access unit, or flushes
 * when the input is empty, then polls until planes appear or the library stops getting on. The
 * picture is described where the library keeps it, without a copy and without an input number, as
 * none goes in with the bytes. Start must have opened the decoder first.
 */
#include "Lib/AV/codecs/plugins/CVSSHDecoder.h"

#include "Lib/AV/codecs/CodecBundle.h"
#include "core/SystemInfo.h"

namespace av {
namespace {

struct EntryPoints {
    decltype(vssh_dec_open_ex)* open = nullptr;
    decltype(vssh_dec_feed_data)* feed = nullptr;
    decltype(vssh_dec_decode_frame)* decode = nullptr;
    decltype(vssh_dec_get_sps_info)* getSequence = nullptr;
    decltype(vssh_dec_flush)* flush = nullptr;
    decltype(vssh_dec_close)* close = nullptr;
    bool isLoaded = false;

    EntryPoints() {
        const CodecLibrary library = CodecLibrary::Private("libvsshdecsdk.dylib");
        // False as soon as one name is missing; the pointers may be used only when it is true.
        isLoaded = library.Bind("vssh_dec_open_ex", open) && library.Bind("vssh_dec_feed_data", feed) &&
                   library.Bind("vssh_dec_decode_frame", decode) &&
                   library.Bind("vssh_dec_get_sps_info", getSequence) &&
                   library.Bind("vssh_dec_flush", flush) && library.Bind("vssh_dec_close", close) &&
                   library.Has({"vssh_dec_open", "vssh_dec_feed_data_ex", "vssh_dec_put_nalu",
                                "vssh_decode_sps", "vssh_decode_pps", "vssh_decode_slice_hdr"});
    }
};

const EntryPoints& GetLibrary() {
    static const EntryPoints library;
    return library;
}

}  // namespace

OSStatus LoadVSSHLibrary() {
    return GetLibrary().isLoaded ? noErr : kErrNotFound;
}

CVSSHDecoder::~CVSSHDecoder() {
    if (decoder_) GetLibrary().close(decoder_);
}

OSStatus CVSSHDecoder::Start() {
    if (!Describes({kCodecH264}, {kPicturePlanar420}) || LoadVSSHLibrary() != noErr) return kErrBadParameter;
    const VSSHParameters parameters = {8, {}, GetCPUInfo().processors};
    const OSStatus status = GetLibrary().open(&decoder_, &parameters);
    // Success without a decoder counts as a failure, so Decode never runs on a null one.
    return status == noErr && !decoder_ ? kErrNoVideoDecoder : status;
}

std::optional<DecodedPicture> CVSSHDecoder::Decode(std::span<const uint8_t> input, void*) {
    const EntryPoints& library = GetLibrary();
    if (input.empty())
        library.flush(decoder_, 1);
    else
        library.feed(decoder_, input.data(), int32_t(input.size()), 0);

    VSSHPicture picture = {};
    // A result above 0 without planes means progress but no picture yet, so it asks again; 0 or
    // less ends the call empty-handed.
    while (!picture.planes[0])
        if (library.decode(decoder_, &picture) <= 0) return {};
    VSSHSequenceInfo sequence;
    library.getSequence(decoder_, &sequence);

    // Only a fallback for when GetH264FieldOrder has no answer: 1 means interlaced with the top
    // field first, 2 with the bottom field first, and other values mean progressive.
    const bool isFieldPair = picture.picStruct == 1 || picture.picStruct == 2;
    return DecodedPicture{
        .planes = {picture.planes[0], picture.planes[1], picture.planes[2], picture.lumaRowBytes,
                   picture.chromaRowBytes, picture.chromaRowBytes},
        .width = picture.width,
        .height = picture.height,
        .fields = GetH264FieldOrder(picture.picStruct)
                      .value_or(CodecFieldOrder{isFieldPair, picture.picStruct != 2, 0}),
    };
}

}  // namespace av
