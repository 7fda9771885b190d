// The slice and macroblock layers of both standards.
#include "Lib/AV/mpegvideo/kernels/MDBlockDecoder.h"
#include "Lib/AV/mpegvideo/kernels/MDCodeTables.h"
#include "Lib/AV/mpegvideo/kernels/MDPackedOutput.h"
#include "Lib/AV/mpegvideo/kernels/MDPrediction.h"
#include "Lib/AV/mpegvideo/kernels/MDSliceKernels.h"
#include "Lib/AV/mpegvideo/records/MDScanTables.h"

namespace av {

namespace {

/// How the vectors of a macroblock are meant.
enum class Motion {
    Frame,      // one for the whole frame macroblock
    Field,      // one for each field of a frame macroblock, or one for a field macroblock
    HalfField,  // one for the upper and one for the lower half of a field macroblock
    DualPrime,  // one, and a small difference to get others from
};

constexpr size_t kForward = 0, kBackward = 1;
constexpr size_t kX = 0, kY = 1;

// Decodes one slice and keeps what carries over between its macroblocks: the vectors that the next
// ones are coded against, the directions a skipped one repeats, the quantiser scale and the DC
// values in blocks_. For each coded macroblock Decode finds the address, predicts the skipped ones
// before it, and has DecodeCoded read the header, predict, add the blocks and write the output. An
// object serves a single slice, so none of this passes from one slice to another.
template <bool isMPEG2>
class SliceDecoder {
public:
    SliceDecoder(const MDPictureContext& context, MDSliceJob& slice)
        : context_(context),
          slice_(slice),
          bits_(slice),
          blocks_(context),
          predictor_(context),
          writer_(context),
          blend_(context),
          isBlended_(context.mode == kMDPackedBlended),
          isKept_(context.pictureCodingType != kMDBidirectional || context.mode == kMDNoOutput || isBlended_),
          isFrame_(context.IsFramePicture()),
          lineStep_(isFrame_ ? 1 : 2),
          blockCount_(context.chromaFormat == kMDFormatPlanar420   ? 6
                      : context.chromaFormat == kMDFormatPlanar422 ? 8
                                                                   : 12) {
        blocks_.SetQuantiserScale(slice.quantiserScale);
    }

    MDSliceStatus Decode() {
        if (slice_.verticalPosition > context_.GetPictureRows()) return kMDSliceEmpty;
        // Vertical positions start at 1, and the first increment counts from the macroblock before
        // the row: position 3 at 45 macroblocks a row gives 89, so that an increment of 1 leads to
        // 90.
        const int32_t before = (slice_.verticalPosition - 1) * context_.macroblockWidth - 1;
        next_ = before + 1;
        MDSliceStatus status = kMDSliceEmpty;
        for (int32_t previous = before;;) {
            bits_.Refill();
            // 23 zero bits are how a start code begins, and no macroblock does, so the slice ends
            // here and the caller learns at which bit.
            if (bits_.Peek(23) == 0) {
                slice_.bitPosition = bits_.GetPosition();
                return status | kMDSliceEnded;
            }
            const int32_t address = previous + ReadAddressIncrement();
            // The address stays at the previous one when ReadAddressIncrement finds no valid code.
            // What was decoded up to here still counts: status holds one past the last macroblock,
            // or kMDSliceEmpty when there was none.
            if (address == previous || address >= context_.macroblockCount) return status;
            // The first increment places the slice, and what it passes isn't treated as skipped:
            // from 89 an increment of 5 starts decoding at 94, and 90 to 93 are left alone.
            if (status == kMDSliceEmpty) next_ = address;
            for (; next_ < address; ++next_)
                if (!DecodeSkipped()) return MDSliceStatus(next_);
            // MPEG-1 counts a macroblock before its blocks.
            switch (DecodeCoded()) {
                case Result::BadHeader:
                    return MDSliceStatus(next_);
                case Result::BadBlock:
                    return MDSliceStatus(isMPEG2 ? next_ : next_ + 1);
                case Result::Good:
                    break;
            }
            status = MDSliceStatus(++next_);
            previous = address;
        }
    }

private:
    enum class Result { Good, BadHeader, BadBlock };

    /// 0 when there's no such code, or one beyond the picture.
    int32_t ReadAddressIncrement() {
        // Each escape adds 33: two of them and a code of 5 make 71. The bound stops a run of
        // escapes that leads past the picture, while stuffing is passed over without being
        // counted.
        for (int32_t escaped = 0; escaped < context_.macroblockCount;) {
            bits_.Refill();
            const MDCode code = MDAddressIncrements[bits_.Peek(11)];
            bits_.Skip(code.length);
            if (code.length == 0) return 0;
            if (code.value == kMDEscape)
                escaped += 33;
            else if (code.value != kMDStuffing)
                return escaped + code.value;
        }
        return 0;
    }

    void Locate() {
        if (next_ < rowStart_ || next_ >= rowStart_ + context_.macroblockWidth) {
            row_ = next_ / context_.macroblockWidth;
            rowStart_ = row_ * context_.macroblockWidth;
        }
        const int32_t column = next_ - rowStart_;
        const MDPicturePlanes& planes = context_.planes;
        const int chromaWidth = context_.chromaFormat == kMDFormatPlanar444 ? 16 : 8;
        lumaOffset_ = column * 16 + ptrdiff_t(row_) * 16 * lineStep_ * planes.lumaPitch;
        chromaOffset_ =
            column * chromaWidth + ptrdiff_t(row_) * GetChromaLines(16) * lineStep_ * planes.chromaPitch;
        // The offsets above are needed in any case to find the references. When nothing is kept,
        // to_ stays on scratch_ at a pitch of 16, and each macroblock overwrites the one before,
        // which is in the output by then.
        if (!isKept_) return;
        to_.lumaPitch = lineStep_ * planes.lumaPitch;
        to_.chromaPitch = lineStep_ * planes.chromaPitch;
        const bool isBottom = context_.pictureStructure == kMDBottomField;
        to_.first = {planes.current[0] + lumaOffset_ + (isBottom ? planes.lumaPitch : 0),
                     planes.current[1] + chromaOffset_ + (isBottom ? planes.chromaPitch : 0),
                     planes.current[2] + chromaOffset_ + (isBottom ? planes.chromaPitch : 0)};
    }

    int GetChromaLines(int lines) const {
        return context_.chromaFormat == kMDFormatPlanar420 ? lines / 2 : lines;
    }

    // ---- Vectors ----

    void ResetVectors() { vectors_ = {}; }

    bool ReadVectorComponent(size_t vector, size_t direction, size_t axis) {
        const MDCode code = MDMotionCodes[bits_.Peek(10)];
        if (code.length == 0) return false;
        bits_.Skip(code.length);
        // fCode has to be at least 1 here, as the number of extra bits is one less.
        const int bits = context_.fCode[direction][axis] - 1;
        int32_t delta = code.value;
        if (delta != 0) {
            const bool isNegative = bits_.GetFlag();
            // With 2 extra bits, a code of 4 followed by 2 means 3 * 4 + 2 + 1 = 15. A zero code
            // has neither a sign nor extra bits.
            if (bits != 0) delta = ((delta - 1) << bits) + int32_t(bits_.Get(bits)) + 1;
            if (isNegative) delta = -delta;
        }
        // Vertical field vectors of frame pictures are kept in frame lines; full-pel vectors in half samples.
        const bool isDoubled =
            isMPEG2 ? axis == kY && isFrame_ && motion_ != Motion::Frame : context_.fullPelVector[direction];
        int32_t& component = vectors_[vector][direction][axis];
        const int unused = 32 - (5 + bits);
        // The sum wraps into 5 + bits signed bits by pushing the unused ones out at the top:
        // without extra bits the range is -16 to 15, so 14 plus 5 becomes -13. A doubled component
        // is halved before and doubled after, so that the wrap works in the units of the code.
        const int32_t wrapped = int32_t(uint32_t((component >> isDoubled) + delta) << unused) >> unused;
        component = wrapped * (isDoubled ? 2 : 1);
        // A 0 means no difference, 1 then 0 means 1, and 1 then 1 means -1. It has to be read
        // here, as it follows its own component in the stream.
        if (motion_ == Motion::DualPrime) difference_[axis] = bits_.GetFlag() ? 1 - 2 * bits_.GetFlag() : 0;
        return true;
    }

    bool ReadVectors(size_t direction) {
        const bool hasTwo = motion_ == Motion::HalfField || (motion_ == Motion::Field && isFrame_);
        const bool selectsField = motion_ == Motion::Field || motion_ == Motion::HalfField;
        for (size_t vector = 0; vector <= size_t(hasTwo); ++vector) {
            bits_.Refill();
            if (selectsField) fieldSelect_[vector][direction] = bits_.GetFlag();
            if (!ReadVectorComponent(vector, direction, kX) || !ReadVectorComponent(vector, direction, kY))
                return false;
        }
        // A single vector also becomes the second, because the next macroblock may code two and
        // takes each as its starting value.
        if (!hasTwo) vectors_[1][direction] = vectors_[0][direction];
        return true;
    }

    // ---- Prediction ----

    const MDReferencePlanes& GetReference(size_t direction) const {
        return direction == kForward ? context_.planes.forward : context_.planes.backward;
    }

    /// One field of a reference; in field pictures from a line of the macroblock on.
    MDReference GetField(size_t direction, bool isBottom, int line = 0) const {
        const MDPicturePlanes& planes = context_.planes;
        const ptrdiff_t lumaPitch = 2 * planes.lumaPitch, chromaPitch = 2 * planes.chromaPitch;
        const MDReferencePlanes& reference = GetReference(direction);
        return {isBottom ? reference.bottom : reference.top, lumaOffset_ + line * lumaPitch,
                chromaOffset_ + GetChromaLines(line) * chromaPitch, lumaPitch, chromaPitch};
    }

    /// The lines of one field of a frame macroblock.
    MDMacroblockPlanes GetFieldLines(bool isBottom) const {
        MDMacroblockPlanes lines = {to_.first, 2 * to_.lumaPitch, 2 * to_.chromaPitch};
        if (isBottom) lines = SkipLines(lines, to_.lumaPitch, to_.chromaPitch);
        return lines;
    }
    static MDMacroblockPlanes SkipLines(MDMacroblockPlanes planes, ptrdiff_t luma, ptrdiff_t chroma) {
        planes.first[0] += luma;
        planes.first[1] += chroma;
        planes.first[2] += chroma;
        return planes;
    }

    MDVector GetVector(size_t vector, size_t direction) const {
        return {vectors_[vector][direction][kX], vectors_[vector][direction][kY]};
    }

    /// Both directions into the same lines; `reference` and `vector` are asked for each.
    template <class Reference, class Vector>
    void PredictLines(const MDMacroblockPlanes& to, int lines, Reference reference, Vector vector) {
        // Predict's last argument is the result so far, so backward samples are averaged just
        // where forward ones were written. If forward was refused, backward overwrites; if nothing
        // was predicted, zeros keep samples of an earlier macroblock from showing through.
        bool isPredicted = false;
        for (size_t direction : {kForward, kBackward})
            if (directions_ & (direction == kForward ? kMDMotionForward : kMDMotionBackward))
                isPredicted |=
                    predictor_.Predict(reference(direction), vector(direction), to, lines, isPredicted);
        if (!isPredicted) predictor_.Clear(to, lines);
    }

    void Predict() {
        const MDPicturePlanes& planes = context_.planes;
        switch (motion_) {
            case Motion::Frame:
                PredictLines(
                    to_, 16,
                    [&](size_t direction) {
                        // The top field begins at the first line of the frame, so its pointers
                        // with the frame's own pitch reach the lines of both fields.
                        return MDReference{GetReference(direction).top, lumaOffset_, chromaOffset_,
                                           planes.lumaPitch, planes.chromaPitch};
                    },
                    [&](size_t direction) { return GetVector(0, direction); });
                break;
            case Motion::Field:
                if (isFrame_) {
                    for (size_t field : {0, 1}) {
                        PredictLines(
                            GetFieldLines(field != 0), 8,
                            [&](size_t direction) {
                                return GetField(direction, fieldSelect_[field][direction]);
                            },
                            [&](size_t direction) {
                                const MDVector vector = GetVector(field, direction);
                                // ReadVectorComponent keeps these in frame lines; a stored 16 is 8
                                // in half lines of the field.
                                return MDVector{vector.x, vector.y >> 1};
                            });
                    }
                } else {
                    PredictLines(
                        to_, 16,
                        [&](size_t direction) { return GetField(direction, fieldSelect_[0][direction]); },
                        [&](size_t direction) { return GetVector(0, direction); });
                }
                break;
            case Motion::HalfField:
                for (int half : {0, 1}) {
                    PredictLines(
                        SkipLines(to_, 8 * half * to_.lumaPitch, GetChromaLines(8 * half) * to_.chromaPitch),
                        8,
                        [&](size_t direction) {
                            return GetField(direction, fieldSelect_[size_t(half)][direction], 8 * half);
                        },
                        [&](size_t direction) { return GetVector(size_t(half), direction); });
                }
                break;
            case Motion::DualPrime:
                if (isFrame_) {
                    // The field that is shown between two others lies at a third of the way.
                    PredictDualPrime(GetFieldLines(false), 8, false, context_.topFieldFirst ? 1 : 3);
                    PredictDualPrime(GetFieldLines(true), 8, true, context_.topFieldFirst ? 3 : 1);
                } else {
                    PredictDualPrime(to_, 16, context_.pictureStructure == kMDBottomField, 1);
                }
                break;
        }
    }

    /// From the field of the same parity, and from the other one with a vector of `distance` halves.
    void PredictDualPrime(const MDMacroblockPlanes& to, int lines, bool isBottom, int distance) {
        MDVector vector = GetVector(0, kForward);
        if (isFrame_) vector.y >>= 1;
        // Halves round away from zero: at a distance of 1, 3 becomes 2 and -3 becomes -2; at a
        // distance of 3 they become 5 and -5.
        const auto scale = [&](int32_t component) { return (component * distance + (component > 0)) >> 1; };
        // The other field's lines lie half a line off, which the last term makes up for: 1 for a
        // bottom field, -1 for a top one.
        const MDVector other = {scale(vector.x) + difference_[kX],
                                scale(vector.y) + difference_[kY] + (isBottom ? 1 : -1)};
        const bool isPredicted = predictor_.Predict(GetField(kForward, isBottom), vector, to, lines, false);
        if (!predictor_.Predict(GetField(kForward, !isBottom), other, to, lines, isPredicted) && !isPredicted)
            predictor_.Clear(to, lines);
    }

    /// Without vectors of its own: a field picture then looks at the fields of its own parity.
    void PredictPlainly() {
        // Vectors are used as they stand: in P pictures the callers clear them first, while a
        // skipped macroblock of a B picture goes on with those of the one before.
        motion_ = isFrame_ ? Motion::Frame : Motion::Field;
        fieldSelect_[0].fill(context_.pictureStructure == kMDBottomField);
        Predict();
    }

    // ---- Macroblocks ----

    bool DecodeSkipped() {
        if (context_.pictureCodingType == kMDIntra) return false;
        if (context_.pictureCodingType == kMDPredicted) {
            ResetVectors();
            directions_ = kMDMotionForward;
        } else if (directions_ == 0) {
            return false;  // behind an intra macroblock
        }
        Locate();
        PredictPlainly();
        if (isBlended_) {
            blend_.Begin();
            DecodeBlocks(0);
        }
        WriteOutput();
        return true;
    }

    /// The types that follow macroblock_type. False: a forbidden one.
    bool ReadMotionType(int type) {
        motion_ = isFrame_ ? Motion::Frame : Motion::Field;
        const bool hasMotion = type & (kMDMotionForward | kMDMotionBackward);
        if (!isMPEG2 || !hasMotion || (isFrame_ && context_.framePredFrameDCT)) return true;
        constexpr Motion kFrameMotions[] = {{}, Motion::Field, Motion::Frame, Motion::DualPrime};
        constexpr Motion kFieldMotions[] = {{}, Motion::Field, Motion::HalfField, Motion::DualPrime};
        const uint32_t code = bits_.Get(2);
        motion_ = isFrame_ ? kFrameMotions[code] : kFieldMotions[code];
        return code != 0;
    }

    /// Bit 0 belongs to the last block; -1: no such code.
    int32_t ReadBlockPattern() {
        bits_.Refill();
        const MDCode code = MDBlockPatterns[bits_.Peek(9)];
        if (code.length == 0 || (code.value == 0 && blockCount_ == 6)) return -1;
        bits_.Skip(code.length);
        const int more = blockCount_ - 6;
        // The first six blocks come from the table, the rest as plain bits below them: in 4:2:2,
        // 60 followed by the bits 01 gives 60 * 4 + 1 = 241.
        return more == 0 ? code.value : code.value << more | int32_t(bits_.Get(more));
    }

    Result DecodeCoded() {
        bits_.Refill();
        const MDCode type = MDMacroblockTypes[size_t(context_.pictureCodingType - 1)][bits_.Peek(6)];
        if (type.length == 0) return Result::BadHeader;
        bits_.Skip(type.length);
        if (!ReadMotionType(type.value)) return Result::BadHeader;
        const bool isIntra = type.value & kMDIntraMacroblock;
        const bool hasPattern = type.value & kMDHasPattern;
        // GetFlag comes last in the chain because the bit is in the stream just when all the rest
        // holds; reading it otherwise would shift every later code by one.
        isFieldDCT_ =
            isMPEG2 && isFrame_ && !context_.framePredFrameDCT && (isIntra || hasPattern) && bits_.GetFlag();
        if (type.value & kMDHasQuantiser) {
            const int32_t scale = kMDQuantiserScales[context_.qScaleType][bits_.Get(5)];
            if (scale == 0) return Result::BadHeader;
            blocks_.SetQuantiserScale(scale);
        }

        const bool hasConcealment = isIntra && context_.concealmentMotionVectors;
        if ((type.value & kMDMotionForward || hasConcealment) && !ReadVectors(kForward))
            return Result::BadHeader;
        if (type.value & kMDMotionBackward && !ReadVectors(kBackward)) return Result::BadHeader;
        // Concealment vectors are followed by a marker bit. They aren't used to predict, but stay
        // as starting values for the next vectors, while an intra macroblock without them sets
        // those to zero.
        if (hasConcealment)
            bits_.Skip(1);
        else if (isIntra)
            ResetVectors();

        const int32_t pattern = hasPattern ? ReadBlockPattern() : 0;
        if (pattern < 0) return Result::BadHeader;
        // Until here nothing of the macroblock is written, so a bad header leaves its samples
        // alone. Prediction, blocks and output all rely on the places that Locate sets.
        Locate();
        directions_ = type.value & (kMDMotionForward | kMDMotionBackward);
        blend_.Begin();
        if (isIntra) {
            // DC values carry over between intra macroblocks that follow each other directly.
            // After one at 100, afterIntra_ is 101; if 101 is skipped or predicted, an intra one
            // at 102 differs from it and the values are reset. The initial -1 resets them for the
            // first.
            if (next_ != afterIntra_) blocks_.ResetDC();
            afterIntra_ = next_ + 1;
        } else if (directions_ == 0) {  // in P pictures alone
            ResetVectors();
            directions_ = kMDMotionForward;
            PredictPlainly();
        } else {
            Predict();
        }
        if (!(isIntra ? DecodeIntraBlocks() : DecodeBlocks(pattern))) return Result::BadBlock;
        if (slice_.brightnessMap) MarkBrightness();
        WriteOutput();
        return Result::Good;
    }

    void WriteOutput() {
        if (context_.mode == kMDNoOutput) return;
        const int32_t column = next_ - rowStart_;
        // Both ways need all blocks in place. The blended one reads the planes and not to_, which
        // works because isKept_ is set in this mode.
        if (isBlended_ && blend_.IsBlended(isFieldDCT_))
            MDWriteBlendedOutput(context_, row_, column);
        else
            writer_.Write(to_, row_, column);
    }

    /// A field's macroblock covers two of the frame.
    void MarkBrightness() {
        constexpr uint8_t kDark = 40;
        uint8_t brightest = 0;
        for (int line = 0; line < 16; ++line)
            for (int column = 0; column < 16; ++column)
                brightest = std::max(brightest, to_.first[0][line * to_.lumaPitch + column]);
        if (brightest <= kDark) return;
        // Row 3, column 7 of a field picture at 45 macroblocks a row marks 3 * 2 * 45 + 7 = 277,
        // and 322 below it.
        const int32_t address = row_ * lineStep_ * context_.macroblockWidth + next_ - rowStart_;
        for (int row = 0; row < lineStep_; ++row)
            slice_.brightnessMap->Mark(address + row * context_.macroblockWidth);
    }

    struct BlockPlace {
        size_t plane;
        uint8_t* first;
        ptrdiff_t pitch;
        bool isField;  // its lines are those of one field of a frame
    };
    BlockPlace GetBlockPlace(int block) const {
        const bool isLuma = block < 4;
        // After the four luma blocks, even numbers are Cb and odd ones Cr, down the first column
        // and then the second: block 11 of 4:4:4 is Cr, column 1, row 1.
        const size_t plane = isLuma ? 0 : size_t(1 + block % 2);
        const int column = isLuma ? block % 2 : (block - 4) / 4;
        const int row = isLuma ? block / 2 : (block - 4) / 2 % 2;
        const ptrdiff_t pitch = isLuma ? to_.lumaPitch : to_.chromaPitch;
        // Field lines interleave: the lower block starts one line down, not eight, and both take
        // every second line. Chroma of 4:2:0 has a single block per plane and stays in frame
        // order.
        const bool isField = isFieldDCT_ && (isLuma || blockCount_ > 6);
        return {plane, to_.first[plane] + 8 * column + row * (isField ? 1 : 8) * pitch,
                isField ? 2 * pitch : pitch, isField};
    }

    bool DecodeIntraBlocks() {
        for (int block = 0; block < blockCount_; ++block) {
            const BlockPlace place = GetBlockPlace(block);
            const std::optional<MDCoefficients> coefficients = blocks_.ReadIntra(bits_, place.plane);
            if (!coefficients) return false;
            // Has to come before the transform, which clears the coefficients.
            if (isBlended_) blend_.AddCoefficients(*coefficients);
            MDStoreInverseDCT(*coefficients, place.first, place.pitch);
        }
        return true;
    }

    /// Adds what is coded to the prediction.
    bool DecodeBlocks(int32_t pattern) {
        for (int block = 0; block < blockCount_; ++block) {
            // The first block has the highest bit: of six, block 0 is coded when the pattern
            // contains 32.
            const bool isCoded = pattern >> (blockCount_ - 1 - block) & 1;
            if (!isCoded && !isBlended_) continue;
            const BlockPlace place = GetBlockPlace(block);
            alignas(16) int16_t sums[64];  // before they become bytes
            if (isCoded) {
                const std::optional<MDCoefficients> coefficients = blocks_.ReadNonIntra(bits_, place.plane);
                if (!coefficients) return false;
                if (isBlended_) blend_.AddCoefficients(*coefficients);
                MDAddInverseDCT(*coefficients, place.first, place.pitch, isBlended_ ? sums : nullptr);
            } else {
                for (int line = 0; line < 8; ++line)
                    std::copy_n(place.first + line * place.pitch, 8, sums + 8 * line);
            }
            // Lines of a field block don't follow each other in the frame, and IsBlended says yes
            // to field DCT in any case.
            if (isBlended_ && !place.isField) blend_.AddLines(sums);
        }
        return true;
    }

    const MDPictureContext& context_;
    MDSliceJob& slice_;
    MDBits bits_;
    MDBlockDecoder<isMPEG2> blocks_;
    const MDPredictor predictor_;
    const MDPackedWriter writer_;
    MDBlendDecision blend_;
    const bool isBlended_;
    const bool isKept_;  // else the caller's picture is all that remains of a macroblock
    const bool isFrame_;
    const int lineStep_;  // frame lines from one line of the picture to the next
    const int blockCount_;

    int32_t next_ = 0;  // the macroblock to decode
    int32_t afterIntra_ = -1;
    int32_t row_ = 0, rowStart_ = 0;
    ptrdiff_t lumaOffset_ = 0, chromaOffset_ = 0;  // of the macroblock in a frame, without the parity
    alignas(16) std::array<std::array<uint8_t, 256>, 3> scratch_;
    // Points into the object itself, so a copied decoder would go on writing to the first one's
    // scratch_.
    MDMacroblockPlanes to_ = {{scratch_[0].data(), scratch_[1].data(), scratch_[2].data()}, 16, 16};

    bool isFieldDCT_ = false;  // of the last coded macroblock
    Motion motion_ = Motion::Frame;
    int directions_ = 0;  // MDMacroblockType, of the last macroblock
    std::array<std::array<std::array<int32_t, 2>, 2>, 2> vectors_{};  // [first, second][direction][axis]
    std::array<std::array<bool, 2>, 2> fieldSelect_{};                // [first, second][direction]
    std::array<int32_t, 2> difference_{};                             // dmvector
};

}  // namespace

MDSliceStatus MDDecodeMPEG1Slice(const MDPictureContext& context, MDSliceJob& slice) {
    return SliceDecoder<false>(context, slice).Decode();
}
MDSliceStatus MDDecodeMPEG2Slice(const MDPictureContext& context, MDSliceJob& slice) {
    return SliceDecoder<true>(context, slice).Decode();
}

}  // namespace av
