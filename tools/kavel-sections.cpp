// Prints the sections of a transport stream, each once: kavel-sections FILE [PID…]
#include "Lib/AV/ts/PMTStreams.h"
#include "Lib/AV/ts/SectionCollector.h"
#include "Lib/AV/ts/TSSection.h"
#include "core/Errors.h"
#include "core/files/CBigFile.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <set>

using namespace av;

namespace {

/// Where EN 300 468, A/65 and the TV recorder put their tables.
const std::set<int> kTablePIDs = {0x00, 0x01, 0x02, 0x10, 0x11, 0x12, 0x13, 0x14, 0x1E, 0x1F, 0x1FFB, 0x1FFE};

/// 188 bytes, with 4 more in front of them on Blu-ray discs, or with 16 or 20 behind them.
size_t FindPacketSize(std::span<const uint8_t> bytes, size_t& start) {
    // Tries the sizes in this order and, for each, every offset below one packet, until the sync
    // byte recurs at that distance. Sync bytes at 4, 196 and 388 and so on give size 192 and start
    // 4.
    for (size_t size : {188, 192, 204, 208}) {
        // Five packets in a row must agree, since the sync value may also occur inside a packet. A
        // shorter file needs as many as it could hold; with less than one packet the loop never
        // runs.
        const size_t enough = std::min<size_t>(5, bytes.size() / size);
        for (start = 0;
             enough > 0 && start < size && start + (enough - 1) * size + kTSPacketSize <= bytes.size();
             ++start) {
            size_t i = 0;
            while (i < enough && bytes[start + i * size] == kTSSyncByte) ++i;
            if (i == enough) return size;
        }
    }
    return 0;
}

// Takes packets in file order and gathers the sections of each PID in a collector of its own, as
// one section may span several packets. Finished sections go to Print, which leaves out repeats.
class SectionPrinter {
public:
    explicit SectionPrinter(std::set<int> pids) : pids_(std::move(pids)) {}

    void Add(const TSPacketRef& packet) {
        const int pid = packet.GetPID();
        if (packet.HasTransportError() || packet.IsScrambled() || !IsWanted(pid)) return;
        collectors_[pid].Add(packet, [&](std::span<const uint8_t> bytes) { Print(pid, bytes); });
    }

private:
    bool IsWanted(int pid) const {
        // Without PIDs from the command line, the usual table PIDs count, and those that a PAT has
        // named so far; a program map that comes before the first PAT is passed over. With PIDs
        // given, nothing else is printed.
        return pids_.empty() ? kTablePIDs.contains(pid) || mapPIDs_.contains(pid) : pids_.contains(pid);
    }

    void Print(int pid, std::span<const uint8_t> bytes) {
        const TSSection section(bytes, pid);
        if (section.GetTableID() == 0) {
            for (const PATProgram& program : ReadPAT(bytes)) mapPIDs_.insert(program.pid);
        }
        // The key only narrows the search. A section is a repeat if PID and bytes are equal too,
        // so one with changed content is printed again.
        std::vector<TSSection>& known = printed_[section.GetKey()];
        const auto isKnown = [&](const TSSection& other) {
            return other.GetPID() == pid && std::ranges::equal(other.GetBytes(), bytes);
        };
        if (std::ranges::any_of(known, isKnown)) return;
        std::fputs(section.Describe().Print().c_str(), stdout);
        known.push_back(section);
    }

    const std::set<int> pids_;
    std::set<int> mapPIDs_;
    std::map<int, SectionCollector> collectors_;
    std::map<uint64_t, std::vector<TSSection>> printed_;
};

int PrintSections(const char* path, std::set<int> pids) {
    constexpr size_t kBlockSize = 4 << 20;
    // An absolute path replaces the current folder here, a relative one is added to it.
    CBigFile file(TFSSpec{std::filesystem::current_path() / path});
    file.OpenDataFork();
    std::vector<uint8_t> block(kBlockSize);
    size_t start = 0;
    // This first block only serves to find the packet size; the loop below reads it again from
    // start.
    const size_t count = file.ReadAtMost(block.data(), block.size(), 0);
    const size_t packetSize = FindPacketSize(std::span(block).first(count), start);
    if (packetSize == 0) {
        std::fprintf(stderr, "%s is no transport stream.\n", path);
        return 1;
    }
    SectionPrinter printer(std::move(pids));
    for (int64_t position = int64_t(start); position < file.GetLength();) {
        // The last packet may lack what stands between packets.
        const size_t read = file.ReadAtMost(block.data(), block.size(), position);
        // With packets of 192, a rest of 380 bytes counts as two: (380 + 4) / 192 = 2.
        const size_t whole = (read + packetSize - kTSPacketSize) / packetSize * packetSize;
        // Fewer than 188 bytes are left. Without this the position would stand still and the loop
        // never end.
        if (whole == 0) break;
        for (size_t at = 0; at < whole; at += packetSize) {
            if (block[at] == kTSSyncByte) printer.Add({&block[at]});
        }
        position += int64_t(whole);
    }
    return 0;
}

}  // namespace

int main(int count, char** arguments) try {
    if (count < 2) {
        std::fprintf(stderr, "Usage: kavel-sections FILE [PID…]\n");
        return 2;
    }
    std::set<int> pids;
    // Base 0 accepts 0x12 as well as 18; a leading 0 means octal.
    for (int i = 2; i < count; ++i) pids.insert(int(std::strtol(arguments[i], nullptr, 0)));
    return PrintSections(arguments[1], std::move(pids));
} catch (const LException& error) {
    std::fprintf(stderr, "%s: %s\n", arguments[1], error.what());
    return 1;
}
