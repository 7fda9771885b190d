// Subtitles that are pictures, and captions that a decoder turns into text.
#pragma once

#include "movies/subtitles/Subtitles.h"
#include "platform/codecs/CodecParameters.h"

#include <optional>
#include <span>

/// What a pack of a program stream holds of a DVD subpicture. Files beside films consist of such packs.
struct SubpicturePacket {
    int stream;
    std::span<const uint8_t> payload;
    size_t end;  // of the packet, in the pack
};
std::optional<SubpicturePacket> ParseSubpicturePack(std::span<const uint8_t> pack);

/// How a canvas of pictures lies over a film's: x is where its left border comes to stand.
struct SubtitleCanvasFit {
    double x, scaleX, scaleY;
};
/// Left and right are the borders of what the canvas shows.
SubtitleCanvasFit FitSubtitleCanvas(int canvasWidth, int canvasHeight, double left, double right,
                                    double width, double height);

/// Where the times of a subtitle stand.
enum class SubtitleTimes {
    InSamples,  // a movie's: the sample lasts as long as its picture is shown
    InStream,   // an MPEG stream's: the coded picture says when it appears and goes
};

/// For DVD, Blu-ray, DVB and DivX subtitles, teletext and captions. The size is that of the movie's picture
/// which the subtitles were made for, where they don't say it themselves.
std::unique_ptr<SubtitleDecoder> MakePictureSubtitleDecoder(platform::CodecParameters codec,
                                                            SubtitleTimes times, OSStatus* status);
/// For tracks of PNG, JPEG or bitmap pictures over the whole movie.
std::unique_ptr<SubtitleDecoder> MakeImageSubtitleDecoder(std::span<const uint8_t> description,
                                                          OSStatus* status);
