#include "import/subtitles/SubtitleFolder.h"

#include "media/sources/SourceNames.h"
#include "platform/base/Files.h"

#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/uscript.h>

#include <algorithm>
#include <chrono>
#include <mutex>
#include <unordered_set>

namespace {

std::string WithoutEnding(const std::string& name) {
    const size_t dot = name.rfind('.');
    return name.substr(0, dot == 0 ? std::string::npos : dot);
}

/// Letters may differ in their case, and accents in how they are composed.
std::u16string Fold(const std::string& name) {
    icu::UnicodeString text;
    if (TCFString(name).IsEmpty())  // no UTF-8
        for (char c : name) text += char16_t(uint8_t(c));
    else
        text = icu::UnicodeString::fromUTF8(name);
    UErrorCode error = U_ZERO_ERROR;
    const icu::Normalizer2* const composition = icu::Normalizer2::getNFCInstance(error);
    text.foldCase();
    if (U_SUCCESS(error)) text = composition->normalize(text, error);
    return {text.getBuffer(), size_t(text.length())};
}

/// Whether a film's name of that length ends in the midst of a word or number. Where words have no gaps
/// between them, as in Chinese, any letter may begin one.
bool EndsWithinWord(const std::u16string& name, size_t length) {
    const char16_t last = name[length - 1], next = name[length];
    if (u_isdigit(last) && u_isdigit(next)) return true;
    UErrorCode error = U_ZERO_ERROR;
    const UScriptCode script = uscript_getScript(last, &error);
    return u_isUAlphabetic(last) && u_isUAlphabetic(next) && uscript_getScript(next, &error) == script &&
           !uscript_breaksBetweenLetters(script);
}

}  // namespace

SubtitleFolder::SubtitleFolder(const std::string& path) {
    std::vector<std::string> names;
    if (platform::ListFolder(path, names) != 0) return;
    for (const std::string& name : names)
        if (IsSubtitleFileName(name)) files_.push_back({Fold(name), name, 0});
    if (files_.empty()) return;
    std::ranges::stable_sort(files_, std::less());

    const TFSSpec folder(path);
    std::unordered_set<std::u16string> films;
    for (const std::string& name : names)
        if (IsMovieFileName(folder.Child(std::string_view(name)))) films.insert(Fold(WithoutEnding(name)));
    for (File& file : files_) {
        file.filmLength = file.folded.size();
        while (file.filmLength > 0 && (!films.contains(file.folded.substr(0, file.filmLength)) ||
                                       EndsWithinWord(file.folded, file.filmLength)))
            --file.filmLength;
    }
}

std::shared_ptr<const SubtitleFolder> SubtitleFolder::Read(const std::string& path) {
    using std::chrono::system_clock;
    struct Listing {
        std::string path;
        int64_t modified;
        system_clock::time_point time;
        std::shared_ptr<const SubtitleFolder> folder;
    };
    static std::mutex mutex;
    static Listing last;
    constexpr std::chrono::seconds kLongestTrust(2);  // not every file system tells of changes
    constexpr std::chrono::milliseconds kCoarsestClock(20);

    const system_clock::time_point now = system_clock::now();
    platform::FileInfo info{};
    const bool isKnown = platform::GetFileInfo(path, info) == 0;
    {
        const std::lock_guard lock(mutex);
        const bool isSame = isKnown && last.folder && last.path == path && last.modified == info.modified;
        if (isSame && now >= last.time && now - last.time < kLongestTrust) return last.folder;
    }
    // Without the lock: a dead disk may hold this thread for ever, and no other.
    const std::shared_ptr<const SubtitleFolder> folder(new SubtitleFolder(path));
    // What changes within the same tick of the file system's clock couldn't be told from this.
    const auto age = now.time_since_epoch() - std::chrono::nanoseconds(info.modified);
    const std::lock_guard lock(mutex);
    last = age > kCoarsestClock ? Listing{path, info.modified, now, folder} : Listing{};
    return folder;
}

auto SubtitleFolder::FindFrom(const std::u16string& folded) const {
    return std::ranges::lower_bound(files_, folded, std::less(), &File::folded);
}

std::vector<std::string> SubtitleFolder::FindFilesOf(const std::string& film) const {
    const std::u16string folded = Fold(WithoutEnding(film));
    std::vector<std::string> names;
    for (auto file = FindFrom(folded); file != files_.end() && file->folded.starts_with(folded); ++file)
        if (file->filmLength <= folded.size() && !EndsWithinWord(file->folded, folded.size()))
            names.push_back(file->name);
    std::ranges::sort(names);
    return names;
}

std::string SubtitleFolder::GetMarks(const std::string& file, const std::string& film) {
    const std::string name = WithoutEnding(film);
    if (file.starts_with(name)) return file.substr(name.size());
    // Letters that are composed otherwise have another length.
    const std::u16string folded = Fold(name);
    size_t end = 0;
    while (end < file.size() && Fold(file.substr(0, end)) != folded) ++end;
    return file.substr(end);
}

std::string SubtitleFolder::FindFile(const std::string& name) const {
    const std::u16string folded = Fold(name);
    std::string found;
    for (auto file = FindFrom(folded); file != files_.end() && file->folded == folded; ++file)
        if (found.empty() || file->name == name) found = file->name;
    return found;
}
