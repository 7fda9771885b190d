/*
 * Runs the steps that video decoders share around their own Start and Decode. Opening stores the
 * description and starts the decoder; each frame call then counts the input, decodes, updates the
 * description from the picture and hands over plane pointers or packed rows.
 */
#include "Lib/AV/codecs/VideoBackEnd.h"

#include "Lib/AV/codecs/ByteSwap.h"

#include <algorithm>

namespace av {
namespace {

/// 1080 lines are coded as 1088, and many streams don't say that the last eight are filler.
int32_t GetShownHeight(int32_t height) {
    return height == 1088 ? 1080 : height;
}

}  // namespace

OSStatus VideoBackEnd::Open(const CodecDescription& description) {
    context_.description = description;
    // The description's height changes with each picture, so the height that the caller opened
    // with is kept here to limit packed rows.
    openedHeight_ = description.height;
    const OSStatus status = Start();
    isOpen_ = status == noErr;
    return status;
}

bool VideoBackEnd::Describes(std::initializer_list<OSType> kinds,
                             std::initializer_list<OSType> formats) const {
    return std::ranges::count(kinds, GetDescription().codecKind) &&
           std::ranges::count(formats, GetDescription().pictureFormat);
}

int32_t VideoBackEnd::ProcessFrame(std::span<const uint8_t> input, void* output) {
    // Draining before any input has come doesn't reach Decode.
    if (!isOpen_ || (input.empty() && inputCount_ == 0)) return 0;
    // Counted before decoding, so that GetInputNumber inside Decode already means this input, 0
    // for the first.
    if (!input.empty()) ++inputCount_;
    const std::optional<DecodedPicture> picture = Decode(input, output);
    if (!picture) return 0;

    CodecDescription& description = context_.description;
    description.width = picture->width;
    description.height = GetShownHeight(picture->height);
    description.fields = picture->fields;
    context_.pictureInput = picture->input;
    if (description.pictureFormat != kPicturePlanar420)
        return WritePacked(*picture, static_cast<uint8_t*>(output));
    *static_cast<CodecPicturePlanes*>(output) = picture->planes;
    return kCodecPlanarResult;
}

int32_t VideoBackEnd::GetPackedRows(int32_t height) const {
    const int32_t shown = GetShownHeight(height);
    // Opened with 720 lines, a picture of 1088 gives min(1080, 720) = 720 rows. An opened height
    // of 0 sets no limit.
    return openedHeight_ > 0 ? std::min(shown, openedHeight_) : shown;
}

int32_t VideoBackEnd::WritePacked(const DecodedPicture& picture, uint8_t* output) const {
    const int32_t rowBytes = std::max(GetDescription().rowBytes, 0), rows = GetPackedRows(picture.height);
    // Packed 4:2:2 holds two pixels in four bytes, so the width is made even and must fit the row:
    // 719 pixels with 1440 row bytes give 720, with 1002 row bytes 500.
    const int32_t width = std::min((picture.width + 1) & ~1, rowBytes / 4 * 2);
    if (picture.format == kPicturePlanar420) {
        ConvertPlanar420To2vuy(picture.planes, output, width, rows, rowBytes);
        // The conversion writes '2vuy'; 'yuvs' has the two bytes of each 16-bit unit the other way
        // round.
        for (int32_t row = 0; row < rows && GetDescription().pictureFormat == kPictureYuvs; ++row)
            SwapInt16SamplesInPlace({output + ptrdiff_t(row) * rowBytes, size_t(width) * 2});
    } else if (picture.planes.y != output) {
        // A decoder that has written straight into the caller's buffer needs no copy.
        CopyPlaneRows(picture.planes.y, output, size_t(width) * 2, rows, picture.planes.yRowBytes, rowBytes);
    }
    return rows * rowBytes;
}

std::optional<CodecFieldOrder> GetH264FieldOrder(int32_t picStruct) {
    // ITU-T H.264, table D-1
    static constexpr std::optional<CodecFieldOrder> kOrders[] = {
        {{0, 1, 0}}, {}, {}, {{1, 1, 0}}, {{1, 0, 0}}, {{0, 1, 1}}, {{0, 0, 1}}, {{0, 0, 2}}, {{0, 1, 4}}};
    // The cast turns a negative value into a huge one, so a single comparison covers both ends.
    return size_t(picStruct) < std::size(kOrders) ? kOrders[picStruct] : std::nullopt;
}

}  // namespace av
