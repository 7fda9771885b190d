#include "import/VideoSizes.h"

#include "media/bitstream/H264Headers.h"
#include "media/bitstream/JPEGHeaders.h"
#include "media/mp4/DecoderConfigs.h"
#include "media/mp4/SampleDescription.h"
#include "movies/Movie.h"
#include "movies/decode/SampleAdapter.h"

#include <algorithm>
#include <cmath>

namespace {

platform::Packet ReadFirstPicture(const Media& media) {
    constexpr int32_t kMaxSize = 64 << 20;
    const SampleTable& samples = media.GetSamples();
    if (!samples.GetEntryCount()) return {};
    const SampleTable::Entry first = samples.GetEntry(0);
    SampleData data(media.GetDataReference());
    if (first.size < 1 || first.size > kMaxSize || !data.Holds(first.offset, first.size)) return {};
    platform::Packet packet(size_t(first.size));
    if (packet.Size()) data.Read(first.offset, {packet.WritableData(), packet.Size()});
    return packet;
}

bool IsSamePixels(const CodedPictureSize& coded, const CodedPictureSize& stated) {
    constexpr int32_t kPadding = 15;  // to whole macroblocks, which a stream needn't crop
    const auto agrees = [](int32_t size, int32_t said) { return size >= said && size <= said + kPadding; };
    return agrees(coded.width, stated.width) && agrees(coded.height, stated.height);
}

bool StatesShownSize(const CodedPictureSize& coded, const CodedPictureSize& stated) {
    const auto isNear = [](double value, double other) { return std::abs(value / other - 1) < 0.01; };
    return coded.pixelAspect > 0 &&
           !isNear(coded.pixelAspect, stated.pixelAspect > 0 ? stated.pixelAspect : 1) &&
           isNear(coded.GetShape(), stated.GetShape());
}

}  // namespace

CodedPictureSize ReadCodedSize(std::span<const uint8_t> description,
                               const std::function<platform::Packet()>& readFirstPicture) {
    H264StreamInfo avc;
    if (ParseH264AccessUnit(GetAVCStartCodeConfig(description).parameterSets, avc) == noErr)
        return {avc.width, avc.height, 1 / avc.pixelRatio};
    const auto adapter = SampleAdapter::Create(FourCC("vide"), description);
    if (!adapter) return {};
    const platform::Packet picture = readFirstPicture();
    if (adapter->GetParameters().codec == "mjpeg") {  // a picture may be one of two fields
        const JPEGFrameSize size = GetMotionJPEGFrameSize(picture.Data()).value_or(JPEGFrameSize());
        return {size.width, size.height};
    }
    const std::vector<platform::Packet> packets = adapter->Convert(picture);
    if (packets.empty()) return {};
    const platform::CodedShape coded = ReadCodedShape(adapter->GetParameters(), packets.front());
    return {coded.width, coded.height, coded.pixelAspect};
}

void CorrectVideoSizes(Movie& movie) {
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        Track& track = movie.GetTrack(i);
        if (!track.HasMedia() || track.GetMedia().GetType() != FourCC("vide") ||
            track.GetMedia().GetDemuxedStream())
            continue;
        std::vector<uint8_t> description = track.GetMedia().GetSampleDescription().CopyBytes();
        CodedPictureSize coded =
            ReadCodedSize(description, [&] { return ReadFirstPicture(track.GetMedia()); });
        const SampleDescriptionReader fields(description);
        CodedPictureSize stated{fields.Get16(ImageField::kWidth), fields.Get16(ImageField::kHeight)};
        if (const auto spacing = GetPixelSpacing(description))
            stated.pixelAspect = double(spacing->horizontal) / spacing->vertical;
        if (std::min(coded.width, coded.height) < 1 || std::max(coded.width, coded.height) > UINT16_MAX ||
            IsSamePixels(coded, stated) || StatesShownSize(coded, stated))
            continue;
        SetDescription16(description, ImageField::kWidth, uint16_t(coded.width));
        SetDescription16(description, ImageField::kHeight, uint16_t(coded.height));
        track.GetMedia().SetSampleDescription(1, Handle(std::move(description)));
        if (track.GetWidth() != stated.width || track.GetHeight() != stated.height) continue;
        if (stated.pixelAspect > 0) coded.pixelAspect = stated.pixelAspect;
        track.SetSize(std::round(coded.GetShape() * coded.height), coded.height);
    }
}
