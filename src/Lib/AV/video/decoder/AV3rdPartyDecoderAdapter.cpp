#include "Lib/AV/video/decoder/AV3rdPartyDecoderAdapter.h"

#include <algorithm>
#include <cmath>

namespace av {
namespace {

/// Twice what any coding may hold back.
constexpr size_t kMaxPending = 32;

bool IsSameFormat(const AVVideoGeometry& a, const AVVideoGeometry& b) {
    return a.width == b.width && a.height == b.height && std::abs(a.pixelRatio - b.pixelRatio) < 0.01;
}

}  // namespace

void AV3rdPartyDecoderAdapter::Decode(const TCounted<AVFrameVideo>& frame, DecoderAdapterBuffer& buffer) {
    if (frame->GetPayload().empty()) return;
    NoteCodecData(*frame);
    if (openGeometry_ && !IsSameFormat(*openGeometry_, frame->GetGeometry())) Drain(buffer);
    if (!openGeometry_ && !Open(*frame)) return;
    openGeometry_ = frame->GetGeometry();

    if (pending_.size() == kMaxPending) pending_.erase(pending_.begin());
    hasReorderedTimes_ |= nextInput_ > 0 && frame->GetPTS() < lastPTS_;
    lastPTS_ = frame->GetPTS();
    pending_[nextInput_] = frame;
    DecodeInput(*frame, nextInput_++, buffer);
}

void AV3rdPartyDecoderAdapter::Drain(DecoderAdapterBuffer& buffer) {
    if (!pending_.empty()) DecodeHeldPictures(buffer);
    Close();
}

void AV3rdPartyDecoderAdapter::Close() {
    DisposeSession();
    openGeometry_.reset();
    pending_.clear();
    nextInput_ = 0;
    hasReorderedTimes_ = false;
}

void AV3rdPartyDecoderAdapter::NoteCodecData(const AVFrameVideo& frame) {
    constexpr uint8_t kSequenceHeader[] = {0, 0, 1, 0x0F};
    constexpr size_t kSize = 256;
    const std::span start = frame.GetPayload().first(std::min(frame.GetPayload().size(), kSize));
    if (frame.GetType() != kFrameWMV || start.size() < 4 ||
        !std::ranges::equal(start.first(4), kSequenceHeader))
        return;
    codecData_.assign(start.begin(), start.end());
    codecData_.resize(kSize);
}

void AV3rdPartyDecoderAdapter::Deliver(const Picture& picture, DecoderAdapterBuffer& buffer) {
    if (const TCounted<AVFrameVideo> frame = TakePending(picture.input)) buffer.CommitPicture(picture, frame);
}

// A picture goes with its own frame. Where that isn't known, or the stream's timestamps just count up in
// coded order, it takes the earliest.
TCounted<AVFrameVideo> AV3rdPartyDecoderAdapter::TakePending(int64_t input) {
    auto taken = pending_.find(input);
    if (taken == pending_.end() && input != kUnknownInput && !hasTimesInCodedOrder_) {
        // Its frame was given up for lost, on the strength of a timestamp. If that was just a damaged one,
        // the picture must go too: with another's frame it would pass the loss on for ever.
        if (hasReorderedTimes_) return nullptr;
        hasTimesInCodedOrder_ = true;
    }
    if (taken == pending_.end() || hasTimesInCodedOrder_) {
        taken =
            std::ranges::min_element(pending_, {}, [](const auto& entry) { return entry.second->GetPTS(); });
        return taken == pending_.end() ? nullptr : pending_.extract(taken).mapped();
    }
    const TCounted<AVFrameVideo> frame = pending_.extract(taken).mapped();
    // What came before it, and was to be shown before it, has had no picture and never will.
    std::erase_if(pending_, [&](const auto& entry) {
        return entry.first < input && entry.second->GetPTS() < frame->GetPTS();
    });
    return frame;
}

}  // namespace av
