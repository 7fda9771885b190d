// The synthesis filter bank of MPEG audio, for all blocks of a frame at once.
#pragma once

#include <array>
#include <cstdint>

namespace av {

/// What a frame's bits say of its subbands; both channels stand side by side everywhere.
struct MPAudioSubbands {
    static constexpr int kMaxBlocks = 36, kBlocksPerPart = 12;
    template <class T, int count>
    using Pairs = T[32][count][2];

    /// A sample is its code times the factor, plus the offset, which hold for 12 blocks.
    alignas(16) Pairs<int32_t, kMaxBlocks> codes = {};
    Pairs<float, 3> factors = {}, offsets = {};
};

/// Two channels' filter history.
class MPAudioSynthesis {
public:
    /// Writes 32 pairs of samples for each block; the blocks come in fours.
    void Run(const MPAudioSubbands& subbands, int blocks, float* pairs);

private:
    static constexpr int kHistory = 16;

    void Transform(const MPAudioSubbands& subbands, int block);
    void Window(int block, float* pairs) const;

    /// The transform's 32 results for the last blocks and the new ones.
    alignas(16) float results_[32][kHistory + MPAudioSubbands::kMaxBlocks][2] = {};
};

}  // namespace av
