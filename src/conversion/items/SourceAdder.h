// Takes what a person adds apart into rows of conversion items: folders, discs, titles, programs and
// recordings, each analysed on a thread of its own; and notes what was left out, and why.
#pragma once

#include "conversion/DiskPatience.h"
#include "conversion/items/KavelAssetGroup.h"
#include "conversion/items/SourcesNotAdded.h"
#include "core/text/TCFString.h"
#include "platform/base/FileCalls.h"
#include "platform/base/FileMemory.h"

#include <functional>
#include <set>
#include <string>

class SourceAdder {
public:
    using Rows = std::vector<std::unique_ptr<KavelAssetGroup>>;

    bool eventsMode = false;                                 // clips of one event share a row
    bool addingFromCamera = false;                           // whatever the volume says
    bool mayAskPerson = true;                                // for an account, or to unlock the keyring
    std::function<bool()> cancelled = [] { return false; };  // on the main thread; one yes is enough
    /// After each item, so that rows appear one by one.
    std::function<void(const KavelAsset&)> itemAdded = [](const KavelAsset&) {};
    /// Again and again while a disk doesn't answer, and once when it does, or is given up.
    std::function<void(bool)> waitingForDisk = [](bool) {};
    double diskPatience = DiskPatience().whileOthersWait;

    /// Those whose disks answer; of the others, and of dead disks inside folders, AddFiles will say that they
    /// can't be opened. Serves the main loop meanwhile, and needs no rows: others may be added. Main thread.
    std::vector<TFSSpec> FindReachable(std::vector<TFSSpec> locations);

    /// Adds rows at the index (-1: at the end) and serves the main loop meanwhile. Answers GetAddingStatus of
    /// what was left out. Main thread.
    OSStatus AddFiles(const std::vector<TFSSpec>& locations, Rows& rows, int32_t insertAt = -1);

    const std::vector<SourceNotAdded>& GetNotAdded() const { return notAdded_; }
    /// Those whose disks didn't answer, also right after FindReachable. They can be added later, and don't
    /// count as not added until then.
    std::vector<TFSSpec> TakeSilentSources();
    /// All files that were looked at, whether they gave an item or not.
    const std::vector<TFSSpec>& GetSeenFiles() const { return seen_; }

private:
    struct Entry;
    struct Event;
    using Film = std::vector<std::unique_ptr<KavelAsset>>;  // the pieces that share a row

    bool IsCancelled();
    /// Runs work on files, which owns all that it uses, and serves the main loop. A thread that a dead disk
    /// holds for longer than that is left behind, and kErrNoSuchVolume thrown.
    template <class Work>
    auto RunOnDisk(Work work, double patience);
    template <class Work>
    auto RunOnDisk(Work work) {
        return RunOnDisk(std::move(work), diskPatience);
    }
    void WatchDisk(platform::FileCalls& calls, double patience);
    /// Of the locations, and inside them.
    std::set<std::string> FindSilentDisks(const std::vector<TFSSpec>& locations);
    bool IsDiskSilent(const TFSSpec& source);
    OSStatus AnalyzeOnItsThread(std::unique_ptr<KavelAsset>& item, const TFSSpec& source,
                                int32_t titleOrProgram, const CFileRangeList& ranges, bool fromCamera);
    bool LeaveOutHeldDisk(const std::vector<TFSSpec>& locations);
    std::vector<TFSSpec> FindSources(const std::vector<TFSSpec>& locations);
    void AddSource(const Entry& entry, Rows& rows, int32_t& insertAt, std::vector<Entry>& pending);
    void AddBluRayFilms(const TFSSpec& firstClip, Rows& rows, int32_t& insertAt);
    bool IsSnippet(Film& film);
    void AddFilm(Film film, Rows& rows, int32_t& insertAt, bool goesOn = false);
    void PlaceFilm(Film film, Rows& rows, int32_t& insertAt, bool goesOn = false);
    bool GoesOnWith(const KavelAsset& item);
    void PlaceItem(std::unique_ptr<KavelAsset> item, Rows& rows, int32_t& insertAt, bool goesOn = false);
    void NoteFailure(const TFSSpec& source, OSStatus status, const KavelAsset* item);
    void NoteMissedTitle(const TFSSpec& titles, const TFSSpec& missed);

    std::shared_ptr<std::atomic<bool>> isCancelled_ = std::make_shared<std::atomic<bool>>(false);
    std::shared_ptr<platform::FileMemory> memory_;  // of the source that is being looked at
    bool isWaitingForDisk_ = false, hasMetSilence_ = false;
    YouTubeParameters uploadAccount_;
    std::vector<TFSSpec> asked_, seen_;
    /// On silent disks, in folders and discs: when they are added again, nobody has asked for them by name.
    std::vector<TFSSpec> found_;
    std::vector<SourceNotAdded> notAdded_, unreachable_;
    std::set<std::string> silentDisks_;
    std::string heldPath_;  // what was awaited last
    struct {
        TFSSpec streams;
        std::vector<std::vector<TFSSpec>> films;
    } bluRay_;                      // whose films are being added
    std::vector<TFSSpec> films_;    // the sources of the items that aren't snippets
    std::vector<Film> snippets_;    // short titles, wanted only when there is nothing else
    std::shared_ptr<Event> event_;  // of the previous item
};
