#include "encoder/presets/BitRates.h"

#include "media/BasicMovieInfo.h"

#include <algorithm>
#include <cmath>

double GetOutputFrameRate(const KavelParams& params, double sourceRate) {
    if (params.frameRate <= 0 || sourceRate <= params.frameRate) return std::max(0.0, sourceRate);
    // Every second or third picture and so on keeps movements even, but may be far fewer than were asked for,
    // or too few to look like movement.
    constexpr double kEnough = 0.79, kFilm = 23.9;
    const double asked = params.frameRate, even = sourceRate / std::ceil(sourceRate / asked - 0.01);
    return even > std::max(kEnough * asked, std::min(0.98 * asked, kFilm)) ? even : asked;
}

int64_t GetVideoBitRate(const KavelParams& params, const PictureShape& shape, double outputFrameRate) {
    // Smaller pictures need more bits for each pixel; additional pictures a second differ little from their
    // neighbours.
    const double largest = double(params.width) * params.height;
    const double size = largest > 0 ? std::min(1.0, double(shape.width) * shape.height / largest) : 1;
    const double rate = outputFrameRate > 0 ? outputFrameRate / 30 : 1;
    return std::llround(params.videoBitRate * 1000.0 * std::pow(size, 0.75) * std::sqrt(rate));
}

int64_t GetAudioBitRate(const KavelParams& params, int channels) {
    return params.audioBitRate * (channels == 1 ? 600LL : 1000LL);
}

int32_t EstimateBitRate(const KavelParams& params, const BasicMovieInfo& source) {
    int64_t rate = 0;
    if (source.video.codec) {
        const PictureShape shape =
            FitPicture(params, source.video.width, source.video.height, source.video.pixelRatio);
        rate += GetVideoBitRate(params, shape, GetOutputFrameRate(params, source.video.frameRate));
    }
    if (source.audioCount > 0) {
        const int selected = std::clamp(source.selectedAudio, 0, source.audioCount - 1);
        const BasicAudioInfo& audio = source.audio[size_t(selected)];
        rate += GetAudioBitRate(params, audio.channels);
        if (params.surroundTrack >= 0 && audio.codec == FourCC("ac-3")) rate += 448'000;
    }
    constexpr int64_t kFileTables = 5'000;
    return int32_t(std::min<int64_t>(rate + kFileTables, INT32_MAX));
}
