// No free encoder writes VC-1: the headers of these clips are made here, and their macroblocks are chance.
#pragma once

#include "core/ByteWriter.h"
#include "support/BitWriter.h"

#include <random>

/// Four I frames of 64 x 48 in the advanced and in the main profile.
class VC1Clips {
public:
    using Bytes = std::vector<uint8_t>;

    VC1Clips() {
        const Bytes mainHeader = BitWriter()
                                     .Bits(2, 1)
                                     .Bits(10, 0)
                                     .Bits(1, 0)
                                     .Bits(2, 0)
                                     .Bits(1, 1)
                                     .Bits(15, 0)
                                     .Bits(1, 1)
                                     .GetBytes();
        mainFile.LE32(0xC5000004).LE32(4).Bytes(mainHeader).LE32(48).LE32(64).LE32(12).Zeros(8).LE32(25);
        for (uint32_t i = 0; i < 4; ++i) {
            Bytes& unit = advanced.emplace_back();
            if (i == 0) {
                AppendUnit(unit, 0x0F,
                           BitWriter()
                               .Bits(2, 3)
                               .Bits(3, 1)
                               .Bits(2, 1)
                               .Bits(9, 0)
                               .Bits(12, 31)
                               .Bits(12, 23)
                               .Bits(4, 0)
                               .Bits(2, 2)
                               .Bits(2, 0)
                               .Bits(1, 1));
                AppendUnit(unit, 0x0E, BitWriter().Bits(2, 1).Bits(14, 0).Bits(1, 1));
                unit.erase(unit.begin());
            }
            const Bytes frame = MakeFrame(BitWriter().Bits(3, 6).Bits(1, 0).Bits(5, 12));
            unit = ByteWriter().Bytes(unit).BE32(0x10D).Bytes(frame).Take();
            advancedFile.Bytes(unit);

            const Bytes mainFrame = MakeFrame(BitWriter().Bits(2, 0).Bits(1, 0).Bits(7, 0).Bits(5, 12));
            mainFile.LE32(uint32_t(mainFrame.size()) | 1u << 31).LE32(i * 40).Bytes(mainFrame);
            ByteWriter mainUnit;
            if (i == 0) mainUnit.BE32(0x10F).BE16(64).BE16(48).Bytes(mainHeader);
            main.push_back(mainUnit.BE32(0x10D).Bytes(mainFrame).Take());
        }
    }

    std::vector<Bytes> advanced, main;  // access units
    ByteWriter advancedFile, mainFile;  // in FFmpeg's formats "vc1" and "vc1test"

private:
    Bytes MakeFrame(BitWriter header) {
        for (int i = 0; i < 3000; ++i) header.Bits(8, uint32_t(random_() | 0x11));
        return header.GetBytes();
    }

    std::mt19937 random_{2};
};
