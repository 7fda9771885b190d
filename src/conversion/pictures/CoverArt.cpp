#include "conversion/pictures/CoverArt.h"

#include "media/mp4/MP4MetadataAtom.h"
#include "platform/codecs/Demuxer.h"
#include "platform/graphics/Canvas.h"
#include "platform/graphics/ImageFile.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace {

using platform::Canvas;
using platform::Image;

constexpr platform::Color kBlack = {0, 0, 0, 255}, kWhite = {255, 255, 255, 255};

int Round(double value) {
    return int(std::lround(value));
}

Image Cut(const Image& image, int x, int y, int width, int height) {
    x = std::clamp(x, 0, image.GetWidth() - 1);
    y = std::clamp(y, 0, image.GetHeight() - 1);
    width = std::clamp(width, 1, image.GetWidth() - x);
    height = std::clamp(height, 1, image.GetHeight() - y);
    return Image::Copy(image.GetRow(y) + 4 * x,
                       image.HasAlpha() ? platform::PixelLayout::BGRA : platform::PixelLayout::BGRX, width,
                       height, image.GetRowBytes());
}

std::vector<uint8_t> ComposePoster(const TCGImage& picture, bool isShow) {
    const int width = 512, height = isShow ? 512 : 748;
    const double target = double(height) / width, ratio = picture.scale > 0 ? picture.scale : 1;
    const int w = picture.image.GetWidth(), h = picture.image.GetHeight();
    const int cutWidth = std::min(w, Round(h / target * ratio)),
              cutHeight = std::min(h, Round(w * target / ratio));
    constexpr int kNotWorthCutting = 4;
    const bool cuts = w - cutWidth > kNotWorthCutting || h - cutHeight > kNotWorthCutting;
    Canvas canvas(width, height);
    canvas.FillRect({0, 0, double(width), double(height)}, kBlack);
    canvas.DrawImage(cuts ? Cut(picture.image, (w - cutWidth) / 2, (h - cutHeight) / 2, cutWidth, cutHeight)
                          : picture.image,
                     {0, 0, double(width), double(height)});
    return WriteJPEG(canvas.TakeImage());
}

/// The transparent window of a frame, found by its middle column and row.
std::optional<platform::Rect> FindWindow(const Image& frame) {
    if (!frame.HasAlpha()) return std::nullopt;
    const auto isOpen = [&](int x, int y) { return frame.GetRow(y)[4 * x + 3] <= 95; };
    const int middle = frame.GetWidth() / 2;
    int bottom = frame.GetHeight();
    while (bottom > 0 && !isOpen(middle, bottom - 1)) --bottom;
    int top = bottom;
    while (top > 0 && isOpen(middle, top - 1)) --top;
    if (top == bottom) return std::nullopt;
    const int row = (top + bottom) / 2;
    int left = 0;
    while (left < frame.GetWidth() && !isOpen(left, row)) ++left;
    int right = left;
    while (right < frame.GetWidth() && isOpen(right, row)) ++right;
    return platform::Rect{double(left), double(top), double(right - left), double(bottom - top)};
}

std::vector<uint8_t> ComposeFramed(const TCGImage& preview, const Image& frame, const TCFString& title) {
    const double width = frame.GetWidth(), height = frame.GetHeight();
    const double ratio = preview.scale > 0 ? preview.scale : 1;
    Image picture = preview.image;
    double shape = picture.GetHeight() * ratio / picture.GetWidth();
    constexpr int kEdge = 16;  // rows that old recordings have rubbish in
    if (width > 128 && height > 128 && picture.GetHeight() > 4 * kEdge) {
        const int newHeight = picture.GetHeight() - 2 * kEdge, newWidth = Round(newHeight * ratio / 0.75);
        if (newWidth <= picture.GetWidth()) {
            picture = Cut(picture, (picture.GetWidth() - newWidth) / 2, kEdge, newWidth, newHeight);
            shape = 0.75;
        }
    }
    const double pictureHeight = Round(width * shape);
    const platform::Rect whole = {0, 0, width, height};
    const std::optional<platform::Rect> window = FindWindow(frame);

    Canvas canvas(frame.GetWidth(), frame.GetHeight());
    canvas.FillRect(whole, kBlack);
    double titleBottom;
    if (window) {
        const double x = std::trunc(window->x + window->width / 2 - width / 2);
        const double y = std::trunc(window->y + window->height / 2 - pictureHeight / 2);
        canvas.DrawImage(picture, {x, y, width, pictureHeight});
        canvas.DrawImage(frame, whole);
        titleBottom = window->y;
    } else {
        titleBottom = std::trunc((height - pictureHeight) / 2);
        canvas.DrawImage(frame, whole);
        canvas.DrawImage(picture, {0, titleBottom, width, pictureHeight});
    }
    if (!title.IsEmpty()) {
        constexpr double kMargin = 32, kBand = 80;
        platform::TextRun run;
        run.text = title.GetUTF8CString();
        run.font = {.family = "", .size = 32, .bold = true};
        run.color = kWhite;
        const platform::TextLayout text({run}, width - 2 * kMargin, platform::TextAlign::Center);
        canvas.Save();
        const double bandTop = std::max(0.0, (titleBottom - kBand) / 2 - 4);
        canvas.Clip({kMargin, bandTop, width - 2 * kMargin, kBand});
        canvas.DrawText(text, kMargin, bandTop + std::max(0.0, (kBand - text.GetHeight()) / 2));
        canvas.Restore();
    }
    return WriteJPEG(canvas.TakeImage());
}

/// The largest of the pictures that a file brings along: some have a small one, too.
std::vector<uint8_t> ReadOwnCover(const TFSSpec& film) {
    if (!film.IsValid()) return {};
    platform::DemuxerOptions options;
    options.findStreamInfo = false;
    const auto demuxer = platform::Demuxer::Open(film.GetPOSIXPath(), options);
    if (!demuxer) return {};
    std::vector<uint8_t> cover;
    int64_t pixels = 0;
    for (const platform::DemuxerStream& stream : demuxer->GetStreams()) {
        if (!stream.isAttachedPicture) continue;
        const std::span<const uint8_t> bytes = stream.picture.Data();
        const Image image = platform::ReadImage(bytes);
        if (!image || int64_t(image.GetWidth()) * image.GetHeight() <= pixels) continue;
        pixels = int64_t(image.GetWidth()) * image.GetHeight();
        const std::string format = platform::ReadImageInfo(bytes).format;
        const bool isForTags = format == "jpeg" || format == "png" || format == "bmp";
        cover = isForTags ? std::vector(bytes.begin(), bytes.end()) : WriteJPEG(image);
    }
    return cover;
}

}  // namespace

std::unique_ptr<CoverArtTask> ComposeCoverArt(const KavelAsset& item, KavelFrameProc* frameProc) {
    const MP4MetadataAtom metadata(item.GetMetadataAtom());
    const bool isShow = metadata.GetMediaKind() != 0;
    TCFString title = isShow ? metadata.GetArtist() : metadata.GetTitle();
    if (title.IsEmpty()) title = item.GetDisplayName();
    const bool mayHaveCover = item.GetMovieInfo().container != FourCC("mpeg");
    const TFSSpec film = mayHaveCover ? item.GetSourceSpec() : TFSSpec();
    const auto compose = [isShow, title, film, thumbnail = item.GetCustomThumbnail(),
                          makePreview =
                              item.PreparePreviewImage(item.GetCustomThumbnail() ? nullptr : frameProc)](
                             const IsCancelled& isCancelled) -> std::vector<uint8_t> {
        if (thumbnail) return ComposePoster(thumbnail, isShow);
        if (std::vector<uint8_t> own = ReadOwnCover(film); !own.empty()) return own;
        const TCGImage preview = makePreview(isCancelled);
        TFSSpec frameFile;
        if (!preview || isCancelled() ||
            FindComponentBundleResource(isShow ? "kavel_tvshow.png" : "kavel_movie.png", frameFile) != noErr)
            return {};
        const Image frame = platform::ReadImageFile(frameFile.GetPOSIXPath());
        return frame ? ComposeFramed(preview, frame, title) : std::vector<uint8_t>();
    };
    return std::make_unique<CoverArtTask>("cover", compose);
}
