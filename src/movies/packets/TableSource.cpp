#include "movies/packets/TableSource.h"

#include "core/Errors.h"
#include "media/mp4/SampleDescription.h"
#include "movies/SampleTableAtoms.h"
#include "movies/TimeScale.h"
#include "movies/decode/DescribedCodec.h"
#include "platform/codecs/FrameParser.h"

#include <algorithm>
#include <map>

namespace {

/// Audio decoders need some frames before the first one that comes out as it should.
constexpr int64_t kAudioPreroll = kReaderTimeScale / 4;
/// A closed caption is built up by the samples before it.
constexpr int64_t kCaptionPreroll = 20 * kReaderTimeScale;
/// Uncompressed audio is cut to pieces of about this many bytes.
constexpr int32_t kMaxPieceSize = 32 * 1024;
/// So many pictures at most lie between a picture's place in the order of decoding and that of showing.
constexpr int kMostReordered = 16;

int64_t Bound(int64_t time) {
    return std::clamp(time, -kMaxReaderTime, kMaxReaderTime);
}

}  // namespace

std::shared_ptr<SubtitleDecoder> OpenTrackSubtitles(const Track& track, const Handle& description) {
    const Rect movie = track.GetMovie().GetBox();
    const MatrixRecord& matrix = track.GetMatrix();
    const SubtitleDecoder::Placement placement{
        movie.GetWidth(), movie.GetHeight(),     matrix.tx,
        matrix.ty,        int(track.GetWidth()), int(track.GetHeight())};
    OSStatus status = noErr;
    std::shared_ptr<SubtitleDecoder> decoder = SubtitleDecoder::Create(
        track.GetMedia().GetType(), description.GetBytes(), placement, int(kReaderTimeScale), &status);
    if (!decoder) ThrowLException(status ? status : kErrNoVideoDecoder);
    return decoder;
}

int64_t TrackSegment::ToReaderTime(int64_t mediaTime) const {
    return Bound(shown.start + Bound(MultiplyDivide(Bound(mediaTime) - mediaStart, factor, divisor)));
}

int64_t TrackSegment::ToMediaTime(int64_t readerTime) const {
    return mediaStart + Bound(MultiplyDivide(readerTime - shown.start, divisor, factor, Rounding::kDown));
}

std::vector<TrackSegment> MakeTrackSegments(const Track& track) {
    std::vector<TrackSegment> segments;
    const int64_t movieScale = track.GetMovie().GetTimeScale(), mediaScale = track.GetMedia().GetTimeScale();
    for (const Edit& edit : track.GetEdits()) {
        if (edit.IsEmpty()) continue;
        TrackSegment segment{{Bound(ConvertTime(edit.start, movieScale, kReaderTimeScale)), 0},
                             edit.mediaStart,
                             edit.mediaStart + edit.mediaDuration,
                             kReaderTimeScale,
                             mediaScale};
        // Movie times are rounded, so only a clear difference means another speed.
        const int64_t shownLength = ConvertTime(edit.duration, movieScale, kReaderTimeScale);
        const int64_t length = ConvertTime(edit.mediaDuration, mediaScale, kReaderTimeScale);
        if (std::abs(shownLength - length) >
            2 * kReaderTimeScale / movieScale + kReaderTimeScale / mediaScale) {
            segment.factor = std::max<int64_t>(shownLength, 1);
            segment.divisor = edit.mediaDuration;
        }
        segment.shown.end = segment.ToReaderTime(segment.mediaEnd);
        if (!segments.empty()) {
            TrackSegment& last = segments.back();
            if (last.mediaEnd == segment.mediaStart && last.factor == segment.factor &&
                last.divisor == segment.divisor &&
                std::abs(last.shown.end - segment.shown.start) <= kReaderTimeScale / movieScale) {
                last.mediaEnd = segment.mediaEnd;
                last.shown.end = last.ToReaderTime(last.mediaEnd);
                continue;
            }
            last.shown.end = std::min(last.shown.end, segment.shown.start);
        }
        segments.push_back(segment);
    }
    return segments;
}

/// Reads one track from segment to segment.
class TableSource::Cursor {
public:
    Cursor(const Track& track, StreamKind kind)
        : track_(track),
          media_(track_.GetMedia()),
          samples_(media_.GetSamples()),
          kind_(kind),
          tellsOrder_(kind != StreamKind::Video || samples_.IsReordered()),
          segments_(MakeTrackSegments(track_)) {
        if (samples_.GetEntryCount()) OpenDescription(samples_.GetEntry(0).descriptionIndex);
    }

    int64_t GetEnd() const { return segments_.empty() ? 0 : segments_.back().shown.end; }
    std::shared_ptr<SampleAdapter> GetAdapter() const {
        return opened_.empty() ? nullptr : opened_.begin()->second.adapter;
    }

    void Start(const ReaderTimeRange& range) {
        range_ = range;
        segment_ = 0;
        while (segment_ < segments_.size() && segments_[segment_].shown.end <= range.start) ++segment_;
        BeginSegment();
        Settle();
    }

    bool IsOver() const { return isOver_; }
    int64_t GetNextTime() const { return segments_[segment_].ToReaderTime(entry_.time); }
    int64_t GetShownStart() const { return segments_[segment_].shown.start; }

    /// False for a sample that the data doesn't hold: a file that was cut off plays up to there.
    bool Read(SourcePacket& out) {
        const TrackSegment& place = segments_[segment_];
        const int64_t time = entry_.time + samplesDone_ * entry_.duration;
        int32_t size = entry_.size, count = entry_.count;
        int64_t offset = entry_.offset;
        if (count > 1) {
            const int32_t packets = std::max(kMaxPieceSize / packetLayout_.bytes, 1);
            count =
                int32_t(std::min<int64_t>(int64_t(packets) * packetLayout_.samples, count - samplesDone_));
            const int64_t start = int64_t(samplesDone_) / packetLayout_.samples * packetLayout_.bytes;
            offset += start;
            size = samplesDone_ + count == entry_.count
                       ? int32_t(entry_.size - std::min<int64_t>(start, entry_.size))
                       : int32_t(int64_t(count) / packetLayout_.samples * packetLayout_.bytes);
        }

        const bool isThere = data_->Holds(offset, size);
        if (isThere) {
            out.packet = platform::Packet(size_t(size));
            if (out.packet.Size() != size_t(size)) ThrowLException(kErrNoMemory);
            if (size) data_->Read(offset, {out.packet.WritableData(), size_t(size)});
        } else {
            count = entry_.count - samplesDone_;
        }
        const int64_t shownTime = place.ToReaderTime(time + entry_.displayOffset);
        out.packet.dts = place.ToReaderTime(time);
        out.packet.duration = place.ToReaderTime(time + int64_t(entry_.duration) * count) - out.packet.dts;
        if (tellsOrder_)
            out.packet.pts = shownTime;
        else
            out.packet.dts = shownTime;
        out.packet.position = offset;
        out.packet.key = entry_.IsSync();
        out.packet.continues = entry_.flags & SampleReference::kNotSync && kind_ == StreamKind::Audio;
        out.segment = shownSegment_;

        samplesDone_ += count;
        if (samplesDone_ >= entry_.count) {
            LoadEntry(index_ + 1);
            Settle();
        }
        return isThere;
    }

private:
    /// Goes to where decoding has to start for what is shown of the segment.
    void BeginSegment() {
        isOver_ = segment_ >= segments_.size() || segments_[segment_].shown.start >= range_.end ||
                  !samples_.GetEntryCount();
        if (isOver_) return;
        const TrackSegment& place = segments_[segment_];
        const int64_t start = std::max(place.mediaStart, place.ToMediaTime(range_.start));
        mediaEnd_ = std::min(place.mediaEnd, place.ToMediaTime(range_.end - 1) + 1);
        shownSegment_ = nullptr;
        if (kind_ == StreamKind::Video) {
            LoadKeyPictureFor(start);
            if (tellsOrder_) return;
            mediaEnd_ = GetTimeBeside(mediaEnd_, kMostReordered);
            if (RefersToGroupBefore()) LoadKeyPictureFor(GetTimeBeside(start, -kMostReordered));
            return;
        }
        const auto beforeStart = [&](int64_t preroll) {
            return start - ConvertTime(preroll, kReaderTimeScale, media_.GetTimeScale());
        };
        if (media_.GetType() == FourCC("clcp"))
            return LoadEntry(*samples_.FindEntryAt(beforeStart(kCaptionPreroll)));
        if (kind_ == StreamKind::Subtitle) return LoadEntry(*samples_.FindEntryShownAt(start));

        const int64_t earlier = beforeStart(kAudioPreroll);
        LoadEntry(*samples_.FindEntryAt(earlier));
        // A run of single samples may be long: begin near the place.
        const int64_t before = std::min<int64_t>(
            (earlier - entry_.time) / std::max<int64_t>(entry_.duration, 1), entry_.count - 1);
        if (before > 0) samplesDone_ = int32_t(before / packetLayout_.samples * packetLayout_.samples);
        if (entry_.IsSync()) return;
        // What begins in the last sample may go on in the next one.
        const SampleTable::Entry last = samples_.GetEntry(*samples_.FindEntryAt(mediaEnd_ - 1));
        mediaEnd_ = last.time + int64_t(last.duration) * last.count + 1;
    }

    /// Some files mark every picture as a key picture, or the wrong ones. Then the last that really is one is
    /// looked for.
    void LoadKeyPictureFor(int64_t time) {
        constexpr size_t kLongestGroup = 1000;
        const size_t stated = *samples_.FindSyncEntryFor(time),
                     end = stated - std::min(stated, kLongestGroup);
        size_t index = stated;
        while (index > end && IsPredicted(index)) --index;
        LoadEntry(index > end || end == 0 ? index : stated);
    }

    bool IsPredicted(size_t index) {
        const std::optional<platform::Packet> picture = ReadPicture(index);
        return picture && platform::IsPredicted(GetAdapter()->GetParameters(), *picture);
    }

    std::optional<platform::Packet> ReadPicture(size_t index) {
        const SampleTable::Entry entry = samples_.GetEntry(index);
        if (!data_->Holds(entry.offset, entry.size)) return std::nullopt;
        platform::Packet picture{size_t(entry.size)};
        if (entry.size) data_->Read(entry.offset, {picture.WritableData(), picture.Size()});
        return picture;
    }

    /// Pictures that follow this key picture may be shown before it, and need those before it.
    bool RefersToGroupBefore() {
        if (index_ == 0 || index_ + 1 >= samples_.GetEntryCount()) return false;
        if (samples_.GetEntry(index_ + 1).IsSync()) return false;
        const std::optional<platform::Packet> next = ReadPicture(index_ + 1);
        return next && platform::MayComeEarlier(GetAdapter()->GetParameters(), *next);
    }

    /// Of the entry that stands so many behind the one at this time, or before it.
    int64_t GetTimeBeside(int64_t time, int64_t distance) const {
        const int64_t index = int64_t(*samples_.FindEntryShownAt(time)) + distance;
        if (index >= int64_t(samples_.GetEntryCount())) return INT64_MAX;
        return samples_.GetEntry(size_t(std::max<int64_t>(index, 0))).GetDisplayTime();
    }

    void LoadEntry(size_t index) {
        index_ = index;
        samplesDone_ = 0;
        if (index < samples_.GetEntryCount()) entry_ = samples_.GetEntry(index);
    }

    /// Passes over segments of which nothing is left.
    void Settle() {
        while (!isOver_ && (index_ >= samples_.GetEntryCount() ||
                            entry_.time + samples_.GetSmallestDisplayOffset() >= mediaEnd_)) {
            ++segment_;
            BeginSegment();
        }
        if (!isOver_ && (!shownSegment_ || entry_.descriptionIndex != description_))
            OpenDescription(entry_.descriptionIndex);
    }

    /// What a description says about decoding and where its data lies.
    struct Opened {
        std::shared_ptr<SampleAdapter> adapter;
        std::shared_ptr<SubtitleDecoder> subtitles;
        std::shared_ptr<SampleData> data;
        AudioPacketLayout packetLayout;
        OSType format = 0;
    };

    void OpenDescription(int32_t index) {
        Opened& opened = opened_[index];
        if (!opened.data) {
            const Handle description = media_.GetSampleDescription(index);
            const SampleDescriptionReader fields(description.GetBytes());
            opened.data = std::make_shared<SampleData>(media_.GetDataReference(fields.Get16(14)));
            opened.format = fields.GetFormat();
            if (kind_ == StreamKind::Subtitle) {
                opened.subtitles = OpenTrackSubtitles(track_, description);
            } else {
                OSStatus status = noErr;
                opened.adapter = SampleAdapter::Create(media_.GetType(), description.GetBytes(), &status);
                if (!opened.adapter) ThrowLException(status ? status : kErrNoVideoDecoder);
                opened.adapter->SetTimeBase({1, int32_t(kReaderTimeScale)});
                if (kind_ == StreamKind::Audio)
                    opened.adapter->SetSampleRate(
                        RecoverSampleRate(opened.adapter->GetParameters().sampleRate, media_.GetTimeScale()));
            }
            if (kind_ == StreamKind::Audio) opened.packetLayout = GetAudioPacketLayout(description);
        }
        description_ = index;
        data_ = opened.data.get();
        packetLayout_ = opened.packetLayout;
        const ReaderTimeRange shown =
            segment_ < segments_.size() ? segments_[segment_].shown : ReaderTimeRange{};
        shownSegment_ = std::make_shared<SourceSegment>(
            SourceSegment{shown, opened.adapter, opened.subtitles, opened.format});
    }

    const Track& track_;
    const Media& media_;
    const SampleTable& samples_;
    const StreamKind kind_;
    /// Else pictures may still be shown in another order than they come in, which only the decoder knows.
    /// Films that were copied out of AVI files have B pictures whose times rise with those of decoding.
    const bool tellsOrder_;
    const std::vector<TrackSegment> segments_;
    std::map<int32_t, Opened> opened_;  // by description

    ReaderTimeRange range_;
    size_t segment_ = 0;
    int64_t mediaEnd_ = 0;
    bool isOver_ = true;
    size_t index_ = 0;
    SampleTable::Entry entry_;
    int32_t samplesDone_ = 0;  // of the entry's run
    int32_t description_ = 0;
    SampleData* data_ = nullptr;
    AudioPacketLayout packetLayout_;
    std::shared_ptr<const SourceSegment> shownSegment_;
};

/// The one whose turn it is.
TableSource::Cursor* TableSource::CursorGroup::FindNext() const {
    Cursor* next = nullptr;
    for (const auto& cursor : cursors)
        if (!cursor->IsOver() && (!next || cursor->GetShownStart() < next->GetShownStart()))
            next = cursor.get();
    return next;
}

TableSource::TableSource(const std::vector<ChosenTrack>& tracks) {
    for (const ChosenTrack& chosen : tracks) {
        CursorGroup& group = groups_.emplace_back();
        group.cursors.push_back(std::make_unique<Cursor>(*chosen.track, chosen.kind));
        for (const Track* track : chosen.others)
            group.cursors.push_back(std::make_unique<Cursor>(*track, chosen.kind));
        streams_.push_back({chosen.kind, chosen.info, group.cursors.front()->GetAdapter()});
        if (streams_.back().adapter) streams_.back().info.codec = streams_.back().adapter->GetParameters();
    }
}

TableSource::~TableSource() = default;

int64_t TableSource::GetDuration() const {
    int64_t duration = 0;
    for (const CursorGroup& group : groups_)
        for (const auto& cursor : group.cursors) duration = std::max(duration, cursor->GetEnd());
    return duration;
}

void TableSource::Start(const ReaderTimeRange& range) {
    for (const CursorGroup& group : groups_)
        for (const auto& cursor : group.cursors) cursor->Start(range);
    ended_.assign(groups_.size(), false);
}

bool TableSource::Read(SourcePacket& packet) {
    for (;;) {
        Cursor* next = nullptr;
        packet = {};
        for (size_t i = 0; i < groups_.size(); ++i) {
            if (Cursor* const cursor = groups_[i].FindNext()) {
                if (next && cursor->GetNextTime() >= next->GetNextTime()) continue;
                next = cursor;
                packet.stream = i;
            } else if (!ended_[i]) {
                ended_[i] = true;
                packet.stream = i;
                packet.isEnd = true;
                return true;
            }
        }
        if (!next) return false;
        if (next->Read(packet)) return true;
        if (streams_[packet.stream].kind == StreamKind::Subtitle) {
            damage_.lacksSubtitles = true;
            continue;
        }
        const platform::Packet& missing = packet.packet;
        const int64_t end = std::max(missing.dts, missing.pts) + missing.duration;
        damage_.AddHole({missing.dts, std::min(end, packet.segment->shown.end)});
    }
}

/// The other streams aren't read for it.
std::vector<SourcePacket> TableSource::ReadNear(double part, StreamKind kind) {
    const auto start = int64_t(double(GetDuration()) * part);
    std::vector<SourcePacket> found;
    for (size_t i = 0; i < groups_.size(); ++i) {
        if (streams_[i].kind != kind) continue;
        for (const auto& cursor : groups_[i].cursors) cursor->Start({start, start + kReaderTimeScale});
        for (size_t size = 0; size < kEnoughAudio;) {
            Cursor* const next = groups_[i].FindNext();
            if (!next) break;
            SourcePacket packet;
            packet.stream = i;
            if (next->Read(packet)) {
                size += packet.packet.Size();
                found.push_back(std::move(packet));
            }
            if (kind == StreamKind::Video) break;
        }
    }
    return found;
}
