#include "media/discs/DiscTitles.h"

#include "core/ASCII.h"
#include "media/discs/DVDTitleSet.h"

#include <algorithm>
#include <cctype>
#include <span>

/// The number in a name of the given form, where '#' stands for a digit and letters match in either case; -1
/// for another form. Digits behind the first run of them may be any.
static int32_t MatchName(const std::string& name, std::string_view form) {
    if (name.size() != form.size()) return -1;
    int32_t number = 0;
    bool isInNumber = false, hadNumber = false;
    for (size_t i = 0; i < form.size(); ++i) {
        const bool isDigit = IsDigit(name[i]);
        if (form[i] == '#' ? !isDigit : std::toupper(uint8_t(name[i])) != form[i]) return -1;
        if (form[i] == '#' && !hadNumber) {
            number = number * 10 + (name[i] - '0');
            isInNumber = true;
        } else if (isInNumber) {
            hadNumber = true;
        }
    }
    return number;
}

int32_t DVDTitleSetFromVOBName(const TCFString& name) {
    const std::string text = name.GetUTF8CString();
    const int32_t number = MatchName(text, "VTS_##_#.VOB");
    return number < 0 || text[7] == '0' ? 0 : number;  // part 0 is the menu
}

bool IsDiscTablesName(const TCFString& name) {
    constexpr std::string_view kForms[] = {"VIDEO_TS.IFO",     "VTS_##_0.IFO", "VIDEO_TS.BUP",
                                           "VTS_##_0.BUP",     "INDEX.BDMV",   "INDEX.BDM",
                                           "MOVIEOBJECT.BDMV", "MOVIEOBJ.BDM"};
    return std::ranges::any_of(
        kForms, [text = name.GetUTF8CString()](std::string_view form) { return MatchName(text, form) >= 0; });
}

int32_t HDDVDTitleSetFromEVOName(const TCFString& name, bool allowM) {
    const std::string text = name.GetUTF8CString();
    int32_t number = MatchName(text, "HV###T##.EVO");
    if (number < 0 && allowM) number = MatchName(text, "HV###M##.EVO");
    return std::max(number, 0);
}

namespace {

/// A place in what a title plays.
class TitlePlace {
public:
    explicit TitlePlace(const CFileRangeList& title) : ranges_(title) {}

    bool IsAtEnd() const { return ranges_.empty(); }
    int64_t GetOffset() const { return ranges_[0].offset + position_; }
    int64_t GetRest() const { return ranges_[0].length - position_; }  // of the range
    void Skip(int64_t bytes) {
        position_ += bytes;
        while (!ranges_.empty() && position_ >= ranges_[0].length) {
            position_ -= ranges_[0].length;
            ranges_ = ranges_.subspan(1);
        }
    }
    void FindOffset(int64_t offset) {
        while (!IsAtEnd() && (offset < GetOffset() || offset >= GetOffset() + GetRest())) Skip(GetRest());
        if (!IsAtEnd()) Skip(offset - GetOffset());
    }

private:
    std::span<const CFileRange> ranges_;
    int64_t position_ = 0;
};

/// The bytes for which the film goes on like the title.
int64_t CountShared(TitlePlace title, const CFileRangeList& film) {
    TitlePlace other(film);
    other.FindOffset(title.GetOffset());
    int64_t shared = 0;
    while (!title.IsAtEnd() && !other.IsAtEnd() && title.GetOffset() == other.GetOffset()) {
        const int64_t bytes = std::min(title.GetRest(), other.GetRest());
        title.Skip(bytes);
        other.Skip(bytes);
        shared += bytes;
    }
    return shared;
}

}  // namespace

/// "Play all": the title shows other films one after the other, and nothing else. Parts of those may be left
/// out, such as credits. But a longer version of a film is no string of the shorter one and its new scenes.
static bool OnlyStringsFilms(const CFileRangeList& title, const std::vector<CFileRangeList>& titles) {
    const int64_t length = title.GetLength();
    std::vector<const CFileRangeList*> films;
    for (const CFileRangeList& other : titles)
        if (other.GetLength() < length && other.GetDuration() >= kShortestDiscTitle) films.push_back(&other);
    TitlePlace place(title);
    while (!place.IsAtEnd()) {
        int64_t longest = 0;
        auto next = films.end();
        for (auto film = films.begin(); film != films.end(); ++film) {
            const int64_t shared = CountShared(place, **film);
            if (shared <= std::max(longest, (*film)->GetLength() / 2)) continue;
            longest = shared;
            next = film;
        }
        if (next == films.end()) return false;
        films.erase(next);  // a damaged table may repeat a place thousands of times
        place.Skip(longest);
    }
    return true;
}

/// The other title shows the same film, and with it at most a logo or a warning.
static bool IsShownBy(const CFileRangeList& other, const CFileRangeList& title) {
    const int64_t length = title.GetLength(), duration = title.GetDuration();
    const int64_t more = other.GetDuration() - duration;
    return other.GetLength() > length && duration >= kShortestDiscTitle && more >= 0 &&
           more < kShortestDiscTitle && CountShared(TitlePlace(title), other) == length;
}

std::vector<bool> FindFilms(const std::vector<CFileRangeList>& titles) {
    std::vector<bool> areFilms;
    for (const CFileRangeList& title : titles) areFilms.push_back(!OnlyStringsFilms(title, titles));
    const std::vector<bool> areNoStrings = areFilms;
    for (size_t i = 0; i < titles.size(); ++i)
        for (size_t j = 0; j < titles.size() && areFilms[i]; ++j)
            areFilms[i] = !areNoStrings[j] || !IsShownBy(titles[j], titles[i]);
    return areFilms;
}

void KeepFilms(std::vector<DiscTitle>& titles) {
    std::vector<CFileRangeList> different;
    std::erase_if(titles, [&](const DiscTitle& title) {
        const int64_t length = title.ranges.GetLength();
        const bool isRepeat = std::ranges::any_of(different, [&](const CFileRangeList& other) {
            return other.GetLength() == length && CountShared(TitlePlace(title.ranges), other) == length;
        });
        if (!isRepeat) different.push_back(title.ranges);
        return isRepeat;
    });
    const std::vector<bool> areFilms = FindFilms(different);
    auto isFilm = areFilms.begin();
    std::erase_if(titles, [&](const DiscTitle&) { return !*isFilm++; });
}

std::vector<DiscTitle> ScanDVDVideoTitleSet(const TFSSpec& location, int32_t titleNumber) {
    const std::optional<DVDTitleSet> set = DVDTitleSet::Read(location);
    if (!set) return {};
    const TFSSpec file = DVDTitleSet::GetFirstFile(location);

    std::vector<DiscTitle> titles;
    for (size_t i = 0; i < set->titles.size(); ++i) {
        DiscTitle title{int32_t(i) + 1, {}};
        for (const DVDTitleSet::Piece& piece : set->titles[i].pieces)
            title.ranges.push_back(
                {file, piece.firstSector * DVDTitleSet::kSectorSize,
                 (int64_t(piece.lastSector) - piece.firstSector + 1) * DVDTitleSet::kSectorSize,
                 piece.duration});
        if (!title.ranges.empty() && (titleNumber == 0 || titleNumber == title.number))
            titles.push_back(std::move(title));
    }
    return titles;
}
