// Turns what a person adds (discs, cards, folders, split files) into the list of files to convert. Each step
// leaves alone what it doesn't know, and keeps the order.
#pragma once

#include "core/files/TFSSpec.h"

#include <functional>
#include <set>
#include <string>
#include <vector>

using SourceList = std::vector<TFSSpec>;

void ScanDiscStructures(SourceList& sources);  // a disc's folder or tables become its title files
void ScanDVDProjects(SourceList& sources);     // a DVD-authoring project becomes its movies
/// Folders become the media files found in them, at most 9,999, until cancelled. A folder without any is set
/// aside; it also stays in the list. So are those that can't be fully read, and films behind links to what
/// is left out. Answers the folder in which more files were found; mostly none. Waits for servers that are
/// away.
TFSSpec ExpandSourceFolders(SourceList& sources, SourceList& setAside,
                            const std::function<bool()>& cancelled = {},
                            const std::set<std::string>& pathsToLeaveOut = {});
void MergeSplitFileParts(SourceList& sources);  // parts of one split file become one entry

/// By its headers alone: a file with video, not one picture or a text.
bool HoldsMovie(const TFSSpec& location);
/// Would the program take this file or folder? Asked for every file on show, so it opens only what the name
/// doesn't tell.
bool AcceptsSourceFile(const TFSSpec& location);
