// Broadcasts give their streams other PIDs on the way: for regional programs, or where recordings were
// joined.
#pragma once

#include "Lib/AV/ts/SectionCollector.h"
#include "media/mpeg/demuxing/TransportTables.h"

#include <bitset>
#include <functional>
#include <map>
#include <memory>
#include <vector>

class ProgramFollower {
public:
    struct Stream {
        int32_t id = 0;                    // its PID at the start of the file
        int32_t pid = 0;                   // now; -1 where the program has nothing of its kind
        int32_t newKey = av::kStreamNone;  // of what it is now, when that isn't what it was
        bool isNamed = true;               // by the latest map
        bool isOfUnknownKind = false;      // by the latest map, which isn't the first

        bool operator==(const Stream&) const = default;
    };

    /// The programs at the start of the file.
    using FirstPrograms = std::function<std::vector<TransportTables::Program>()>;

    void Choose(std::span<const int32_t> streamIDs);
    const std::vector<Stream>& GetStreams() const { return streams_; }
    /// Reading begins at the start again. True when a stream gets its first PID or kind back.
    bool GoHome();
    /// Reading goes on at a packet elsewhere: the streams are those of the last tables before it. True when
    /// that changes any.
    bool Recall(CBigFile& stream, int64_t position, const FirstPrograms& readFirst);

    /// For a look ahead: without the sections that have only begun, of which there may be thousands.
    ProgramFollower Fork();

    bool IsTable(int pid) const { return isTable_[size_t(pid)]; }
    /// Of the packets that carry the program's clock, by the latest map; -1 when none has come.
    int GetClockPID() const;
    /// Of the same program, and not chosen.
    bool IsOtherAudio(int pid) const { return isOtherAudio_[size_t(pid)]; }
    /// Of a program that isn't followed.
    bool IsOfOtherProgram(int pid) const { return isOfOtherProgram_[size_t(pid)]; }
    /// Takes a packet of a table. True when a stream has another PID from now on, is of another or an
    /// unknown kind, or is or isn't named any longer.
    bool Add(const av::TSPacketRef& packet, const FirstPrograms& readFirst);

private:
    bool TakePAT(std::span<const uint8_t> section, const FirstPrograms& readFirst);
    bool TakePMT(std::span<const uint8_t> section, const FirstPrograms& readFirst);
    bool Follows(int32_t program, int32_t home);
    /// The chosen streams' program, as the start of the file has it.
    const TransportTables::Program& GetHome(const FirstPrograms& readFirst);

    std::vector<Stream> streams_;
    std::map<int, av::SectionCollector> collectors_;
    std::bitset<8192> isTable_ = 1;  // those with a collector
    std::bitset<8192> isOtherAudio_, isOfOtherProgram_;
    std::vector<int32_t> listed_,
        listing_;  // by the latest association table, and by one that is still coming
    int32_t followed_ = 0;
    std::vector<uint8_t> lastMap_;
    std::vector<uint8_t> unlistedMap_;  // the last one since the latest association table
    std::shared_ptr<const std::vector<TransportTables::Program>> firstPrograms_;
    const TransportTables::Program* home_ = nullptr;  // not looked for yet
};
