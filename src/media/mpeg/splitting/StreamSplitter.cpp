#include "media/mpeg/splitting/StreamSplitter.h"

#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/analysis/AudioCodecFinder.h"
#include "media/mpeg/analysis/ContainerDetection.h"

#include <algorithm>
#include <span>
#include <utility>

namespace {

/// How much may come without a unit: bytes of audio, timestamps of video. At first most units would be
/// complete, and at last something should have been found.
struct Looks {
    size_t first, last;
};
constexpr Looks kAudioLooks = {16 << 10, 64 << 10}, kVideoLooks = {4, 128};

const Looks& GetLooks(OSType codec) {
    return IsVideoCodec(codec) ? kVideoLooks : kAudioLooks;
}

bool MayChange(OSType codec) {
    return codec != FourCC("WVC1") && !IsSubtitleCodec(codec) && !IsLPCMKind(codec);
}

/// One that can be decoded.
bool IsAudioCodec(OSType codec) {
    return !IsVideoCodec(codec) && !IsSubtitleCodec(codec) && !GetDecoderName(codec).empty();
}

}  // namespace

StreamSplitter::StreamSplitter(OSType codec)
    : firstCodec_(codec), codec_(codec), splitter_(AccessUnitSplitter::Create(codec)) {
    Forget();
}

void StreamSplitter::Add(const MPSPacket& packet) {
    const std::pair source(packet.pid, packet.joints);
    const bool isSamePID = packet.pid == source_.first,
               goesOn = std::exchange(losses_, packet.losses) == packet.losses && isSamePID;
    if (packet.startsUnit || !goesOn) sequence_ = GetSequenceCodec(packet.payload);
    const bool beginsSource = source != std::exchange(source_, source);
    if (beginsSource) BeginSource(isSamePID ? packet.recordingStart : packet.position);
    if (packet.newKey != newKey_) FollowTables(packet);
    if (packet.startsUnit) {
        isTorn_ = false;
        FollowSequence(packet);
        if (sequence_ == codec_) lastSequence_ = packet.position;
    }
    if (isTorn_) return;
    if (isForeign_) {
        unknownBytes_ += int64_t(packet.payload.size());
        return;
    }
    if (!isUnknown_) {
        splitter_->Add(packet);
        if (!MayChange(codec_)) return;
        if (HasUnit()) Forget();
    }
    // Behind that unit another one may begin in the same packet.
    pieces_.push_back({packet, bytes_.size(), packet.payload.size(), beginsSource});
    bytes_.insert(bytes_.end(), packet.payload.begin(), packet.payload.end());
    amount_ += !IsVideoCodec(codec_) ? packet.payload.size() : packet.pts != 0 ? 1 : 0;
    constexpr size_t kMostBytes = 64 << 20;  // garbage may have no timestamps
    if (bytes_.size() >= kMostBytes) amount_ = nextLook_ = GetLooks(codec_).last;
    if (amount_ >= nextLook_) LookForCodec();
}

/// Recordings end and begin anywhere: the last unit may be torn, and pictures begin between two key pictures.
/// So they may under another PID. Where they begin with their headers, it may be a film that was split. Those
/// may have come before another stream has told that this is another recording.
void StreamSplitter::BeginSource(int64_t start) {
    if (isForeign_ || isUnknown_ || (IsVideoCodec(codec_) && (sequence_ == codec_ || lastSequence_ >= start)))
        return;
    EndCodec(0);
    if (!lastUnits_.empty()) lastUnits_.back().mayBeTorn = true;
    splitter_->Restart();
    isTorn_ = IsVideoCodec(codec_);
    Forget();
}

/// Audio can look like frames of another codec for long: pure tones in DTS are full of headers of MPEG audio.
/// And PCM looks like nothing at all. Where the tables are wrong, the data tell it later.
void StreamSplitter::FollowTables(const MPSPacket& packet) {
    const int32_t newKey = newKey_ = packet.newKey;
    if (!IsAudioCodec(codec_)) return;
    const OSType told = newKey == av::kStreamNone ? firstCodec_ : CodecFromAVStreamKind(newKey);
    const OSType codec = IsAudioCodec(told) ? told : codec_;
    const bool wasUnknown = std::exchange(isUnknown_, newKey == av::kStreamUnspecified);
    if (!wasUnknown) {
        if (!isUnknown_ && codec == codec_) return;
        EndCodec(0);
        if (HasUnit()) Forget();
    }
    if (isUnknown_) return;
    // The table may come behind the first packets. PCM would take the old codec's for its own.
    ChangeCodec(codec, packet.isKeyOfPacket || IsLPCMKind(codec) ? pieces_.size() : 0);
    Forget();
}

/// Most packets that begin with headers tell the codec at once. To a splitter those of another one look like
/// pictures, too.
void StreamSplitter::FollowSequence(const MPSPacket& packet) {
    if (codec_ != FourCC("mpv ") && codec_ != FourCC("h264")) return;
    const OSType picture = GetPictureCodec(packet.payload), codec = picture != 0 ? picture : sequence_;
    if (codec == 0 || (codec == codec_ && !isForeign_)) return;
    if (!isForeign_) EndCodec(0);
    isForeign_ = codec == FourCC("hevc");
    if (!isForeign_) codec_ = codec;
    splitter_ = AccessUnitSplitter::Create(codec_);
    Forget();
}

AccessUnit StreamSplitter::TakeUnit() {
    if (lastUnits_.empty()) return splitter_->TakeUnit();
    AccessUnit unit = std::move(lastUnits_.front());
    lastUnits_.pop_front();
    return unit;
}

void StreamSplitter::Finish() {
    if (!pieces_.empty()) LookForCodec();
    if (isUnknown_) ChangeCodec(codec_, 0);
    splitter_->Finish();
    if (amount_ >= GetLooks(codec_).first) unknownBytes_ += int64_t(bytes_.size());
}

void StreamSplitter::Restart() {
    splitter_->Restart();
    lastUnits_.clear();
    lastSequence_ = -1;
    isForeign_ = false;
    Forget();
}

void StreamSplitter::Forget() {
    pieces_.clear();
    bytes_.clear();
    amount_ = 0;
    nextLook_ = GetLooks(codec_).first;
}

void StreamSplitter::LookForCodec() {
    const size_t first = FindStartOfCodec();
    const OSType codec = FindCodec(first);
    if (codec != 0 && (codec != codec_ || isUnknown_) && MayChange(codec)) {
        ChangeCodec(codec, first);
    } else if (nextLook_ < GetLooks(codec_).last) {
        nextLook_ *= 2;
        return;
    } else if (isUnknown_) {
        ChangeCodec(codec_, first);
    } else {
        unknownBytes_ += int64_t(bytes_.size());
    }
    Forget();
}

void StreamSplitter::ChangeCodec(OSType codec, size_t first) {
    if (IsVideoCodec(codec_)) EndCodec(bytes_.size() - pieces_[first].start);
    codec_ = codec;
    isUnknown_ = false;
    splitter_ = AccessUnitSplitter::Create(codec);
    for (size_t i = first; i < pieces_.size(); ++i) splitter_->Add(GetPacket(i));
}

/// The splitter waits for the end of its last picture, and may have taken what isn't its own for that.
void StreamSplitter::EndCodec(size_t foreignBytes) {
    lastCodec_ = codec_;
    splitter_->Finish();
    while (splitter_->HasUnit()) lastUnits_.push_back(splitter_->TakeUnit());
    if (lastUnits_.empty()) return;
    std::vector<uint8_t>& bytes = lastUnits_.back().bytes;
    bytes.resize(bytes.size() - std::min(bytes.size(), foreignBytes));
}

/// The last picture of the old codec may still be there, and would mislead: skips it.
size_t StreamSplitter::FindStartOfCodec() const {
    if (!IsVideoCodec(codec_) || (!pieces_.empty() && pieces_[0].beginsSource)) return 0;
    size_t first = 1;
    while (first < pieces_.size() && pieces_[first].packet.pts == 0) ++first;
    return first;
}

OSType StreamSplitter::FindCodec(size_t first) const {
    if (first >= pieces_.size()) return 0;
    if (IsVideoCodec(codec_)) return DetectVideoCodec(std::span(bytes_).subspan(pieces_[first].start));
    AudioCodecFinder finder(isUnknown_ ? 0 : codec_);
    for (size_t i = first; i < pieces_.size(); ++i) finder.Add(GetPacket(i));
    return finder.Choose().codec;
}

MPSPacket StreamSplitter::GetPacket(size_t index) const {
    const Piece& piece = pieces_[index];
    MPSPacket packet = piece.packet;
    packet.payload = std::span(bytes_).subspan(piece.start, piece.size);
    return packet;
}
