// A player's input: one reader, or one for each kind of stream, moved and asked together.
#pragma once

#include "Lib/AV/core/input/AVMovieReader.h"

namespace av {

/// A reader with its packet source, for all streams or for those of one kind.
using AVStreamFiber = AVMovieReader;

class AVStreamSource : public AVPIDInterface {
public:
    /// Paused. Throws kErrBadParameter when kPlayerReaderPerKind comes without an export client.
    AVStreamSource(const AVStreamOpenParams& params, int32_t playerFlags, AVContainerKind container);

    void SetPreference(AVStreamSlot slot, const AVStreamPIDEntry& entry) override;
    AVStreamPIDEntry GetPreference(AVStreamSlot slot) override;
    void SetStream(AVStreamSlot slot, const AVStreamPIDEntry& entry) override;
    bool ApplyStreams(bool force) override;
    AVStreamPIDEntry GetStream(AVStreamSlot slot) override;
    void ClearStreamList() override;
    std::vector<AVStreamPIDEntry> GetStreamList() override;
    void SetStreamList(std::span<const AVStreamPIDEntry> streams) override;
    void SetPIDLanguages(std::span<const int32_t> languages) override;
    std::vector<int32_t> GetProgramNumbers() override;
    int32_t GetProgramListGeneration() override;

    void GetStreamInfo(AVPlayerStatus& status);
    const AVStreamFiber* FindFiber(int32_t streamKinds) const;
    bool IsAtEnd() const;
    /// While suspended: the tables are collected anew.
    void ResetFilters();
    // Those of AVMovieReader
    void SetContainer(AVContainerKind container) { ForReaders(&AVMovieReader::SetContainer, container); }
    void SetPaused(bool paused) { ForReaders(&AVMovieReader::SetPaused, paused); }
    bool Suspend(std::chrono::milliseconds patience = AVMovieReader::kEndlessPatience);
    void Resume() { ForReaders(&AVMovieReader::Resume); }
    void Seek(int64_t position) { ForReaders(&AVMovieReader::Seek, position); }
    void SetReverse(bool reverse) { ForReaders(&AVMovieReader::SetReverse, reverse); }
    void SetReadLimit(std::optional<int64_t> time) { ForReaders(&AVMovieReader::SetReadLimit, time); }

private:
    template <class Operation, class... Arguments>
    void ForReaders(Operation operation, Arguments... arguments) {
        for (const auto& fiber : fibers_) (*fiber.*operation)(arguments...);
    }
    void AddFiber(const AVStreamOpenParams& params, int32_t playerFlags, AVContainerKind container,
                  int32_t kinds);
    void ForInterfaces(const std::function<void(AVPIDInterface&)>& action);
    /// Tells the player when the action leaves other streams playing.
    void ChangeStreams(const std::function<void(AVPIDInterface&)>& action);

    AVInputOwner& player_;
    std::vector<std::unique_ptr<AVStreamFiber>> fibers_;
};

class StAVStreamSourceSuspend {
public:
    /// The source may be none.
    explicit StAVStreamSourceSuspend(AVStreamSource* source,
                                     std::chrono::milliseconds patience = AVMovieReader::kEndlessPatience)
        : source_(source && source->Suspend(patience) ? source : nullptr) {}
    ~StAVStreamSourceSuspend() {
        if (source_) source_->Resume();
    }
    StAVStreamSourceSuspend(const StAVStreamSourceSuspend&) = delete;

    bool IsSuspended() const { return source_ != nullptr; }

private:
    AVStreamSource* const source_;
};

}  // namespace av
