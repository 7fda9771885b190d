// Makes a whole picture of each field of an interlaced frame, with the help of the frame before it.
#pragma once

#include "Lib/AV/core/picture/AVWeaveBase.h"
#include "Lib/AV/video/AVImageBufferPool.h"

#include <mutex>

namespace av {

/// One thread makes the pictures; the previous picture is set and cleared on any.
class AVWeave : private AVWeaveBase {
public:
    /// With a single output only the first field is wanted, and it lasts as long as the frame.
    explicit AVWeave(bool hasSingleOutput);

    /// Keeps the frame, and with it its buffer.
    void SetPreviousPicture(TCounted<AVFrameVideo> frame);
    void ClearPreviousPicture() { SetPreviousPicture(nullptr); }

    /// Both fields in their order. Without a previous picture of the same size each is made of its own
    /// lines alone. When the wait for buffers is cancelled, the frame as it is.
    std::vector<TCounted<AVFrameVideo>> MakeFieldPictures(const TCounted<AVFrameVideo>& frame);
    AVImageBufferPool& GetPool() { return pool_; }

private:
    TCounted<AVFrameVideo> MakeField(const AVFrameVideo& frame, int64_t offset);

    const bool hasSingleOutput_;
    AVImageBufferPool pool_;
    std::mutex mutex_;
    TCounted<AVFrameVideo> previous_;
};

}  // namespace av
