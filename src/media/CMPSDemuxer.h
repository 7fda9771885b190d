// Takes program, transport and elementary streams apart into the packets of their streams.
#pragma once

#include "core/CBigFile.h"
#include "media/CFileRangeList.h"

#include <array>
#include <memory>
#include <span>
#include <vector>

/// A piece of one stream's data.
struct MPSPacket {
    int32_t streamID = 0;              // PID; program streams: PES stream id, or 0x100 + sub-stream id
    std::span<const uint8_t> payload;  // without PES and sub-stream headers; valid until the next call
    int64_t pts = 0, dts = 0;          // 33 bits, 0 absent; only with the first piece of a PES packet
    int64_t position = 0;              // of the pack or packet in the presented stream
    bool startsUnit = false;           // the first piece of a PES packet
    bool discontinuity = false;        // packets of this stream were lost before this one
};

/// Positions count in the stream as the file presents it: 188-byte packets, joined set parts, ranges put
/// together.
class CMPSDemuxer {
public:
    enum class Layout { kNone, kProgramStream, kTransportStream, kElementaryStream };

    CMPSDemuxer();
    virtual ~CMPSDemuxer();
    CMPSDemuxer(const CMPSDemuxer&) = delete;

    /// Opens the source, or uses the open file.
    OSStatus Open(const TFSSpec& source, const CFileRangeList& ranges = {},
                  std::shared_ptr<CBigFile> openFile = nullptr);
    Layout GetLayout() const { return layout_; }
    const std::shared_ptr<CBigFile>& GetFile() const { return file_; }

    int64_t GetFileSize() const;
    /// Moves the read position: in transport streams to a whole packet, in program streams to the next pack.
    virtual void Seek(int64_t position);

    /// Only packets of these streams are delivered; all when none was ever chosen. An elementary stream has
    /// the id 0xE0.
    void SelectStreams(std::span<const int32_t> streamIDs);
    /// The next packet of the chosen streams, in the order of the file; false at the end or on a read error.
    /// Scrambled and broken packets are passed over.
    bool ReadNextPacket(MPSPacket& packet);
    OSStatus GetStatus() const { return status_; }  // a read error, else 0

private:
    bool ReadTransportPacket(MPSPacket& packet);
    bool ReadProgramPacket(MPSPacket& packet);
    bool ReadElementaryPacket(MPSPacket& packet);
    std::span<const uint8_t> GetWindow(size_t least);

    std::shared_ptr<CBigFile> file_;
    Layout layout_ = Layout::kNone;
    OSStatus status_ = noErr;
    int64_t fileSize_ = 0;
    std::vector<uint8_t> window_;
    size_t windowStart_ = 0, windowEnd_ = 0;  // the unread bytes of the window
    int64_t windowPosition_ = 0;              // of the window's first unread byte in the stream
    bool allStreams_ = true;
    std::vector<bool> selected_;            // by stream id
    std::array<uint8_t, 8192> counters_{};  // continuity counter expected next on a PID, 0xFF unknown
};
