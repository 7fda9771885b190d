/*
 * Turns what was found in an MPEG stream into a BasicMovieInfo. MakeMovieInfo copies the values
 * field by field and converts what the two layouts hold differently: ticks become seconds, and the
 * frame rate loses its pulldown. Tracks go from vectors into arrays of fixed size, so those that
 * don't fit are dropped.
 */
#include "media/mpeg/MPSFileInfo.h"

#include "core/MediaTime.h"

namespace {

/// Movie that was stretched to the rates of television is told by its own rate.
double TakeOffPulldown(double frameRate, int32_t pulldown) {
    // 29.97 with pulldown 1 becomes 23.976, and 25 with pulldown 2 becomes 24; other values leave
    // the rate alone. The multiplication comes first and in double, so 4 / 5 is never an integer
    // division.
    return pulldown == 1 ? frameRate * 4 / 5 : pulldown == 2 ? frameRate * 24 / 25 : frameRate;
}

}  // namespace

BasicMovieInfo MakeMovieInfo(const MPSFileInfo& mpeg) {
    BasicMovieInfo info;
    // The cast comes before the division to keep the fraction: 225,000 ticks give 2.5 seconds.
    info.duration = double(mpeg.duration) / kTicksPerSecond;
    info.pulldown = mpeg.pulldown;
    info.container = FourCC("mpeg");
    info.video = {.codec = mpeg.video.codec,
                  .streamID = mpeg.video.streamID,
                  .width = mpeg.video.width,
                  .height = mpeg.video.height,
                  .pixelRatio = mpeg.video.pixelRatio,
                  .frameRate = TakeOffPulldown(mpeg.video.frameRate, mpeg.pulldown),
                  .interlaced = mpeg.video.interlaced,
                  .secondFlag = mpeg.video.topFieldFirst,
                  .hasColorDescription = mpeg.video.hasColorDescription,
                  .colorPrimaries = mpeg.video.colorPrimaries,
                  .transferCharacteristics = mpeg.video.transferCharacteristics,
                  .matrixCoefficients = mpeg.video.matrixCoefficients};
    info.hasOtherVideo = mpeg.hasOtherVideo;
    for (const MPSAudioInfo& audio : mpeg.audio) {
        // audioCount is both the next free index and the number of tracks filled, so this test has
        // to come before the write. The first tracks are kept, in their order.
        if (info.audioCount == int32_t(info.audio.size())) break;
        info.audio[size_t(info.audioCount++)] = {.codec = audio.codec,
                                                 .subCode = audio.subCode,
                                                 .streamID = audio.streamID,
                                                 .sampleRate = audio.sampleRate,
                                                 .channels = audio.channels,
                                                 .bitsPerSample = audio.bitsPerSample,
                                                 .language = uint32_t(audio.language),
                                                 .kind = uint8_t(audio.kind),
                                                 .beginsLate = audio.beginsLate};
    }
    for (const MPSSubtitleInfo& subtitle : mpeg.subtitles) {
        if (info.subtitleCount == int32_t(info.subtitles.size())) break;
        info.subtitles[size_t(info.subtitleCount++)] = {.codec = subtitle.codec,
                                                        .streamID = subtitle.streamID,
                                                        .width = subtitle.width,
                                                        .height = subtitle.height,
                                                        .language = uint32_t(subtitle.language),
                                                        .kind = uint8_t(subtitle.kind)};
    }
    return info;
}
