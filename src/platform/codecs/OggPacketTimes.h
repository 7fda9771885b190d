// The times of Ogg films that were cut or joined without coding them anew.
#pragma once

#include "platform/codecs/PacketTimes.h"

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
    void ForgetGuessedTime(AVPacket& packet);
    void KeepBeforeZero(AVPacket& packet);
    void FollowLastPicture(AVPacket& packet);
    int64_t FindFirstPicture(const AVPacket& packet) const;
    bool IsStuckAt(const Page& first, Stretch& stretch) const;
    void FollowStretch(Stretch& stretch) const;
    int64_t ReadEndOfPage(int64_t page) const;

    const ByteSource& source_;
    bool hasJumped_ = false;
    // By stream:
    std::map<int, int64_t> firstPages_;  // since a jump: their positions
    std::map<int, Page> earlyPages_;     // of audio: the last one that ends before 0, or the next
    std::map<int, Picture> lastPictures_;
};

}  // namespace platform
