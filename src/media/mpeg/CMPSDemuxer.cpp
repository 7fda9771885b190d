#include "media/mpeg/CMPSDemuxer.h"

#include "Lib/AV/ts/TSPacket.h"
#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "core/Zeros.h"
#include "media/mpeg/PESHeaders.h"
#include "media/mpeg/StreamKinds.h"
#include "media/sources/SourceFiles.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

namespace {

constexpr size_t kWindowSize = 256 << 10;
constexpr size_t kMaxPESPacketSize = 6 + 0xFFFF;
constexpr size_t kMaxStuffing = 64;
constexpr int64_t kMaxPackSize = 4096;  // of discs; other files may have a header twice a second
constexpr size_t kElementaryPiece = 16384;
constexpr size_t kStreamIDs = 8192;  // PIDs; program streams need 512

constexpr uint8_t kProgramEnd = 0xB9, kPackHeader = 0xBA, kSystemHeader = 0xBB, kPrivateStream1 = 0xBD;

/// Where the clock goes back, or far on, another recording begins, or the same goes on much later: its
/// pictures refer to none before. Receivers that connect once more repeat a moment. What has no sound isn't
/// television, and may pause.
bool IsElsewhere(int64_t lastClock, int64_t clock, bool hasSound) {
    constexpr int64_t kMostRepeated = kTicksPerSecond;
    const int64_t step = GetTimestampStep(lastClock, clock);
    return lastClock != 0 && (step < -kMostRepeated || (hasSound && step > kMostApart));
}

/// A single false one is followed by one from elsewhere.
bool GoesOn(int64_t clock, int64_t next) {
    return ((next - clock) & kTimestampMask) <= kTicksPerSecond;
}

/// Unless it was passed before.
void AddPlace(std::vector<int64_t>& places, int64_t position) {
    if (places.empty() || places.back() < position) places.push_back(position);
}

}  // namespace

CMPSDemuxer::CMPSDemuxer() : states_(kStreamIDs) {}

CMPSDemuxer::CMPSDemuxer(std::shared_ptr<CBigFile> openFile) : CMPSDemuxer() {
    if (const OSStatus status = Open({}, {}, std::move(openFile))) ThrowLException(status);
}

CMPSDemuxer::~CMPSDemuxer() = default;

OSStatus CMPSDemuxer::Open(const TFSSpec& source, const CFileRangeList& ranges,
                           std::shared_ptr<CBigFile> openFile) {
    try {
        file_ = OpenMPEGFile(source, ranges, std::move(openFile));
        layout_ = DetectContainer(*file_);
        fileSize_ = file_->GetLength();
        rangeStarts_ = {0};
        for (const CFileRange& range : ranges) rangeStarts_.push_back(rangeStarts_.back() + range.length);
        if (!ranges.empty()) rangeStarts_.pop_back();
        titleDuration_ = ranges.GetDuration();
        window_.resize(kWindowSize);
        CMPSDemuxer::Seek(0);
    } catch (const LException& error) {
        return error.GetCode();
    }
    return noErr;
}

void CMPSDemuxer::Seek(int64_t position) {
    position = std::clamp<int64_t>(position, 0, fileSize_);
    if (layout_ == Layout::kTransportStream) position -= position % av::kTSPacketSize;
    windowPosition_ = position;
    windowStart_ = windowEnd_ = 0;
    clock_.Jump();
    clockLeap_ = 0;
    packPosition_ = position;
    if (position == 0 && follower_.GoHome()) FollowProgram();
    nextRange_ =
        size_t(std::upper_bound(rangeStarts_.begin(), rangeStarts_.end(), position) - rangeStarts_.begin());
    passedRanges_ = 0;
    tableCounter_.reset();
    for (PIDState& state : states_) state.reader.Jump();
    if (layout_ != Layout::kProgramStream) return;
    for (Followed* followed : {&sound_, &pictures_}) {
        followed->follower.Jump(position);
        SetStandIn(*followed, -1);
    }
    // What lies before the next pack belongs to packets whose beginning is not read.
    while (windowPosition_ < end_) {
        const std::span<const uint8_t> bytes = FillWindow(4);
        if (bytes.size() < 4) return;
        const size_t at = FastFindStartCodePrefix(bytes);
        if (at + 4 > bytes.size()) {
            Consume(bytes.size() - 3);
        } else if (bytes[at + 3] == kPackHeader) {
            Consume(at);
            return;
        } else {
            Consume(at + 3);
        }
    }
}

/// Only transport streams number their packets.
void CMPSDemuxer::RecallPackets(std::span<const int32_t> streamIDs) {
    constexpr int64_t kBlock = av::kTSPacketSize * 1024, kFarthest = 16 << 20;
    if (layout_ != Layout::kTransportStream) return;
    std::set<int> awaited;
    for (int pid = 0; pid < int(states_.size()); ++pid)
        if (IsSelected(pid) && std::ranges::count(streamIDs, GetStreamID(pid))) awaited.insert(pid);
    std::vector<uint8_t> block;
    for (int64_t end = windowPosition_; end > 0 && !awaited.empty() && windowPosition_ - end < kFarthest;) {
        const int64_t start = std::max<int64_t>(end - kBlock, 0);
        block.resize(size_t(end - start));
        size_t at =
            file_->ReadAtMost(block.data(), block.size(), start) / av::kTSPacketSize * av::kTSPacketSize;
        while (at > 0 && !awaited.empty()) {
            at -= av::kTSPacketSize;
            const av::TSPacketRef packet{&block[at]};
            if (block[at] != av::kTSSyncByte || packet.HasTransportError() || packet.IsScrambled()) continue;
            const int pid = packet.GetPID();
            if (!awaited.contains(pid) || av::TSPacketGetPayload(packet).empty()) continue;
            states_[size_t(pid)].reader.Recall(packet);
            awaited.erase(pid);
        }
        end = start;
    }
}

void CMPSDemuxer::SelectStreams(std::span<const int32_t> streamIDs) {
    hasChosen_ = true;
    for (PIDState& state : states_) {
        state.selected = false;
        state.streamID = -1;
        state.newKey = av::kStreamNone;
    }
    for (const int32_t id : streamIDs)
        if (id >= 0 && size_t(id) < states_.size()) states_[size_t(id)].selected = true;
    follower_.Choose(streamIDs);
    const auto chooseOnly = [streamIDs](Followed& followed, SoundFollower::IsOfKind isOfKind) {
        const bool isOnly = std::ranges::count_if(streamIDs, isOfKind) == 1;
        followed.follower.Choose(isOnly ? *std::ranges::find_if(streamIDs, isOfKind) : -1);
        followed.standIn = -1;
    };
    chooseOnly(sound_, SoundFollower::IsAudio);
    chooseOnly(pictures_, SoundFollower::IsVideo);
}

bool CMPSDemuxer::IsSelected(int32_t streamID) const {
    return states_[size_t(streamID)].selected;
}

/// The one as which packets of this PID are delivered.
int32_t CMPSDemuxer::GetStreamID(int pid) const {
    const int32_t id = states_[size_t(pid)].streamID;
    return id >= 0 ? id : pid;
}

bool CMPSDemuxer::ReadNextPacket(MPSPacket& packet) {
    packet = {};
    if (!ReadAnyPacket(packet)) return false;
    repair_.Repair(packet.streamID, packet.clock.time, packet);
    return true;
}

bool CMPSDemuxer::ReadAnyPacket(MPSPacket& packet) {
    switch (layout_) {
        case Layout::kTransportStream:
            return ReadTransportPacket(packet);
        case Layout::kProgramStream:
            return ReadProgramPacket(packet);
        case Layout::kElementaryStream:
            return ReadElementaryPacket(packet);
        case Layout::kNone:
            break;
    }
    return false;
}

/// The unread bytes: at least as many as asked for, fewer only at the end.
std::span<const uint8_t> CMPSDemuxer::FillWindow(size_t least) {
    if (windowEnd_ - windowStart_ < least) {
        std::memmove(window_.data(), window_.data() + windowStart_, windowEnd_ - windowStart_);
        windowEnd_ -= windowStart_;
        windowStart_ = 0;
        if (stop_.stop_requested()) ThrowLException(kErrCancelled);
        if (readObserver_) readObserver_();
        windowEnd_ += file_->ReadAtMost(window_.data() + windowEnd_, window_.size() - windowEnd_,
                                        windowPosition_ + int64_t(windowEnd_));
    }
    return {window_.data() + windowStart_, windowEnd_ - windowStart_};
}

void CMPSDemuxer::Consume(size_t count) {
    windowStart_ += count;
    windowPosition_ += int64_t(count);
}

void CMPSDemuxer::PassOver(size_t count) {
    unreadableBytes_ += int64_t(count);
    Consume(count);
    unreadableEnd_ = windowPosition_;
}

/// Within a piece of a disc's title the clock goes on behind whatever is missing.
int64_t CMPSDemuxer::GetLongestHole() const {
    constexpr int64_t kFewPacks = 64 << 10;
    const bool followsHole = unreadableBytes_ - lostBeforeClock_ > kFewPacks;
    return followsHole ? titleDuration_ : 0;
}

/// In another piece of the title the clock may be any.
void CMPSDemuxer::WatchRanges() {
    while (nextRange_ < rangeStarts_.size() && windowPosition_ >= rangeStarts_[nextRange_]) {
        ++nextRange_;
        ++passedRanges_;
        clock_.Break();
    }
}

// Transport streams

bool CMPSDemuxer::ReadTransportPacket(MPSPacket& packet) {
    while (windowPosition_ < end_) {
        const std::span<const uint8_t> bytes = FillWindow(2 * av::kTSPacketSize);
        if (bytes.size() < av::kTSPacketSize) {
            isLastPacketCut_ |=
                !bytes.empty() && bytes[0] == av::kTSSyncByte && unreadableEnd_ != windowPosition_;
            return false;
        }
        if (bytes[0] != av::kTSSyncByte) {
            isLastPacketCut_ |= bytes[0] == 0 && unreadableEnd_ != windowPosition_ && EndsInZeros();
            // Damaged: go on where two packets follow each other.
            size_t skip = 1;
            while (skip + av::kTSPacketSize < bytes.size() &&
                   (bytes[skip] != av::kTSSyncByte || bytes[skip + av::kTSPacketSize] != av::kTSSyncByte))
                ++skip;
            PassOver(skip);
            continue;
        }
        const int64_t position = windowPosition_;
        isLastPacketCut_ = false;
        WatchRanges();
        Consume(av::kTSPacketSize);
        if (TakeTransportPacket(bytes.data(), position, packet)) {
            packet.position = position;
            packet.clock = clock_.Get();
            return true;
        }
    }
    return false;
}

/// What was never written has cut the packet before.
bool CMPSDemuxer::EndsInZeros() const {
    std::array<uint8_t, 8> end;
    return windowPosition_ > 0 &&
           file_->ReadAtMost(end.data(), end.size(), windowPosition_ - int64_t(end.size())) == end.size() &&
           IsAllZero(end);
}

/// The chosen streams go on under other PIDs.
void CMPSDemuxer::FollowProgram() {
    for (PIDState& state : states_) state.selected = false;
    for (const ProgramFollower::Stream& stream : follower_.GetStreams()) {
        if (stream.pid < 0) continue;
        PIDState& state = states_[size_t(stream.pid)];
        state.selected = true;
        state.streamID = stream.id;
        state.newKey = stream.newKey;
        if (!stream.isNamed) state.reader.Pause();
    }
}

bool CMPSDemuxer::TakeTransportPacket(const uint8_t* bytes, int64_t position, MPSPacket& packet) {
    const av::TSPacketRef ref{bytes};
    const int pid = ref.GetPID();
    if (follower_.IsTable(pid) && !ref.HasTransportError() && follower_.Add(ref, getFirstPrograms_)) {
        FollowProgram();
        AddPlace(streamChanges_.ids, windowPosition_);
    }
    PIDState& state = states_[size_t(pid)];
    if (pid == 0) WatchProgramTable(ref.GetContinuityCounter(), position);
    const uint8_t startedID = FindStartOfPES(ref);
    const bool startsSound = startedID != 0 && startedID >> 4 != 0xE;
    if (startedID != 0 || (state.selected && ref.IsScrambled())) NoteContent(pid);
    if (startsSound) clock_.NoteSound();
    if (follower_.IsOtherAudio(pid))
        PassAudio(av::TSPacketGetPayload(ref).size());
    else if (startsSound && state.selected)
        passedAudio_ = 0;
    if (ref.HasTransportError()) return false;
    if (TellsClock(pid) || follower_.IsTable(pid)) {
        if (clock_.LosesPackets(ref) && BeginsRecording(position)) NoteJoint(position);
        const int64_t before = clock_.Get().time;
        if (clock_.Note(ref, GetLongestHole())) {
            const int64_t now = clock_.Get().time;
            if (!std::exchange(isClockNew_, false) && IsElsewhere(before, now, clock_.HasSound())) {
                clockLeap_ = now;
                leapPosition_ = position;
            }
            lostBeforeClock_ = unreadableBytes_;
        }
    }
    if (!state.selected) return false;
    if (ref.IsScrambled()) {
        ++scrambledPackets_;
        unreadableBytes_ += av::kTSPacketSize;
        unreadableEnd_ = windowPosition_;
        return false;
    }
    const std::optional<PESPiece> piece = state.reader.Add(ref);
    scrambledPackets_ += state.reader.IsScrambled();
    if (!piece) return false;
    static_cast<PESPiece&>(packet) = *piece;
    packet.streamID = GetStreamID(pid);
    packet.pid = pid;
    packet.joints = joints_;
    packet.recordingStart = recordingStart_;
    packet.newKey = state.newKey;
    return true;
}

/// As long as nothing is chosen, other programs' clocks come by, too.
bool CMPSDemuxer::TellsClock(int pid) const {
    return repair_.TellsClock(pid) || pid == follower_.GetClockPID() ||
           (IsSelected(pid) && (hasChosen_ || !repair_.HasMeasured()));
}

bool CMPSDemuxer::HasJustLeapt() const {
    constexpr int64_t kMoment = kTicksPerSecond / 5;
    return clockLeap_ != 0 && GetDistance(clockLeap_, clock_.Get().time) < kMoment;
}

/// Where packets are missing, the source's clock tells whether it is another recording that goes on there.
/// It comes some packets later, or before them where the counters of some streams go on by chance, and may be
/// false once. Tables that come before it may give it another PID.
bool CMPSDemuxer::BeginsRecording(int64_t position) {
    constexpr size_t kBlock = av::kTSPacketSize * 128, kMostBlocks = 16;
    std::vector<uint8_t> block(kBlock);
    ProgramFollower follower = follower_.Fork();
    std::optional<int64_t> first;
    if (HasJustLeapt()) first = clock_.Get().time;
    for (size_t i = 0; i < kMostBlocks; ++i, position += kBlock) {
        block.resize(file_->ReadAtMost(block.data(), block.size(), position));
        for (size_t at = 0; at + av::kTSPacketSize <= block.size(); at += av::kTSPacketSize) {
            const av::TSPacketRef packet{&block[at]};
            if (block[at] != av::kTSSyncByte || packet.HasTransportError()) continue;
            const int pid = packet.GetPID();
            if (follower.IsTable(pid)) follower.Add(packet, getFirstPrograms_);
            if (!TellsClock(pid) && pid != follower.GetClockPID()) continue;
            const int64_t clock = av::TSPacketGetPCR(packet);
            if (clock < 0) continue;
            if (first) return GoesOn(*first, clock);
            if (!IsElsewhere(clock_.Get().time, clock, clock_.HasSound())) return false;
            first = clock;
        }
    }
    return first.has_value();
}

void CMPSDemuxer::NoteJoint(int64_t position) {
    ++joints_;
    recordingStart_ = HasJustLeapt() ? leapPosition_ : position;
    isClockNew_ = true;
    clockLeap_ = 0;
    AddPlace(streamChanges_.joints, recordingStart_);
}

/// Programs of one multiplex go on side by side. One that only begins where the chosen one has ended is
/// another recording.
void CMPSDemuxer::NoteContent(int pid) {
    if (follower_.IsOfOtherProgram(pid) && !IsSelected(pid)) {
        othersStart_ = std::min(othersStart_, windowPosition_);
        othersEnd_ = windowPosition_;
    } else {
        contentEnd_ = windowPosition_;
        areOthersBeside_ |= IsSelected(pid) && windowPosition_ > othersStart_;
    }
}

void CMPSDemuxer::WatchProgramTable(int counter, int64_t position) {
    const int last = std::exchange(tableCounter_, counter).value_or(counter);
    if (last != counter && (last + 1) % 16 != counter) tableBehindLoss_ = position;
}

bool CMPSDemuxer::EndsInGarbage(int32_t streamID) const {
    for (int pid = 0; pid < int(states_.size()); ++pid)
        if (IsSelected(pid) && GetStreamID(pid) == streamID) return states_[size_t(pid)].reader.IsInGarbage();
    return false;
}

// Program streams

bool CMPSDemuxer::ReadProgramPacket(MPSPacket& packet) {
    while (windowPosition_ < end_) {
        const std::span<const uint8_t> bytes = FillWindow(kMaxPESPacketSize);
        if (bytes.size() < 4) return false;
        const size_t at = FastFindStartCodePrefix(bytes);
        if (at + 4 > bytes.size()) {
            PassOver(bytes.size() - 3);
            continue;
        }
        if (at > 0) {
            // The fields of a pack header come this way, too.
            at > kMaxStuffing ? PassOver(at) : Consume(at);
            continue;
        }
        const uint8_t streamID = bytes[3];
        if (streamID == kPackHeader) ReadPackHeader(bytes);
        if (streamID == kProgramEnd) clock_.End();
        if (streamID < kSystemHeader) {
            Consume(4);
            continue;
        }
        if (bytes.size() < 6) return false;
        const size_t stated = 6u + ByteReader(bytes).At(4).BE16(), length = std::min(stated, bytes.size());
        isLastPacketCut_ = length < stated;
        const int64_t position = windowPosition_;
        Consume(length);
        if (TakeProgramPacket(bytes.first(length), packet)) {
            const bool isFarBehind = position - packPosition_ > kMaxPackSize;
            packet.position = isFarBehind ? position : packPosition_;
            packet.clock = clock_.Get();
            return true;
        }
    }
    return false;
}

void CMPSDemuxer::ReadPackHeader(std::span<const uint8_t> bytes) {
    packPosition_ = windowPosition_;
    WatchRanges();
    if (bytes.size() < 14) return;
    const int64_t time = ReadPackClock(bytes);
    clock_.Note(bytes, GetLongestHole());
    lostBeforeClock_ = unreadableBytes_;
    for (Followed* followed : {&sound_, &pictures_}) followed->follower.NoteClock(time);
    if (bytes[4] >> 6 == 1) isHighRate_ = ByteReader(bytes).At(10).BE24() >> 2 == kHDDVDMuxRate;
}

bool CMPSDemuxer::TakeProgramPacket(std::span<const uint8_t> bytes, MPSPacket& packet) {
    const uint8_t streamID = bytes[3];
    if (!HasPESHeader(streamID)) return false;
    contentEnd_ = windowPosition_;
    if (streamID >> 4 != 0xE) clock_.NoteSound();
    if (SoundFollower::IsAudio(streamID)) WatchAudio(streamID, bytes.size());
    if (SoundFollower::IsVideo(streamID)) Follow(pictures_, streamID);
    if (streamID != kPrivateStream1 && !IsSelected(streamID)) return false;
    const std::optional<ProgramPacketReader::Piece> piece = packetReader_.Read(bytes);
    scrambledPackets_ += packetReader_.IsScrambled();
    if (!piece) return false;
    const int32_t id = piece->streamID;
    if (id >= 0x100 && SoundFollower::IsAudio(id)) WatchAudio(id, piece->payload.size());
    if (!IsSelected(id)) return false;
    static_cast<PESPiece&>(packet) = *piece;
    packet.streamID = GetStreamID(id);
    packet.newKey = states_[size_t(id)].newKey;
    packet.joints = joints_;
    packet.isKeyOfPacket = true;
    if (!packet.IsVideo()) packet.losses = passedRanges_;  // whose last pictures are whole
    return true;
}

void CMPSDemuxer::Follow(Followed& followed, int32_t streamID) {
    const int32_t standIn = followed.follower.Follow(streamID, packPosition_, file_);
    if (standIn != followed.standIn) SetStandIn(followed, standIn);
}

void CMPSDemuxer::SetStandIn(Followed& followed, int32_t streamID) {
    if (followed.standIn >= 0) states_[size_t(followed.standIn)].selected = false;
    followed.standIn = streamID;
    if (streamID < 0) return;
    PIDState& state = states_[size_t(streamID)];
    state.selected = true;
    state.streamID = followed.follower.GetChosen();
    if (SoundFollower::IsVideo(streamID)) return;  // whose data tell the coding
    state.newKey = streamID < 0x100
                       ? int32_t(av::kStreamMPEGAudio)
                       : AVStreamKindFromCodec(GetSubstreamCodec(uint8_t(streamID), isHighRate_));
}

void CMPSDemuxer::WatchAudio(int32_t streamID, size_t length) {
    Follow(sound_, streamID);
    constexpr size_t kLong = 128 << 10;  // some seconds
    if (IsSelected(streamID)) {
        // Tracks that lie side by side take turns. Such a one goes on where the chosen one pauses.
        if (audioSinceChosen_ < kLong) accompanying_.merge(otherAudio_);
        otherAudio_.clear();
        audioSinceChosen_ = 0;
        passedAudio_ = 0;
        hasChosenAudio_ = true;
        return;
    }
    PassAudio(length);
    if (hasChosenAudio_ && !accompanying_.contains(streamID)) {
        otherAudio_.insert(streamID);
        audioSinceChosen_ += length;
        if (audioSinceChosen_ >= kLong) otherAudioBytes_ += int64_t(length);
    }
}

void CMPSDemuxer::PassAudio(size_t length) {
    passedAudio_ += int64_t(length);
    mostPassedAudio_ = std::max(mostPassedAudio_, passedAudio_);
}

// Elementary streams

/// Whole pieces of zeros are what was never downloaded. Stuffing is shorter, and nobody misses it.
bool CMPSDemuxer::ReadElementaryPacket(MPSPacket& packet) {
    std::span<const uint8_t> bytes = FillWindow(kElementaryPiece);
    while (bytes.size() >= kElementaryPiece && windowPosition_ < end_ &&
           IsAllZero(bytes.first(kElementaryPiece))) {
        PassOver(kElementaryPiece);
        bytes = FillWindow(kElementaryPiece);
    }
    if (bytes.empty() || windowPosition_ >= end_ || !IsSelected(kElementaryStreamID)) return false;
    packet.streamID = kElementaryStreamID;
    packet.pesStreamID = kElementaryStreamID;
    packet.payload = bytes.first(std::min(bytes.size(), kElementaryPiece));
    packet.position = windowPosition_;
    Consume(packet.payload.size());
    return true;
}
