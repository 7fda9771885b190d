#include "conversion/run/MediaLibrary.h"

#include "platform/base/Files.h"
#include "platform/base/PropertyList.h"

TFSSpec GetITunesLibraryFile() {
    constexpr OSType kMusicFolder = 0xB5646F63;
    const TFSSpec music = FindFolder(kMusicFolder, false);
    if (!music.IsValid()) return {};
    const TFSSpec file = music.Child("iTunes").Child("iTunes Music Library.xml");
    return file.Exists() ? file : TFSSpec();
}

TFSSpec GetITunesMusicFolder() {
    constexpr size_t kMaxLibrarySize = 256 << 20;
    const TFSSpec file = GetITunesLibraryFile();
    std::vector<uint8_t> bytes;
    if (!file.IsValid() || platform::ReadWholeFile(file.GetPOSIXPath(), bytes, kMaxLibrarySize) != 0)
        return {};
    const auto library = platform::ParsePropertyList(bytes);
    const platform::PropertyValue* entry = library ? library->Find("Music Folder") : nullptr;
    const std::string* address = entry ? entry->As<std::string>() : nullptr;
    // A library from another computer names a folder that isn't here.
    const TFSSpec folder = address ? TFSSpec(*address) : TFSSpec();
    return folder.IsFolder() ? folder : TFSSpec();
}

TFSSpec GetITunesMediaFolder(int32_t mediaKind, bool create) {
    constexpr int32_t kTVShow = 10;
    const TFSSpec music = GetITunesMusicFolder();
    if (!music.IsValid()) return GetMoviesFolder(create);
    const TFSSpec folder = music.Child(mediaKind == kTVShow ? "TV Shows" : "Movies");
    if (create && music.IsWritable()) folder.CreateFolder();
    return folder;
}

TFSSpec GetITunesMoviesFolder(bool create) {
    return GetITunesMediaFolder(0, create);
}

TFSSpec GetITunesAutoAddFolder() {
    const TFSSpec music = GetITunesMusicFolder();
    for (const char* name : {"Automatically Add to iTunes.localized", "Automatically Add to iTunes"}) {
        if (music.IsValid() && music.Child(name).IsFolder()) return music.Child(name);
    }
    return {};
}

OSStatus AddFilesToITunes(const std::vector<TFSSpec>& files) {
    const TFSSpec folder = GetITunesAutoAddFolder();
    if (!folder.IsValid()) return kErrNotFound;
    for (const TFSSpec& file : files) {
        if (file.Exists()) MoveFileWithFallback(file, folder.Child(file.GetNameBytes()));
    }
    return noErr;
}
