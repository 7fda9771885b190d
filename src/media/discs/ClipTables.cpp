#include "media/discs/ClipTables.h"

#include "core/ASCII.h"
#include "core/text/Xml.h"
#include "media/discs/DiscFolders.h"
#include "media/sources/SourceScanner.h"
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
