// One section of a transport stream, from its table id through its CRC.
#pragma once

#include "Lib/AV/ts/PMTStreams.h"
#include "Lib/AV/ts/TSDebugEntry.h"

namespace av {

/// Keeps a copy of the bytes. Short and damaged sections are taken as they are; what is missing reads as 0.
/// The CRC is the collector's business.
class TSSection {
public:
    static constexpr int kUnknownPID = -2;

    /// Without a PID an event table has the one that DVB gives it.
    explicit TSSection(std::span<const uint8_t> bytes, int pid = kUnknownPID, uint32_t contextFlags = 0);

    std::span<const uint8_t> GetBytes() const { return bytes_; }
    uint8_t GetTableID() const { return tableID_; }
    int GetPID() const { return pid_; }
    void SetPID(int pid) { pid_ = pid; }
    uint16_t GetID() const { return id_; }  // table_id_extension, or what the table has in its place
    uint8_t GetVersion() const { return version_; }
    /// What stands between the header and the CRC.
    std::span<const uint8_t> GetBody() const { return GetBytes().subspan(bodyOffset_, bodySize_); }

    /// Same for all sections that are the same piece of the same table, whatever its version.
    uint64_t GetKey() const { return key_; }
    bool IsSameTable(const TSSection& other) const { return key_ == other.key_; }
    bool IsSameTableAndVersion(const TSSection& other) const;
    /// Compares the bits of the mask; the value has no others.
    bool MatchesPattern(std::span<const uint8_t> value, std::span<const uint8_t> mask) const;

    /// "TID_PAT ID=1 V=3 CNI=1 SN=0 LSN=0"
    std::string GetSummary() const;
    /// Everything in it.
    TSDebugEntry Describe() const;

private:
    std::vector<uint8_t> bytes_;
    int pid_;
    uint32_t contextFlags_;
    size_t bodyOffset_ = 0, bodySize_ = 0;
    uint8_t tableID_ = 0, version_ = 0, currentNext_ = 0, number_ = 0, lastNumber_ = 0;
    bool hasSyntax_ = false, hasLongHeader_ = false;
    uint16_t length_ = 0, id_ = 0;
    uint64_t key_;
};

/// The key of a section that isn't worth an object yet.
uint64_t PeekSectionKey(std::span<const uint8_t> bytes);

struct PATProgram {
    int32_t number;  // 0: the PID is the network's own table
    int32_t pid;
    bool operator==(const PATProgram&) const = default;
};
std::vector<PATProgram> ReadPAT(std::span<const uint8_t> section);

/// The program map as a section, with its CRC.
std::vector<uint8_t> WritePMT(const PMTView& pmt, uint8_t version, bool isCurrent = true);

/// What the TV recorder writes into its recordings.
struct RecordingInformation {
    uint16_t seed = 0;  // changes with the contents
    std::vector<AVStreamPIDEntry> streams;
    uint64_t pcr = 0;
    int64_t recordingTime = 0;  // seconds since 2001-01-01
    uint32_t serviceID = 0, contentFlags = 0, transponderID = 0, originalNetworkID = 0;
    uint8_t protectionType = 0, encrypted = 0;
    uint32_t protectionValue = 0;
};
RecordingInformation ReadRecordingInformation(std::span<const uint8_t> section);

}  // namespace av
