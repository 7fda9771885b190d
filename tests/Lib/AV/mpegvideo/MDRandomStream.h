// Writes valid MPEG-1 and MPEG-2 streams of random syntax: what no common encoder uses, such as 16x8 and
// dual-prime prediction, field pictures of all types, concealment vectors and rare codes. It takes the codes
// from our own tables; another decoder has to judge the result.
#pragma once

#include "Lib/AV/mpegvideo/kernels/MDCodeTables.h"
#include "Lib/AV/mpegvideo/records/MDHeaders.h"
#include "Lib/AV/mpegvideo/records/MDScanTables.h"
#include "support/BitWriter.h"

#include <bit>
#include <random>
#include <stdexcept>

namespace av {

struct RandomStreamOptions {
    bool isMPEG2 = true;
    bool isProgressive = false;
    int chromaFormat = 1;
    bool hasCoefficients = false;  // without them every right decoder gives the same samples
    int width = 96, height = 96;
    // Comes out right for odd numbers: after the first frame they are written in pairs, so 8 gives
    // 7.
    int frames = 9;
};

// The constructor writes the whole stream; afterwards there is just GetBytes. The writing methods
// gather a unit's bits in bits_, and Append then puts them behind their start code into bytes_, so
// a unit's bits come before its Append. The members further down mirror what a decoder would
// remember, such as predictors and the current scale, and have to be reset where a decoder resets
// its own.
class MDRandomStream {
public:
    // Interlaced MPEG-2 rounds the rows up to an even number so that a field has whole
    // macroblocks: a height of 100 gives 8 rows, but 7 in a progressive stream.
    MDRandomStream(const RandomStreamOptions& options, uint32_t seed)
        : options_(options),
          columns_((options.width + 15) / 16),
          rows_(options.isMPEG2 && !options.isProgressive ? (options.height + 31) / 32 * 2
                                                          : (options.height + 15) / 16),
          random_(seed) {
        WriteSequence();
        WriteFrame(kMDIntra, 0);
        for (int time = 2; time < options.frames; time += 2) {
            WriteFrame(Chance(6) ? kMDIntra : kMDPredicted, time);
            WriteFrame(kMDBidirectional, time - 1);
        }
    }
    const std::vector<uint8_t>& GetBytes() const { return bytes_; }

private:
    // Field means two vectors in a frame picture, one for the lines of either field, but a single
    // one in a field picture. HalfField is 16x8 prediction, with a vector for the upper and one
    // for the lower eight lines.
    enum class Motion { Frame, Field, HalfField, DualPrime };
    using Pair = std::array<int, 2>;

    // Both ends are included, and high must not be less than low. A standard distribution could
    // differ between libraries, while minstd_rand and a plain remainder give the same numbers
    // everywhere for a seed.
    int Between(int low, int high) { return low + int(random_() % uint32_t(high - low + 1)); }
    bool Chance(int oneIn) { return Between(1, oneIn) == 1; }

    // Finds a code in a decoder's table, which is indexed by the next bits of the stream. A code
    // shorter than the index fills a run of entries; the first has zeros behind the code, so
    // shifting those out leaves it. With 2048 entries the code 1 is first met at 1024, and 1024 >>
    // 10 = 1. The size has to be a power of two.
    template <size_t size>
    void Put(const std::array<MDCode, size>& table, int value) {
        for (size_t i = 0; i < size; ++i) {
            if (table[i].length == 0 || table[i].value != value) continue;
            bits_.Bits(table[i].length, uint32_t(i) >> (std::countr_zero(size) - table[i].length));
            return;
        }
        throw std::runtime_error("no such code");
    }
    void Append(int code) {
        bytes_.insert(bytes_.end(), {0, 0, 1, uint8_t(code)});
        bytes_.insert(bytes_.end(), bits_.GetBytes().begin(), bits_.GetBytes().end());
        bits_ = {};
    }

    // ---- Headers ----

    void WriteSequence() {
        constexpr uint32_t kSquarePels = 1, k25 = 3, kVariableBitRate = 0x3FFFF;
        bits_.Bits(12, uint32_t(options_.width)).Bits(12, uint32_t(options_.height));
        bits_.Bits(4, kSquarePels)
            .Bits(4, k25)
            .Bits(18, kVariableBitRate)
            .Bits(1, 1)
            .Bits(10, 100)
            .Bits(1, 0);
        for (bool isIntra : {true, false}) WriteMatrix(isIntra);
        Append(0xB3);
        if (!options_.isMPEG2) return;
        const uint32_t profile = options_.chromaFormat == 1 ? 0x48 : 0x85;
        bits_.Bits(4, 1).Bits(8, profile).Bits(1, options_.isProgressive);
        bits_.Bits(2, uint32_t(options_.chromaFormat)).Bits(16, 0).Bits(1, 1).Bits(16, 0);
        Append(0xB5);
    }

    /// Perhaps one; the weight of the intra DC is always 8.
    void WriteMatrix(bool isIntra) {
        const bool isLoaded = options_.hasCoefficients && Chance(2);
        bits_.Bits(1, isLoaded);
        for (int i = 0; i < 64 && isLoaded; ++i)
            bits_.Bits(8, isIntra && i == 0 ? 8 : uint32_t(Between(8, kMaxWeight)));
    }

    void WriteFrame(int type, int time) {
        if (!options_.isMPEG2 || options_.isProgressive || Chance(2))
            return WritePicture(type, time, kMDFrame);
        const int first = Chance(2) ? kMDTopField : kMDBottomField;
        WritePicture(type, time, first);
        onlyOtherField_ = type == kMDIntra;  // an I frame's second field looks at its first alone
        // The two fields' codes add up to the one for a frame, so the difference is the other
        // field. Both carry the same time.
        WritePicture(type == kMDIntra && Chance(2) ? kMDPredicted : type, time, kMDFrame - first);
        onlyOtherField_ = false;
    }

    void WritePicture(int type, int time, int structure) {
        type_ = type;
        structure_ = structure;
        isFrame_ = structure == kMDFrame;
        for (size_t direction : {0, 1}) {
            const int largest = options_.isMPEG2 ? 9 : 7;
            fCode_[direction] = {Between(1, largest), Between(1, largest)};
            if (options_.isMPEG2) continue;
            fCode_[direction][1] = fCode_[direction][0];
            fullPel_[direction] = Chance(4);
        }
        bits_.Bits(10, uint32_t(time)).Bits(3, uint32_t(type)).Bits(16, 0xFFFF);
        for (size_t direction = 0; int(direction) < type - 1; ++direction)
            bits_.Bits(1, fullPel_[direction]).Bits(3, options_.isMPEG2 ? 7 : uint32_t(fCode_[direction][0]));
        bits_.Bits(1, 0);
        Append(0x00);
        if (options_.isMPEG2) WriteCodingExtension();
        WriteSlices();
    }

    void WriteCodingExtension() {
        const bool isProgressiveFrame = options_.isProgressive || (isFrame_ && Chance(3));
        framePredFrameDCT_ = isFrame_ && (isProgressiveFrame || Chance(3));
        hasConcealment_ = Chance(3);
        qScaleType_ = Chance(2);
        intraVLC_ = Chance(2);
        dcPrecision_ = options_.hasCoefficients ? Between(0, 3) : 0;
        bits_.Bits(4, 8);
        for (size_t direction : {0, 1}) {
            const bool isUsed = int(direction) < type_ - 1 || (direction == 0 && hasConcealment_);
            for (int code : fCode_[direction]) bits_.Bits(4, isUsed ? uint32_t(code) : 15);
        }
        bits_.Bits(2, uint32_t(dcPrecision_)).Bits(2, uint32_t(structure_));
        topFieldFirst_ = isFrame_ && !options_.isProgressive && Chance(2);
        bits_.Bits(1, topFieldFirst_).Bits(1, framePredFrameDCT_).Bits(1, hasConcealment_);
        bits_.Bits(1, qScaleType_).Bits(1, intraVLC_).Bits(1, Chance(2)).Bits(1, 0);
        bits_.Bits(1, isProgressiveFrame).Bits(1, isProgressiveFrame).Bits(1, 0);
        Append(0xB5);
        if (Chance(4)) {
            bits_.Bits(4, 3);
            for (bool isIntra : {true, false}) WriteMatrix(isIntra);
            for (bool isIntra : {true, false})  // of chroma
                options_.chromaFormat == 1 ? void(bits_.Bits(1, 0)) : WriteMatrix(isIntra);
            Append(0xB5);
        }
    }

    // ---- Slices ----

    int GetPictureRows() const { return isFrame_ ? rows_ : rows_ / 2; }

    /// They cover the picture. In MPEG-1 they may go on in the next rows.
    void WriteSlices() {
        const int count = GetPictureRows() * columns_;
        for (int first = 0, end; first < count; first = end) {
            const int rowEnd = (first / columns_ + 1) * columns_;
            end = Chance(3) ? Between(first + 1, options_.isMPEG2 ? rowEnd : count) : rowEnd;
            WriteSlice(first, end);
        }
    }

    void WriteSlice(int first, int end) {
        WriteQuantiser();
        while (Chance(6)) bits_.Bits(1, 1).Bits(8, 0);  // extra information
        bits_.Bits(1, 0);
        vectors_ = {};
        dc_ = {};
        lastDirections_ = 0;
        int increment = first % columns_ + 1, skips = 0;
        for (int address = first; address < end; ++address) {
            row_ = address / columns_;
            column_ = address % columns_;
            // The first and the last macroblock of a slice must be coded.
            const bool isInside = address > first && address + 1 < end;
            const bool canSkip = type_ == kMDPredicted ||
                                 (type_ == kMDBidirectional && lastDirections_ != 0 && CanRepeatVectors());
            // A skipped macroblock of a P field is predicted from the field of the same parity,
            // which onlyOtherField_ rules out.
            if (isInside && canSkip && !onlyOtherField_ && (skips > 0 || Chance(4))) {
                // A run is either one macroblock or as long as the slice lets it: the count set
                // here reaches past the end, and isInside stops it.
                skips = skips > 0 ? skips - 1 : Chance(4) ? end - address : 0;
                if (type_ == kMDPredicted) vectors_ = {};
                dc_ = {};
                ++increment;
                continue;
            }
            if (!options_.isMPEG2 && Chance(9)) Put(MDAddressIncrements, kMDStuffing);
            // An escape stands for 33: an increment of 40 is an escape and then 7, and 66 an
            // escape and then 33.
            for (; increment > 33; increment -= 33) Put(MDAddressIncrements, kMDEscape);
            Put(MDAddressIncrements, increment);
            increment = 1;
            WriteMacroblock();
        }
        Append(first / columns_ + 1);
    }

    /// Without coefficients a scale of 2, which leaves them odd.
    void WriteQuantiser() {
        const int code = options_.hasCoefficients ? Between(1, 31) : qScaleType_ ? 2 : 1;
        scale_ = kMDQuantiserScales[qScaleType_][size_t(code)];
        bits_.Bits(5, uint32_t(code));
    }

    int ChooseType() {
        constexpr int kForward = kMDMotionForward, kBackward = kMDMotionBackward;
        const int intra = kMDIntraMacroblock;
        if (type_ == kMDIntra || Chance(8)) return intra;
        if (type_ == kMDPredicted) {
            // A pattern without a vector predicts from the same parity too, so with
            // onlyOtherField_ just the first entry, which has a vector, can be drawn.
            const int types[] = {kForward | kMDHasPattern, kMDHasPattern, kForward};
            return types[Between(0, onlyOtherField_ ? 0 : 2)];
        }
        const int directions[] = {kForward, kBackward, kForward | kBackward};
        return directions[Between(0, 2)] | (Chance(2) ? kMDHasPattern : 0);
    }

    void WriteMacroblock() {
        int type = ChooseType();
        const bool isIntra = type & kMDIntraMacroblock, hasPattern = type & kMDHasPattern;
        if ((isIntra || hasPattern) && Chance(4)) type |= kMDHasQuantiser;
        Put(MDMacroblockTypes[size_t(type_ - 1)], type);
        const int directions = type & (kMDMotionForward | kMDMotionBackward);

        motion_ = isFrame_ ? Motion::Frame : Motion::Field;
        if (options_.isMPEG2 && directions && !framePredFrameDCT_) {
            // Dual prime reads both fields and derives further vectors from the one written.
            // Keeping off the picture's edges, with vectors of at most 8 half samples, leaves
            // those inside the reference.
            const bool canBeDualPrime = type_ == kMDPredicted && !onlyOtherField_ && column_ > 0 &&
                                        row_ > 0 && column_ + 1 < columns_ && row_ + 1 < GetPictureRows();
            const int code = Between(1, canBeDualPrime ? 3 : 2);
            // In a frame picture 1 is Field and 2 is Frame; in a field picture 1 is Field and 2 is
            // HalfField. 3 is DualPrime in both.
            motion_ = code == 3                 ? Motion::DualPrime
                      : isFrame_ == (code == 2) ? (isFrame_ ? Motion::Frame : Motion::Field)
                      : isFrame_                ? Motion::Field
                                                : Motion::HalfField;
            bits_.Bits(2, uint32_t(code));
        }
        if (options_.isMPEG2 && isFrame_ && !framePredFrameDCT_ && (isIntra || hasPattern))
            bits_.Bits(1, Chance(2));
        if (type & kMDHasQuantiser) WriteQuantiser();

        const bool conceals = isIntra && options_.isMPEG2 && hasConcealment_;
        if (type & kMDMotionForward || conceals) WriteVectors(0);
        if (type & kMDMotionBackward) WriteVectors(1);
        // Concealment vectors stay as predictors for the next macroblock and are followed by a
        // marker bit. Intra macroblocks without them, and P macroblocks without a vector, set the
        // predictors back.
        if (conceals)
            bits_.Bits(1, 1);
        else if (isIntra || directions == 0)
            vectors_ = {};
        lastDirections_ = directions;
        if (isIntra)
            for (int block = 0; block < GetBlockCount(); ++block) WriteIntraBlock(block);
        else
            dc_ = {};
        if (hasPattern) WriteCodedBlocks();
    }

    // ---- Vectors, which stay inside the reference ----

    /// A skipped macroblock of a B picture repeats the vectors of the one before. (Not every decoder knows
    /// that they may be in whole samples.)
    bool CanRepeatVectors() {
        if (fullPel_[0] || fullPel_[1]) return false;
        // The vectors are checked at the position of the macroblock to be skipped, as ones for a
        // whole macroblock. WriteMacroblock sets motion_ anew, so the change doesn't outlast this
        // check.
        motion_ = isFrame_ ? Motion::Frame : Motion::Field;
        for (size_t direction : {0, 1}) {
            if (!(lastDirections_ & (direction ? kMDMotionBackward : kMDMotionForward))) continue;
            const Pair& vector = vectors_[0][direction];
            if (vector[0] < GetLowest(0, 0) || vector[0] > GetHighest(0, 0) || vector[1] < GetLowest(1, 0) ||
                vector[1] > GetHighest(1, 0))
                return false;
        }
        return true;
    }

    /// In half samples; `lines` of a part of the macroblock, 0: of the whole one.
    int GetLowest(size_t axis, int firstLine) const {
        const bool halvesLines = isFrame_ && motion_ != Motion::Frame;
        // In column 2 the block can go 32 samples left, so -64. A field has half the lines of a
        // frame: row 2 then allows 16 lines up, -32, rather than 32 lines.
        return axis == 0 ? -32 * column_ : -2 * (halvesLines ? 8 * row_ : 16 * row_ + firstLine);
    }
    int GetHighest(size_t axis, int firstLine) const {
        if (axis == 0) return 32 * (columns_ - 1 - column_);
        const bool halvesLines = isFrame_ && motion_ != Motion::Frame;
        const int rows = GetPictureRows();
        if (halvesLines) return 16 * (rows - 1 - row_);
        // A part of 8 lines is shorter than a whole macroblock: the upper one may go 8 lines, 16
        // half samples, further down, the lower one no further.
        return 32 * (rows - 1 - row_) + (motion_ == Motion::HalfField ? 16 - 2 * firstLine : 0);
    }

    void WriteVectors(size_t direction) {
        const bool hasTwo = motion_ == Motion::HalfField || (motion_ == Motion::Field && isFrame_);
        const bool selectsField = motion_ == Motion::Field || motion_ == Motion::HalfField;
        for (size_t vector = 0; vector <= size_t(hasTwo); ++vector) {
            const int firstLine = motion_ == Motion::HalfField && vector == 1 ? 8 : 0;
            const uint32_t otherField = structure_ == kMDTopField;
            if (selectsField) bits_.Bits(1, onlyOtherField_ ? otherField : uint32_t(Between(0, 1)));
            for (size_t axis : {0, 1}) WriteComponent(vector, direction, axis, firstLine);
        }
        if (!hasTwo) vectors_[1][direction] = vectors_[0][direction];
    }

    void WriteComponent(size_t vector, size_t direction, size_t axis, int firstLine) {
        const int bits = fCode_[direction][axis] - 1, range = 16 << bits;
        // In a frame picture a field's vertical vector counts field lines while its predictor is
        // kept in frame lines; MPEG-1 vectors in whole samples are kept in half samples. Both
        // predictors are halved for the difference, and the new value is doubled when kept.
        const bool isDoubled =
            options_.isMPEG2 ? axis == 1 && isFrame_ && motion_ != Motion::Frame : fullPel_[direction];
        const bool countsWhole = !options_.isMPEG2 && isDoubled;
        int low = GetLowest(axis, firstLine), high = GetHighest(axis, firstLine);
        if (countsWhole) low /= 2, high /= 2;
        if (motion_ == Motion::DualPrime) low = std::max(low, -8), high = std::min(high, 8);
        int& predictor = vectors_[vector][direction][axis];
        // Twice a field's vector must still be one that the frame could have.
        const int reach = options_.isMPEG2 && isDoubled ? range / 2 : range;
        const int wanted = Chance(3) ? 0 : Between(std::max(low, -reach), std::min(high, reach - 1));
        int delta = wanted - (isDoubled ? predictor >> 1 : predictor);
        // Differences wrap around at twice the range. With a code of 1 the range is 16: from 15 to
        // -16 is -31, written as 1, and a decoder gets from 16 back to -16.
        if (delta < -range) delta += 2 * range;
        if (delta >= range) delta -= 2 * range;
        predictor = isDoubled ? 2 * wanted : wanted;

        const int magnitude = std::abs(delta) - 1;
        // The code holds the upper part of the size and the plain bits the rest. With 2 plain
        // bits, -7 gives a magnitude of 6: code 2, sign 1, rest 2.
        Put(MDMotionCodes, delta == 0 ? 0 : (magnitude >> bits) + 1);
        if (delta != 0)
            bits_.Bits(1, delta < 0).Bits(unsigned(bits), uint32_t(magnitude & ((1 << bits) - 1)));
        if (motion_ != Motion::DualPrime) return;
        const int difference = Between(-1, 1);
        difference == 0 ? bits_.Bits(1, 0) : bits_.Bits(2, difference > 0 ? 0b10 : 0b11);
    }

    // ---- Blocks ----

    int GetBlockCount() const { return options_.chromaFormat == 1 ? 6 : options_.chromaFormat == 2 ? 8 : 12; }

    void WriteIntraBlock(int block) {
        const size_t plane = block < 4 ? 0 : size_t(1 + block % 2);
        // Values are kept relative to the middle, so that 0 is what a decoder starts from. At
        // precision 0 the unit is 8 and the middle 128; 300 to 1700 then gives -91 to 84.
        const int unit = 8 >> dcPrecision_, middle = 1024 / unit;
        const int value = Between(300, 1700) / unit - middle, difference = value - dc_[plane];
        dc_[plane] = value;
        const int size = std::bit_width(unsigned(std::abs(difference)));
        Put(MDDCSizes[plane != 0], size);
        // A negative difference has 2^size - 1 added, which makes its first bit 0: -5 has size 3
        // and is written as 2, or 010.
        if (size != 0)
            bits_.Bits(unsigned(size), uint32_t(difference > 0 ? difference : difference + (1 << size) - 1));
        if (options_.hasCoefficients) WriteCoefficients(0, intraVLC_);
        intraVLC_ ? bits_.Bits(4, 0b0110) : bits_.Bits(2, 0b10);
    }

    void WriteCodedBlocks() {
        // The first block has the highest bit. Six bits go through the table and the rest follow
        // plainly: in 4:2:2 a pattern of 3 is table value 0 and then 11. A pattern of 0 is left
        // out, since the macroblock type has announced one.
        const int count = GetBlockCount(), more = count - 6, pattern = Between(1, (1 << count) - 1);
        Put(MDBlockPatterns, pattern >> more);
        bits_.Bits(unsigned(more), uint32_t(pattern & ((1 << more) - 1)));
        for (int block = 0; block < count; ++block) {
            if (!(pattern >> (count - 1 - block) & 1)) continue;
            // The short form of 1 and -1 is valid for the first coefficient alone; later on, 10
            // would end the block.
            if (!options_.hasCoefficients && Chance(2))
                WriteEscape(0, Between(2, options_.isMPEG2 ? 1000 : 250));
            else
                bits_.Bits(1, 1).Bits(1, uint32_t(Between(0, 1)));  // the first coefficient: 1 or -1
            if (options_.hasCoefficients) WriteCoefficients(0, false);
            bits_.Bits(2, 0b10);
        }
    }

    /// What overflows a block may end differently in each decoder.
    bool Spend(int level, int& budget) const {
        // Takes off the most a coefficient can contribute, with the largest weight: level 1 at
        // scale 2 costs 3 * 2 * 83 / 32 + 1 = 16 of the 1000.
        budget -= (2 * level + 1) * scale_ * kMaxWeight / 32 + 1;
        return budget >= 0;
    }

    void WriteCoefficients(int index, bool tableOne) {
        int budget = 1000;
        for (int count = Between(0, 6); count > 0; --count) {
            if (Chance(5)) {
                const int run = Between(0, Chance(3) ? 62 : 12), level = Between(1, 250);
                if ((index += run + 1) > 63 || !Spend(level, budget)) return;
                WriteEscape(run, level);
                continue;
            }
            // Any entry of the table that is a coefficient, so the rare ones as often as the others.
            const MDCoefficientTable& table = MDCoefficientTables[tableOne];
            const bool isRare = Chance(3);
            size_t place;
            MDCoefficient code;
            do {
                place = size_t(Between(0, isRare ? 2047 : 511));
                code = isRare ? table.rare[place] : table.common[place];
            } while (code.magnitude == 0);
            // The table's run already includes the step to the coefficient itself; the escaped run
            // above needs + 1.
            if ((index += code.run) > 63 || !Spend(code.magnitude, budget)) return;
            // The bits of place behind the code are cut off. The rare table's index is the low 11
            // of 17 bits, so the code's leading zeros come from the length.
            bits_.Bits(code.length, uint32_t(place) >> ((isRare ? 17 : 9) - code.length));
        }
    }

    void WriteEscape(int run, int magnitude) {
        const int level = Chance(2) ? magnitude : -magnitude;
        bits_.Bits(6, 1).Bits(6, uint32_t(run));
        if (options_.isMPEG2) {
            bits_.Bits(12, uint32_t(level) & 0xFFF);
        } else {
            // MPEG-1 takes 8 bits for levels up to 127 and 16 beyond: -200 is 0x80 and then 56, as
            // 56 - 256 = -200. The magnitude must stay below 256.
            if (magnitude > 127) bits_.Bits(8, level > 0 ? 0 : 0x80);
            bits_.Bits(8, uint32_t(level) & 0xFF);
        }
    }

    // No weight is larger, neither a loaded one nor one of the standard's default matrices; Spend
    // depends on it.
    static constexpr int kMaxWeight = 83;

    const RandomStreamOptions options_;
    const int columns_, rows_;  // of macroblocks
    std::minstd_rand random_;
    BitWriter bits_;
    std::vector<uint8_t> bytes_;

    int type_ = 0, structure_ = 0, dcPrecision_ = 0;
    bool isFrame_ = true, onlyOtherField_ = false;
    bool framePredFrameDCT_ = true, hasConcealment_ = false, qScaleType_ = false, intraVLC_ = false;
    bool topFieldFirst_ = false;
    std::array<Pair, 2> fCode_{};
    std::array<bool, 2> fullPel_{};

    int row_ = 0, column_ = 0, lastDirections_ = 0, scale_ = 0;
    Motion motion_ = Motion::Frame;
    // In half samples; in a frame picture a field's vertical vector is kept doubled, in frame
    // lines.
    std::array<std::array<Pair, 2>, 2> vectors_{};  // [first, second][direction][axis]
    std::array<int, 3> dc_{};
};

}  // namespace av
