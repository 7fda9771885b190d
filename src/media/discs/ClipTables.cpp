#include "media/discs/ClipTables.h"

#include "core/ASCII.h"
#include "core/Errors.h"
#include "core/text/Xml.h"
#include "media/discs/DiscFolders.h"
#include "media/sources/SourceNames.h"
#include "platform/base/Files.h"

#include <ranges>

namespace {

/// Where each clip has a table of its name.
struct Structure {
    std::string_view folder, tables, tableEnding, clips, clipEnding;
};
constexpr Structure kStructures[] = {
    {"CONTENTS", "CLIP", ".XML", "VIDEO", ".MXF"},  // P2
    {"BDAV", "CLIPINF", ".CLPI", "STREAM", ".m2ts"},
};

std::vector<TFSSpec> ListClips(const TFSSpec& folder, const Structure& structure) {
    std::vector<std::string> names;
    if (const TFSSpec tables = FindChild(folder, structure.tables); tables.IsValid())
        platform::ListFolder(tables.GetPOSIXPath(), names);
    std::vector<TFSSpec> clips;
    for (const std::string& name : names) {
        if (name[0] == '.' || !UpperCase(name).ends_with(structure.tableEnding)) continue;
        const std::string clip = name.substr(0, name.size() - structure.tableEnding.size());
        clips.push_back(folder.Child(structure.clips).Child(clip + std::string(structure.clipEnding)));
    }
    return clips;
}

/// An item by its path inside of the folder; invalid for one that lies outside.
TFSSpec FindInside(TFSSpec folder, std::string_view path) {
    for (const auto& part : std::views::split(path, '/')) {
        const std::string_view name(part.begin(), part.end());
        if (name != ".") folder = folder.Child(name);
    }
    return folder;
}

/// Of an XDCAM card. Its materials are clips and edit lists.
std::vector<TFSSpec> ReadMediaProfile(const TFSSpec& folder, const TFSSpec& file) {
    std::vector<TFSSpec> clips;
    const XmlNode profile = XmlNode::ParseFile(file);
    for (const auto& material : profile.GetElement("Contents").GetElements()) {
        const TFSSpec clip = FindInside(folder, material->GetAttribute("uri").GetText());
        if (material->GetName() == "Material" && IsMovieFileName(clip)) clips.push_back(clip);
    }
    return clips;
}

/// The folder beside this one, inside of the folder of that name.
TFSSpec FindBeside(const TFSSpec& folder, std::string_view parentName, std::string_view name) {
    TFSSpec parent;
    const bool isInside = folder.TryGetParentFSRef(parent) && UpperCase(parent.GetNameBytes()) == parentName;
    return isInside ? FindChild(parent, name) : TFSSpec();
}

std::vector<TFSSpec> ListMovies(const TFSSpec& folder) {
    std::vector<std::string> names;
    if (folder.IsValid()) platform::ListFolder(folder.GetPOSIXPath(), names);
    std::vector<TFSSpec> movies;
    for (const std::string& name : names)
        if (const TFSSpec file = folder.Child(name); name[0] != '.' && IsMovieFileName(file))
            movies.push_back(file);
    return movies;
}

/// By the table of a P2 card's clip.
bool StatesAudio(const TFSSpec& table) {
    if (!table.IsValid()) return false;
    try {
        const XmlNode clip = XmlNode::ParseFile(table);
        return clip.GetElement("ClipContent").GetElement("EssenceList").GetElementCount("Audio") > 0;
    } catch (const LException&) {
        return false;
    }
}

}  // namespace

std::vector<TFSSpec> ReadClipTables(const TFSSpec& folder) {
    const std::string name = UpperCase(folder.GetNameBytes());
    for (const Structure& structure : kStructures)
        if (name == structure.folder) return ListClips(folder, structure);
    // Of a consumer's card clips are deleted one by one, and not only by the camera.
    const TFSSpec profile = name == "M4ROOT" ? TFSSpec() : FindChild(folder, "MEDIAPRO.XML");
    if (!profile.IsValid()) return {};
    try {
        return ReadMediaProfile(folder, profile);
    } catch (const LException&) {
        return {};
    }
}

bool AccompaniesClips(const TFSSpec& folder) {
    const std::string name = UpperCase(folder.GetNameBytes());
    TFSSpec card;
    if (name == "SUB" && folder.TryGetParentFSRef(card) && FindChild(card, "MEDIAPRO.XML").IsValid())
        return !ListMovies(FindChild(card, "CLIP")).empty();
    return (name == "PROXY" || name == "AUDIO") &&
           !ListMovies(FindBeside(folder, "CONTENTS", "VIDEO")).empty();
}

bool IsClipPreview(const TFSSpec& file) {
    TFSSpec folder;
    const std::string name = file.GetNameBytes();
    const bool isNamedLikeOne =
        file.GetName().EndsWithNoCase(".LRV") || file.GetName().EndsWithNoCase(".LRF");
    if (!isNamedLikeOne || !file.TryGetParentFSRef(folder)) return false;
    const std::string stem = name.substr(0, name.size() - 4);
    if (folder.Child(stem + ".MP4").Exists()) return true;
    // "GL010001.LRV" belongs to "GX010001.MP4" or, in H.264, to "GH010001.MP4".
    return stem.starts_with("GL") && (folder.Child("GX" + stem.substr(2) + ".MP4").Exists() ||
                                      folder.Child("GH" + stem.substr(2) + ".MP4").Exists());
}

SeparateAudio FindSeparateAudio(const TFSSpec& clip) {
    TFSSpec folder;
    if (!clip.GetName().EndsWithNoCase(".MXF") || !clip.TryGetParentFSRef(folder) ||
        UpperCase(folder.GetNameBytes()) != "VIDEO")
        return {};
    const std::string name = UpperCase(clip.GetNameBytes()), stem = name.substr(0, name.size() - 4);
    std::vector<TFSSpec> channels = ListMovies(FindBeside(folder, "CONTENTS", "AUDIO"));
    std::erase_if(channels, [&](const TFSSpec& file) {
        platform::FileInfo info;  // a link may lead to any file of the person
        return !UpperCase(file.GetNameBytes()).starts_with(stem) ||
               file.GetNameBytes().size() != name.size() + 2 ||
               platform::GetFileInfo(file.GetPOSIXPath(), info, false) != 0 ||
               info.kind != platform::FileInfo::kFile;
    });
    const std::string first = stem + "00.MXF";
    const bool isMissing = channels.empty()
                               ? StatesAudio(FindChild(FindBeside(folder, "CONTENTS", "CLIP"), stem + ".XML"))
                               : UpperCase(channels[0].GetNameBytes()) != first;
    return {std::move(channels), isMissing ? TCFString(first) : TCFString()};
}
