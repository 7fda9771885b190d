#include "media/sources/SourceScanner.h"

#include "core/ASCII.h"
#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/files/CBigFile.h"
#include "media/discs/ClipTables.h"
#include "media/discs/DiscFolders.h"
#include "media/discs/DiscTitles.h"
#include "media/mp4/Atoms.h"
#include "media/mpeg/analysis/ContainerDetection.h"
#include "media/sources/Probes.h"
#include "media/sources/Recordings.h"
#include "media/sources/SourceNames.h"
#include "platform/base/FileCalls.h"
#include "platform/base/Files.h"
#include "platform/codecs/Demuxer.h"

#include <algorithm>
#include <cctype>
#include <iterator>
#include <map>
#include <set>
#include <utility>

namespace {

constexpr size_t kMaxFiles = 9999;
constexpr int kDeepest = 64;

/// Numbers in names count by their value, letters without their case.
bool IsBefore(const std::string& a, const std::string& b) {
    size_t i = 0, j = 0;
    while (i < a.size() && j < b.size()) {
        if (IsDigit(a[i]) && IsDigit(b[j])) {
            const size_t firstA = std::min(a.find_first_not_of('0', i), a.size());
            const size_t firstB = std::min(b.find_first_not_of('0', j), b.size());
            const auto endOf = [](const std::string& text, size_t at) {
                while (at < text.size() && IsDigit(text[at])) ++at;
                return at;
            };
            const size_t endA = endOf(a, firstA), endB = endOf(b, firstB);
            if (endA - firstA != endB - firstB) return endA - firstA < endB - firstB;
            if (const int order = a.compare(firstA, endA - firstA, b, firstB, endB - firstB))
                return order < 0;
            i = endA;
            j = endB;
        } else {
            const int order = std::tolower(uint8_t(a[i++])) - std::tolower(uint8_t(b[j++]));
            if (order != 0) return order < 0;
        }
    }
    return a.size() - i < b.size() - j || (a.size() - i == b.size() - j && a < b);
}

/// GoPro cameras cut long films into chapters, whose number comes first in the name: GH010012, GH020012, or
/// with older ones GOPR0012, GP010012.
struct Chapter {
    std::string film, number;  // "GH0012" and "02"; empty for other files
};
Chapter GetChapter(const std::string& fileName) {
    if (fileName.find('.') != 8 || std::toupper(uint8_t(fileName[0])) != 'G') return {};
    const std::string name = UpperCase(fileName), film = name.substr(4, 4), number = name.substr(2, 2);
    if (!std::ranges::all_of(film, IsDigit)) return {};
    if (name.starts_with("GOPR")) return {"GOPR" + film, "00"};
    const bool isChapter = std::string_view("HPSX").find(name[1]) != std::string_view::npos &&
                           std::ranges::all_of(number, IsDigit);
    return isChapter ? Chapter{(name[1] == 'P' ? "GOPR" : name.substr(0, 2)) + film, number} : Chapter();
}

/// For the order of a folder: by their names alone the second chapters of all films would come behind all
/// first ones.
std::string PutFilmFirst(const std::string& fileName) {
    const Chapter chapter = GetChapter(fileName);
    return chapter.film.empty() ? fileName : chapter.film + ' ' + chapter.number + fileName;
}

/// Whoever chooses files gets them in the order of their names, or in one of their own. In both, a film's
/// chapters belong together.
void GatherChapters(SourceList& sources) {
    const auto getFilm = [](const TFSSpec& file) {
        const std::string name = file.GetNameBytes(), path = file.GetPOSIXPath();
        const std::string film = GetChapter(name).film;
        return film.empty() ? film : path.substr(0, path.size() - name.size()) + film;
    };
    std::map<std::string, SourceList> films;
    for (const TFSSpec& source : sources)
        if (const std::string film = getFilm(source); !film.empty()) films[film].push_back(source);
    if (films.empty()) return;
    for (auto& [name, chapters] : films)
        std::ranges::stable_sort(chapters, {},
                                 [](const TFSSpec& file) { return GetChapter(file.GetNameBytes()).number; });
    SourceList result;
    for (const TFSSpec& source : sources) {
        if (const auto film = films.find(getFilm(source)); film != films.end())
            std::ranges::move(std::exchange(film->second, {}), std::back_inserter(result));
        else
            result.push_back(source);
    }
    sources = std::move(result);
}

/// A recording may have two stream files; one of them counts.
bool IsSpareRecording(const TFSSpec& file) {
    const std::optional<RecordingFiles> recording = FindRecordingFiles(file);
    return recording && recording->streamFile != file;
}

/// A film that was never written, or a link to one that is gone: the person has to hear of it. The menus of a
/// DVD are often empty.
bool IsLostMovie(const TFSSpec& file) {
    const TCFString name = file.GetName();
    if (!IsMovieFileName(file) || name.EndsWithNoCase("_0.VOB") || name.EndsWithNoCase("VIDEO_TS.VOB"))
        return false;
    platform::FileInfo info;
    const bool isThere = platform::GetFileInfo(file.GetPOSIXPath(), info) == 0;
    return !isThere || (info.kind == platform::FileInfo::kFile && info.size == 0);
}

/// Photos, music and texts.
bool IsNamedAsNoMovie(const TFSSpec& file) {
    return IsStillImageFileName(file) || IsAudioOnlyFileName(file) || IsNonMediaFileName(file);
}

/// The item itself may lead to another server, which never answers. And the disk may be one that the desktop
/// has for all servers, whose root always answers, so the folder is asked as well.
void AwaitDiskOf(const TFSSpec& item) {
    const std::string path = item.GetPOSIXPath();
    platform::AwaitServer(platform::FindOtherDisk(path));
    platform::AwaitServer(path.substr(0, path.rfind('/')));
}

/// What the disk says of the item, an errno. A server that is away for a while mustn't cost a folder its
/// films.
template <class Ask>
int AskPatiently(const TFSSpec& item, const Ask& ask) {
    const int error = ask();
    if (!platform::MayServerBeAway(error)) return error;
    AwaitDiskOf(item);
    return ask();
}

class FolderSearch {
public:
    explicit FolderSearch(const std::function<bool()>& cancelled, std::set<std::string> pathsToLeaveOut = {})
        : cancelled_(cancelled), pathsToLeaveOut_(std::move(pathsToLeaveOut)) {}

    bool IsOver() {
        isCancelled_ = isCancelled_ || (cancelled_ && cancelled_());
        return isCancelled_ || HasTooMany();
    }
    bool HasTooMany() const { return found_ > kMaxFiles; }

    void Add(const TFSSpec& folder, SourceList& files, int depth = 0) {
        if (IsOver() || depth == kDeepest || (depth > 0 && AccompaniesClips(folder))) return;
        if (const std::vector<TFSSpec> titles = ListDiscTitleFiles(folder); !titles.empty()) {
            for (const TFSSpec& title : titles) Take(title, files);
            return;
        }
        std::vector<std::string> names;
        const auto list = [&] { return platform::ListFolder(folder.GetPOSIXPath(), names); };
        const bool isRead = AskPatiently(folder, list) == 0;
        if (!isRead && folder.GetNameBytes() != "lost+found") unreadable_.push_back(folder);
        std::ranges::sort(names, IsBefore, PutFilmFirst);
        const size_t filesBefore = files.size();
        for (const std::string& name : names) {
            if (name[0] == '.') continue;
            const TFSSpec item = folder.Child(std::string_view(name));
            platform::FileInfo info;
            if (pathsToLeaveOut_.contains(item.GetPOSIXPath())) continue;
            const auto look = [&] { return platform::GetFileInfo(item.GetPOSIXPath(), info, false); };
            if (const OSStatus status = StatusFromErrno(AskPatiently(item, look))) {
                // Nobody misses what has gone meanwhile. Of the rest whoever opens it says what is wrong.
                if (status != kErrNotFound && !IsNamedAsNoMovie(item)) Take(item, files);
                continue;
            }
            if (!pathsToLeaveOut_.empty() && info.kind == platform::FileInfo::kLink &&
                pathsToLeaveOut_.contains(platform::FindOtherDisk(item.GetPOSIXPath()))) {
                if (IsMovieFileName(item)) unreadable_.push_back(item);
                continue;
            }
            // Links to folders may lead in circles, those to disc images can't.
            const bool isLinkedImage =
                info.kind != platform::FileInfo::kFile && item.GetDiscImage().IsValid();
            if (info.kind == platform::FileInfo::kFolder || isLinkedImage)
                Add(item, files, depth + 1);
            else if (IsWanted(item, folder))
                Take(item, files);
            if (IsOver()) return;
        }
        AddLostClips(folder, files, filesBefore);
    }

    const SourceList& GetUnreadable() const { return unreadable_; }  // or not to their ends

private:
    /// The person has to hear of clips that the folder's tables name and that weren't among its files. But
    /// nobody misses them when none is there, as in a copy of the previews alone.
    void AddLostClips(const TFSSpec& folder, SourceList& files, size_t filesBefore) {
        const auto nameOf = [](const TFSSpec& file) { return UpperCase(file.GetNameBytes()); };
        std::set<std::string> found;
        for (size_t i = filesBefore; i < files.size(); ++i) found.insert(nameOf(files[i]));
        std::vector<TFSSpec> clips = ReadClipTables(folder);
        const size_t foundClips =
            std::erase_if(clips, [&](const TFSSpec& clip) { return found.contains(nameOf(clip)); });
        // What is there and wasn't found lies behind a link, and may be any file of the person.
        std::erase_if(clips, [](const TFSSpec& clip) { return clip.Exists(); });
        if (foundClips == 0) return;
        for (const TFSSpec& clip : clips) Take(clip, files);
    }

    /// Where the name doesn't tell, the bytes do, and those of a server that is away can't be read. A link
    /// may lead to one that never answers, so only the folder's own is awaited.
    static bool IsWanted(const TFSSpec& file, const TFSSpec& folder) {
        const auto ask = [&] {
            return IsLostMovie(file) ||
                   (!file.IsFolder() && !IsClipPreview(file) && !IsDiscTablesName(file.GetName()) &&
                    AcceptsSourceFile(file) && !IsSpareRecording(file));
        };
        if (ask()) return true;
        if (IsMovieFileName(file) || IsNamedAsNoMovie(file) ||
            !platform::HasDiskFailed(folder.GetPOSIXPath()))
            return false;
        AwaitDiskOf(folder);
        return ask();
    }

    void Take(const TFSSpec& file, SourceList& files) {
        if (++found_ <= kMaxFiles) files.push_back(file);
    }

    const std::function<bool()>& cancelled_;
    const std::set<std::string> pathsToLeaveOut_;
    size_t found_ = 0;
    bool isCancelled_ = false;
    SourceList unreadable_;
};

/// Replaces each source that the function knows by the files that it answers.
template <class List>
void ReplaceSources(SourceList& sources, const List& list) {
    SourceList result;
    for (const TFSSpec& source : sources) {
        const std::vector<TFSSpec> files = list(source);
        if (files.empty())
            result.push_back(source);
        else
            result.insert(result.end(), files.begin(), files.end());
    }
    sources = std::move(result);
}

/// What the first bytes of the containers say that have no probe of their own.
bool HasKnownBeginning(const TFSSpec& location) {
    try {
        CBigFile file(location);
        file.OpenDataFork();
        const std::vector<uint8_t> bytes = ReadBeginning(file, 12);
        if (bytes.size() < 12) return false;
        ByteReader in(bytes);
        const uint32_t first = in.BE32();
        return first == 0x1A45DFA3 || first >> 8 == 0x464C56 ||  // EBML, "FLV"
               (first == FourCC("RIFF") && in.At(8).BE32() == FourCC("AVI "));
    } catch (const LException&) {
        return false;
    }
}

}  // namespace

void ScanDiscStructures(SourceList& sources) {
    ReplaceSources(sources, ListDiscTitleFiles);
}

void ScanDVDProjects(SourceList& sources) {
    ReplaceSources(sources, [](const TFSSpec& folder) {
        SourceList films;
        const std::function<bool()> never;
        if (folder.GetName().EndsWithNoCase(".dvdproj")) FolderSearch(never).Add(folder, films);
        return films;
    });
}

TFSSpec ExpandSourceFolders(SourceList& sources, SourceList& setAside, const std::function<bool()>& cancelled,
                            const std::set<std::string>& pathsToLeaveOut) {
    FolderSearch search(cancelled, pathsToLeaveOut);
    SourceList result;
    TFSSpec unfinished;
    for (const TFSSpec& source : sources) {
        if (!source.IsFolder()) {
            const bool isRecording = source.GetName().EndsWithNoCase(".gorimr");
            const std::optional<RecordingFiles> recording =
                isRecording ? FindRecordingFiles(source) : std::nullopt;
            result.push_back(recording ? recording->streamFile : source);
            continue;
        }
        if (search.IsOver()) continue;
        const size_t before = result.size();
        search.Add(source, result);
        if (search.HasTooMany()) unfinished = source;
        if (result.size() > before || search.IsOver()) continue;
        if (!std::ranges::count(search.GetUnreadable(), source)) setAside.push_back(source);
        result.push_back(source);
    }
    std::ranges::copy(search.GetUnreadable(), std::back_inserter(setAside));
    sources = std::move(result);
    GatherChapters(sources);
    return unfinished;
}

void MergeSplitFileParts(SourceList& sources) {
    struct Set {
        size_t place;               // in the result
        std::pair<bool, int> part;  // the first one that isn't empty stands for all
    };
    std::map<std::string, Set> sets;
    SourceList result;
    for (const TFSSpec& source : sources) {
        int number = 0;
        if (!CVOBFile::IsSetPartFile(source, &number)) {
            result.push_back(source);
            continue;
        }
        std::string set = source.GetPOSIXPath();
        const size_t digits = source.GetName().EndsWithNoCase(".EVO") ? 2 : 1;
        set.erase(set.size() - 4 - digits, digits);
        const std::pair part(source.GetForkSize() == 0, number);
        const auto [known, isNew] = sets.try_emplace(set, Set{result.size(), part});
        if (isNew) {
            result.push_back(source);
        } else if (part < known->second.part) {
            result[known->second.place] = source;
            known->second.part = part;
        }
    }
    sources = std::move(result);
}

bool HoldsMovie(const TFSSpec& location) try {
    CBigFile atoms(location);
    atoms.OpenDataFork();
    if (!HasRoomForItsSamples(atoms)) return false;
    platform::InputFile file;
    if (file.Open(location.GetPOSIXPath()) != 0) return false;
    const auto readAt = [&](void* buffer, size_t count, int64_t position) -> int64_t {
        size_t read = 0;
        return file.ReadAt(buffer, count, position, read) ? -1 : int64_t(read);
    };
    platform::DemuxerOptions options;
    options.findStreamInfo = false;
    // Without the name: for some endings, such as ".bin", the demuxer takes any bytes for pictures.
    const auto demuxer = platform::Demuxer::Open({readAt, file.GetLength()}, "", options);
    if (!demuxer) return false;
    const std::string& format = demuxer->GetFormatName();
    const auto isOneOf = [&](std::initializer_list<std::string_view> names) {
        return std::ranges::count(names, format) > 0;
    };
    platform::Packet packet;
    const auto readsOn = [&] { return demuxer->Read(packet) == noErr; };
    if (isOneOf({"jpeg_pipe", "mjpeg", "mpjpeg"})) {
        int rest = 10;  // photos may hold a few pictures
        while (rest > 0 && readsOn()) --rest;
        return rest == 0;
    }
    if (format.ends_with("_pipe") || isOneOf({"gif", "apng", "ico", "fits", "alias_pix", "brender_pix"}))
        return false;
    const auto hasVideo = [&] {
        return std::ranges::any_of(demuxer->GetStreams(), [](const platform::DemuxerStream& stream) {
            return stream.codec.kind == platform::StreamKind::Video && !stream.isAttachedPicture &&
                   stream.frameCount != 1 && stream.codec.codec != "ansi";
        });
    };
    // Some formats have no headers, and their packets tell: recordings of set-top boxes (".vdr"), Flash.
    int rest = demuxer->GetStreams().empty() ? 100 : 0;
    while (rest > 0 && !hasVideo() && readsOn()) --rest;
    return hasVideo();
} catch (const LException&) {
    return false;
}

bool AcceptsSourceFile(const TFSSpec& location) {
    platform::FileInfo info;
    if (location.GetNameBytes().starts_with('.') || platform::GetFileInfo(location.GetPOSIXPath(), info) != 0)
        return false;
    if (info.kind == platform::FileInfo::kFolder || IsDiscTablesName(location.GetName())) return true;
    if (info.size == 0 || IsNamedAsNoMovie(location)) return false;
    if (IsMovieFileName(location)) return true;
    return ProbeMPEGSource(location) || ProbeASFFile(location) || ProbeQuickTimeFile(location) ||
           HasKnownBeginning(location) || HoldsMovie(location);
}
