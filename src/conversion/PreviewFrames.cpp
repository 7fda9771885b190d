#include "conversion/PreviewFrames.h"

#include "movies/MovieReader.h"
#include "movies/SampleAdapter.h"
#include "platform/codecs/Scaler.h"

#include <algorithm>

namespace {

constexpr int kMostPictures = 8;  // looked at for one that isn't black

/// Pictures are shown at most this wide: list rows are small.
constexpr int kMostWidth = 960;

platform::Image MakeImage(const platform::VideoFrame& frame) {
    const int width = std::min(frame.width, kMostWidth);
    const int height = std::max(1, int(int64_t(frame.height) * width / frame.width));
    platform::Scaler scaler;
    // Scaling down blends the two fields of an interlaced picture; one of full height is blended here.
    const platform::VideoFrame scaled = scaler.Convert(frame, platform::PixelFormat::BGRX, width, height);
    if (!scaled) return {};
    if (frame.interlaced && height == frame.height) {
        for (int y = height - 1; y > 0; --y) {
            uint8_t* const row = scaled.planes[0] + ptrdiff_t(y) * scaled.rowBytes[0];
            const uint8_t* const above = row - scaled.rowBytes[0];
            for (int x = 0; x < 4 * width; ++x) row[x] = uint8_t((row[x] + above[x] + 1) / 2);
        }
    }
    return platform::Image::Copy(scaled.planes[0], platform::PixelLayout::BGRX, width, height,
                                 scaled.rowBytes[0]);
}

/// Some part of the picture is clearly lighter than black.
bool IsBright(const platform::Image& image) {
    constexpr int kLeastGray = 92;
    for (int y = 0; y < image.GetHeight(); ++y) {
        const uint8_t* pixel = image.GetRow(y);
        for (int x = 0; x < image.GetWidth(); ++x, pixel += 4) {
            if (pixel[0] * 29 + pixel[1] * 150 + pixel[2] * 77 > kLeastGray * 256) return true;
        }
    }
    return false;
}

/// The height of a pixel divided by its width.
double PixelRatio(const platform::VideoFrame& frame, double otherwise) {
    const platform::Rational aspect = frame.pixelAspect;
    return aspect.numerator > 0 && aspect.denominator > 0 ? double(aspect.denominator) / aspect.numerator
                                                          : otherwise;
}

platform::VideoDecoderOptions SinglePictures() {
    platform::VideoDecoderOptions options;
    options.threads = 1;
    options.lowDelay = true;
    return options;
}

}  // namespace

PreviewFrame MakeMPEGPreviewFrame(const TFSSpec& source, const MPSFileInfo& info,
                                  const CFileRangeList& ranges, double seconds) {
    ReaderOptions options;
    options.video = info.video.streamID;
    options.audio = options.subtitle = -1;
    options.decoder = SinglePictures();
    const auto reader = MovieReader::Open(
        MPEGSource{
            .location = source, .titleOrProgram = info.titleOrProgram, .ranges = ranges, .openFile = nullptr},
        options);
    const int64_t latest = std::max<int64_t>(0, info.duration - 45000);  // half a second before the end
    const int64_t target = std::clamp<int64_t>(int64_t(seconds * 90000 + 0.5), 0, latest);
    if (target > 0) reader->Seek(target * kReaderTimePerTick);

    PreviewFrame result;
    for (int i = 0; i < kMostPictures; ++i) {
        const std::optional<ReaderItem> item = reader->Read();
        if (!item) break;
        if (platform::Image image = MakeImage(item->picture)) {
            result = {TCGImage(image, PixelRatio(item->picture, info.video.pixelRatio)),
                      target + item->time / kReaderTimePerTick, item->picture.position};
            if (IsBright(image)) break;
        }
    }
    return result;
}

PreviewFrame MakeReaderPreviewFrame(COwnReader& reader, const BasicMovieInfo& info, int64_t time) {
    PreviewFrame result;
    for (int i = 0; i < kMostPictures; ++i) {
        const ReaderKeyFrame frame = reader.GetKeyFrameAtTime(time);
        if (frame.bytes.empty()) break;
        const auto adapter = SampleAdapter::Create(FourCC("vide"), frame.description.GetBytes());
        if (!adapter) break;
        const auto decoder = OpenVideoDecoder(*adapter, info.video.codec, SinglePictures());
        if (!decoder) break;
        platform::VideoFrame picture;
        for (const platform::Packet& packet : adapter->Convert(platform::Packet(frame.bytes)))
            decoder->Send(packet);
        decoder->Finish();
        if (decoder->Receive(picture) == platform::DecodeResult::Done) {
            if (platform::Image image = MakeImage(picture)) {
                result = {TCGImage(image, info.video.pixelRatio), frame.time, -1};
                if (IsBright(image)) break;
            }
        }
        time = frame.time + 90000;  // a second further on
    }
    return result;
}
