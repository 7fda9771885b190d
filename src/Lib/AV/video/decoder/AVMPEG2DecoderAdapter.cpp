/*
 * Decodes with one engine while keeping the recent input, so that a second decoder can step in
 * midway without a visible break. When the header watch refuses a payload, the kept frames are
 * replayed into the new decoder to rebuild its reference pictures. Delivery then filters out what
 * had already been shown. The switch is lasting: it survives the closing of the session, and
 * nothing is remembered after it.
 */
#include "Lib/AV/video/decoder/AVMPEG2DecoderAdapter.h"

#include "core/Errors.h"

#include <algorithm>
#include <utility>

namespace av {

OSStatus AVMPEG2DecoderAdapter::OpenCodec(CodecInstance& codec, const CodecDescription& description) {
    // Kept for TakeOver, which opens the second decoder without a frame to describe.
    description_ = description;
    return hasTakenOver_ ? CodecInstanceOpenLibrary(codec, description)
                         : AVFFMPEGDecoderAdapter::OpenCodec(codec, description);
}

void AVMPEG2DecoderAdapter::DisposeSession() {
    AVFFMPEGDecoderAdapter::DisposeSession();
    history_.clear();
    firstInput_ = firstNewInput_ = 0;
}

void AVMPEG2DecoderAdapter::DecodeInput(const AVFrameVideo& frame, int64_t input,
                                        DecoderAdapterBuffer& buffer) {
    if (!hasTakenOver_ && !headers_.Accepts(frame.GetPayload())) TakeOver(input, buffer);
    if (!hasTakenOver_) Remember(frame);
    AVFFMPEGDecoderAdapter::DecodeInput(frame, input, buffer);
}

/// B pictures behind a key picture refer to the group before, too.
void AVMPEG2DecoderAdapter::Remember(const AVFrameVideo& frame) {
    constexpr size_t kMaxInputs = 300;
    const bool isKey = frame.GetPictureType() == kPictureI;
    if (isKey) {
        const auto last = std::ranges::find(history_.rbegin(), history_.rend(), true, &Input::isKey);
        // base() points just past the last key picture, so the one before it is the key itself.
        // History then starts there, and holds two groups once the new key is added.
        if (last != history_.rend()) history_.erase(history_.begin(), std::prev(last.base()));
    }
    if (history_.size() == kMaxInputs) history_.pop_front();
    history_.push_back({{frame.GetPayload().begin(), frame.GetPayload().end()}, isKey});
}

void AVMPEG2DecoderAdapter::TakeOver(int64_t input, DecoderAdapterBuffer& buffer) {
    // Must be set first, since OpenCodec chooses the decoder by it.
    hasTakenOver_ = true;
    const std::deque<Input> history = std::exchange(history_, {});
    if (const OSStatus status = OpenCodec(codec_, description_)) ThrowLException(status);
    // The new decoder counts from 0. Taking over at input 500 with 20 frames kept gives 480, so
    // its picture 5 is input 485.
    firstInput_ = input - std::ssize(history);
    firstNewInput_ = input;
    for (const Input& earlier : history) Process(earlier.bytes, buffer);
}

void AVMPEG2DecoderAdapter::DeliverPicture(Picture picture, DecoderAdapterBuffer& buffer) {
    picture.input += firstInput_;
    // A replayed picture whose frame is no longer pending was delivered or given up before; one
    // still pending is wanted now.
    const bool wasDelivered = hasTakenOver_ && picture.input < firstNewInput_ && !IsPending(picture.input);
    if (!wasDelivered) AVFFMPEGDecoderAdapter::DeliverPicture(picture, buffer);
}

}  // namespace av
