#include "conversion/PreviewGenerator.h"

#include "conversion/KavelAsset.h"
#include "conversion/PreviewFrames.h"
#include "core/MediaTime.h"
#include "import/SourceOpening.h"
#include "import/atoms/PictureSize.h"

#include <algorithm>
#include <cmath>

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
    return RemoveLocked(item);
}

bool KavelAssetPreviewGenerator::RemoveLocked(KavelAsset* item) {
    return std::erase(urgent_, item) + std::erase(background_, item) > 0;
}

void KavelAssetPreviewGenerator::SetImmediateMode(bool on) {
    immediateMode_ = on;
    if (on)
        RemoveFromFirstList();
    else
        AddToFirstList();
}

void KavelAssetPreviewGenerator::Tick() {
    KavelAsset* item = nullptr;
    {
        std::lock_guard lock(mutex_);
        if (!urgent_.empty()) {
            item = urgent_.front();
            urgent_.pop_front();
        } else if (!background_.empty()) {
            if (countdown_ == 0) return;
            --countdown_;
            item = background_.front();
            background_.pop_front();
        }
    }
    if (!item) return RemoveFromFirstList();
    item->MakePreview();
    Broadcast(kPreviewMade, item);
}

// ---- The item's own part ----

void KavelAsset::RequestPreview() {
    if (previewPending_ || previewMade_ || previewFailed_) return;
    previewPending_ = true;
    KavelAssetPreviewGenerator& generator = KavelAssetPreviewGenerator::GetInstance();
    generator.AddUrgent(this);
    if (generator.IsImmediate())
        generator.Tick();
    else
        generator.AddToFirstList();
}

void KavelAsset::MakePreviewIfNeeded() {
    if (previewPending_ || previewMade_) return;
    previewPending_ = true;
    MakePreview();
}

void KavelAsset::MakePreview() {
    try {
        PreviewFrame frame;
        if (IsMPEGAnalysed()) {
            frame = MakeMPEGPreviewFrame(source_, mpegInfo_, fileRanges_, previewTime_);
            previewOffset_ = frame.position;
        } else if (movie_) {
            // Halves keep the pictures of large movies small.
            int32_t width = movieInfo_.video.width, height = movieInfo_.video.height;
            while (width > 960 && height > 576) width /= 2, height /= 2;
            frame.time = int64_t(previewTime_ * kTicksPerSecond);
            const FittedSize size = FitPictureSize(movieInfo_.video, 0, width, height);
            frame.picture = CopyMoviePosterImage(*movie_, frame.time, size.width, size.height);
        } else if (reader_) {
            const bool fromStart = reader_->GetContainer() == FourCC("flv ");
            frame = MakeReaderPreviewFrame(*reader_, movieInfo_,
                                           fromStart ? 0 : int64_t(previewTime_ * kTicksPerSecond));
        }
        previewFailed_ = !frame.picture;
        if (frame.picture) {
            previewImage_ = frame.picture;
            if (!IsMPEGAnalysed()) previewTime_ = double(frame.time) / kTicksPerSecond;
        }
    } catch (const std::exception&) {
        previewFailed_ = true;  // the row keeps the picture it had
    }
    previewMade_ = !previewFailed_;
    previewPending_ = false;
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
    if (!previewImage_) return previewImage_;

    const platform::Image& whole = previewImage_.image;
    const double width = whole.GetWidth(), height = whole.GetHeight();
    // A custom preset may say what shape the source really has.
    const KavelParams& params = settings_.params;
    const double forced = params.presetKind == kCustomPreset ? params.sourceAspect : 0;
    const double ratio = forced > 0                ? forced * width / height
                         : previewImage_.scale > 0 ? previewImage_.scale
                                                   : 1;
    const double shape = height / width * ratio;
    const double target = wide_ && customAspect_ > 0 ? customAspect_ : params.aspectRatio;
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
