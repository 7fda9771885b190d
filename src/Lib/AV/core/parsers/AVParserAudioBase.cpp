/*
 * Finds audio frames in the byte stream and times them. CutFrames tries a header at the current
 * offset, CheckFrame confirms it, and EmitFrame cuts the frame. A frame then passes through two
 * queues: untimed, until a PTS is known, and waiting, until the distance from PTS to CTS is known
 * or the wait has been too long. DeliverWaiting adds that distance and sends the frames off. Most
 * of this lives in state_, which a reset clears; the end time and the sums for the bit rate
 * outlast it.
 */
#include "Lib/AV/core/parsers/AVParserAudioBase.h"

#include "Lib/AV/core/clock/AVSynchronizer.h"
#include "core/MediaTime.h"

#include <cmath>
#include <utility>

namespace av {
namespace {

constexpr size_t kAudioCapacity = 256 * 1024;
constexpr size_t kMaxUntimed = 256;
constexpr double kMaxWaitForStamp = 3 * kTicksPerSecond;
constexpr int64_t kMaxWaitForVideo = 2 * kTicksPerSecond;
constexpr int64_t kUntrustedAfterJump = 10 * kTicksPerSecond;

/// The two codings of AC-3 take turns in one stream.
bool AreAlike(AVFrameType type, const AVAudioFormatInfo& a, const AVAudioFormatInfo& b) {
    return type == kFrameAC3 || AVAudioFormatInfo::SameFormat(a, b);
}

}  // namespace

AVParserAudioBase::AVParserAudioBase(const AVStreamFormatRow& format, const AVParserParams& params)
    : AVParser(params, kAudioCapacity),
      audioIndex_(format.audioIndex),
      frameType_(format.frameType),
      start_(params.audioEnd) {}

void AVParserAudioBase::SetPresentationMode(int32_t streamKinds) {
    followsVideo_ = streamKinds & kKindVideo;
}

void AVParserAudioBase::CutFrames(bool isAtEnd) {
    // CheckFrame has told how many bytes it needs, so the header isn't parsed again for each
    // packet in between.
    if (!isAtEnd && GetBuffered().size() < state_.bytesNeeded) return;
    state_.bytesNeeded = 0;
    while (GetBuffered().size() >= kLookAhead) {
        AVAudioFormatInfo format;
        const Header header = CheckFrame(GetBuffered(), isAtEnd, format);
        // At the end an incomplete frame in a synced stream is a torn rest. Out of sync its header
        // may be mere chance, so the search goes on behind it for a whole frame.
        if (header == Header::kIncomplete && (!isAtEnd || state_.isSynced)) return;
        if (header == Header::kValid) {
            const std::optional<AVAudioFormatInfo> last = std::exchange(state_.lastFormat, format);
            if (last && !AreAlike(frameType_, *last, format)) {
                // Another stream begins: it is found and timed anew, from the next time stamp.
                DeliverWaiting();
                // This drops the buffer with the frame just found and clears lastFormat, so the
                // next header isn't compared with the old stream.
                return Reset();
            }
            state_.isSynced = true;
            EmitFrame(format);
        } else {
            state_.isSynced = false;
            Consume(1);
        }
    }
}

AVParserAudioBase::Header AVParserAudioBase::CheckFrame(std::span<const uint8_t> bytes, bool isAtEnd,
                                                        AVAudioFormatInfo& format) {
    if (const Header header = ParseHeader(bytes, format); header != Header::kValid) return header;
    // The size moves the buffer on and the rate is a divisor: neither may be zero.
    if (format.frameSize <= 0 || format.sampleRate <= 0 || format.samplesPerFrame <= 0)
        return Header::kInvalid;

    const auto size = size_t(format.frameSize);
    // A frame of 400 bytes waits for 408, so that the header behind it can be seen. At the end 400
    // are enough.
    if (bytes.size() < size + kLookAhead) {
        state_.bytesNeeded = size + kLookAhead;
        return isAtEnd && bytes.size() >= size ? Header::kValid : Header::kIncomplete;
    }
    // A gap right at the frame's first byte doesn't count, since what is missing there lies before
    // the frame.
    if (state_.isSynced && !FindGap(GetOffset(), GetOffset() + format.frameSize)) return Header::kValid;

    // Sync words also occur by chance, and a frame may lack packets: a whole one has another one of its kind
    // behind it.
    AVAudioFormatInfo next;
    const Header following = ParseHeader(bytes.subspan(size), next);
    if (following == Header::kIncomplete) return isAtEnd ? Header::kValid : following;
    const bool isOfItsKind = following == Header::kValid && next.sampleRate == format.sampleRate &&
                             AreAlike(frameType_, format, next);
    return isOfItsKind ? Header::kValid : Header::kInvalid;
}

void AVParserAudioBase::EmitFrame(AVAudioFormatInfo format) {
    // 1152 samples at 48000 Hz last 24 ms, expressed in ticks.
    const double duration = double(format.samplesPerFrame) * kTicksPerSecond / format.sampleRate;
    // The widened bounds include a gap right behind the last frame and one right before this
    // frame. If 1000 bytes lie between them and frames have 400, 2.5 is rounded up and the time
    // moves on by three frames.
    if (const auto gap = FindGap(state_.frameEnd - 1, GetOffset() + 1); gap && state_.pts) {
        // The packets that are there tell how many frames were lost. What was stamped before went with them.
        *state_.pts += std::ceil(double(GetOffset() - state_.frameEnd) / format.frameSize) * duration;
        timeStamps_.Take(*gap - 1);
    }
    const std::optional<int64_t> stamp = timeStamps_.Take(GetOffset());
    if (stamp) {
        TakePacketTime(*stamp, duration);
        tracker_.NoteAudioTime(*stamp, GetIndexTime(GetOffset()));
    }
    // A real time has come, so the end of the former audio is no longer needed.
    if (state_.pts) start_.reset();
    // Behind a seek the first frames may belong to a packet that began before.
    if (!state_.pts && !BeginsUntimed()) return Consume(size_t(format.frameSize));
    if (state_.pts && (stamp || !state_.ctsOffset)) UpdateCTS(GetIndexTime(GetOffset()), duration);

    const auto frame = MakeCounted<AVFrameAudio>(frameType_);
    frame->SetIndexTime(GetIndexTime(GetOffset()));
    CutPayload(*frame, size_t(format.frameSize));
    state_.frameEnd = GetOffset();
    if (GetBitRateStep() > 0) format.bitRate = EstimateBitRate(format);
    frame->SetFormat(format);
    if (state_.untimed.size() == kMaxUntimed) state_.untimed.erase(state_.untimed.begin());
    state_.untimed.push_back(frame);
    // The list includes the current frame: with four in it, this one lies three durations behind
    // the first.
    const double untimedBefore = duration * double(state_.untimed.size() - 1);
    // After three seconds without a time stamp the first frame is placed where the former audio
    // ended. The sum is the current frame's time, from which the same amount is taken off again
    // below.
    if (!state_.pts && start_ && untimedBefore > kMaxWaitForStamp) state_.pts = *start_ + untimedBefore;
    if (!state_.pts) return;
    // Those before the first time stamp get their times from it, backwards.
    *state_.pts -= untimedBefore;
    // The CTS stays 0 until DeliverWaiting sets it. After the loop pts is the time of the next
    // frame.
    for (const TCounted<AVFrameAudio>& timed : std::exchange(state_.untimed, {})) {
        timed->SetTimes(std::llround(*state_.pts), 0, format.frameDuration);
        *state_.pts += duration;
        state_.waiting.push_back(timed);
    }
    end_ = state_.pts;
    const bool hasWaitedLongEnough =
        std::abs(frame->GetPTS() - state_.waiting[0]->GetPTS()) > kMaxWaitForVideo;
    if (state_.ctsOffset || hasWaitedLongEnough) DeliverWaiting();
}

void AVParserAudioBase::TakePacketTime(int64_t stamp, double duration) {
    const bool isExact = GetLastPacketFlags() & AVFeedPacket::kExactPTS;
    // Small deviations are ignored, so that times advance evenly by whole durations. With frames
    // of 24 ms a stamp 10 ms off changes nothing, and one 13 ms off is taken over. Exact stamps
    // are taken as they are.
    if (isExact || !state_.pts || std::abs(*state_.pts - double(stamp)) > duration / 2) state_.pts = stamp;
    // Frames before this limit are delivered with their times marked as not valid. The last stamp
    // is 0 after a reset, so a first stamp beyond two durations counts as a leap too.
    if (double(stamp - state_.lastStamp) > 2 * duration) state_.untrustedUntil = stamp + kUntrustedAfterJump;
    state_.lastStamp = stamp;
}

void AVParserAudioBase::UpdateCTS(int64_t indexTime, double duration) {
    const int64_t pts = std::llround(*state_.pts);
    int64_t offset = indexTime - pts;
    double tolerance = kTicksPerSecond;
    if (followsVideo_) {
        // Without an offset the frames stay in the waiting queue.
        if (!tracker_.HasBaseTime()) return;
        const bool isNearVideo = tracker_.IsPlausibleStep(pts - tracker_.GetLastTime());
        // With a base time of 5000 and a last video time of 90000, a nearby PTS of 90300 gets the
        // video's offset of -85000 and so a CTS of 5300. Far from the video, the frame itself is
        // put at 5000.
        offset = tracker_.GetBaseTime() - (isNearVideo ? tracker_.GetLastTime() : pts);
        tolerance = duration;
    } else if (std::exchange(state_.lastIndexTime, indexTime) >= indexTime && state_.ctsOffset) {
        return;
    }
    if (!state_.ctsOffset || double(std::abs(*state_.ctsOffset - offset)) > tolerance)
        state_.ctsOffset = offset;
}

void AVParserAudioBase::DeliverWaiting() {
    for (TCounted<AVFrame>& frame : std::exchange(state_.waiting, {})) {
        // No offset came in time: the first frame's index time serves as its CTS, and the frames
        // behind it keep the same distance.
        if (!state_.ctsOffset) state_.ctsOffset = frame->GetIndexTime() - frame->GetPTS();
        frame->SetTimes(frame->GetPTS(), frame->GetPTS() + *state_.ctsOffset, frame->GetDuration());
        frame->SetTimesValid(frame->GetPTS() >= state_.untrustedUntil);
        Deliver(std::move(frame));
    }
}

// The kind of ending makes no difference here: whole frames are cut, and a torn rest is left for
// the reset.
void AVParserAudioBase::Finish(Ending) {
    CutFrames(true);
    DeliverWaiting();
}

int32_t AVParserAudioBase::EstimateBitRate(const AVAudioFormatInfo& format) {
    if (format.sourceChannels != sums_.channels || format.sampleRate != sums_.sampleRate) {
        sums_ = {format.sourceChannels, format.sampleRate};
    }
    sums_.bytes += format.frameSize;
    sums_.samples += format.samplesPerFrame;
    // The mean since the channels or the rate last changed. Frames of 2000 bytes with 1536 samples
    // at 48000 Hz make 500 kbit/s; in steps of 32 that is rounded to 512. The result is at least
    // one step.
    const double kilobits = sums_.bytes * 8 * format.sampleRate / sums_.samples / 1000;
    return std::max(1, int32_t(kilobits / GetBitRateStep() + 0.5)) * GetBitRateStep();
}

}  // namespace av
