// The choice among the streams of a program stream, which become known only while it is read.
#pragma once

#include "Lib/AV/core/input/AVMoviePacketSource.h"

#include <mutex>

namespace av {

/// Identifiers are stream ids; the sub-streams of private stream 1 have 0x100 added to theirs. A slot has no
/// stream until one is met, listed or chosen. Choices hold at once.
class AVPSPIDInterface : public AVPIDInterface {
public:
    /// Without preferences nothing is preferred or stored.
    explicit AVPSPIDInterface(AVPrefsInterface* prefs);

    void SetPreference(AVStreamSlot slot, const AVStreamPIDEntry& entry) override;
    AVStreamPIDEntry GetPreference(AVStreamSlot slot) override;
    void SetStream(AVStreamSlot slot, const AVStreamPIDEntry& entry) override;
    AVStreamPIDEntry GetStream(AVStreamSlot slot) override;
    std::vector<AVStreamPIDEntry> GetStreamList() override;
    void SetStreamList(std::span<const AVStreamPIDEntry> streams) override;
    void SetPIDLanguages(std::span<const int32_t> languages) override;

    /// Notes a stream that has a packet. True when it is the one to play.
    bool Offer(AVStreamSlot slot, int32_t identifier, int32_t key);
    /// Whether the choice changed since this was last asked.
    bool TakeChange();

private:
    struct Choice {
        AVStreamPIDEntry current = kNoStream, preference = kNoStream;
        std::vector<AVStreamPIDEntry> streams;  // by identifier
        bool isFixed = false;                   // by SetStream
    };

    Choice* Find(AVStreamSlot slot);
    void Add(Choice& choice, AVStreamPIDEntry entry);
    void ChooseByScore(Choice& choice);
    void SetCurrent(Choice& choice, const AVStreamPIDEntry& entry);
    void FillLanguage(AVStreamPIDEntry& entry) const;

    AVPrefsInterface* const prefs_;
    std::mutex mutex_;
    Choice video_, audio_, subpictures_;
    std::vector<int32_t> languages_;  // by identifier
    bool hasChanged_ = false;
};

}  // namespace av
