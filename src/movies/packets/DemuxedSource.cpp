#include "movies/packets/DemuxedSource.h"

#include "core/Errors.h"
#include "movies/TimeScale.h"

#include <algorithm>
#include <utility>

DemuxedSource::DemuxedSource(const std::vector<ChosenTrack>& tracks) {
    const TFSSpec file = tracks.at(0).track->GetMedia().GetDataReference().GetFile();
    if (!file.IsValid()) ThrowLException(kErrNotFound);
    path_ = file.GetPOSIXPath();
    for (const ChosenTrack& chosen : tracks) {
        const Media& media = chosen.track->GetMedia();
        const DemuxedStream& stream = *media.GetDemuxedStream();
        const std::vector<TrackSegment> places = MakeTrackSegments(*chosen.track);
        TrackSegment place{{}, 0, 0, kReaderTimeScale, media.GetTimeScale()};
        if (!places.empty()) place = places.front();
        duration_ = std::max(duration_, place.shown.end);
        // Where the file only guesses its length, it is played to its real end.
        if (place.mediaEnd >= stream.startTime + stream.duration) place.shown.end = INT64_MAX;
        chosen_.push_back({stream.index, stream.timeFactor, place, nullptr});
    }
    Open();
    for (size_t i = 0; i < tracks.size(); ++i) {
        const Track& track = *tracks[i].track;
        if (size_t(chosen_[i].index) >= demuxer_->GetStreams().size()) ThrowLException(kErrNoUsableStream);
        const platform::CodecParameters& codec = demuxer_->GetStreams()[size_t(chosen_[i].index)].codec;
        SourceSegment segment{chosen_[i].place.shown, nullptr, nullptr};
        if (tracks[i].kind == StreamKind::Subtitle)
            segment.subtitles = OpenTrackSubtitles(track, track.GetMedia().GetSampleDescription());
        else
            segment.adapter = std::make_shared<PlainAdapter>(codec);
        chosen_[i].segment = std::make_shared<SourceSegment>(segment);
        streams_.push_back({tracks[i].kind, tracks[i].info, segment.adapter});
        streams_.back().info.codec = codec;
    }
}

void DemuxedSource::Open() {
    OSStatus status = noErr;
    demuxer_ = platform::Demuxer::Open(path_, {}, &status);
    if (!demuxer_) ThrowLException(status ? status : kErrNoUsableStream);
    std::vector<int> indexes;
    for (const ChosenStream& stream : chosen_) indexes.push_back(stream.index);
    demuxer_->SelectStreams(indexes);
    isFresh_ = true;
}

void DemuxedSource::NoteEndOfFile() {
    if (demuxer_->IsDurationGuessed()) return;
    // Some formats give every stream the length of the longest.
    constexpr int64_t kTolerance = kReaderTimeScale;
    const int64_t missing = duration_ - readTime_;
    if (missing > kTolerance) skippedTime_ = missing;
}

void DemuxedSource::JumpTo(int64_t time) {
    readTime_ = std::max<int64_t>(time, 0);
    if (time <= 0) {
        if (!isFresh_) Open();
        return;
    }
    isFresh_ = false;
    const ChosenStream& leading = chosen_[GetLeadingStream()];
    if (demuxer_->Seek(leading.index, leading.place.ToMediaTime(time) / leading.timeFactor)) Open();
}

bool DemuxedSource::Fetch(SourcePacket& packet) {
    isFresh_ = false;
    for (;;) {
        platform::Packet read;
        const OSStatus status = demuxer_->Read(read);
        if (status == kErrEndOfFile || status == kErrNoUsableStream) {
            NoteEndOfFile();
            return false;
        }
        if (status) ThrowLException(status);
        const auto chosen = std::ranges::find(chosen_, read.stream, &ChosenStream::index);
        if (chosen == chosen_.end()) continue;
        const auto toReader = [&](int64_t time) {
            return time == platform::kNoTime
                       ? time
                       : chosen->place.ToReaderTime(MultiplyDivide(time, chosen->timeFactor, 1));
        };
        packet = {};
        packet.stream = size_t(chosen - chosen_.begin());
        packet.segment = chosen->segment;
        packet.packet = read;
        packet.packet.pts = toReader(read.pts);
        packet.packet.dts = toReader(read.dts);
        packet.packet.duration = MultiplyDivide(MultiplyDivide(read.duration, chosen->timeFactor, 1),
                                                chosen->place.factor, chosen->place.divisor);
        packet.packet.duration = std::clamp<int64_t>(packet.packet.duration, 0, kMaxReaderTime);
        if (const int64_t time = std::max(packet.packet.pts, packet.packet.dts); time != platform::kNoTime)
            readTime_ = std::max(readTime_, time + packet.packet.duration);
        return true;
    }
}
