// The files behind a source: how they are opened, and how they are known again.
#pragma once

#include "core/files/CBigFile.h"
#include "core/text/TCFString.h"
#include "media/discs/CFileRangeList.h"

#include <memory>
#include <span>
#include <string>
#include <vector>

/// A Video CD's track as a stream of 2,324-byte packs. Anything else is passed on as it is.
class CVCDFile : public CBigFile {
public:
    using CBigFile::CBigFile;
    /// Where the track's sectors begin in a file; -1 when it isn't one.
    static int64_t FindSectors(CBigFile& file);

    void OpenDataFork(int permission = 1) override;
    int64_t GetLength() override;
    size_t ReadAtMost(void* buffer, size_t count, int64_t position) override;

private:
    int64_t SkipToFilm(int64_t firstSector);

    int64_t firstSector_ = -1;
};

/// The source as one stream of packs or packets: a transport stream without prefixes, a Video CD's track
/// without sector headers, the joined parts of a title set, the ranges of a title. The open file is used when
/// there is one. Throws the file's error.
std::shared_ptr<CBigFile> OpenMPEGFile(const TFSSpec& location, const CFileRangeList& ranges = {},
                                       std::shared_ptr<CBigFile> openFile = nullptr);

/// The same for the pieces of a file that was split.
std::shared_ptr<CBigFile> OpenMPEGPieces(std::span<const TFSSpec> pieces);

/// What a file was when it was last looked at. Empty for a folder or a missing file.
struct TFileCache {
    std::string path;
    int64_t size = 0;
    double modificationTime = 0;

    bool operator==(const TFileCache&) const = default;
};
TFileCache MakeFileIdentity(const TFSSpec& location);
inline bool FileIdentityEquals(const TFileCache& a, const TFileCache& b) {
    return a == b;
}
/// The current number of the volume that a remembered number belonged to; unchanged when none is known.
uint64_t UpdateVolumeRefNum(uint64_t number);

struct SourceDeviceNames {
    TCFString vendor, product;  // of the USB device that holds the volume
    TCFString media;            // the whole disk
    TCFString volume;           // its label
};
SourceDeviceNames GetSourceDeviceNames(const TFSSpec& location);
