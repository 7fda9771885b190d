#include "Lib/AV/core/input/AVMoviePacketSourcePS.h"

#include "Lib/AV/core/clock/AVSynchronizer.h"
#include "Lib/AV/core/frames/AVStreamFormatTable.h"
#include "Lib/AV/core/input/AVMovieMetaData.h"
#include "Lib/AV/core/input/AVSourceFile.h"
#include "core/ByteReader.h"
#include "media/bitstream/MPEGAudioHeaders.h"
#include "media/mpeg/PESHeaders.h"
#include "media/mpeg/StreamKinds.h"

namespace av {
namespace {

enum StreamID : uint8_t {
    kProgramEnd = 0xB9,
    kPack = 0xBA,
    kMap = 0xBC,
    kFirstAudio = 0xC0,
    kLastAudio = 0xCE,
    kFirstVideo = 0xE0,
    kH264Video = 0xE2,
    kLastVideo = 0xEF,
    kExtendedStream = 0xFD,
};
constexpr size_t kPacketStart = 6, kPackHeaderSize = 14, kMaxPacketSize = kPacketStart + 0xFFFF;
constexpr size_t kUsualPacketSize = 4096;
constexpr int32_t kFirstSubstream = 0x100;

}  // namespace

AVMoviePacketSourcePS::AVMoviePacketSourcePS(AVMovieDataSource& dataSource, AVInputOwner* player,
                                             int32_t streamKinds)
    : AVMoviePacketSource(dataSource),
      player_(player),
      streamKinds_(streamKinds),
      streams_(player ? &player->GetPublicInterface().GetPrefsInterface() : nullptr) {}

size_t AVMoviePacketSourcePS::ReadPackets(const AVReadRequest& request, AVMoviePacketBuffer& buffer) {
    buffer.packets.clear();
    if (!repair_) MeasureTimestamps();
    if (nextPosition_ != request.position) {
        clock_.Jump();
        soundFollower_.Jump(request.position);
        pictureFollower_.Jump(request.position);
    }
    size_t consumed = 0;
    for (const size_t slack : {kUsualPacketSize, kMaxPacketSize}) {
        const size_t wanted = request.length + slack;
        if (buffer.bytes.size() < wanted) buffer.bytes.resize(wanted);
        const size_t count = dataSource_.Read(request.position, std::span(buffer.bytes).first(wanted));
        consumed = Walk(std::span(buffer.bytes).first(count), request, buffer.packets);
        if (consumed > 0 || count < wanted) break;
    }
    nextPosition_ = request.position + int64_t(consumed);
    if (streams_.TakeChange() && player_) player_->OnStreamsChanged();
    return consumed;
}

/// Any of the audio may be chosen later.
void AVMoviePacketSourcePS::MeasureTimestamps() {
    repair_.emplace();
    if (!player_) return;
    std::vector<int32_t> streams;
    if (const int32_t video = streams_.GetStream(kSlotVideo).pid; video > 0) streams.push_back(video);
    for (int32_t id = kFirstAudio; id <= kLastAudio; ++id) streams.push_back(id);
    for (int32_t id = kFirstSubstream + 0x80; id <= kFirstSubstream + 0xCF; ++id) streams.push_back(id);
    repair_.emplace(std::make_shared<AVSourceFile>(dataSource_), streams);
}

size_t AVMoviePacketSourcePS::Walk(std::span<const uint8_t> bytes, const AVReadRequest& request,
                                   std::vector<AVFeedPacket>& records) {
    size_t offset = 0;
    bool isInChain = true;  // nothing but zeros was skipped since the last packet
    while (offset < request.length && offset + kPacketStart <= bytes.size()) {
        const size_t start = FastFindStartCodePrefix(bytes, offset);
        if (start >= request.length || start + kPacketStart > bytes.size()) {
            return std::max(offset, std::min({start, request.length, bytes.size() - 2}));
        }
        isInChain &= start == offset;
        const std::span<const uint8_t> rest = bytes.subspan(start);
        if (rest[3] <= kPack) {
            if (rest[3] == kPack) NotePackHeader(rest);
            if (rest[3] == kProgramEnd) clock_.End();
            offset = start + 4;
            isInChain = false;
            continue;
        }
        const size_t size = kPacketStart + ByteReader(rest).At(4).BE16();
        if (size > rest.size()) return start;
        // What only looks like a packet, or has lost its tail, isn't followed by a start code or by filling.
        if (!isInChain && size < rest.size() && rest[size] != 0 && rest[size] != 0xFF) {
            offset = start + 4;
            continue;
        }
        TakePacket(rest.first(size), {.position = request.position + int64_t(start)}, request, records);
        offset = start + size;
        isInChain = true;
    }
    return offset;
}

void AVMoviePacketSourcePS::NotePackHeader(std::span<const uint8_t> bytes) {
    if (const int64_t clock = ReadPackClock(bytes); clock >= 0) {
        clock_.Note(bytes);
        soundFollower_.NoteClock(clock);
        pictureFollower_.NoteClock(clock);
    }
    if (bytes.size() < kPackHeaderSize || bytes[4] >> 6 != 1) return;
    const uint32_t muxRate = ByteReader(bytes).At(10).BE24() >> 2;
    hasDVDRate_ |= muxRate == kDVDMuxRate;
    hasHighRate_ |= muxRate == kHDDVDMuxRate;
}

void AVMoviePacketSourcePS::TakePacket(std::span<const uint8_t> packet, AVFeedPacket record,
                                       const AVReadRequest& request, std::vector<AVFeedPacket>& records) {
    if (packet[3] == kMap) {
        ProgramStreamMap map;
        if (ParseProgramStreamMap(packet, map) == noErr && map.videoKey >= 0) mappedVideoKey_ = map.videoKey;
        return;
    }
    if (HasPESHeader(packet[3]) && packet[3] >> 4 != 0xE) clock_.NoteSound();
    std::optional<ProgramPacketReader::Piece> piece = packetReader_.Read(packet);
    const std::optional<Stream> stream = piece ? Identify(*piece) : std::nullopt;
    if (!stream) return;
    const int32_t kind = stream->slot == kSlotVideo   ? kKindVideo
                         : stream->slot == kSlotAudio ? kKindAudio
                                                      : kKindVBI;
    if (!(streamKinds_ & kind)) return;
    const bool standsIn = StandsIn(stream->slot, piece->streamID, record.position);
    if (!standsIn && !streams_.Offer(stream->slot, piece->streamID, stream->key)) return;

    const AVStreamFormatRow* row = AVStreamFormatTable::GetRow(stream->key);
    record.kind = row ? row->formatIndex : kFeedDVDSubpicture;
    record.payload = piece->payload;
    record.remainingPESLength = piece->payloadLength;
    record.indexTime = GetIndexTime(stream->slot, piece->pts, request);
    record.flags = piece->pts != 0 ? AVFeedPacket::kPESStart : 0u;
    repair_->Repair(piece->streamID, clock_.Get().time, *piece);
    record.pts = piece->pts;
    record.dts = piece->dts;
    record.clock = clock_.Get();
    const int32_t last = std::exchange(lastIdentifiers_[stream->slot], piece->streamID);
    if (last != 0 && last != piece->streamID) record.flags |= AVFeedPacket::kDiscontinuity;
    records.push_back(record);
}

/// For the chosen sound or pictures, which have another id in the recording that was joined here.
bool AVMoviePacketSourcePS::StandsIn(AVStreamSlot slot, int32_t streamID, int64_t position) {
    if (!player_ || (slot != kSlotAudio && slot != kSlotVideo)) return false;
    SoundFollower& follower = slot == kSlotAudio ? soundFollower_ : pictureFollower_;
    const int32_t chosen = streams_.GetStream(slot).pid;
    if (chosen != follower.GetChosen()) follower.Choose(chosen);
    return follower.Follow(streamID, position, std::make_shared<AVSourceFile>(dataSource_)) == streamID;
}

/// An estimated index knows the time better from a time stamp than from a position.
int64_t AVMoviePacketSourcePS::GetIndexTime(AVStreamSlot slot, int64_t pts, const AVReadRequest& request) {
    if (!request.constraints || !request.constraints->IsEstimated()) return request.indexTime;
    if (pts != 0 && (slot == kSlotVideo || streams_.GetStream(kSlotVideo).pid <= 0)) {
        estimatedTime_ = std::max<int64_t>(request.constraints->Lookup(pts, kIndexPTS).entry.time, 0);
    }
    return estimatedTime_.value_or(request.indexTime);
}

std::optional<AVMoviePacketSourcePS::Stream> AVMoviePacketSourcePS::Identify(
    const ProgramPacketReader::Piece& piece) {
    const int32_t id = piece.streamID;
    if (id >= kFirstSubstream) return IdentifySubstream(uint8_t(id), piece.payload);
    if (id >= kFirstAudio && id <= kLastAudio) return Stream{kSlotAudio, kStreamMPEGAudio};
    if ((id >= kFirstVideo && id <= kLastVideo) || id == kExtendedStream)
        return Stream{kSlotVideo, GetVideoKey(uint8_t(id))};
    return std::nullopt;
}

int32_t AVMoviePacketSourcePS::GetVideoKey(uint8_t streamID) {
    if (mappedVideoKey_) return *mappedVideoKey_;
    // The host has looked into the stream.
    const AVStreamPIDEntry chosen = streams_.GetStream(kSlotVideo);
    if (chosen.pid == streamID && IsVideoStreamKey(chosen.key)) return chosen.key;
    return streamID == kExtendedStream ? kStreamVC1 : streamID == kH264Video ? kStreamH264 : kStreamMPEGVideo;
}

std::optional<AVMoviePacketSourcePS::Stream> AVMoviePacketSourcePS::IdentifySubstream(
    uint8_t id, std::span<const uint8_t> payload) {
    if (id >= 0xC0 && id <= 0xCF) {
        OSType& codec = probedCodecs_[id - 0xC0];
        if (codec == 0) codec = ProbeAC3Frame(payload).header.codec;
        return codec != 0 ? std::optional(Stream{kSlotAudio, AVStreamKindFromCodec(codec)}) : std::nullopt;
    }
    switch (const int32_t key = AVStreamKindFromCodec(GetSubstreamCodec(id, hasHighRate_))) {
        case kStreamDVDSubpicture:
            return Stream{kSlotSubtitles, key};
        case kStreamAC3:
        case kStreamDTS:
        case kStreamHDDVDLPCM:
        case kStreamMLP:
            return Stream{kSlotAudio, key};
        case kStreamDVDLPCM: {
            // Away from a DVD only a host that has looked into the stream can tell.
            const AVStreamPIDEntry chosen = streams_.GetStream(kSlotAudio);
            const bool isKnown = hasDVDRate_ || (chosen.pid == kFirstSubstream + id && chosen.key == key);
            return isKnown ? std::optional(Stream{kSlotAudio, key}) : std::nullopt;
        }
        default:
            return std::nullopt;
    }
}

void AVMoviePacketSourcePS::GetStatus(AVPlayerStatus& status) {
    for (auto [slot, identifier] :
         {std::pair(kSlotVideo, &status.videoID), std::pair(kSlotAudio, &status.audioID),
          std::pair(kSlotSubtitles, &status.subtitleID)}) {
        if (const int32_t pid = streams_.GetStream(slot).pid; pid > 0) *identifier = pid;
    }
}

}  // namespace av
