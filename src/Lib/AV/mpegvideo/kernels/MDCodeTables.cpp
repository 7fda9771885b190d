/*
 * Spells the variable-length codes out as strings of bits and unfolds them at compile time into
 * tables, so that decoding a code takes one lookup with the next bits of the stream. A code
 * shorter than the window fills each entry that begins with it, and an entry that no code reaches
 * keeps length 0. The plain codes go through MDMakeCodeTable, while those of the coefficients go
 * through CoefficientTableMaker, which adds the sign bit and splits them over a common and a rare
 * part. Two codes that begin alike stop the compilation.
 */
#include "Lib/AV/mpegvideo/kernels/MDCodeTables.h"

namespace av {

namespace {

// The longest code has 11 bits, which sets the window. "011" fills the 256 entries from 3 << 8 =
// 768 to 1023, all with value 2 and length 3. Stuffing and escape lie just above the largest
// increment, 33, so a reader has to tell them apart before it counts with the value.
constexpr MDCodeWord kAddressIncrements[] = {
    {"1", 1},
    {"011", 2},
    {"010", 3},
    {"0011", 4},
    {"0010", 5},
    {"0001 1", 6},
    {"0001 0", 7},
    {"0000 111", 8},
    {"0000 110", 9},
    {"0000 1011", 10},
    {"0000 1010", 11},
    {"0000 1001", 12},
    {"0000 1000", 13},
    {"0000 0111", 14},
    {"0000 0110", 15},
    {"0000 0101 11", 16},
    {"0000 0101 10", 17},
    {"0000 0101 01", 18},
    {"0000 0101 00", 19},
    {"0000 0100 11", 20},
    {"0000 0100 10", 21},
    {"0000 0100 011", 22},
    {"0000 0100 010", 23},
    {"0000 0100 001", 24},
    {"0000 0100 000", 25},
    {"0000 0011 111", 26},
    {"0000 0011 110", 27},
    {"0000 0011 101", 28},
    {"0000 0011 100", 29},
    {"0000 0011 011", 30},
    {"0000 0011 010", 31},
    {"0000 0011 001", 32},
    {"0000 0011 000", 33},
    {"0000 0001 111", kMDStuffing},
    {"0000 0001 000", kMDEscape},
};

// As plain integers the flags can be combined without casts. Together they stay below 32, so the
// sum fits the int8_t of a table entry.
constexpr int kIntra = kMDIntraMacroblock, kPattern = kMDHasPattern, kQuant = kMDHasQuantiser;
constexpr int kForward = kMDMotionForward, kBackward = kMDMotionBackward;

// A window that begins with 00 matches neither code and finds length 0.
constexpr MDCodeWord kIntraTypes[] = {
    {"1", kIntra},
    {"01", kIntra | kQuant},
};
// The second and sixth types have a pattern but neither motion nor the intra flag, so a macroblock
// without motion isn't always intra.
constexpr MDCodeWord kPredictedTypes[] = {
    {"1", kForward | kPattern},
    {"01", kPattern},
    {"001", kForward},
    {"0001 1", kIntra},
    {"0001 0", kForward | kPattern | kQuant},
    {"0000 1", kPattern | kQuant},
    {"0000 01", kIntra | kQuant},
};
// Here each type that isn't intra has at least one direction of motion. Six zero bits are no code
// in this table or in the one before.
constexpr MDCodeWord kBidirectionalTypes[] = {
    {"10", kForward | kBackward},
    {"11", kForward | kBackward | kPattern},
    {"010", kBackward},
    {"011", kBackward | kPattern},
    {"0010", kForward},
    {"0011", kForward | kPattern},
    {"0001 1", kIntra},
    {"0001 0", kForward | kBackward | kPattern | kQuant},
    {"0000 11", kForward | kPattern | kQuant},
    {"0000 10", kBackward | kPattern | kQuant},
    {"0000 01", kIntra | kQuant},
};

// Each value from 0 to 63 occurs once, one bit for each of six blocks; the commonest, 60 = 111100,
// has the four luma blocks and no chroma. The codes leave just one window of nine bits without a
// meaning, that of nine zeros.
constexpr MDCodeWord kBlockPatterns[] = {
    {"111", 60},         {"1101", 4},         {"1100", 8},         {"1011", 16},        {"1010", 32},
    {"1001 1", 12},      {"1001 0", 48},      {"1000 1", 20},      {"1000 0", 40},      {"0111 1", 28},
    {"0111 0", 44},      {"0110 1", 52},      {"0110 0", 56},      {"0101 1", 1},       {"0101 0", 61},
    {"0100 1", 2},       {"0100 0", 62},      {"0011 11", 24},     {"0011 10", 36},     {"0011 01", 3},
    {"0011 00", 63},     {"0010 111", 5},     {"0010 110", 9},     {"0010 101", 17},    {"0010 100", 33},
    {"0010 011", 6},     {"0010 010", 10},    {"0010 001", 18},    {"0010 000", 34},    {"0001 1111", 7},
    {"0001 1110", 11},   {"0001 1101", 19},   {"0001 1100", 35},   {"0001 1011", 13},   {"0001 1010", 49},
    {"0001 1001", 21},   {"0001 1000", 41},   {"0001 0111", 14},   {"0001 0110", 50},   {"0001 0101", 22},
    {"0001 0100", 42},   {"0001 0011", 15},   {"0001 0010", 51},   {"0001 0001", 23},   {"0001 0000", 43},
    {"0000 1111", 25},   {"0000 1110", 37},   {"0000 1101", 26},   {"0000 1100", 38},   {"0000 1011", 29},
    {"0000 1010", 45},   {"0000 1001", 53},   {"0000 1000", 57},   {"0000 0111", 30},   {"0000 0110", 46},
    {"0000 0101", 54},   {"0000 0100", 58},   {"0000 0011 1", 31}, {"0000 0011 0", 47}, {"0000 0010 1", 55},
    {"0000 0010 0", 59}, {"0000 0001 1", 27}, {"0000 0001 0", 39}, {"0000 0000 1", 0},
};

// Magnitudes from 0 to 16. The length doesn't count a sign bit, which has to be read separately.
// The windows 0 to 11 of the 1024 are no code and keep length 0, which a reader has to check.
constexpr MDCodeWord kMotionCodes[] = {
    {"1", 0},
    {"01", 1},
    {"001", 2},
    {"0001", 3},
    {"0000 11", 4},
    {"0000 101", 5},
    {"0000 100", 6},
    {"0000 011", 7},
    {"0000 0101 1", 8},
    {"0000 0101 0", 9},
    {"0000 0100 1", 10},
    {"0000 0100 01", 11},
    {"0000 0100 00", 12},
    {"0000 0011 11", 13},
    {"0000 0011 10", 14},
    {"0000 0011 01", 15},
    {"0000 0011 00", 16},
};

// The value is the number of bits in the difference that follows, 0 meaning that none do. These
// codes, like the chroma ones, use up all windows of ten bits: whatever the stream holds, a lookup
// finds a code. ReadIntra depends on that, as it doesn't check the length.
constexpr MDCodeWord kLumaDCSizes[] = {
    {"100", 0},      {"00", 1},        {"01", 2},           {"101", 3},
    {"110", 4},      {"1110", 5},      {"1111 0", 6},       {"1111 10", 7},
    {"1111 110", 8}, {"1111 1110", 9}, {"1111 1111 0", 10}, {"1111 1111 1", 11},
};
// The last two codes have ten bits, one more than the longest for luma, and so set the window for
// both tables.
constexpr MDCodeWord kChromaDCSizes[] = {
    {"00", 0},
    {"01", 1},
    {"10", 2},
    {"110", 3},
    {"1110", 4},
    {"1111 0", 5},
    {"1111 10", 6},
    {"1111 110", 7},
    {"1111 1110", 8},
    {"1111 1111 0", 9},
    {"1111 1111 10", 10},
    {"1111 1111 11", 11},
};

// A code without its sign bit, the number of zeros before the coefficient, and its magnitude.
struct CoefficientWord {
    std::string_view bits;
    int run, level;
};

// "11" is the code for a lone 1 anywhere but at the start of a non-intra block, where Read takes
// the shorter form itself before it comes to this table. The end of the block, "10", and the
// escape aren't listed here, as MakeCoefficientTable adds them.
constexpr CoefficientWord kTableZero[] = {
    {"11", 0, 1},
    {"011", 1, 1},
    {"0100", 0, 2},
    {"0101", 2, 1},
    {"0010 1", 0, 3},
    {"0011 1", 3, 1},
    {"0011 0", 4, 1},
    {"0001 10", 1, 2},
    {"0001 11", 5, 1},
    {"0001 01", 6, 1},
    {"0001 00", 7, 1},
    {"0000 110", 0, 4},
    {"0000 100", 2, 2},
    {"0000 111", 8, 1},
    {"0000 101", 9, 1},
    {"0010 0110", 0, 5},
    {"0010 0001", 0, 6},
    {"0010 0101", 1, 3},
    {"0010 0100", 3, 2},
    {"0010 0111", 10, 1},
    {"0010 0011", 11, 1},
    {"0010 0010", 12, 1},
    {"0010 0000", 13, 1},
    {"0000 0010 10", 0, 7},
    {"0000 0011 00", 1, 4},
    {"0000 0010 11", 2, 3},
    {"0000 0011 11", 4, 2},
    {"0000 0010 01", 5, 2},
    {"0000 0011 10", 14, 1},
    {"0000 0011 01", 15, 1},
    {"0000 0010 00", 16, 1},
    {"0000 0001 1101", 0, 8},
    {"0000 0001 1000", 0, 9},
    {"0000 0001 0011", 0, 10},
    {"0000 0001 0000", 0, 11},
    {"0000 0001 1011", 1, 5},
    {"0000 0001 0100", 2, 4},
    {"0000 0000 1101 0", 0, 12},
    {"0000 0000 1100 1", 0, 13},
    {"0000 0000 1100 0", 0, 14},
    {"0000 0000 1011 1", 0, 15},
};

// "10" is a coefficient here but the end of the block in the other table, so a block read with the
// wrong table goes astray at once. "0110" is kept free for the end of the block.
constexpr CoefficientWord kTableOne[] = {
    {"10", 0, 1},           {"010", 1, 1},          {"110", 0, 2},           {"0010 1", 2, 1},
    {"0111", 0, 3},         {"0011 1", 3, 1},       {"0001 10", 4, 1},       {"0011 0", 1, 2},
    {"0001 11", 5, 1},      {"0000 110", 6, 1},     {"0000 100", 7, 1},      {"1110 0", 0, 4},
    {"0000 111", 2, 2},     {"0000 101", 8, 1},     {"1111 000", 9, 1},      {"1110 1", 0, 5},
    {"0001 01", 0, 6},      {"1111 001", 1, 3},     {"0010 0110", 3, 2},     {"1111 010", 10, 1},
    {"0010 0001", 11, 1},   {"0010 0101", 12, 1},   {"0010 0100", 13, 1},    {"0001 00", 0, 7},
    {"0010 0111", 1, 4},    {"1111 1100", 2, 3},    {"1111 1101", 4, 2},     {"0000 0010 0", 5, 2},
    {"0000 0010 1", 14, 1}, {"0000 0011 1", 15, 1}, {"0000 0011 01", 16, 1}, {"1111 011", 0, 8},
    {"1111 100", 0, 9},     {"0010 0011", 0, 10},   {"0010 0010", 0, 11},    {"0010 0000", 1, 5},
    {"0000 0011 00", 2, 4}, {"1111 1010", 0, 12},   {"1111 1011", 0, 13},    {"1111 1110", 0, 14},
    {"1111 1111", 0, 15},
};

/// Both tables share their longest codes.
constexpr CoefficientWord kSharedWords[] = {
    {"0000 0001 1100", 3, 3},       {"0000 0001 0010", 4, 3},       {"0000 0001 1110", 6, 2},
    {"0000 0001 0101", 7, 2},       {"0000 0001 0001", 8, 2},       {"0000 0001 1111", 17, 1},
    {"0000 0001 1010", 18, 1},      {"0000 0001 1001", 19, 1},      {"0000 0001 0111", 20, 1},
    {"0000 0001 0110", 21, 1},      {"0000 0000 1011 0", 1, 6},     {"0000 0000 1010 1", 1, 7},
    {"0000 0000 1010 0", 2, 5},     {"0000 0000 1001 1", 3, 4},     {"0000 0000 1001 0", 5, 3},
    {"0000 0000 1000 1", 9, 2},     {"0000 0000 1000 0", 10, 2},    {"0000 0000 1111 1", 22, 1},
    {"0000 0000 1111 0", 23, 1},    {"0000 0000 1110 1", 24, 1},    {"0000 0000 1110 0", 25, 1},
    {"0000 0000 1101 1", 26, 1},    {"0000 0000 0111 11", 0, 16},   {"0000 0000 0111 10", 0, 17},
    {"0000 0000 0111 01", 0, 18},   {"0000 0000 0111 00", 0, 19},   {"0000 0000 0110 11", 0, 20},
    {"0000 0000 0110 10", 0, 21},   {"0000 0000 0110 01", 0, 22},   {"0000 0000 0110 00", 0, 23},
    {"0000 0000 0101 11", 0, 24},   {"0000 0000 0101 10", 0, 25},   {"0000 0000 0101 01", 0, 26},
    {"0000 0000 0101 00", 0, 27},   {"0000 0000 0100 11", 0, 28},   {"0000 0000 0100 10", 0, 29},
    {"0000 0000 0100 01", 0, 30},   {"0000 0000 0100 00", 0, 31},   {"0000 0000 0011 000", 0, 32},
    {"0000 0000 0010 111", 0, 33},  {"0000 0000 0010 110", 0, 34},  {"0000 0000 0010 101", 0, 35},
    {"0000 0000 0010 100", 0, 36},  {"0000 0000 0010 011", 0, 37},  {"0000 0000 0010 010", 0, 38},
    {"0000 0000 0010 001", 0, 39},  {"0000 0000 0010 000", 0, 40},  {"0000 0000 0011 111", 1, 8},
    {"0000 0000 0011 110", 1, 9},   {"0000 0000 0011 101", 1, 10},  {"0000 0000 0011 100", 1, 11},
    {"0000 0000 0011 011", 1, 12},  {"0000 0000 0011 010", 1, 13},  {"0000 0000 0011 001", 1, 14},
    {"0000 0000 0001 0011", 1, 15}, {"0000 0000 0001 0010", 1, 16}, {"0000 0000 0001 0001", 1, 17},
    {"0000 0000 0001 0000", 1, 18}, {"0000 0000 0001 0100", 6, 3},  {"0000 0000 0001 1010", 11, 2},
    {"0000 0000 0001 1001", 12, 2}, {"0000 0000 0001 1000", 13, 2}, {"0000 0000 0001 0111", 14, 2},
    {"0000 0000 0001 0110", 15, 2}, {"0000 0000 0001 0101", 16, 2}, {"0000 0000 0001 1111", 27, 1},
    {"0000 0000 0001 1110", 28, 1}, {"0000 0000 0001 1101", 29, 1}, {"0000 0000 0001 1100", 30, 1},
    {"0000 0000 0001 1011", 31, 1},
};

// Catches a word that was lost or added by mistake; the end of the block and the escape don't
// count. Codes that collide are caught in Set.
static_assert(std::size(kTableZero) + std::size(kSharedWords) == 111);
static_assert(std::size(kTableOne) + std::size(kSharedWords) == 111);

// Collects the codes of one table, each in the part where MDCoefficientTable::Find will look for
// it.
class CoefficientTableMaker {
public:
    constexpr void Add(std::string_view bits, MDCoefficient meaning) {
        // The longest code has 16 bits and a sign. The other two numbers have to agree with the
        // shifts in Find.
        constexpr int kMaxLength = 17, kRareZeros = 6, kCommonBits = 9;
        size_t code = 0;
        int length = 0;
        for (char bit : bits)
            if (bit != ' ') code = code * 2 + size_t(bit - '0'), ++length;
        meaning.length = uint8_t(length);
        // The range of 17-bit windows that begin with this code. "01000" has first = 8 << 12 =
        // 32768 and end = 36864, which in steps of 256 are the common entries 128 to 143.
        const size_t first = code << (kMaxLength - length),
                     end = first + (size_t(1) << (kMaxLength - length));
        // Behind six zeros the window is below 2048 and serves as the index as it is. A code of 11
        // bits such as "0000 0010 100" fills 64 entries, from 20 << 6 = 1280.
        if (first >> (kMaxLength - kRareZeros) == 0) {
            for (size_t i = first; i < end; ++i) Set(table.rare[i], meaning);
        } else {
            // A code that comes here may have nine bits at most with its sign, or it would not
            // fill whole entries.
            for (size_t i = first >> (kMaxLength - kCommonBits); i < end >> (kMaxLength - kCommonBits); ++i)
                Set(table.common[i], meaning);
        }
    }
    constexpr void Add(const CoefficientWord& word) {
        char bits[32] = {};
        word.bits.copy(bits, word.bits.size());
        for (int sign : {0, 1}) {
            bits[word.bits.size()] = char('0' + sign);
            // Each word becomes two codes, and the run counts the coefficient too, so a reader
            // just adds it to its index. "0101" with run 2 and level 1 yields "01010" for 1 and
            // "01011" for -1, both with run 3. The other Add fills in the length.
            Add({bits, word.bits.size() + 1}, {uint8_t(word.level), int8_t(-sign), uint8_t(word.run + 1), 0});
        }
    }

    MDCoefficientTable table{};

private:
    static constexpr void Set(MDCoefficient& entry, const MDCoefficient& meaning) {
        // The tables are made in constant expressions, where reaching a throw is a compile error;
        // nothing is thrown at run time. Length 0 marks an entry as still free.
        if (entry.length != 0) throw "two codes begin alike";
        entry = meaning;
    }
};

template <size_t count>
constexpr MDCoefficientTable MakeCoefficientTable(const CoefficientWord (&words)[count],
                                                  std::string_view endOfBlock) {
    CoefficientTableMaker maker;
    // Magnitude 0 makes the run a mark rather than a distance. Neither mark has a sign bit, so
    // they go to the first Add directly. An entry left untouched reads as kMDInvalidCode, because
    // that mark is 0.
    maker.Add(endOfBlock, {0, 0, kMDEndOfBlock, 0});
    // Only the six bits of the escape itself. The run and level behind it have a fixed length, and
    // the level differs between the standards, so Read takes them from the stream.
    maker.Add("0000 01", {0, 0, kMDEscapeCode, 0});
    for (const CoefficientWord& word : words) maker.Add(word);
    for (const CoefficientWord& word : kSharedWords) maker.Add(word);
    return maker.table;
}

}  // namespace

// A constexpr variable would be visible in this file alone; the extern declarations in the header
// make these tables available to others. The window given to MDMakeCodeTable has to match the
// number of bits a reader peeks at.
constexpr std::array<MDCode, 2048> MDAddressIncrements = MDMakeCodeTable<11>(kAddressIncrements);
constexpr std::array<std::array<MDCode, 64>, 3> MDMacroblockTypes = {MDMakeCodeTable<6>(kIntraTypes),
                                                                     MDMakeCodeTable<6>(kPredictedTypes),
                                                                     MDMakeCodeTable<6>(kBidirectionalTypes)};
constexpr std::array<MDCode, 512> MDBlockPatterns = MDMakeCodeTable<9>(kBlockPatterns);
constexpr std::array<MDCode, 1024> MDMotionCodes = MDMakeCodeTable<10>(kMotionCodes);
constexpr std::array<std::array<MDCode, 1024>, 2> MDDCSizes = {MDMakeCodeTable<10>(kLumaDCSizes),
                                                               MDMakeCodeTable<10>(kChromaDCSizes)};
// Each table needs its own end of block: "0110" would collide with "011" in the first, and "10"
// with a coefficient in the second.
constexpr std::array<MDCoefficientTable, 2> MDCoefficientTables = {MakeCoefficientTable(kTableZero, "10"),
                                                                   MakeCoefficientTable(kTableOne, "0110")};

}  // namespace av
