#include "media/mpeg/ProgramFollower.h"

#include "Lib/AV/ts/PMTStreams.h"
#include "Lib/AV/ts/TSSection.h"
#include "core/BitStream.h"
#include "media/mpeg/TransportTables.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int kPATPID = 0;
constexpr uint8_t kPATTable = 0, kPMTTable = 2;

bool Holds(std::span<const av::AVStreamPIDEntry> streams, int32_t pid) {
    return std::ranges::count(streams, pid, &av::AVStreamPIDEntry::pid) > 0;
}

}  // namespace

void ProgramFollower::Choose(std::span<const int32_t> streamIDs) {
    streams_.clear();
    for (const int32_t id : streamIDs)
        if (id >= 0 && size_t(id) < isTable_.size()) streams_.push_back({id, id});
}

bool ProgramFollower::GoHome() {
    bool hasChanged = false;
    for (Stream& stream : streams_) hasChanged |= std::exchange(stream.pid, stream.id) != stream.id;
    lastMap_.clear();
    return hasChanged;
}

bool ProgramFollower::Add(const av::TSPacketRef& packet, CBigFile& file) {
    const int pid = packet.GetPID();
    bool hasChanged = false;
    collectors_[pid].Add(packet, [&](std::span<const uint8_t> section) {
        constexpr size_t kSmallestTable = 12;
        if (section.size() < kSmallestTable || !(section[5] & 1)) return;  // that of later
        if (pid == kPATPID && section[0] == kPATTable) TakePAT(section);
        if (pid != kPATPID && section[0] == kPMTTable) hasChanged |= TakePMT(section, file);
    });
    return hasChanged;
}

void ProgramFollower::TakePAT(std::span<const uint8_t> section) {
    const bool isFirstSection = section[6] == 0;
    if (isFirstSection) programCount_ = 0;
    for (const auto& [number, pid] : av::ReadPAT(section)) {
        if (number == 0) continue;  // the network's own table
        ++programCount_;
        isTable_.set(size_t(pid & 0x1FFF));
    }
}

void ProgramFollower::ReadHomeStreams(CBigFile& file) {
    if (std::exchange(hasReadHome_, true)) return;
    for (const TransportTables::Program& program : ReadTransportTables(file).programs)
        homeStreams_.insert(homeStreams_.end(), program.streams.begin(), program.streams.end());
}

bool ProgramFollower::TakePMT(std::span<const uint8_t> section, CBigFile& file) {
    if (programCount_ != 1 || std::ranges::equal(lastMap_, section)) return false;
    lastMap_.assign(section.begin(), section.end());
    const std::vector<av::AVStreamPIDEntry> streams = av::BuildPMTStreamList(section);
    bool hasChanged = false;
    for (Stream& stream : streams_) {
        int32_t pid = Holds(streams, stream.id) ? stream.id : stream.pid;
        if (!Holds(streams, pid)) {
            ReadHomeStreams(file);
            const auto home = std::ranges::find(homeStreams_, stream.id, &av::AVStreamPIDEntry::pid);
            if (home == homeStreams_.end()) continue;
            const av::AVStreamPIDEntry wanted{0, home->key, home->language};
            const int match = av::SelectPreferredStream(streams, wanted, {&home->key, 1});
            if (match >= 0) pid = streams[size_t(match)].pid;
        }
        hasChanged |= std::exchange(stream.pid, pid) != pid;
    }
    return hasChanged;
}
