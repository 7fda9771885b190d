/*
 * Drives a decoder adapter from a frame source and passes its pictures to the emitter. DecodeStep
 * pulls frames until the source has no more for this run, and the adapter answers through
 * CommitPicture, during the same call or a later one. There the size that was really decoded is
 * noted, the crop brought up to date, and the pixels copied into a buffer of the emitter's. Status
 * is published both when frames go in and when pictures come out, from one shared status_.
 */
#include "Lib/AV/video/decoder/AV3rdPartyVideoProcessor.h"

#include "Lib/AV/video/decoder/AVVideoEmitter.h"
#include "core/Errors.h"

#include <utility>

namespace av {
namespace {

/// Blending will do for pictures that go by. One that may stay on screen must not show two moments at once.
AVVideoSettings ChooseDeinterlacing(const AVFrameVideo& frame, AVVideoSettings settings) {
    if (frame.GetSeekRole() == AVSeekRole::Candidate)
        for (int32_t* kind : {&settings.smallKind, &settings.largeKind})
            if (*kind == kDeinterlaceByBlend) *kind = kDeinterlaceByWeave;
    return settings;
}

MDPictureInfo DescribeTiming(const AVFrameVideo& frame) {
    return {
        .structure = kMDFrame,
        .codingType = frame.GetPictureType() <= kPictureB ? frame.GetPictureType() : 0,
        .topFieldFirst = frame.IsTopFieldFirst(),
        .progressiveFrame = !frame.IsInterlaced(),
        .validity = kMDAllValid,
    };
}

}  // namespace

void AV3rdPartyVideoProcessor::Setup(AVFrameSource& source, AVVideoEmitter& emitter, bool) {
    source_ = &source;
    emitter_ = &emitter;
    AttachOverscanController();
}

void AV3rdPartyVideoProcessor::DecodeStep() {
    while (source_->GetBuffer().data) {
        // The buffer's bytes aren't read here: the frame comes by way of SetFrameRack. Taking it
        // out of frame_ keeps it from being decoded twice.
        const TCounted<AVFrameVideo> frame = std::exchange(frame_, nullptr);
        // Has to precede the decoding, or pictures held from before the reset would mix with the
        // new frames.
        CloseAfterReset();
        if (frame && frame->GetType() == type_ && !emitter_->IsOvertaken(*frame)) Decode(frame);
    }
    CloseAfterReset();
    // What follows comes from elsewhere in the stream, and must not overtake the end of this run.
    if (options_.isReverse || source_->IsAtGap()) adapter_->Drain(*this);
}

void AV3rdPartyVideoProcessor::EndStream() {
    CloseAfterReset();
    // Errors are caught here so that the end marker still goes out when draining fails.
    CatchAndReport("video decoder", [&] { adapter_->Drain(*this); });
    emitter_->EmitEndMarker();
}

void AV3rdPartyVideoProcessor::CloseAfterReset() {
    const int64_t seed = source_->GetResetSeed();
    // The exchange stores the new seed as it compares, so one reset closes the adapter once.
    if (std::exchange(resetSeed_, seed) != seed) adapter_->Close();
}

void AV3rdPartyVideoProcessor::Decode(const TCounted<AVFrameVideo>& frame) {
    TakeOptions();
    // Until a picture has come, the frame's own geometry has to do; CommitPicture replaces it with
    // the decoder's.
    if (status_.picture.width == 0) NoteFormat(*frame, frame->GetGeometry());
    adapter_->SetDecodeMode(frame->GetPictureTag());
    const OSStatus status = CatchStatus("video decoder", [&] { adapter_->Decode(frame, *this); });
    // A throw from the adapter ends up as a status here, so a bad frame marks the stream
    // unsupported without ending the loop.
    status_.isSupported = status == noErr && adapter_->IsAvailable();
    PublishStatus(status_);
}

void AV3rdPartyVideoProcessor::CommitPicture(const Picture& picture, const TCounted<AVFrameVideo>& frame) {
    // Asked again, since the decoder may have held the picture back while playback moved on.
    if (emitter_->IsOvertaken(*frame)) return;
    // The size is the decoder's: a damaged header may claim more than it has written.
    const double pixelRatio = frame->GetGeometry().pixelRatio;
    const AVVideoGeometry geometry = {picture.width, picture.height, pixelRatio > 0 ? pixelRatio : 1};
    NoteFormat(*frame, geometry);
    // Stands between NoteFormat, whose result GetOverscanInfo hands out, and MakePictureInfo,
    // which reads crop_.
    overscan_.Evaluate();
    overscan_.StepCrop();

    AVPictureInfo info = MakePictureInfo(geometry, crop_);
    info.isCropValid = info.rowLengthTo32 = true;
    if (frame->IsInterlaced()) info.outputMode = ChooseDeinterlacing(*frame, options_.settings);
    const TCounted<AVImageBuffer> buffer = emitter_->AllocatePicture(info);
    if (!buffer) return;

    // A frame that is passed over still gets its buffer and its PictureDone, but the work on
    // pixels is saved.
    if (!frame->IsPassedOver()) {
        const int32_t mode = GetDeinterlaceMode(info.outputMode, info.width, info.height);
        // The weave sorts out the fields' chroma rows itself.
        const bool byFields = frame->IsInterlaced() && mode != kDeinterlaceByWeave;
        if (picture.format == kPicturePlanar420)
            AV3rdPartyDecoderAdapter::CopyPlanarPicture(picture, byFields, *buffer);
        else
            AV3rdPartyDecoderAdapter::CopyPackedPicture(picture, *buffer);
        // Blending works in place, so the copy has to be complete by now.
        if (mode == kDeinterlaceByBlend || mode == kDeinterlaceByCheapBlend) buffer->BlendFields();
    }
    emitter_->PictureDone(buffer, DescribeTiming(*frame), frame);
}

void AV3rdPartyVideoProcessor::NoteFormat(const AVFrameVideo& frame, const AVVideoGeometry& geometry) {
    status_.picture = DescribePicture(geometry, frame.GetFrameRate(), frame.GetCodecId());
    status_.picture.forbidsOverscan = frame.ForbidsOverscan();
    status_.frameRate = frame.GetFrameRate();
    status_.isInterlaced = frame.IsInterlaced();
    PublishStatus(status_);
}

bool AV3rdPartyVideoProcessor::GetOverscanInfo(MDOverscanInfo& info) {
    info = status_.picture;
    return info.width > 0 && info.height > 0;
}

}  // namespace av
