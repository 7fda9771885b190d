#include "core/text/Languages.h"

#include "core/Texts.h"
#include "platform/base/Locale.h"

#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/uloc.h>

#include <algorithm>
#include <iterator>
#include <map>

namespace {

struct Language {
    char three[4], alternativeThree[4];
    char two[3], alternativeTwo[3];
    uint16_t quickTime;
};

// Look-ups take the first row that fits.
constexpr Language kLanguages[] = {
    {"aar", "", "aa", "", 1074},    {"abk", "", "ab", "", 1099},  {"afr", "", "af", "", 141},
    {"amh", "", "am", "", 85},      {"ara", "", "ar", "", 12},    {"asm", "", "as", "", 68},
    {"aym", "", "ay", "", 134},     {"aze", "", "az", "", 49},    {"bak", "", "ba", "", 2091},
    {"bel", "", "be", "", 46},      {"ben", "", "bn", "", 67},    {"bih", "", "bh", "", 2344},
    {"bis", "", "bi", "", 2355},    {"bod", "tib", "bo", "", 63}, {"bos", "", "bs", "", 2547},
    {"bre", "", "br", "", 142},     {"bul", "", "bg", "", 44},    {"cat", "", "ca", "", 130},
    {"ces", "cze", "cs", "", 38},   {"chr", "", "", "", 3346},    {"cos", "", "co", "", 3571},
    {"cym", "wel", "cy", "", 128},  {"dan", "", "da", "", 7},     {"deu", "ger", "de", "", 2},
    {"div", "", "dv", "", 4406},    {"dzo", "", "dz", "", 137},   {"ell", "gre", "el", "", 14},
    {"eng", "", "en", "", 0},       {"epo", "", "eo", "", 94},    {"est", "", "et", "", 27},
    {"eus", "baq", "eu", "", 129},  {"fao", "", "fo", "", 30},    {"fas", "per", "fa", "", 31},
    {"fij", "", "fj", "", 6442},    {"fin", "", "fi", "", 13},    {"fra", "fre", "fr", "", 1},
    {"fry", "", "fy", "", 6745},    {"gla", "", "gd", "", 144},   {"gle", "iri", "ga", "", 35},
    {"glg", "", "gl", "", 140},     {"glv", "", "gv", "", 145},   {"grc", "", "el", "", 148},
    {"grn", "", "gn", "", 133},     {"guj", "", "gu", "", 69},    {"hau", "", "ha", "", 8245},
    {"haw", "", "", "", 8247},      {"heb", "", "he", "iw", 10},  {"hin", "", "hi", "", 21},
    {"hrv", "scr", "hr", "sh", 18}, {"hun", "", "hu", "", 26},    {"hye", "arm", "hy", "", 51},
    {"ibo", "", "ig", "", 9295},    {"iku", "", "iu", "", 143},   {"ile", "", "ie", "", 9605},
    {"ina", "", "ia", "", 9665},    {"ind", "", "id", "in", 81},  {"ipk", "", "ik", "", 9739},
    {"isl", "ice", "is", "", 15},   {"ita", "", "it", "", 3},     {"jav", "jaw", "jv", "jw", 138},
    {"jpn", "", "ja", "", 11},      {"kal", "", "kl", "", 149},   {"kan", "", "kn", "", 73},
    {"kas", "", "ks", "", 61},      {"kat", "geo", "ka", "", 52}, {"kau", "", "kr", "", 11317},
    {"kaz", "", "kk", "", 48},      {"khm", "", "km", "", 78},    {"kin", "", "rw", "", 90},
    {"kir", "", "ky", "", 54},      {"kor", "", "ko", "", 23},    {"kur", "", "ku", "", 60},
    {"lao", "", "lo", "", 79},      {"lat", "", "la", "", 131},   {"lav", "", "lv", "", 28},
    {"lin", "", "ln", "", 12590},   {"lit", "", "lt", "", 24},    {"ltz", "", "lb", "", 12954},
    {"mal", "", "ml", "", 72},      {"mar", "", "mr", "", 66},    {"mkd", "mac", "mk", "", 43},
    {"mlg", "", "mg", "", 93},      {"mlt", "", "mt", "", 16},    {"mni", "", "", "", 13769},
    {"mol", "", "mo", "", 53},      {"mon", "", "mn", "", 57},    {"mri", "mao", "mi", "", 13897},
    {"msa", "may", "ms", "", 83},   {"mya", "bur", "my", "", 77}, {"nau", "", "na", "", 14389},
    {"nep", "", "ne", "", 64},      {"nld", "dut", "nl", "", 4},  {"nob", "", "nb", "", 9},
    {"nno", "non", "nn", "", 151},  {"nor", "", "no", "", 9},     {"nya", "", "ny", "", 92},
    {"oci", "", "oc", "", 15465},   {"ori", "", "or", "", 71},    {"orm", "", "om", "", 87},
    {"pan", "", "pa", "", 70},      {"pap", "", "", "", 16432},   {"pol", "", "pl", "", 25},
    {"por", "", "pt", "", 8},       {"pus", "", "ps", "", 59},    {"que", "", "qu", "", 132},
    {"roh", "", "rm", "", 18920},   {"ron", "rum", "ro", "", 37}, {"run", "", "rn", "", 91},
    {"rus", "", "ru", "", 32},      {"sag", "", "sg", "", 19495}, {"san", "", "sa", "", 65},
    {"smo", "", "sm", "", 19887},   {"sna", "", "sn", "", 19905}, {"snd", "", "sd", "", 62},
    {"sin", "", "si", "", 76},      {"slk", "slo", "sk", "", 39}, {"slv", "", "sl", "", 40},
    {"smi", "sme", "se", "", 29},   {"som", "", "so", "", 88},    {"sot", "", "st", "", 19956},
    {"spa", "esl", "es", "", 6},    {"sqi", "alb", "sq", "", 36}, {"srp", "scc", "sr", "", 42},
    {"ssw", "", "ss", "", 20087},   {"sun", "", "su", "", 139},   {"swa", "", "sw", "", 89},
    {"swe", "sve", "sv", "", 5},    {"syr", "", "", "", 20274},   {"tam", "", "ta", "", 74},
    {"tat", "", "tt", "", 135},     {"tel", "", "te", "", 75},    {"tgk", "", "tg", "", 55},
    {"tgl", "", "tl", "", 82},      {"tha", "", "th", "", 22},    {"tir", "", "ti", "", 86},
    {"ton", "tog", "to", "", 147},  {"tso", "", "ts", "", 21103}, {"tsn", "", "tn", "", 21102},
    {"tuk", "", "tk", "", 56},      {"tur", "", "tr", "", 17},    {"twi", "", "tw", "", 21225},
    {"uig", "", "ug", "", 136},     {"ukr", "", "uk", "", 45},    {"urd", "", "ur", "", 20},
    {"uzb", "", "uz", "", 47},      {"ven", "", "ve", "", 22702}, {"vie", "", "vi", "", 80},
    {"vol", "", "vo", "", 23020},   {"wol", "", "wo", "", 24044}, {"xho", "", "xh", "", 24847},
    {"yid", "", "yi", "ji", 41},    {"yor", "", "yo", "", 26098}, {"zha", "", "za", "", 26881},
    {"zho", "chi", "zh", "", 19},   {"zul", "", "zu", "", 27308},
};
static_assert(std::size(kLanguages) == 155);

constexpr uint32_t kNoLetters = 0;

// Blanks stand where a code has no letter.
constexpr uint32_t CodeOf(const char* letters) {
    if (!*letters) return kNoLetters;
    uint32_t code = 0x2020;
    for (; *letters; ++letters) code = code << 8 | uint8_t(*letters);
    return code;
}

bool IsLetter(uint32_t byte) {
    return byte >= 'a' && byte <= 'z';
}

uint32_t ThreeLetters(uint32_t code) {
    code = (code & 0xFFFFFF) | 0x20202020;
    return IsLetter(code >> 16 & 0xFF) && IsLetter(code >> 8 & 0xFF) && IsLetter(code & 0xFF) ? code
                                                                                              : kNoLetters;
}

uint32_t TwoLetters(uint32_t code) {
    code = (code & 0xFFFF) | 0x20202020;
    return IsLetter(code >> 8 & 0xFF) && IsLetter(code & 0xFF) ? code : kNoLetters;
}

template <class Test>
const Language* Find(Test test) {
    const auto row = std::find_if(std::begin(kLanguages), std::end(kLanguages), test);
    return row == std::end(kLanguages) ? nullptr : row;
}

const Language* FindThree(uint32_t code) {
    const uint32_t letters = ThreeLetters(code);
    if (letters == kNoLetters) return nullptr;
    return Find([&](const Language& row) {
        return CodeOf(row.three) == letters || CodeOf(row.alternativeThree) == letters;
    });
}

const Language* FindTwo(uint32_t code) {
    const uint32_t letters = TwoLetters(code);
    if (letters == kNoLetters) return nullptr;
    return Find([&](const Language& row) {
        return CodeOf(row.two) == letters || CodeOf(row.alternativeTwo) == letters;
    });
}

uint16_t Pack(const char* letters) {
    return uint16_t((letters[0] & 0x1F) << 10 | (letters[1] & 0x1F) << 5 | (letters[2] & 0x1F));
}

/// Empty when there is none.
std::u16string GetDisplayName(const std::string& language, const std::string& locale) {
    char16_t name[200];
    UErrorCode error = U_ZERO_ERROR;
    const int32_t length =
        uloc_getDisplayLanguage(language.c_str(), locale.c_str(), name, int32_t(std::size(name)), &error);
    return U_FAILURE(error) || length <= 0 ? std::u16string() : std::u16string(name, size_t(length));
}

/// In small letters.
std::u16string WithoutAccents(const std::u16string& text) {
    UErrorCode error = U_ZERO_ERROR;
    const icu::UnicodeString parts = icu::Normalizer2::getNFDInstance(error)->normalize(
        icu::UnicodeString(text.data(), int32_t(text.size())).foldCase(), error);
    std::u16string letters(parts.getBuffer(), size_t(parts.length()));
    std::erase_if(letters, [](char16_t c) { return u_charType(c) == U_NON_SPACING_MARK; });
    return letters;
}

std::string LettersOf(uint32_t code, int count) {
    std::string letters;
    for (int i = count - 1; i >= 0; --i) letters += char(code >> (8 * i));
    return letters;
}

}  // namespace

uint32_t ISO639ThreeToTwoLetter(uint32_t code) {
    const Language* row = FindThree(code);
    return row ? CodeOf(row->two) : 0;
}

uint32_t ISO639TwoToThreeLetter(uint32_t code) {
    const Language* row = FindTwo(code);
    return row ? CodeOf(row->three) : 0;
}

uint32_t ISO639CanonicalThreeLetter(uint32_t code) {
    const Language* row = FindThree(code);
    return row ? CodeOf(row->three) : 0;
}

uint32_t ISO639CanonicalTwoLetter(uint32_t code) {
    const Language* row = FindTwo(code);
    return row ? CodeOf(row->two) : 0;
}

uint16_t ISO639ToQuickTimeLanguage(uint32_t code, bool packed) {
    if (const Language* row = FindThree(code)) return packed ? Pack(row->three) : row->quickTime;
    const uint32_t letters = ThreeLetters(code);
    if (letters != kNoLetters && letters != CodeOf("und")) return Pack(LettersOf(letters, 3).c_str());
    return packed ? Pack("und") : kQuickTimeLanguageUnspecified;
}

uint32_t QuickTimeLanguageToISO639(uint16_t language) {
    if (language >= kQuickTimeLanguageUnspecified) return 0;
    uint32_t letters = 0;
    for (int shift : {10, 5, 0}) {
        const uint32_t field = language >> shift & 0x1F;
        letters = letters << 8 | (field >= 1 && field <= 26 ? 0x60 + field : 0);
    }
    if (letters >> 16 && letters >> 8 & 0xFF && letters & 0xFF) {
        if (const Language* row = FindThree(letters)) return CodeOf(row->three);
        return ThreeLetters(letters) == CodeOf("und") ? 0 : ThreeLetters(letters);
    }
    const Language* row = Find([&](const Language& row) { return row.quickTime == language; });
    return row ? CodeOf(row->three) : 0;
}

uint32_t NormalizeLanguageCode(uint32_t code) {
    if (code == 0 || code & 0x808080) return code;
    code = (code & 0xDFDFDF) | 0x202020;
    if ((code & 0xFF) == ' ') return code;
    if (code >> 16 == ' ') return (code << 8 & 0xFFFF00) | ' ';
    const Language* row = FindThree(code);
    return row && *row->two ? (CodeOf(row->two) << 8 & 0xFFFF00) | ' ' : code;
}

TCFString CopyLanguageDisplayName(uint32_t code) {
    if (code == 0) return {};
    const uint32_t letters = (code & 0xFFFFFF) | 0x202020;
    if (letters == (CodeOf("und") & 0xFFFFFF)) return {};  // "undetermined" says nothing to a person
    if (letters == (CodeOf("qad") & 0xFFFFFF)) return GetText(texts::kAudioDescription);
    if (letters == (CodeOf("qaa") & 0xFFFFFF)) return GetText(texts::kOriginalLanguage);
    uint32_t two = 0;
    if ((letters & 0xFF) == ' ')
        two = letters >> 8;
    else if (letters >> 16 == ' ')
        two = letters;
    else
        two = ISO639ThreeToTwoLetter(letters);
    const std::string language = two ? LettersOf(two, 2) : LettersOf(letters, 3);
    const std::u16string name = GetDisplayName(language, platform::GetUserLocale());
    return name.empty() ? TCFString(language) : TCFString(name);
}

uint32_t LanguageFromName(const TCFString& name) {
    static const std::map<std::u16string, uint32_t> names = [] {
        std::map<std::u16string, uint32_t> all;
        for (const Language& row : kLanguages) {
            if (row.two == std::string_view("mo")) continue;  // an older code for Romanian
            const std::string code = *row.two ? row.two : row.three;
            for (const std::string& locale : {std::string("en"), code, platform::GetUserLocale()})
                all.try_emplace(WithoutAccents(GetDisplayName(code, locale)), CodeOf(row.three) & 0xFFFFFF);
        }
        return all;
    }();
    const auto found = names.find(WithoutAccents(name.GetUTF16()));
    return found == names.end() ? 0 : found->second;
}
