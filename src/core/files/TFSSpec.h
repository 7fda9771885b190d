// A location in the file system: a folder and a name. It may name an item that does not exist.
#pragma once

#include "core/Status.h"
#include "core/text/TCFString.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class TCFURL;

class TFSSpec {
public:
    TFSSpec() = default;  // invalid
    /// An absolute path or the text of a file URL; invalid when it names no place.
    explicit TFSSpec(const char* pathOrURL);
    explicit TFSSpec(const std::string& pathOrURL) : TFSSpec(pathOrURL.c_str()) {}
    /// The item of that name in the folder; kErrBadParameter thrown when the first is not a folder.
    TFSSpec(const TFSSpec& folder, const TCFString& name);
    explicit TFSSpec(const TCFURL& url);

    /// An item inside this folder, by the name's bytes.
    TFSSpec Child(std::string_view name) const;
    TFSSpec Child(const std::string& name) const { return Child(std::string_view(name)); }
    TFSSpec Child(const char* name) const { return Child(std::string_view(name)); }
    TFSSpec Child(const TCFString& name) const { return Child(std::string_view(name.GetUTF8CString())); }
    static TFSSpec FromAlias(std::span<const uint8_t> alias);  // invalid when the item isn't found again

    bool operator==(const TFSSpec&) const = default;  // same folder and same name

    bool IsValid() const { return !folder_.empty(); }
    bool Exists() const;  // links followed
    /// noErr when it exists, kErrNotFound when it doesn't, else why nobody can tell.
    OSStatus GetStatus() const;
    bool IsFolder() const;
    bool MayBeFolder() const;  // it is one, or lies where this user may not look
    bool IsVolumeRoot() const;
    bool IsWritable() const;  // the folder accepts new files

    TCFString GetName() const;
    TCFString GetDisplayName() const;              // a mount point's label, else the name
    TFSSpec SetName(const TCFString& name) const;  // a neighbour in the same folder
    /// The path as the bytes that the file system uses; whatever opens a file takes these.
    std::string GetPOSIXPath() const;
    const std::string& GetNameBytes() const { return name_; }
    TCFString GetPath() const;  // for people and metadata

    TFSSpec GetFSRef() const;  // the location itself; throws its status unless it exists
    bool MakeFSRef(TFSSpec& out) const;
    TFSSpec GetParentFSRef() const;
    bool TryGetParentFSRef(TFSSpec& out) const;
    TFSSpec GetDiscImage() const;  // the image that the item lies in, or is; invalid for others

    uint64_t GetVolumeRefNum() const;
    uint64_t GetNodeID() const;
    double GetModificationDate() const;  // absolute time; 0 when missing
    void GetCreatorAndType(OSType& creator, OSType& type) const;
    OSType GetFileType() const;
    int64_t GetForkSize(bool resourceFork = false) const;

    void CreateFolder() const;    // an existing one is fine
    OSStatus DeleteTree() const;  // never follows a link, never leaves the volume
    OSStatus MakeAlias(std::vector<uint8_t>& alias) const;
    /// Itself when nothing is there, else the first free name with a counter: "Film[1].m4v".
    TFSSpec MakeUniqueName() const;
    TFSSpec WithCounter(int counter) const;  // "Film[1].mp4"

private:
    std::string folder_;  // absolute, no "/" at the end but for the root; empty when invalid
    std::string name_;    // empty only for the root itself
};

using FSRef = TFSSpec;  // a location whose item existed when asked

class TCFURL {
public:
    TCFURL() = default;
    explicit TCFURL(const TFSSpec& location);
    explicit TCFURL(std::string text) : text_(std::move(text)) {}
    const std::string& GetText() const { return text_; }  // percent-escaped UTF-8
    bool IsValid() const { return !text_.empty(); }

private:
    std::string text_;
};

/// Free bytes for this user on the location's volume; the item need not exist.
int64_t GetVolumeFreeBytes(const TFSSpec& location);
/// True when files of 4 GB or more cannot be stored.
bool VolumeHasFileSizeLimit(const TFSSpec& location);
TCFString GetVolumeDisplayName(const TFSSpec& location);

/// Moves a file, also across volumes. An existing file is never replaced: the moved one takes the next free
/// name.
bool MoveFileWithFallback(const TFSSpec& source, const TFSSpec& destination);

/// 'mdoc' videos, 'desk' desktop, 'docs' documents, 'pdoc' pictures, 0xB5646F63 music, 'trsh' trash.
TFSSpec FindFolder(OSType type, bool create);
TFSSpec GetMoviesFolder(bool create = true);
TFSSpec GetDesktopFolder();
TFSSpec GetDocumentsFolder();
TFSSpec GetPicturesFolder();
