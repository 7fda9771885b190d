#include "import/subtitles/FileLanguage.h"

#include "core/ASCII.h"
#include "core/text/Languages.h"
#include "media/BasicMovieInfo.h"

#include <algorithm>
#include <cctype>
#include <utility>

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

/// Of "fr" in "fr-CA", with the hyphen there; 0 where nothing like that stands. The letters' case tells it
/// from two codes.
uint32_t LanguageBeforeCountry(std::string_view name, size_t hyphen, size_t end) {
    if (hyphen < 3 || end - hyphen != 3 || (name[hyphen] != '-' && name[hyphen] != '_')) return 0;
    const auto has = [&](int (*isKind)(int), size_t place) { return isKind(uint8_t(name[place])) != 0; };
    const bool isLanguage = has(std::islower, hyphen - 2) && has(std::islower, hyphen - 1),
               isCountry = has(std::isupper, hyphen + 1) && has(std::isupper, hyphen + 2);
    if (!isLanguage || !isCountry || has(std::isalpha, hyphen - 3)) return 0;
    return LanguageFromTwoLetterCode(name.substr(hyphen - 2, 2));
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
        uint32_t language = 0;
        if (right != std::string::npos) language = LanguageBeforeCountry(name, i, right);
        if (!language && right != std::string::npos && Enclose(name[i], name[right], right == last))
            language = LanguageFromCode(std::string_view(name).substr(i + 1, right - i - 1));
        if (language) return language;
        right = i;
    }
    return 0;
}

uint8_t SubtitleKindFromFileName(const TFSSpec& file, const TFSSpec& movie) {
    constexpr std::pair<std::string_view, SubtitleKind> kWords[] = {{"FORCED", kForcedSubtitles},
                                                                    {"SDH", kSubtitlesForDeaf},
                                                                    {"CC", kSubtitlesForDeaf},
                                                                    {"COMMENTARY", kSubtitleCommentary}};
    const std::string &name = file.GetNameBytes(), &film = movie.GetNameBytes();
    std::string word;
    for (char c : name.substr(std::min(film.rfind('.'), name.size()))) {
        if (std::isalpha(uint8_t(c))) {
            word += UpperCase(c);
            continue;
        }
        const auto* const row =
            std::ranges::find(kWords, word, &std::pair<std::string_view, SubtitleKind>::first);
        if (row != std::end(kWords)) return row->second;
        word.clear();
    }
    return 0;
}
