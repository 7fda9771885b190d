// Reads the streams of any file that FFmpeg knows, and nothing but that file: play lists and other formats
// that name further files are unknown here.
#pragma once

#include "platform/base/Status.h"
#include "platform/codecs/CodecParameters.h"
#include "platform/codecs/Packet.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace platform {

/// Bytes at 64-bit positions; ReadAt answers the count, 0 at the end, a negative status for an error.
struct ByteSource {
    std::function<int64_t(void* buffer, size_t count, int64_t position)> readAt;
    int64_t length = 0;  // -1 unknown: no seeking then
};

struct DemuxerOptions {
    std::string format;          // short name of the demuxer; empty: found by the first bytes and the name
    bool findStreamInfo = true;  // false: only what the headers say, without reading packets
};

struct DemuxerStream {
    int index = 0;
    int64_t id = 0;  // the container's own number: track id, PID
    CodecParameters codec;
    Rational timeBase;   // seconds in one tick of its packets' times
    Rational frameRate;  // average; 0 unknown
    int64_t start = kNoTime, duration = kNoTime;
    int64_t frameCount = 0;  // 0 unknown
    std::string language;    // as the container writes it
    std::string title;
    bool isDefault = false, isForced = false;
    bool mayBeEmpty = false;         // nobody has seen a packet of it
    bool isAttachedPicture = false;  // cover art: `picture` holds it
    Packet picture;
    int rotation = 0;  // degrees clockwise by which a player turns the picture: 0, 90, 180, 270
};

struct IndexEntry {
    int64_t position;
    int64_t time;  // in the stream's time base
    int32_t size;  // 0 when the index doesn't say
    bool key;
};

class Demuxer {
public:
    static std::unique_ptr<Demuxer> Open(const std::string& path, const DemuxerOptions& options = {},
                                         int32_t* status = nullptr);
    /// The name only helps to find the format.
    static std::unique_ptr<Demuxer> Open(ByteSource source, const std::string& name,
                                         const DemuxerOptions& options = {}, int32_t* status = nullptr);
    ~Demuxer();

    const std::string& GetFormatName() const;  // "matroska,webm"
    const std::vector<DemuxerStream>& GetStreams() const;
    int64_t GetDurationMicroseconds() const;  // kNoTime unknown
    int64_t GetStartMicroseconds() const;
    bool IsDurationGuessed() const;  // from the bit rate, or the last packet
    /// Packets come in the order of their places, not as a table has them.
    bool IsSequential() const;
    /// Of formats that fill their packets into blocks of one size; else 0.
    int64_t GetBlockSize() const;

    /// Packets of the other streams are skipped. All are read at first.
    void SelectStreams(const std::vector<int>& streams);
    /// The next packet in the file's order, also behind damaged bytes; kStatusEndOfFile at the end.
    int32_t Read(Packet& packet);
    /// The last Read met the end within a packet, or a size that can't be true.
    bool EndedInPacket() const;
    /// To the last key frame at or before the time (in the stream's time base); to the first one when none
    /// is.
    int32_t Seek(int stream, int64_t time);
    /// The key frames, or all frames, that the file's index or the reading so far has told.
    std::vector<IndexEntry> GetIndex(int stream) const;

private:
    Demuxer();
    struct Implementation;
    std::unique_ptr<Implementation> implementation_;
};

}  // namespace platform
