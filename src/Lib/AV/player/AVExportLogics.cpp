/*
 * Hands decoded frames to the export client as chunks. Video waits for a running clock in
 * WaitForFrameTime and is packed in DrawFrame, while audio does both in PushFrame. The end of the
 * stream travels as a chunk of its own that carries only a flag.
 */
#include "Lib/AV/player/AVExportLogics.h"

#include "Lib/AV/core/host/AVChunks.h"
#include "Lib/AV/video/AVImageBuffer.h"

namespace av {

bool AVVideoLogicExporter::WaitForFrameTime(const AVFrameVideo& frame, int64_t generation) {
    const TCounted<CTimeBase> clock = GetClock();
    if (!clock || !clock->WaitWhileStopped(generation)) return false;
    if (const auto synchronizer = GetSynchronizer()) synchronizer->NoteVideoTime(frame.GetPTS());
    return true;
}

void AVVideoLogicExporter::DrawFrame(const TCounted<AVFrameVideo>& frame, bool isRedraw) {
    // Redraws are left out, so that the client doesn't get the same picture twice.
    if (!client_ || isRedraw) return;
    AVImageBuffer& picture = *frame->GetImageBuffer();
    // The chunk carries the counted frame beside the bare pixel pointer, because the pixels belong
    // to that frame's image buffer.
    client_->ReceiveVideoChunk(std::make_unique<AVVideoExportChunk>(AVVideoExportChunk{
        .pts = frame->GetPTS(),
        .cts = frame->GetCTS(),
        .duration = frame->GetDuration(),
        .pictureInfo = picture.GetPictureInfo(),
        .topFieldFirst = frame->IsTopFieldFirst(),
        .pixels = picture.GetBaseAddress(),
        .rowBytes = picture.GetRowBytes(),
        .frameType = frame->GetType(),
        .frameFlags = frame->GetFlags(),
        .codingType = frame->GetPictureType(),
        .frame = frame,
    }));
}

void AVVideoLogicExporter::EndOfStream() {
    if (client_) {
        auto end = std::make_unique<AVVideoExportChunk>();
        end->endOfStream = true;
        // The client gets the end marker before the base class handles the end.
        client_->ReceiveVideoChunk(std::move(end));
    }
    AVVideoLogicPlayer::EndOfStream();
}

void AVAudioLogicExporter::PushFrame(const TCounted<AVFrameAudio>& frame) {
    const TCounted<CTimeBase> clock = GetClock();
    // The generation is read at the call, whereas video gets it from its caller. The client is
    // tested last, so audio without one still waits while the clock is stopped.
    if (!clock || !clock->WaitWhileStopped(clock->GetGeneration()) || !client_) return;
    client_->ReceiveAudioChunk(std::make_unique<AVAudioExportChunk>(AVAudioExportChunk{
        .pts = frame->GetPTS(),
        .cts = frame->GetCTS(),
        .sampleRate = frame->GetFormat().sampleRate,
        .channels = frame->GetFormat().outputChannels,
        .pcm = frame->GetPCM(),
        .frameType = frame->GetType(),
        .frameFlags = frame->GetFlags(),
        .frame = frame,
    }));
}

void AVAudioLogicExporter::Flush() {
    if (const TCounted<CTimeBase> clock = GetClock()) clock->NewGeneration();
}

}  // namespace av
