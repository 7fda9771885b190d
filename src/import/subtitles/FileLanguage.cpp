#include "import/subtitles/FileLanguage.h"

#include "core/text/Languages.h"

#include <cctype>

namespace {

uint32_t Letters(std::string_view code) {
    uint32_t value = 0;
    for (char c : code) value = value << 8 | uint8_t(std::tolower(uint8_t(c)));
    return value;
}

struct Habit {
    std::string_view written, meant;
};
constexpr Habit kHabits[] = {{"br", "por"}, {"cn", "zho"}, {"cz", "ces"}, {"gr", "ell"},
                             {"jp", "jpn"}, {"ua", "ukr"}, {"vf", "fra"}, {"vo", "qaa"}};

/// The characters that a code may stand between.
bool Enclose(char left, char right, bool rightIsLast) {
    constexpr std::string_view kPairs[] = {"()", "[]", "{}", "<>", "..", "--", "__"};
    for (std::string_view pair : kPairs) {
        if (left == pair[0] && right == pair[1]) return true;
    }
    return (left == '-' || left == '_') && right == '.' && rightIsLast;
}

}  // namespace

uint32_t LanguageFromTwoLetterCode(std::string_view code) {
    const uint32_t letters = Letters(code);
    for (const Habit& habit : kHabits) {
        if (letters == Letters(habit.written)) return Letters(habit.meant);
    }
    return ISO639TwoToThreeLetter(ISO639CanonicalTwoLetter(letters)) & 0xFFFFFF;
}

uint32_t LanguageFromCode(std::string_view code) {
    if (code.size() == 2) return LanguageFromTwoLetterCode(code);
    const uint32_t letters = Letters(code);
    if (code.size() != 3) return 0;
    if (letters == Letters("chs")) return Letters("zho");
    if (letters == Letters("qaa") || letters == Letters("qad")) return letters;
    return ISO639CanonicalThreeLetter(letters) & 0xFFFFFF;
}

uint32_t LanguageFromFileName(const TFSSpec& file) {
    const std::string& name = file.GetNameBytes();
    size_t right = std::string::npos, last = right;
    for (size_t i = name.size(); i-- > 0;) {
        if (std::isalpha(uint8_t(name[i]))) continue;
        if (last == std::string::npos) last = i;
        if (right != std::string::npos && Enclose(name[i], name[right], right == last)) {
            if (const uint32_t language =
                    LanguageFromCode(std::string_view(name).substr(i + 1, right - i - 1)))
                return language;
        }
        right = i;
    }
    return 0;
}
