#include "conversion/items/SourceAdder.h"

#include "core/ASCII.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "core/files/UnseenLocation.h"
#include "core/threads/BackgroundWork.h"
#include "core/threads/LXThread.h"
#include "media/discs/DiscFolders.h"
#include "media/discs/DiscTitles.h"
#include "media/mp4/Atoms.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "media/mpeg/StreamPieces.h"
#include "media/mpeg/timestamps/Timestamp.h"
#include "media/sources/CameraVolumeDiscover.h"
#include "media/sources/Probes.h"
#include "media/sources/SourceFiles.h"
#include "media/sources/SourceNames.h"
#include "media/sources/SourceScanner.h"
#include "platform/base/FileWatch.h"
#include "platform/base/Log.h"
#include "platform/base/MainLoop.h"
#include "platform/base/ReadCancellation.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <set>
#include <utility>

/// One source to add; title or program 0 for the first or only one.
struct SourceAdder::Entry {
    TFSSpec source;
    int32_t titleOrProgram = 0;
    CFileRangeList ranges = {};
};

/// When and where the previous item was taken, and its row.
struct SourceAdder::Event {
    KavelAssetGroup* row;
    TFSSpec folder;
    KavelAsset::SourceKind kind;
    double start, end;

    bool Covers(const Event& next) const {
        if (next.folder != folder || next.kind != kind) return false;
        constexpr double kHalfAnHour = 1800;
        return std::min({std::abs(next.start - end), std::abs(next.start - start), std::abs(next.end - start),
                         std::abs(next.end - end)}) <= kHalfAnHour;
    }
};

namespace {

// A look at a source passes over its disk's bad places; the conversion tells of them.
auto ProbeSource(const TFSSpec& source) {
    const platform::LogSubject subject(source.GetNameBytes());
    const platform::FileWatch watch;
    return ProbeMPEGSource(source);
}

std::vector<DiscTitle> ScanTitleSet(const TFSSpec& source) {
    const platform::FileWatch watch;
    const TCFString name = source.GetName();
    if (DVDTitleSetFromVOBName(name) > 0) return ScanDVDVideoTitleSet(source);
    if (HDDVDTitleSetFromEVOName(name) > 0) return ScanHDDVDTitleSet(source);
    return {};
}

bool IsDiscTitle(const TFSSpec& source) {
    const TCFString name = source.GetName();
    return name.EndsWithNoCase(".VOB") || name.EndsWithNoCase(".EVO") || IsBluRayClip(source);
}

/// Also of a file that has gone meanwhile, with its disk.
TFSSpec GetFolder(const TFSSpec& file) {
    const std::string path = file.GetPOSIXPath();
    return LocateUnseen(path.substr(0, path.rfind('/')));
}

/// What a person knows the title's neighbours by: the disc, or the folder that it was copied to. Invalid for
/// what isn't a disc's title.
TFSSpec GetDisc(const TFSSpec& source) {
    if (!IsDiscTitle(source)) return {};
    const TCFString name = source.GetName();
    const bool isOfSet = DVDTitleSetFromVOBName(name) > 0 || HDDVDTitleSetFromEVOName(name) > 0;
    return isOfSet || IsBluRayClip(source) ? GetDiscFolder(GetFolder(source)) : source;
}

/// True when the disc's tables call the title a film, or name more of it than is there.
bool IsMissed(const TFSSpec& source, const CFileRangeList& title) {
    if (title.GetDuration() >= kShortestDiscTitle) return true;
    try {
        return OpenMPEGFile(source, title)->GetLength() < title.GetLength();
    } catch (const LException&) {
        return true;
    }
}

/// The file that the person has to hear of when a title can't be read; invalid when nobody misses that.
TFSSpec FindMissedFile(const TFSSpec& source, const CFileRangeList& title) {
    if (!IsMissed(source, title)) return {};
    const bool isFirstGone = !title.empty() && title[0].file.GetForkSize() == 0;
    return isFirstGone ? title[0].file : source;
}

/// A clip of a disc or card that was cut off is no snippet: its table says how long it was.
double SumUpWholeDurations(const std::vector<std::pair<TFSSpec, double>>& clips) {
    constexpr double kPacketSize = 192;
    double sum = 0;
    for (const auto& [source, duration] : clips) {
        const double size = double(source.GetForkSize());
        const double whole = kPacketSize * double(FindClipInformation(source).packetCount);
        sum += duration * (size > 0 ? std::max(whole / size, 1.0) : 1);
    }
    return sum;
}

/// Receivers give the first piece no number: film.ts, film001.ts.
bool IsSecondName(std::string_view name, std::string_view next) {
    if (next.size() <= name.size()) return false;
    const auto at = size_t(std::ranges::mismatch(name, next).in1 - name.begin());
    std::string_view added = next.substr(at, next.size() - name.size());
    if (next.substr(at + added.size()) != name.substr(at)) return false;
    if (!IsDigit(added.front())) added.remove_prefix(1);
    return added.ends_with('1') && added.find_first_not_of('0') == added.size() - 1;
}

/// Names that count on: film.009.ts and film.010.ts, a.mpg and b.mpg.
bool IsNextName(std::string_view name, std::string_view next) {
    if (IsSecondName(name, next)) return true;
    const auto [differs, nextDiffers] = std::ranges::mismatch(name, next);
    if (differs == name.end() || nextDiffers == next.end()) return false;
    auto at = size_t(differs - name.begin());
    if (!IsDigit(name[at])) return next[at] == name[at] + 1 && name.substr(at + 1) == next.substr(at + 1);
    while (at > 0 && IsDigit(name[at - 1])) --at;
    const auto takeNumber = [at](std::string_view& text) {
        uint64_t number = 0;
        const auto [end, error] = std::from_chars(&text[at], text.data() + text.size(), number);
        text.remove_prefix(size_t(end - text.data()));
        return error == std::errc() ? number : 0;
    };
    return takeNumber(next) == takeNumber(name) + 1 && name == next;
}

/// Cameras write each piece of a recording as a clip. Other files that begin like a film of their own may be
/// the next one of the same channel, recorded without a pause.
bool MayBePieces(const KavelAsset& item, const KavelAsset& next) {
    const MPSFileInfo& info = next.GetMPSFileInfo();
    if (info.container == 0 || info.container != item.GetMPSFileInfo().container) return false;
    const TFSSpec source = item.GetSourceSpec(), nextSource = next.GetSourceSpec();
    return info.container == FourCC("m2ts") ||
           (!info.beginsWithTables && IsNextName(source.GetNameBytes(), nextSource.GetNameBytes()) &&
            source.GetParentFSRef() == nextSource.GetParentFSRef());
}

/// By the clocks of their streams, which say it without reading: the second may begin where the first ends.
bool MayBeContinuedBy(const MPSFileInfo& piece, const MPSFileInfo& next) {
    constexpr int64_t kTolerance = kTicksPerSecond;
    constexpr int64_t kLongestGroup = 12 * kTicksPerSecond;  // lengths begin with a key picture
    const int64_t gap = next.startTime - (piece.startTime + piece.duration);
    return ((gap + kTolerance) & kTimestampMask) <= kTolerance + kLongestGroup;
}

/// Only then can they be read as one film.
bool HaveSameTracks(const KavelAsset& item, const KavelAsset& next) {
    return item.GetProgramNumber() == next.GetProgramNumber() &&
           item.GetSelectedAudioID() == next.GetSelectedAudioID() &&
           item.GetSelectedSubtitleID() == next.GetSelectedSubtitleID();
}

/// Discs are full of menus and warnings.
bool IsOfDisc(const TFSSpec& source) {
    return IsDiscTitle(source) ||
           (source.GetName().EndsWithNoCase(".m2ts") &&
            GetFolder(source).GetName().Compare("STREAM", TCFString::kIgnoreCase) == 0);
}

}  // namespace

/// Then AddFiles waits for the disk before it goes on.
static void ThrowIfSilent(const TFSSpec& source, OSStatus status) {
    if (status == kErrNoSuchVolume || (status == kErrRead && platform::HasDiskFailed(source.GetPOSIXPath())))
        ThrowLException(kErrNoSuchVolume);
}

/// For the files of one source. To close them may take another disk as long as to open them.
static std::shared_ptr<platform::FileMemory> MakeFileMemory(const TFSSpec& source) {
    if (platform::FindOtherDisk(source.GetPOSIXPath()).empty())
        return std::make_shared<platform::FileMemory>();
    return {new platform::FileMemory, [](platform::FileMemory* memory) {
                DestroyInBackground(std::unique_ptr<platform::FileMemory>(memory));
            }};
}

template <class Work>
auto SourceAdder::RunOnDisk(Work work, double patience) {
    const auto calls = std::make_shared<platform::FileCalls>();
    const platform::FileMemory::Scope others(nullptr);  // whose events come in meanwhile
    return RunInBackground(
        [calls, memory = memory_, isCancelled = isCancelled_, work = std::move(work)]() mutable {
            const platform::FileCalls::Scope scope(calls);
            const platform::FileMemory::Scope memoryScope(memory);
            const platform::ReadCancellation cancellation(*isCancelled);
            return work();
        },
        [&] { WatchDisk(*calls, patience); });
}

/// For every wait, also since a key that asks to cancel is forgotten before a slow source is through.
void SourceAdder::WatchDisk(platform::FileCalls& calls, double patience) {
    constexpr double kUsual = 1, kPatienceAfterCancelling = 1;
    const double held = calls.GetLongest().seconds;
    const bool isGivenUp = held > (IsCancelled() ? kPatienceAfterCancelling : patience);
    const bool isWaiting = held > kUsual && !isGivenUp;
    if (std::exchange(isWaitingForDisk_, isWaiting) || isWaiting) waitingForDisk(isWaiting);
    if (isWaiting) platform::AskWithoutWaiting(heldPath_ = calls.GetLongest().path);
    if (isGivenUp) ThrowLException(kErrNoSuchVolume);
}

std::set<std::string> SourceAdder::FindSilentDisks(const std::vector<TFSSpec>& locations) {
    std::map<std::string, TFSSpec> disks;  // each with a location that it is asked for
    for (const TFSSpec& location : locations) {
        const std::string path = location.GetPOSIXPath();
        disks.try_emplace(platform::FindOtherDisk(path), location);
        for (const std::string& inside : platform::ListDisksInside(path))
            disks.try_emplace(inside, LocateUnseen(inside));
    }
    disks.erase("");
    const auto findSilent = [disks, memory = memory_, patience = diskPatience] {
        std::set<std::string> silent;
        for (const auto& each : disks) silent.insert(each.first);
        // They are all asked before one is waited for, so they take their time together.
        for (const double seconds : {0.001, patience}) {
            const auto wait = std::chrono::duration_cast<platform::PatientThread::Patience>(
                std::chrono::duration<double>(seconds));
            for (const auto& [disk, location] : disks) {
                if (!silent.contains(disk)) continue;
                const platform::FileCall call(disk);
                const auto look = [location, memory] {
                    platform::AwaitServer(location.GetPOSIXPath());
                    const platform::FileMemory::Scope scope(memory);
                    TFSSpec folder;
                    if (location.TryGetParentFSRef(folder)) location.Exists();
                };
                if (platform::DoOnOtherDisk(disk, look, wait)) silent.erase(disk);
            }
        }
        return silent;
    };
    constexpr double kUntilItEnds = std::numeric_limits<double>::infinity();
    std::set<std::string> silent;
    try {
        silent = RunOnDisk(findSilent, kUntilItEnds);
    } catch (const LException&) {  // cancelled
    }
    if (std::exchange(isWaitingForDisk_, false)) waitingForDisk(false);
    return silent;
}

/// Asks the source's folder: a source that leads to another server, which is down, mustn't cost it the films
/// behind. The disk's root may answer all the same, as the desktop mounts all servers below one.
bool SourceAdder::IsDiskSilent(const TFSSpec& source) {
    const std::string path = source.GetPOSIXPath(), disk = platform::FindOtherDisk(path);
    if (disk.empty()) return false;
    const std::string folder = path.substr(0, path.rfind('/'));
    const bool isLink = platform::FindOtherDisk(folder) != disk;
    return FindSilentDisks({LocateUnseen(isLink ? disk : folder)}).contains(disk);
}

std::vector<TFSSpec> SourceAdder::FindReachable(std::vector<TFSSpec> locations) {
    unreachable_.clear();
    *isCancelled_ = false;
    if (!locations.empty()) memory_ = MakeFileMemory(locations.front());
    silentDisks_ = FindSilentDisks(locations);
    if (*isCancelled_) return {};
    std::set<std::string> untold = silentDisks_;
    std::erase_if(locations, [&](const TFSSpec& each) {
        const std::string path = each.GetPOSIXPath();
        const bool isSilent = silentDisks_.contains(platform::FindOtherDisk(path));
        const auto note = [&](const TFSSpec& source) {
            unreachable_.push_back({source, SourceNotAdded::kCannotOpen, kErrNoSuchVolume});
        };
        if (isSilent) note(each);
        for (const std::string& inside : platform::ListDisksInside(path))
            if (untold.erase(inside) > 0 && !isSilent) note(LocateUnseen(inside));
        return isSilent;
    });
    return locations;
}

OSStatus SourceAdder::AddFiles(const std::vector<TFSSpec>& locations, Rows& rows, int32_t insertAt) {
    notAdded_ = std::exchange(unreachable_, {});
    films_.clear();
    bluRay_ = {};
    event_ = nullptr;
    hasMetSilence_ = false;
    const size_t rowsBefore = rows.size();
    asked_ = locations;
    std::erase_if(asked_, [&](const TFSSpec& each) { return std::ranges::count(found_, each) > 0; });
    if (insertAt < 0 || size_t(insertAt) > rows.size()) insertAt = int32_t(rows.size());

    *isCancelled_ = false;
    if (!memory_ && !locations.empty()) memory_ = MakeFileMemory(locations.front());
    SourceList sources;
    try {
        sources = FindSources(locations);
    } catch (const LException& exception) {
        if (exception.GetCode() != kErrNoSuchVolume) throw;
        for (const TFSSpec& location : locations)
            if (!*isCancelled_) NoteFailure(location, kErrNoSuchVolume, nullptr);
    }
    silentDisks_.clear();
    std::stop_source keyringStop;
    uploadAccount_ = RunInBackground(
        [this, stop = keyringStop.get_token()] {
            const platform::KeyringAccess access(mayAskPerson, stop);
            YouTubeClient client;
            client.SetDefaultYouTubeAccount();
            return client.GetUploadParameters();
        },
        [&] {
            if (IsCancelled()) keyringStop.request_stop();
        });

    // Further titles and programs of a source come right behind it.
    std::vector<Entry> pending;
    for (size_t next = 0; !IsCancelled() && (!pending.empty() || next < sources.size());) {
        Entry entry;
        if (pending.empty()) {
            if (next > 0) memory_ = MakeFileMemory(sources[next]);
            entry.source = sources[next++];
        } else {
            entry = std::move(pending.front());
            pending.erase(pending.begin());
        }
        const platform::FileMemory::Scope scope(memory_);
        try {
            if (hasMetSilence_ && IsDiskSilent(entry.source)) ThrowLException(kErrNoSuchVolume);
            AddSource(entry, rows, insertAt, pending);
        } catch (const LException& exception) {
            const OSStatus status = exception.GetCode();
            if (status == kErrMissingEntryPoint) throw;  // nothing can be added without the encoder
            if (*isCancelled_) break;
            const bool isSilent = status == kErrNoSuchVolume;
            hasMetSilence_ |= isSilent;
            if (isSilent && entry.titleOrProgram == 0)
                pending.clear();  // all or none, as it may be added again
            if (entry.titleOrProgram == 0)
                NoteFailure(entry.source, status, nullptr);
            else if (isSilent)
                NoteMissedTitle(entry.source, entry.source);
        }
    }
    memory_ = nullptr;
    // A folder or disc that holds nothing but snippets: they are what the person wants. But menus are nothing
    // in place of a disc's film that can't be read.
    const std::vector<SourceNotAdded> failures = notAdded_;
    TFSSpec toldOf;  // the titles of a disc follow each other
    for (Film& film : snippets_) {
        const TFSSpec source = film.front()->GetSourceSpec();
        if (IsCancelled()) break;
        const bool isOfDisc = IsOfDisc(source);  // each disc counts by itself
        const auto counts = [&](const TFSSpec& other) {
            return !isOfDisc || GetFolder(other) == GetFolder(source);
        };
        const bool hasFilms = std::ranges::any_of(films_, counts);
        const bool hasFailures = std::ranges::any_of(failures, counts, &SourceNotAdded::source);
        if (!hasFilms && (!hasFailures || !IsDiscTitle(source)))
            PlaceFilm(std::move(film), rows, insertAt);
        else if (!isOfDisc)
            notAdded_.push_back({source, SourceNotAdded::kTooShort});
        else if (const TFSSpec disc = GetDisc(source); disc.IsValid() && std::exchange(toldOf, disc) != disc)
            notAdded_.push_back({disc, SourceNotAdded::kShortTitles});
    }
    snippets_.clear();
    if (rows.size() == rowsBefore && notAdded_.empty() && !IsCancelled()) {
        for (const TFSSpec& location : locations) notAdded_.push_back({location, SourceNotAdded::kSetAside});
    }
    LogNotAdded(notAdded_);
    return GetAddingStatus(notAdded_);
}

std::vector<TFSSpec> SourceAdder::TakeSilentSources() {
    std::vector<TFSSpec> silent;
    const auto take = [&](const SourceNotAdded& each) {
        const bool isSilent = each.status == kErrNoSuchVolume;
        if (isSilent) silent.push_back(each.source);
        return isSilent;
    };
    std::erase_if(notAdded_, take);
    std::erase_if(unreachable_, take);
    return silent;
}

bool SourceAdder::IsCancelled() {
    if (cancelled()) *isCancelled_ = true;
    return *isCancelled_;
}

/// True when it lies inside the locations: links may lead there, or it has died meanwhile.
bool SourceAdder::LeaveOutHeldDisk(const std::vector<TFSSpec>& locations) {
    const std::string disk = platform::FindOtherDisk(heldPath_);
    const auto isOn = [&](const TFSSpec& each) {
        return platform::FindOtherDisk(each.GetPOSIXPath()) == disk;
    };
    if (*isCancelled_ || disk.empty() || std::ranges::any_of(locations, isOn)) return false;
    if (!silentDisks_.insert(disk).second) return false;
    const auto isInside = [&](const TFSSpec& each) {
        return std::ranges::count(platform::ListDisksInside(each.GetPOSIXPath()), disk) > 0;
    };
    if (std::ranges::any_of(locations, isInside)) NoteFailure(LocateUnseen(disk), kErrNoSuchVolume, nullptr);
    return true;
}

std::vector<TFSSpec> SourceAdder::FindSources(const std::vector<TFSSpec>& locations) {
    struct Found {
        SourceList sources, seen, setAside;
        TFSSpec unfinished;
    };
    const auto search = [asked = locations, isCancelled = isCancelled_, silentDisks = silentDisks_] {
        Found all{.sources = asked, .seen = {}, .setAside = {}, .unfinished = {}};
        ScanDiscStructures(all.sources);
        ScanDVDProjects(all.sources);
        all.unfinished = ExpandSourceFolders(
            all.sources, all.setAside, [&] { return isCancelled->load(); }, silentDisks);
        // A disc's tables may have been given together with its folders.
        std::set<std::string> known;
        std::erase_if(all.sources, [&](const TFSSpec& source) {
            return !known.insert(source.GetPOSIXPath()).second && !std::ranges::count(asked, source);
        });
        all.seen = all.sources;
        MergeSplitFileParts(all.sources);
        return all;
    };
    Found found;
    try {
        found = RunOnDisk(search);
    } catch (const LException& exception) {
        if (exception.GetCode() != kErrNoSuchVolume || !LeaveOutHeldDisk(locations)) throw;
        return FindSources(locations);
    }
    if (found.unfinished.IsValid()) notAdded_.push_back({found.unfinished, SourceNotAdded::kTooMany});
    seen_ = std::move(found.seen);
    for (const TFSSpec& each : found.setAside) {
        const auto isInside = [&, folder = each.GetPOSIXPath() + '/'](const TFSSpec& source) {
            return source.GetPOSIXPath().starts_with(folder) && !std::ranges::count(locations, source);
        };
        if (silentDisks_.contains(platform::FindOtherDisk(each.GetPOSIXPath())))
            NoteFailure(each, kErrNoSuchVolume, nullptr);
        else if (std::ranges::any_of(seen_, isInside))
            notAdded_.push_back({each, SourceNotAdded::kPartlyListed});
        else
            notAdded_.push_back({each, SourceNotAdded::kSetAside});
    }
    return std::move(found.sources);
}

OSStatus SourceAdder::AnalyzeOnItsThread(std::unique_ptr<KavelAsset>& item, const TFSSpec& source,
                                         int32_t titleOrProgram, const CFileRangeList& ranges,
                                         bool fromCamera) {
    item = RunOnDisk([item = std::move(item), source, titleOrProgram, ranges, fromCamera]() mutable {
        CatchAndReport("analysis", [&] { item->AnalyzeSource(source, titleOrProgram, ranges, fromCamera); });
        return std::move(item);
    });
    return item->GetAnalysisStatus();
}

void SourceAdder::AddSource(const Entry& entry, Rows& rows, int32_t& insertAt, std::vector<Entry>& pending) {
    const TFSSpec& source = entry.source;
    if (source.IsFolder()) {
        const auto isSetAside = [&](const SourceNotAdded& other) { return other.source == source; };
        if (std::none_of(notAdded_.begin(), notAdded_.end(), isSetAside))
            notAdded_.push_back({source, SourceNotAdded::kUnrecognised});
        return;
    }
    const bool wasAsked = std::ranges::count(asked_, source) > 0;
    if (!wasAsked && IsBluRayClip(source)) return AddBluRayFilms(source, rows, insertAt);
    const auto [videoCD, program, transport, elementary] =
        RunOnDisk([source] { return ProbeSource(source); });
    if (program && program->isMPEG2 && !GetExportComponentMpgOption()) {
        notAdded_.push_back({source, SourceNotAdded::kNeedsMPEG2});
        return;
    }
    if (program && program->isScrambled) {
        notAdded_.push_back({.source = source,
                             .reason = SourceNotAdded::kRefused,
                             .status = kErrSourceProtected,
                             .kind = KavelAsset::kProgramStream});
        return;
    }
    if (IsStillImageFileName(source) || IsAudioOnlyFileName(source) || IsNonMediaFileName(source)) {
        notAdded_.push_back({source, SourceNotAdded::kUnrecognised});
        return;
    }
    const OSStatus sourceStatus = source.GetStatus();
    ThrowIfSilent(source, sourceStatus);
    if (sourceStatus != noErr) return NoteFailure(source, sourceStatus, nullptr);

    int32_t titleOrProgram = entry.titleOrProgram;
    CFileRangeList ranges = entry.ranges;
    if (titleOrProgram == 0 && program) {
        std::vector<DiscTitle> titles = RunOnDisk([source, wasAsked] {
            std::vector<DiscTitle> all = ScanTitleSet(source);
            if (!wasAsked) KeepFilms(all);
            return all;
        });
        for (size_t i = 0; i < titles.size(); ++i) {
            if (i == 0)
                titleOrProgram = titles[0].number, ranges = std::move(titles[0].ranges);
            else
                pending.push_back({source, titles[i].number, std::move(titles[i].ranges)});
        }
    }
    auto item = std::make_unique<KavelAsset>();
    item->SetUploadParameters(uploadAccount_);
    const OSStatus status = AnalyzeOnItsThread(item, source, titleOrProgram, ranges,
                                               addingFromCamera || IsOnCameraVolume(source));
    if (*isCancelled_) return;  // the analysis may have seen only a part
    ThrowIfSilent(source, status);
    if (status != noErr) {
        // Further titles and programs may be menus and data.
        const bool isFurther = entry.titleOrProgram != 0;
        const bool holdsNothing = status == kErrNoUsableStream && item->GetVideoCodec() == 0;
        TFSSpec missed;
        if (isFurther || (holdsNothing && !ranges.empty()))
            missed = RunOnDisk([source, ranges] { return FindMissedFile(source, ranges); });
        if (missed.IsValid())
            NoteMissedTitle(source, missed);
        else if (!isFurther)
            NoteFailure(source, status, item.get());
        return;
    }
    if (transport && !item->IsRecording() && titleOrProgram == 0) {
        for (const MPSProgramInfo& other : item->GetPrograms()) {
            if (other.usable && other.number != item->GetProgramNumber())
                pending.push_back({source, other.number});
        }
    }
    const bool goesOn = GoesOnWith(*item), isWanted = wasAsked || goesOn || item->IsRecording();
    Film film;
    film.push_back(std::move(item));
    if (isWanted || !IsSnippet(film)) AddFilm(std::move(film), rows, insertAt, goesOn);
}

/// A clip may begin several films.
void SourceAdder::AddBluRayFilms(const TFSSpec& firstClip, Rows& rows, int32_t& insertAt) {
    const TFSSpec streams = firstClip.GetParentFSRef();
    if (bluRay_.streams != streams) {
        auto discFilms = RunOnDisk([firstClip] { return ListBluRayFilms(firstClip); });
        if (discFilms.empty()) ThrowLException(kErrNoSuchVolume);  // each clip is in one
        bluRay_ = {streams, std::move(discFilms)};
    }
    std::vector<Film> films;  // all or none, as they may be added again
    for (const std::vector<TFSSpec>& clips : bluRay_.films) {
        if (clips.front() != firstClip) continue;
        Film& film = films.emplace_back();
        for (const TFSSpec& clip : clips) {
            auto item = std::make_unique<KavelAsset>();
            item->SetUploadParameters(uploadAccount_);
            OSStatus status = clip.GetStatus();
            if (status == noErr) status = AnalyzeOnItsThread(item, clip, 0, {}, false);
            if (*isCancelled_) return;
            ThrowIfSilent(clip, status);
            if (status == noErr)
                film.push_back(std::move(item));
            else if (!std::ranges::count(notAdded_, clip, &SourceNotAdded::source))
                NoteFailure(clip, status, item.get());
        }
    }
    for (Film& film : films)
        if (!film.empty() && !IsSnippet(film)) AddFilm(std::move(film), rows, insertAt);
}

/// Menus, warnings and false starts, which are put aside.
bool SourceAdder::IsSnippet(Film& film) {
    const bool isDiscTitle = IsDiscTitle(film.front()->GetSourceSpec());
    const double shortest = isDiscTitle ? double(kShortestDiscTitle) / kTicksPerSecond : 3;
    double duration = 0;
    std::vector<std::pair<TFSSpec, double>> clips;
    for (const auto& item : film) {
        clips.emplace_back(item->GetSourceSpec(), item->GetDuration());
        duration += item->GetDuration();
    }
    if (duration >= shortest || RunOnDisk([clips] { return SumUpWholeDurations(clips); }) >= shortest)
        return false;
    if (!isDiscTitle || duration >= 3) snippets_.push_back(std::move(film));
    return true;
}

void SourceAdder::AddFilm(Film film, Rows& rows, int32_t& insertAt, bool goesOn) {
    KavelAsset& first = *film.front();
    films_.push_back(first.GetSourceSpec());
    first.RevalidatePreset(mayAskPerson);
    if (first.WantsYouTubeUpload() && !first.IsWithinYouTubeLimits())
        notAdded_.push_back({first.GetSourceSpec(), SourceNotAdded::kBeyondUploadLimits});
    PlaceFilm(std::move(film), rows, insertAt, goesOn);
}

void SourceAdder::PlaceFilm(Film film, Rows& rows, int32_t& insertAt, bool goesOn) {
    for (auto& item : film) {
        PlaceItem(std::move(item), rows, insertAt, goesOn);
        goesOn = true;
    }
}

/// Long recordings are split when a card's file system takes no larger file, and people split what they pass
/// on. The previous item and this one are then one film.
bool SourceAdder::GoesOnWith(const KavelAsset& item) {
    if (!event_) return false;
    const KavelAsset& last = *event_->row->GetAssets().back();
    return MayBePieces(last, item) && HaveSameTracks(last, item) &&
           MayBeContinuedBy(last.GetMPSFileInfo(), item.GetMPSFileInfo()) &&
           RunOnDisk([piece = last.GetSourceSpec(), next = item.GetSourceSpec()] {
               return IsContinuedBy(piece, next);
           });
}

void SourceAdder::PlaceItem(std::unique_ptr<KavelAsset> item, Rows& rows, int32_t& insertAt, bool goesOn) {
    if (!item->GetUndecodableAudioFormats().empty()) {
        notAdded_.push_back({item->GetSourceSpec(), SourceNotAdded::kUndecodableAudio, noErr,
                             item->GetUndecodableAudioFormats()});
    }
    Event event;
    event.kind = item->GetSourceKind();
    item->GetSourceSpec().TryGetParentFSRef(event.folder);
    const double duration = std::floor(item->GetDuration());
    // Copying renews the dates of files, which are those of their ends.
    event.start = item->GetCreationTime() != 0
                      ? double(item->GetCreationTime()) - kFrom1904To2001
                      : std::floor(item->GetSourceSpec().GetModificationDate()) - duration;
    event.end = event.start + duration;
    const bool continues = goesOn || (event_ && event_->Covers(event));
    KavelAssetID id = continues ? event_->row->NextAssetID() : KavelAssetGroup::NewGroupAssetID();
    if (goesOn) id.recording = event_->row->GetAssets().back()->GetAssetID().recording;
    item->SetAssetID(id);
    if (goesOn || (continues && eventsMode)) {
        event.row = event_->row;
        event.row->AddAsset(std::move(item));
    } else {
        auto row = std::make_unique<KavelAssetGroup>();
        row->AddAsset(std::move(item));
        event.row = row.get();
        rows.insert(rows.begin() + insertAt++, std::move(row));
    }
    event_ = std::make_shared<Event>(event);
    itemAdded(*event.row->GetAssets().back());
}

/// A disc may have a hundred in one file, so each file is told of once.
void SourceAdder::NoteMissedTitle(const TFSSpec& titles, const TFSSpec& missed) {
    const auto known = std::ranges::find(notAdded_, missed, &SourceNotAdded::source);
    if (missed != titles) {
        if (known == notAdded_.end()) NoteFailure(missed, kErrNotFound, nullptr);
    } else if (known == notAdded_.end()) {
        notAdded_.push_back({missed, SourceNotAdded::kUnreadableTitles, kErrRead, {}, 1});
    } else {
        ++known->titles;
    }
}

void SourceAdder::NoteFailure(const TFSSpec& source, OSStatus status, const KavelAsset* item) {
    if (status == kErrNoSuchVolume && !std::ranges::count(asked_, source)) found_.push_back(source);
    SourceNotAdded entry = ExplainFailure(source, status, item);
    if (entry.reason == SourceNotAdded::kUnrecognised) {
        const auto [isASF, lacksHeader] = RunOnDisk([source] {
            const platform::LogSubject subject(source.GetNameBytes());
            return std::pair(ProbeASFFile(source), ProbeHeaderlessQuickTimeFile(source));
        });
        if (isASF)
            entry.reason = SourceNotAdded::kNeedsASF;
        else if (lacksHeader)
            entry.reason = SourceNotAdded::kIncomplete, entry.missing = "moov";
    }
    notAdded_.push_back(std::move(entry));
}
