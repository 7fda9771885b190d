#include "core/files/TFSSpec.h"

#include "core/BitStream.h"
#include "core/Errors.h"
#include "core/files/UnseenLocation.h"
#include "core/threads/LXTime.h"
#include "platform/base/DiscImage.h"
#include "platform/base/FileCalls.h"
#include "platform/base/Files.h"
#include "platform/base/Volumes.h"

#include <strings.h>

#include <cerrno>
#include <cstring>
#include <filesystem>

using platform::FileInfo;

namespace {

constexpr int kMaxCounter = 9999;

bool IsItemName(std::string_view name) {
    return !name.empty() && name != "." && name != ".." && name.find('/') == name.npos &&
           name.find('\0') == name.npos;
}

/// The path of a file URL; empty for other schemes and hosts and for broken escapes.
std::string PathFromURL(std::string_view url) {
    url.remove_prefix(std::string_view("file://").size());
    if (url.starts_with("localhost/")) url.remove_prefix(9);
    std::string path;
    for (size_t i = 0; i < url.size(); ++i) {
        if (url[i] != '%') {
            path += url[i];
            continue;
        }
        if (i + 2 >= url.size() || !std::isxdigit(uint8_t(url[i + 1])) || !std::isxdigit(uint8_t(url[i + 2])))
            return {};
        path += char(std::stoi(std::string(url.substr(i + 1, 2)), nullptr, 16));
        i += 2;
    }
    return path.find('\0') == path.npos ? path : std::string();
}

/// The path without ".", ".." and double "/". Where ".." follows a link, it leaves the link's target.
std::string CleanPath(const std::string& path) {
    std::string clean;
    for (size_t start = 0; start < path.size();) {
        const size_t end = std::min(path.find('/', start), path.size());
        const std::string part = path.substr(start, end - start);
        start = end + 1;
        if (part.empty() || part == ".") continue;
        if (part != "..") {
            clean += "/" + part;
            continue;
        }
        const auto followLink = [clean] {
            std::error_code error;
            return std::filesystem::is_symlink(clean, error)
                       ? std::filesystem::canonical(clean, error).native()
                       : clean;
        };
        clean = platform::AskDisk(clean, followLink).value_or(clean);
        clean.resize(clean.empty() ? 0 : clean.rfind('/'));
    }
    return clean.empty() ? "/" : clean;
}

/// The clean path that a path or a file URL names; empty when it is none.
std::string ReadLocation(const std::string& pathOrURL) {
    const bool isURL = strncasecmp(pathOrURL.c_str(), "file://", 7) == 0;
    const std::string path = isURL ? PathFromURL(pathOrURL) : pathOrURL;
    return path.starts_with('/') ? CleanPath(path) : std::string();
}

bool IsFolderAt(const std::string& path) {
    FileInfo info;
    return !path.empty() && platform::GetFileInfo(path, info) == 0 && info.kind == FileInfo::kFolder;
}

OSStatus LookAt(const std::string& path, FileInfo& info) {
    const int error = path.empty() ? ENOENT : platform::GetFileInfo(path, info);
    return error == ENAMETOOLONG ? OSStatus(kErrNotFound) : StatusFromErrno(error);
}

OSStatus GetStatusAt(const std::string& path) {
    FileInfo info;
    return LookAt(path, info);
}

bool MayBeFolderAt(const std::string& path) {
    FileInfo info;
    const OSStatus status = LookAt(path, info);
    return status == noErr ? info.kind == FileInfo::kFolder : status != kErrNotFound;
}

bool IsSomethingAt(const std::string& path) {
    FileInfo info;
    return !path.empty() && platform::GetFileInfo(path, info, false) == 0;
}

void ThrowErrno(int error) {
    if (error) ThrowLException(StatusFromErrno(error));
}

}  // namespace

TFSSpec::TFSSpec(const char* pathOrURL) {
    const std::string path = ReadLocation(pathOrURL ? pathOrURL : "");
    if (path.empty()) return;
    const size_t slash = path.rfind('/');
    const std::string folder = slash ? path.substr(0, slash) : "/";
    if (!MayBeFolderAt(folder)) return;
    folder_ = folder;
    name_ = path.substr(slash + 1);
}

TFSSpec LocateUnseen(const std::string& pathOrURL) {
    const std::string path = ReadLocation(pathOrURL);
    if (path.empty()) return {};
    TFSSpec place("/");
    for (const auto& name : std::filesystem::path(path).relative_path()) place = place.Child(name.native());
    return place;
}

TFSSpec::TFSSpec(const TFSSpec& folder, const TCFString& name) {
    if (!folder.IsFolder()) ThrowLException(kErrBadParameter);
    *this = folder.Child(name);
}

TFSSpec::TFSSpec(const TCFURL& url) : TFSSpec(url.GetText()) {
    if (!url.IsValid()) ThrowLException(kErrNotFound);
}

TFSSpec TFSSpec::Child(std::string_view name) const {
    TFSSpec child;
    if (!IsValid() || !IsItemName(name)) return child;
    child.folder_ = GetPOSIXPath();
    child.name_ = name;
    return child;
}

bool TFSSpec::Exists() const {
    return GetStatus() == noErr;
}

OSStatus TFSSpec::GetStatus() const {
    return GetStatusAt(GetPOSIXPath());
}

bool TFSSpec::IsFolder() const {
    return IsFolderAt(GetPOSIXPath());
}

bool TFSSpec::MayBeFolder() const {
    return MayBeFolderAt(GetPOSIXPath());
}

bool TFSSpec::IsVolumeRoot() const {
    const auto resolve = [path = GetPOSIXPath()] {
        std::error_code error;
        return std::filesystem::canonical(path, error).native();
    };
    const std::string path = platform::AskDisk(GetPOSIXPath(), resolve).value_or("");
    if (path.empty() || !IsFolder()) return false;
    return platform::FindVolume(path).mountPoint == path;
}

bool TFSSpec::IsWritable() const {
    // A disk that has gone can't tell that its own folder is one, and the folder above is on another.
    return IsValid() && platform::AcceptsNewFiles(MayBeFolder() ? GetPOSIXPath() : folder_);
}

TCFString TFSSpec::GetName() const {
    return TCFString::FromDamagedUTF8(name_);
}

TCFString TFSSpec::GetDisplayName() const {
    return IsVolumeRoot() ? GetVolumeDisplayName(*this) : GetName();
}

TFSSpec TFSSpec::SetName(const TCFString& name) const {
    const std::string bytes = name.GetUTF8CString();
    TFSSpec neighbour;
    if (!IsValid() || !IsItemName(bytes)) return neighbour;
    neighbour.folder_ = folder_;
    neighbour.name_ = bytes;
    return neighbour;
}

std::string TFSSpec::GetPOSIXPath() const {
    return folder_ == "/" ? "/" + name_ : IsValid() ? folder_ + "/" + name_ : std::string();
}

TCFString TFSSpec::GetPath() const {
    return TCFString::FromDamagedUTF8(GetPOSIXPath());
}

TFSSpec TFSSpec::GetFSRef() const {
    if (const OSStatus status = GetStatus()) ThrowLException(status);
    return *this;
}

bool TFSSpec::MakeFSRef(TFSSpec& out) const {
    if (!Exists()) return false;
    out = *this;
    return true;
}

TFSSpec TFSSpec::GetParentFSRef() const {
    TFSSpec parent;
    if (!TryGetParentFSRef(parent)) ThrowLException(kErrNotFound);
    return parent;
}

bool TFSSpec::TryGetParentFSRef(TFSSpec& out) const {
    if (name_.empty() || !MayBeFolderAt(folder_)) return false;
    const std::string path = folder_;  // out may be this location
    const size_t slash = path.rfind('/');
    out.folder_ = slash ? path.substr(0, slash) : "/";
    out.name_ = path.substr(slash + 1);
    return true;
}

TFSSpec TFSSpec::GetDiscImage() const {
    const auto item = platform::FindInDiscImage(GetPOSIXPath());
    return item ? TFSSpec(item->image) : TFSSpec();
}

uint64_t TFSSpec::GetVolumeRefNum() const {
    FileInfo info;
    const bool found =
        platform::GetFileInfo(GetPOSIXPath(), info) == 0 || platform::GetFileInfo(folder_, info) == 0;
    return found ? info.device : 0;
}

uint64_t TFSSpec::GetNodeID() const {
    FileInfo info;
    return platform::GetFileInfo(IsFolder() ? GetPOSIXPath() : folder_, info) == 0 ? info.number : 0;
}

double TFSSpec::GetModificationDate() const {
    FileInfo info;
    if (platform::GetFileInfo(GetPOSIXPath(), info) != 0) return 0;
    return double(info.modified) / 1e9 - kAbsoluteTimeFrom1970;
}

void TFSSpec::GetCreatorAndType(OSType& creator, OSType& type) const {
    const bool isFolder = IsFolder();
    creator = isFolder ? FourCC("MACS") : 0;
    type = isFolder ? FourCC("fold") : 0;
}

OSType TFSSpec::GetFileType() const {
    return IsFolder() ? FourCC("fold") : 0;
}

int64_t TFSSpec::GetForkSize(bool resourceFork) const {
    FileInfo info;
    if (resourceFork || platform::GetFileInfo(GetPOSIXPath(), info) != 0) return 0;
    return info.kind == FileInfo::kFile ? info.size : 0;
}

void TFSSpec::CreateFolder() const {
    ThrowErrno(platform::MakeFolder(GetPOSIXPath()));
}

OSStatus TFSSpec::DeleteTree() const {
    const int error = platform::DeleteTree(GetPOSIXPath());
    return error ? StatusFromErrno(error) : noErr;
}

TFSSpec TFSSpec::WithCounter(int counter) const {
    const TCFString name = GetName();
    const size_t dot = name.WithoutExtension() == name ? name_.npos : name_.rfind('.');
    const std::string stem = name_.substr(0, dot), extension = dot == name_.npos ? "" : name_.substr(dot);
    TFSSpec numbered = *this;
    numbered.name_ = platform::AddCounter(stem, extension, counter, platform::GetMaxNameLength(folder_));
    return numbered;
}

TFSSpec TFSSpec::MakeUniqueName() const {
    TFSSpec candidate = *this;
    for (int counter = 1; IsSomethingAt(candidate.GetPOSIXPath()); ++counter) {
        if (counter > kMaxCounter) ThrowLException(kErrExists);
        candidate = WithCounter(counter);
    }
    return candidate;
}

TCFURL::TCFURL(const TFSSpec& location) {
    if (!location.IsValid()) return;
    text_ = "file://";
    for (const char c : location.GetPOSIXPath()) {
        static constexpr char digits[] = "0123456789ABCDEF";
        if (std::isalnum(uint8_t(c)) || std::strchr("/-._~!$&'()*+,:=@", c))
            text_ += c;
        else
            text_ += {'%', digits[uint8_t(c) >> 4], digits[c & 15]};
    }
    if (location.IsFolder() && !text_.ends_with('/')) text_ += '/';
}

int64_t GetVolumeFreeBytes(const TFSSpec& location) {
    return platform::GetFreeBytes(location.GetPOSIXPath());
}

bool VolumeHasFileSizeLimit(const TFSSpec& location) {
    return platform::FindVolume(location.GetPOSIXPath()).HasFileSizeLimit();
}

TCFString GetVolumeDisplayName(const TFSSpec& location) {
    if (!location.IsValid()) return {};
    const platform::Volume volume = platform::FindVolume(location.GetPOSIXPath());
    const std::string label = volume.GetLabel();
    if (!label.empty()) return TCFString::FromDamagedUTF8(label);
    const size_t slash = volume.mountPoint.rfind('/');
    return volume.mountPoint == "/" ? "/" : TCFString::FromDamagedUTF8(volume.mountPoint.substr(slash + 1));
}

bool MoveFileWithFallback(const TFSSpec& source, const TFSSpec& destination) {
    if (source == destination) return source.Exists();
    if (!source.IsValid() || !destination.IsValid()) return false;
    // Another program may take the free name before the file arrives there.
    for (int tries = 0; tries < 10; ++tries) {
        const TFSSpec place = destination.MakeUniqueName();
        const int error = platform::MoveFile(source.GetPOSIXPath(), place.GetPOSIXPath());
        if (error != EEXIST) return error == 0;
    }
    return false;
}

TFSSpec FindFolder(OSType type, bool create) {
    struct Row {
        OSType type;
        platform::UserFolder folder;
    };
    static constexpr Row rows[] = {
        {FourCC("mdoc"), platform::UserFolder::kVideos},
        {FourCC("desk"), platform::UserFolder::kDesktop},
        {FourCC("docs"), platform::UserFolder::kDocuments},
        {FourCC("pdoc"), platform::UserFolder::kPictures},
        {FourCC("\xB5"
                "doc"),
         platform::UserFolder::kMusic},
        {FourCC("trsh"), platform::UserFolder::kTrash},
    };
    for (const Row& row : rows) {
        if (row.type != type) continue;
        const std::string path = platform::GetUserFolder(row.folder);
        if (create) platform::MakeFolder(path);
        return IsFolderAt(path) ? TFSSpec(path) : TFSSpec();
    }
    return {};
}

TFSSpec GetMoviesFolder(bool create) {
    return FindFolder(FourCC("mdoc"), create);
}

TFSSpec GetDesktopFolder() {
    return FindFolder(FourCC("desk"), true);
}

TFSSpec GetDocumentsFolder() {
    return FindFolder(FourCC("docs"), true);
}

TFSSpec GetPicturesFolder() {
    return FindFolder(FourCC("pdoc"), false);
}
