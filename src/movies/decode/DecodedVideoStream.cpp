#include "movies/decode/DecodedVideoStream.h"

#include "core/Status.h"
#include "media/bitstream/DVHeaders.h"
#include "media/bitstream/MPEG2VideoHeaders.h"
#include "movies/SharedTimes.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

/// A picture that would be seen for less than this isn't shown at all: clocks are rounded.
constexpr int64_t kLeastShown = kReaderTimeScale / 500;
/// After a seek only the clocks' rounding counts.
constexpr int64_t kRounding = kReaderTimeScale / 50'000;

}  // namespace

void DecodingOrderClock::Sent(int64_t decodingTime) {
    times_.insert(decodingTime);
    packets_.insert(decodingTime);
}

int64_t DecodingOrderClock::Shown(int64_t decodingTime, char pictureType) {
    // What stands before a reference picture in the stream has come out by now, or never will.
    if (pictureType != 'B') packets_.erase(packets_.begin(), packets_.lower_bound(decodingTime));
    while (times_.size() > std::max<size_t>(packets_.size(), 1)) times_.erase(times_.begin());
    if (const auto packet = packets_.find(decodingTime); packet != packets_.end()) packets_.erase(packet);
    return times_.empty() ? decodingTime : times_.extract(times_.begin()).value();
}

DecodedVideoStream::DecodedVideoStream(const PacketSource::Stream& stream, const ReaderOptions& options)
    : FrameStream(stream,
                  [options = options.decoder](const SampleAdapter& adapter, OSType format, OSStatus* status) {
                      return OpenVideoDecoder(adapter, format, options, status);
                  }),
      skims_(options.skims),
      usualStep_(std::llround(kReaderTimeScale / (stream.info.frameRate >= 1 ? stream.info.frameRate : 25))),
      spreader_(usualStep_) {}

void DecodedVideoStream::BeginSegment(const SourceSegment& segment) {
    latestEarly_ = INT64_MIN;
    inDecoder_.reset();
    if (segment.adapter != adapter_) pixelRatios_.clear();  // some films tell them at the start alone
    dvTimeCodes_ = {};
    FrameStream::BeginSegment(segment);
    const platform::CodecParameters& codec = adapter_->GetParameters();
    h264Numbers_.reset();
    if (codec.codec == "h264") h264Numbers_.emplace(codec.extradata);
}

/// Such a frame is decoded only when others refer to it.
bool DecodedVideoStream::IsUnwanted(int64_t time) {
    if (time == platform::kNoTime) return false;
    constexpr int64_t kAround = kReaderTimeScale / 5;
    if (skims_) return std::abs(time - window_.shown.start) > kAround;
    // Of the frames before what is shown only the last can still be on screen.
    if (usesClock_ || time + kLeastShown > GetShown().start) return false;
    latestEarly_ = std::max(latestEarly_, time);
    // Several may share its time.
    return time < latestEarly_ - kLeastShown;
}

/// True behind a lost key picture, with the next one.
bool DecodedVideoStream::FollowLostKey(platform::Packet& packet) {
    using Place = LostKeyPictures::Place;
    const Place place = lostKeys_.Add({.time = double(packet.dts) / kReaderTimeScale,
                                       .isKey = packet.key,
                                       .lacksKey = packet.lacksKey,
                                       .lacksReference = packet.damaged});
    packet.discard |= place == Place::kHidden;
    packet.damaged |= place == Place::kHidden || place == Place::kSpoiled;
    return place == Place::kBeginsAnew;
}

/// Behind a gap a decoder may take the new pictures for older ones and never deliver them. One that begins
/// with the key picture gives all but those that refer to what is missing.
void DecodedVideoStream::Send(const platform::Packet& fetched) {
    using Place = H264Numbers::Place;
    platform::Packet packet = fetched;
    // Where a film was split, the next recording begins with all that its pictures need.
    const bool beginsRecording = std::exchange(beginsRecording_, fetched.mayBeTorn) && packet.followsGap;
    const bool beginsAnew = FollowLostKey(packet) || beginsRecording;
    const Place place = h264Numbers_ ? h264Numbers_->Add(packet, beginsAnew)
                        : packet.key && (packet.followsGap || beginsAnew) ? Place::kBeginsPiece
                                                                          : Place::kGoesOn;
    if (place == Place::kRefersToOtherPiece) return;
    if (place == Place::kBeginsPiece) {
        Drain();
        restart_ = packet.pts;
    }
    FrameStream::Send(packet);
}

/// Decoders take the shapes of MPEG-1 and 2 literally. We know what encoders mean by them, and the preview
/// shows that.
void DecodedVideoStream::NoteShape(const platform::Packet& packet) {
    const std::string& codec = adapter_->GetParameters().codec;
    if (packet.position < 0 || (codec != "mpeg1video" && codec != "mpeg2video")) return;
    const double pixelRatio = ReadMPEG2PixelAspect(packet.Data());
    const auto behind = pixelRatios_.upper_bound(packet.position);
    if (pixelRatio > 0 && (behind == pixelRatios_.begin() || std::prev(behind)->second != pixelRatio))
        pixelRatios_.insert_or_assign(packet.position, pixelRatio);
}

void DecodedVideoStream::CorrectShape(platform::VideoFrame& frame) const {
    constexpr int32_t kUnit = 1 << 20;
    const auto behind = pixelRatios_.upper_bound(frame.position);
    if (behind != pixelRatios_.begin())
        frame.pixelAspect = {int32_t(std::lround(kUnit / std::prev(behind)->second)), kUnit};
}

void DecodedVideoStream::SendToDecoder(const platform::Packet& packet) {
    NoteShape(packet);
    if (packet.mayBeTorn) torn_ = packet.position;
    platform::Packet sent = packet;
    const bool isUntold = sent.pts == platform::kNoTime && sent.dts != platform::kNoTime;
    if (isUntold) sent.pts = sent.dts;
    constexpr int kEnough = 2;  // one may stand at a seam between recordings
    usesClock_ |= isUntold || misorderings_ >= kEnough;
    if (sent.pts != platform::kNoTime) clock_.Sent(sent.pts);
    sent.dts = platform::kNoTime;
    const int64_t time = sent.pts == platform::kNoTime ? lastTime_ : sent.pts;
    if (!inDecoder_) inDecoder_ = {time, time};
    inDecoder_->end = std::max(inDecoder_->end, time + usualStep_);
    // Smaller ones may say that the picture stays.
    constexpr size_t kLeastPicture = 100;
    const bool isUnwanted = IsUnwanted(sent.pts);
    if (sent.Size() >= kLeastPicture && !isUnwanted && time >= restart_) sent_.insert(time);
    if (adapter_->GetParameters().codec == "dvvideo") {
        if (!IsDVFrame(sent.Data())) return;
        const double missing = dvTimeCodes_.AddFrame(sent.Data(), double(time) / kReaderTimeScale);
        lossMeter_.AddCrowded(std::llround(missing * kReaderTimeScale));
    }
    if (sent.key) keys_.insert(time);
    // Where it skips pictures, FFmpeg loses count of those that a gradual refresh takes.
    const bool isRefreshed = h264Numbers_ && h264Numbers_->IsRefreshedGradually();
    decoder_->SetSkipsUnreferenced(isUnwanted && !isRefreshed);
    if (!DecodePacket(sent)) lossMeter_.AddDamage(*inDecoder_);
}

/// Some decoders pass over what they can't read without a word. Pictures come out in their order, so what was
/// sent for the time between two of them is lost.
void DecodedVideoStream::NoteUnanswered(int64_t time) {
    // Behind a cut between open groups some pictures refer to what was cut away, and others come out late.
    constexpr int64_t kAfterCut = kReaderTimeScale / 3;
    // The second field of a frame may have a packet of its own, half a step behind the first one's.
    const int64_t from = lastTime_ + usualStep_ * 5 / 8, to = std::max(time - usualStep_ / 2, from);
    const auto unanswered = std::distance(sent_.lower_bound(from), sent_.lower_bound(to));
    if (hasFrames_ && unanswered > 0 &&
        (unanswered * usualStep_ > kAfterCut || time - lastTime_ <= kReaderTimeScale))
        lossMeter_.AddDamage({lastTime_, time});
    sent_.erase(sent_.begin(), sent_.upper_bound(time));
}

/// What is damaged spoils all that refers to it, up to the next key picture. Before the first one, and around
/// cuts between open groups, pictures lack others that the file needn't have. But 'I' pictures need none.
/// Some streams have none of those and mend themselves bit by bit, from one entry point to the next.
void DecodedVideoStream::NoteSpoiled(const platform::VideoFrame& frame, int64_t time) {
    const auto passed = keys_.upper_bound(time);
    keysSinceDamage_ += std::distance(keys_.begin(), passed);
    keys_.erase(keys_.begin(), passed);
    if (frame.damaged) {
        lossMeter_.AddConcealed(time);
        keysSinceDamage_ = 0;
        const bool isOwnDamage = hasWholeKey_ || frame.pictureType == 'I';
        if (isOwnDamage && !spoiledSince_ && frame.pictureType != 'B') spoiledSince_ = time;
    } else if (frame.key || frame.pictureType == 'I' || keysSinceDamage_ > 1) {
        hasWholeKey_ = true;
        spoiledSince_.reset();
    }
    const ReaderTimeRange shown = GetShown();
    if (spoiledSince_ && time >= shown.start && time < shown.end)
        lossMeter_.AddSpoiled(*spoiledSince_, usualStep_);
}

/// Films that were copied out of AVI files may give their pictures the times of decoding as those of showing.
void DecodedVideoStream::WatchOrder(const platform::VideoFrame& frame, int64_t time) {
    if (lastType_ == 'B' && frame.pictureType != 'B')
        misorderings_ = time < lastTaken_ - GetSharedMoment(kReaderTimeScale) ? misorderings_ + 1 : 0;
    lastType_ = frame.pictureType;
    lastTaken_ = time;
}

void DecodedVideoStream::Drain() {
    FrameStream::Drain();
    spreader_.Finish();
    PlaceReady();
    if (!sent_.empty()) NoteUnanswered(*sent_.rbegin() + usualStep_);
}

void DecodedVideoStream::Flush() {
    FrameStream::Flush();
    clock_.Reset();
    usesClock_ = hasWholeKey_ = false;
    lastType_ = 0;
    lostKeys_.Restart();
    spoiledSince_.reset();
}

void DecodedVideoStream::Reset() {
    FrameStream::Reset();
    sent_.clear();
    keys_.clear();
    spreader_.Reset();
    early_.reset();
    shown_.reset();
    beginsRecording_ = false;
}

void DecodedVideoStream::Take(platform::VideoFrame frame) {
    CorrectShape(frame);
    int64_t time = frame.pts == platform::kNoTime ? lastTime_ + lastDuration_ : frame.pts;
    // It has to know what is still in the decoder when it turns out to be needed.
    const int64_t clockTime = clock_.Shown(time, frame.pictureType);
    if (usesClock_)
        time = clockTime;
    else
        WatchOrder(frame, time);
    spreader_.Add({std::move(frame), time});
    PlaceReady();
}

void DecodedVideoStream::PlaceReady() {
    for (TimedPicture& picture : spreader_.TakeReady()) Place(std::move(picture));
}

/// Sorts a decoded picture in: before what is shown, in it, or behind it.
void DecodedVideoStream::Place(TimedPicture picture) {
    const platform::VideoFrame& frame = picture.frame;
    const int64_t time = picture.time, step = time - lastTime_;
    MeasureFrame(picture);
    NoteSpoiled(frame, time);
    lastTime_ = time;
    lastDuration_ = frame.duration > 0 ? frame.duration : usualStep_;
    // It would stay up to the next recording's first key picture.
    if (frame.damaged && frame.position >= 0 && frame.position == torn_) return;

    const ReaderTimeRange shown = GetShown();
    const bool isSought = window_.shown.start > window_.pieceStart;
    const int64_t tolerance = isSought ? kRounding : kLeastShown;
    if (time + tolerance <= (skims_ ? segment_->shown.start : shown.start)) {
        early_ = std::move(picture);
        return;
    }
    if (early_ && time > shown.start + (isSought ? kRounding : GetLeastRest(time - early_->time)))
        TakeEarly();
    early_.reset();
    if (time + GetLeastRest(std::min(step, lastDuration_)) <= shown.end)
        Show({std::move(picture.frame), time - window_.removed});
}

/// Cuts lie a little beside the pictures' borders. What they leave of a picture would only flash up when it's
/// shorter than this.
int64_t DecodedVideoStream::GetLeastRest(int64_t length) const {
    return std::max(kLeastShown, std::min(length, usualStep_) * 2 / 5);
}

/// The frame's own duration won't do: before a hole it is as long as that.
void DecodedVideoStream::MeasureFrame(const TimedPicture& picture) {
    const int64_t time = picture.time, step = time - lastTime_;
    const bool isTwoStated = step > usualStep_ * 7 / 4 && step < usualStep_ * 9 / 4;
    if (hasFrames_ && !knowsStep_ && picture.frame.interlaced && isTwoStated) usualStep_ = step;
    NoteUnanswered(time);
    const int64_t rounding = usualStep_ * 3 / 4;
    if (hasFrames_ && std::abs(step) < GetSharedMoment(kReaderTimeScale)) lossMeter_.AddCrowded(usualStep_);
    const bool isUsual = step > usualStep_ / 4 && step <= usualStep_ + rounding;
    if (hasFrames_ && isUsual && !picture.isSqueezed) usualStep_ = step, knowsStep_ = true;
    hasFrames_ = true;
    if (inDecoder_) inDecoder_->start = std::min(time, inDecoder_->end);
    if (time < segment_->shown.end) lossMeter_.AddFrame({time, time + usualStep_}, rounding);
}

/// The picture that was already on screen when the shown part begins.
void DecodedVideoStream::TakeEarly() {
    if (!early_) return;
    // After a seek it keeps the time at which it really began.
    const int64_t start = std::max(segment_->shown.start, window_.pieceStart);
    early_->time = std::max(early_->time, start) - window_.removed;
    Show(*std::exchange(early_, std::nullopt));
}

void DecodedVideoStream::Show(TimedPicture picture) {
    if (shown_ && picture.time > shown_->time) {
        ReaderItem item;
        item.kind = ReaderItem::Kind::kPicture;
        item.time = shown_->time;
        item.duration = picture.time - shown_->time;
        item.picture = std::move(shown_->frame);
        Put(std::move(item));
    }
    shown_ = std::move(picture);
}

void DecodedVideoStream::Close() {
    if (!shown_) return;
    if (lastTime_ < window_.shown.end) lossMeter_.Hold(lastTime_ + lastDuration_);
    const int64_t end = GetShown().end - window_.removed;
    const int64_t length = std::min(lastDuration_, end - shown_->time);
    Show({{}, shown_->time + std::max<int64_t>(length, 1)});
    shown_.reset();
}
