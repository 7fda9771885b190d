/*
 * Reads the packets of chosen tracks from one file in the file's order, with their times turned
 * from the streams' ticks into the reader's. The constructor pairs the tracks with the demuxer's
 * streams; chosen_ and streams_ run parallel, and a packet's stream is the index into both. Start
 * has to come before Read: it sets the range, jumps, and queues in fetched_ what it read to see
 * where the jump went. Read empties that queue before it fetches more, and ends streams at the
 * range's end.
 */
#include "movies/DemuxedSource.h"

#include "core/Errors.h"
#include "movies/TimeScale.h"

#include <algorithm>
#include <utility>

namespace {

/// Packets of one moment lie at most this far apart in a file.
constexpr int64_t kInterleaving = 5 * kReaderTimeScale;
/// How much earlier to look when the demuxer jumped behind the wanted picture; the last one means the start.
constexpr int64_t kEarlier[] = {0, 2 * kReaderTimeScale, 15 * kReaderTimeScale, INT64_MAX};

}  // namespace

DemuxedSource::DemuxedSource(const std::vector<ChosenTrack>& tracks) {
    // The first track's file serves for all, so the tracks have to share it; an empty list throws.
    const TFSSpec file = tracks.at(0).track->GetMedia().GetDataReference().GetFile();
    if (!file.IsValid()) ThrowLException(kErrNotFound);
    path_ = file.GetPOSIXPath();
    for (const ChosenTrack& chosen : tracks) {
        const Media& media = chosen.track->GetMedia();
        const std::vector<TrackSegment> places = MakeTrackSegments(*chosen.track);
        // A track without segments gets an empty place, so that chosen_ keeps one entry for each
        // track.
        const TrackSegment nowhere{{}, 0, 0, kReaderTimeScale, media.GetTimeScale()};
        chosen_.push_back({media.GetDemuxedStream()->index,
                           media.GetDemuxedStream()->timeFactor,
                           places.empty() ? nowhere : places.front(),
                           {}});
    }
    Open();
    for (size_t i = 0; i < tracks.size(); ++i) {
        const Track& track = *tracks[i].track;
        // The file is opened anew here and may have changed since the movie was made, so the
        // stream's index is checked.
        if (size_t(chosen_[i].index) >= demuxer_->GetStreams().size()) ThrowLException(kErrNoUsableStream);
        const platform::CodecParameters& codec = demuxer_->GetStreams()[size_t(chosen_[i].index)].codec;
        SourceSegment segment{chosen_[i].place.shown, nullptr, nullptr};
        if (tracks[i].kind == StreamKind::Subtitle)
            segment.subtitles = OpenTrackSubtitles(track, track.GetMedia().GetSampleDescription());
        else
            segment.adapter = std::make_shared<PlainAdapter>(codec);
        chosen_[i].segment = std::make_shared<SourceSegment>(segment);
        streams_.push_back({tracks[i].kind, tracks[i].facts, segment.adapter});
        streams_.back().facts.codec = codec;
    }
}

// Also the way back to the beginning. The choice of streams belongs to the demuxer object and is
// made again for each new one.
void DemuxedSource::Open() {
    OSStatus status = noErr;
    demuxer_ = platform::Demuxer::Open(path_, {}, &status);
    if (!demuxer_) ThrowLException(status ? status : kErrNoUsableStream);
    std::vector<int> indexes;
    for (const ChosenStream& stream : chosen_) indexes.push_back(stream.index);
    demuxer_->SelectStreams(indexes);
    isFresh_ = true;
}

int64_t DemuxedSource::GetDuration() const {
    int64_t duration = 0;
    for (const ChosenStream& stream : chosen_) duration = std::max(duration, stream.place.shown.end);
    return duration;
}

/// Pictures decide where a jump may go, for they need a key frame.
size_t DemuxedSource::GetLeadingStream() const {
    for (const StreamKind kind : {StreamKind::Video, StreamKind::Audio})
        for (size_t i = 0; i < streams_.size(); ++i)
            if (streams_[i].kind == kind) return i;
    // With subtitles alone the first stream leads.
    return 0;
}

void DemuxedSource::Start(const ReaderTimeRange& range) {
    range_ = range;
    fetched_.clear();
    isOver_ = false;
    const size_t leading = GetLeadingStream();
    // For a start at 60 s this tries 60, 58, 45 and 0, until the leading stream's first packet
    // isn't later than the start.
    for (const int64_t earlier : kEarlier) {
        for (ChosenStream& stream : chosen_) stream.isOver = false;
        JumpTo(leading, earlier == INT64_MAX ? 0 : std::max<int64_t>(range.start - earlier, 0));
        // What comes first tells where the demuxer really went.
        fetched_.clear();
        SourcePacket packet;
        // Packets of other streams that come before the leading one are queued too, or Read would
        // miss them.
        while (Fetch(packet)) {
            fetched_.push_back(packet);
            if (packet.stream == leading) break;
        }
        const bool found = !fetched_.empty() && fetched_.back().stream == leading;
        const platform::Packet& first = packet.packet;
        // Still fresh means that the demuxer reads from the file's beginning, and there is nothing
        // earlier to try.
        if (isFresh_ || (found && (first.pts == platform::kNoTime ? first.dts : first.pts) <= range.start))
            break;
    }
    // Packets were read, so the next jump to 0 has to open the file again.
    isFresh_ = false;
}

void DemuxedSource::JumpTo(size_t leading, int64_t time) {
    if (time <= 0) {
        if (!isFresh_) Open();
        return;
    }
    // Cleared before the jump, because Open sets it again when the jump fails and reading starts
    // from the beginning.
    isFresh_ = false;
    const ChosenStream& stream = chosen_[leading];
    // Media time divided by the time factor gives the stream's ticks: 5005 with a factor of 1001
    // is tick 5.
    if (demuxer_->Seek(stream.index, stream.place.ToMediaTime(time) / stream.timeFactor)) Open();
}

/// The next packet of a chosen stream as the file has it.
bool DemuxedSource::Fetch(SourcePacket& packet) {
    for (;;) {
        platform::Packet read;
        const OSStatus status = demuxer_->Read(read);
        if (status == kErrEndOfFile || status == kErrNoUsableStream) return false;
        if (status) ThrowLException(status);
        const auto chosen = std::ranges::find(chosen_, read.stream, &ChosenStream::index);
        if (chosen == chosen_.end()) continue;
        // The reverse of the conversion in JumpTo. A missing time has to stay recognizable, so it
        // isn't converted.
        const auto toReader = [&](int64_t time) {
            return time == platform::kNoTime ? time : chosen->place.ToReaderTime(time * chosen->timeFactor);
        };
        packet = {};
        packet.stream = size_t(chosen - chosen_.begin());
        packet.segment = chosen->segment;
        packet.packet = read;
        packet.packet.pts = toReader(read.pts);
        packet.packet.dts = toReader(read.dts);
        // A length is scaled but not shifted, unlike the times above.
        packet.packet.duration =
            MultiplyDivide(read.duration * chosen->timeFactor, chosen->place.factor, chosen->place.divisor);
        return true;
    }
}

bool DemuxedSource::Read(SourcePacket& packet) {
    while (!isOver_) {
        if (!fetched_.empty()) {
            packet = std::move(fetched_.front());
            fetched_.pop_front();
        } else if (!Fetch(packet)) {
            // At the file's end the answer is false, without an end packet for streams that were
            // still running.
            isOver_ = true;
            break;
        }
        ChosenStream& stream = chosen_[packet.stream];
        // Packets lie in decoding order, so the decoding time tells better whether the end is
        // reached. A packet without any time is handed out as long as its stream runs.
        const int64_t time = packet.packet.dts == platform::kNoTime ? packet.packet.pts : packet.packet.dts;
        if (time == platform::kNoTime || time < range_.end) {
            if (!stream.isOver) return true;
        } else {
            // Another stream may have ended long ago: don't read on for it.
            isOver_ = time > range_.end + kInterleaving;
            // The first packet at or behind the range's end is replaced by one end mark; the
            // stream's later ones are dropped.
            if (!std::exchange(stream.isOver, true)) {
                packet = {.stream = packet.stream, .packet = {}, .segment = nullptr, .isEnd = true};
                return true;
            }
        }
        // Reached when a packet was dropped: once each stream has had its end mark, the reading
        // stops.
        if (std::ranges::all_of(chosen_, &ChosenStream::isOver)) isOver_ = true;
    }
    return false;
}
