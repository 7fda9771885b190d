/*
 * Turns an interlaced frame into one or two full pictures, so that each field can be shown at its
 * own moment. The frame to compare with is set from outside, under the mutex; the maker takes its
 * own reference and works without the lock. Clones of the frame get pool buffers, new times and
 * the single-field mark first, and the base class's weave then fills their pixels.
 */
#include "Lib/AV/video/AVWeave.h"

namespace av {
namespace {

/// One on screen and two in the making; an export's client keeps one more.
constexpr int32_t kFieldBuffers = 3;

std::pair<int32_t, int32_t> GetWovenSize(const AVImageBuffer& buffer) {
    const AVPictureInfo& info = buffer.GetPictureInfo();
    // The rows that only fill the last macroblocks aren't worth the work.
    const int32_t rows =
        std::min(info.GetActiveHeight(), (info.height - info.GetRemovedRows()) >> int(info.isHalfSize));
    return {std::min(info.GetActiveWidth(), buffer.GetBitmap()->GetWidth()),
            std::min(rows, buffer.GetBitmap()->GetHeight())};
}

AVWeavePlane GetPlane(const AVFrameVideo& frame) {
    AVImageBuffer& buffer = *frame.GetImageBuffer();
    return {.base = buffer.GetBaseAddress(), .rowBytes = buffer.GetRowBytes()};
}

}  // namespace

AVWeave::AVWeave(bool hasSingleOutput)
    : hasSingleOutput_(hasSingleOutput), pool_(kFieldBuffers + hasSingleOutput, 0) {}

void AVWeave::SetPreviousPicture(TCounted<AVFrameVideo> frame) {
    const std::lock_guard lock(mutex_);
    // The swap leaves the old frame in the parameter, which outlives the lock, so it is released
    // outside the mutex.
    previous_.swap(frame);
}

std::vector<TCounted<AVFrameVideo>> AVWeave::MakeFieldPictures(const TCounted<AVFrameVideo>& frame) {
    std::unique_lock lock(mutex_);
    // This reference keeps the frame and its buffer alive while the weave reads them, even if
    // another thread replaces previous_ meanwhile.
    const TCounted<AVFrameVideo> previous = previous_;
    lock.unlock();
    const auto size = GetWovenSize(*frame->GetImageBuffer());
    // Against a plane of zeros everything counts as moving.
    const bool hasPrevious = previous && GetWovenSize(*previous->GetImageBuffer()) == size;
    // A single row is enough, since the plane made from it is given no stride.
    std::vector<uint8_t> zeros(hasPrevious ? 0 : size_t(frame->GetImageBuffer()->GetRowBytes()));
    const AVWeavePlane before = hasPrevious ? GetPlane(*previous) : AVWeavePlane{.base = zeros.data()};

    std::vector fields = {MakeField(*frame, 0)};
    // With PTS 9000 and duration 3003 the fields start at 9000 and 10501 and last 1501 each.
    if (fields.back() && !hasSingleOutput_) fields.push_back(MakeField(*frame, frame->GetDuration() / 2));
    // Tests whichever field was made last, so a first field without its second is dropped too.
    if (!fields.back()) return {frame};
    Weave(GetPlane(*fields.front()), hasSingleOutput_ ? AVWeavePlane() : GetPlane(*fields.back()),
          GetPlane(*frame), before, size.first, size.second, {.topFieldFirst = frame->IsTopFieldFirst()});
    return fields;
}

TCounted<AVFrameVideo> AVWeave::MakeField(const AVFrameVideo& frame, int64_t offset) {
    const AVImageBuffer& source = *frame.GetImageBuffer();
    const TCounted<AVImageBuffer> buffer = pool_.GetBuffer(source.GetPictureInfo());
    if (!buffer) return nullptr;
    buffer->SetTiming(source.GetTiming());
    const auto field = FrameCast<AVFrameVideo>(frame.Clone());
    field->SetImageBuffer(buffer, frame.GetAspectOverride());
    field->SetTimes(frame.GetPTS() + offset, frame.GetCTS() + offset,
                    frame.GetDuration() / (hasSingleOutput_ ? 1 : 2));
    field->SetSingleField(true);
    return field;
}

}  // namespace av
