/*
 * Turns a picture's headers and planes into the context that the slice kernels work from, runs a
 * kernel on one slice, and translates its status into macroblock addresses. SetUpPicture comes
 * first, since running and painting both rely on the sizes and the mode it sets. The mode tells
 * whether the kernels write the packed output themselves, and painting does nothing where they
 * don't. RunSliceJob changes only its job, not the context, and its outcome is all that
 * FillAfterSlice needs to know what to paint.
 */
#include "Lib/AV/mpegvideo/engine/MDSlices.h"

#include <algorithm>
#include <cstring>

namespace av {

namespace {

/// The kernels write whole macroblocks; a caller may have asked for less.
bool HoldsWindow(const MDPicturePlanes& planes, const MDPictureContext& context) {
    const int shift = planes.isHalfSize ? 1 : 0;
    // Cropping takes the same amount off both sides. A width of 45 macroblocks with cropLeft 16
    // needs 720 - 32 = 688 pixels, or 344 at half size. A height of 1080 needs 68 * 16 = 1088
    // lines.
    return planes.outputRowLength >= (context.macroblockWidth * 16 - 2 * planes.cropLeft) >> shift &&
           planes.outputRows >= (context.visibleRows * 16 - 2 * planes.cropTop) >> shift;
}

bool CanKernelsWrite(const MDPictureContext& context, bool isBlended) {
    const MDPicturePlanes& planes = context.planes;
    if (!planes.output || context.chromaFormat == kMDFormatPlanar444 || !HoldsWindow(planes, context))
        return false;
    // A field picture is written directly only at full size, without blending and without rows
    // cropped at the top.
    return context.IsFramePicture() || (!planes.isHalfSize && !isBlended && planes.cropTop == 0);
}

void ChooseMode(MDPictureContext& context, const MDSequenceHeader& sequence, MDOutputMode outputMode) {
    const MDPicturePlanes& planes = context.planes;
    const int32_t kind = outputMode.KindFor(sequence.width, sequence.height);
    const bool isBlended = !sequence.progressiveSequence &&
                           outputMode.BlendsWhileDecoding(sequence.width, sequence.height) &&
                           !planes.isHalfSize;
    if (!CanKernelsWrite(context, isBlended)) return;

    context.mode = planes.isHalfSize ? kMDPackedHalf : isBlended ? kMDPackedBlended : kMDPacked;
    constexpr int32_t kFullBlend = 4;       // every macroblock with any detail
    constexpr double kMaxActivity = 65504;  // four times eight coefficients of 2047
    const bool isFull = kind == kFullBlend;
    context.blendThreshold = isFull ? 0 : int32_t(outputMode.threshold * kMaxActivity);
    // Weights from 0 to 1 give factors from 1 down to 0.25; 0.5 gives (0.5 * 3 + 1) * 0.25 =
    // 0.625. Full blending counts as weight 0 and gets 1.
    context.blendFactor = float(((1 - (isFull ? 0 : outputMode.weight)) * 3 + 1) * 0.25);
}

/// Paints macroblocks black.
void FillMissing(const MDPictureContext& context, int32_t first, int32_t end) {
    const MDPicturePlanes& planes = context.planes;
    if (!context.IsFramePicture() || context.mode == kMDNoOutput) return;
    const int32_t unit = planes.isHalfSize ? 8 : 16;  // pixels and lines of a macroblock in the output
    const int32_t cropColumns = planes.cropLeft / 16, cropRows = planes.cropTop / 16;
    constexpr uint8_t kBlack[4] = {0x80, 0x10, 0x80, 0x10};
    // Sixteen pixels of two bytes each; at half size only the first 16 bytes are copied.
    uint8_t line[32];
    for (size_t i = 0; i < sizeof line; ++i) line[i] = kBlack[i % 4];

    for (int32_t address = std::max(first, 0); address < end; ++address) {
        const int32_t row = address / context.macroblockWidth, column = address % context.macroblockWidth;
        // Addresses in cropped rows and columns, or below the visible rows, have no place in the
        // output.
        if (row < cropRows || row >= context.visibleRows - cropRows || column < cropColumns ||
            column >= context.macroblockWidth - cropColumns)
            continue;
        uint8_t* place =
            planes.output + (row - cropRows) * unit * planes.outputPitch + (column - cropColumns) * unit * 2;
        for (int32_t i = 0; i < unit; ++i, place += planes.outputPitch)
            std::memcpy(place, line, size_t(unit) * 2);
    }
}

}  // namespace

// The context keeps pointers to the kernels and to the sequence's matrices, so both must outlive
// it and the matrices must not change while slices run.
MDPictureContext SetUpPicture(const MDPictureHeader& picture, const MDPicturePlanes& planes,
                              const MDOutputMode& outputMode, const MDSliceKernels& kernels) {
    const MDSequenceHeader& sequence = picture.GetSequence();
    MDPictureContext context;
    context.planes = planes;
    context.kernels = &kernels;
    context.matrices = &sequence.scanMatrices[picture.alternateScan];
    context.pictureCodingType = picture.codingType;
    context.pictureStructure = picture.structure;
    context.chromaFormat = sequence.chromaFormat;
    context.fCode = picture.fCode;
    context.fullPelVector = picture.fullPelVector;
    context.intraDCPrecision = picture.intraDCPrecision;
    context.isMPEG2 = sequence.isMPEG2;
    context.framePredFrameDCT = picture.framePredFrameDCT;
    context.concealmentMotionVectors = picture.concealmentMotionVectors;
    context.qScaleType = picture.qScaleType;
    context.intraVLCFormat = picture.intraVLCFormat;
    context.alternateScan = picture.alternateScan;
    context.topFieldFirst = picture.topFieldFirst;

    context.macroblockWidth = (sequence.width + 15) / 16;
    context.visibleRows = (sequence.height + 15) / 16;
    // Interlaced sequences round up to pairs of macroblock rows, so that each field has whole
    // ones: a height of 720 has 45 visible rows but 46 coded ones.
    context.macroblockHeight =
        sequence.progressiveSequence ? context.visibleRows : (sequence.height + 31) / 32 * 2;
    context.macroblockCount = context.macroblockWidth * context.GetPictureRows();
    // Comes last, because it reads the sizes, structure and chroma format set above.
    ChooseMode(context, sequence, outputMode);
    return context;
}

MDSliceOutcome RunSliceJob(const MDPictureContext& context, MDSliceJob& job) {
    const MDSliceKernel kernel = context.isMPEG2 ? context.kernels->mpeg2 : context.kernels->mpeg1;
    const MDSliceStatus status = kernel(context, job);
    const int32_t address = status & kMDSliceEmpty ? 0 : int32_t(status & ~kMDSliceEnded);
    if (status & kMDSliceEnded) return {-1, address};
    // An error without an address counts from the start of the slice's row: row 3 with 45
    // macroblocks in a row gives 90. Error and end are then the same address, so filling goes on
    // from there.
    const int32_t stop = address != 0 ? address : (job.verticalPosition - 1) * context.macroblockWidth;
    return {stop, stop};
}

void FillAfterSlice(const MDPictureContext& context, MDSliceOutcome slice, int32_t next) {
    // -1 stands for a slice without an error and also for no slice so far; neither leaves anything
    // to paint.
    if (slice.errorAddress >= 0) FillMissing(context, slice.errorAddress, next);
}

}  // namespace av
