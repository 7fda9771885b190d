#include "media/mpeg/splitting/TornPictures.h"

#include "platform/codecs/Decoders.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

namespace {

/// Empty when it can't be decoded.
platform::VideoFrame DecodeLast(std::span<const platform::Packet> pictures, const std::string& codec) {
    platform::CodecParameters parameters;
    parameters.kind = platform::StreamKind::Video;
    parameters.codec = codec;
    const auto decoder = platform::OpenVideoDecoder(parameters, {.threads = 1});
    if (!decoder) return {};
    platform::VideoFrame last;
    const auto receiveAll = [&] {
        for (;;) {
            platform::VideoFrame frame;
            const platform::DecodeResult result = decoder->Receive(frame);
            if (result == platform::DecodeResult::Done) {
                if (frame.pts == pictures.back().pts) last = std::move(frame);
            } else if (result != platform::DecodeResult::Damaged) {
                return;
            }
        }
    };
    for (const platform::Packet& picture : pictures) {
        decoder->SetSkipsUnreferenced(&picture != &pictures.back());
        while (decoder->Send(picture) == platform::DecodeResult::NeedsOutput) receiveAll();
    }
    decoder->Finish();
    receiveAll();
    return last;
}

bool HaveSameLuma(const platform::VideoFrame& a, const platform::VideoFrame& b) {
    if (a.width != b.width || a.height != b.height) return false;
    for (int row = 0; row < a.height; ++row) {
        const uint8_t* const pixels = a.planes[0] + ptrdiff_t(row) * a.rowBytes[0];
        if (!std::equal(pixels, pixels + a.width, b.planes[0] + ptrdiff_t(row) * b.rowBytes[0])) return false;
    }
    return true;
}

}  // namespace

bool IsLastWhole(std::span<const platform::Packet> pictures, const std::string& codec) {
    const platform::VideoFrame last = DecodeLast(pictures, codec);
    return last && !last.damaged;
}

bool IsCutOff(platform::Packet key, platform::Packet last, const std::string& codec) {
    constexpr size_t kMore = 4096;
    std::vector<uint8_t> bytes(last.Data().begin(), last.Data().end());
    for (size_t i = 0; i < kMore; ++i) bytes.push_back(uint8_t(i * i >> 4 | 1));
    key.pts = 0;
    last.pts = 1;
    const platform::VideoFrame frame = DecodeLast(std::array{key, last}, codec),
                               longer = DecodeLast(std::array{key, last.WithBytes(bytes)}, codec);
    return frame && longer && !HaveSameLuma(frame, longer);
}

bool TornPictures::Precede(const MPSAccessUnit& unit) {
    // The film waits meanwhile.
    constexpr int kPicturesForEach = 6, kAtStart = 250;
    if (unit.codec != FourCC("h264")) return false;
    platform::Packet picture(unit.bytes);
    picture.pts = unit.position;
    ++read_;
    if (first_.Size() == 0) first_ = picture;

    const bool mayDecode = decoded_ * kPicturesForEach <= read_ + kAtStart;
    const bool isTorn = IsUnusual(unit) && groupSize_ > 0 && mayDecode && IsLastTorn();
    if (unit.canStart) {
        longestGroup_ = std::max(longestGroup_, std::exchange(groupSize_, 0));
        key_ = picture;
    }
    ++groupSize_;
    last_ = std::move(picture);
    return isTorn;
}

/// Or behind a key picture.
bool TornPictures::IsUnusual(const MPSAccessUnit& unit) {
    constexpr int kLongGroup = 8;  // else there are too many key pictures
    const double frames =
        double(unit.time - std::exchange(lastTime_, unit.time)) / std::max(unit.duration, 1.0);
    const bool isNewStep =
        knownSteps_.insert({std::exchange(lastType_, unit.frameType), unit.frameType, std::llround(frames)})
            .second;
    const bool endsEarly = unit.canStart && groupSize_ < longestGroup_;
    const bool followsKey = groupSize_ == 1 && longestGroup_ >= kLongGroup;
    return isNewStep || unit.mayFollowGap || endsEarly || followsKey;
}

bool TornPictures::IsLastTorn() {
    std::vector<platform::Packet> pictures{first_, key_};
    if (groupSize_ > 1) pictures.push_back(last_);
    decoded_ += int64_t(pictures.size()) - 1;
    if (!needsFirst_ && IsLastWhole(std::span(pictures).subspan(1), "h264")) return false;
    const bool isWhole = IsLastWhole(pictures, "h264");
    needsFirst_ |= isWhole;
    return !isWhole;
}
