#include "conversion/pictures/PassingFrame.h"

#include "import/FramePictures.h"

bool PassingFrame::Offer(const ReaderStream* video, const ReaderItem* item) {
    // The job's output waits in memory for the cover, so audio mustn't run on without frames.
    constexpr int64_t kMaxLead = 10 * kReaderTimeScale, kRounding = kReaderTimeScale / 1000;
    if (video && item && item->kind == ReaderItem::Kind::kPicture &&
        item->time + item->duration > time_ + kRounding) {
        found_.set_value(Found{item->picture, *video});
    } else if (!video || !item || item->time > time_ + kMaxLead) {
        found_.set_value(std::nullopt);
    } else {
        return true;
    }
    return false;
}

TCGImage PassingFrame::TakePicture(const IsCancelled& isCancelled) {
    constexpr int kMaxSize = 960;
    constexpr int64_t kMaxSearchedPixels = 8192 * 4320;
    std::future<std::optional<Found>> future = found_.get_future();
    while (future.wait_for(std::chrono::milliseconds(20)) != std::future_status::ready)
        if (isCancelled()) return {};
    const std::optional<Found> found = future.get();
    const TCGImage picture =
        found ? CreateCGImageFromFrame(found->frame, found->stream, kMaxSize, kMaxSize) : TCGImage();
    // Looking for a brighter one takes a second decoder, and that a gigabyte for such frames.
    const bool isHuge = found && int64_t(found->frame.width) * found->frame.height > kMaxSearchedPixels;
    return picture && (isHuge || IsBrightPicture(picture.image)) ? picture : TCGImage();
}
