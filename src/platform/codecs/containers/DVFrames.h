// Finds the frames of DV files. FFmpeg goes on by the length of a frame, makes one of anything that is as
// long, and refuses those of another system than the last.
#pragma once

#include "platform/codecs/Demuxer.h"

extern "C" {
#include <libavformat/avformat.h>
}

namespace platform {

class DVFrames {
public:
    /// Both outlive this.
    DVFrames(const AVFormatContext& format, const ByteSource& source) : format_(format), source_(source) {}

    /// What av_read_frame gave, which stood at `before`, is no frame. Reading goes on at the next one.
    bool GoesOn(int error, const AVPacket& packet, int64_t before);
    /// The last frame was cut off.
    bool IsTorn() const { return isTorn_; }
    void NoteJump() { end_ = -1; }
    /// Within a frame that has audio; -1 when there is none, or in a long file none at a thousand places.
    int64_t FindAudio() const;
    /// In an hour that seems to be silent some seconds of audio may hide from FindAudio.
    bool MayHideAudio() const;
    /// The file as if its first frame had audio.
    ByteSource PretendAudio() const;

private:
    int64_t Find(int64_t place) const;

    const AVFormatContext& format_;
    const ByteSource& source_;
    bool isTorn_ = false;
    int64_t end_ = -1;      // of the last frame
    int64_t refused_ = -1;  // places: the last one that was refused
    int64_t noFrame_ = -1;  // and the last one that wasn't any
};

}  // namespace platform
