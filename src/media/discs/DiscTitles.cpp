#include "media/discs/DiscTitles.h"

#include "core/ASCII.h"
#include "media/discs/DVDTitleSet.h"

#include <algorithm>
#include <cctype>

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
