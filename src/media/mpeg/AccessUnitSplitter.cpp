#include "media/mpeg/AccessUnitSplitter.h"

#include <algorithm>
#include <utility>

std::unique_ptr<AccessUnitSplitter> AccessUnitSplitter::Create(OSType codec) {
    if (auto splitter = MakeVideoSplitter(codec)) return splitter;
    if (auto splitter = MakeAudioSplitter(codec)) return splitter;
    return MakeSubtitleSplitter(codec);
}

void AccessUnitSplitter::Add(const MPSPacket& packet) {
    if (packet.startsUnit) isSkipping_ = !Accepts(packet);
    if (isSkipping_ || packet.payload.empty()) return;
    if (start_ > 0) {
        buffer_.erase(buffer_.begin(), buffer_.begin() + ptrdiff_t(start_));
        for (Mark& mark : marks_) {
            if (mark.place < start_ && mark.exactPosition) mark.position += int64_t(start_ - mark.place);
            mark.place -= std::min(mark.place, start_);
        }
        start_ = 0;
    }
    if (buffer_.empty() && packet.startsUnit) marks_.clear();  // nothing goes on from earlier packets
    if (buffer_.size() + packet.payload.size() > kMaxUnitSize) Restart();
    const bool isElementary = !packet.startsUnit && packet.pesStreamID != 0;
    // The clock may jump within a PES packet, whose timestamps go by what it said before.
    if (packet.startsUnit || marks_.empty()) packetClock_ = packet.clock;
    marks_.push_back({buffer_.size(), packet.pts, packet.dts, packet.position, packetClock_, packet.losses,
                      size_t(packet.payloadLength), packet.startsUnit, isElementary});
    buffer_.insert(buffer_.end(), packet.payload.begin(), packet.payload.end());
    Cut(false);
}

void AccessUnitSplitter::Finish() {
    Cut(true);
}

void AccessUnitSplitter::Restart() {
    buffer_.clear();
    start_ = 0;
    marks_.clear();
    units_.clear();
    losses_ = 0;
}

AccessUnit AccessUnitSplitter::TakeUnit() {
    AccessUnit unit = std::move(units_.front());
    units_.pop_front();
    return unit;
}

int64_t AccessUnitSplitter::GetNextPosition() const {
    if (!units_.empty()) return units_.front().position;
    if (start_ == buffer_.size()) return -1;
    return marks_.front().position +
           (marks_.front().exactPosition ? int64_t(start_ - marks_.front().place) : 0);
}

/// The last mark at or before the place.
template <class Marks>
static auto FindMark(Marks& marks, size_t place) {
    auto mark = std::upper_bound(marks.begin(), marks.end(), place,
                                 [](size_t place, const auto& mark) { return place < mark.place; });
    return mark == marks.begin() ? mark : std::prev(mark);
}

bool AccessUnitSplitter::HoldsGap(size_t length) const {
    return FindMark(marks_, start_)->losses != FindMark(marks_, start_ + length - 1)->losses;
}

AccessUnit& AccessUnitSplitter::Emit(size_t length, size_t timestampPlace) {
    AccessUnit& unit = units_.emplace_back();
    unit.bytes.assign(buffer_.begin() + ptrdiff_t(start_), buffer_.begin() + ptrdiff_t(start_ + length));
    unit.position = marks_.front().position;
    if (marks_.front().exactPosition) unit.position += int64_t(start_ - marks_.front().place);

    auto stamped = FindMark(marks_, start_ + timestampPlace);
    const uint32_t losses = stamped->losses;
    unit.clock = stamped->clock;
    unit.followsGap = losses != std::exchange(losses_, losses);
    // A PES packet may come in several pieces; the timestamps stand with the first. Where some are missing,
    // they were those of a unit in there.
    while (stamped != marks_.begin() && !stamped->startsPacket) --stamped;
    unit.areTimestampsDoubtful = stamped->place > start_;
    const int64_t pts = std::exchange(stamped->pts, 0), dts = std::exchange(stamped->dts, 0);
    if (stamped->losses == losses) unit.pts = pts, unit.dts = dts;
    Drop(length);
    return unit;
}

AccessUnit AccessUnitSplitter::Discard(size_t length, size_t timestampPlace) {
    AccessUnit unit = std::move(Emit(length, timestampPlace));
    units_.pop_back();
    return unit;
}

void AccessUnitSplitter::Drop(size_t length) {
    start_ = std::min(start_ + length, buffer_.size());
    // Only the piece with the next byte and those behind it stay; the timestamps of its PES packet go on with
    // it.
    const auto current = FindMark(marks_, start_);
    for (auto mark = marks_.begin(); mark != current; ++mark) {
        Mark& next = *std::next(mark);
        if (next.startsPacket || next.losses != mark->losses) continue;
        next.pts = mark->pts;
        next.dts = mark->dts;
    }
    marks_.erase(marks_.begin(), current);
}

size_t AccessUnitSplitter::GetPacketLength() const {
    return marks_.empty() ? 0 : marks_.front().packetLength;
}

int64_t AccessUnitSplitter::GetNextTimestamp() const {
    for (const Mark& mark : marks_)
        if (mark.pts != 0) return mark.dts != 0 ? mark.dts : mark.pts;
    return 0;
}

size_t AccessUnitSplitter::FindNextPacket() const {
    for (const Mark& mark : marks_)
        if (mark.startsPacket && mark.place > start_) return mark.place - start_;
    return buffer_.size() - start_;
}

OSType DetectVideoCodec(CMPSDemuxer& demuxer) {
    std::vector<uint8_t> bytes;
    size_t nextTry = 64 << 10;
    MPSPacket packet;
    while (int64_t(bytes.size()) < kFarthestKeyPicture && demuxer.ReadNextPacket(packet)) {
        bytes.insert(bytes.end(), packet.payload.begin(), packet.payload.end());
        if (bytes.size() < nextTry) continue;
        if (const OSType codec = DetectVideoCodec(bytes)) return codec;
        nextTry *= 2;
    }
    return DetectVideoCodec(bytes);
}
