/*
 * Turns a reader's record into the common layout that has arrays of fixed size. Track ids aren't
 * in the record but are counted along: audio begins at kFirstAudioTrackID, and subtitles go on
 * where audio ends. The counting must therefore match the ids that readers give to the tracks of
 * their movies.
 */
#include "import/readers/ImporterMovieInfo.h"

#include "import/readers/MovieTracks.h"
#include "media/TrackChoice.h"

#include <algorithm>
#include <cmath>

BasicMovieInfo MakeMovieInfo(const ImporterMovieInfo& record, OSType container) {
    BasicMovieInfo info;
    info.duration = record.duration;
    info.container = container;
    info.video.codec = record.video.codec;
    info.video.streamID = kVideoTrackID;
    info.video.width = record.video.width;
    info.video.height = record.video.height;
    info.video.pixelRatio = record.video.pixelRatio;
    info.video.frameRate = record.video.frameRate;
    info.video.interlaced = record.video.interlaced;
    info.hasOtherVideo = record.hasOtherVideo;
    info.hasPartsInOtherFiles = record.hasPartsInOtherFiles;
    // Audio that was refused doesn't count for the earliest start, against which BeginsLate
    // measures the others.
    double firstStart = INFINITY;
    for (const ImporterAudioInfo& audio : record.audio)
        if (audio.codec) firstStart = std::min(firstStart, audio.start);
    int32_t id = kFirstAudioTrackID - 1;
    for (const ImporterAudioInfo& audio : record.audio) {
        // Counted before anything is skipped, so an entry without a codec uses up its id. With
        // three audio entries of which the second has neither code, the third still gets 4, and
        // the first subtitle gets 5.
        ++id;
        const OSType codec = audio.codec ? audio.codec : audio.refusedCodec;
        if (codec == 0 || info.audioCount == int32_t(info.audio.size())) continue;
        info.audio[size_t(info.audioCount++)] = {.codec = codec,
                                                 .streamID = audio.codec ? id : kNoTrack,
                                                 .sampleRate = audio.sampleRate,
                                                 .channels = audio.channels,
                                                 .bitsPerSample = audio.bitsPerSample,
                                                 .language = audio.language,
                                                 .kind = audio.kind,
                                                 .name = audio.name,
                                                 .isDefault = audio.isDefault,
                                                 .beginsLate = BeginsLate(audio.start, firstStart)};
    }
    for (const ImporterSubtitleInfo& subtitle : record.subtitles) {
        ++id;
        // Once the array is full, further subtitles are dropped.
        if (info.subtitleCount == int32_t(info.subtitles.size())) continue;
        info.subtitles[size_t(info.subtitleCount++)] = {.codec = subtitle.codec,
                                                        .streamID = id,
                                                        .width = subtitle.width,
                                                        .height = subtitle.height,
                                                        .language = subtitle.language,
                                                        .kind = subtitle.kind,
                                                        .name = subtitle.name,
                                                        .isDefault = subtitle.isDefault,
                                                        .damagedFile = subtitle.damagedFile};
    }
    return info;
}
