// Chooses a movie's tracks and joins their packets, wherever they come from.
#include "core/BitStream.h"
#include "core/Errors.h"
#include "core/text/Languages.h"
#include "media/mp4/DecoderConfigs.h"
#include "media/mp4/SampleDescription.h"
#include "movies/TimeScale.h"
#include "movies/TrackKinds.h"
#include "movies/packets/DemuxedSource.h"
#include "movies/packets/TableSource.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>

namespace {

class JoinedSource : public PacketSource {
public:
    explicit JoinedSource(std::vector<std::unique_ptr<PacketSource>> sources) {
        for (auto& source : sources) {
            parts_.push_back({std::move(source), streams_.size()});
            const auto& streams = parts_.back().source->GetStreams();
            streams_.insert(streams_.end(), streams.begin(), streams.end());
        }
    }

    int64_t GetDuration() const override {
        int64_t duration = 0;
        for (const Part& part : parts_)
            if (!part.HasOnlySubtitles()) duration = std::max(duration, part.source->GetDuration());
        return duration;
    }
    bool GoesOnAt(int64_t time) override {
        return std::ranges::any_of(parts_, [time](const Part& part) { return part.source->GoesOnAt(time); });
    }
    std::vector<platform::CodedShape> ReadShapes(const std::vector<int64_t>& times) override {
        for (const Part& part : parts_)
            if (auto shapes = part.source->ReadShapes(times); !shapes.empty()) return shapes;
        return {};
    }
    SourceDamage GetDamage() const override {
        SourceDamage damage;
        for (const Part& part : parts_) {
            damage.Add(part.source->GetDamage());
            damage.gaps.insert(damage.gaps.end(), part.lostEnds.begin(), part.lostEnds.end());
        }
        return damage;
    }
    void Start(const ReaderTimeRange& range) override {
        for (Part& part : parts_) {
            part.source->Start(range);
            part.Advance(range.start);
        }
    }
    bool Read(SourcePacket& packet) override {
        const auto next = std::ranges::min_element(parts_, {}, &Part::time);
        if (next == parts_.end() || !next->hasPacket) return false;
        packet = std::move(next->packet);
        next->Advance(next->time);
        return true;
    }
    std::vector<SourcePacket> ReadNear(double place, StreamKind kind) override {
        for (const Part& part : parts_)
            if (std::vector<SourcePacket> found = part.source->ReadNear(place, kind); !found.empty())
                return found;
        return {};
    }

private:
    struct Part {
        std::unique_ptr<PacketSource> source;
        size_t firstStream;
        bool hasPacket = false;
        SourcePacket packet = {};
        int64_t time = INT64_MAX;  // of its next packet; an end comes with what follows it
        std::vector<SourceDamage::Gap> lostEnds = {};

        bool HasOnlySubtitles() const {
            return std::ranges::all_of(source->GetStreams(), [](const Stream& stream) {
                return stream.kind == StreamKind::Subtitle;
            });
        }
        void Advance(int64_t timeBefore) {
            hasPacket = source->Read(packet);
            if (!hasPacket) NoteLostEnd(timeBefore);
            packet.stream += firstStream;
            time = !hasPacket                               ? INT64_MAX
                   : packet.isEnd                           ? timeBefore
                   : packet.packet.dts == platform::kNoTime ? timeBefore
                                                            : packet.packet.dts;
        }
        /// Behind the end of a file that breaks off, the others go on.
        void NoteLostEnd(int64_t end) {
            const SourceDamage damage = source->GetDamage();
            if (!damage.breaksOff || damage.statedEnd <= end) return;
            for (const Stream& stream : source->GetStreams())
                lostEnds.push_back({stream.kind, {end, damage.statedEnd}, true});
        }
    };
    std::vector<Part> parts_;
};

/// Keeps the copy of the movie that its source reads.
class MovieSource : public PacketSource {
public:
    MovieSource(std::unique_ptr<const Movie> movie, std::unique_ptr<PacketSource> source,
                std::vector<SourceDamage::Gap> lost)
        : movie_(std::move(movie)), source_(std::move(source)), lost_(std::move(lost)) {
        streams_ = source_->GetStreams();
    }
    int64_t GetDuration() const override { return source_->GetDuration(); }
    void Start(const ReaderTimeRange& range) override { source_->Start(range); }
    bool Read(SourcePacket& packet) override { return source_->Read(packet); }
    std::vector<SourcePacket> ReadNear(double part, StreamKind kind) override {
        return source_->ReadNear(part, kind);
    }
    SourceDamage GetDamage() const override {
        const Movie::Damage& known = movie_->GetDamage();
        SourceDamage damage = source_->GetDamage();
        for (const auto& [start, end] : known.holes)
            damage.holes.push_back({ToReaderTime(start), ToReaderTime(end)});
        damage.statedEnd = std::max(damage.statedEnd, ToReaderTime(known.statedSeconds));
        damage.breaksOff |= known.breaksOff;
        damage.pauseTime += ToReaderTime(known.pauseSeconds);
        damage.gaps.insert(damage.gaps.end(), lost_.begin(), lost_.end());
        if (known.lacksAudio) damage.gaps.push_back({StreamKind::Audio, {0, GetDuration()}, true});
        return damage;
    }

private:
    static int64_t ToReaderTime(double seconds) {
        constexpr double kMaxSeconds = kMaxReaderTime / kReaderTimeScale;
        return std::llround(std::clamp(seconds, 0.0, kMaxSeconds) * kReaderTimeScale);
    }
    std::unique_ptr<const Movie> movie_;
    std::unique_ptr<PacketSource> source_;
    const std::vector<SourceDamage::Gap> lost_;
};

/// How the track's and the movie's matrices turn the picture.
void DescribeTurn(const MatrixRecord& matrix, ReaderStream& info) {
    info.mirrored = matrix.a * matrix.d - matrix.b * matrix.c < 0;
    const double side = info.mirrored ? -1 : 1;
    const double quarterTurns = std::atan2(side * matrix.b, side * matrix.a) / (std::numbers::pi / 2);
    info.rotation = int(std::lround(quarterTurns) + 4) % 4 * 90;
}

/// Width over height of the coded picture as it is shown; 0 when only the frames tell.
double GetCodedAspect(const Track& track, const MatrixRecord& matrix) {
    const Handle bytes = track.GetMedia().GetSampleDescription();
    const SampleDescriptionReader description(bytes.GetBytes());
    const double width = description.Get16(ImageField::kWidth),
                 height = description.Get16(ImageField::kHeight);
    const double stretch = std::hypot(matrix.a, matrix.b) / std::hypot(matrix.c, matrix.d);
    const bool isStretched = std::abs(stretch - 1) > 0.01 && std::isfinite(stretch) && stretch > 0;
    // Stretching leaves square pixels in the description; copies of such movies tell the whole shape there.
    const auto spacing = GetPixelSpacing(bytes.GetBytes());
    if (spacing && height > 0 && !(isStretched && spacing->horizontal == spacing->vertical))
        return width / height * spacing->horizontal / spacing->vertical;
    // A track as large as its pictures says nothing about their pixels.
    if (track.GetWidth() <= 0 || track.GetHeight() <= 0) return 0;
    if (track.GetWidth() == width && track.GetHeight() == height && !isStretched) return 0;
    return track.GetWidth() / track.GetHeight() * (isStretched ? stretch : 1);
}

ReaderStream DescribeTrack(const Track& track) {
    const Media& media = track.GetMedia();
    ReaderStream info;
    info.id = int32_t(track.GetID());
    info.format = media.GetFormat();
    info.language = QuickTimeLanguageToISO639(media.GetLanguage()) & 0xFFFFFF;
    if (media.GetType() != FourCC("vide")) return info;
    const int64_t duration = media.GetDuration();
    info.frameRate = media.GetStatedFrameRate().value_or(
        duration > 0 ? double(media.GetSampleCount()) * media.GetTimeScale() / double(duration) : 0);
    const auto& edits = track.GetEdits();
    const auto first = std::ranges::find_if_not(edits, &Edit::IsEmpty);
    if (first != edits.end())
        info.start = ConvertTime(first->start, track.GetMovie().GetTimeScale(), kReaderTimeScale);
    const MatrixRecord matrix = track.GetMatrix().Then(track.GetMovie().GetMatrix());
    DescribeTurn(matrix, info);
    const double aspect = GetCodedAspect(track, matrix);
    info.displayAspect = aspect > 0 && info.rotation % 180 != 0 ? 1 / aspect : aspect;
    return info;
}

bool CanBeDecoded(const Media& media) {
    const Handle description = media.GetSampleDescription();
    const auto adapter = SampleAdapter::Create(media.GetType(), description.GetBytes());
    if (!adapter) return false;
    return media.GetType() == FourCC("vide") ? OpenVideoDecoder(*adapter, media.GetFormat(), {}) != nullptr
                                             : OpenAudioDecoder(*adapter, media.GetFormat()) != nullptr;
}

/// The track, with those that take turns with it. What can't be decoded of them is lost.
ChosenTrack DescribeTurns(const Movie& movie, const Track& track, StreamKind kind,
                          std::vector<SourceDamage::Gap>& lost) {
    std::vector<const Track*> turns = FindTurns(movie, track);
    std::erase_if(turns, [&](const Track* turn) {
        if (turn == &track || CanBeDecoded(turn->GetMedia())) return false;
        for (const TrackSegment& segment : MakeTrackSegments(*turn))
            lost.push_back({kind, segment.shown, true});
        return true;
    });
    ChosenTrack chosen{turns.front(), kind, DescribeTrack(*turns.front()), {turns.begin() + 1, turns.end()}};
    chosen.info.id = int32_t(track.GetID());
    chosen.info.frameRate = DescribeTrack(track).frameRate;  // the first may be a still
    return chosen;
}

std::optional<StreamKind> KindOf(const Track& track, const std::set<const Track*>& chapters) {
    if (!track.HasMedia() || chapters.contains(&track)) return std::nullopt;
    if (IsSubtitleTrack(track, chapters)) return StreamKind::Subtitle;
    if (track.GetMedia().GetType() == FourCC("vide")) return StreamKind::Video;
    if (track.GetMedia().GetType() == FourCC("soun")) return StreamKind::Audio;
    return std::nullopt;
}

/// The named track; for 0 the main video, else the first one that is enabled, else, but not for subtitles,
/// the first.
const Track* ChooseTrack(const Movie& movie, StreamKind kind, int32_t id) {
    if (id < 0) return nullptr;
    if (const Track* main = id == 0 && kind == StreamKind::Video ? FindMainVideoTrack(movie) : nullptr)
        return main;
    const std::set<const Track*> chapters = CollectChapterTracks(movie);
    const Track* first = nullptr;
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        const Track& track = movie.GetTrack(i);
        if (KindOf(track, chapters) != kind) continue;
        if (id ? track.GetID() == uint32_t(id) : track.IsEnabled()) return &track;
        if (!first && kind != StreamKind::Subtitle) first = &track;
    }
    if (id) ThrowLException(kErrNoSuchObject);
    return first;
}

/// The chosen audio ends long before the pictures, and other audio goes on.
void NoteEarlyEnd(const Movie& movie, const ChosenTrack& audio, std::vector<SourceDamage::Gap>& lost) {
    const auto getEnd = [&](const Track* track) {
        return ConvertTime(track->GetDuration(), movie.GetTimeScale(), kReaderTimeScale);
    };
    int64_t end = getEnd(audio.track), otherEnd = 0, videoEnd = 0;
    for (const Track* turn : audio.others) end = std::max(end, getEnd(turn));
    for (size_t i = 0; i < movie.GetTrackCount(); ++i) {
        const Track& track = movie.GetTrack(i);
        const OSType type = track.HasMedia() ? track.GetMedia().GetType() : 0;
        if (type == FourCC("soun")) otherEnd = std::max(otherEnd, getEnd(&track));
        if (type == FourCC("vide")) videoEnd = std::max(videoEnd, getEnd(&track));
    }
    otherEnd = std::min(otherEnd, videoEnd);
    if (otherEnd - end > SourceDamage::kSilentCredits)
        lost.push_back({StreamKind::Audio, {end, otherEnd}, true});
}

}  // namespace

std::unique_ptr<PacketSource> JoinSources(std::vector<std::unique_ptr<PacketSource>> sources) {
    return sources.size() == 1 ? std::move(sources[0]) : std::make_unique<JoinedSource>(std::move(sources));
}

std::unique_ptr<PacketSource> MakeMovieSource(const Movie& original, const ReaderOptions& options) {
    if (original.IsProtected()) ThrowLException(kErrSourceProtected);
    auto movie = std::make_unique<const Movie>(original);
    std::vector<SourceDamage::Gap> lost;
    std::vector<ChosenTrack> inTables;
    std::map<std::string, std::vector<ChosenTrack>> inFiles;  // by path
    for (const auto& [kind, id] :
         {std::pair(StreamKind::Video, options.video), std::pair(StreamKind::Audio, options.audio),
          std::pair(StreamKind::Subtitle, options.subtitle)}) {
        const Track* track = ChooseTrack(*movie, kind, id);
        if (!track) continue;
        const Media& media = track->GetMedia();
        const ChosenTrack chosen = DescribeTurns(*movie, *track, kind, lost);
        if (kind == StreamKind::Audio) NoteEarlyEnd(*movie, chosen, lost);
        (media.GetDemuxedStream() ? inFiles[media.GetDataReference().GetFile().GetPOSIXPath()] : inTables)
            .push_back(chosen);
    }
    std::vector<std::unique_ptr<PacketSource>> sources;
    if (!inTables.empty()) sources.push_back(std::make_unique<TableSource>(inTables));
    for (const auto& [path, tracks] : inFiles) sources.push_back(std::make_unique<DemuxedSource>(tracks));
    return std::make_unique<MovieSource>(std::move(movie), JoinSources(std::move(sources)), std::move(lost));
}
