// Subtitle samples become timed pictures, which whoever shows the movie draws over it after scaling.
#pragma once

#include "core/Status.h"
#include "platform/codecs/Packet.h"
#include "platform/graphics/Image.h"

#include <memory>
#include <span>
#include <vector>

/// A picture with premultiplied alpha at its place on the movie's picture.
struct SubtitlePicture {
    int x = 0, y = 0;
    platform::Image image;
};

/// What is shown for a while; unchangeable, any thread.
class SubtitleContent {
public:
    virtual ~SubtitleContent() = default;
    /// Drawn for a movie's whole picture of that size (before it is cut or padded): text in letters made for
    /// the size, bitmaps scaled.
    virtual std::vector<SubtitlePicture> Draw(int width, int height) const = 0;
};

/// Times in the packets' unit. Without content nothing is shown, which ends what was shown before.
struct SubtitleEvent {
    int64_t start = 0, end = 0;
    std::shared_ptr<const SubtitleContent> content;
};

/// Whether subtitles with that code, as a track or stream states it, can be drawn at all.
bool HasSubtitleDecoder(OSType codec);

class SubtitleDecoder {
public:
    /// For a track of a movie: media 'sbtl', 'text', 'clcp', or 'vide' with picture subtitles. The track's
    /// place on the movie's picture is in the movie's own pixels.
    struct Placement {
        int movieWidth = 0, movieHeight = 0;  // the movie's box
        double x = 0, y = 0;                  // where the track's picture stands in it
        int width = 0, height = 0;            // the track's size
    };
    static std::unique_ptr<SubtitleDecoder> Create(OSType mediaType, std::span<const uint8_t> description,
                                                   const Placement& placement, int timeScale,
                                                   OSStatus* status = nullptr);
    /// For a stream of an MPEG source, by its code ('SPU ', 'bdpg', 'dvbs', 'telx', 'c608').
    static std::unique_ptr<SubtitleDecoder> CreateForStream(OSType codec, std::span<const uint8_t> extradata,
                                                            int width, int height, int timeScale,
                                                            OSStatus* status = nullptr);
    virtual ~SubtitleDecoder() = default;

    /// What the sample shows; none while its unit goes on in the next packet.
    virtual std::vector<SubtitleEvent> Decode(const platform::Packet& sample) = 0;
    virtual void Flush() {}
};
