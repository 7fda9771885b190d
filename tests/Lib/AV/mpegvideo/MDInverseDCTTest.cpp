#include "Lib/AV/mpegvideo/kernels/MDInverseDCT.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <random>

namespace av {

namespace {

using Block = std::array<int16_t, 64>;

/// The samples before they are cut to bytes.
Block Transform(const Block& coefficients, int rows = 8, bool hasLastOne = false) {
    alignas(16) Block block = coefficients, sums;
    uint8_t bytes[64] = {};
    MDAddInverseDCT({block.data(), rows, hasLastOne}, bytes, 8, sums.data());
    EXPECT_EQ(block, Block()) << "ready for the next block";
    return sums;
}

std::array<double, 64> TransformExactly(const std::array<double, 64>& in, bool isInverse) {
    static const auto basis = [] {
        std::array<std::array<double, 8>, 8> cosines;  // [frequency][place]
        for (size_t u = 0; u < 8; ++u)
            for (size_t x = 0; x < 8; ++x)
                cosines[u][x] =
                    (u ? 0.5 : std::sqrt(0.125)) * std::cos(double((2 * x + 1) * u) * std::numbers::pi / 16);
        return cosines;
    }();
    std::array<double, 64> half{}, out{};
    const auto factor = [&](size_t to, size_t from) { return isInverse ? basis[from][to] : basis[to][from]; };
    for (size_t row = 0; row < 8; ++row)
        for (size_t to = 0; to < 8; ++to)
            for (size_t from = 0; from < 8; ++from)
                half[row * 8 + to] += in[row * 8 + from] * factor(to, from);
    for (size_t column = 0; column < 8; ++column)
        for (size_t to = 0; to < 8; ++to)
            for (size_t from = 0; from < 8; ++from)
                out[to * 8 + column] += half[from * 8 + column] * factor(to, from);
    return out;
}

/// The procedure of IEEE 1180: blocks of random samples, there and back.
TEST(MDInverseDCT, IsAccurate) {
    for (const auto& [low, high] : {std::pair{-256, 255}, {-5, 5}, {-300, 300}}) {
        for (int sign : {1, -1}) {
            constexpr int kBlocks = 10000;
            std::minstd_rand random(1);
            std::uniform_int_distribution<int> samples(low, high);
            std::array<double, 64> errors{}, squares{};
            int largest = 0;
            for (int i = 0; i < kBlocks; ++i) {
                std::array<double, 64> in;
                for (double& sample : in) sample = sign * samples(random);
                Block coefficients;
                std::ranges::transform(TransformExactly(in, false), coefficients.begin(), [](double value) {
                    return int16_t(std::clamp(std::lround(value), -2048L, 2047L));
                });
                std::ranges::copy(coefficients, in.begin());
                const std::array<double, 64> exact = TransformExactly(in, true);
                const Block ours = Transform(coefficients);
                for (size_t k = 0; k < 64; ++k) {
                    const int error = std::clamp<int>(ours[k], -256, 255) -
                                      int(std::clamp(std::lround(exact[k]), -256L, 255L));
                    largest = std::max(largest, std::abs(error));
                    errors[k] += error;
                    squares[k] += error * error;
                }
            }
            SCOPED_TRACE(testing::Message() << low << " to " << high << " times " << sign);
            EXPECT_LE(largest, 1);
            double sum = 0, squareSum = 0;
            for (size_t k = 0; k < 64; ++k) {
                EXPECT_LE(squares[k] / kBlocks, 0.06);
                EXPECT_LE(std::abs(errors[k]) / kBlocks, 0.015);
                sum += errors[k];
                squareSum += squares[k];
            }
            EXPECT_LE(squareSum / 64 / kBlocks, 0.02);
            EXPECT_LE(std::abs(sum) / 64 / kBlocks, 0.0015);
        }
    }
}

/// The arithmetic itself, sample by sample: pictures are predicted from its results.
Block TransformPlainly(const Block& in) {
    constexpr int kRounders[] = {65536, 5802, 4520, 3408, 2048, 910, 1024, 746};
    constexpr int kFactors[] = {4, 1, 2, 3, 4, 3, 2, 1};
    const auto saturate = [](int value) { return std::clamp(value, -32768, 32767); };
    std::array<int, 64> rows;
    for (int row = 0; row < 8; ++row) {
        const auto c = [&](int k) {
            return int(std::lround(32768 * std::cos(k * std::numbers::pi / 16) *
                                   std::cos(kFactors[row] * std::numbers::pi / 16)));
        };
        const int16_t* x = &in[size_t(row * 8)];
        const int even[] = {c(4) * (x[0] + x[4]) + c(2) * x[2] + c(6) * x[6],
                            c(4) * (x[0] - x[4]) + c(6) * x[2] - c(2) * x[6],
                            c(4) * (x[0] - x[4]) - c(6) * x[2] + c(2) * x[6],
                            c(4) * (x[0] + x[4]) - c(2) * x[2] - c(6) * x[6]};
        const int odd[] = {c(1) * x[1] + c(3) * x[3] + c(5) * x[5] + c(7) * x[7],
                           c(3) * x[1] - c(7) * x[3] - c(1) * x[5] - c(5) * x[7],
                           c(5) * x[1] - c(1) * x[3] + c(7) * x[5] + c(3) * x[7],
                           c(7) * x[1] - c(5) * x[3] + c(3) * x[5] - c(1) * x[7]};
        for (int k = 0; k < 4; ++k) {
            rows[size_t(row * 8 + k)] = saturate((even[k] + kRounders[row] + odd[k]) >> 12);
            rows[size_t(row * 8 + 7 - k)] = saturate((even[k] + kRounders[row] - odd[k]) >> 12);
        }
    }
    Block out;
    for (size_t column = 0; column < 8; ++column) {
        const auto r = [&](size_t row) { return rows[row * 8 + column]; };
        const auto times = [](int value, int factor) { return (value * factor) >> 16; };
        const auto add = [&](int a, int b) { return saturate(a + b); };
        const int tp7 = add(times(r(7), 13036), r(1)), tm1 = add(times(r(1), 13036), -r(7));
        const int tp3 = add(add(times(r(5), -21746), r(5)), r(3));
        const int tm3 = add(r(5), -add(times(r(3), -21746), r(3)));
        const int d = add(tp7, -tp3), e = add(tm1, -tm3), u = add(d, e), v = add(d, -e);
        const int odd[] = {add(tp3, tp7), add(u, times(u, -19195)), add(times(v, -19195), v), add(tm1, tm3)};
        const int tp2 = add(times(r(6), 27146), r(2)), tm2 = add(times(r(2), 27146), -r(6));
        const int sum = add(r(4), r(0)), difference = add(r(0), -r(4));
        const int even[] = {add(sum, tp2), add(difference, tm2), add(difference, -tm2), add(sum, -tp2)};
        for (size_t k = 0; k < 4; ++k) {
            out[k * 8 + column] = int16_t(add(even[k], odd[k]) >> 5);
            out[(7 - k) * 8 + column] = int16_t(add(even[k], -odd[k]) >> 5);
        }
    }
    return out;
}

TEST(MDInverseDCT, IsExact) {
    std::minstd_rand random(5);
    for (int i = 0; i < 20000; ++i) {
        const int rows = 1 + int(random() % 8), limit = i % 3 == 0 ? 2047 : 200;
        const bool hasLastOne = rows < 8 && random() % 2;
        Block coefficients{};
        for (size_t k = 0; k < size_t(rows * 8); ++k)
            if (random() % 4 == 0) coefficients[k] = int16_t(int(random() % uint32_t(2 * limit + 1)) - limit);
        Block whole = coefficients;
        if (hasLastOne) whole[63] = 1;
        ASSERT_EQ(Transform(coefficients, rows, hasLastOne), TransformPlainly(whole)) << i;
    }
    Block dc{};
    for (int value = 0; value < 256; ++value) {
        dc[0] = int16_t(8 * value);
        Block flat;
        flat.fill(int16_t(value));
        EXPECT_EQ(Transform(dc, 1), flat);
    }
}

}  // namespace

}  // namespace av
