/*
 * Turns decoded frames into upright pictures and searches a reader for a frame that is worth
 * showing. FindPoster reads forward and hands candidates to CreateCGImageFromFrame, which scales,
 * then blends fields, then turns; the search's own brightness test judges the result. The helpers
 * expect four bytes per pixel, blue first. FindPoster moves the reader's position and needs a
 * reader with a video stream.
 */
#include "import/FramePictures.h"

#include "core/MediaTime.h"
#include "platform/codecs/Scaler.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

using platform::Image;

/// Mixes the two fields of an interlaced picture, from the bottom line up.
void BlendFields(const platform::VideoFrame& picture) {
    // Going up, each line is mixed with a neighbour that is still unmixed. Going down, every line
    // would carry parts of all lines above it. The top line stays as it is.
    for (int y = picture.height - 1; y > 0; --y) {
        uint8_t* const row = picture.planes[0] + ptrdiff_t(y) * picture.rowBytes[0];
        const uint8_t* const above = row - picture.rowBytes[0];
        // The added 1 rounds halves up: 10 and 13 give 12.
        for (int x = 0; x < 4 * picture.width; ++x) row[x] = uint8_t((row[x] + above[x] + 1) / 2);
    }
}

/// Mirrored left to right, then turned clockwise by 0, 90, 180 or 270 degrees.
Image Turn(const platform::VideoFrame& picture, int rotation, bool mirrored) {
    const bool onItsSide = rotation == 90 || rotation == 270;
    const int width = onItsSide ? picture.height : picture.width,
              height = onItsSide ? picture.width : picture.height;
    std::shared_ptr<uint8_t[]> pixels(new uint8_t[size_t(width) * size_t(height) * 4]);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
            // Walks over the target and asks where each pixel comes from, so no pixel is left
            // unset. At 90 degrees the top left pixel comes from the bottom left one of the
            // source.
            int fromX = x, fromY = y;
            if (rotation == 90) fromX = y, fromY = picture.height - 1 - x;
            if (rotation == 180) fromX = picture.width - 1 - x, fromY = picture.height - 1 - y;
            if (rotation == 270) fromX = picture.width - 1 - y, fromY = x;
            // Flips the source column, after the turn was worked out, which amounts to mirroring
            // before turning.
            if (mirrored) fromX = picture.width - 1 - fromX;
            std::memcpy(&pixels[(size_t(y) * size_t(width) + size_t(x)) * 4],
                        picture.planes[0] + ptrdiff_t(fromY) * picture.rowBytes[0] + 4 * fromX, 4);
        }
    }
    return Image(std::move(pixels), platform::PixelLayout::BGRX, width, height, width * 4);
}

}  // namespace

TCGImage CreateCGImageFromFrame(const platform::VideoFrame& frame, const ReaderStream& stream, int maxWidth,
                                int maxHeight) {
    const bool onItsSide = stream.rotation == 90 || stream.rotation == 270;
    const double stored = double(frame.width) / frame.height;
    double shown = stored;  // width / height before turning
    // The stream's aspect describes the turned picture, so it is inverted for one on its side:
    // 0.5625 becomes about 1.78. It takes precedence over the frame's pixel aspect.
    if (stream.displayAspect > 0)
        shown = onItsSide ? 1 / stream.displayAspect : stream.displayAspect;
    else if (frame.pixelAspect.numerator > 0)
        shown = stored * frame.pixelAspect.AsDouble();
    // Scaling happens before turning, so the limits must be swapped to hold afterwards.
    if (onItsSide) std::swap(maxWidth, maxHeight);
    // The frame's own height is a limit too, so no lines are invented. 1920 x 1080 with square
    // pixels and limits of 640 x 640 gives the least of 640, 360 and 1080, hence 640 x 360.
    const double height = std::min({double(maxHeight), maxWidth / shown, double(frame.height)});
    const int newHeight = std::max(1, int(std::lround(height))),
              newWidth = std::max(1, int(std::lround(height * shown)));

    platform::Scaler scaler;
    const platform::VideoFrame picture =
        scaler.Convert(frame, platform::PixelFormat::BGRX, newWidth, newHeight);
    if (!picture) return {};
    if (frame.interlaced) BlendFields(picture);
    return TCGImage(Turn(picture, stream.rotation, stream.mirrored));
}

bool IsBrightPicture(const Image& picture) {
    constexpr int kLeastGray = 92;
    for (int y = 0; y < picture.GetHeight(); ++y) {
        const uint8_t* pixel = picture.GetRow(y);
        for (int x = 0; x < picture.GetWidth(); ++x, pixel += 4) {
            // The weights add up to 256, so the sum is the gray value times 256 and needs no
            // division. Full green gives 38250, above the limit of 23552; full blue gives 7395 and
            // counts as dark.
            if (pixel[0] * 29 + pixel[1] * 150 + pixel[2] * 77 > kLeastGray * 256) return true;
        }
    }
    return false;
}

bool HasBrightColor(const Image& picture) {
    constexpr int kMaxDark = 95;
    for (int y = 0; y < picture.GetHeight(); ++y) {
        const uint8_t* pixel = picture.GetRow(y);
        for (int x = 0; x < picture.GetWidth(); ++x, pixel += 4) {
            // Here full blue is enough, unlike in the weighted test.
            if (std::max({pixel[0], pixel[1], pixel[2]}) > kMaxDark) return true;
        }
    }
    return false;
}

bool ImageAlphaVaries(const Image& picture) {
    for (int y = 0; picture.HasAlpha() && y < picture.GetHeight(); ++y) {
        for (int x = 0; x < picture.GetWidth(); ++x) {
            // Comparing with the first pixel suffices: if none differs from it, all are equal.
            if (picture.GetRow(y)[4 * x + 3] != picture.GetRow(0)[3]) return true;
        }
    }
    return false;
}

double FrameDurationIn90kHz(double frameRate) {
    for (const double whole : {24, 30, 60}) {
        // Compares in thousandths, as files round: 23.976 and 24000/1001 both become 23976. So
        // 29.97 gives 3003 ticks and not 3003.003.
        if (std::round(frameRate * 1000) == std::round(whole * 1'000'000 / 1001))
            return kTicksPerSecond / 1000 * 1001 / whole;
    }
    return kTicksPerSecond / frameRate;
}

ReaderOptions MakePosterOptions() {
    return {.audio = -1, .subtitle = -1, .skims = true};
}

Poster FindPoster(FrameReader& reader, const PosterSearch& search) {
    // Bounds the decoding to 300 frames of full HD. Small frames count as 320 x 240 at least,
    // which caps the search at 8100 frames.
    constexpr int64_t kMaxPixels = 300 * 1920 * 1080, kLeastFramePixels = 320 * 240;
    constexpr int64_t kRounding = kReaderTimeScale / 1000;
    Poster poster;
    int64_t wanted = search.time, pixels = 0;
    int tries = 0;
    std::optional<ReaderItem> item;
    const auto tryItem = [&] {
        const TCGImage picture =
            CreateCGImageFromFrame(item->picture, *reader.GetVideo(), search.maxWidth, search.maxHeight);
        const int64_t time = std::clamp(wanted, item->time, item->time + item->duration);
        // Replaced only when the conversion worked, so a later failure keeps the earlier poster.
        if (picture) poster = {picture, time, item->picture.position};
        return picture && search.isBright(picture.image);
    };
    if (wanted > 0) reader.Seek(wanted);
    while (!search.isCancelled || !search.isCancelled()) {
        std::optional<ReaderItem> next = reader.Read();
        if (!next) {
            // The stream ended before the wanted time; the last frame read is better than none.
            if (item && !poster.picture) tryItem();
            break;
        }
        item = std::move(next);
        pixels += std::max(int64_t(item->picture.width) * item->picture.height, kLeastFramePixels);
        const bool isSpent = pixels >= kMaxPixels;
        // Skips frames that end before the wanted time, with a millisecond of tolerance, unless
        // the work is used up.
        if (item->time + item->duration <= wanted + kRounding && !isSpent) continue;
        // The frame must be tried before the limits are checked, or a spent search could end
        // without a picture.
        if (tryItem() || isSpent || ++tries >= search.maxTries) break;
        wanted = std::max(wanted, item->time);
        // With wanted 10 and step 5, a key frame at 12 is reached by reading on, one at 40 by a
        // jump, and without one the next try is at 15.
        const int64_t keyTime = search.findNextKeyFrame ? search.findNextKeyFrame(wanted) : -1;
        // What is near has been decoded already, by the threads that work ahead.
        if (keyTime > wanted + search.step) reader.Seek(keyTime);
        wanted = keyTime > wanted ? keyTime : wanted + search.step;
    }
    return poster;
}
