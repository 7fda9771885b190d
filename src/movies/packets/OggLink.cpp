#include "movies/packets/OggLink.h"

#include "core/files/CBigFile.h"

#include <algorithm>

OggEnd FindOggEndAt(CBigFile& file, int64_t end) {
    std::vector<uint8_t> tail(size_t(std::min<int64_t>(end, 2 * kMaxOggPageSize)));
    file.ReadAt(tail.data(), tail.size(), end - int64_t(tail.size()));
    return FindOggEnd(tail);
}

std::vector<OggPageHeader> ReadOggPageHeaders(CBigFile& file, int64_t position, int64_t size) {
    std::vector<uint8_t> bytes(size_t(size) + kOggHeaderSize - 1);
    bytes.resize(file.ReadAtMost(bytes.data(), bytes.size(), position));
    return FindOggPageHeaders(bytes);
}

OggLink::OggLink(CBigFile& file, platform::Demuxer& demuxer, int64_t offset, int64_t size)
    : file_(file),
      demuxer_(demuxer),
      offset_(offset),
      end_(std::min(size, file.GetLength() - offset) + offset) {}

OSStatus OggLink::Read(platform::Packet& packet) {
    const bool wasReadAhead = !waiting_.empty();
    if (wasReadAhead) {
        packet = std::move(waiting_.front());
        waiting_.pop_front();
    } else if (const OSStatus status = demuxer_.Read(packet)) {
        return status;
    }
    packet.followsGap = FollowsGap(packet);
    const platform::DemuxerStream& stream = demuxer_.GetStreams()[size_t(packet.stream)];
    if (packet.followsGap && !wasReadAhead && stream.codec.kind == platform::StreamKind::Audio)
        PlaceBehindGap(packet);
    if (packet.pts != platform::kNoTime) {
        double& seconds = streams_[packet.stream].seconds;
        seconds = std::max(seconds, double(packet.pts + packet.duration) * stream.timeBase.AsDouble());
        seconds_ = std::max(seconds_, seconds);
    }
    return noErr;
}

/// Packets come in the order of their places; each begins in the page there.
bool OggLink::FollowsGap(const platform::Packet& packet) {
    if (packet.position < 0) return false;
    const int64_t place = offset_ + packet.position;
    if (counted_ < 0) counted_ = place;
    CountPagesTo(place + 1);
    const std::vector<OggPageHeader> page = ReadOggPageHeaders(file_, place, 1);
    if (page.empty()) return false;
    streams_[packet.stream].serial = page[0].serial;
    const auto pages = pages_.find(page[0].serial);
    if (pages == pages_.end() || pages->second.gapEnd < 0 || place < pages->second.gapEnd) return false;
    pages->second.gapEnd = -1;
    return true;
}

void OggLink::CountPagesTo(int64_t end) {
    while (counted_ < end) {
        const int64_t size = std::min(end - counted_, kOggWindow);
        for (const OggPageHeader& page : ReadOggPageHeaders(file_, counted_, size)) {
            const auto [entry, isFirst] = pages_.try_emplace(page.serial, page.number);
            PageCount& pages = entry->second;
            if (!isFirst && pages.last + 1 < page.number) pages.gapEnd = counted_ + int64_t(page.offset);
            pages.last = page.number;
            pages.isEnded = page.endsStream;
        }
        counted_ += size;
    }
}

/// Some audio's times are only counted on from the packet before, up to the page's end. The next page tells
/// how far they are off.
void OggLink::PlaceBehindGap(platform::Packet& first) {
    constexpr size_t kMaxWaiting = 16 << 20;  // none may follow up to the film's end
    int64_t end = first.pts + first.duration;
    size_t bytes = 0;
    for (platform::Packet read; bytes < kMaxWaiting && demuxer_.Read(read) == noErr;) {
        bytes += read.Size();
        waiting_.push_back(read);
        if (read.stream != first.stream) continue;
        if (read.position == first.position && read.pts <= end) {
            end = read.pts + read.duration;
            continue;
        }
        const int64_t shift = std::max<int64_t>(read.pts - end, 0);
        const auto move = [&](platform::Packet& packet) {
            if (packet.stream != first.stream) return;
            for (int64_t* time : {&packet.pts, &packet.dts})
                if (*time != platform::kNoTime) *time += shift;
        };
        move(first);
        std::for_each(waiting_.begin(), waiting_.end() - 1, move);
        return;
    }
}

bool OggLink::LacksEnd(int stream) {
    const auto known = streams_.find(stream);
    if (known == streams_.end() || seconds_ - known->second.seconds <= 1) return false;
    CountPagesTo(end_);
    const auto pages = pages_.find(known->second.serial);
    return pages != pages_.end() && !pages->second.isEnded;
}
