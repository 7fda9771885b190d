// The contract between the engine and the slice kernels.
#pragma once

#include "Lib/AV/mpegvideo/records/MDPictureContext.h"
#include "Lib/AV/runtime/CBitSource.h"

#include <array>
#include <atomic>
#include <vector>

/// Marks the macroblocks of an I picture that hold a bright sample, to find a picture's black borders.
class MDBrightnessMap {
public:
    MDBrightnessMap(int32_t columns, int32_t rows)
        : columns_(columns), rows_(rows), bits_((size_t(columns) * size_t(rows) + 7) / 8) {}

    /// Slices mark side by side on several threads. Coded rows below the picture have no mark.
    void Mark(int32_t address) {
        if (address >= columns_ * rows_) return;
        std::atomic_ref<uint8_t>(bits_[size_t(address) / 8])
            .fetch_or(uint8_t(0x80 >> address % 8), std::memory_order_relaxed);
    }
    bool IsBright(int32_t column, int32_t row) const {
        const size_t address = size_t(row) * size_t(columns_) + size_t(column);
        return bits_[address / 8] & 0x80 >> address % 8;
    }
    void Clear() { bits_.assign(bits_.size(), 0); }
    int32_t GetColumns() const { return columns_; }
    int32_t GetRows() const { return rows_; }

private:
    int32_t columns_, rows_;
    std::vector<uint8_t> bits_;
};

/// Scratch memory of one slice; what lies in it is the kernels' own business.
struct alignas(64) MDSliceWorkArea {
    std::array<int16_t, 64> coefficients;
    std::array<int16_t, 64> prediction;
    std::array<std::array<uint8_t, 36 * 16>, 3> macroblock;  // Y, Cb, Cr with 16 bytes a row
};

struct MDSliceJob {
    MDBrightnessMap* brightnessMap = nullptr;  // none: nothing is marked
    int32_t verticalPosition = -1;             // slice_vertical_position, 1 to 175
    int32_t quantiserScale = -1;               // mapped; the kernel keeps it up to date
    int32_t firstAddress = -1;                 // written by the kernel with the slice's first macroblock
    int32_t errorAddress = -1;                 // written by the engine, like the two below
    int32_t endAddress = -1;
    bool isDone = false;
    MDSliceWorkArea workArea;
};

/// What a kernel answers: the address behind the last macroblock that it decoded, and two flags. An error
/// clears kMDSliceEnded and leaves the reader where it was.
using MDSliceStatus = uint32_t;
constexpr MDSliceStatus kMDSliceEnded = 0x80000000;  // 23 zero bits stood behind the last macroblock
constexpr MDSliceStatus kMDSliceEmpty = 0x40000000;  // no macroblock yet; the address is 0

/// Decodes one slice from its first macroblock_address_increment on. It must not read behind the reader's
/// bitsAvailable (a slice may end there without a start code), allocates nothing and throws nothing. Slices
/// of one picture run on several threads, each with its own reader and job.
using MDSliceKernel = MDSliceStatus (*)(const MDPictureContext&, CBitSource&, MDSliceJob&);

struct MDSliceKernels {
    MDSliceKernel mpeg1 = nullptr, mpeg2 = nullptr;
};
