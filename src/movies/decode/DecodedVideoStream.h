// Packets of pictures become pictures with the time for which each is shown.
#pragma once

#include "media/bitstream/DVTimeCodes.h"
#include "media/bitstream/H264Numbers.h"
#include "media/mpeg/splitting/LostKeyPictures.h"
#include "movies/decode/FrameStream.h"
#include "movies/decode/PictureSpreader.h"

#include <map>
#include <optional>
#include <set>

/// Gives pictures their times when packets only know when they are decoded: as many pictures come out as
/// packets went in, so the earliest time that is left belongs to the picture that comes out first.
class DecodingOrderClock {
public:
    void Sent(int64_t decodingTime);
    /// The time to show a picture at whose packet had this decoding time.
    int64_t Shown(int64_t decodingTime, char pictureType);
    void Reset() { times_.clear(), packets_.clear(); }

private:
    std::multiset<int64_t> times_, packets_;
};

class DecodedVideoStream : public FrameStream<platform::VideoDecoder, platform::VideoFrame> {
public:
    DecodedVideoStream(const PacketSource::Stream& stream, const ReaderOptions& options);

    void Close() override;
    void Reset() override;

protected:
    void BeginSegment(const SourceSegment& segment) override;
    void Send(const platform::Packet& packet) override;
    void SendToDecoder(const platform::Packet& packet) override;
    void Take(platform::VideoFrame frame) override;
    void Drain() override;
    void Flush() override;
    void EndSegment() override { TakeEarly(), spreader_.Reset(); }

private:
    bool FollowLostKey(platform::Packet& packet);
    void NoteShape(const platform::Packet& packet);
    void CorrectShape(platform::VideoFrame& frame) const;
    bool IsUnwanted(int64_t time);
    void PlaceReady();
    void Place(TimedPicture picture);
    int64_t GetLeastRest(int64_t length) const;
    void MeasureFrame(const TimedPicture& picture);
    void NoteUnanswered(int64_t time);
    void WatchOrder(const platform::VideoFrame& frame, int64_t time);
    void NoteSpoiled(const platform::VideoFrame& frame, int64_t time);
    void TakeEarly();
    void Show(TimedPicture picture);

    const bool skims_;
    DecodingOrderClock clock_;
    bool usesClock_ = false;
    char lastType_ = 0;      // of the picture that came out last
    int64_t lastTaken_ = 0;  // its time as the file tells it
    int misorderings_ = 0;   // in a row: B pictures that are said to be later than the next other one
    bool hasWholeKey_ = false;
    std::optional<int64_t> spoiledSince_;  // the pictures that the next ones refer to
    std::set<int64_t> keys_;               // the times of key packets whose pictures haven't come out yet
    std::ptrdiff_t keysSinceDamage_ = 0;

    int64_t latestEarly_ = INT64_MIN;    // of the packets that were sent from before what is shown
    std::optional<TimedPicture> early_;  // the last one from before what is shown: it may stay on screen
    std::optional<TimedPicture> shown_;  // in the reader's time; lasts until the next one comes
    int64_t lastTime_ = 0, lastDuration_ = kReaderTimeScale / 25;
    int64_t usualStep_;  // from frame to frame; at first what the film states, which may be that of fields
    bool knowsStep_ = false;
    PictureSpreader spreader_;
    std::optional<H264Numbers> h264Numbers_;
    LostKeyPictures lostKeys_;
    int64_t restart_ = INT64_MIN;   // the time of the key picture with which the decoder began anew
    bool beginsRecording_ = false;  // the next packet
    int64_t torn_ = -1;             // where a picture lies that a recording may have ended within
    std::multiset<int64_t> sent_;   // when the pictures are shown that haven't come out yet
    /// From the last frame that came out to the latest that went in.
    std::optional<ReaderTimeRange> inDecoder_;
    DVTimeCodes dvTimeCodes_;
    std::map<int64_t, double> pixelRatios_;  // of MPEG-1 and 2: by the place in the file from which they hold
};
