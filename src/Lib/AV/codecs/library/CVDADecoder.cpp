/*
 * Decodes H.264 with a platform decoder that is asked for coded order, and restores display order
 * through queue_. The decoder opens at the first input that yields an avcC header. Decode parses
 * an input for its place in the order, sends it, then takes at most one picture from the queue; an
 * empty input drains the queue instead. last_ carries the latest picture from call to call, so
 * that it can stand in for a missing one.
 */
#include "Lib/AV/codecs/library/CVDADecoder.h"

#include "media/bitstream/H264AnnexB.h"
#include "media/bitstream/StartCodes.h"

#include <cstdio>

namespace av {
namespace {

// The low five bits are the NAL unit type: 0x65 gives 5, an IDR slice, while 0x67 gives 7, a
// parameter set. Partitions B and C (3 and 4) don't count, as they have no slice header. The unit
// must not be empty.
bool IsSlice(std::span<const uint8_t> unit) {
    const int type = unit[0] & 0x1F;
    return type == 1 || type == 2 || type == 5;
}

CodecFieldOrder GetFieldOrder(const H264StreamInfo& stream) {
    // The sequence header gives the default, and picture timing overrides it where pic_struct has
    // a known meaning. For interlaced pictures the first field is then determined separately in
    // either case.
    CodecFieldOrder order = {!stream.sps.frame_mbs_only_flag, true, 0};
    if (stream.flags & H264StreamInfo::kPictureTiming)
        order = GetH264FieldOrder(stream.pic_struct).value_or(order);
    if (order.interlaced) order.topFieldFirst = IsH264TopFieldFirst(stream);
    return order;
}

}  // namespace

OSStatus CheckHardwareDecodeSupport() {
    return platform::HasVideoDecodingHardware() ? noErr : kErrCodecOpen;
}

bool IsVDAAvailable(bool isHardwareRequired) {
    return platform::HasDecoder("h264") && (!isHardwareRequired || CheckHardwareDecodeSupport() == noErr);
}

OSStatus CVDADecoder::Start() {
    constexpr int32_t kMaxSize = 16384;
    if (!IsVDAAvailable(false)) return kErrCodecOpen;
    const int32_t width = GetDescription().width, height = GetDescription().height;
    if (!Describes({kCodecH264}, {kPicturePlanar420, kPicture2vuy}) || std::min(width, height) < 0 ||
        std::max(width, height) > kMaxSize)
        return kErrBadParameter;

    // Both sides are rounded up to whole macroblocks. 1920x1080 gives rows of 1920 bytes and 1088
    // lines, so 2088960 bytes of luma, with the second chroma plane at 2611200 and 3133440 bytes
    // in all. last_ points into black_ until a picture has been converted, so black_ must not be
    // resized after this.
    const ptrdiff_t rowBytes = (width + 15) & ~15, lumaSize = rowBytes * ((height + 15) & ~15);
    black_.resize(size_t(lumaSize * 3 / 2));
    FillBlackPixels(black_, kPicturePlanar420);
    const uint8_t* luma = black_.data();
    last_.planes = {luma, luma + lumaSize, luma + lumaSize * 5 / 4, rowBytes, rowBytes / 2, rowBytes / 2};
    last_.width = width;
    last_.height = height;
    return noErr;
}

void CVDADecoder::CreateDecoder(std::span<const uint8_t> input) {
    platform::CodecParameters parameters;
    parameters.codec = "h264";
    parameters.extradata = BuildAVCCFromAnnexB(input);
    // decoder_ stays null, and the next input that isn't empty tries again.
    if (parameters.extradata.empty()) return;

    const platform::VideoDecoderOptions options = {.codedOrder = true,
                                                   .hardware = CheckHardwareDecodeSupport() == noErr};
    std::fprintf(stderr, "*** using VDA decoder %s hardware acceleration\n",
                 options.hardware ? "WITH" : "WITHOUT");
    int32_t status = noErr;
    decoder_ = platform::OpenVideoDecoder(parameters, options, &status);
    if (!decoder_) std::fprintf(stderr, "*** VDADecoderCreate failed with %d\n", status);
}

// The first slice decides; a second field may follow it.
std::optional<H264ReorderQueue::Entry> CVDADecoder::ParseInput(std::span<const uint8_t> input) {
    NALUnitWalker units(input);
    std::optional<std::span<const uint8_t>> unit = units.Next();
    while (unit && !IsSlice(*unit)) unit = units.Next();
    // The head ends with the first slice, so the entry is made while stream_ still describes that
    // slice. The rest is parsed afterwards to bring stream_ up to date for the next input.
    const size_t headSize = unit ? size_t(unit->data() + unit->size() - input.data()) : input.size();
    ParseH264AccessUnit(input.first(headSize), stream_);

    std::optional<H264ReorderQueue::Entry> entry;
    if (const H264SliceHeader& slice = stream_.slice; unit && !stream_.isSecondField)
        entry = {GetInputNumber(), stream_.pictureOrderCount, slice.IsIDR() || slice.clearsReferences,
                 slice.IsReference(), GetFieldOrder(stream_)};
    ParseH264AccessUnit(input.subspan(headSize), stream_);
    return entry;
}

void CVDADecoder::Submit(std::span<const uint8_t> input) {
    std::optional<H264ReorderQueue::Entry> entry = ParseInput(input);
    decoder_->Send(platform::Packet(ConvertAnnexBToLengthPrefixed(input)));
    platform::VideoFrame frame;
    decoder_->Receive(frame);
    // An input without an entry, such as a lone second field, still had to reach the decoder. With
    // an entry, even an empty frame is queued, because its place in the order must be filled.
    if (!entry) return;
    entry->frame = std::move(frame);
    queue_.Add(std::move(*entry));
}

std::optional<DecodedPicture> CVDADecoder::Decode(std::span<const uint8_t> input, void*) {
    if (!decoder_ && !input.empty()) CreateDecoder(input);
    if (input.empty())
        queue_.Drain();
    else if (decoder_)
        Submit(input);

    if (const std::optional<H264ReorderQueue::Entry> entry = queue_.Take()) {
        // When there is nothing to convert, the previous picture is repeated, but with the field
        // order and input number of the missing one.
        last_ = converter_.Convert(entry->frame).value_or(last_);
        last_.fields = entry->fields;
        last_.input = entry->input;
    } else if (decoder_ || input.empty()) {
        // With a decoder, no entry means that the order isn't settled yet. Without one, an input
        // falls through and is answered with last_.
        return {};
    }
    return last_.width > 0 && last_.height > 0 ? std::optional(last_) : std::nullopt;
}

}  // namespace av
