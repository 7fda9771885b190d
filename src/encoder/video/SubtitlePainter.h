// Draws the chosen subtitle into the pictures, after scaling, so that its letters are sharp.
#pragma once

#include "encoder/FFmpegObjects.h"
#include "encoder/video/PictureShape.h"
#include "movies/subtitles/Subtitles.h"

class SubtitlePainter {
public:
    /// Into a 4:2:0 picture that may be written to. The shape tells which part of the source's picture it
    /// shows, and left and top where in the output that part stands.
    void Paint(const std::shared_ptr<const SubtitleContent>& subtitle, AVFrame& picture,
               const PictureShape& shape, int sourceWidth, int sourceHeight, int left, int top);

private:
    /// Ready to be laid over a picture: premultiplied, in the picture's own colors.
    struct Layer {
        int left, top, width, height;  // all even
        std::vector<uint8_t> luma, lumaAlpha;
        std::vector<uint8_t> chroma[2], chromaAlpha;  // half the size
    };
    Layer MakeLayer(const SubtitlePicture& picture, int left, int top, bool isHD) const;

    std::shared_ptr<const SubtitleContent> drawn_;  // what the layers show
    std::vector<Layer> layers_;
};
