#include "movies/decode/LossJudge.h"

#include <algorithm>
#include <utility>

namespace {

/// Streams begin and end with a few frames that refer to what was cut away before the file was made.
int64_t GetTolerance(int64_t duration) {
    return std::min(kReaderTimeScale / 5, duration / 4);
}

class LossJudge {
public:
    LossJudge(const SourceDamage& damage, const std::vector<DecodedStream*>& streams, int64_t readEnd)
        : damage_(damage), readEnd_(readEnd) {
        for (DecodedStream* stream : streams) {
            if (stream->GetKind() == StreamKind::Subtitle) continue;
            if (stream->GetKind() == StreamKind::Audio && damage.mayLackAudio && !stream->HasFrames())
                continue;
            streams_.push_back(stream);
            end_ = std::max(end_, GetEnd(*stream));
        }
        readsEnd_ = readEnd - end_ > GetTolerance(end_);
        breaksOff_ = readsEnd_ && BreaksOff();
    }

    ReaderLoss Judge() const {
        ReaderLoss loss{.breakTime = breaksOff_ && damage_.statedEnd == 0 ? end_ : 0,
                        .gapTime = damage_.gapTime,
                        .pauseTime = damage_.pauseTime,
                        .lacksSubtitles = damage_.lacksSubtitles};
        for (DecodedStream* stream : streams_) {
            if (stream->GetKind() == StreamKind::Video)
                loss.video = Measure(*stream);
            else if (stream->IsUndecodable())
                loss.isAudioUndecodable = true;
            else
                loss.audio = Measure(*stream);
        }
        return loss;
    }

private:
    static int64_t GetEnd(const DecodedStream& stream) { return stream.GetLossMeter().GetEnd(); }

    /// Tags and empty space may follow a film. What was never written in there has cut its last frame.
    bool BreaksOff() const {
        return damage_.breaksOff ||
               (damage_.hasTail && std::ranges::any_of(streams_, &DecodedStream::EndsInDamage));
    }

    /// Healthy films may hold more of one stream than of the other, but then its last frame is whole.
    bool IsCutShort(DecodedStream& stream) const {
        constexpr int64_t kLongEnd = 2 * kReaderTimeScale;
        if (breaksOff_ && !stream.HasFrames()) return true;
        if (!readsEnd_ || end_ - GetEnd(stream) <= kLongEnd) return false;
        return stream.GetKind() == StreamKind::Audio ? stream.EndsInGarbage()
                                                     : damage_.lacksLengths && stream.EndsInDamage();
    }

    /// Where the frames should have ended; 0 when they may end anywhere.
    int64_t FindStatedEnd(DecodedStream& stream) const {
        // One stream may end long before the other.
        const int64_t end = breaksOff_ ? GetEnd(stream) : end_;
        const int64_t statedEnd = std::min(damage_.statedEnd - damage_.pauseTime, readEnd_);
        if (readsEnd_ && statedEnd - end > GetTolerance(statedEnd)) return statedEnd;
        return IsCutShort(stream) ? end_ : 0;
    }

    bool FollowsTornPicture(const ReaderTimeRange& leap) const {
        return std::ranges::any_of(streams_, [&](const DecodedStream* stream) {
            return stream->GetKind() == StreamKind::Video &&
                   stream->GetLossMeter().HasDamage({leap.start - SourceDamage::kReordering, leap.start});
        });
    }

    /// Holes are told by the times of the video's packets. Those are in the order of decoding, and the audio
    /// that lay between them may be of another moment.
    std::vector<ReaderTimeRange> FindHoles(StreamKind kind) const {
        const int64_t margin = kind == StreamKind::Video ? kReaderTimeScale / 4 : kReaderTimeScale * 3 / 2;
        std::vector<ReaderTimeRange> holes = damage_.holes;
        std::ranges::copy_if(damage_.leaps, std::back_inserter(holes),
                             [this](const ReaderTimeRange& leap) { return FollowsTornPicture(leap); });
        for (ReaderTimeRange& hole : holes) hole.start -= margin;
        return holes;
    }

    bool IsLoss(const SourceDamage::Gap& gap) const {
        return gap.isLoss || std::ranges::any_of(streams_, [&](const DecodedStream* other) {
                   return other->GetKind() != gap.kind && other->GetLossMeter().GoesOn(gap.range);
               });
    }

    /// For these frames a clock that stands still, or nearly so, has left no room. Audio only seems to have
    /// none where its timestamps come in bursts, as in ASF, or begin again, as in Ogg films that were cut or
    /// joined.
    static int64_t GetCrowdedOut(const DecodedStream& stream, int64_t statedTime) {
        const int64_t time = stream.GetLossMeter().GetCrowdedTime();
        const int64_t tolerated = stream.GetKind() == StreamKind::Audio ? 4 * statedTime : 0;
        return time >= kReaderTimeScale && time > tolerated ? time : 0;
    }

    int64_t GetClosedTime(const LossMeter& meter) const {
        int64_t time = 0;
        for (const SourceDamage::Seam& seam : damage_.seams)
            if (seam.isLoss || meter.HasDamage(seam.range)) time += seam.missingTime;
        return std::max(time, damage_.closedTime);
    }

    StreamLoss Measure(DecodedStream& stream) const {
        constexpr int64_t kBrief = kReaderTimeScale / 2, kMany = kReaderTimeScale;
        std::vector<ReaderTimeRange> places = FindHoles(stream.GetKind()), briefPlaces, edits;
        for (const SourceDamage::Gap& gap : damage_.gaps) {
            const bool isCutAway = gap.range.start > readEnd_ - SourceDamage::kShortHole;
            if (gap.kind != stream.GetKind() || isCutAway) continue;
            const int64_t length = gap.range.end - gap.range.start;
            const bool isEdit = length > SourceDamage::kShortHole && !IsLoss(gap);  // nobody leaves out less
            (isEdit ? edits : length <= kBrief ? briefPlaces : places).push_back(gap.range);
        }
        const LossMeter& meter = stream.GetLossMeter();
        briefPlaces.insert(briefPlaces.end(), places.begin(), places.end());

        // Errors of reception are brief, and only many of them are worth a word. So are patched pictures, but
        // behind an edit they may refer to what was left out.
        edits.insert(edits.end(), damage_.joints.begin(), damage_.joints.end());
        const int64_t statedEnd = FindStatedEnd(stream), spoiledTime = meter.MeasureSpoiled(edits);
        StreamLoss loss = meter.Measure(briefPlaces, damage_.joints, statedEnd);
        if (loss.lostTime < kMany) loss = meter.Measure(places, damage_.joints, statedEnd);
        const int64_t hiddenTime = GetClosedTime(meter) + GetCrowdedOut(stream, loss.statedTime);
        loss.statedTime += hiddenTime;
        loss.lostTime += hiddenTime;
        if (places.empty() && loss.lostTime <= GetTolerance(loss.statedTime)) loss.lostTime = 0;
        if (spoiledTime < kMany) return loss;
        // The moments that are missing between spoiled pictures look like those.
        loss.spoiledTime = spoiledTime;
        if (loss.lostTime <= std::max(GetTolerance(loss.statedTime), loss.statedTime / 1000))
            loss.spoiledTime += std::exchange(loss.lostTime, 0);
        loss.spoiledTime = std::min(loss.spoiledTime, loss.statedTime - loss.lostTime);
        return loss;
    }

    const SourceDamage& damage_;
    const int64_t readEnd_;
    std::vector<DecodedStream*> streams_;
    int64_t end_ = 0;        // of the longest stream's last frame
    bool readsEnd_ = false;  // of the file; else it was cut away
    bool breaksOff_ = false;
};

}  // namespace

ReaderLoss JudgeLoss(const SourceDamage& damage, const std::vector<DecodedStream*>& streams,
                     int64_t readEnd) {
    return LossJudge(damage, streams, readEnd).Judge();
}
