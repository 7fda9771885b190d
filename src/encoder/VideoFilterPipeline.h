// The road of a picture from the decoder to the encoder: without stripes, upright, cut to shape, scaled, with
// its subtitle.
#pragma once

#include "encoder/FilterChain.h"
#include "encoder/FrameTimer.h"
#include "encoder/PictureShape.h"
#include "encoder/SubtitlePainter.h"
#include "platform/codecs/Scaler.h"

#include <functional>

/// What all pictures of an output have in common; the first picture decides it.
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

    /// The pictures of a source follow; what was inside of the one before comes out first.
    void BeginSource(const ReaderStream& stream);
    /// A picture or a subtitle; times go on from source to source.
    void Add(const ReaderItem& item);
    void Finish();

private:
    std::vector<FilterChain::Filter> ChooseFilters() const;
    void TakeFiltered();
    void Prepare(const platform::VideoFrame& picture, int64_t time, int64_t duration);
    void UpdateShape(const platform::VideoFrame& picture);
    FramePtr Scale(const platform::VideoFrame& picture);
    FramePtr MapTones(FramePtr picture);
    FramePtr NewFrame();

    const KavelParams params_;
    const Output output_;
    ReaderStream source_;
    std::unique_ptr<FilterChain> filter_, toneMap_;
    bool deinterlaces_ = false;  // once a picture of the source had stripes
    std::optional<PictureFormat> format_;
    std::optional<FrameTimer> timer_;

    // Of the pictures that come now.
    int pictureWidth_ = 0, pictureHeight_ = 0;
    double pixelRatio_ = 0;
    PictureShape shape_;
    int left_ = 0, top_ = 0;  // where a source of another shape stands in the output

    platform::Scaler scaler_;
    AVBufferPool* pool_ = nullptr;
    SubtitlePainter subtitles_;
};
