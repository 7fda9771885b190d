#include "import/subtitles/FileLanguage.h"

#include "core/text/Languages.h"
#include "media/BasicMovieInfo.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <cctype>
#include <span>
#include <string>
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

/// Longer ones. Latin stands for America or an alphabet.
constexpr Habit kWords[] = {
    {"brazilian", "por"}, {"brasileiro", "por"}, {"ptbr", "por"},     {"pob", "por"},
    {"pb", "por"},        {"castellano", "spa"}, {"latino", "spa"},   {"esp", "spa"},
    {"chs", "zho"},       {"cht", "zho"},        {"zht", "zho"},      {"mandarin", "zho"},
    {"cantonese", "zho"}, {"简体中文", "zho"},   {"繁體中文", "zho"}, {"繁体中文", "zho"},
    {"latin", ""},        {"flemish", "nld"},    {"farsi", "fas"},    {"vostfr", "fra"},
    {"bengali", "ben"},   {"filipino", "tgl"},   {"srpski", "srp"},   {"dk", "dan"},
    {"kr", "kor"},        {"se", "swe"},
};

constexpr struct {
    std::string_view word;
    SubtitleKind kind;
} kKinds[] = {{"forced", kForcedSubtitles},        {"sdh", kSubtitlesForDeaf},
              {"cc", kSubtitlesForDeaf},           {"hi", kSubtitlesForDeaf},
              {"commentary", kSubtitleCommentary}, {"kommentar", kSubtitleCommentary}};

struct Word {
    uint32_t language = 0;
    bool saysMore = false;  // so that it is shown as it is written
};

Word ReadWord(const TCFString& text) {
    for (const auto& habits : {std::span<const Habit>(kHabits), std::span<const Habit>(kWords)})
        for (const Habit& habit : habits)
            if (text.Compare(TCFString(std::string(habit.written)), TCFString::kIgnoreCase) == 0)
                return {Letters(habit.meant), true};
    const uint32_t named = LanguageFromName(text);
    const uint32_t language = named ? named : LanguageFromCode(text.GetUTF8CString());
    return {language, language == 0};
}

bool IsInWord(char16_t unit) {
    constexpr uint32_t kParts = U_GC_L_MASK | U_GC_M_MASK | U_GC_N_MASK | U_GC_CS_MASK;
    return (U_GET_GC_MASK(unit) & kParts) != 0;
}

/// Without what stands around it, but "Portuguese (Brazilian)" stays whole.
std::u16string_view TrimMarks(std::u16string_view group) {
    const auto* const first = std::ranges::find_if(group, IsInWord);
    group.remove_prefix(size_t(first - group.begin()));
    while (!group.empty() && !IsInWord(group.back())) {
        const size_t bracket = std::u16string_view(u")]}").find(group.back());
        if (bracket != group.npos && group.find(u"([{"[bracket]) != group.npos) break;
        group.remove_suffix(1);
    }
    return group;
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

SubtitleFileMarks ReadSubtitleFileMarks(const TCFString& text) {
    SubtitleFileMarks marks;
    int restOfAddress = 0;  // "English-www.subtitles.co" isn't Corsican
    const std::u16string all = text.GetUTF16() + u'.';
    for (size_t start = 0, end; (end = all.find(u'.', start)) != all.npos; start = end + 1) {
        const std::u16string group(TrimMarks(std::u16string_view(all).substr(start, end - start)));
        if (restOfAddress > 0) {
            --restOfAddress;
            marks.name += "." + TCFString(group);
            continue;
        }
        if (const uint32_t language = LanguageFromName(TCFString(group))) {  // "Tiếng Việt"
            marks.language = language;
            continue;
        }
        bool hasLanguage = false, saysMore = false, isDenied = false;
        for (auto word = group.begin(); word != group.end();) {
            const auto behind = std::find_if_not(word, group.end(), IsInWord);
            const TCFString written(std::u16string(word, behind));
            word = std::find_if(behind, group.end(), IsInWord);
            const auto is = [&](std::string_view other) {
                return written.Compare(other, TCFString::kIgnoreCase) == 0;
            };
            if (is("www")) restOfAddress = 2;
            const bool denies = is("non") && word != group.end();  // "non-HI"
            if (std::exchange(isDenied, denies) || denies) {
                saysMore = true;
                continue;
            }
            const auto* const kind =
                std::ranges::find_if(kKinds, [&](const auto& row) { return is(row.word); });
            if (kind != std::end(kKinds) && (kind->word != "hi" || marks.language)) {
                if (marks.kind != kForcedSubtitles) marks.kind = kind->kind;
                continue;
            }
            const Word read = ReadWord(written);
            saysMore |= read.saysMore || hasLanguage;
            if (read.language && !hasLanguage) marks.language = read.language;
            hasLanguage |= read.language != 0;
        }
        if (saysMore) marks.name += (marks.name.IsEmpty() ? "" : ".") + TCFString(group);
    }
    return marks;
}
