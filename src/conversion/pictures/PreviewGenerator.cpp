#include "conversion/pictures/PreviewGenerator.h"

#include "conversion/items/KavelAsset.h"
#include "conversion/pictures/PassingFrame.h"
#include "conversion/pictures/PreviewFrames.h"
#include "core/MediaTime.h"
#include "import/SourceOpening.h"
#include "import/atoms/PictureSize.h"
#include "platform/base/FileWatch.h"

#include <algorithm>
#include <cmath>
#include <utility>

KavelAssetPreviewGenerator& KavelAssetPreviewGenerator::GetInstance() {
    // Never destroyed: items that live until the end of the process take themselves off.
    static auto* const generator = new KavelAssetPreviewGenerator;
    return *generator;
}

void KavelAssetPreviewGenerator::Add(KavelAsset* item, bool urgent) {
    std::lock_guard lock(mutex_);
    if (RemoveLocked(item) && countdown_ == 0) countdown_ = 10;
    if (urgent)
        urgent_.push_front(item);
    else
        background_.push_back(item);
}

void KavelAssetPreviewGenerator::AddUrgent(KavelAsset* item) {
    Add(item, true);
}
void KavelAssetPreviewGenerator::AddBackground(KavelAsset* item) {
    Add(item, false);
}

bool KavelAssetPreviewGenerator::Remove(KavelAsset* item) {
    std::lock_guard lock(mutex_);
    std::erase(underWay_, item);
    return RemoveLocked(item);
}

bool KavelAssetPreviewGenerator::RemoveLocked(KavelAsset* item) {
    return std::erase(urgent_, item) + std::erase(background_, item) > 0;
}

void KavelAssetPreviewGenerator::SetImmediateMode(bool on) {
    immediateMode_ = on;
    StartTicking();
}

void KavelAssetPreviewGenerator::StartTicking() {
    constexpr double kInterval = 0.02;
    if (!IsActive()) StartTimerWithInterval(kInterval);
}

void KavelAssetPreviewGenerator::Watch(KavelAsset* item) {
    {
        std::lock_guard lock(mutex_);
        lastBegin_ = GetCurrentAbsoluteTime();
        RemoveLocked(item);
        if (std::ranges::find(underWay_, item) == underWay_.end()) underWay_.push_back(item);
    }
    StartTicking();
}

KavelAsset* KavelAssetPreviewGenerator::TakeFinished() {
    std::lock_guard lock(mutex_);
    const auto finished =
        std::ranges::find_if(underWay_, [](KavelAsset* item) { return item->TakePreview(); });
    if (finished == underWay_.end()) return nullptr;
    KavelAsset* const item = *finished;
    underWay_.erase(finished);
    return item;
}

/// Stops the ticks when there is nothing to wait for and nothing to begin.
KavelAsset* KavelAssetPreviewGenerator::TakeNext() {
    constexpr double kPatience = 5;  // a dead disk may hold one for ever
    std::lock_guard lock(mutex_);
    if (!underWay_.empty() && GetCurrentAbsoluteTime() < lastBegin_ + kPatience) return nullptr;
    if (!urgent_.empty()) return urgent_.front();
    if (!background_.empty() && !immediateMode_ && countdown_ > 0) {
        --countdown_;
        return background_.front();
    }
    if (underWay_.empty()) RemoveFromSecondList();
    return nullptr;
}

void KavelAssetPreviewGenerator::Tick() {
    while (KavelAsset* item = TakeFinished()) Broadcast(kPreviewMade, item);
    if (KavelAsset* item = TakeNext()) item->MakePreview();
}

// ---- The item's own part ----

namespace {

/// What an item's settings say about the shape (height / width) of its picture; 0 says nothing.
struct PreviewShape {
    double source, output;
};

PreviewShape GetPreviewShape(const KavelAsset& item) {
    const KavelParams& params = item.GetSettings().params;
    return {
        params.presetKind == kCustomPreset ? params.sourceAspect : 0,
        item.HasCustomAspect() && item.GetCustomAspect() > 0 ? item.GetCustomAspect() : params.aspectRatio};
}

TCGImage CropPreview(const TCGImage& picture, const PreviewShape& wanted) {
    if (!picture) return picture;
    const platform::Image& whole = picture.image;
    const double width = whole.GetWidth(), height = whole.GetHeight();
    const double ratio = wanted.source > 0   ? wanted.source * width / height
                         : picture.scale > 0 ? picture.scale
                                             : 1;
    const double shape = height / width * ratio, target = wanted.output;
    TCGImage result(whole, ratio);
    if (target <= 0 || shape == target) return result;

    const auto even = [](double value) { return int(std::lround(value)) & ~1; };
    int x = 0, y = 0, newWidth = whole.GetWidth(), newHeight = whole.GetHeight();
    if (shape < target) {
        newWidth = std::min(newWidth, even(height / target * ratio));
        x = (whole.GetWidth() - newWidth) / 2 & ~1;
    } else {
        newHeight = std::min(newHeight, even(width * target / ratio));
        y = (whole.GetHeight() - newHeight) / 2 & ~1;
    }
    if (platform::Image cut = platform::Image::Copy(whole.GetRow(y) + 4 * x, platform::PixelLayout::BGRX,
                                                    newWidth, newHeight, whole.GetRowBytes())) {
        result.image = cut;
    }
    return result;
}

}  // namespace

void KavelAsset::RequestPreview() {
    if (previewPending_ || previewMade_ || previewFailed_) return;
    previewPending_ = true;
    KavelAssetPreviewGenerator& generator = KavelAssetPreviewGenerator::GetInstance();
    generator.AddUrgent(this);
    generator.StartTicking();
}

void KavelAsset::MakePreviewIfNeeded() {
    if (!previewMade_ && !previewTask_) MakePreview();
}

void KavelAsset::MakePreview() {
    KavelAssetPreviewGenerator::GetInstance().Watch(this);
    previewTask_ = std::make_unique<BackgroundTask<PreviewFrame>>("preview", PreparePreviewFrame());
    previewPending_ = true;
}

bool KavelAsset::TakePreview() {
    if (!previewTask_) return true;
    if (!previewTask_->IsDone()) return false;
    const PreviewFrame frame = std::exchange(previewTask_, nullptr)->GetResult().get();
    if (IsMPEGAnalysed()) previewOffset_ = frame.position;
    if (frame.picture) {  // else the row keeps the picture it had
        previewImage_ = frame.picture;
        if (!IsMPEGAnalysed()) previewTime_ = double(frame.time) / kTicksPerSecond;
    }
    previewFailed_ = !frame.picture;
    previewMade_ = !previewFailed_;
    previewPending_ = false;
    return true;
}

/// Each watches its files, which passes over bad places.
BackgroundTask<PreviewFrame>::Work KavelAsset::PreparePreviewFrame() const {
    const auto time = int64_t(previewTime_ * kTicksPerSecond);
    if (IsMPEGAnalysed()) {
        return [source = source_, info = mpegInfo_, ranges = fileRanges_,
                seconds = previewTime_](const IsCancelled& isCancelled) {
            const platform::FileWatch watch;
            return MakeMPEGPreviewFrame(source, info, ranges, seconds, isCancelled);
        };
    }
    if (!HasReaderPictures()) {
        // Halves keep the pictures of large movies small.
        int32_t width = movieInfo_.video.width, height = movieInfo_.video.height;
        while (width > 960 && height > 576) width /= 2, height /= 2;
        const FittedSize size = FitPictureSize(movieInfo_.video, 0, width, height);
        return [movie = movie_ ? std::make_shared<const Movie>(*movie_) : nullptr, source = source_, time,
                size](const IsCancelled& isCancelled) {
            const platform::FileWatch watch;
            std::unique_ptr<Movie> opened;
            if (!movie && OpenMovieFromSource(source, opened) != noErr) return PreviewFrame();
            PreviewFrame frame{{}, time};
            frame.picture = CopyMoviePosterImage(movie ? *movie : *opened, frame.time, size.width,
                                                 size.height, isCancelled);
            return frame;
        };
    }
    // The item's own reader belongs to the main thread.
    return [source = source_, info = movieInfo_, time](const IsCancelled&) {
        const platform::FileWatch watch;
        const std::unique_ptr<COwnReader> reader = COwnReader::ForSource(source);
        if (!reader || reader->Open(1) != noErr) return PreviewFrame();
        return MakeReaderPreviewFrame(*reader, info, reader->GetContainer() == FourCC("flv ") ? 0 : time);
    };
}

BackgroundTask<TCGImage>::Work KavelAsset::PreparePreviewImage(KavelFrameProc* frameProc) const {
    constexpr double kMaxWait = 5;  // seconds of the source
    const TCGImage made = previewTask_ ? TCGImage() : previewImage_;
    std::shared_ptr<PassingFrame> passing;
    // The other readers' pictures are key frames, which cost little.
    if (frameProc && !made && !HasReaderPictures() && previewTime_ >= 0 && previewTime_ <= kMaxWait) {
        passing = std::make_shared<PassingFrame>(previewTime_);
        *frameProc = std::bind_front(&PassingFrame::Offer, passing);
    }
    return [made, passing, make = PreparePreviewFrame(),
            shape = GetPreviewShape(*this)](const IsCancelled& isCancelled) {
        const TCGImage ready = passing ? passing->TakePicture(isCancelled) : made;
        return CropPreview(ready ? ready : make(isCancelled).picture, shape);
    };
}

double KavelAsset::GetPreviewTime() {
    MakePreviewIfNeeded();
    if (previewTime_ < 0 && streamIndex_)
        previewTime_ = double(streamIndex_->GetTimeAtOffset(previewOffset_)) / kTicksPerSecond;
    return std::max(0.0, previewTime_);
}

void KavelAsset::SetPreviewTime(double seconds) {
    seconds = std::max(0.0, std::min(seconds, movieInfo_.duration - 0.5));
    if (std::abs(previewTime_ - seconds) <= 0.1) return;
    previewTime_ = seconds;
    MakePreview();
}

TCGImage KavelAsset::GetPreviewImage(bool makeNow) {
    if (!previewImage_ && !makeNow) {
        RequestPreview();
        return previewImage_;
    }
    MakePreviewIfNeeded();
    return CropPreview(previewImage_, GetPreviewShape(*this));
}
