// One block, and the frames that are laced in it; MatroskaSyntax.h has the record.
#include "import/readers/mkv/MatroskaSyntax.h"

namespace {

enum Lacing { kNone = 0, kXiph = 1, kFixedSize = 2, kEBML = 3 };

int64_t ReadXiphLaceSize(EBMLByteReader& in) {
    int64_t size = 0;
    for (uint64_t byte = 255; byte == 255 && in.IsGood(); size += int64_t(byte)) byte = in.ReadUInt(1);
    return size;
}

// The sizes of all frames but the last, which has the rest of the block.
void ReadLaceSizes(EBMLByteReader& in, int lacing, int64_t end, MatroskaBlock& block) {
    auto sizes = std::make_unique<int32_t[]>(size_t(block.GetFrameCount()));
    int64_t size = 0, sum = 0;
    for (int i = 0; i < block.laceCount; ++i) {
        if (lacing == kXiph) {
            size = ReadXiphLaceSize(in);
        } else {
            size = i == 0 ? int64_t(in.ReadVInt()) : size + in.ReadSignedVInt();
        }
        if (!in.IsGood()) return;
        if (size < 0 || size > end - in.GetPosition() - sum) return in.Fail(kErrNoUsableStream);
        sizes[size_t(i)] = int32_t(size);
        sum += size;
    }
    const int64_t last = end - in.GetPosition() - sum;
    if (last < 0) return in.Fail(kErrNoUsableStream);
    sizes[block.laceCount] = int32_t(last);
    block.laceSizes = std::move(sizes);
}

}  // namespace

void MatroskaReadBlock(EBMLByteReader& in, int64_t size, MatroskaBlock& block) {
    const int64_t end = in.GetPosition() + size;
    if (size < 4 || size > INT32_MAX) return in.Fail(kErrNoUsableStream);
    block.trackNumber = in.ReadVInt();
    block.relativeTime = int16_t(in.ReadSInt(2));
    block.flags = uint8_t(in.ReadUInt(1));
    const int lacing = block.flags >> 1 & 3;
    if (lacing != kNone) block.laceCount = uint8_t(in.ReadUInt(1));
    if (in.IsGood() && in.GetPosition() > end) in.Fail(kErrNoUsableStream);
    if (in.IsGood() && (lacing == kXiph || lacing == kEBML)) ReadLaceSizes(in, lacing, end, block);
    if (!in.IsGood()) return;
    block.position = in.GetPosition();
    block.frameSize = int32_t((end - block.position) / block.GetFrameCount());
    in.Skip(end - block.position);
}
