/*
 * Recognises DV by comparing the top three bits of each 80-byte block with the section type due at
 * its place.
 */
#include "media/bitstream/DVHeaders.h"

namespace {

constexpr size_t kBlockSize = 80, kSequenceBlocks = 150;

// The type of a section, which each block begins with.
int GetSectionType(size_t block) {
    enum { kHeader = 0, kSubcode = 1, kVAUX = 2, kAudio = 3, kVideo = 4 };
    // After these six blocks come nine groups of one audio and 15 video blocks, which makes 150.
    if (block < 6) return block == 0 ? kHeader : block < 3 ? kSubcode : kVAUX;
    return (block - 6) % 16 == 0 ? kAudio : kVideo;
}

}  // namespace

bool IsDVFrame(std::span<const uint8_t> frame) {
    const size_t count = frame.size() / kBlockSize;
    size_t right = 0;
    for (size_t i = 0; i < count; ++i)
        right += frame[i * kBlockSize] >> 5 == GetSectionType(i % kSequenceBlocks);
    // Exactly half isn't enough, so an empty frame fails too.
    return right > count / 2;
}
