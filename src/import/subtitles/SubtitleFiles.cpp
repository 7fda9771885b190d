#include "import/subtitles/SubtitleFiles.h"

#include "core/ASCII.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "core/files/CBigFile.h"
#include "import/subtitles/FileLanguage.h"
#include "import/subtitles/LineReaders.h"
#include "import/subtitles/SAMIFile.h"
#include "import/subtitles/SSAScript.h"
#include "import/subtitles/SubtitleFolder.h"
#include "import/subtitles/TextEncoding.h"
#include "import/subtitles/TimedText.h"

#include <algorithm>
#include <array>
#include <string>

namespace {

enum class Kind { kNone, kUnreadable, kSSA, kSRT, kSAMI, kVobSub, kSCC, kSubViewer, kMicroDVD, kMPSub };

/// Pictures without their index begin with zeros, too.
bool IsUnreadable(const TFSSpec& file) try {
    CBigFile source(file);
    source.OpenDataFork();
    uint8_t start[2];
    return source.ReadAtMost(start, sizeof start, 0) == sizeof start && start[0] == 0 && start[1] == 0;
} catch (const LException&) {
    return true;
}

Kind KindOf(const TFSSpec& file) {
    const TCFString name = file.GetName();
    if (name.EndsWithNoCase(".ssa") || name.EndsWithNoCase(".ass")) return Kind::kSSA;
    if (name.EndsWithNoCase(".srt")) return Kind::kSRT;
    if (name.EndsWithNoCase(".smi")) return Kind::kSAMI;
    if (name.EndsWithNoCase(".idx")) return Kind::kVobSub;
    if (name.EndsWithNoCase(".scc")) return Kind::kSCC;
    if (!name.EndsWithNoCase(".sub")) return Kind::kNone;
    if (IsSubViewerFile(file)) return Kind::kSubViewer;
    if (IsMicroDVDFile(file)) return Kind::kMicroDVD;
    if (IsMPSubFile(file)) return Kind::kMPSub;
    const bool hasIndex = FindCompanionFile(file, ".idx").IsValid();  // and is reached through that
    return !hasIndex && IsUnreadable(file) ? Kind::kUnreadable : Kind::kNone;
}

std::vector<TFSSpec> FindSubtitleFilesBeside(const TFSSpec& movie) {
    TFSSpec folder;
    std::vector<TFSSpec> files;
    if (movie.IsFolder() || !movie.TryGetParentFSRef(folder)) return files;
    for (const std::string& name :
         SubtitleFolder::Read(folder.GetPOSIXPath())->FindFilesOf(movie.GetNameBytes()))
        if (const TFSSpec file = folder.Child(std::string_view(name)); !file.IsFolder())
            files.push_back(file);
    return files;
}

/// False when there is no stream.
bool AddVobSub(const TFSSpec& file, const TextFile& text, std::vector<SubtitleTrackSource>& sources) {
    VobSubIndex index = ReadVobSubIndex(file, text);
    for (VobSubStream& stream : index.streams) {
        SubtitleTrackSource& source = sources.emplace_back();
        source.file = file;
        source.codec = FourCC("SPU ");
        source.language = LanguageFromCode(stream.language);
        source.width = index.width;
        source.height = index.height;
        source.header = index.header;
        source.pictures = std::move(stream.entries);
        source.pictureFile = index.pictures;
        if (stream.isDamaged) source.cues.damageStart = 0;
    }
    return !index.streams.empty();
}

/// A file without texts that is in order, as some programs leave them.
bool IsPlaceholder(Kind kind, const std::string& text) {
    const auto isLetter = [](char c) {
        return (UpperCase(c) >= 'A' && UpperCase(c) <= 'Z') || uint8_t(c) >= 0x80;
    };
    if (std::ranges::none_of(text, isLetter)) return true;
    return kind == Kind::kSSA ? text.find("[Events]") != std::string::npos : kind != Kind::kSRT;
}

/// In SAMI a text stays until another one comes. So whole files clear the last one, or close some tag.
bool EndsLastSAMIText(std::string_view text) {
    const size_t last = UpperCase(std::string(text)).rfind("<SYNC");
    text.remove_prefix(std::min(last, text.size()));
    return text.find("</") != text.npos || text.find("&nbsp") != text.npos;
}

void AddFile(const TFSSpec& file, SubtitleMode mode, std::vector<SubtitleTrackSource>& sources) {
    const Kind kind = KindOf(file);
    if (kind == Kind::kNone) return;
    const TextFile text = kind == Kind::kUnreadable ? TextFile{"", true} : LoadTextLines(file);
    std::array<SubtitleCueList, 2> streams;  // only SAMI fills the second
    for (SubtitleCueList& cues : streams) cues.mode = mode;
    SubtitleTrackSource source;
    source.file = file;
    source.codec = FourCC("SRT ");
    source.breaksOff = text.breaksOff;
    switch (kind) {
        case Kind::kNone:
        case Kind::kUnreadable:
            break;
        case Kind::kVobSub:
            // Other programs' indexes have the same extension, but no pictures.
            if (AddVobSub(file, text, sources) || !FindCompanionFile(file, ".sub").IsValid()) return;
            source.codec = FourCC("SPU ");
            break;
        case Kind::kSCC:
            source.codec = FourCC("c608");
            source.timeScale = kTicksPerSecond;
            source.captions = ReadSCCFile(text.text);
            for (const SCCCaption& caption : source.captions)
                streams[0].AddCue({}, caption.time, caption.time + caption.duration);
            break;
        case Kind::kSSA:
            source.codec = FourCC("SSA ");
            source.timeScale = 100;
            source.header = ReadSSAFile(text.text, streams[0]);
            break;
        case Kind::kSRT:
            if (!ReadSRTFile(text.text, streams[0])) streams[0].damageStart = streams[0].GetEnd();
            break;
        case Kind::kSAMI:
            ReadSAMIFile(text.text, streams);
            source.breaksOff |= !EndsLastSAMIText(text.text);
            break;
        case Kind::kSubViewer:
            source.timeScale = 100;
            ReadSubViewerFile(text.text, streams[0]);
            break;
        case Kind::kMicroDVD:
            source.timeScale = 1;
            if (!ReadMicroDVDFile(text.text, streams[0])) streams[0].damageStart = streams[0].GetEnd();
            break;
        case Kind::kMPSub:
            ReadMPSubFile(text.text, streams[0]);
            break;
    }
    const bool isDamaged = text.isDamaged || (streams[0].IsEmpty() && !IsPlaceholder(kind, text.text));
    for (SubtitleCueList& cues : streams) {
        const bool isFirst = &cues == &streams[0];
        if (isDamaged) cues.damageStart = 0;
        if (cues.IsEmpty() && !(isFirst && cues.damageStart)) continue;
        source.language = cues.language;
        source.cues = std::move(cues);
        sources.push_back(source);
    }
}

bool LookAlike(const SubtitleTrackSource& a, const SubtitleTrackSource& b) {
    const auto isText = [](const SubtitleTrackSource& source) {
        return source.codec == FourCC("SRT ") || source.codec == FourCC("SSA ");
    };
    return a.language == b.language && a.kind == b.kind && a.name == b.name &&
           a.GetDamagedFile() == b.GetDamagedFile() && (a.codec == b.codec || (isText(a) && isText(b)));
}

/// Tells the tracks apart by their files' names.
void MarkSources(std::vector<SubtitleTrackSource>& sources, const TFSSpec& movie) {
    const auto getMarks = [&](const SubtitleTrackSource& source) {
        return TCFString::FromDamagedUTF8(
            SubtitleFolder::GetMarks(source.file.GetNameBytes(), movie.GetNameBytes()));
    };
    constexpr int32_t kEndingLength = 4;
    for (SubtitleTrackSource& source : sources) {
        const TCFString text = getMarks(source);
        const SubtitleFileMarks marks =
            ReadSubtitleFileMarks(text.SubString(0, std::max(text.GetLength() - kEndingLength, 0)));
        const bool namesLanguages = source.codec == FourCC("SPU ");  // of each of its tracks
        if (!source.language && !namesLanguages) source.language = marks.language;
        source.kind = marks.kind;
        source.name = marks.name;
    }
    // "Film.en.srt" is whole more often than "Film.en.signs.srt".
    std::ranges::stable_partition(sources, &TCFString::IsEmpty, &SubtitleTrackSource::name);
    std::vector<SubtitleTrackSource*> alike;
    for (SubtitleTrackSource& source : sources)
        if (std::ranges::any_of(sources, [&](const SubtitleTrackSource& other) {
                return !(other.file == source.file) && LookAlike(other, source);
            }))
            alike.push_back(&source);
    for (SubtitleTrackSource* source : alike) source->name = getMarks(*source);  // ".eng.srt"
}

}  // namespace

std::vector<SubtitleTrackSource> SubtitleFileImporter::Import(const TFSSpec& movie, SubtitleMode mode) {
    std::vector<SubtitleTrackSource> sources;
    for (const TFSSpec& file : FindSubtitleFilesBeside(movie)) AddFile(file, mode, sources);
    MarkSources(sources, movie);
    return sources;
}

void SubtitleTrackSource::CheckEnd(double movieSeconds, double frameRate) {
    const auto movieEnd = int64_t(movieSeconds * (timeScale == 1 ? frameRate : timeScale));
    if (breaksOff && !cues.damageStart && cues.StopsEarly(movieEnd)) cues.damageStart = cues.GetEnd();
}

TCFString SubtitleTrackSource::GetDamagedFile() const {
    return cues.damageStart ? file.GetName() : TCFString();
}
