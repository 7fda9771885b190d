// Packets of MPEG program, transport and elementary streams, as our own demuxer cuts them.
#include "core/Errors.h"
#include "media/discs/DiscFolders.h"
#include "media/discs/DiscTitles.h"
#include "media/mpeg/CMPSProvider.h"
#include "media/mpeg/MPSFileInfo.h"
#include "media/mpeg/StreamKinds.h"
#include "movies/TimeScale.h"
#include "movies/decode/LossMeter.h"
#include "movies/packets/OnePassSource.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>

namespace {

using platform::CodecParameters;

struct CodecRow {
    OSType code;
    const char* codec;
};
/// The analysis' codes, and what the platform's decoders call them.
constexpr CodecRow kCodecs[] = {
    {FourCC("mpv "), "mpeg2video"}, {FourCC("mp4v"), "mpeg4"},    {FourCC("h264"), "h264"},
    {FourCC("WVC1"), "vc1"},        {FourCC("mpa "), "mp3"},      {FourCC("ac-3"), "ac3"},
    {FourCC("ec-3"), "eac3"},       {FourCC("dts "), "dts"},      {FourCC("mlp "), "truehd"},
    {FourCC("aac "), "aac"},        {FourCC("loas"), "aac_latm"}, {FourCC("pcms"), "s302m"},
    {FourCC("pcmv"), "pcm_bluray"}, {FourCC("pcmd"), "pcm_dvd"},
};

CodecParameters DescribeCodec(StreamKind kind, OSType code) {
    const auto row = std::ranges::find(kCodecs, code, &CodecRow::code);
    if (row == std::end(kCodecs)) ThrowLException(kErrNoVideoDecoder);
    CodecParameters codec;
    codec.kind = kind;
    codec.codec = row->codec;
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
    if (entry == entries.end()) ThrowLException(kErrBadParameter);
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

        if (options.video > 0 && options.video != info_.video.streamID) ThrowLException(kErrBadParameter);
        if (options.video >= 0 && info_.video.codec) AddVideo();
        if (const MPSAudioInfo* audio =
                Choose(info_.audio, options.audio, std::max(ChooseDefaultAudioTrack(info_), 0)))
            AddAudio(*audio);
        if (const MPSSubtitleInfo* subtitle = Choose(info_.subtitles, options.subtitle, -1))
            AddSubtitle(*subtitle);
        if (streams_.empty()) ThrowLException(kErrNoUsableStream);

        std::vector<CMPSProvider::Stream> wanted;
        for (const Stream& stream : streams_) wanted.push_back({stream.info.format, stream.info.id});
        const OSStatus status =
            provider_.OpenStreams(source_.location, wanted, source_.ranges, source_.openFile);
        if (status) ThrowLException(status);
        NoteMissingParts();
        GiveHeaders();
    }

    int64_t GetDuration() const override { return info_.duration * kReaderTimePerTick; }

protected:
    void JumpTo(int64_t time) override {
        lastStamp_.reset();
        hole_.reset();
        followsLoss_ = false;
        lastEnd_ = latestTime_ = 0;
        jumpTime_ = time;
        if (time > 0)
            provider_.SeekToTime(time / kReaderTimePerTick);
        else
            provider_.Seek(0);
        for (size_t i = 0; i < streams_.size(); ++i)
            places_[i] = {.time = time / kReaderTimePerTick, .passedBytes = CountPassedBytes(i)};
    }

    bool Fetch(SourcePacket& packet) override {
        const MPSAccessUnit* unit = provider_.ReadNextFrame();
        if (!unit) {
            if (provider_.GetStatus()) ThrowLException(provider_.GetStatus());
            NoteEndOfFile();
            return false;
        }
        packet = {};
        packet.stream = FindStream(*unit);
        FollowCodec(packet.stream, unit->codec);
        // Recorders and editors go on with a key picture, damage with any.
        followsLoss_ |= packet.stream == 0 && unit->followsGap && unit->frameType > 1;
        WatchForGap(packet.stream, *unit);
        NotePassedBytes(packet.stream, unit->time);
        if (unit->time != MPSAccessUnit::kNoTime) NoteAudioBeforeStart(packet.stream, -unit->time);
        packet.segment = segments_[packet.stream];
        if (packet.stream == 0 && (unit->pts != 0 || IsElementary()) && unit->time != MPSAccessUnit::kNoTime)
            WatchForHole(*unit);
        packet.packet = platform::Packet(unit->bytes);
        packet.packet.pts = ToReaderTime(unit->time);
        packet.packet.dts = ToReaderTime(unit->decodeTime);
        packet.packet.position = unit->position;
        NoteEnd(*unit);
        packet.packet.key = unit->frameType == 1;
        return true;
    }

private:
    /// What a unit tells of its place.
    struct Stamp {
        int64_t time, offset, unreadableBytes,
            position;  // the offset is the timestamp less the time, in ticks
    };

    /// Unreadable bytes that the units haven't passed yet.
    struct Hole {
        int64_t time, position;         // of a unit before it
        int64_t bytes = 0, behind = 0;  // a position
    };

    static int64_t ToReaderTime(int64_t ticks) {
        return ticks == MPSAccessUnit::kNoTime ? platform::kNoTime : ticks * kReaderTimePerTick;
    }

    void FollowCodec(size_t stream, OSType codec) {
        std::shared_ptr<const SourceSegment>& segment = segments_[stream];
        if (codec == segment->format) return;
        const auto adapter = std::make_shared<PlainAdapter>(DescribeCodec(streams_[stream].kind, codec));
        segment = std::make_shared<SourceSegment>(SourceSegment{kAlways, adapter, nullptr, codec});
    }

    /// What came in place of the stream's units.
    int64_t CountPassedBytes(size_t stream) const {
        const bool isAudio = streams_[stream].kind == StreamKind::Audio;
        return provider_.GetUnknownBytes(streams_[stream].info.id) +
               (isAudio ? provider_.GetOtherAudioBytes() : 0);
    }

    /// Since the stream's last unit; what comes now has this time.
    void NotePassedBytes(size_t stream, int64_t time) {
        if (time == MPSAccessUnit::kNoTime) return;
        Place& last = places_[stream];
        const int64_t passedBytes = CountPassedBytes(stream);
        if (passedBytes > last.passedBytes)
            AppendRange(damage_.holes, {last.time * kReaderTimePerTick, time * kReaderTimePerTick});
        last.time = time;
        last.passedBytes = passedBytes;
    }

    void WatchForGap(size_t stream, const MPSAccessUnit& unit) {
        Place& last = places_[stream];
        last.followsGap |= unit.followsGap && last.hasUnits;
        last.hasUnits = true;
        if (unit.pts == 0 || !std::exchange(last.followsGap, false)) return;  // else its time is only counted
        const auto [start, end] = std::minmax(last.time, unit.time);
        damage_.gaps.push_back(
            {streams_[stream].kind, {ToReaderTime(start), ToReaderTime(end)}, stream == 0 && followsLoss_});
    }

    /// The first picture is time 0. Recordings begin anywhere, so some audio comes before the first key
    /// picture; but no longer than from one to the next.
    void NoteAudioBeforeStart(size_t stream, int64_t lead) {
        constexpr int64_t kLongestGroup = 10 * kTicksPerSecond;
        if (streams_[stream].kind != StreamKind::Audio || lead <= kLongestGroup) return;
        damage_.audioBeforeStart = std::max(damage_.audioBeforeStart, lead * kReaderTimePerTick);
    }

    /// With what lies between its packets. The file's last unit has swallowed all that nothing recognised.
    void NoteEnd(const MPSAccessUnit& unit) {
        const auto size = int64_t(unit.bytes.size());
        const int64_t believed = largestUnit_ > 0 ? std::min(size, largestUnit_) : size;
        lastEnd_ = std::max(lastEnd_, unit.position + 2 * believed);
        largestUnit_ = std::max(largestUnit_, size);
    }

    /// A unit ends, and comes out, when the next one begins; so bytes that were passed over before the last
    /// unit came out may lie behind it.
    void WatchForHole(const MPSAccessUnit& unit) {
        // No picture takes more room than its pixels: what follows it was taken for a part of it.
        const auto size = int64_t(unit.bytes.size());
        if (IsElementary() && largestUnit_ > 0 && size > int64_t(unit.width) * unit.height * 3 / 2)
            swallowedBytes_ += std::max<int64_t>(size - largestUnit_, 0);
        const Stamp now{unit.time * kReaderTimePerTick, IsElementary() ? 0 : unit.pts - unit.time,
                        provider_.GetUnreadableBytes() + swallowedBytes_, unit.position};
        if (!lastStamp_) offset_ = now.offset;
        const Stamp last = lastStamp_.value_or(now);
        lastStamp_ = now;
        lacksPictures_ = double(unit.time - latestTime_) > 1.5 * unit.duration;
        latestTime_ = std::max(latestTime_, unit.time);
        if (now.unreadableBytes > last.unreadableBytes) {
            if (!hole_) hole_ = {last.time, last.position};
            hole_->bytes += now.unreadableBytes - last.unreadableBytes;
            hole_->behind = provider_.GetPosition();
        }
        if (IsElementary() && !hole_ && now.time >= jumpTime_) {
            // More exact than what was guessed from unreadable bytes.
            missingTime_ += std::llround(unit.missingTime * kReaderTimePerTick);
            damage_.closedTime = std::max(damage_.closedTime, missingTime_);
        }
        const bool followsLoss = std::exchange(followsLoss_, false);
        if (IsElementary() && (unit.codec == FourCC("h264") || unit.codec == FourCC("mp4v")))
            CountGap(followsLoss, latestTime_ * kReaderTimePerTick);
        if (followsLoss && now.time - last.time > kMoment) AppendRange(damage_.holes, {last.time, now.time});
        if (now.offset != offset_) {
            // A single timestamp may be damaged: two must agree.
            const bool isLoss = (hole_ || followsLoss) && now.time >= jumpTime_;
            if (now.offset == jump_.offset)
                damage_.closedTime += jump_.closedTime, offset_ = now.offset;
            else
                jump_ = {now.offset, isLoss ? MeasureClosedHole(now.offset - offset_,
                                                                hole_ ? hole_->bytes : 0, followsLoss)
                                            : 0};
        }
        if (!hole_) return;
        if (unit.position >= provider_.GetUnreadableEnd())
            AppendRange(damage_.holes, {hole_->time, now.time});
        if (unit.position < hole_->behind) return;
        if (IsElementary() && now.time >= jumpTime_)
            NoteCountedHole(hole_->bytes, hole_->position, hole_->time);
        hole_.reset();
    }

    /// H.264 has no time codes, only numbers of pictures, and MPEG-4 may do without. Some encoders don't
    /// count properly; that shows again and again.
    void CountGap(bool followsLoss, int64_t time) {
        constexpr int64_t kMinPictures = 25;  // for each gap
        ++pictures_;
        if (followsLoss && gaps_++ == 0) firstGap_ = time;
        damage_.gapTime = gaps_ * kMinPictures <= pictures_ ? firstGap_ : 0;
    }

    /// The provider takes a long jump of the timestamps out of the times. It is as long as the hole, unless
    /// the clock has begun anew in there. Without a trace of the bytes, minutes may be a recorder's pause.
    int64_t MeasureClosedHole(int64_t jumpTicks, int64_t bytes, bool followsLoss) const {
        constexpr int64_t kPause = 60 * kReaderTimeScale;
        const int64_t jump = (jumpTicks & 0x1FFFFFFFF) * kReaderTimePerTick;
        const int64_t estimate =
            MultiplyDivide(bytes, GetDuration(), std::max<int64_t>(provider_.GetFileSize(), 1));
        if (followsLoss && jump <= kPause) return jump;
        return jump / 10 <= estimate ? jump : estimate > kShortHole ? estimate : 0;
    }

    bool IsElementary() const { return provider_.GetLayout() == CMPSProvider::Layout::kElementaryStream; }

    /// These streams state no length. The video may end before the audio, but a file that goes on without
    /// either has changed to what isn't read.
    void NoteEndOfFile() {
        constexpr int64_t kSmall = 16 << 10, kLongEnd = 2 * kTicksPerSecond;
        const int64_t end = std::ranges::max(places_, {}, &Place::time).time;
        damage_.lacksLengths = true;
        // Recordings end anywhere, but in all streams at once.
        for (size_t i = 0; i < streams_.size(); ++i)
            if (end - places_[i].time > kLongEnd && provider_.EndsTorn(streams_[i].info.id))
                damage_.gaps.push_back(
                    {streams_[i].kind, {ToReaderTime(places_[i].time), ToReaderTime(end)}, true});
        for (size_t i = 0; i < streams_.size(); ++i) NotePassedBytes(i, end);
        if (!lastStamp_) return;
        const int64_t size = provider_.GetFileSize();
        damage_.breaksOff |=
            provider_.IsLastPacketCut() || provider_.GetContentEnd() - lastEnd_ > std::max(kSmall, size / 20);
        const int64_t unreadable = (hole_ ? hole_->bytes : 0) + provider_.GetUnreadableBytes() +
                                   swallowedBytes_ - lastStamp_->unreadableBytes;
        damage_.hasTail = unreadable > kSmall;
        // Bare pictures are counted, so there is none missing before the last one unless it was behind it.
        damage_.breaksOff |= damage_.hasTail && IsElementary() && lacksPictures_;
        damage_.hasTail |= IsElementary();
    }

    /// A disc's tables state how much there is of a title. Which of its bytes are gone they can't tell, so
    /// any gap between frames may be where they were.
    void NoteMissingParts() {
        constexpr int64_t kPacketSize = 188, kPadding = 32;  // packets
        const int64_t packets = FindClipInformation(source_.location).packetCount - kPadding;
        if (provider_.GetFileSize() >= std::max(source_.ranges.GetLength(), packets * kPacketSize)) return;
        damage_.statedEnd = source_.ranges.GetDuration() * kReaderTimePerTick;
        damage_.holes.push_back({0, damage_.statedEnd});
        damage_.breaksOff = damage_.statedEnd == 0;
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
        places_.emplace_back();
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

    void AddAudio(const MPSAudioInfo& audio) {
        const bool lpcm = audio.codec == FourCC("lpcm");
        CodecParameters codec = DescribeCodec(StreamKind::Audio, lpcm ? audio.subCode : audio.codec);
        codec.sampleRate = audio.sampleRate;
        codec.channels = audio.channels;
        ReaderStream info;
        info.id = audio.streamID;
        info.hasExactTimes = true;
        info.format = lpcm ? audio.subCode : audio.codec;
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

    void AddSubtitle(const MPSSubtitleInfo& subtitle) {
        const bool hasSize = subtitle.width > 0 && subtitle.height > 0;
        const auto [width, height] = hasSize ? std::pair(subtitle.width, subtitle.height)
                                             : GetSubtitleCanvasSize(info_.video.width, info_.video.height);
        OSStatus status = noErr;
        std::shared_ptr<SubtitleDecoder> decoder = SubtitleDecoder::CreateForStream(
            subtitle.codec, MakePaletteText(), width, height, int(kReaderTimeScale), &status);
        if (!decoder) ThrowLException(status ? status : kErrNoVideoDecoder);
        ReaderStream info;
        info.id = subtitle.streamID;
        info.format = subtitle.codec;
        info.language = uint32_t(subtitle.language) & 0xFFFFFF;
        Add(StreamKind::Subtitle, info, nullptr, decoder);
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
    static constexpr int64_t kMoment = kReaderTimeScale / 2;

    MPEGSource source_;
    MPSFileInfo info_;
    CMPSProvider provider_;
    std::optional<Stamp> lastStamp_;  // of the first stream
    std::optional<Hole> hole_;
    int64_t pictures_ = 0, gaps_ = 0, firstGap_ = 0;
    int64_t swallowedBytes_ = 0;
    int64_t missingTime_ = 0;  // by a bare stream's time codes
    int64_t offset_ = 0;       // of the timestamps from the times
    struct {
        int64_t offset = 0, closedTime = 0;  // the new one, and what was lost there
    } jump_;
    bool followsLoss_ = false;  // pictures are missing since `lastStamp_`
    int64_t jumpTime_ = 0, lastEnd_ = 0, largestUnit_ = 0, latestTime_ = 0;
    bool lacksPictures_ = false;  // that are shown before the last one

    // Of each stream:
    std::vector<std::shared_ptr<const SourceSegment>> segments_;
    struct Place {
        int64_t time = 0, passedBytes = 0;
        bool hasUnits = false, followsGap = false;  // pieces of the stream are missing since then
    };
    std::vector<Place> places_;  // where its last unit was
};

}  // namespace

std::unique_ptr<PacketSource> MakeMPEGSource(const MPEGSource& source, const ReaderOptions& options) {
    return std::make_unique<MPEGPacketSource>(source, options);
}
