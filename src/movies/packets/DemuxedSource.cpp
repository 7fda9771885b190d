#include "movies/packets/DemuxedSource.h"

#include "core/Errors.h"
#include "core/Zeros.h"
#include "media/bitstream/OggPages.h"
#include "movies/DemuxedMovie.h"
#include "movies/TimeScale.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <ranges>
#include <span>
#include <string>
#include <string_view>
#include <utility>

namespace {

bool EndsInZeros(CBigFile& file) {
    std::array<uint8_t, 64> bytes = {};
    file.ReadAtMost(bytes.data(), bytes.size(),
                    std::max<int64_t>(file.GetLength() - int64_t(bytes.size()), 0));
    return IsAllZero(bytes);
}

}  // namespace

DemuxedSource::DemuxedSource(const std::vector<ChosenTrack>& tracks) {
    const TFSSpec file = tracks.at(0).track->GetMedia().GetDataReference().GetFile();
    if (!file.IsValid()) ThrowLException(kErrNotFound);
    file_ = std::make_shared<CFragmentedFile>(file);
    file_->OpenDataFork();
    for (const ChosenTrack& chosen : tracks) {
        const Media& media = chosen.track->GetMedia();
        const DemuxedStream& stream = *media.GetDemuxedStream();
        const std::vector<TrackSegment> places = MakeTrackSegments(*chosen.track);
        TrackSegment place{{}, 0, 0, kReaderTimeScale, media.GetTimeScale()};
        if (!places.empty()) place = places.front();
        duration_ = std::max(duration_, place.shown.end);
        // Where the file only guesses its length, it is played to its real end.
        if (place.mediaEnd >= stream.startTime + stream.duration) place.shown.end = INT64_MAX;
        chosen_.push_back({.index = stream.index,
                           .timeFactor = stream.timeFactor,
                           .place = place,
                           .header = file_->GetHeader(0)});
    }
    Open();
    statedSize_ = GetStatedSize(*demuxer_, file);
    const double statedSeconds = tracks[0].track->GetMovie().GetDamage().statedSeconds;
    lacksMiddle_ =
        statedSize_ > file_->GetLength() && statedSeconds <= double(duration_) / kReaderTimeScale + 1;
    if (IsOgg()) chain_ = OggChain::Open(file);
    if (LacksContainer() && HoldsPiecesOfContainer(*file_)) damage_.gapTime = 1;
    damage_.mayLackAudio = demuxer_->GetFormatName() == "dv";
    lacksFooter_ = demuxer_->GetFormatName() == "mxf" && GetStreams().size() == 1 && EndsInZeros(*file_);
    const std::vector<platform::DemuxerStream>& inFile = GetStreams();
    for (size_t i = 0; i < tracks.size(); ++i) {
        const Track& track = *tracks[i].track;
        if (size_t(chosen_[i].index) >= inFile.size()) ThrowLException(kErrNoUsableStream);
        const platform::CodecParameters& codec = inFile[size_t(chosen_[i].index)].codec;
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
    demuxer_ =
        platform::Demuxer::Open(MakeByteSource(file_), file_->GetLocation().GetPOSIXPath(), {}, &status);
    if (!demuxer_) ThrowLException(status ? status : kErrNoUsableStream);
    isFresh_ = true;
}

/// Each link has its own headers for the decoder. One that was cut between key pictures has some from before
/// its start.
void DemuxedSource::FollowLink(ChosenStream& chosen) {
    if (std::exchange(chosen.link, chain_->GetLink()) == chain_->GetLink()) return;
    const int64_t start = std::llround(chain_->GetLinkStart() * kReaderTimeScale);
    const ReaderTimeRange shown{std::max(chosen.place.shown.start, start), chosen.place.shown.end};
    chosen.segment = std::make_shared<SourceSegment>(
        SourceSegment{shown, std::make_shared<PlainAdapter>(chain_->GetCodec(chosen.index)), nullptr});
}

/// The recordings on a DV tape may differ in it.
void DemuxedSource::FollowSampleRate(ChosenStream& chosen) {
    const platform::CodecParameters& codec = demuxer_->GetStreams()[size_t(chosen.index)].codec;
    const std::shared_ptr<SampleAdapter>& adapter = chosen.segment->adapter;
    if (!adapter || adapter->GetParameters().sampleRate == codec.sampleRate) return;
    chosen.segment = std::make_shared<SourceSegment>(
        SourceSegment{chosen.place.shown, std::make_shared<PlainAdapter>(codec), nullptr});
}

/// An advertisement in an MP4 stream has its own codecs.
void DemuxedSource::FollowHeader(ChosenStream& chosen, int64_t position) {
    const int64_t header = file_->GetHeader(position);
    if (std::exchange(chosen.header, header) == header) return;
    const auto [other, isNew] = otherStreams_.try_emplace(header);
    if (isNew) {
        const auto demuxer = platform::Demuxer::Open(MakeByteSource(file_, header), {});
        if (demuxer) other->second = demuxer->GetStreams();
    }
    const auto index = size_t(chosen.index);
    const platform::DemuxerStream& stream =
        index < other->second.size() ? other->second[index] : GetStreams()[index];
    chosen.segment = std::make_shared<SourceSegment>(
        SourceSegment{chosen.place.shown, std::make_shared<PlainAdapter>(stream.codec), nullptr});
}

/// Those that the packets name.
const std::vector<platform::DemuxerStream>& DemuxedSource::GetStreams() const {
    return chain_ ? chain_->GetStreams() : demuxer_->GetStreams();
}

/// What was never written has cut the frame. None but PCM ends in so many zeros by itself.
bool DemuxedSource::IsCutByZeros(const platform::Packet& packet) const {
    constexpr size_t kLeast = 80;
    const std::span<const uint8_t> frame = packet.Data();
    const std::string& codec = GetStreams().at(size_t(packet.stream)).codec.codec;
    if (codec.starts_with("pcm")) return progress_.isCutByZeros;  // tells nothing
    if (frame.size() < kLeast || !IsAllZero(frame.last(kLeast))) return false;
    return !IsRawStream() || codec == "dvvideo";  // else the packet holds all up to the file's end
}

/// In a file of audio alone nothing but its missing footer tells this from silence.
bool DemuxedSource::WasNeverWritten(const platform::Packet& packet) const {
    return lacksFooter_ && GetStreams().at(size_t(packet.stream)).codec.codec.starts_with("pcm") &&
           IsAllZero(packet.Data());
}

void DemuxedSource::CountBytes(const platform::Packet& packet) {
    if (chain_ && std::exchange(progress_.link, chain_->GetLink()) != chain_->GetLink())
        progress_.position = progress_.place = -1;  // headers lie between
    const int64_t size = int64_t(packet.Size());
    if (packet.position >= 0) progress_.packetPlace = packet.position;
    progress_.packets.push_back({progress_.packetPlace, size});
    const int64_t start =
        demuxer_->IsSequential() ? std::max(progress_.position, packet.position) : packet.position;
    if (start >= 0) progress_.position = std::max(progress_.position, start + size);
    progress_.isLastPacketCut = packet.damaged;
    progress_.packetEnd = std::max(progress_.packetEnd, packet.position + size);
    progress_.isCutByZeros = IsCutByZeros(packet);
}

/// Demuxers pass over what they can't read, mostly without a word. It shows as bytes between two frames that
/// no packet of any stream accounts for. Several frames may have one place, and the first one behind a hole
/// that of a frame before it.
void DemuxedSource::WatchForHole(int64_t place, int64_t time) {
    constexpr int64_t kMaxFraming = 2048;
    if (place <= progress_.place) return;
    auto& [last, beforeLast] = progress_.placeTimes;
    NoteMissingFragments(place, {beforeLast, time});
    // Blocks may be padded, so what is left over between each two packets counts, not the sum.
    std::ranges::sort(progress_.packets, {}, &PlacedBytes::place);
    // Large frames have a header in each block.
    constexpr int64_t kBlockHeader = 64;
    const int64_t blockSize = demuxer_->GetBlockSize(),
                  fullBlock = blockSize > 0 ? std::clamp<int64_t>(blockSize, 2 * kBlockHeader, 2048) : 2048;
    int64_t unaccounted = 0, accounted = progress_.place;
    const auto passTo = [&](int64_t next) {
        unaccounted = std::max(unaccounted, next - accounted);
        accounted = std::max(accounted, next);
    };
    const auto here = std::ranges::lower_bound(progress_.packets, place, {}, &PlacedBytes::place);
    for (auto packet = progress_.packets.begin(); packet != here; ++packet) {
        if (packet->place < progress_.place) continue;
        passTo(packet->place);
        accounted += packet->size + packet->size * kBlockHeader / (fullBlock - kBlockHeader);
    }
    passTo(place);
    progress_.packets.erase(progress_.packets.begin(), here);
    // An ASF file's blocks lie side by side; where bytes were deleted, they are out of step.
    const bool isOutOfStep =
        demuxer_->GetFormatName() == "asf" && blockSize > 0 && (place - progress_.place) % blockSize != 0;
    if (progress_.place >= 0 && demuxer_->IsSequential() &&
        (unaccounted > kMaxFraming + blockSize || isOutOfStep))
        damage_.holes.push_back({beforeLast, time});
    beforeLast = std::exchange(last, time);
    progress_.place = place;
}

/// Key frames come in order. Where they go back, another recording was written behind the first one, and it
/// seems to play at a time that is over. A single one may have a false time.
void DemuxedSource::WatchClock(int64_t keyTime) {
    auto& [beforeLast, last] = progress_.keyTimes;
    if (keyTime + kReaderTimeScale / 2 < std::min(beforeLast, last) && damage_.gapTime == 0)
        damage_.gapTime = progress_.time;
    beforeLast = std::exchange(last, keyTime);
}

void DemuxedSource::NoteMissingFragments(int64_t place, const ReaderTimeRange& range) {
    const std::vector<int64_t>& resumptions = file_->GetResumptions();
    const auto next = std::ranges::upper_bound(resumptions, progress_.place);
    if (next == resumptions.end() || *next > place) return;
    if (progress_.place < 0 && !progress_.isFromStart) return;
    damage_.holes.push_back(range);
    if (progress_.place >= 0) return;
    // The source's times begin with the first fragment that is there. Those of a broadcast may count from
    // anywhere; then the bytes tell how much is missing.
    const int64_t length = file_->GetLength() - *next;
    const int64_t start = MultiplyDivide(demuxer_->GetStartMicroseconds(), kReaderTimeScale, 1'000'000),
                  guess = MultiplyDivide(duration_, *next, std::max<int64_t>(length, 1));
    const bool isExact = file_->LacksStart() || start < 2 * guess;
    damage_.closedTime = isExact ? std::max<int64_t>(start, 0) : guess;
}

OSStatus DemuxedSource::ReadPacket(platform::Packet& packet) {
    if (chain_) return chain_->Read(packet);
    return oggLink_ ? oggLink_->Read(packet) : demuxer_->Read(packet);
}

/// One stream may lack packets while the others go on.
void DemuxedSource::WatchStream(size_t stream, bool followsGap, int64_t time) {
    int64_t& end = progress_.streamEnds[stream];
    if (followsGap) damage_.gaps.push_back({streams_[stream].kind, {end, std::max(end, time)}, true});
    end = std::max(end, time);
}

void DemuxedSource::NoteMissingEnds() {
    for (const auto& [stream, end] : progress_.streamEnds) {
        const int index = chosen_[stream].index;
        if (chain_ ? chain_->LacksEnd(index) : oggLink_ && oggLink_->LacksEnd(index))
            damage_.gaps.push_back({streams_[stream].kind, {end, progress_.time}, true});
    }
}

/// These formats tell at most the length of the longest stream.
void DemuxedSource::NoteEarlyEndOfAudio() {
    for (size_t i = 0; i < streams_.size(); ++i) {
        if (streams_[i].kind != StreamKind::Audio) continue;
        const auto last = progress_.streamEnds.find(i);
        const int64_t end = last == progress_.streamEnds.end() ? progress_.start : last->second;
        if (progress_.otherAudioEnd - end > SourceDamage::kSilentCredits)
            damage_.gaps.push_back({StreamKind::Audio, {end, progress_.otherAudioEnd}, true});
    }
}

/// Of a streamed ASF film, which has no length: others follow the last block that could be read.
bool DemuxedSource::HasMoreBlocks() const {
    constexpr std::string_view kStart("\x82\0\0", 3);  // error correction data
    const int64_t block = demuxer_->GetBlockSize(), place = progress_.packetPlace;
    if (demuxer_->GetFormatName() != "asf" || !demuxer_->IsDurationGuessed() || block <= 0 || place < 0)
        return false;
    const auto isBlock = [&](int64_t index) {
        std::array<char, kStart.size()> bytes = {};
        file_->ReadAtMost(bytes.data(), bytes.size(), place + index * block);
        return std::string_view(bytes.data(), bytes.size()) == kStart;
    };
    // The last frame itself may fill several.
    const int64_t next = (progress_.position - place) / block + 2,
                  count = (file_->GetLength() - place) / block;
    const bool isTorn = isBlock(count);
    return isTorn || (next < count && (isBlock(next) || isBlock(count - 1)));
}

/// Of an ASF film: another one was joined to its end, and isn't read.
bool DemuxedSource::IsFollowedByFile() const {
    if (demuxer_->GetFormatName() != "asf" || statedSize_ == 0) return false;
    std::array<uint8_t, 16> id = {}, next = {};
    file_->ReadAtMost(id.data(), id.size(), 0);
    file_->ReadAtMost(next.data(), next.size(), statedSize_);
    return id == next;
}

void DemuxedSource::NoteEndOfFile() {
    constexpr int64_t kMaxTrailer = 64 << 10;  // of whole files
    const int64_t size = file_->GetLength();
    NoteEarlyEndOfAudio();
    damage_.hasTail = LacksContainer() ||
                      (progress_.position >= 0 &&
                       size - (progress_.position - progress_.rawStream.CountForeignBytes()) > kMaxTrailer);
    const bool growsWhenRead = demuxer_->GetFormatName() == "rm";  // frames get a table of their slices
    const bool passesEnd = progress_.packetEnd > size && !growsWhenRead;
    damage_.breaksOff = passesEnd || progress_.isLastPacketCut || demuxer_->EndedInPacket() ||
                        progress_.rawStream.EndsTorn() || (damage_.hasTail && progress_.isCutByZeros) ||
                        HasMoreBlocks() || IsFollowedByFile();
    if (IsOgg()) {
        damage_.breaksOff |=
            FindOggEndAt(*file_, std::min(size, progress_.position + int64_t(kMaxOggPageSize))) !=
            OggEnd::kMarked;
        NoteMissingEnds();
    }
    // Some formats give every stream the length of the longest.
    // The last picture of a slide show stands for about as long as the one before it.
    const ReaderTimeRange& lastStep = progress_.lastSilence;
    const bool isSlideShow = progress_.time - lastStep.end < kReaderTimeScale / 4;
    const int64_t lastLength = kReaderTimeScale + (isSlideShow ? lastStep.end - lastStep.start : 0);
    const bool endsEarly = damage_.breaksOff || duration_ - progress_.time > lastLength;
    // The length of a movie in fragments is only that of those which were found, an Ogg file's that of its
    // last page. A RealMedia file that is recorded claims an hour.
    const bool isUnknown = IsOgg() || (demuxer_->GetFormatName() == "rm" && statedSize_ == 0);
    const bool isStated =
        !demuxer_->IsDurationGuessed() && !isUnknown && (demuxer_->IsSequential() || !damage_.breaksOff);
    if (endsEarly && isStated) damage_.statedEnd = duration_;
}

void DemuxedSource::JumpTo(int64_t time) {
    constexpr int64_t kAudioBeforePictures = kReaderTimeScale / 10;
    const int64_t start = std::max<int64_t>(time, 0);
    progress_ = {.start = start, .time = start, .isFromStart = time <= kAudioBeforePictures};
    const ChosenStream& leading = chosen_[GetLeadingStream()];
    const int64_t streamTime = time > 0 ? leading.place.ToMediaTime(time) / leading.timeFactor : 0;
    if (chain_) return chain_->Seek(leading.index, streamTime);
    isFresh_ &= time <= 0;
    if (time <= 0 ? !isFresh_ : demuxer_->Seek(leading.index, streamTime) != noErr) Open();
    if (IsOgg()) oggLink_.emplace(*file_, *demuxer_);
}

bool DemuxedSource::Fetch(SourcePacket& packet) {
    isFresh_ = false;
    for (;;) {
        platform::Packet read;
        const OSStatus status = ReadPacket(read);
        if (status == kErrEndOfFile || status == kErrNoUsableStream) {
            NoteEndOfFile();
            return false;
        }
        if (status) ThrowLException(status);
        CountBytes(read);
        if (WasNeverWritten(read)) {
            progress_.isLastPacketCut = true;
            continue;
        }
        const auto chosen = std::ranges::find(chosen_, read.stream, &ChosenStream::index);
        if (chosen == chosen_.end()) {
            if (GetStreams()[size_t(read.stream)].codec.kind == StreamKind::Audio)
                progress_.otherAudioEnd = progress_.time;
            continue;
        }
        if (chain_) FollowLink(*chosen);
        if (demuxer_->GetFormatName() == "dv") FollowSampleRate(*chosen);
        if (streams_[size_t(chosen - chosen_.begin())].kind != StreamKind::Subtitle)
            FollowHeader(*chosen, read.position);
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
        const int64_t time = std::max(packet.packet.pts, packet.packet.dts);
        if (time == platform::kNoTime) return true;
        // Damage can make any number a time.
        if (time > std::max(progress_.time, duration_) + kMaxStepBehindEnd) return true;
        // Pictures before the wanted place are only there for others to refer to.
        SourceDamage ignored;
        if (IsRawStream())
            progress_.rawStream.AddPicture(read, demuxer_->GetStreams()[size_t(read.stream)].codec.codec,
                                           time, time >= progress_.time ? damage_ : ignored);
        WatchStream(packet.stream, read.followsGap, time);
        if (!IsOgg() && time > progress_.time + kReaderTimeScale / 4) {
            progress_.lastSilence = {progress_.time, time};
            if (lacksMiddle_) damage_.holes.push_back(progress_.lastSilence);
        }
        progress_.time = std::max(progress_.time, time + packet.packet.duration);
        if (packet.stream == GetLeadingStream()) {
            // DV frames lie side by side.
            const int64_t size = std::exchange(progress_.frameSize, int64_t(read.Size()));
            const bool isOutOfStep = demuxer_->GetFormatName() == "dv" && progress_.place >= 0 &&
                                     (read.position - progress_.place) % size != 0;
            if (isOutOfStep && damage_.gapTime == 0) damage_.gapTime = time;
            if (read.key) WatchClock(time);
            WatchForHole(read.position, time);
        }
        return true;
    }
}
