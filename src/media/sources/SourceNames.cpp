#include "media/sources/SourceNames.h"

#include <algorithm>
#include <cctype>
#include <string_view>

namespace {

using Endings = std::initializer_list<std::string_view>;

const Endings kMovieEndings = {".mp4", ".m4v",  ".mov", ".qt",   ".avi",  ".mkv", ".webm",
                               ".flv", ".f4v",  ".mpg", ".mpeg", ".m2v",  ".vob", ".evo",
                               ".ts",  ".m2ts", ".mts", ".m2t",  ".mod",  ".tod", ".wmv",
                               ".asf", ".3gp",  ".3g2", ".ogv",  ".divx", ".dv",  ".mxf"};
const Endings kSubtitleEndings = {".ssa", ".ass", ".srt", ".smi", ".idx", ".scc", ".sub"};

bool EndsWithOneOf(std::string name, const Endings& endings) {
    std::transform(name.begin(), name.end(), name.begin(),
                   [](char c) { return char(std::tolower(uint8_t(c))); });
    return std::any_of(endings.begin(), endings.end(),
                       [&](std::string_view ending) { return name.ends_with(ending); });
}

bool EndsWithOneOf(const TFSSpec& location, const Endings& endings) {
    return EndsWithOneOf(location.GetNameBytes(), endings);
}

}  // namespace

bool IsAudioOnlyFileName(const TFSSpec& location) {
    return EndsWithOneOf(location, {".aif", ".aiff", ".sd2", ".sd2f", ".wav", ".ac3", ".ec3", ".aac", ".m4a",
                                    ".cdda", ".dts", ".cpt", ".dtshd"});
}

bool IsStillImageFileName(const TFSSpec& location) {
    return EndsWithOneOf(
        location, {".jpg", ".jpe", ".jpeg", ".png", ".gif",  ".tiff", ".tif", ".bmp",  ".pdf", ".icns", ".ps",
                   ".eps", ".psd", ".pict", ".pct", ".qtif", ".tga",  ".sgi", ".pntg", ".fpx", ".jp2"});
}

bool IsNonMediaFileName(const TFSSpec& location) {
    return EndsWithOneOf(location, kSubtitleEndings) ||
           EndsWithOneOf(
               location,
               {".txt",   ".pdf",  ".ifo",    ".bup",    ".m3u8", ".rtf", ".doc",  ".docx", ".odt",
                ".xls",   ".xlsx", ".htm",    ".html",   ".xml",  ".css", ".js",   ".json", ".csv",
                ".plist", ".log",  ".nfo",    ".md5",    ".sfv",  ".ini", ".db",   ".url",  ".webloc",
                ".m3u",   ".pls",  ".cue",    ".vti",    ".xpl",  ".bdm", ".bdmv", ".mpl",  ".mpls",
                ".cpi",   ".clpi", ".gorimi", ".gorimp", ".zip",  ".rar", ".gz",   ".thm",  ".exe"});
}

bool IsSubtitleFileName(const std::string& name) {
    return name.size() > 4 && EndsWithOneOf(name, kSubtitleEndings);
}

bool IsMovieFileName(const TFSSpec& location) {
    return EndsWithOneOf(location, kMovieEndings);
}

std::vector<std::string> GetMovieFileEndings() {
    std::vector<std::string> endings = {"iso", "img", "ifo", "bdmv", "bdm"};  // discs
    for (const std::string_view ending : kMovieEndings) endings.emplace_back(ending.substr(1));
    return endings;
}
