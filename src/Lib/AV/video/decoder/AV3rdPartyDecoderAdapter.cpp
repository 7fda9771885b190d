/*
 * Feeds compressed frames to a decoder back-end and finds for each picture that comes out the
 * frame it belongs to. Frames are numbered as they go in and wait in pending_ until Deliver claims
 * them by that number, or by the earliest timestamp where the number is no help. A change of
 * format drains and closes the session before the next one opens, and numbering starts again from
 * 0. The static copy functions bring the cropped pictures into packed buffers.
 */
#include "Lib/AV/video/decoder/AV3rdPartyDecoderAdapter.h"

#include "Lib/AV/codecs/ByteSwap.h"
#include "Lib/AV/video/AVImageBuffer.h"

#include <algorithm>
#include <cmath>

namespace av {
namespace {

/// Twice what any coding may hold back.
constexpr size_t kMaxPending = 32;

bool IsSameFormat(const AVVideoGeometry& a, const AVVideoGeometry& b) {
    // The pixel ratio is a computed fraction, so small differences must not reopen the decoder.
    return a.width == b.width && a.height == b.height && std::abs(a.pixelRatio - b.pixelRatio) < 0.01;
}

struct CopiedArea {
    int32_t left, top, width, rows;
};

CopiedArea GetCopiedArea(const AV3rdPartyDecoderAdapter::Picture& picture, const AVPictureInfo& info) {
    const int32_t left = info.GetRemovedColumns(), top = info.GetRemovedRows();
    // The decoder's picture may be smaller than the crop expects, so width and rows can come out
    // as zero or less.
    return {left, top, std::min(info.GetActiveWidth(), picture.width - left),
            std::min(info.GetActiveHeight(), picture.height - top)};
}

}  // namespace

void AV3rdPartyDecoderAdapter::Decode(const TCounted<AVFrameVideo>& frame, DecoderAdapterBuffer& buffer) {
    if (frame->GetPayload().empty()) return;
    // Comes before Open, which may need the header that this very frame carries.
    NoteCodecData(*frame);
    // Pictures of the old format have to come out before the session closes, as Close forgets
    // their frames.
    if (openGeometry_ && !IsSameFormat(*openGeometry_, frame->GetGeometry())) Drain(buffer);
    if (!openGeometry_ && !Open(*frame)) return;
    // Set once Open has succeeded; after a refusal or a throw it stays empty, and the next frame
    // tries again.
    openGeometry_ = frame->GetGeometry();

    if (pending_.size() == kMaxPending) pending_.erase(pending_.begin());
    // The test of nextInput_ keeps the first frame from being compared with a PTS from before
    // Open.
    hasReorderedTimes_ |= nextInput_ > 0 && frame->GetPTS() < lastPTS_;
    lastPTS_ = frame->GetPTS();
    // Has to be in the map before DecodeInput, which may deliver this picture during the call.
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
    // hasTimesInCodedOrder_ is kept, as it describes the stream and not the session.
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
    // Filled up with zeros to a fixed size: a payload of 100 bytes is followed by 156 of them.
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
        // Say inputs 0, 1, 2 have PTS 0, 1, 2 but are shown as 0, 2, 1. Picture 2 strikes out
        // input 1 as lost, then picture 1 arrives after all. As no PTS has stepped back, the
        // timestamps follow coded order.
        hasTimesInCodedOrder_ = true;
    }
    if (taken == pending_.end() || hasTimesInCodedOrder_) {
        taken =
            std::ranges::min_element(pending_, {}, [](const auto& entry) { return entry.second->GetPTS(); });
        // With nothing pending the result is null, and Deliver drops the picture.
        return taken == pending_.end() ? nullptr : pending_.extract(taken).mapped();
    }
    const TCounted<AVFrameVideo> frame = pending_.extract(taken).mapped();
    // What came before it, and was to be shown before it, has had no picture and never will.
    std::erase_if(pending_, [&](const auto& entry) {
        // Both tests are needed: a reference picture coded earlier but shown later has a higher
        // PTS and must stay.
        return entry.first < input && entry.second->GetPTS() < frame->GetPTS();
    });
    return frame;
}

void AV3rdPartyDecoderAdapter::CopyPlanarPicture(const Picture& picture, bool byFields,
                                                 AVImageBuffer& buffer) {
    const auto [left, top, width, rows] = GetCopiedArea(picture, buffer.GetPictureInfo());
    // Each field needs an even number of rows for its 4:2:0 chroma. 480 rows give two fields of
    // 240, but 482 would give 241, so those are copied as one.
    const int32_t fields = byFields && rows % 4 == 0 ? 2 : 1;
    const ConstPicturePlanes& planes = picture.planes;
    for (int32_t field = 0; field < fields; ++field) {
        // The second field starts one row further down, and doubled strides skip the rows of the
        // other.
        const ConstPicturePlanes source = {planes.y + (top + field) * planes.yRowBytes + left,
                                           planes.cb + (top / 2 + field) * planes.cbRowBytes + left / 2,
                                           planes.cr + (top / 2 + field) * planes.crRowBytes + left / 2,
                                           planes.yRowBytes * fields,
                                           planes.cbRowBytes * fields,
                                           planes.crRowBytes * fields};
        ConvertPlanar420To2vuy(source, buffer.GetBaseAddress() + field * buffer.GetRowBytes(), width,
                               rows / fields, buffer.GetRowBytes() * fields);
    }
}

void AV3rdPartyDecoderAdapter::CopyPackedPicture(const Picture& picture, AVImageBuffer& buffer) {
    const auto [left, top, width, rows] = GetCopiedArea(picture, buffer.GetPictureInfo());
    // A negative width would turn into a huge size_t below.
    for (ptrdiff_t row = 0; row < rows && width > 0; ++row) {
        // Two pixels share four bytes, so an odd width is rounded up: 5 pixels take 12 bytes.
        const std::span source(picture.planes.y + (top + row) * picture.planes.yRowBytes + 2 * left,
                               size_t(width + 1) / 2 * 4);
        uint8_t* const destination = buffer.GetBaseAddress() + row * buffer.GetRowBytes();
        // The two formats differ in the byte order within each 16-bit half of a pixel pair.
        if (picture.format == kPictureYuvs)
            SwapInt16SamplesCopy(source, destination);
        else
            std::copy_n(source.data(), source.size(), destination);
    }
}

}  // namespace av
