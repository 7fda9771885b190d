#include "import/subtitles/SubtitleFiles.h"

#include "core/ASCII.h"
#include "core/MediaTime.h"
#include "import/subtitles/FileLanguage.h"
#include "import/subtitles/LineReaders.h"
#include "import/subtitles/SAMIFile.h"
#include "import/subtitles/SSAScript.h"
#include "import/subtitles/TimedText.h"
#include "platform/base/Files.h"

#include <array>

namespace {

enum class Kind { kNone, kSSA, kSRT, kSAMI, kVobSub, kSCC, kSubViewer, kMicroDVD, kMPSub };

Kind KindOf(const TFSSpec& file) {
    const TCFString name = file.GetName();
    if (name.GetLength() < 5) return Kind::kNone;
    if (name.EndsWithNoCase(".ssa") || name.EndsWithNoCase(".ass")) return Kind::kSSA;
    if (name.EndsWithNoCase(".srt")) return Kind::kSRT;
    if (name.EndsWithNoCase(".smi")) return Kind::kSAMI;
    if (name.EndsWithNoCase(".idx")) return Kind::kVobSub;
    if (name.EndsWithNoCase(".scc")) return Kind::kSCC;
    if (!name.EndsWithNoCase(".sub")) return Kind::kNone;
    if (IsSubViewerFile(file)) return Kind::kSubViewer;
    if (IsMicroDVDFile(file)) return Kind::kMicroDVD;
    return IsMPSubFile(file) ? Kind::kMPSub : Kind::kNone;
}

std::vector<TFSSpec> FindSubtitleFilesBeside(const TFSSpec& movie) {
    TFSSpec folder;
    std::vector<std::string> names;
    std::vector<TFSSpec> files;
    if (movie.IsFolder() || !movie.TryGetParentFSRef(folder) ||
        platform::ListFolder(folder.GetPOSIXPath(), names) != 0)
        return files;
    const std::string& movieName = movie.GetNameBytes();
    const size_t dot = movieName.rfind('.');
    const std::string baseBytes = movieName.substr(0, dot == 0 ? std::string::npos : dot);
    const TCFString base(baseBytes);  // empty for a name that isn't UTF-8
    for (const std::string& name : names) {
        const bool isOfMovie = BeginsWithNoCase(name, baseBytes) ||
                               (!base.IsEmpty() && TCFString(name).BeginsWith(
                                                       base, TCFString::kIgnoreCase | TCFString::kCanonical));
        if (!isOfMovie) continue;
        files.push_back(folder.Child(std::string_view(name)));
    }
    return files;
}

void AddVobSub(const TFSSpec& file, std::vector<SubtitleTrackSource>& sources) {
    VobSubIndex index = ReadVobSubIndex(file);
    for (VobSubStream& stream : index.streams) {
        SubtitleTrackSource& source = sources.emplace_back();
        source.codec = FourCC("SPU ");
        source.language = LanguageFromCode(stream.language);
        source.width = index.width;
        source.height = index.height;
        source.header = index.header;
        source.pictures = std::move(stream.entries);
        source.pictureFile = index.pictures;
    }
}

void AddFile(const TFSSpec& file, SubtitleMode mode, std::vector<SubtitleTrackSource>& sources) {
    std::array<SubtitleCueList, 2> streams;  // only SAMI fills the second
    for (SubtitleCueList& cues : streams) cues.mode = mode;
    SubtitleTrackSource source;
    source.codec = FourCC("SRT ");
    switch (KindOf(file)) {
        case Kind::kNone:
            return;
        case Kind::kVobSub:
            return AddVobSub(file, sources);
        case Kind::kSCC:
            source.codec = FourCC("c608");
            source.timeScale = kTicksPerSecond;
            source.language = LanguageFromFileName(file);
            source.captions = ReadSCCFile(file);
            if (!source.captions.empty()) sources.push_back(std::move(source));
            return;
        case Kind::kSSA:
            source.codec = FourCC("SSA ");
            source.timeScale = 100;
            source.header = ReadSSAFile(file, streams[0]);
            break;
        case Kind::kSRT:
            ReadSRTFile(file, streams[0]);
            break;
        case Kind::kSAMI:
            ReadSAMIFile(file, streams);
            break;
        case Kind::kSubViewer:
            source.timeScale = 100;
            ReadSubViewerFile(file, streams[0]);
            break;
        case Kind::kMicroDVD:
            source.timeScale = 1;
            ReadMicroDVDFile(file, streams[0]);
            break;
        case Kind::kMPSub:
            ReadMPSubFile(file, streams[0]);
            break;
    }
    for (SubtitleCueList& cues : streams) {
        if (cues.IsEmpty()) continue;
        source.language = cues.language ? cues.language : LanguageFromFileName(file);
        source.cues = std::move(cues);
        sources.push_back(source);
    }
}

}  // namespace

std::vector<SubtitleTrackSource> SubtitleFileImporter::Import(const TFSSpec& movie, SubtitleMode mode) {
    std::vector<SubtitleTrackSource> sources;
    for (const TFSSpec& file : FindSubtitleFilesBeside(movie)) AddFile(file, mode, sources);
    return sources;
}
