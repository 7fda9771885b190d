#include "Lib/AV/mpegaudio/MPAudioSynthesis.h"

#include "Lib/AV/mpegaudio/MPAudioTables.h"

#include <cmath>
#include <cstdlib>
#include <cstring>

namespace av {
namespace {

/// Two blocks of both channels go through each step together.
using Vec = float __attribute__((vector_size(16)));
using Codes = int32_t __attribute__((vector_size(16)));

template <class V, class T>
V Load(const T* values) {
    V vector;
    std::memcpy(&vector, values, sizeof vector);
    return vector;
}

Vec LoadTwice(const float* pair) {
    return Vec{pair[0], pair[1], pair[0], pair[1]};
}

/// Entry k: 1 / (2 cos((2k + 1) pi / 2n)).
template <int n>
struct Secants {
    float values[n / 2];

    Secants() {
        for (int k = 0; k < n / 2; ++k) values[k] = float(0.5 / std::cos((2 * k + 1) * M_PI / (2 * n)));
    }
};
template <int n>
const Secants<n> kSecants;

/// Entry i becomes the sum over k of x[k] * cos(i (2k + 1) pi / 2n). Its even entries are the transform of
/// half the size of the sums from both ends, its odd ones are made from that of the weighted differences.
template <int n>
[[gnu::always_inline]] inline void TransformCosines(Vec* x) {
    if constexpr (n > 1) {
        Vec sums[n / 2], differences[n / 2];
#pragma GCC unroll 16
        for (int k = 0; k < n / 2; ++k) {
            sums[k] = x[k] + x[n - 1 - k];
            differences[k] = (x[k] - x[n - 1 - k]) * kSecants<n>.values[k];
        }
        TransformCosines<n / 2>(sums);
        TransformCosines<n / 2>(differences);
#pragma GCC unroll 16
        for (int k = 0; k < n / 2; ++k) {
            x[2 * k] = sums[k];
            x[2 * k + 1] = k + 1 < n / 2 ? differences[k] + differences[k + 1] : differences[k];
        }
    }
}

/// The standard's vector V has 64 entries for each block, but they are the transform's 32 results twice, some
/// with the other sign. Sample j takes one of them from each even block before and another from each odd one.
struct Taps {
    Vec weights[32][16];
    int rows[32][2];

    Taps() {
        const std::array<float, 512>& window = GetMPAudioSharedTables().window;
        for (int j = 0; j < 32; ++j) {
            const float evenSign = j < 16 ? 1 : j == 16 ? 0 : -1;
            rows[j][0] = j < 16 ? 16 + j : j == 16 ? 0 : 48 - j;
            rows[j][1] = std::abs(16 - j);
            for (int age = 0; age < 16; ++age)
                weights[j][age] = Vec{} + window[size_t(j + 32 * age)] * (age % 2 == 0 ? evenSign : -1);
        }
    }
};

}  // namespace

void MPAudioSynthesis::Run(const MPAudioSubbands& subbands, int blocks, float* pairs) {
    for (int block = 0; block < blocks; block += 2) Transform(subbands, block);
    for (int block = 0; block < blocks; block += 4) Window(block, pairs);
    for (auto& row : results_) std::memmove(row, row + blocks, kHistory * sizeof row[0]);
}

void MPAudioSynthesis::Transform(const MPAudioSubbands& subbands, int block) {
    const int part = block / MPAudioSubbands::kBlocksPerPart;
    Vec x[32];
    for (int k = 0; k < 32; ++k)
        x[k] = __builtin_convertvector(Load<Codes>(subbands.codes[k][block]), Vec) *
                   LoadTwice(subbands.factors[k][part]) +
               LoadTwice(subbands.offsets[k][part]);
    TransformCosines<32>(x);
    for (int k = 0; k < 32; ++k) std::memcpy(results_[k][kHistory + block], &x[k], sizeof x[k]);
}

void MPAudioSynthesis::Window(int block, float* pairs) const {
    static const Taps taps;
    for (int j = 0; j < 32; ++j) {
        const auto* const even = results_[taps.rows[j][0]] + kHistory + block;
        const auto* const odd = results_[taps.rows[j][1]] + kHistory + block;
        Vec first = {}, second = {};
#pragma GCC unroll 8
        for (int age = 0; age < 16; age += 2) {
            const Vec evenWeight = taps.weights[j][age], oddWeight = taps.weights[j][age + 1];
            first += evenWeight * Load<Vec>(even[-age]) + oddWeight * Load<Vec>(odd[-age - 1]);
            second += evenWeight * Load<Vec>(even[2 - age]) + oddWeight * Load<Vec>(odd[1 - age]);
        }
        float* out = pairs + 2 * (32 * block + j);
        for (const Vec& both : {first, second}) {
            const float blocks[2][2] = {{both[0], both[1]}, {both[2], both[3]}};
            for (const auto& pair : blocks) {
                std::memcpy(out, pair, sizeof pair);
                out += 64;
            }
        }
    }
}

}  // namespace av
