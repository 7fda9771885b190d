/*
 * Turns transport packets into feed packets. Recording information names the candidate PIDs, the
 * demuxer settles on one of them, and its sections pass through the datagram reader into the RTP
 * depacketizer. ReadPackets drives all this for one request, handling the recording information
 * first so that a new PID list already applies to the same batch. It then lays the pieces out in
 * the buffer and reports streams seen for the first time.
 */
#include "Lib/AV/core/dvbh/AVMoviePacketSourceDVBH.h"

#include "Lib/AV/core/frames/AVStreamFormatTable.h"

namespace av {

std::vector<AVRTPOutput> AVDemuxDVBH::Service::Read(std::span<const TSPacketRef> packets) {
    for (const TSPacketRef& packet : packets) {
        if (packet.GetPID() != pid) continue;
        sections.Add(packet, [this](std::span<const uint8_t> section) {
            if (const std::optional<AVUDPPacket> udp = datagrams.Read(section)) depacketizer.Read(*udp);
        });
    }
    return depacketizer.TakeOutput();
}

void AVDemuxDVBH::SetCandidatePIDs(const std::vector<int32_t>& pids) {
    // The same list may come again; assigning service_ would throw away half-collected sections
    // and the RTP state.
    if (pids == candidates_) return;
    candidates_ = pids;
    // A single candidate needs no trial and is kept even while it gives nothing.
    service_ = {pids.size() == 1 ? pids[0] : kNoPID};
}

std::vector<AVRTPOutput> AVDemuxDVBH::Demux(std::span<const TSPacketRef> packets) {
    if (service_.pid != kNoPID) return service_.Read(packets);
    for (const int32_t pid : candidates_) {
        // Each trial starts with a fresh Service on the whole batch, so nothing of a rejected PID
        // carries over. Returning with output leaves this one in place as the choice.
        service_ = {pid};
        if (std::vector<AVRTPOutput> output = service_.Read(packets); !output.empty()) return output;
    }
    service_ = {};
    return {};
}

AVStreamPIDEntry AVPIDInterfaceForDVBH::GetStream(AVStreamSlot slot) {
    const int32_t key = slot == kSlotVideo   ? videoKey_.load()
                        : slot == kSlotAudio ? audioKey_.load()
                                             : kStreamNone;
    return key == kStreamNone ? kNoStream : AVStreamPIDEntry{slot == kSlotVideo ? 1 : 2, key, 0};
}

bool AVPIDInterfaceForDVBH::NoteFeedKind(int32_t kind) {
    const AVStreamFormatRow* format = AVStreamFormatTable::GetRowOfFormatIndex(kind);
    // The exchange succeeds only while the key is still kStreamNone, so the first format stays
    // until Forget and later packets answer false.
    int32_t none = kStreamNone;
    return format && (format->videoIndex != kVideoNone ? videoKey_ : audioKey_)
                         .compare_exchange_strong(none, format->key);
}

size_t AVMoviePacketSourceDVBH::ReadPackets(const AVReadRequest& request, AVMoviePacketBuffer& buffer) {
    const auto [packets, consumed] = finder_.Read(dataSource_, request.position, request.length, raw_);
    for (const TSPacketRef& packet : packets) {
        if (packet.GetPID() != AVParserERT::kPID) continue;
        if (const auto information = recordingInformation_.Push(packet, false, false)) OnERT(*information);
    }
    const std::vector<AVRTPOutput> pieces = demux_.Demux(packets);
    videoBitRate_ = demux_.GetRate();

    // All bytes are gathered before any payload span is taken, because a growing vector may move
    // them.
    buffer.bytes.clear();
    for (const AVRTPOutput& piece : pieces)
        buffer.bytes.insert(buffer.bytes.end(), piece.bytes.begin(), piece.bytes.end());
    buffer.packets.clear();
    std::span<const uint8_t> rest = buffer.bytes;
    bool haveStreamsChanged = false;
    for (const AVRTPOutput& piece : pieces) {
        using enum AVFeedPacket::Flags;
        buffer.packets.push_back(
            {.kind = piece.kind,
             .payload = rest.first(piece.bytes.size()),
             .position = request.position,
             .pts = piece.time,
             .indexTime = request.indexTime,
             .flags = kExactPTS | kStreamFlag | (piece.isDiscontinuity ? kDiscontinuity : 0u)});
        rest = rest.subspan(piece.bytes.size());
        haveStreamsChanged |= streams_.NoteFeedKind(piece.kind);
    }
    // Told once per read, after the loop, even if video and audio both turned up.
    if (haveStreamsChanged) player_.OnStreamsChanged();
    return consumed;
}

void AVMoviePacketSourceDVBH::OnERT(const RecordingInformation& information) {
    std::vector<int32_t> pids;
    for (const AVStreamPIDEntry& stream : information.streams)
        if (stream.key == kStreamDVBH) pids.push_back(stream.pid);
    // No DVB-H stream is listed, so the player is told to take this as an ordinary recording; the
    // empty list also stops the demuxer.
    if (pids.empty()) player_.SetContainerKind(kContainerRecording);
    demux_.SetCandidatePIDs(pids);
}

void AVMoviePacketSourceDVBH::GetStatus(AVPlayerStatus& status) {
    // Below 8 bits the division would give 0, so the status keeps what it had. 384'000 bit/s
    // become 48'000 bytes.
    if (videoBitRate_ >= 8) status.dataRate = videoBitRate_ / 8;
}

void AVMoviePacketSourceDVBH::Reset() {
    recordingInformation_.ResetERT();
    demux_.SetCandidatePIDs({});
    streams_.Forget();
}

}  // namespace av
