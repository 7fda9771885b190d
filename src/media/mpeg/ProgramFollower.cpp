/*
 * Keeps the chosen streams of a transport stream readable when its tables change their PIDs. Add
 * gathers sections from packets; a PAT updates the number of programs, and a PMT is compared with
 * the chosen streams. Each entry of streams_ holds the id that was chosen and the PID that stands
 * for it at present. Add and GoHome return true when such a PID changed. The file's own tables are
 * read once, when first needed, to learn what a chosen stream was.
 */
#include "media/mpeg/ProgramFollower.h"

#include "Lib/AV/ts/PMTStreams.h"
#include "Lib/AV/ts/TSSection.h"
#include "core/BitStream.h"

#include <algorithm>
#include <utility>

namespace {

constexpr int kPATPID = 0;
constexpr uint8_t kPATTable = 0, kPMTTable = 2;

bool Holds(std::span<const av::AVStreamPIDEntry> streams, int32_t pid) {
    return std::ranges::count(streams, pid, &av::AVStreamPIDEntry::pid) > 0;
}

/// One may take the other's place: of what codec audio and video are, their data tell.
bool AreAlike(int32_t key, int32_t other) {
    return key == other || (av::IsAudioStreamKey(key) && av::IsAudioStreamKey(other)) ||
           (av::IsVideoStreamKey(key) && av::IsVideoStreamKey(other));
}

}  // namespace

void ProgramFollower::Choose(std::span<const int32_t> streamIDs) {
    streams_.clear();
    lastMap_.clear();
    // Both members start equal. Ids outside the range of PIDs are passed over.
    for (const int32_t id : streamIDs)
        if (id >= 0 && size_t(id) < isTable_.size()) streams_.push_back({id, id});
}

bool ProgramFollower::GoHome() {
    bool hasChanged = false;
    // The exchange has to run for all streams, which |= ensures and || would not.
    for (Stream& stream : streams_) hasChanged |= std::exchange(stream.pid, stream.id) != stream.id;
    lastMap_.clear();
    return hasChanged;
}

bool ProgramFollower::Add(const av::TSPacketRef& packet, CBigFile& file) {
    const int pid = packet.GetPID();
    bool hasChanged = false;
    collectors_[pid].Add(packet, [&](std::span<const uint8_t> section) {
        constexpr size_t kSmallestTable = 12;
        // The size covers the 8 bytes of header and the CRC, so the fixed places read below exist.
        // The low bit of byte 5 marks a table that is already in force.
        if (section.size() < kSmallestTable || !(section[5] & 1)) return;  // that of later
        if (pid == kPATPID && section[0] == kPATTable) TakePAT(section);
        if (pid != kPATPID && section[0] == kPMTTable) hasChanged |= TakePMT(section, file);
    });
    return hasChanged;
}

void ProgramFollower::TakePAT(std::span<const uint8_t> section) {
    const bool isFirstSection = section[6] == 0;
    // A PAT may span several sections. Counting starts again at section 0, so that repeats don't
    // add up.
    if (isFirstSection) programCount_ = 0;
    for (const auto& [number, pid] : av::ReadPAT(section)) {
        if (number == 0) continue;  // the network's own table
        ++programCount_;
        isTable_.set(size_t(pid & 0x1FFF));
    }
}

const TransportTables::Program& ProgramFollower::GetHome(CBigFile& file) {
    if (!home_) home_ = ReadTransportTables(file);
    // The home program must hold all chosen streams. When none does, the empty one is returned and
    // FindSubstitute finds nothing.
    const auto program = std::ranges::find_if(home_->programs, [&](const TransportTables::Program& program) {
        return std::ranges::all_of(streams_, [&](const Stream& s) { return Holds(program.streams, s.id); });
    });
    static const TransportTables::Program kNone;
    return program == home_->programs.end() ? kNone : *program;
}

/// Where several programs are, the number tells which one goes on. A single one may be joined from recordings
/// of several channels.
bool ProgramFollower::TakePMT(std::span<const uint8_t> section, CBigFile& file) {
    // Maps are repeated all the time; an unchanged one ends here.
    if (std::ranges::equal(lastMap_, section)) return false;
    // A count of 0, before any PAT, also asks for the right number. With a single program GetHome
    // isn't called here, which spares reading the tables.
    if (programCount_ != 1 && GetBE16(&section[3]) != GetHome(file).number) return false;
    lastMap_.assign(section.begin(), section.end());
    std::vector<av::AVStreamPIDEntry> streams = av::BuildPMTStreamList(section);
    bool hasChanged = false;
    // Streams whose own id is back return to it first, before substitutes are sought, so that its
    // PID counts as taken below.
    for (Stream& stream : streams_)
        if (Holds(streams, stream.id)) hasChanged |= std::exchange(stream.pid, stream.id) != stream.id;
    for (Stream& stream : streams_) {
        if (Holds(streams, stream.pid)) continue;
        const int32_t pid = FindSubstitute(stream.id, streams, file);
        // Without a substitute the old PID stays, and a later map gets another chance.
        if (pid >= 0) hasChanged |= std::exchange(stream.pid, pid) != pid;
    }
    return hasChanged;
}

/// The language counts most, then the codec; -1 when there is none that isn't chosen itself.
int32_t ProgramFollower::FindSubstitute(int32_t id, std::vector<av::AVStreamPIDEntry> streams,
                                        CBigFile& file) {
    const std::vector<av::AVStreamPIDEntry>& homeStreams = GetHome(file).streams;
    const auto home = std::ranges::find(homeStreams, id, &av::AVStreamPIDEntry::pid);
    if (home == homeStreams.end()) return -1;
    // Leaves out entries of another sort and PIDs that a chosen stream reads now. The list is a
    // copy, so the caller's stays whole.
    std::erase_if(streams, [&](const av::AVStreamPIDEntry& entry) {
        return !AreAlike(entry.key, home->key) || std::ranges::count(streams_, entry.pid, &Stream::pid) > 0;
    });
    // Built after the removal, because keys and streams must match index by index.
    std::vector<int32_t> keys;
    for (const av::AVStreamPIDEntry& entry : streams) keys.push_back(entry.key);
    const int match = av::SelectPreferredStream(streams, {0, home->key, home->language}, keys);
    return match >= 0 ? streams[size_t(match)].pid : -1;
}
