// Prepares decoded frames for the encoder: deinterlace, rotate, crop, scale, burn in subtitles.
#pragma once

#include "encoder/video/FrameTimer.h"
#include "encoder/video/PictureShape.h"
#include "encoder/video/SubtitlePainter.h"
#include "movies/subtitles/SubtitleQueue.h"
#include "platform/codecs/Scaler.h"
#include "platform/codecs/VideoFilter.h"

#include <functional>

/// What all pictures of an output have in common.
struct PictureFormat {
    int width = 0, height = 0;
    int32_t timeScale = 0;
    double frameRate = 0;  // 0: uneven
    platform::ColorDescription color;
};

class VideoFilterPipeline {
public:
    /// Takes pictures that are ready: 4:2:0, time and duration in the format's time scale.
    using Output = std::function<void(FramePtr picture, const PictureFormat& format)>;

    VideoFilterPipeline(const KavelParams& params, Output output);
    ~VideoFilterPipeline();

    /// Flushes the previous source's frames, then starts on this one. The very first picture decides the
    /// output's size, or the usual ones where they are larger.
    void BeginSource(const ReaderStream& stream, const platform::CodedShape& usual = {});
    /// A picture or a subtitle; times go on from source to source.
    void Add(const ReaderItem& item);
    void Finish();

private:
    void Prepare(const platform::VideoFrame& picture);
    void UpdateShape(const platform::VideoFrame& picture);
    double GetPixelRatio(const platform::VideoFrame& picture) const;
    void ChooseFormat(const platform::VideoFrame& first);
    FramePtr Scale(const platform::VideoFrame& picture);
    void DrawBorders(AVFrame& frame) const;
    FramePtr NewFrame();

    const KavelParams params_;
    const Output output_;
    ReaderStream source_;
    platform::UprightFilter upright_;
    platform::CodedShape usual_;  // of the pictures, as they are shown
    platform::ToneMapper toneMapper_;
    std::optional<PictureFormat> format_;
    std::optional<FrameTimer> timer_;

    // Of the pictures that come now.
    int pictureWidth_ = 0, pictureHeight_ = 0;
    double pixelRatio_ = 0;  // height / width of a pixel
    // From the pixel ratio that a picture tells to what the container means; 0 until the first picture.
    double shapeCorrection_ = 0;
    PictureShape shape_;
    int left_ = 0, top_ = 0;  // where a source of another shape stands in the output

    platform::Scaler scaler_;
    AVBufferPool* pool_ = nullptr;
    SubtitleQueue subtitles_;
    SubtitlePainter painter_;
};
