#include "platform/codecs/containers/ASFRecordings.h"

#include "platform/codecs/containers/ASFPackets.h"
#include "platform/codecs/containers/ClockSetback.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace platform {
namespace {

constexpr int32_t kSecond = 1000;

int32_t GetStep(uint32_t from, uint32_t to) {
    return int32_t(to - from);
}

std::vector<uint8_t> ReadBytes(const ByteSource& file, int64_t position, size_t size) {
    std::vector<uint8_t> bytes(size);
    bytes.resize(size_t(std::max<int64_t>(file.readAt(bytes.data(), size, position), 0)));
    return bytes;
}

uint64_t ReadNumber(std::span<const uint8_t> bytes, size_t place) {
    return ReadASFTime(bytes, place) | uint64_t(ReadASFTime(bytes, place + 4)) << 32;
}

using ObjectID = std::array<uint8_t, 16>;
constexpr ObjectID kHeaderID = {0x30, 0x26, 0xB2, 0x75, 0x8E, 0x66, 0xCF, 0x11,
                                0xA6, 0xD9, 0x00, 0xAA, 0x00, 0x62, 0xCE, 0x6C},
                   kDataID = {0x36, 0x26, 0xB2, 0x75, 0x8E, 0x66, 0xCF, 0x11,
                              0xA6, 0xD9, 0x00, 0xAA, 0x00, 0x62, 0xCE, 0x6C},
                   kFilePropertiesID = {0xA1, 0xDC, 0xAB, 0x8C, 0x47, 0xA9, 0xCF, 0x11,
                                        0x8E, 0xE4, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65};

struct ObjectHeader {
    static constexpr int64_t kSize = 24;
    ObjectID id = {};
    int64_t size = 0;

    static ObjectHeader Read(const ByteSource& file, int64_t position) {
        const std::vector<uint8_t> bytes = ReadBytes(file, position, kSize);
        ObjectHeader header;
        if (bytes.size() < kSize) return header;
        std::ranges::copy_n(bytes.begin(), ptrdiff_t(header.id.size()), header.id.begin());
        header.size = int64_t(std::min<uint64_t>(ReadNumber(bytes, header.id.size()), INT64_MAX / 4));
        return header;
    }
};

/// None where damage has left no packet.
std::optional<uint32_t> ReadSendTime(const ByteSource& file, int64_t position) {
    constexpr size_t kMaxPlace = 40;
    constexpr std::array<uint8_t, 3> kStart = {0x82, 0, 0};  // error correction data
    const std::vector<uint8_t> bytes = ReadBytes(file, position, kMaxPlace);
    if (bytes.size() < kMaxPlace || !std::ranges::equal(kStart, std::span(bytes).first<3>())) return {};
    return ReadASFTime(bytes, ASFPacket::Parse(bytes).sendTimePlace);
}

/// Where the data packets lie, side by side.
struct Layout {
    static constexpr int64_t kDataHeaderSize = 50;
    int64_t dataObject = 0, dataObjectSize = 0, packetSize = 0;
    bool isFinished = false;  // the writer has closed the file, and nothing was added since

    static std::optional<Layout> Find(const ByteSource& file) {
        constexpr int64_t kHeaderHeaderSize = 30;
        constexpr int kMaxObjects = 1000;
        const ObjectHeader header = ObjectHeader::Read(file, 0);
        if (header.id != kHeaderID) return std::nullopt;
        const ObjectHeader data = ObjectHeader::Read(file, header.size);
        if (data.id != kDataID) return std::nullopt;
        int64_t position = kHeaderHeaderSize;
        for (int i = 0; i < kMaxObjects && position < header.size; ++i) {
            const ObjectHeader object = ObjectHeader::Read(file, position);
            if (object.id == kFilePropertiesID) {
                constexpr int64_t kLeastPacketSize = 64, kMostPacketSize = 1 << 20;
                const std::vector<uint8_t> bytes = ReadBytes(file, position, 100);
                const Layout layout{.dataObject = header.size,
                                    .dataObjectSize = data.size,
                                    .packetSize = ReadASFTime(bytes, 92),
                                    .isFinished = int64_t(ReadNumber(bytes, 40)) == file.length};
                if (layout.packetSize < kLeastPacketSize || layout.packetSize > kMostPacketSize) break;
                return layout;
            }
            position += std::max(object.size, ObjectHeader::kSize);
        }
        return std::nullopt;
    }
    int64_t GetPosition(int64_t packet) const { return dataObject + kDataHeaderSize + packet * packetSize; }
};

/// Where packets lie behind the data object, and behind the index that may follow that.
std::optional<int64_t> FindAddedPackets(const ByteSource& file, const Layout& layout) {
    constexpr int kMostIndexes = 10;
    if (layout.dataObjectSize <= Layout::kDataHeaderSize) return std::nullopt;  // it was never finished
    int64_t position = layout.dataObject + layout.dataObjectSize;
    for (int i = 0; i <= kMostIndexes && position < file.length; ++i) {
        if (ReadSendTime(file, position)) return position;
        position += std::max(ObjectHeader::Read(file, position).size, ObjectHeader::kSize);
    }
    return std::nullopt;
}

/// The file as if all its packets had been written at once.
ByteSource WithOneDataObject(ByteSource file, const Layout& layout) {
    const std::optional<int64_t> added = FindAddedPackets(file, layout);
    if (!added) return file;
    const int64_t end = layout.dataObject + layout.dataObjectSize, leftOut = *added - end,
                  length = file.length - leftOut, sizePlace = layout.dataObject + int64_t(sizeof(ObjectID));
    const auto readAt = [=, readFile = std::move(file.readAt)](void* buffer, size_t count,
                                                               int64_t position) -> int64_t {
        if (position >= end) return readFile(buffer, count, position + leftOut);
        const int64_t read =
            readFile(buffer, size_t(std::min<int64_t>(int64_t(count), end - position)), position);
        for (int i = 0; i < 8; ++i)
            if (const int64_t at = sizePlace + i - position; at >= 0 && at < read)
                static_cast<uint8_t*>(buffer)[at] = uint8_t((length - layout.dataObject) >> 8 * i);
        return read;
    };
    return {readAt, length};
}

class SteadyClock {
public:
    SteadyClock(ByteSource file, const Layout& layout) : file_(std::move(file)), layout_(layout) {
        const int64_t count = (file_.length - layout.GetPosition(0)) / layout.packetSize;
        FindRestarts(0, count - 1, layout.isFinished ? 16 : kSamples);
    }

    bool IsSteady() const { return restarts_.empty(); }

    int64_t ReadAt(uint8_t* buffer, size_t count, int64_t position) const {
        const int64_t read = file_.readAt(buffer, count, position), end = position + read;
        const int64_t first = std::max(position, restarts_.front().start) - layout_.GetPosition(0);
        for (int64_t packet = first / layout_.packetSize; layout_.GetPosition(packet) < end; ++packet) {
            const std::vector<uint8_t> bytes = ReadCorrected(packet);
            const int64_t start = layout_.GetPosition(packet), from = std::max(start, position),
                          to = std::min(start + int64_t(bytes.size()), end);
            if (from < to) std::copy_n(&bytes[size_t(from - start)], to - from, buffer + (from - position));
        }
        return read;
    }

private:
    static constexpr int64_t kSamples = 100;

    struct Restart {
        int64_t start;                        // of the first packet behind it
        std::map<int, int64_t> streams = {};  // where each one's first payload of the new count is
        uint32_t shift = 0;                   // what is added to the times of this count

        int64_t GetStart(int stream) const {
            const auto own = streams.find(stream);
            return own == streams.end() ? start : own->second;
        }
    };
    struct Frames {
        std::vector<int64_t> places, times;

        void Add(int64_t place, uint32_t time) {
            const int64_t last = times.empty() ? time : times.back();
            places.push_back(place);
            times.push_back(last + GetStep(uint32_t(last), time));
        }
        std::optional<int64_t> GetSetbackAt(size_t frame) const {
            const std::span<const int64_t> all(times);
            return GetClockSetback(all.first(frame), all.subspan(frame), kSecond);
        }
    };

    std::optional<uint32_t> ReadSendTime(int64_t packet) const {
        return platform::ReadSendTime(file_, layout_.GetPosition(packet));
    }

    /// Looks more closely where the clock has gone back from one sample to the next.
    void FindRestarts(int64_t first, int64_t last, int64_t samples) {
        constexpr size_t kMostRestarts = 1000;
        const int64_t step = std::max<int64_t>((last - first) / samples, 1);
        int64_t before = first;
        std::optional<uint32_t> timeBefore = ReadSendTime(first);
        for (int64_t packet = first; packet < last && restarts_.size() < kMostRestarts;) {
            packet = std::min(packet + step, last);
            const std::optional<uint32_t> time = ReadSendTime(packet);
            if (!time) continue;
            const bool goesBack = timeBefore && GetStep(*timeBefore, *time) < -kSecond / 2,
                       isClose = step == 1 || (before == first && packet == last);
            if (goesBack && isClose)
                AddRestart(packet);
            else if (goesBack)
                FindRestarts(before, packet, kSamples);
            before = packet;
            timeBefore = time;
        }
    }

    /// The streams may begin anew a little apart. They stay in sync, and none overlaps itself.
    void AddRestart(int64_t packet) {
        Restart restart{.start = layout_.GetPosition(packet)};
        int64_t setback = INT64_MIN;
        for (const auto& [stream, frames] : ReadFramesAround(packet)) {
            const auto distance = [&](size_t frame) {
                return std::abs(frames.places[frame] - restart.start);
            };
            size_t first = 0;
            for (size_t i = 1; i < frames.times.size(); ++i)
                if (frames.GetSetbackAt(i) && (first == 0 || distance(i) < distance(first))) first = i;
            if (first == 0) continue;
            restart.streams[stream] = frames.places[first];
            setback = std::max(setback, *frames.GetSetbackAt(first));
        }
        if (restart.streams.empty()) return;
        restart.shift = (restarts_.empty() ? 0 : restarts_.back().shift) + uint32_t(setback);
        for (const auto& [stream, place] : restart.streams) restart.start = std::min(restart.start, place);
        restarts_.push_back(std::move(restart));
    }

    /// Up to the restart before.
    std::map<int, Frames> ReadFramesAround(int64_t packet) const {
        constexpr int64_t kBytes = 512 << 10;
        const int64_t reach = std::clamp<int64_t>(kBytes / layout_.packetSize, 4, 256);
        std::map<int, Frames> streams;
        for (int64_t i = std::max<int64_t>(packet - reach, 0); i < packet + reach; ++i) {
            const std::vector<uint8_t> bytes = ReadPacket(i);
            for (const ASFPacket::Payload& payload : ASFPacket::Parse(bytes).payloads) {
                if (!payload.beginsObject || !payload.timePlace) continue;
                const int64_t place = layout_.GetPosition(i) + int64_t(*payload.timePlace);
                if (restarts_.empty() || place >= restarts_.back().GetStart(payload.stream))
                    streams[payload.stream].Add(place, ReadASFTime(bytes, *payload.timePlace));
            }
        }
        return streams;
    }

    std::vector<uint8_t> ReadPacket(int64_t packet) const {
        return ReadBytes(file_, layout_.GetPosition(packet), size_t(layout_.packetSize));
    }

    std::vector<uint8_t> ReadCorrected(int64_t packet) const {
        std::vector<uint8_t> bytes = ReadPacket(packet);
        const int64_t start = layout_.GetPosition(packet);
        const ASFPacket content = ASFPacket::Parse(bytes);
        const auto correct = [&](size_t timePlace, int stream) {
            const int64_t place = start + int64_t(timePlace);
            const auto next = std::ranges::partition_point(
                restarts_, [&](const Restart& restart) { return restart.GetStart(stream) <= place; });
            if (next == restarts_.begin() || timePlace + 4 > bytes.size()) return;
            const uint32_t time = ReadASFTime(bytes, timePlace) + std::prev(next)->shift;
            for (size_t i = 0; i < 4; ++i) bytes[timePlace + i] = uint8_t(time >> 8 * i);
        };
        constexpr int kNoStream = 0;
        correct(content.sendTimePlace, kNoStream);
        for (const ASFPacket::Payload& payload : content.payloads)
            if (payload.timePlace) correct(*payload.timePlace, payload.stream);
        return bytes;
    }

    const ByteSource file_;
    const Layout layout_;
    std::vector<Restart> restarts_;
};

}  // namespace

ByteSource JoinASFRecordings(ByteSource file) {
    const std::optional<Layout> layout = Layout::Find(file);
    if (!layout) return file;
    file = WithOneDataObject(std::move(file), *layout);
    const auto clock = std::make_shared<const SteadyClock>(file, *layout);
    if (clock->IsSteady()) return file;
    file.readAt = [clock](void* buffer, size_t count, int64_t position) {
        return clock->ReadAt(static_cast<uint8_t*>(buffer), count, position);
    };
    return file;
}

}  // namespace platform
