/*
 * Runs video packets through a parser and gathers the user data of the frames that come back,
 * without decoding them. Scan feeds the packets one at a time, ReceiveFrame copies the entries of
 * each frame to found_, and GetPackets turns them into packets sorted by time. Once hasEnded_ is
 * set, further packets are passed over.
 */
#include "Lib/AV/core/parsers/AVUserDataScanner.h"

#include "Lib/AV/core/frames/AVFrameVideo.h"

#include <algorithm>

namespace av {

void AVUserDataScanner::Scan(std::span<const AVFeedPacket> packets) {
    for (const AVFeedPacket& packet : packets) {
        const AVStreamFormatRow* format = AVStreamFormatTable::GetRowOfFormatIndex(packet.kind);
        if (hasEnded_ || !format || format->videoIndex == kVideoNone) continue;
        // A parser serves one kind of packet, so a change of kind replaces it, and the new one
        // needs the callback again.
        if (std::exchange(kind_, packet.kind) != packet.kind) {
            parser_ = AVParser::Create(*format, {.client = this, .tracker = &tracker_});
            parser_->SetFeedCallback(this);
        }
        parser_->Parse({&packet, 1});
    }
}

bool AVUserDataScanner::ScanToKeyPicture(std::span<const AVFeedPacket> packets) {
    // Stays set, so a later Scan ends at a key picture as well.
    endsAtKeyPicture_ = true;
    Scan(packets);
    return hasEnded_;
}

std::vector<AVFeedPacket> AVUserDataScanner::GetPackets() const {
    std::vector<AVFeedPacket> packets;
    for (const AVUserData::Entry& entry : found_->GetEntries())
        packets.push_back({.kind = kFeedUserData, .payload = entry.data, .indexTime = entry.time});
    std::ranges::stable_sort(packets, {}, &AVFeedPacket::indexTime);
    return packets;
}

void AVUserDataScanner::ReceiveFrame(TCounted<AVFrame> frame) {
    const TCounted<AVFrameVideo> video = FrameCast<AVFrameVideo>(frame);
    if (!video || !video->GetUserData()) return;
    for (const AVUserData::Entry& entry : video->GetUserData()->GetEntries())
        found_->AddEntry(entry.data, entry.time);
}

bool AVUserDataScanner::OnFrameParsed() {
    hasEnded_ = endsAtKeyPicture_;
    return !hasEnded_;
}

}  // namespace av
