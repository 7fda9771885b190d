// Chooses the streams of a transport stream, by its program map or by its recording information, and lets
// their packets through.
#pragma once

#include "Lib/AV/core/input/AVMoviePacketSource.h"
#include "Lib/AV/core/input/AVPESRouter.h"
#include "Lib/AV/core/input/AVParserERT.h"
#include "Lib/AV/core/input/AVSectionDataCollector.h"
#include "media/mpeg/demuxing/ProgramFollower.h"

#include <map>
#include <mutex>

namespace av {

class AVPIDFilter : public AVPIDInterface {
public:
    AVPIDFilter(AVInputOwner& player, AVMovieDataSource& source, AVContainerKind container,
                int32_t streamKinds);

    void SetPreference(AVStreamSlot slot, const AVStreamPIDEntry& entry) override;
    AVStreamPIDEntry GetPreference(AVStreamSlot slot) override;
    void SetStream(AVStreamSlot slot, const AVStreamPIDEntry& entry) override;
    bool ApplyStreams(bool force) override;
    AVStreamPIDEntry GetStream(AVStreamSlot slot) override;
    void ClearStreamList() override { SetStreamList({}); }
    std::vector<AVStreamPIDEntry> GetStreamList() override;
    void SetStreamList(std::span<const AVStreamPIDEntry> streams) override;
    void SetPIDLanguages(std::span<const int32_t> languages) override;
    std::vector<int32_t> GetProgramNumbers() override;
    int32_t GetProgramListGeneration() override;

    /// Appends a record for each packet of a chosen stream. The packets lie in bytes that were read at the
    /// request's position.
    void Demux(std::span<const TSPacketRef> packets, const AVReadRequest& request,
               AVMoviePacketBuffer& buffer);
    /// The next packets aren't those that follow, but those that are asked for.
    void Jump(const AVReadRequest& request);
    void GetStatus(AVPlayerStatus& status);
    /// The tables are collected anew; the streams stay until they say otherwise.
    void Reset();

private:
    using Lock = std::unique_lock<std::mutex>;
    template <class T>
    using PerSlot = std::array<T, kSlotCount>;

    // With the lock held
    bool Apply(bool force);
    void SetPending(AVStreamSlot slot, const AVStreamPIDEntry& entry);
    void ReadStart();
    bool IsLedByHost() const;
    void FollowProgram(const TSPacketRef& packet, int64_t position, Lock& lock);
    void TakeFollowedStreams(int64_t position, Lock& lock);
    AVStreamPIDEntry Choose(AVStreamSlot slot) const;
    void ChooseAll(std::span<const AVStreamSlot> slots, int32_t tableVersion);
    void FillLanguage(AVStreamPIDEntry& entry) const;
    void Route(const TSPacketRef& packet, AVFeedPacket record, std::vector<AVFeedPacket>& records);
    void FollowSequence(std::span<const uint8_t> payload);
    bool CollectSections(const TSPacketRef& packet);
    void OnPAT(const TSSection& section);
    void OnPMT(const TSSection& section);
    void OnERT(const RecordingInformation& information);
    void RestartTables();
    /// Unlocks, then tells the player what has happened.
    void Notify(Lock& lock);

    void StorePreference(AVStreamSlot slot, const AVStreamPIDEntry& entry);

    AVInputOwner& player_;
    AVMovieDataSource& source_;
    const bool followsProgramMap_;
    const int32_t streamKinds_;

    std::mutex mutex_;
    PerSlot<AVStreamPIDEntry> current_, preferences_;
    PerSlot<std::optional<AVStreamPIDEntry>> pending_;
    PerSlot<AVStreamPIDEntry> hostChoice_;  // as the start of the movie names them
    ProgramFollower follower_;              // of those
    using Program = TransportTables::Program;
    std::optional<std::vector<Program>> firstPrograms_;  // only the reader uses them
    const ProgramFollower::FirstPrograms getFirstPrograms_ = [this] {
        return firstPrograms_.value_or(std::vector<Program>());
    };
    TimestampRepair repair_;  // as it was measured
    SourceClock clock_;
    PerSlot<int32_t> feedKinds_{};
    PerSlot<bool> isSwitched_{};  // the next record begins another stream
    std::vector<AVStreamPIDEntry> streams_, programStreams_;
    std::vector<int32_t> languages_;  // by PID

    AVPESRouter router_;
    AVParserERT recordingInformation_;
    AVSectionDataCollector programAssociation_;
    std::map<int, AVSectionDataCollector> programMaps_;  // by PID
    std::vector<int32_t> programNumbers_;
    int32_t requestedProgram_, programInUse_, programListGeneration_ = 0;
    std::optional<int32_t> tableVersion_;
    uint32_t contentFlags_ = 0;
    double rate_ = 1;

    bool haveStreamsChanged_ = false;
    std::optional<int64_t> newRecordingTime_;
};

}  // namespace av
