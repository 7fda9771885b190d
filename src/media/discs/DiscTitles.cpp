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

bool OnlyStringsFilms(const CFileRangeList& title, const std::vector<CFileRangeList>& titles) {
    const int64_t length = title.GetLength();
    std::vector<const CFileRangeList*> films;
    for (const CFileRangeList& other : titles)
        if (other.GetLength() < length && other.GetDuration() >= kShortestDiscTitle) films.push_back(&other);
    TitlePlace place(title);
    while (!place.IsAtEnd()) {
        int64_t longest = 0;
        for (const CFileRangeList* film : films) {
            const int64_t shared = CountShared(place, *film);
            if (shared > film->GetLength() / 2) longest = std::max(longest, shared);
        }
        if (longest == 0) return false;
        place.Skip(longest);
    }
    return true;
}

void KeepFilms(std::vector<DiscTitle>& titles) {
    std::vector<CFileRangeList> films;
    std::erase_if(titles, [&](const DiscTitle& title) {
        const int64_t length = title.ranges.GetLength();
        const bool isRepeat = std::ranges::any_of(films, [&](const CFileRangeList& film) {
            return film.GetLength() == length && CountShared(TitlePlace(title.ranges), film) == length;
        });
        if (!isRepeat) films.push_back(title.ranges);
        return isRepeat;
    });
    std::erase_if(titles, [&](const DiscTitle& title) { return OnlyStringsFilms(title.ranges, films); });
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
