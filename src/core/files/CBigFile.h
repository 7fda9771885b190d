// Files read at 64-bit positions, and several places presented as one stream.
#pragma once

#include "core/files/TFSSpec.h"
#include "platform/base/Files.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

class CBigFile {
public:
    CBigFile() = default;
    explicit CBigFile(const TFSSpec& location) : location_(location) {}
    /// A file that was split: the pieces are read as one.
    explicit CBigFile(std::span<const TFSSpec> pieces);
    virtual ~CBigFile();
    CBigFile(const CBigFile&) = delete;

    const TFSSpec& GetLocation() const { return location_; }

    /// Throws the file's error; a folder throws kErrNotFound.
    virtual void OpenDataFork(int permission = 1);
    virtual bool IsOpen() const { return file_.IsOpen(); }
    virtual void Close();
    virtual int64_t GetLength();  // now: recordings may grow
    /// Bytes before the beginning, which damage has emptied.
    virtual int64_t GetEmptyStart() const { return 0; }

    // Reads by position may run on several threads at once.
    /// Throws on a read error; kErrEndOfFile when the range passes the end (what exists has been read),
    /// kErrBadParameter for a negative position.
    void ReadAt(void* buffer, size_t count, int64_t position);
    /// The count read: 0 at or beyond the end. Throws on a read error.
    virtual size_t ReadAtMost(void* buffer, size_t count, int64_t position);
    /// At the mark, which ReadAt and Read leave behind the bytes they read; for one thread.
    void Read(void* buffer, size_t count);

private:
    size_t ReadThroughBlock(uint8_t* buffer, size_t count, int64_t position);
    size_t ReadFromFile(void* buffer, size_t count, int64_t position);
    size_t ReadFromFurtherPieces(uint8_t* buffer, size_t count, int64_t position) const;

    struct Piece {
        TFSSpec location;
        int64_t start = 0, end = 0;  // in the whole file, once that is open
    };
    TFSSpec location_;
    platform::InputFile file_;
    std::vector<Piece> furtherPieces_;  // behind the first; there may be thousands, so they aren't kept open
    std::atomic<int64_t> mark_ = 0;

    // The piece of the file that small reads are served from.
    std::mutex blockMutex_;
    std::vector<uint8_t> block_;  // only bytes that the file has: what it gains later is read then
    int64_t blockStart_ = 0;
};

/// Where damage has emptied a file from a place on, the place where its contents go on; else the same place.
/// A long hole is only sampled, and some of what lies scattered in it may be passed over. The length when
/// nothing follows.
int64_t FindContent(CBigFile& file, int64_t position = 0);

/// How the packets of a transport stream lie in a file.
struct TransportLayout {
    int64_t first = 0;        // recordings may begin inside of a packet, or with nothing but zeros
    size_t packetSize = 188;  // 192 with a 4-byte prefix, 204 with 16 bytes of error correction behind it
    size_t prefixSize = 0;

    /// None when the file's beginning is no transport stream.
    static std::optional<TransportLayout> Find(CBigFile& file);
};

/// A transport stream as a stream of 188-byte packets: what lies around them is left out.
class CTransportStreamFile : public CBigFile {
public:
    using CBigFile::CBigFile;
    void OpenDataFork(int permission = 1) override;
    int64_t GetLength() override;
    int64_t GetEmptyStart() const override;
    size_t ReadAtMost(void* buffer, size_t count, int64_t position) override;
    bool HasPrefixes() const { return !runs_.empty() && runs_.front().layout.prefixSize > 0; }

private:
    /// Packets of one size: recordings of several receivers may have been joined.
    struct Run {
        int64_t start = 0;  // in the presented stream
        TransportLayout layout;

        int64_t Present(int64_t place) const;
    };
    std::vector<Run> FindRuns();
    size_t ReadRun(const Run& run, uint8_t* buffer, size_t count, int64_t position);

    std::vector<Run> runs_;  // none while the plain file is read
};

/// The numbered parts of a DVD-Video, DVD-Audio or HD DVD title set as one stream.
class CVOBFile : public CBigFile {
public:
    /// A first part of at least that size is full, and so are all others but the last.
    CVOBFile(const TFSSpec& part, int64_t partSize);
    ~CVOBFile() override;
    static bool IsSetPartFile(const TFSSpec& location, int* partNumber = nullptr);  // by name

    void OpenDataFork(int permission = 1) override;
    bool IsOpen() const override;
    void Close() override;
    int64_t GetLength() override;
    size_t ReadAtMost(void* buffer, size_t count, int64_t position) override;

private:
    struct Part {
        std::unique_ptr<CBigFile> file;  // null for a part that is gone; what is missing reads as zeros
        int64_t start, length;
    };
    const int64_t partSize_;
    std::vector<Part> parts_;
};

/// A list of pieces of another file as one stream.
class CVectoredFile : public CBigFile {
public:
    struct Extent {
        int64_t offset, length;
    };
    /// Opens the source when it isn't open. Extents are cut to its length; a negative one throws
    /// kErrBadParameter.
    CVectoredFile(std::shared_ptr<CBigFile> source, std::vector<Extent> extents);

    void OpenDataFork(int permission = 1) override;
    bool IsOpen() const override;
    void Close() override;
    int64_t GetLength() override;
    size_t ReadAtMost(void* buffer, size_t count, int64_t position) override;

private:
    std::shared_ptr<CBigFile> source_;
    std::vector<Extent> extents_;
    std::vector<int64_t> starts_;  // of each extent in the presented stream, and the whole length
};
