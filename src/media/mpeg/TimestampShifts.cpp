#include "media/mpeg/TimestampShifts.h"

#include "Lib/AV/ts/PMTStreams.h"
#include "core/MediaTime.h"
#include "media/mpeg/CMPSDemuxer.h"
#include "media/mpeg/StreamTimeline.h"
#include "media/mpeg/TransportTables.h"

#include <algorithm>
#include <cstdlib>

namespace {

constexpr int64_t kMostApart = 10 * kTicksPerSecond;

/// The one whose clock the streams follow, with a PID of its own or not; -1 none.
int32_t FindClockPID(CBigFile& file, std::span<const int32_t> streamIDs) {
    for (const TransportTables::Program& program : ReadPrograms(file)) {
        const bool hasStreams = std::ranges::any_of(
            program.streams, [&](const auto& stream) { return std::ranges::count(streamIDs, stream.pid); });
        if (hasStreams) return av::PMTView(program.pmt).pcrPID;
    }
    return -1;
}

/// How much earlier than they are decoded the first units of a stream come.
struct Lead {
    int64_t least, last;
    int count = 0;

    /// The clock goes as the timestamps do.
    bool IsSteady() const { return last - least < 5 * kTicksPerSecond; }
    bool IsUsual() const { return std::abs(least) <= kMostApart; }
};

/// The clock is told now and then: right behind that it is exact, and the lead is the least.
std::map<int32_t, Lead> MeasureLeads(const std::shared_ptr<CBigFile>& file,
                                     std::span<const int32_t> streamIDs) {
    constexpr int64_t kFarthest = 8 << 20;
    constexpr int kEnough = 25, kMost = 100;  // timestamps; subtitles may be long in coming
    CMPSDemuxer demuxer(file);
    std::vector<int32_t> selected(streamIDs.begin(), streamIDs.end());
    if (demuxer.GetLayout() == CMPSDemuxer::Layout::kTransportStream)
        selected.push_back(FindClockPID(*file, streamIDs));
    demuxer.SelectStreams(selected);
    const int64_t start = FindContent(*file);
    demuxer.SetEnd(start + kFarthest);
    demuxer.Seek(start);

    std::map<int32_t, Lead> leads;
    MPSPacket packet;
    for (size_t measured = 0; measured < streamIDs.size() && demuxer.ReadNextPacket(packet);) {
        if (packet.pts == 0 || packet.clock.time < 0 || !std::ranges::count(streamIDs, packet.streamID))
            continue;
        const int64_t now = GetTimestampStep(packet.clock.time, packet.dts != 0 ? packet.dts : packet.pts);
        Lead& lead = leads.try_emplace(packet.streamID, Lead{now, now}).first->second;
        lead.last = now;
        lead.least = std::min(lead.least, now);
        if (++lead.count == kMost) break;
        measured += lead.count == kEnough;
    }
    return leads;
}

}  // namespace

TimestampShifts::TimestampShifts(const std::shared_ptr<CBigFile>& file, std::span<const int32_t> streamIDs) {
    if (streamIDs.size() < 2) return;
    const std::map<int32_t, Lead> leads = MeasureLeads(file, streamIDs);
    const auto isLeader = [&](int32_t id) { return leads.contains(id) && leads.at(id).IsUsual(); };
    const auto leader = std::ranges::find_if(streamIDs, isLeader);
    const bool isClockTrue =
        std::ranges::all_of(leads, [](const auto& each) { return each.second.IsSteady(); });
    if (leader == streamIDs.end() || !isClockTrue) return;
    for (const auto& [id, lead] : leads) {
        const int64_t shift = leads.at(*leader).least - lead.least;
        if (std::abs(shift) > kMostApart) shifts_[id] = shift;
    }
}

int64_t TimestampShifts::Apply(int32_t streamID, int64_t timestamp) const {
    constexpr int64_t kLargest = 0x1FFFFFFFF;
    const auto shift = shifts_.find(streamID);
    if (shift == shifts_.end() || timestamp == 0) return timestamp;
    return std::max<int64_t>((timestamp + shift->second) & kLargest, 1);
}
