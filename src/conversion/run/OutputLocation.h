// Where a conversion's result goes and what it is called.
#pragma once

#include "conversion/items/KavelAssetGroup.h"
#include "platform/base/Files.h"

#include <set>

/// What the person chose in the preferences.
struct OutputPreferences {
    OSType destination;                        // as GetEncoderDestination has it
    TFSSpec customFolder, missingFolder = {};  // the second when another stands in for it

    static OutputPreferences Load();
};

/// Files that no result may replace, under whatever name. Numbers tell hard links; where a volume gives a
/// file another number each time that it is asked, as memory cards do, the path still tells it.
class KeptFiles {
public:
    void Add(const TFSSpec& file);
    void AddSources(const KavelAsset& item);  // also those that its movie refers to
    void AddSilent(const TFSSpec& place);     // if it is a folder, also what it holds
    bool Contains(const TFSSpec& file) const;

private:
    std::set<std::pair<uint64_t, uint64_t>> numbers_;
    std::set<std::string> paths_;
    std::vector<std::string> folders_;
};

struct ChosenFolder {
    TFSSpec folder;
    TFSSpec missed = {};  // the one that the person chose, when it is missing or takes no files
};
ChosenFolder ChooseOutputFolder(const KavelAsset& item, const OutputPreferences& preferences);

/// What a row's result is to be called, and what it may replace.
struct WantedOutput {
    TFSSpec location;
    bool replaces = false;        // an earlier result
    bool hasGivenName = false;    // whoever gave it looks for exactly that file
    bool isNamedByPerson = true;  // or after the source's file
    TCFString film = {};          // as the results' metadata have it
    TFSSpec missedFolder = {};
};
WantedOutput NameOutput(const std::vector<const KavelAsset*>& parts, const OutputPreferences& preferences);

struct ChosenOutput {
    TFSSpec location;
    bool replaces = false;  // else something that is there at the end stays, and the result gets a number
    TFSSpec missedFolder = {};
};

/// The place of the row's result. Nothing is there, unless the item replaces its output; and even then only a
/// regular file that is neither locked nor kept: an earlier result of the same film, else what is called as
/// the source's file or as the person typed it. Folders, cameras and broadcasters give many films one name,
/// so the results are read, and with `replaces` it is for a thread that may wait: the main thread would take
/// a sleeping disk's silence for another film.
ChosenOutput ChooseOutput(const WantedOutput& wanted, const KeptFiles& kept);

/// The first part's metadata for the result, with what tells ChooseOutput later of which film that is.
std::vector<uint8_t> MakeResultMetadata(const std::vector<const KavelAsset*>& parts);
