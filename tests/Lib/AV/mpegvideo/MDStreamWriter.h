// Writes MPEG-2 streams with pictures that no free encoder makes: field pairs of any kind, of flat
// macroblocks.
#pragma once

#include "Lib/AV/mpegvideo/records/MDHeaders.h"
#include "support/BitWriter.h"

namespace av {

struct PictureToWrite {
    int structure = kMDFrame;
    int type = kMDIntra;
    int temporalReference = 0;
    int dcDifference = 0;  // I pictures: luma against the middle grey, -1 to 1
    int fieldSelect = 0;   // P fields: the parity of the field that is copied
    bool topFieldFirst = false, repeatFirstField = false, progressiveFrame = false;
};

/// Every row of macroblocks is a slice; a picture is 16 pixels wide.
class MDStreamWriter {
public:
    explicit MDStreamWriter(int height, bool isProgressive = false)
        : height_(height), progressive_(isProgressive) {
        constexpr int kSquarePels = 1, k25 = 3;
        Append(0xB3, BitWriter()
                         .Bits(12, 16)
                         .Bits(12, uint32_t(height))
                         .Bits(4, kSquarePels)
                         .Bits(4, k25)
                         .Bits(18, 1000)
                         .Bits(1, 1)
                         .Bits(10, 20)
                         .Bits(3, 0));
        Append(0xB5, BitWriter()
                         .Bits(4, 1)
                         .Bits(8, 0x48)
                         .Bits(1, isProgressive)
                         .Bits(2, 1)
                         .Bits(16, 0)
                         .Bits(1, 1)
                         .Bits(8, 0)
                         .Bits(8, 0));
    }

    MDStreamWriter& Picture(const PictureToWrite& picture) {
        const bool isFrame = picture.structure == kMDFrame, isIntra = picture.type == kMDIntra;
        const bool isBidirectional = picture.type == kMDBidirectional;
        BitWriter header;
        header.Bits(10, uint32_t(picture.temporalReference)).Bits(3, uint32_t(picture.type)).Bits(16, 0xFFFF);
        if (!isIntra) header.Bits(4, 7);
        if (isBidirectional) header.Bits(4, 7);
        Append(0x00, header.Bits(1, 0));
        Append(0xB5, BitWriter()
                         .Bits(4, 8)
                         .Bits(8, isIntra ? 0xFF : 0x11)
                         .Bits(8, isBidirectional ? 0x11 : 0xFF)
                         .Bits(2, 0)
                         .Bits(2, uint32_t(picture.structure))
                         .Bits(1, picture.topFieldFirst)
                         .Bits(1, isFrame)  // frame_pred_frame_dct
                         .Bits(4, 0)
                         .Bits(1, picture.repeatFirstField)
                         .Bits(1, picture.progressiveFrame)
                         .Bits(1, picture.progressiveFrame)
                         .Bits(1, 0));
        const int rows = isFrame ? GetCodedRows() : GetCodedRows() / 2;
        for (int row = 0; row < rows; ++row) {
            BitWriter slice;
            slice.Bits(5, 2).Bits(1, 0).Bits(1, 1);  // quantiser_scale_code, end of header, address increment
            if (isIntra)
                WriteIntraMacroblock(slice, picture.dcDifference);
            else
                WriteCopiedMacroblock(slice, picture);
            Append(uint8_t(row + 1), slice);
        }
        return *this;
    }

    MDStreamWriter& UserData(const std::vector<uint8_t>& data) {
        BitWriter bits;
        for (uint8_t byte : data) bits.Bits(8, byte);
        Append(0xB2, bits);
        return *this;
    }

    const std::vector<uint8_t>& GetBytes() const { return bytes_; }

private:
    int GetCodedRows() const { return progressive_ ? (height_ + 15) / 16 : (height_ + 31) / 32 * 2; }

    static void WriteIntraMacroblock(BitWriter& slice, int dcDifference) {
        constexpr uint32_t kIntra = 1, kEndOfBlock = 0b10;
        slice.Bits(1, kIntra);
        for (int block = 0; block < 6; ++block) {
            const bool isFirstLuma = block == 0, isLuma = block < 4;
            if (isFirstLuma && dcDifference != 0)
                slice.Bits(2, 0b00).Bits(1, dcDifference > 0);
            else
                slice.Bits(isLuma ? 3 : 2, isLuma ? 0b100 : 0b00);
            slice.Bits(2, kEndOfBlock);
        }
    }

    /// Zero vectors, no coefficients.
    static void WriteCopiedMacroblock(BitWriter& slice, const PictureToWrite& picture) {
        const bool isFrame = picture.structure == kMDFrame;
        const int directions = picture.type == kMDBidirectional ? 2 : 1;
        slice.Bits(directions == 2 ? 2 : 3, directions == 2 ? 0b10 : 0b001);
        if (!isFrame) slice.Bits(2, 0b01);  // field_motion_type
        for (int i = 0; i < directions; ++i) {
            if (!isFrame) slice.Bits(1, uint32_t(picture.fieldSelect));
            slice.Bits(2, 0b11);  // motion_code 0 twice
        }
    }

    void Append(uint8_t code, const BitWriter& unit) {
        bytes_.insert(bytes_.end(), {0, 0, 1, code});
        bytes_.insert(bytes_.end(), unit.GetBytes().begin(), unit.GetBytes().end());
    }

    int height_;
    bool progressive_;
    std::vector<uint8_t> bytes_;
};

}  // namespace av
