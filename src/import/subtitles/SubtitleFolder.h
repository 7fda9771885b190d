// The subtitle files of a folder, and the films that they are for. Thousands of films may lie in one folder:
// it is listed once for many of them, and each name looked at once.
#pragma once

#include "core/files/TFSSpec.h"

#include <memory>
#include <string>
#include <vector>

class SubtitleFolder {
public:
    /// The folder as it is now; any thread. One without files when it can't be listed.
    static std::shared_ptr<const SubtitleFolder> Read(const std::string& path);

    /// In the order of their names. A file belongs to the film with the longest name that its own begins
    /// with, in whole words and numbers: "Filmtheater.srt" isn't for "Film", nor "Show 10.srt" for "Show 1".
    std::vector<std::string> FindFilesOf(const std::string& film) const;
    /// What the name of such a file says behind the film's: ".en.srt".
    static std::string GetMarks(const std::string& file, const std::string& film);
    /// The one of this name, in whatever case it is written; empty when there is none.
    std::string FindFile(const std::string& name) const;

private:
    struct File {
        std::u16string folded;  // the name without differences of case and composition
        std::string name;
        size_t filmLength;  // of the name of its film, folded; 0 without one

        bool operator<(const File& other) const { return folded < other.folded; }
    };
    explicit SubtitleFolder(const std::string& path);
    auto FindFrom(const std::u16string& folded) const;

    std::vector<File> files_;  // sorted
};
