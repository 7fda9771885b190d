// Mends the times that FFmpeg gives to packets of ASF, DV, MXF and Ogg files and of bare streams.
#pragma once

#include "platform/codecs/Demuxer.h"

extern "C" {
#include <libavformat/avformat.h>
}

#include <map>
#include <string_view>

namespace platform {

class PacketTimes {
public:
    /// Both outlive this.
    PacketTimes(const AVFormatContext& format, const ByteSource& source)
        : format_(format), name_(format.iformat->name), source_(source) {}

    /// Of each packet, in the order of reading.
    void Correct(AVPacket& packet);
    /// The next packet isn't the one behind the last.
    void NoteJump();

    /// An Ogg film that was cut without coding it anew begins before 0. The library takes those times of its
    /// pictures for positive numbers of fewer bits. Some writers of ASF count pictures from 1000 hours on.
    int64_t Unwrap(int64_t time) const;

private:
    struct Page {
        int64_t position, end;
    };
    struct Stretch {  // of pages that tell the same end
        int64_t end = 0, until = 0;
        bool isStuck = false;
    };

    void FillLostTime(AVPacket& packet);           // ASF
    void DelayReorderedPicture(AVPacket& packet);  // ASF
    void ForgetGuessedTime(AVPacket& packet);      // Ogg
    void KeepBeforeZero(AVPacket& packet);
    void FollowLastPicture(AVPacket& packet);
    bool IsStuckAt(const Page& first, Stretch& stretch) const;
    void FollowStretch(Stretch& stretch) const;
    int64_t ReadEndOfOggPage(int64_t page) const;
    void KeepBesideAudio(AVPacket& packet);  // MXF
    void ForgetDecodingTime(AVPacket& packet);
    void TakeFromPlace(AVPacket& packet);  // DV
    void CountPicture(AVPacket& packet);   // bare streams

    const AVFormatContext& format_;
    const std::string_view name_;
    const ByteSource& source_;

    // ASF, by stream:
    std::map<int, int> displayDelays_;  // in frames

    // Ogg, by stream:
    struct Picture {
        Page page;
        int64_t time;
        bool isCounted;  // as its page doesn't tell when it ends
        Stretch stretch;
    };
    bool hasJumped_ = false;
    std::map<int, int64_t> firstPages_;  // since a jump: their positions
    std::map<int, Page> earlyPages_;     // of audio: the last one that ends before 0, or the next
    std::map<int, Picture> lastPictures_;

    // MXF:
    bool isBehindJump_ = false;       // the next picture
    std::map<int, bool> tellsOrder_;  // by stream: whether its pictures' order is known
    int64_t audioEnd_ = AV_NOPTS_VALUE, audioLead_ = AV_NOPTS_VALUE;  // in microseconds
    int64_t uncounted_ = 0;                                           // in the pictures' time base

    int frameSize_ = 0;  // of DV

    int64_t counted_ = 0;  // the end of the last picture, in a bare stream, ASF or MXF
};

}  // namespace platform
