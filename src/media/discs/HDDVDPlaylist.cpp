// Titles of HD DVD sets, from the disc's playlists: a title's clip names the time map that lies beside its
// EVO file.
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "core/text/Xml.h"
#include "media/discs/DiscFolders.h"
#include "media/discs/DiscTitles.h"
#include "platform/base/Files.h"

#include <algorithm>
#include <cstdio>

namespace {

/// "HH:MM:SS:FF", whose last part counts 60 or 50 in a second; 0 when it is none.
int64_t ReadTime(const std::string& text, int framesPerSecond) {
    int hours = 0, minutes = 0, seconds = 0, frames = 0;
    if (std::sscanf(text.c_str(), "%3d:%2d:%2d:%2d", &hours, &minutes, &seconds, &frames) != 4) return 0;
    return ((hours * int64_t(60) + minutes) * 60 + seconds) * kTicksPerSecond +
           frames * kTicksPerSecond / framesPerSecond;
}

/// The disc's newest playlist.
TFSSpec FindPlaylist(const TFSSpec& evoFile) {
    TFSSpec films, disc;
    if (!evoFile.TryGetParentFSRef(films) || !films.TryGetParentFSRef(disc)) return {};
    const TFSSpec folder = FindChild(disc, "ADV_OBJ");
    std::vector<std::string> names;
    if (folder.IsValid()) platform::ListFolder(folder.GetPOSIXPath(), names);
    TFSSpec playlist;
    for (const std::string& name : names)
        if (TCFString(name).BeginsWith("VPLST", TCFString::kIgnoreCase) &&
            TCFString(name).EndsWithNoCase(".XPL"))
            playlist = folder.Child(std::string_view(name));
    return playlist;
}

class TitleReader {
public:
    explicit TitleReader(const TFSSpec& evoFile) : set_(HDDVDTitleSetFromEVOName(evoFile.GetName())) {
        TFSSpec folder;
        if (!evoFile.TryGetParentFSRef(folder)) return;
        std::vector<std::string> names;
        platform::ListFolder(folder.GetPOSIXPath(), names);
        for (const std::string& name : names)
            if (HDDVDTitleSetFromEVOName(TCFString(name)) == set_)
                parts_.push_back(folder.Child(std::string_view(name)));
    }

    std::vector<DiscTitle> Read(const XmlElement& playlist) const {
        std::vector<DiscTitle> titles;
        const XmlElement& set = playlist.GetElement("TitleSet");
        const int framesPerSecond = set.GetAttribute("timeBase").GetText() == "50fps" ? 50 : 60;
        for (const auto& element : set.GetElements()) {
            if (element->GetName() != "Title") continue;
            DiscTitle title{int32_t(titles.size()) + 1, {}};
            for (const auto& clip : element->GetElements())
                if (clip->GetName() == "PrimaryAudioVideoClip") AddClip(*clip, framesPerSecond, title.ranges);
            if (!title.ranges.empty()) titles.push_back(std::move(title));
        }
        return titles;
    }

private:
    void AddClip(const XmlElement& clip, int framesPerSecond, CFileRangeList& ranges) const {
        std::string map = clip.GetAttribute("src").GetText();
        map = map.substr(map.rfind('/') + 1);
        const TCFString film = TCFString(map).WithoutExtension() + ".EVO";
        const int64_t begin = ReadTime(clip.GetAttribute("titleTimeBegin").GetText(), framesPerSecond);
        const int64_t end = ReadTime(clip.GetAttribute("titleTimeEnd").GetText(), framesPerSecond);
        const int64_t duration = std::max<int64_t>(end - begin, 0);
        int64_t offset = 0;
        for (const TFSSpec& part : parts_) {
            const int64_t length = part.GetForkSize();
            if (length > 0 && part.GetName().Compare(film, TCFString::kIgnoreCase) == 0) {
                ranges.push_back({parts_.front(), offset, length, duration});
                return;
            }
            offset += length;
        }
        // The title lacks a clip that is gone: a byte behind the end stands for it.
        if (HDDVDTitleSetFromEVOName(film) == set_ && !parts_.empty())
            ranges.push_back({parts_.front(), offset, 1, duration});
    }

    const int32_t set_;
    std::vector<TFSSpec> parts_;
};

}  // namespace

std::vector<DiscTitle> ScanHDDVDTitleSet(const TFSSpec& location, int32_t titleNumber) {
    const TFSSpec playlist = FindPlaylist(location);
    if (!playlist.IsValid() || HDDVDTitleSetFromEVOName(location.GetName()) == 0) return {};
    try {
        std::vector<DiscTitle> titles = TitleReader(location).Read(XmlNode::ParseFile(playlist));
        if (titleNumber != 0)
            std::erase_if(titles, [=](const DiscTitle& title) { return title.number != titleNumber; });
        return titles;
    } catch (const LException&) {
        return {};
    }
}
