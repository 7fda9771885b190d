#include "conversion/PreviewFrames.h"

#include "core/MediaTime.h"
#include "import/FramePictures.h"
#include "movies/decode/SampleAdapter.h"

#include <algorithm>

namespace {

constexpr int kMaxPictures = 8;  // looked at for one that isn't black

/// List rows are small; larger pictures only cost time.
constexpr int kMaxWidth = 960, kMaxHeight = 960;

constexpr platform::VideoDecoderOptions kSingleFrames = {.lowDelay = true};

}  // namespace

PreviewFrame MakeMPEGPreviewFrame(const TFSSpec& source, const MPSFileInfo& info,
                                  const CFileRangeList& ranges, double seconds,
                                  const IsCancelled& isCancelled) {
    ReaderOptions options = MakePosterOptions();
    options.video = info.video.streamID;
    const auto reader = FrameReader::Open(
        MPEGSource{
            .location = source, .titleOrProgram = info.titleOrProgram, .ranges = ranges, .openFile = nullptr},
        options);
    const int64_t latest = std::max<int64_t>(0, info.duration - 45000);  // half a second before the end
    const int64_t target = std::clamp<int64_t>(int64_t(seconds * kTicksPerSecond + 0.5), 0, latest);
    const Poster poster = FindPoster(*reader, {.time = target * kReaderTimePerTick,
                                               .maxTries = kMaxPictures,
                                               .step = kReaderTimeScale / 8,
                                               .maxWidth = kMaxWidth,
                                               .maxHeight = kMaxHeight,
                                               .isCancelled = isCancelled});
    return {poster.picture, poster.time / kReaderTimePerTick, poster.position};
}

PreviewFrame MakeReaderPreviewFrame(COwnReader& reader, const BasicMovieInfo& info, int64_t time) {
    ReaderStream shape;
    if (info.video.height > 0) {
        shape.displayAspect = double(info.video.width) / (info.video.height * info.video.pixelRatio);
    }
    PreviewFrame result;
    for (int i = 0; i < kMaxPictures; ++i) {
        ReaderKeyFrame frame = reader.GetKeyFrameAtTime(time);
        if (frame.bytes.empty() && i == 0) frame = reader.GetKeyFrameAtTime(0);  // the only one is the first
        if (frame.bytes.empty()) break;
        const auto adapter = SampleAdapter::Create(FourCC("vide"), frame.description.GetBytes());
        const auto decoder = adapter ? OpenVideoDecoder(*adapter, info.video.codec, kSingleFrames) : nullptr;
        if (!decoder) break;
        for (const platform::Packet& packet : adapter->Convert(platform::Packet(frame.bytes)))
            decoder->Send(packet);
        decoder->Finish();
        platform::VideoFrame decoded;
        if (decoder->Receive(decoded) == platform::DecodeResult::Done) {
            if (TCGImage picture = CreateCGImageFromFrame(decoded, shape, kMaxWidth, kMaxHeight)) {
                result = {picture, frame.time, -1};
                if (IsBrightPicture(picture.image)) break;
            }
        }
        time = frame.time + kTicksPerSecond;  // a second further on
    }
    return result;
}
