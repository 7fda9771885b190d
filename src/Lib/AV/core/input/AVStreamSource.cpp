#include "Lib/AV/core/input/AVStreamSource.h"

#include "Lib/AV/core/clock/AVSynchronizer.h"
#include "Lib/AV/core/dvbh/AVMoviePacketSourceDVBH.h"
#include "Lib/AV/core/host/AVChunks.h"
#include "Lib/AV/core/input/AVMoviePacketSourcePS.h"
#include "Lib/AV/core/input/AVMoviePacketSourceTS.h"
#include "core/Errors.h"

namespace av {
namespace {

std::shared_ptr<AVMoviePacketSource> MakePacketSource(const AVStreamOpenParams& params,
                                                      AVContainerKind container, int32_t kinds) {
    switch (container) {
        case kContainerRecording:
        case kContainerTransportStream:
            return std::make_shared<AVMoviePacketSourceTS>(params, container, kinds);
        case kContainerProgramStream:
            return std::make_shared<AVMoviePacketSourcePS>(*params.dataSource, params.player, kinds);
        case kContainerDVBH:
            return std::make_shared<AVMoviePacketSourceDVBH>(params);
        default:
            return nullptr;
    }
}

}  // namespace

AVStreamSource::AVStreamSource(const AVStreamOpenParams& params, int32_t playerFlags,
                               AVContainerKind container)
    : player_(*params.player) {
    if (!(playerFlags & kPlayerReaderPerKind)) {
        AddFiber(params, playerFlags, container, kAllKinds);
        return;
    }
    if (!params.exportClient) ThrowLException(kErrBadParameter);
    if (params.exportClient->WantsVideo()) AddFiber(params, playerFlags, container, kKindVideo | kKindVBI);
    if (params.exportClient->WantsAudio()) AddFiber(params, playerFlags, container, kKindAudio);
}

void AVStreamSource::AddFiber(const AVStreamOpenParams& params, int32_t playerFlags,
                              AVContainerKind container, int32_t kinds) {
    const size_t packetsPerRead = playerFlags & kPlayerLargeReads ? 2048 : 512;
    const auto makeSource = [params, kinds](AVContainerKind kind) {
        return MakePacketSource(params, kind, kinds);
    };
    fibers_.push_back(std::make_unique<AVStreamFiber>(params, packetsPerRead, container, kinds, makeSource));
}

void AVStreamSource::ForInterfaces(const std::function<void(AVPIDInterface&)>& action) {
    for (const auto& fiber : fibers_) {
        if (const auto source = fiber->GetSource()) action(source->GetPIDInterface());
    }
}

void AVStreamSource::ChangeStreams(const std::function<void(AVPIDInterface&)>& action) {
    const auto playing = [this] {
        std::vector<std::pair<int32_t, int32_t>> streams;
        for (AVStreamSlot slot : {kSlotVideo, kSlotAudio, kSlotVBI, kSlotSubtitles}) {
            const AVStreamPIDEntry entry = GetStream(slot);
            streams.emplace_back(entry.pid, entry.pid > 0 ? entry.key : 0);
        }
        return streams;
    };
    const auto before = playing();
    ForInterfaces(action);
    if (playing() != before) player_.OnStreamsChosen();
}

void AVStreamSource::SetPreference(AVStreamSlot slot, const AVStreamPIDEntry& entry) {
    ChangeStreams([&](AVPIDInterface& streams) { streams.SetPreference(slot, entry); });
}

void AVStreamSource::SetStream(AVStreamSlot slot, const AVStreamPIDEntry& entry) {
    ChangeStreams([&](AVPIDInterface& streams) { streams.SetStream(slot, entry); });
}

bool AVStreamSource::ApplyStreams(bool force) {
    bool haveChanged = false;
    ForInterfaces([&](AVPIDInterface& streams) { haveChanged |= streams.ApplyStreams(force); });
    if (haveChanged) player_.OnStreamsChosen();
    return haveChanged;
}

void AVStreamSource::ClearStreamList() {
    ForInterfaces([](AVPIDInterface& streams) { streams.ClearStreamList(); });
}

void AVStreamSource::SetStreamList(std::span<const AVStreamPIDEntry> list) {
    ChangeStreams([&](AVPIDInterface& streams) { streams.SetStreamList(list); });
}

void AVStreamSource::SetPIDLanguages(std::span<const int32_t> languages) {
    ChangeStreams([&](AVPIDInterface& streams) { streams.SetPIDLanguages(languages); });
}

AVStreamPIDEntry AVStreamSource::GetPreference(AVStreamSlot slot) {
    AVStreamPIDEntry entry{kNoPID, kStreamNone, 0};
    ForInterfaces([&](AVPIDInterface& streams) {
        if (entry.pid < 0) entry = streams.GetPreference(slot);
    });
    return entry;
}

AVStreamPIDEntry AVStreamSource::GetStream(AVStreamSlot slot) {
    AVStreamPIDEntry entry{kNoPID, kStreamNone, 0};
    ForInterfaces([&](AVPIDInterface& streams) {
        if (entry.pid <= 0) entry = streams.GetStream(slot);
    });
    return entry;
}

std::vector<AVStreamPIDEntry> AVStreamSource::GetStreamList() {
    std::vector<AVStreamPIDEntry> list;
    ForInterfaces([&](AVPIDInterface& streams) {
        std::ranges::copy(streams.GetStreamList(), std::back_inserter(list));
    });
    return list;
}

std::vector<int32_t> AVStreamSource::GetProgramNumbers() {
    std::vector<int32_t> numbers;
    ForInterfaces([&](AVPIDInterface& streams) {
        if (numbers.empty()) numbers = streams.GetProgramNumbers();
    });
    return numbers;
}

int32_t AVStreamSource::GetProgramListGeneration() {
    int32_t generation = 0;
    ForInterfaces([&](AVPIDInterface& streams) {
        if (generation == 0) generation = streams.GetProgramListGeneration();
    });
    return generation;
}

void AVStreamSource::GetStreamInfo(AVPlayerStatus& status) {
    status.dataRate = 0;
    status.videoID = status.audioID = status.vbiID = status.subtitleID = kNoPID;
    for (const auto& fiber : fibers_) {
        if (const auto source = fiber->GetSource()) source->GetStatus(status);
    }
}

bool AVStreamSource::Suspend(std::chrono::milliseconds patience) {
    for (auto fiber = fibers_.begin(); fiber != fibers_.end(); ++fiber) {
        if ((*fiber)->Suspend(patience)) continue;
        std::for_each(fibers_.begin(), fiber, [](const auto& suspended) { suspended->Resume(); });
        return false;
    }
    return true;
}

void AVStreamSource::ResetFilters() {
    for (const auto& fiber : fibers_) {
        if (const auto source = fiber->GetSource()) source->Reset();
    }
}

const AVStreamFiber* AVStreamSource::FindFiber(int32_t streamKinds) const {
    const auto fiber = std::ranges::find_if(fibers_, [&](auto& each) { return each->Serves(streamKinds); });
    return fiber != fibers_.end() ? fiber->get() : nullptr;
}

bool AVStreamSource::IsAtEnd() const {
    return std::ranges::all_of(fibers_, [](const auto& fiber) { return fiber->IsAtEnd(); });
}

}  // namespace av
