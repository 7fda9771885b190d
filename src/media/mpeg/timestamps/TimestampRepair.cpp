#include "media/mpeg/timestamps/TimestampRepair.h"

#include "Lib/AV/ts/PMTStreams.h"
#include "core/MediaTime.h"
#include "media/mpeg/CMPSDemuxer.h"
#include "media/mpeg/demuxing/TransportTables.h"
#include "media/mpeg/timestamps/Timestamp.h"
#include "platform/base/Log.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <set>
#include <utility>
#include <vector>

namespace {

/// The one whose clock the streams follow, with a PID of its own or not; -1 none.
int32_t FindClockPID(CBigFile& file, std::span<const int32_t> streamIDs) {
    for (const TransportTables::Program& program : ReadPrograms(file)) {
        const bool hasStreams = std::ranges::any_of(
            program.streams, [&](const auto& stream) { return std::ranges::count(streamIDs, stream.pid); });
        if (hasStreams) return av::PMTView(program.pmt).pcrPID;
    }
    return -1;
}

struct Beginning {
    int64_t first;               // timestamp
    std::vector<int64_t> leads;  // how much earlier than it is due the data comes
};

std::map<int32_t, Beginning> ReadBeginnings(const std::shared_ptr<CBigFile>& file,
                                            std::span<const int32_t> streamIDs, int32_t clockPID) {
    constexpr int64_t kFarthest = 8 << 20;
    constexpr size_t kEnough = 25, kMost = 250;  // timestamps; some streams have few, or none
    CMPSDemuxer demuxer(file);
    std::vector<int32_t> selected(streamIDs.begin(), streamIDs.end());
    const size_t count = std::set(selected.begin(), selected.end()).size();
    if (clockPID >= 0) selected.push_back(clockPID);
    demuxer.SelectStreams(selected);
    const int64_t start = FindContent(*file);
    demuxer.SetEnd(start + kFarthest);
    demuxer.Seek(start);

    std::map<int32_t, Beginning> beginnings;
    std::vector<MPSPacket> packets;  // since the clock was told: it may have jumped before them
    size_t measured = 0;
    const auto addPackets = [&] {
        for (const MPSPacket& packet : std::exchange(packets, {})) {
            Beginning& stream =
                beginnings.try_emplace(packet.streamID, Beginning{packet.pts, {}}).first->second;
            stream.leads.push_back(GetTimestampStep(packet.clock.time, packet.pts));
            measured += stream.leads.size() == kEnough;
        }
    };
    ClockReading clock;
    MPSPacket packet;
    while (measured < count && demuxer.ReadNextPacket(packet)) {
        const bool isWanted =
            std::ranges::count(streamIDs, packet.streamID) > 0;  // the clock may be another's
        if (!isWanted || packet.pts == 0 || packet.clock.time == 0) continue;
        const ClockReading last = std::exchange(clock, packet.clock);
        if (last.time != 0 && last.breaks != clock.breaks) return beginnings;
        if (last.time != clock.time) addPackets();
        if (std::ranges::any_of(beginnings,
                                [](const auto& stream) { return stream.second.leads.size() >= kMost; }))
            return beginnings;
        packets.push_back(packet);
    }
    addPackets();
    return beginnings;
}

/// The one in the middle, when most are near it. Else the stream doesn't keep to the clock, or pauses.
std::optional<int64_t> FindUsual(std::vector<int64_t> leads) {
    const auto middle = leads.begin() + ptrdiff_t(leads.size() / 2);
    std::ranges::nth_element(leads, middle);
    const auto near = std::ranges::count_if(
        leads, [&](int64_t lead) { return std::abs(lead - *middle) < kTicksPerSecond; });
    return size_t(near) * 2 > leads.size() ? std::optional(*middle) : std::nullopt;
}

}  // namespace

TimestampRepair::TimestampRepair(const std::shared_ptr<CBigFile>& file, std::span<const int32_t> streamIDs)
    : clockPIDs_(streamIDs.begin(), streamIDs.end()) {
    const int32_t clockPID = CMPSDemuxer(file).GetLayout() == ContainerKind::kTransportStream
                                 ? FindClockPID(*file, streamIDs)
                                 : -1;
    if (clockPID >= 0) clockPIDs_.insert(clockPID);
    const std::map<int32_t, Beginning> beginnings = ReadBeginnings(file, streamIDs, clockPID);
    std::map<int32_t, int64_t> leads;
    for (const auto& [id, beginning] : beginnings)
        if (const std::optional<int64_t> usual = FindUsual(beginning.leads)) leads[id] = *usual;
    const auto leader = std::ranges::find_if(
        streamIDs, [&](int32_t id) { return leads.contains(id) && std::abs(leads[id]) <= kMostApart; });
    if (leader == streamIDs.end()) return;
    // Whoever writes such files begins their streams together.
    for (const auto& [id, lead] : leads) {
        if (std::abs(leads[*leader] - lead) <= kMostApart) continue;
        shifts_[id] = beginnings.at(*leader).first - beginnings.at(id).first;
        platform::Log("Stream ", id, " is moved by ", double(shifts_[id]) / kTicksPerSecond,
                      " s to the others");
    }
}

void TimestampRepair::Repair(int32_t streamID, int64_t clock, PESPiece& piece) const {
    // No picture is decoded after it is shown, though some disc writers say so where the rate changes. But
    // one may come long before a pause that it is shown behind.
    const int64_t delay = piece.dts != 0 ? GetTimestampStep(piece.dts, piece.pts) : 0;
    const auto isPast = [clock](int64_t timestamp) {
        return clock != 0 && GetTimestampStep(clock, timestamp) < -kTicksPerSecond;
    };
    if (delay < 0 && isPast(piece.pts) && !isPast(piece.dts))
        piece.pts = piece.dts = 0;  // some encoders repeat the first one at the end
    else if (delay < 0 || delay > kLongestPause)
        piece.dts = 0;
    const auto shift = shifts_.find(streamID);
    if (shift == shifts_.end()) return;
    for (int64_t* const each : {&piece.pts, &piece.dts})
        if (*each != 0) *each = std::max<int64_t>((*each + shift->second) & kTimestampMask, 1);
}
