#include "preview/index/GorimMPEGParserBase.h"

#include "Lib/AV/ts/TSPacket.h"
#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "media/mpeg/AccessUnitSplitter.h"

#include <cmath>
#include <utility>

namespace {

constexpr int64_t kBlockSize = 4096 * av::kTSPacketSize;
constexpr int64_t kAudioAccessPointDistance = kTicksPerSecond / 2;

/// The section in which the TV recorder lists the streams that follow.
bool IsRecordingInformation(const av::TSPacketRef& packet) {
    constexpr int kPID = 0x1FFE;
    return packet.GetPID() == kPID && packet.StartsUnit() &&
           ByteReader(av::TSPacketGetPayload(packet)).At(9).BE32() == FourCC("Gorm");
}

/// A picture is shown soon after it is decoded; else its timestamp is damaged.
bool HasCredibleTime(const MPSAccessUnit& unit) {
    constexpr int64_t kMaxDelay = 10 * kTicksPerSecond;
    return unit.time != kNoTime && unit.decodeTime != kNoTime &&
           std::abs(unit.time - unit.decodeTime) <= kMaxDelay;
}

}  // namespace

void GorimMPEGParserBase::Begin(const TFSSpec& source, const MPSFileInfo& info, const CFileRangeList& ranges,
                                std::shared_ptr<CBigFile> openFile, int32_t audioID) {
    isTransportStream_ = info.IsTransportStream();
    hasVideo_ = info.video.codec != 0;
    std::vector<CMPSProvider::Stream> streams;
    if (hasVideo_)
        streams.push_back(
            {info.video.codec, info.video.streamID, info.video.frameRate, info.video.falseDuration});
    else if (!isTransportStream_ || info.audio.empty())
        ThrowLException(kErrNoUsableStream);
    if (!info.audio.empty()) {
        const auto chosen = std::ranges::find(info.audio, audioID, &MPSAudioInfo::streamID);
        const MPSAudioInfo& audio = chosen != info.audio.end() ? *chosen : info.audio.front();
        // What can't be cut into frames isn't heard, either.
        if (!hasVideo_ || AccessUnitSplitter::Create(audio.GetFormat()))
            streams.push_back({audio.GetFormat(), audio.streamID});
    }
    if (const OSStatus status = provider_.OpenStreams(source, streams, ranges, std::move(openFile)))
        ThrowLException(status);
    index_ = std::make_unique<MPEGStreamInfo>();
}

bool GorimMPEGParserBase::ParseNextBlock() {
    for (const int64_t end = provider_.GetPosition() + kBlockSize; provider_.GetPosition() < end;) {
        const MPSAccessUnit* const unit = provider_.ReadNextFrame();
        if (!unit) return false;
        if (HasCredibleTime(*unit)) Add(*unit);
    }
    return true;
}

double GorimMPEGParserBase::GetProgress() const {
    const int64_t size = provider_.GetFileSize();
    return size > 0 ? std::min(1.0, double(provider_.GetPosition()) / double(size)) : 0;
}

void GorimMPEGParserBase::Add(const MPSAccessUnit& unit) {
    const bool isPicture = unit.frameType != 0;
    if (isPicture && !std::exchange(hasPicture_, true)) AddRadio(unit.position);
    int64_t& end = hasVideo_ && !isPicture ? audioEndTime_ : endTime_;
    end = std::max<int64_t>(end, unit.time + std::llround(unit.duration));
    if (hasVideo_ && !isPicture) return NoteRadio(unit);
    if (pending_ && pending_->firstPictureSize == 0 && isPicture)
        pending_->firstPictureSize =
            int32_t(std::min<int64_t>(unit.position - pending_->byteOffset, INT32_MAX));
    if (IsAccessPoint(unit)) AddAccessPoint(unit.position, unit.time);
}

void GorimMPEGParserBase::AddAccessPoint(int64_t position, int64_t time) {
    MPEGStreamInfoEntry entry{.byteOffset = ChooseAccessPointOffset(position),
                              .time = pending_ ? time : 0,
                              .flags = MPEGStreamInfoEntry::kAccessPoint};
    if (pending_) index_->AddEntry(*pending_);
    pending_ = entry;
}

/// Some recordings begin as radio. Else audio comes only a moment before the first picture.
void GorimMPEGParserBase::NoteRadio(const MPSAccessUnit& unit) {
    constexpr int64_t kMoment = 3 * kTicksPerSecond;
    const int64_t next = radio_.empty() ? kMoment : radio_.back().time + kAudioAccessPointDistance;
    if (!hasPicture_ && unit.time >= next) radio_.push_back({unit.position, unit.time});
}

/// Pictures without timestamps are told later than the audio behind them.
void GorimMPEGParserBase::AddRadio(int64_t end) {
    for (const Place& place : std::exchange(radio_, {}))
        if (place.position < end) AddAccessPoint(place.position, place.time);
}

bool GorimMPEGParserBase::IsAccessPoint(const MPSAccessUnit& unit) const {
    const bool isAudio = unit.frameType == 0;
    if (!isAudio && !unit.canStart) return false;
    if (!pending_) return true;
    return unit.position > pending_->byteOffset &&
           unit.time >= pending_->time + (isAudio ? kAudioAccessPointDistance : 1);
}

/// A player needs the tables before a transport stream's first picture, and a recording's section before
/// each.
int64_t GorimMPEGParserBase::ChooseAccessPointOffset(int64_t unitPosition) const {
    if (!isTransportStream_) return unitPosition;
    if (!pending_) return 0;
    constexpr int64_t kMaxDistance = 32 * av::kTSPacketSize;
    const int64_t start = std::max(unitPosition - kMaxDistance, pending_->byteOffset + av::kTSPacketSize);
    std::vector<uint8_t> packets(size_t(std::max<int64_t>(unitPosition - start, 0)));
    provider_.GetFile()->ReadAt(packets.data(), packets.size(), start);
    for (int64_t at = int64_t(packets.size()) - av::kTSPacketSize; at >= 0; at -= av::kTSPacketSize)
        if (IsRecordingInformation({&packets[size_t(at)]})) return start + at;
    return unitPosition;
}

/// Films keep it, and a cut may begin there.
void GorimMPEGParserBase::AddAudioBehindPictures() {
    constexpr int64_t kShortest = kTicksPerSecond / 10;  // else it only fills up its last frames
    if (!pending_ || audioEndTime_ < endTime_ + kShortest) return;
    for (; endTime_ < audioEndTime_; endTime_ += kAudioAccessPointDistance)
        index_->AddEntry({.byteOffset = provider_.GetFileSize(),
                          .time = endTime_,
                          .flags = MPEGStreamInfoEntry::kAccessPoint});
    index_->AddEntry({.byteOffset = provider_.GetFileSize(),
                      .time = audioEndTime_,
                      .flags = MPEGStreamInfoEntry::kAccessPoint});
}

std::unique_ptr<MPEGStreamInfo> GorimMPEGParserBase::Finish() {
    if (!hasPicture_) {
        AddRadio(INT64_MAX);
        endTime_ = std::max(endTime_, audioEndTime_);
    }
    if (pending_) index_->AddEntry(*pending_);
    AddAudioBehindPictures();
    index_->FinishIndex();
    index_->SetEnd(provider_.GetFileSize(), endTime_);
    index_->SetStreamChanges(provider_.GetStreamChanges());
    return std::move(index_);
}
