// Packets of MPEG program, transport and elementary streams, as our own demuxer cuts them.
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "media/TrackChoice.h"
#include "media/discs/DiscFolders.h"
#include "media/discs/DiscTitles.h"
#include "media/mpeg/CMPSProvider.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "media/mpeg/MPSFileInfo.h"
#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/splitting/LostKeyPictures.h"
#include "media/mpeg/splitting/StreamSplitter.h"
#include "media/mpeg/timestamps/Timestamp.h"
#include "movies/TimeScale.h"
#include "movies/packets/MPEGDamageWatch.h"
#include "movies/packets/OnePassSource.h"
#include "movies/subtitles/ARIBCaptions.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>

namespace {

using platform::CodecParameters;

CodecParameters DescribeCodec(StreamKind kind, OSType code) {
    CodecParameters codec;
    codec.kind = kind;
    codec.codec = GetDecoderName(code);
    if (codec.codec.empty()) ThrowLException(kErrNoVideoDecoder);
    if (codec.codec == "truehd") codec.channels = 8;  // the most: its decoder doesn't begin without any
    return codec;
}

/// The chosen entry: by its id, for 0 the given default; null for -1.
template <class Info>
const Info* Choose(const std::vector<Info>& entries, int32_t id, int defaultIndex) {
    if (id == 0)
        return defaultIndex >= 0 && size_t(defaultIndex) < entries.size() ? &entries[size_t(defaultIndex)]
                                                                          : nullptr;
    if (id < 0) return nullptr;
    const auto entry = std::ranges::find(entries, id, &Info::streamID);
    if (entry == entries.end()) ThrowLException(kErrNoSuchObject);
    return &*entry;
}

class MPEGPacketSource : public OnePassSource {
public:
    MPEGPacketSource(const MPEGSource& source, const ReaderOptions& options) : source_(source) {
        if (source_.ranges.empty()) source_.ranges = FindTitle(source_);
        const MPSAnalysis analysis =
            AnalyzeMPEGStreams(source_.location, source_.titleOrProgram, source_.ranges, source_.openFile);
        if (analysis.status) ThrowLException(analysis.status);
        info_ = analysis.info;

        if (options.video > 0 && options.video != info_.video.streamID) ThrowLException(kErrNoSuchObject);
        if (options.video >= 0 && info_.video.codec) AddVideo();
        if (const MPSAudioInfo* audio = Choose(info_.audio, options.audio, FindUsualAudio()))
            AddAudio(*audio);
        if (const MPSSubtitleInfo* subtitle = Choose(info_.subtitles, options.subtitle, -1))
            AddSubtitle(*subtitle);
        if (streams_.empty()) ThrowLException(kErrNoUsableStream);

        std::vector<CMPSProvider::Stream> wanted;
        for (const Stream& stream : streams_)
            wanted.push_back(
                {stream.info.format, stream.info.id, info_.video.frameRate, info_.video.falseDuration});
        const OSStatus status =
            provider_.OpenStreams(source_.location, wanted, source_.ranges, source_.openFile);
        if (status) ThrowLException(status);
        NoteMissingParts();
        FindMissingStart();
        GiveHeaders();
        watch_.emplace(provider_, streams_, GetDuration(), source_.ranges.GetDuration() > 0,
                       !info_.audio.empty(), damage_);
    }

    int64_t GetDuration() const override { return info_.duration * kReaderTimePerTick; }
    int64_t GetMissingStart() const override { return missingStart_; }
    bool GoesOnAt(int64_t time) override {
        const bool isStated = source_.ranges.GetDuration() > 0;  // by a disc's tables
        return !isStated && provider_.GoesOnAt(time / kReaderTimePerTick);
    }
    /// Reads what lies before each of the places, of small files all: the last headers hold there. In
    /// transport streams they stand where a packet begins.
    std::vector<platform::CodedShape> ReadShapes(const std::vector<int64_t>& times) override {
        constexpr int64_t kLeast = 2 << 20, kMost = 8 << 20, kBetweenHeaders = 2 * kReaderTimeScale;
        constexpr size_t kMostHeaders = 2048;
        CMPSDemuxer demuxer(provider_.GetFile());
        const ContainerKind layout = demuxer.GetLayout();
        if (layout != ContainerKind::kElementaryStream) demuxer.SelectStreams({&info_.video.streamID, 1});
        const auto getPlace = [&](int64_t time) {
            return MultiplyDivide(demuxer.GetFileSize(), time, GetDuration());
        };
        const int64_t before = std::clamp(getPlace(kBetweenHeaders), kLeast, kMost);
        StreamSplitter splitter(info_.video.codec);
        MPSPacket packet;
        size_t passed = 0;  // of the packet
        platform::CodedShape shape;
        std::vector<platform::CodedShape> shapes;
        for (const int64_t time : times) {
            const int64_t place = getPlace(time);
            if (place - before > demuxer.GetPosition()) demuxer.Seek(place - before);
            while (demuxer.GetPosition() < place && demuxer.ReadNextPacket(packet)) {
                passed = packet.startsUnit ? 0 : passed + packet.payload.size();
                if (layout == ContainerKind::kTransportStream && passed > kMostHeaders) continue;
                for (splitter.Add(packet); splitter.HasUnit();) {
                    const CodedPictureInfo picture = splitter.TakeUnit().picture;
                    shape = {picture.width, picture.height, 1 / picture.pixelRatio};
                }
            }
            shapes.push_back(shape);
        }
        return shapes;
    }
    /// Takes nothing else apart: the pictures between two pieces of audio may be megabytes.
    std::vector<SourcePacket> ReadNear(double part, StreamKind kind) override {
        const auto stream = std::ranges::find(streams_, kind, &Stream::kind);
        if (kind != StreamKind::Audio || stream == streams_.end()) return {};
        const auto index = size_t(stream - streams_.begin());
        CMPSDemuxer demuxer(provider_.GetFile());
        const auto place = int64_t(double(demuxer.GetFileSize()) * part);
        demuxer.SelectStreams({&stream->info.id, 1});
        demuxer.Seek(place);
        demuxer.SetEnd(place + kFarthest);
        StreamSplitter splitter(stream->info.format);
        MPSPacket packet;
        std::vector<SourcePacket> found;
        for (size_t size = 0; size < kEnoughAudio && demuxer.ReadNextPacket(packet);) {
            for (splitter.Add(packet); splitter.HasUnit();) {
                FollowCodec(index, splitter.GetCodec());
                found.push_back({index, platform::Packet(splitter.TakeUnit().bytes), segments_[index]});
                size += found.back().packet.Size();
            }
        }
        return found;
    }

protected:
    void JumpTo(int64_t time) override {
        if (time > 0)
            provider_.SeekToTime(time / kReaderTimePerTick);
        else
            provider_.Seek(0);
        lastClock_.reset();
        groupPlace_.reset();
        watch_->Begin(time);
    }

    bool Fetch(SourcePacket& packet) override {
        const MPSAccessUnit* unit = provider_.ReadNextFrame();
        if (!unit) {
            watch_->Finish();
            NoteStatedEnd();
            return false;
        }
        packet = {};
        packet.stream = FindStream(*unit);
        FollowCodec(packet.stream, unit->codec);
        watch_->Add(packet.stream, *unit);
        packet.segment = segments_[packet.stream];
        packet.packet = platform::Packet(unit->bytes);
        packet.packet.pts = ToReaderTime(unit->time);
        packet.packet.dts = ToReaderTime(unit->decodeTime);
        packet.packet.position = unit->position;
        packet.packet.key = unit->frameType == 1;
        packet.packet.followsGap = unit->frameType != 0 && FollowsJump(*unit);
        packet.packet.damaged = unit->lacksReference;
        packet.packet.mayBeTorn = unit->mayBeTorn;
        packet.packet.lacksKey = FollowsLostKey(*unit) || (unit->lacksKey && unit->codec == FourCC("h264")) ||
                                 (unit->frameType > 1 && unit->followsGap && packet.packet.followsGap);
        return true;
    }

    bool HasSteadyTimes() const override { return true; }

private:
    static int64_t ToReaderTime(int64_t ticks) {
        return ticks == kNoTime ? platform::kNoTime : ticks * kReaderTimePerTick;
    }

    /// Whether the clock leaps to this picture, as where an editor has left out others, or goes back.
    bool FollowsJump(const MPSAccessUnit& unit) {
        constexpr int64_t kMoment = kTicksPerSecond / 2;
        if (unit.decodeTime == kNoTime) return false;
        if (const int64_t timestamp = unit.dts != 0 ? unit.dts : unit.pts; timestamp != 0)
            clockOffset_ = timestamp - unit.decodeTime;
        const int64_t clock = unit.decodeTime + clockOffset_,
                      step = GetTimestampStep(std::exchange(lastClock_, clock).value_or(clock), clock);
        const bool doTimeCodesGoOn = unit.missingTime == 0.0;  // in a film that was split
        return !doTimeCodesGoOn && (step < 0 || double(step) > double(kMoment) + 4 * unit.duration);
    }

    bool FollowsLostKey(const MPSAccessUnit& unit) {
        if (!unit.timeInGroup || unit.time == kNoTime || unit.frameType == 0) return false;
        const GroupPlace place{double(unit.time), *unit.timeInGroup};
        const GroupPlace last = std::exchange(groupPlace_, place).value_or(place);
        const double expected = last.time + place.timeInGroup - last.timeInGroup;
        const bool isTimed = provider_.GetLayout() != CMPSProvider::Layout::kElementaryStream;
        return isTimed && unit.followsGap && unit.frameType > 1 &&
               BelongsToLostGroup(place.time, expected, last.time, unit.duration);
    }

    void FollowCodec(size_t stream, OSType codec) {
        std::shared_ptr<const SourceSegment>& segment = segments_[stream];
        if (codec == segment->format) return;
        const auto adapter = std::make_shared<PlainAdapter>(DescribeCodec(streams_[stream].kind, codec));
        segment = std::make_shared<SourceSegment>(SourceSegment{kAlways, adapter, nullptr, codec});
    }

    /// A disc's tables state how much there is of a title. Which of its bytes are gone they can't tell, so
    /// any gap between frames may be where they were.
    void NoteMissingParts() {
        constexpr int64_t kPacketSize = 188, kPadding = 32;  // packets
        clipPackets_ = FindClipInformation(source_.location).packetCount;
        const int64_t clipSize = (clipPackets_ - kPadding) * kPacketSize;
        if (provider_.GetFileSize() >= std::max(source_.ranges.GetLength(), clipSize)) return;
        damage_.statedEnd = source_.ranges.GetDuration() * kReaderTimePerTick;
        damage_.holes.push_back({0, damage_.statedEnd});
        damage_.breaksOff = damage_.statedEnd == 0;
    }

    /// The provider's times count it where a disc's tables tell how long it is.
    void FindMissingStart() {
        if (source_.ranges.GetDuration() == 0 || FindContent(*provider_.GetFile()) == 0) return;
        const MPSAccessUnit* unit = provider_.ReadNextFrame();
        while (unit && unit->time == kNoTime) unit = provider_.ReadNextFrame();
        if (unit) missingStart_ = std::max<int64_t>(unit->time, 0) * kReaderTimePerTick;
        provider_.Seek(0);
    }

    /// The tables know nothing of holes that the clock passes over, nor of a beginning that can't be read.
    /// And discs and cards leave no room behind a clip.
    void NoteStatedEnd() {
        constexpr int64_t kSmall = 16 << 10;
        damage_.breaksOff |= clipPackets_ > 0 && damage_.hasTail;
        const int64_t duration = source_.ranges.GetDuration() * kReaderTimePerTick;
        const int64_t end = std::max<int64_t>(duration - damage_.closedTime, 0);
        const bool isDamaged = provider_.GetUnreadableBytes() > kSmall ||
                               FindContent(*provider_.GetFile()) > kSmall;  // which cuts may have jumped over
        if (damage_.statedEnd > 0 || isDamaged || EndsEarly(end)) damage_.statedEnd = end;
    }

    /// An HD DVD's playlist states no bytes, and its times may be rounded.
    bool EndsEarly(int64_t statedEnd) const {
        constexpr int64_t kRounding = 2 * kReaderTimeScale;
        return HDDVDTitleSetFromEVOName(source_.location.GetName()) > 0 &&
               statedEnd - watch_->GetLastTime() > kRounding;
    }

    static CFileRangeList FindTitle(const MPEGSource& source) {
        const TCFString name = source.location.GetName();
        std::vector<DiscTitle> titles;
        if (source.titleOrProgram && DVDTitleSetFromVOBName(name))
            titles = ScanDVDVideoTitleSet(source.location, source.titleOrProgram);
        else if (source.titleOrProgram && HDDVDTitleSetFromEVOName(name))
            titles = ScanHDDVDTitleSet(source.location, source.titleOrProgram);
        return titles.empty() ? CFileRangeList() : titles.front().ranges;
    }

    void Add(StreamKind kind, const ReaderStream& info, const std::shared_ptr<SampleAdapter>& adapter,
             const std::shared_ptr<SubtitleDecoder>& subtitles = nullptr) {
        streams_.push_back({kind, info, adapter});
        segments_.push_back(
            std::make_shared<SourceSegment>(SourceSegment{kAlways, adapter, subtitles, info.format}));
    }

    void AddVideo() {
        const MPSVideoInfo& video = info_.video;
        CodecParameters codec = DescribeCodec(StreamKind::Video, video.codec);
        codec.width = video.width;
        codec.height = video.height;
        ReaderStream info;
        info.id = video.streamID;
        info.format = video.codec;
        info.frameRate = video.frameRate;
        info.codec = codec;  // each frame tells its own shape: broadcasts change it on the way
        Add(StreamKind::Video, info, std::make_shared<PlainAdapter>(codec));
    }

    int FindUsualAudio() const {
        BasicMovieInfo info = MakeMovieInfo(info_);
        ChooseTracks(info);
        return info.selectedAudio;
    }

    void AddAudio(const MPSAudioInfo& audio) {
        CodecParameters codec = DescribeCodec(StreamKind::Audio, audio.GetFormat());
        codec.sampleRate = audio.sampleRate;
        codec.channels = audio.channels;
        ReaderStream info;
        info.id = audio.streamID;
        info.hasExactTimes = true;
        info.format = audio.GetFormat();
        info.language = uint32_t(audio.language) & 0xFFFFFF;
        info.codec = codec;
        Add(StreamKind::Audio, info, std::make_shared<PlainAdapter>(codec));
    }

    /// The colors of a DVD's subpictures, as the decoder reads them.
    std::vector<uint8_t> MakePaletteText() const {
        std::string text;
        for (const uint32_t color : info_.subpicturePalette) {
            char hex[8];
            std::snprintf(hex, sizeof hex, "%06x", unsigned(color & 0xFFFFFF));
            text += (text.empty() ? "palette: " : ", ") + std::string(hex);
        }
        return {text.begin(), text.end()};
    }

    std::unique_ptr<SubtitleDecoder> MakeSubtitleDecoder(const MPSSubtitleInfo& subtitle) const {
        if (subtitle.codec == FourCC("arib"))
            return MakeARIBCaptionDecoder(subtitle.dataComponent, int(kReaderTimeScale));
        const bool hasSize = subtitle.width > 0 && subtitle.height > 0;
        const auto [width, height] = hasSize ? std::pair(subtitle.width, subtitle.height)
                                             : GetSubtitleCanvasSize(info_.video.width, info_.video.height);
        OSStatus status = noErr;
        std::unique_ptr<SubtitleDecoder> decoder = SubtitleDecoder::CreateForStream(
            subtitle.codec, MakePaletteText(), width, height, int(kReaderTimeScale), &status);
        if (!decoder) ThrowLException(status ? status : kErrNoVideoDecoder);
        return decoder;
    }

    void AddSubtitle(const MPSSubtitleInfo& subtitle) {
        ReaderStream info;
        info.id = subtitle.streamID;
        info.format = subtitle.codec;
        info.language = uint32_t(subtitle.language) & 0xFFFFFF;
        Add(StreamKind::Subtitle, info, nullptr, MakeSubtitleDecoder(subtitle));
    }

    /// VC-1 wants its sequence header before the first packet; it stands before the first picture.
    void GiveHeaders() {
        if (info_.video.codec != FourCC("WVC1") || streams_[0].kind != StreamKind::Video) return;
        constexpr uint8_t kFrame[] = {0, 0, 1, 0x0D};
        while (const MPSAccessUnit* unit = provider_.ReadNextFrame()) {
            if (unit->streamID != info_.video.streamID) continue;
            const auto end = std::ranges::search(unit->bytes, kFrame).begin();
            CodecParameters codec = streams_[0].adapter->GetParameters();
            codec.extradata.assign(unit->bytes.begin(), end);
            streams_[0].adapter = std::make_shared<PlainAdapter>(codec);
            segments_[0] = std::make_shared<SourceSegment>(
                SourceSegment{kAlways, streams_[0].adapter, nullptr, info_.video.codec});
            break;
        }
        provider_.Seek(0);
    }

    /// Captions have the id of the pictures that they lie in.
    size_t FindStream(const MPSAccessUnit& unit) const {
        constexpr OSType kCaptions = FourCC("c608");
        for (size_t i = 0; i < streams_.size(); ++i) {
            const ReaderStream& info = streams_[i].info;
            if (info.id == unit.streamID && (info.format == kCaptions) == (unit.codec == kCaptions)) return i;
        }
        return 0;
    }

    static constexpr ReaderTimeRange kAlways{0, INT64_MAX};

    MPEGSource source_;
    MPSFileInfo info_;
    CMPSProvider provider_;
    int64_t clipPackets_ = 0;  // by a disc's or card's table; 0 unknown
    std::optional<MPEGDamageWatch> watch_;
    struct GroupPlace {
        double time, timeInGroup;
    };
    std::optional<GroupPlace> groupPlace_;  // of the last picture
    int64_t missingStart_ = 0;
    std::optional<int64_t> lastClock_;  // when the last picture was decoded, by the timestamps
    int64_t clockOffset_ = 0;           // from times to timestamps
    std::vector<std::shared_ptr<const SourceSegment>> segments_;  // of each stream
};

}  // namespace

std::unique_ptr<PacketSource> MakeMPEGSource(const MPEGSource& source, const ReaderOptions& options) {
    if (!source.subtitles) return std::make_unique<MPEGPacketSource>(source, options);
    ReaderOptions withoutSubtitles = options;
    withoutSubtitles.subtitle = -1;
    std::vector<std::unique_ptr<PacketSource>> sources;
    sources.push_back(std::make_unique<MPEGPacketSource>(source, withoutSubtitles));
    sources.push_back(
        MakeMovieSource(*source.subtitles, {.video = -1, .audio = -1, .subtitle = options.subtitle}));
    return JoinSources(std::move(sources));
}
