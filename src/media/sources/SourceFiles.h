// How the files behind a source are opened.
#pragma once

#include "core/files/CBigFile.h"
#include "media/discs/CFileRangeList.h"

#include <memory>
#include <span>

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
