/*
 * Passes decoded audio to the current logic and then to the chunk client, noting format, layout
 * and first time stamp on the way. The mutex guards just the fields: references are copied under
 * it and called after it is released, so a logic that waits for room blocks neither a reset nor a
 * status query. A count of resets tells a frame that waited across one from a current frame.
 */
#include "Lib/AV/audio/AVAudioDisplay.h"

#include "Lib/AV/audio/decode/PCMDecoder.h"
#include "Lib/AV/codecs/CodecRegistry.h"
#include "Lib/AV/core/host/AVChunks.h"
#include "Lib/AV/core/host/AVPlayerStatus.h"

#include <ostream>
#include <utility>

namespace av {

void AVAudioDisplay::SetLogic(TCounted<AVAudioLogic> logic) {
    if (!logic) logic = noLogic_;
    std::unique_lock lock(mutex_);
    // The old logic is kept until the function ends, so that if this was its last reference, its
    // destructor runs after the unlock.
    const TCounted<AVAudioLogic> old = std::exchange(logic_, logic);
    const double volume = volume_;
    lock.unlock();
    logic->SetVolume(float(volume));
}

TCounted<AVAudioLogic> AVAudioDisplay::GetLogic() const {
    const std::lock_guard lock(mutex_);
    return logic_;
}

void AVAudioDisplay::SetSynchronizer(TCounted<AVSynchronizer> synchronizer) {
    const std::lock_guard lock(mutex_);
    synchronizer_.swap(synchronizer);
}

void AVAudioDisplay::SetChunkClient(std::shared_ptr<AVChunkClient> client) {
    const std::lock_guard lock(mutex_);
    chunkClient_.swap(client);
}

void AVAudioDisplay::DeliverChunk(const AVDecodedAudioChunk& chunk) {
    std::unique_lock lock(mutex_);
    const std::shared_ptr<AVChunkClient> client = chunkClient_;
    lock.unlock();
    if (client) client->ReceiveChunk(chunk);
}

void AVAudioDisplay::PushFrame(const TCounted<AVFrameAudio>& frame) {
    // The count is taken before the push, which may wait. If it was 4 and a reset makes it 5
    // meanwhile, Announce ignores the frame, and the next one still counts as the first.
    const int64_t resetCount = NoteFormat(*frame);
    GetLogic()->PushFrame(frame);
    Announce(*frame, resetCount);
    DeliverChunk({.frame = frame});
}

int64_t AVAudioDisplay::NoteFormat(const AVFrameAudio& frame) {
    const std::lock_guard lock(mutex_);
    codecID_ = frame.GetCodecId();
    format_ = IsImplicitSBREnabled() ? WithImplicitSBR(frame.GetFormat()) : frame.GetFormat();
    return resetCount_;
}

void AVAudioDisplay::Announce(const AVFrameAudio& frame, int64_t resetCount) {
    const AVAudioLayout layout = frame.GetOutputInfo();
    std::unique_lock lock(mutex_);
    if (resetCount != resetCount_) return;  // it waited for room, and is from before a seek
    const TCounted<AVSynchronizer> synchronizer = firstPTS_ == 0 ? synchronizer_ : nullptr;
    if (firstPTS_ == 0) firstPTS_ = frame.GetPTS();
    // After a reset the old value is empty and differs from any layout, so the first frame reports
    // its layout even if nothing changed.
    const bool isNewLayout = std::exchange(layout_, layout) != layout;
    lock.unlock();
    if (synchronizer && !synchronizer->WouldSkipPictures(frame.GetPTS()))
        synchronizer->NoteAudioTime(frame.GetPTS());
    if (isNewLayout) owner_.NoteAudioLayout(layout);
}

void AVAudioDisplay::Reset() {
    {
        // The count must change before the flush, which wakes a waiting producer: that one then
        // finds its count outdated.
        const std::lock_guard lock(mutex_);
        ++resetCount_;
        firstPTS_ = 0;
        layout_.reset();
    }
    Flush();
}

void AVAudioDisplay::SetVolume(double volume) {
    {
        // Stored as well as passed on, so that a logic set later starts with it.
        const std::lock_guard lock(mutex_);
        volume_ = volume;
    }
    GetLogic()->SetVolume(float(volume));
}

void AVAudioDisplay::GetStatus(AVPlayerStatus& status) const {
    const std::lock_guard lock(mutex_);
    status.audioCodec = codecID_;
    status.audioChannels = format_.sourceChannels;
    status.sampleRate = format_.sampleRate;
    // The bracket is a whole 125, so a bit rate of 448 gives 56,000.
    status.audioDataRate = format_.bitRate * (1000 / 8);
}

int64_t AVAudioDisplay::AdjustTime(int64_t time, int64_t referencePTS) const {
    const TCounted<AVAudioLogic> logic = GetLogic();
    return logic == noLogic_ ? -1 : logic->AdjustTime(time, referencePTS);
}

void AVAudioDisplay::Dump(std::ostream& out) const {
    out << "AVAudioDisplay " << this << "\n";
    GetLogic()->Dump(out);
}

}  // namespace av
