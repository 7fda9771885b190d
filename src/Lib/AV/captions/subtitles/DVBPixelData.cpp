#include "Lib/AV/captions/subtitles/DVBPixelData.h"

#include "core/BitStream.h"

#include <algorithm>
#include <optional>

namespace av {
namespace {

struct CodeRun {
    uint32_t length, code;
};
// Each answers nothing at the end of its string, which is also what the bits behind the data read as.

std::optional<CodeRun> Read2BitRun(CBitStream& in) {
    if (const uint32_t code = in.GetBits(2)) return CodeRun{1, code};
    if (in.GetBit()) return CodeRun{3 + in.GetBits(3), in.GetBits(2)};
    if (in.GetBit()) return CodeRun{1, 0};
    switch (in.GetBits(2)) {
        case 1:
            return CodeRun{2, 0};
        case 2:
            return CodeRun{12 + in.GetBits(4), in.GetBits(2)};
        case 3:
            return CodeRun{29 + in.GetBits(8), in.GetBits(2)};
    }
    return std::nullopt;
}

std::optional<CodeRun> Read4BitRun(CBitStream& in) {
    if (const uint32_t code = in.GetBits(4)) return CodeRun{1, code};
    if (!in.GetBit()) {
        const uint32_t length = in.GetBits(3);
        return length ? std::optional(CodeRun{length + 2, 0}) : std::nullopt;
    }
    if (!in.GetBit()) return CodeRun{4 + in.GetBits(2), in.GetBits(4)};
    const uint32_t form = in.GetBits(2);
    if (form < 2) return CodeRun{form + 1, 0};
    return CodeRun{form == 2 ? 9 + in.GetBits(4) : 25 + in.GetBits(8), in.GetBits(4)};
}

std::optional<CodeRun> Read8BitRun(CBitStream& in) {
    if (const uint32_t code = in.GetByte()) return CodeRun{1, code};
    if (in.GetBit()) return CodeRun{in.GetBits(7), in.GetByte()};
    const uint32_t length = in.GetBits(7);
    return length ? std::optional(CodeRun{length, 0}) : std::nullopt;
}

class FieldDecoder {
public:
    FieldDecoder(int x, int y, bool skipsCode1, DVBBitmap& bitmap)
        : bitmap_(bitmap), left_(x), skipsCode1_(skipsCode1), x_(x), y_(y) {}

    void Decode(CBitStream in) {
        for (; in.BytesLeft() > 0 && y_ < bitmap_.height; in.ByteAlign()) {
            switch (in.GetByte()) {
                case 0x10:
                    while (const auto run = Read2BitRun(in))
                        Put(*run, bitmap_.depth == 2 ? nullptr : bitmap_.depth == 4 ? map2To4_ : map2To8_);
                    break;
                case 0x11:
                    while (const auto run = Read4BitRun(in))
                        Put(*run, bitmap_.depth == 8 ? map4To8_ : nullptr);
                    break;
                case 0x12:
                    Decode8BitString(in);
                    break;
                case 0x20:
                    for (uint8_t& entry : map2To4_) entry = uint8_t(in.GetBits(4));
                    break;
                case 0x21:
                    in.GetBytes(map2To8_, sizeof map2To8_);
                    break;
                case 0x22:
                    in.GetBytes(map4To8_, sizeof map4To8_);
                    break;
                case 0xF0:
                    x_ = left_;
                    y_ += 2;
                    break;
            }
        }
    }

private:
    void Decode8BitString(CBitStream& in) {
        // A widespread encoder ends full lines with one zero byte, not two.
        while (x_ < bitmap_.width || in.PeekBits(16) != 0x00F0) {
            const std::optional<CodeRun> run = Read8BitRun(in);
            if (!run) return;
            Put(*run, nullptr);
        }
        in.SkipByte();
    }

    void Put(CodeRun run, const uint8_t* map) {
        const int length = std::min(int(run.length), bitmap_.width - x_);
        if (length <= 0) return;
        const uint32_t code = map ? map[run.code] : run.code;
        if (code < 1u << bitmap_.depth && !(skipsCode1_ && code == 1))
            std::fill_n(bitmap_.pixels.begin() + y_ * bitmap_.width + x_, length, code);
        x_ += length;
    }

    DVBBitmap& bitmap_;
    const int left_;
    const bool skipsCode1_;
    int x_, y_;
    uint8_t map2To4_[4] = {0x0, 0x7, 0x8, 0xF}, map2To8_[4] = {0x00, 0x77, 0x88, 0xFF};
    uint8_t map4To8_[16] = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77,
                            0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
};

}  // namespace

void DecodePixelData(std::span<const uint8_t> field, int x, int y, bool skipsCode1, DVBBitmap& bitmap) {
    FieldDecoder(x, y, skipsCode1, bitmap).Decode(CBitStream(field));
}

}  // namespace av
