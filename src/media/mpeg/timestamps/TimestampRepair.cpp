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

constexpr int64_t kMostEarly = 10 * kTicksPerSecond;  // that data may come, by the standard
constexpr int64_t kMostLate = kTicksPerSecond / 4;    // multiplexers aren't exact
// A picture may come long before a pause that it is shown behind.
constexpr int64_t kLongestPause = 3600 * kTicksPerSecond;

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

double GetSeconds(int64_t ticks) {
    return double(ticks) / kTicksPerSecond;
}

}  // namespace

TimestampRepair::TimestampRepair(const std::shared_ptr<CBigFile>& file, std::span<const int32_t> streamIDs)
    : clockPIDs_(streamIDs.begin(), streamIDs.end()) {
    const int32_t clockPID = CMPSDemuxer(file).GetLayout() == ContainerKind::kTransportStream
                                 ? FindClockPID(*file, streamIDs)
                                 : -1;
    if (clockPID >= 0) clockPIDs_.insert(clockPID);
    const std::map<int32_t, Beginning> beginnings = ReadBeginnings(file, streamIDs, clockPID);
    for (const auto& [id, beginning] : beginnings)
        if (const std::optional<int64_t> usual = FindUsual(beginning.leads)) streams_[id] = {*usual};
    const auto leader = std::ranges::find_if(streamIDs, [&](int32_t id) {
        return streams_.contains(id) && std::abs(streams_[id].usualLead) <= kMostEarly;
    });
    if (leader == streamIDs.end()) return;
    // Whoever writes such files begins their streams together.
    const int64_t leadersLead = streams_[*leader].usualLead;
    for (auto& [id, stream] : streams_) {
        if (std::abs(leadersLead - stream.usualLead) <= kMostEarly) continue;
        stream.shift = beginnings.at(*leader).first - beginnings.at(id).first;
        stream.usualLead += stream.shift;
        platform::Log("Stream ", id, " is moved by ", GetSeconds(stream.shift), " s to the others");
    }
}

void TimestampRepair::Jump() {
    clock_ = 0;
    for (auto& [id, stream] : streams_) stream.last = 0;
}

void TimestampRepair::Repair(int32_t streamID, PESPiece& piece) {
    // No picture is decoded after it is shown, though some disc writers say so where the rate changes.
    const int64_t delay = piece.dts != 0 ? GetTimestampStep(piece.dts, piece.pts) : 0;
    if (delay < 0 || delay > kLongestPause) piece.dts = 0;
    const auto found = streams_.find(streamID);
    if (found == streams_.end() || piece.pts == 0) return;
    Stream& stream = found->second;
    // Those of pictures go to and fro.
    const int64_t last = std::exchange(stream.last, piece.pts), step = GetTimestampStep(last, piece.pts);
    const bool goesOn = last != 0 && step != 0 && std::abs(step) <= kTicksPerSecond;
    const int64_t lead = GetTimestampStep(clock_, piece.pts + stream.shift);
    const bool isDue = lead >= std::min<int64_t>(stream.usualLead, 0) - kMostLate && lead <= kLongestPause;
    const bool isTrue = goesOn || clock_ == 0 || isDue;
    if (!isTrue && !std::exchange(stream.hasFalse, true))
        platform::Log("Stream ", streamID, " has false timestamps, which are left out: the first lies ",
                      GetSeconds(lead), " s from the clock");
    for (int64_t* const each : {&piece.pts, &piece.dts})
        if (*each != 0) *each = isTrue ? std::max<int64_t>((*each + stream.shift) & kTimestampMask, 1) : 0;
}
