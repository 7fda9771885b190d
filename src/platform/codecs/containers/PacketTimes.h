// Mends the times that FFmpeg gives to packets of ASF, DV, MXF and Ogg files and of raw streams.
#pragma once

#include "platform/codecs/Demuxer.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <memory>

namespace platform {

class PacketTimes {
public:
    /// Those of the file's format. Both outlive them.
    static std::unique_ptr<PacketTimes> Make(const AVFormatContext& format, const ByteSource& source);
    explicit PacketTimes(const AVFormatContext& format) : format_(format) {}
    virtual ~PacketTimes() = default;

    /// Of each packet, in the order of reading.
    void Correct(AVPacket& packet);
    /// Whether only packets that haven't been read yet tell the time of this one, which comes next.
    virtual bool AwaitsMore(const Packet& /*next*/) const { return false; }
    /// Before it is handed out, with as many behind it as there are.
    virtual void Complete(Packet& /*next*/) {}
    /// The next packet isn't the one behind the last.
    virtual void NoteJump() { counted_ = 0; }
    /// Nor does the library know which one it is: the picture of this number.
    virtual void NoteJumpTo(int64_t /*picture*/, const AVStream& /*stream*/) { NoteJump(); }
    /// The file doesn't say when its pictures are shown, and the library takes the first one's time for its
    /// start.
    virtual bool TellsOnlyDecoding(const AVStream& /*stream*/) const { return false; }
    /// The time that the library should have told.
    virtual int64_t Unwrap(int64_t time) const { return time; }
    /// By which the library knows it.
    virtual int64_t Wrap(int64_t time) const { return time; }

protected:
    virtual void Mend(AVPacket&) {}
    const AVStream& StreamOf(const AVPacket& packet) const { return *format_.streams[packet.stream_index]; }
    const AVStream& StreamOf(const Packet& packet) const { return *format_.streams[packet.stream]; }
    AVMediaType KindOf(const AVPacket& packet) const { return StreamOf(packet).codecpar->codec_type; }

    int64_t counted_ = 0;  // the end of the last picture, since a jump

private:
    const AVFormatContext& format_;
};

}  // namespace platform
