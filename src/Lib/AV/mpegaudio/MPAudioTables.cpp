#include "Lib/AV/mpegaudio/MPAudioTables.h"

#include <cmath>
#include <cstddef>

namespace av {

namespace {

// The first half of the synthesis window D, times 65536 (ISO/IEC 11172-3, table 3-B.3).
constexpr int32_t kWindow[257] = {
    0,      -1,     -1,     -1,     -1,     -1,     -1,     -2,     -2,     -2,     -2,     -3,     -3,
    -4,     -4,     -5,     -5,     -6,     -7,     -7,     -8,     -9,     -10,    -11,    -13,    -14,
    -16,    -17,    -19,    -21,    -24,    -26,    -29,    -31,    -35,    -38,    -41,    -45,    -49,
    -53,    -58,    -63,    -68,    -73,    -79,    -85,    -91,    -97,    -104,   -111,   -117,   -125,
    -132,   -139,   -147,   -154,   -161,   -169,   -176,   -183,   -190,   -196,   -202,   -208,   213,
    218,    222,    225,    227,    228,    228,    227,    224,    221,    215,    208,    200,    189,
    177,    163,    146,    127,    106,    83,     57,     29,     -2,     -36,    -72,    -111,   -153,
    -197,   -244,   -294,   -347,   -401,   -459,   -519,   -581,   -645,   -711,   -779,   -848,   -919,
    -991,   -1064,  -1137,  -1210,  -1283,  -1356,  -1428,  -1498,  -1567,  -1634,  -1698,  -1759,  -1817,
    -1870,  -1919,  -1962,  -2001,  -2032,  -2057,  -2075,  -2085,  -2087,  -2080,  -2063,  2037,   2000,
    1952,   1893,   1822,   1739,   1644,   1535,   1414,   1280,   1131,   970,    794,    605,    402,
    185,    -45,    -288,   -545,   -814,   -1095,  -1388,  -1692,  -2006,  -2330,  -2663,  -3004,  -3351,
    -3705,  -4063,  -4425,  -4788,  -5153,  -5517,  -5879,  -6237,  -6589,  -6935,  -7271,  -7597,  -7910,
    -8209,  -8491,  -8755,  -8998,  -9219,  -9416,  -9585,  -9727,  -9838,  -9916,  -9959,  -9966,  -9935,
    -9863,  -9750,  -9592,  -9389,  -9139,  -8840,  -8492,  -8092,  -7640,  -7134,  6574,   5959,   5288,
    4561,   3776,   2935,   2037,   1082,   70,     -998,   -2122,  -3300,  -4533,  -5818,  -7154,  -8540,
    -9975,  -11455, -12980, -14548, -16155, -17799, -19478, -21189, -22929, -24694, -26482, -28289, -30112,
    -31947, -33791, -35640, -37489, -39336, -41176, -43006, -44821, -46617, -48390, -50137, -51853, -53534,
    -55178, -56778, -58333, -59838, -61289, -62684, -64019, -65290, -66494, -67629, -68692, -69679, -70590,
    -71420, -72169, -72835, -73415, -73908, -74313, -74630, -74856, -74992, 75038};

// A list shorter than 16 entries is filled up with zeros. The list needs 2^bits entries, so that
// the filling is out of reach: a 3-bit field can't get beyond entry 7.
constexpr MPAudioAllocRow MakeRow(uint8_t bits, std::array<uint8_t, 16> classes) {
    return {bits, classes};
}

// Quantiser classes by allocation value.
constexpr MPAudioAllocRow kFirst = MakeRow(4, {0, 0, 2, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16});
constexpr MPAudioAllocRow kLow = MakeRow(4, {0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 16});
constexpr MPAudioAllocRow kMiddle = MakeRow(3, {0, 0, 1, 2, 3, 4, 5, 16});
constexpr MPAudioAllocRow kHigh = MakeRow(2, {0, 0, 1, 16});
constexpr MPAudioAllocRow kNarrowLow = MakeRow(4, {0, 0, 1, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15});
constexpr MPAudioAllocRow kNarrowHigh = MakeRow(3, {0, 0, 1, 3, 4, 5, 6, 7});
constexpr MPAudioAllocRow kHalfRateLow = MakeRow(4, {0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14});
constexpr MPAudioAllocRow kHalfRateHigh = MakeRow(2, {0, 0, 1, 3});

// Indexed by subband. Two selectors share these rows, one of them stopping after 27, so a change
// to the first 27 alters both tables.
constexpr const MPAudioAllocRow* kWideRows[30] = {
    &kFirst,  &kFirst,  &kFirst,  &kLow,    &kLow,    &kLow,    &kLow,    &kLow,    &kLow,    &kLow,
    &kLow,    &kMiddle, &kMiddle, &kMiddle, &kMiddle, &kMiddle, &kMiddle, &kMiddle, &kMiddle, &kMiddle,
    &kMiddle, &kMiddle, &kMiddle, &kHigh,   &kHigh,   &kHigh,   &kHigh,   &kHigh,   &kHigh,   &kHigh};
constexpr const MPAudioAllocRow* kNarrowRows[12] = {&kNarrowLow,  &kNarrowLow,  &kNarrowHigh, &kNarrowHigh,
                                                    &kNarrowHigh, &kNarrowHigh, &kNarrowHigh, &kNarrowHigh,
                                                    &kNarrowHigh, &kNarrowHigh, &kNarrowHigh, &kNarrowHigh};
constexpr const MPAudioAllocRow* kHalfRateRows[30] = {
    &kHalfRateLow,  &kHalfRateLow,  &kHalfRateLow,  &kHalfRateLow,  &kNarrowHigh,   &kNarrowHigh,
    &kNarrowHigh,   &kNarrowHigh,   &kNarrowHigh,   &kNarrowHigh,   &kNarrowHigh,   &kHalfRateHigh,
    &kHalfRateHigh, &kHalfRateHigh, &kHalfRateHigh, &kHalfRateHigh, &kHalfRateHigh, &kHalfRateHigh,
    &kHalfRateHigh, &kHalfRateHigh, &kHalfRateHigh, &kHalfRateHigh, &kHalfRateHigh, &kHalfRateHigh,
    &kHalfRateHigh, &kHalfRateHigh, &kHalfRateHigh, &kHalfRateHigh, &kHalfRateHigh, &kHalfRateHigh};

constexpr MPAudioAllocSelector kAllocTables[5] = {
    {27, kWideRows}, {30, kWideRows}, {8, kNarrowRows}, {12, kNarrowRows}, {30, kHalfRateRows}};

MPAudioSharedTables MakeSharedTables() {
    MPAudioSharedTables tables{};
    // Three steps halve the value: entry 0 is 2, entry 3 is 1 and entry 6 is 0.5. The loop stops
    // before entry 63, which stays 0 from the initialisation.
    for (size_t i = 0; i < 63; ++i) tables.scaleFactors[i] = float(2.0 * std::pow(2.0, -double(i) / 3));
    for (size_t i = 0; i < 64; ++i) {
        for (size_t k = 0; k < 32; ++k) {
            // For one k, 16 neighbouring values of i lie side by side: i = 17 and k = 2 go to 512
            // + 32 + 1 = 545.
            tables.matrix[512 * (i / 16) + 16 * k + i % 16] =
                float(std::cos(double((16 + i) * (2 * k + 1)) * M_PI / 64));
        }
    }
    // Entries behind 256 are read backwards from the first half. Entry 257 takes entry 255 with
    // its sign turned, -74992 becoming 74992, while multiples of 64 keep theirs: entry 320 takes
    // 6574 from entry 192 as it is.
    for (size_t i = 0; i < 512; ++i) {
        const bool mirrored = i > 256;
        const int32_t value = kWindow[mirrored ? 512 - i : i];
        // The standard prints nine decimals, and that is what decoders use.
        const double printed = std::round(value / 65536.0 * 1e9) * 1e-9;
        // The rounding shows in small entries: -1 / 65536 = -0.0000152587890625 has become
        // -0.000015259.
        tables.window[i] = float(mirrored && i % 64 != 0 ? -printed : printed);
    }
    return tables;
}

}  // namespace

// The offset puts the middle code at 0: with 5 levels and 3 sample bits, codes 0, 2 and 4 become
// -4, -2 and 0, and times 0.4 plus 0.8 that is -0.8, 0 and 0.8. The classes with 3, 5 and 9 levels
// are grouped: their 27, 125 and 729 combinations of three samples fit in 5, 7 and 10 bits.
constinit const std::array<MPAudioQuantClass, 17> kMPAudioQuantClasses = {{
    {3, 5, 2, 0.66666668653, 0.66666668653},
    {5, 7, 3, 0.40000000596, 0.80000001192},
    {7, 3, 3, 0.28571429849, 0.28571429849},
    {9, 10, 4, 0.22222222388, 0.88888889551},
    {15, 4, 4, 0.13333334029, 0.13333334029},
    {31, 5, 5, 0.06451612711, 0.06451612711},
    {63, 6, 6, 0.03174603358, 0.03174603358},
    {127, 7, 7, 0.01574803144, 0.01574803144},
    {255, 8, 8, 0.00784313772, 0.00784313772},
    {511, 9, 9, 0.0039138943, 0.0039138943},
    {1023, 10, 10, 0.00195503421, 0.00195503421},
    {2047, 11, 11, 0.00097703957, 0.00097703957},
    {4095, 12, 12, 0.00048840052, 0.00048840052},
    {8191, 13, 13, 0.00024417043, 0.00024417043},
    {16383, 14, 14, 0.00012207776, 0.00012207776},
    {32767, 15, 15, 6.103702e-05, 6.103703e-05},
    {65535, 16, 16, 3.051804e-05, 3.051805e-05},
}};

// The number indexes the array directly, so it must be 0 to 4.
const MPAudioAllocSelector& GetMPAudioAllocTable(int table) {
    return kAllocTables[table];
}

// The first caller builds the tables; C++ makes other threads that arrive meanwhile wait until
// they are complete.
const MPAudioSharedTables& GetMPAudioSharedTables() {
    static const MPAudioSharedTables tables = MakeSharedTables();
    return tables;
}

}  // namespace av
