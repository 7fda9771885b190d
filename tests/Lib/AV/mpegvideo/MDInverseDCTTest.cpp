// The inverse DCT against one in floating point, as IEEE 1180 measures it.
#include "Lib/AV/mpegvideo/kernels/MDInverseDCT.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>

namespace {

using Block = std::array<double, 64>;

/// Both directions: forward from samples to coefficients, or back.
Block Transform(const Block& in, bool isForward) {
    static const Block kBasis = [] {  // [frequency][place]
        Block basis;
        for (size_t k = 0; k < 8; ++k)
            for (size_t x = 0; x < 8; ++x)
                basis[k * 8 + x] = (k == 0 ? std::sqrt(0.125) : 0.5) *
                                   std::cos((2 * double(x) + 1) * double(k) * std::acos(-1.0) / 16);
        return basis;
    }();
    const auto factor = [&](size_t to, size_t from) {
        return isForward ? kBasis[to * 8 + from] : kBasis[from * 8 + to];
    };
    Block rows{}, out{};
    for (size_t y = 0; y < 8; ++y)
        for (size_t x = 0; x < 8; ++x)
            for (size_t i = 0; i < 8; ++i) rows[y * 8 + x] += factor(x, i) * in[y * 8 + i];
    for (size_t y = 0; y < 8; ++y)
        for (size_t x = 0; x < 8; ++x)
            for (size_t i = 0; i < 8; ++i) out[y * 8 + x] += factor(y, i) * rows[i * 8 + x];
    return out;
}

int RoundTo(double value, int low, int high) {
    return std::clamp(int(std::lround(value)), low, high);
}

TEST(MDInverseDCT, IsAsAccurateAsDecodersMustBe) {
    constexpr int kBlocks = 10000;
    std::minstd_rand random;
    for (int largest : {256, 5, 300}) {
        for (int sign : {1, -1}) {
            SCOPED_TRACE(largest * sign);
            Block errors{}, squares{};
            int peak = 0;
            for (int i = 0; i < kBlocks; ++i) {
                Block samples;
                for (double& sample : samples)
                    sample = sign * (int(random() % uint32_t(2 * largest + 1)) - largest);
                Block coefficients = Transform(samples, true);
                alignas(16) int16_t values[64], sums[64];
                for (size_t k = 0; k < 64; ++k)
                    coefficients[k] = values[k] = int16_t(RoundTo(coefficients[k], -2048, 2047));
                const Block expected = Transform(coefficients, false);
                uint8_t black[64] = {};
                MDAddInverseDCT({values, 8, false}, black, 8, sums);
                for (size_t k = 0; k < 64; ++k) {
                    const int error = std::clamp<int>(sums[k], -256, 255) - RoundTo(expected[k], -256, 255);
                    peak = std::max(peak, std::abs(error));
                    errors[k] += double(error) / kBlocks;
                    squares[k] += double(error * error) / kBlocks;
                }
            }
            double mean = 0, meanSquare = 0;
            for (size_t k = 0; k < 64; ++k) {
                EXPECT_LE(squares[k], 0.06) << k;
                EXPECT_LE(std::abs(errors[k]), 0.015) << k;
                mean += errors[k] / 64;
                meanSquare += squares[k] / 64;
            }
            EXPECT_LE(peak, 1);
            EXPECT_LE(meanSquare, 0.02);
            EXPECT_LE(std::abs(mean), 0.0015);
        }
    }
}

/// The shortcuts for rows without coefficients change nothing.
TEST(MDInverseDCT, LeavesOutWhatIsZero) {
    std::minstd_rand random;
    for (int i = 0; i < 2000; ++i) {
        alignas(16) int16_t few[64] = {}, all[64] = {};
        const int rows = 1 + i % 8;
        for (int k = 0; k < 5; ++k) few[random() % uint32_t(8 * rows)] = int16_t(int(random() % 1000) - 500);
        const bool hasLastOne = rows < 8 && i % 3 == 0;
        std::ranges::copy(few, all);
        if (hasLastOne) all[63] = 1;
        uint8_t expected[64], stored[64];
        MDStoreInverseDCT({all, 8, false}, expected, 8);
        MDStoreInverseDCT({few, rows, hasLastOne}, stored, 8);
        EXPECT_TRUE(std::ranges::equal(stored, expected)) << i;
        EXPECT_EQ(std::ranges::count(few, 0), 64);
    }
}

}  // namespace
