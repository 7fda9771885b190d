// The contract between the engine and the slice kernels.
#pragma once

#include "Lib/AV/mpegvideo/records/MDPictureContext.h"

#include <array>
#include <atomic>
#include <vector>

namespace av {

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

/// One slice behind its header. Behind its data comes anything: a slice may end there without a start code.
struct MDSliceJob {
    const uint8_t* data = nullptr;
    int32_t bitsAvailable = 0;     // from the first byte on
    int32_t bitPosition = 0;       // of the first macroblock; the kernel moves it when the slice ends well
    int32_t verticalPosition = 0;  // slice_vertical_position, 1 to 175
    int32_t quantiserScale = 0;    // mapped
    MDBrightnessMap* brightnessMap = nullptr;  // none: nothing is marked
};

/// What a kernel answers: the address behind the last macroblock that it decoded, and two flags. An error
/// clears kMDSliceEnded.
using MDSliceStatus = uint32_t;
constexpr MDSliceStatus kMDSliceEnded = 0x80000000;  // 23 zero bits stood behind the last macroblock
constexpr MDSliceStatus kMDSliceEmpty = 0x40000000;  // no macroblock yet; the address is 0

/// Decodes one slice. Slices of one picture run on several threads; nothing is allocated or thrown.
using MDSliceKernel = MDSliceStatus (*)(const MDPictureContext&, MDSliceJob&);

struct MDSliceKernels {
    MDSliceKernel mpeg1 = nullptr, mpeg2 = nullptr;
};

}  // namespace av
