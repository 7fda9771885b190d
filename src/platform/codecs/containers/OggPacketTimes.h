// The times of Ogg films that were cut or joined without coding them anew.
#pragma once

#include "platform/codecs/containers/PacketTimes.h"

#include <map>

namespace platform {

class OggPacketTimes : public PacketTimes {
public:
    OggPacketTimes(const AVFormatContext& format, const ByteSource& source)
        : PacketTimes(format), source_(source) {}

    void NoteJump() override;
    int64_t Unwrap(int64_t time) const override;

private:
    struct Page {
        int64_t position, end;
    };
    struct Packets {
        int count = 0, empty = 0;
        int64_t end = 0;  // of the last one, as its page tells it
    };
    struct Stretch {  // of pages that tell the same end
        int64_t end = 0, until = 0;
        bool isStuck = false;
    };
    struct Picture {
        Page page;
        int64_t time;
        bool isCounted;  // as its page doesn't tell when it ends
        Stretch stretch;
    };

    void Mend(AVPacket& packet) override;
    void PlaceFirstPage(AVPacket& packet);
    int64_t FindFirstAudio(const AVPacket& packet) const;
    int64_t CountVorbisSamples(const AVPacket& first) const;
    void KeepBeforeZero(AVPacket& packet);
    void FollowLastPicture(AVPacket& packet);
    int64_t FindFirstPicture(const AVPacket& packet) const;
    Packets CountPacketsOfPage(int64_t position) const;
    bool IsStuckAt(const Page& first, Stretch& stretch) const;
    void FollowStretch(Stretch& stretch) const;
    uint8_t ReadFlags(int64_t page) const;
    int64_t ReadEndOfPage(int64_t page) const;
    int64_t FindEndBefore(int64_t position) const;

    const ByteSource& source_;
    // By stream:
    std::map<int, Page> firstPages_;  // of audio since a jump: up to where their packets were placed
    std::map<int, Page> earlyPages_;  // of audio: the last one that ends before 0, or the next
    std::map<int, Picture> lastPictures_;
};

}  // namespace platform
