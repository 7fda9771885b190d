/*
 * Keeps the buffers and headers of one picture in step from its first field to its output.
 * StorePicture takes the headers and obtains planes, PrepareOutput then works out crop and scale
 * and gets the output buffer, and after decoding come Convert, if the slices wrote no output,
 * PictureDecoded and Emit. The three layouts share one picture: decoded_ has the margins, visible_
 * points into the same memory, output_ describes the caller's buffer. Memory comes from the
 * emitter and goes back to it.
 */
#include "Lib/AV/mpegvideo/engine/MDFrameSlot.h"

#include "Lib/AV/mpegvideo/convert/MDBasicConverter.h"

#include <cstring>

namespace av {

namespace {

/// Crop edges count in pixels of the full-size picture, the excess in pixels of the output.
void CropCentred(double& first, double& last, int32_t excess, int32_t scale) {
    // A picture that is too small gives a negative excess and stays uncropped. An odd pixel goes
    // to the far side: an excess of 5 at scale 2 adds 4 to first and 6 to last.
    if (excess <= 0) return;
    first += excess / 2 * scale;
    last += (excess - excess / 2) * scale;
}

}  // namespace

MDFrameSlot::MDFrameSlot(MDEmitter& emitter, const MDFrameSlotSettings& settings)
    : emitter_(emitter), margins_(settings.margins) {
    visible_.format = settings.decodedFormat;
    visible_.width = settings.width;
    visible_.height = settings.height;
    visible_.pelAspectRatio = settings.pelAspectRatio;

    decoded_ = visible_;
    decoded_.width += margins_.left + margins_.right;
    decoded_.height += margins_.top + margins_.bottom;
    // The visible picture lies inside the decoded planes, so stepping down a line takes the row
    // length with margins, not its own width.
    visible_.planeRowLengths.fill(decoded_.GetRowLength(0));

    output_.format = settings.outputFormat;
    output_.width = settings.width;
    output_.height = settings.height;
    output_.pelAspectRatio = settings.pelAspectRatio;
    output_.outputMode = settings.outputMode;
    output_.isCropValid = settings.isCropValid;
    output_.rowLengthTo32 = settings.rowLengthTo32;
    SetCrop(settings.geometry);
}

MDFrameSlot::~MDFrameSlot() {
    ReturnOutputBuffer(false);
    ReturnPlanes();
}

// Null until planes are there, which callers use as a test for a picture to predict from. The left
// margin counts in whole 16-pixel steps, so 20 becomes 16. That is 16 bytes at two bytes per pixel
// pair and 8 bytes at one. A top margin of 4 is 2 rows in a plane with a rowShift of 1.
uint8_t* MDFrameSlot::GetOrigin(int plane, bool isBottomField) const {
    uint8_t* base = decoded_.planes[size_t(plane)];
    if (!planes_ || !base) return nullptr;
    const MDPlaneDescriptor descriptor = decoded_.GetPlane(plane);
    const int32_t column = (margins_.left & ~15) * descriptor.bytesPerPixelPair / 2;
    const int32_t row = (margins_.top >> descriptor.rowShift) + int32_t(isBottomField);
    return base + column + ptrdiff_t(row) * decoded_.GetPlaneRowBytes(plane);
}

// Does nothing if the slot still has planes, so a second field lands in the memory of the first.
// The emitter gets the slot itself and has to enter the addresses in the decoded layout before it
// returns, because the loop below reads them.
bool MDFrameSlot::AllocatePlanes() {
    if (planes_) return true;
    // Choices made for an earlier allocation must not carry over to this one.
    options_ = {};
    planes_ = emitter_.AllocatePlanes(*this, options_);
    if (!planes_) return false;
    for (int plane = 0; plane < decoded_.GetPlaneCount(); ++plane) {
        // Black in video range. Zeros in all planes would show as green.
        constexpr int kBlackLuma = 16, kNeutralChroma = 128;
        if (options_.fillBlack)
            std::memset(decoded_.planes[size_t(plane)], plane == 0 ? kBlackLuma : kNeutralChroma,
                        size_t(decoded_.GetPlaneSize(plane)));
        // Works only after planes_ is set, since GetOrigin gives null before that.
        visible_.planes[size_t(plane)] = GetOrigin(plane);
    }
    return true;
}

// Both sets of addresses are cleared along with the handle, so that GetOrigin and Convert can't
// reach memory that was given back.
void MDFrameSlot::ReturnPlanes() {
    if (planes_) emitter_.ReleasePlanes(*this, planes_);
    planes_ = nullptr;
    decoded_.planes = visible_.planes = {};
}

// May be called again without harm: the first call drops the buffer and clears the output
// addresses, and the next finds nothing to release.
void MDFrameSlot::ReturnOutputBuffer(bool wasOutput) {
    if (buffer_) emitter_.ReleaseOutputBuffer(buffer_, wasOutput);
    SetUserItem(nullptr);
}

// The headers in infos_ stay as well as the planes, so a reference picture that was already put
// out can still be predicted from and still tells its validity.
void MDFrameSlot::Recycle() {
    fieldsPresent_ = 0;
    userData_ = nullptr;
    ReturnOutputBuffer(false);
}

// Keeps the output addresses equal to those of the buffer. Null clears them, and a null first
// plane is what turns off Convert and output by the slices.
void MDFrameSlot::SetUserItem(TCounted<MDOTFBuffer> buffer) {
    buffer_ = std::move(buffer);
    for (int plane = 0; plane < 4; ++plane)
        output_.planes[size_t(plane)] = buffer_ ? buffer_->GetPlaneAddress(plane) : nullptr;
}

void MDFrameSlot::SetCrop(const MDOutputGeometry& geometry) {
    // Replaces only the geometry part of the layout; format, size and mode stay. As the crop
    // starts afresh here, margins added below don't pile up over repeated calls.
    static_cast<MDOutputGeometry&>(output_) = geometry;
    if (!options_.showsMargins) return;
    const int32_t scale = geometry.isHalfSize ? 2 : 1;
    output_.cropLeft += margins_.left * scale;
    output_.cropTop += margins_.top * scale;
    output_.cropRight += margins_.right * scale;
    output_.cropBottom += margins_.bottom * scale;
}

void MDFrameSlot::SetPelAspectRatio(double ratio) {
    decoded_.pelAspectRatio = visible_.pelAspectRatio = output_.pelAspectRatio = ratio;
}

bool MDFrameSlot::StorePicture(const MDPictureInfo& info, CBitstreamUserData* userData) {
    // Only at the start of a frame: before a second field the planes hold the first one.
    if (fieldsPresent_ == 0 && options_.isReturnedBetweenPictures) ReturnPlanes();

    const int32_t otherField = kMDFrame - info.structure;
    // The structures work as bits, top 1, bottom 2, frame 3, so the field missing beside a top
    // field is 3 - 1 = 2. A frame must be ruled out first, because its otherField is 0, which
    // equals an empty slot. A field of the same parity as the one present starts the frame anew.
    keepsBuffer_ = info.structure != kMDFrame && fieldsPresent_ == otherField;
    lastStored_ = info.structure;
    if (info.structure == kMDFrame) {
        infos_.fill(info);
        Info(kMDTopField).structure = kMDTopField;
        Info(kMDBottomField).structure = kMDBottomField;
        fieldsPresent_ = kMDFrame;
    } else {
        Info(info.structure) = info;
        MDPictureInfo& frame = Info(kMDFrame);
        // The frame keeps the header of its first field. It is a reference if either field is one,
        // and has only those validity bits that both fields have.
        if (keepsBuffer_) {
            frame.isReference |= info.isReference;
            frame.validity = GetInfo(otherField).validity & info.validity;
            fieldsPresent_ = kMDFrame;
        } else {
            frame = info;
            frame.structure = kMDFrame;
            frame.topFieldFirst = info.structure == kMDTopField;  // fields don't carry the flag
            fieldsPresent_ = info.structure;
        }
    }

    // User data of the second field is added to that of the first, so Emit hands out one object
    // for the frame.
    if (userData && userData_)
        userData_->Append(*userData);
    else if (userData)
        userData_ = userData;
    return AllocatePlanes();
}

// Damage in the second field leaves the bits of the first alone. The frame is then worked out
// again from both, and with one field present it has none; StorePicture sets it when the other
// field arrives.
void MDFrameSlot::ClearValidity(uint8_t bits) {
    for (int32_t field : {kMDTopField, kMDBottomField})
        if (lastStored_ & field) Info(field).validity &= uint8_t(~bits);
    Info(kMDFrame).validity =
        HasBothFields() ? GetInfo(kMDTopField).validity & GetInfo(kMDBottomField).validity : 0;
}

void MDFrameSlot::ClearAllValidity() {
    for (MDPictureInfo& info : infos_) info.validity = 0;
}

void MDFrameSlot::PrepareOutput(int32_t outputFormat, const MDOutputGeometry& geometry,
                                const MDOutputMode& mode) {
    // The first field already fixed the layout and wrote its lines to this buffer.
    if (keepsBuffer_) return;
    ReturnOutputBuffer(false);
    SetCrop(geometry);
    output_.outputMode = mode;
    output_.format = outputFormat ? MDPixelFormat(outputFormat) : kMDFormatPacked422;

    const MDPlaneLayout& source = GetSourceLayout();
    // Convert overwrote this ratio for the previous picture, and HasConvertedOutput needs it above
    // zero.
    output_.pelAspectRatio = source.pelAspectRatio;
    const int32_t rowLength = output_.GetRowLength(0), rows = output_.GetRows(0);
    const auto visibleWidth = [&] {
        const double scale = output_.isHalfSize ? 0.5 : 1;
        const int32_t aligned = source.GetAlignedWidth();
        return int32_t((aligned >> int(output_.isHalfSize)) -
                       (output_.cropLeft + output_.cropRight + aligned - source.width) * scale);
    };
    // Both lambdas read isHalfSize and the crop at the time of the call, so they give new sizes
    // once the picture is halved. A height of 1080, aligned to 1088 and uncropped, gives 1088 - 8
    // = 1080, or 544 - 4 = 540 when halved.
    const auto visibleHeight = [&] {
        const double scale = output_.isHalfSize ? 0.5 : 1;
        const int32_t aligned = source.GetAlignedHeight();
        return int32_t((aligned >> int(output_.isHalfSize)) -
                       (output_.cropTop + output_.cropBottom + aligned - source.height) * scale);
    };
    // A picture that its rows can't hold is halved, and then cut on both sides.
    if (visibleWidth() > rowLength || visibleHeight() > rows) output_.isHalfSize = true;
    // A width of 1920 for rows of 720 is halved to 960. The excess of 240 then adds 120 * 2 = 240
    // to each crop edge, which leaves 960 - 480 / 2 = 720.
    const int32_t scale = output_.isHalfSize ? 2 : 1;
    CropCentred(output_.cropLeft, output_.cropRight, visibleWidth() - rowLength, scale);
    CropCentred(output_.cropTop, output_.cropBottom, visibleHeight() - rows, scale);

    // The emitter gets the finished layout, so this comes last. Without a format the output
    // addresses stay null and only the decoded planes are handed out.
    if (outputFormat) SetUserItem(emitter_.CreateOutputBuffer(output_, externalRef_));
}

MDPlaneLayout MDFrameSlot::GetCroppedSource() const {
    MDPlaneLayout source = GetSourceLayout();
    source.cropLeft = output_.cropLeft;
    source.cropTop = output_.cropTop;
    source.cropRight = output_.cropRight;
    source.cropBottom = output_.cropBottom;
    source.isCropValid = false;
    return source;
}

void MDFrameSlot::Convert(bool isProgressive) {
    if (!planes_ || !output_.planes[0]) return;
    output_.isCropValid = true;
    // A copy, so that the mode changes below hold for this conversion only.
    MDPlaneLayout destination = output_;
    // A picture looks the same whether the slice kernels wrote it or it is converted here.
    if (output_.format == kMDFormatPacked422 ||
        (output_.format == kMDFormatPlanar420 && visible_.format == output_.format))
        destination.outputMode.smallKind =
            output_.outputMode.BlendsWhileDecoding(output_.width, output_.height) ? 3 : 1;
    if (isProgressive || GetInfo().progressiveFrame) destination.outputMode = {};  // nothing to blend
    // Whole macroblocks, as the slice kernels write them; the crop in the output layout says what is seen.
    MDPlaneLayout source = visible_;
    source.width = source.GetAlignedWidth();
    source.height = source.GetAlignedHeight();
    source.cropLeft = source.cropRight = output_.GetRemovedColumns();
    source.cropTop = source.cropBottom = output_.GetRemovedRows();
    // If the ratio isn't above zero, HasConvertedOutput is false and the decoded planes are handed
    // out instead of the buffer.
    output_.pelAspectRatio = MDBasicConverter::Convert(source, destination);
}

void MDFrameSlot::PictureDecoded(bool isProgressive) {
    const MDPlaneLayout source = HasConvertedOutput() ? output_ : GetCroppedSource();
    // The emitter works with this second reference; if it holds another buffer after the call,
    // SetUserItem takes that one over together with its addresses.
    TCounted<MDOTFBuffer> buffer = buffer_;
    const bool keepsPlanes =
        emitter_.PictureDecoded({source, output_, buffer, GetInfo(), externalRef_,
                                 isProgressive || GetInfo().progressiveFrame, isProgressive},
                                planes_);
    // Planes of a reference picture must stay, since later pictures are predicted from them.
    if (!keepsPlanes && !GetInfo().isReference && options_.isReturnedBetweenPictures) ReturnPlanes();
    if (buffer != buffer_) SetUserItem(std::move(buffer));
}

// User data goes out ahead of its picture. A picture that isn't shown only gives its buffer back,
// marked as not output.
void MDFrameSlot::Emit(bool isShown, bool isProgressive) {
    if (isShown) {
        if (userData_) emitter_.PictureUserData(*userData_);
        emitter_.OutputPicture({HasConvertedOutput() ? output_ : GetSourceLayout(), output_, buffer_,
                                GetInfo(), externalRef_, isProgressive || GetInfo().progressiveFrame,
                                isProgressive});
    }
    ReturnOutputBuffer(isShown);
}

}  // namespace av
