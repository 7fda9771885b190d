#include "Lib/AV/core/input/AVPIDFilter.h"

#include "Lib/AV/core/clock/AVSynchronizer.h"
#include "Lib/AV/core/frames/AVStreamFormatTable.h"
#include "Lib/AV/core/input/AVMovieMetaData.h"
#include "Lib/AV/core/input/AVMoviePacketSourceTS.h"
#include "Lib/AV/core/input/AVSourceFile.h"
#include "Lib/AV/ts/PMTStreams.h"
#include "core/text/Languages.h"
#include "media/mpeg/PESHeaders.h"
#include "media/mpeg/StreamKinds.h"
#include "media/mpeg/analysis/ContainerDetection.h"
#include "media/mpeg/analysis/StreamDescriber.h"

namespace av {
namespace {

constexpr int kPATPID = 0, kNullPID = 0x1FFF;
constexpr uint8_t kPATTable = 0, kPMTTable = 2;
constexpr int32_t kAnyProgram = -1, kNoProgram = 0;
constexpr AVStreamPIDEntry kUnchosen{kNoPID, kStreamUnspecified, 0};
constexpr AVStreamSlot kDeliveredSlots[] = {kSlotVideo, kSlotAudio, kSlotVBI, kSlotSubtitles};

bool IsVideo(const AVStreamPIDEntry& entry) {
    const AVStreamFormatRow* row = AVStreamFormatTable::GetRow(entry.key);
    return row && row->videoIndex != kVideoNone;
}

std::vector<int32_t> KeysFor(AVStreamSlot slot) {
    switch (slot) {
        case kSlotAudio:
            return AVStreamFormatTable::ListAudioKeys();
        case kSlotVBI:
            return {kStreamVBI};
        case kSlotPCR:
            return {kStreamPCR};
        default:
            return {kStreamDVBSubtitles, kStreamPresentationGraphics, kStreamDVDSubpicture,
                    kStreamTextSubtitle, kStreamARIBCaption};
    }
}

int32_t FeedKindOf(AVStreamSlot slot, int32_t key) {
    if (slot == kSlotVBI) return kFeedVBI;
    if (slot != kSlotSubtitles) {
        const AVStreamFormatRow* row = AVStreamFormatTable::GetRow(key);
        return row && (row->videoIndex != kVideoNone) == (slot == kSlotVideo) ? row->formatIndex : 0;
    }
    switch (key) {
        case kStreamPresentationGraphics:
            return kFeedPresentationGraphics;
        case kStreamTextSubtitle:
            return kFeedTextSubtitles;
        case kStreamDVDSubpicture:
            return kFeedDVDSubpicture;
        case kStreamARIBCaption:
            return kFeedARIBCaptions;
        default:
            return kFeedDVBSubtitles;
    }
}

/// The recorder knows the codec more exactly than the stream's key tells it.
std::optional<int32_t> CodecOfContent(uint32_t contentFlags, int32_t key) {
    struct Content {
        int32_t key, codecId;
    };
    static constexpr Content kContents[] = {{kStreamMPEGVideo, 1},  {kStreamMPEGVideo, 2},
                                            {kStreamMPEG4Video, 3}, {kStreamMPEG4Video, 19},
                                            {kStreamH264, 16},      {kStreamVC1, 18}};
    const size_t index = (contentFlags >> 8 & 0xFF) - 1;
    if (!(contentFlags & 0xFF) || index >= std::size(kContents) || kContents[index].key != key)
        return std::nullopt;
    return kContents[index].codecId;
}

/// Lets others have what the reader has locked while it waits for a disk that stands still.
class UnlockedFile : public AVSourceFile {
public:
    UnlockedFile(AVMovieDataSource& source, std::mutex& mutex) : AVSourceFile(source), mutex_(mutex) {}
    size_t ReadAtMost(void* buffer, size_t count, int64_t position) override {
        struct Unlocked {
            explicit Unlocked(std::mutex& mutex) : mutex(mutex) { mutex.unlock(); }
            ~Unlocked() { mutex.lock(); }
            std::mutex& mutex;
        } const unlocked(mutex_);
        return AVSourceFile::ReadAtMost(buffer, count, position);
    }

private:
    std::mutex& mutex_;
};

/// What the data from there on are. None where they are nothing that is known.
std::optional<int32_t> FindAudioKey(AVMovieDataSource& source, int pid, int64_t position) {
    constexpr size_t kBlock = 512 << 10;
    const int64_t end = position + (8 << 20);
    AVTransportPacketFinder finder;
    std::vector<uint8_t> bytes;
    PESReader reader;
    StreamDescriber describer(pid, StreamDescriber::Kind::kAudio, 0);
    while (position < end && !describer.IsDone()) {
        const auto [packets, consumed] = finder.Read(source, position, kBlock, bytes);
        if (consumed == 0) break;
        for (const TSPacketRef& packet : packets) {
            if (packet.GetPID() != pid) continue;
            if (const std::optional<PESPiece> piece = reader.Add(packet)) describer.Add(MPSPacket{*piece});
        }
        position += int64_t(consumed);
    }
    describer.Finish();
    if (!describer.IsDescribed()) return std::nullopt;
    return AVStreamKindFromCodec(describer.GetAudio().GetFormat());
}

}  // namespace

AVPIDFilter::AVPIDFilter(AVInputOwner& player, AVMovieDataSource& source, AVContainerKind container,
                         int32_t streamKinds)
    : player_(player),
      source_(source),
      followsProgramMap_(container == kContainerTransportStream),
      streamKinds_(streamKinds),
      requestedProgram_(player.GetStreamSelector()),
      programInUse_(requestedProgram_) {
    AVPrefsInterface& prefs = player.GetPublicInterface().GetPrefsInterface();
    const auto preference = [](int32_t key, int32_t language) {
        return AVStreamPIDEntry{kNoPID, key, int32_t(NormalizeLanguageCode(uint32_t(language)))};
    };
    current_.fill({kNoPID, kStreamNone, 0});
    preferences_ = {kUnchosen, preference(prefs.GetPreferredAudioFormat(), prefs.GetPreferredAudioLanguage()),
                    preference(kStreamNone, prefs.GetPreferredVBILanguage()),
                    preference(kStreamNone, prefs.GetPreferredSubtitlesLanguage()), kUnchosen};
}

void AVPIDFilter::Notify(Lock& lock) {
    const bool haveChanged = std::exchange(haveStreamsChanged_, false);
    const std::optional<int64_t> recordingTime = std::exchange(newRecordingTime_, std::nullopt);
    lock.unlock();
    if (recordingTime) player_.SetRecordingTime(*recordingTime);
    if (haveChanged) player_.OnStreamsChanged();
}

// The choice

void AVPIDFilter::SetPreference(AVStreamSlot slot, const AVStreamPIDEntry& entry) {
    if (size_t(slot) >= kSlotPCR) return;
    StorePreference(slot, entry);
    Lock lock(mutex_);
    preferences_[slot] = entry;
    recordingInformation_.ResetERT();
    if (slot == kSlotAudio || slot == kSlotSubtitles) {
        if (const AVStreamPIDEntry chosen = Choose(slot); chosen.pid != kNoPID) {
            SetPending(slot, chosen);
            Apply(false);
        }
    }
    Notify(lock);
}

void AVPIDFilter::StorePreference(AVStreamSlot slot, const AVStreamPIDEntry& entry) {
    AVPrefsInterface& prefs = player_.GetPublicInterface().GetPrefsInterface();
    if (slot == kSlotVideo) prefs.SetPreferredVideoFormat(entry.key);
    if (slot == kSlotAudio && entry.key != kStreamUnspecified) prefs.SetPreferredAudioFormat(entry.key);
    if (entry.language == 0) return;
    if (slot == kSlotAudio) prefs.SetPreferredAudioLanguage(entry.language);
    if (slot == kSlotVBI) prefs.SetPreferredVBILanguage(entry.language);
    if (slot == kSlotSubtitles) prefs.SetPreferredSubtitlesLanguage(entry.language);
}

AVStreamPIDEntry AVPIDFilter::Choose(AVStreamSlot slot) const {
    if (slot != kSlotVideo) {
        const int index = SelectPreferredStream(streams_, preferences_[slot], KeysFor(slot));
        return index >= 0 ? streams_[size_t(index)] : kUnchosen;
    }
    AVStreamPIDEntry video = kUnchosen;
    for (const AVStreamPIDEntry& entry : streams_) {
        const bool isPreferred = !followsProgramMap_ && entry.key == preferences_[kSlotVideo].key;
        if (IsVideo(entry) && (video.pid == kNoPID || isPreferred)) video = entry;
    }
    return video;
}

void AVPIDFilter::ChooseAll(std::span<const AVStreamSlot> slots, int32_t tableVersion) {
    for (AVStreamSlot slot : slots) pending_[slot] = Choose(slot);
    Apply(std::exchange(tableVersion_, tableVersion) != tableVersion);
}

AVStreamPIDEntry AVPIDFilter::GetPreference(AVStreamSlot slot) {
    Lock lock(mutex_);
    return size_t(slot) < kSlotPCR ? preferences_[slot] : kNoStream;
}

void AVPIDFilter::SetStream(AVStreamSlot slot, const AVStreamPIDEntry& entry) {
    Lock lock(mutex_);
    if (size_t(slot) < kSlotCount) SetPending(slot, entry);
}

/// By the host.
void AVPIDFilter::SetPending(AVStreamSlot slot, const AVStreamPIDEntry& entry) {
    pending_[slot] = hostChoice_[slot] = entry;
    std::vector<int32_t> ids;
    for (const AVStreamPIDEntry& chosen : hostChoice_)
        if (chosen.pid > 0) ids.push_back(chosen.pid);
    follower_.Choose(ids);
}

bool AVPIDFilter::IsLedByHost() const {
    return followsProgramMap_ && requestedProgram_ == kNoProgram;
}

/// The host's choice stands, but where recordings were joined its streams go on under other PIDs.
void AVPIDFilter::FollowProgram(const TSPacketRef& packet, int64_t position, Lock& lock) {
    if (!IsLedByHost() || !follower_.IsTable(packet.GetPID()) || packet.HasTransportError()) return;
    if (follower_.Add(packet, getFirstPrograms_)) TakeFollowedStreams(position, lock);
}

void AVPIDFilter::TakeFollowedStreams(int64_t position, Lock& lock) {
    for (size_t slot = 0; slot < kSlotCount; ++slot) {
        AVStreamPIDEntry entry = hostChoice_[slot];
        const auto stream =
            std::ranges::find(follower_.GetStreams(), entry.pid, &ProgramFollower::Stream::id);
        if (stream == follower_.GetStreams().end()) continue;
        entry.pid = stream->pid;
        if (stream->newKey != kStreamNone && stream->newKey != kStreamUnspecified) entry.key = stream->newKey;
        if (stream->isOfUnknownKind && slot == kSlotAudio && entry.pid > 0) {
            const AVStreamPIDEntry choice = hostChoice_[slot];
            lock.unlock();  // a disk may stand still
            entry.key = FindAudioKey(source_, entry.pid, position).value_or(entry.key);
            lock.lock();
            if (hostChoice_[slot] != choice) continue;
        }
        pending_[slot] = entry;
    }
    Apply(false);
}

AVStreamPIDEntry AVPIDFilter::GetStream(AVStreamSlot slot) {
    Lock lock(mutex_);
    return size_t(slot) < kSlotPCR ? current_[slot] : kNoStream;
}

bool AVPIDFilter::ApplyStreams(bool force) {
    const int32_t program = player_.GetStreamSelector();
    Lock lock(mutex_);
    const bool isOtherProgram = std::exchange(requestedProgram_, program) != program;
    if (isOtherProgram) RestartTables();
    const bool haveChanged = Apply(force || isOtherProgram);
    Notify(lock);
    return haveChanged;
}

bool AVPIDFilter::Apply(bool force) {
    static constexpr PerSlot<int32_t> kKinds = {kKindVideo, kKindAudio, kKindVBI, kKindSubtitles, kAllKinds};
    bool haveChanged = force;
    for (size_t slot = 0; slot < kSlotCount; ++slot) {
        std::optional<AVStreamPIDEntry> entry = std::exchange(pending_[slot], std::nullopt);
        if (!entry) continue;
        if (!(streamKinds_ & kKinds[slot]) || entry->pid <= 0) entry = kUnchosen;
        if (entry->pid != current_[slot].pid || (entry->pid > 0 && entry->key != current_[slot].key)) {
            haveChanged = true;
            isSwitched_[slot] = current_[slot].pid > 0;
        }
        current_[slot] = *entry;
        feedKinds_[slot] = FeedKindOf(AVStreamSlot(slot), entry->key);
    }
    haveStreamsChanged_ |= haveChanged;
    return haveChanged;
}

// The lists

std::vector<AVStreamPIDEntry> AVPIDFilter::GetStreamList() {
    Lock lock(mutex_);
    return streams_;
}

void AVPIDFilter::SetStreamList(std::span<const AVStreamPIDEntry> streams) {
    Lock lock(mutex_);
    streams_.assign(streams.begin(), streams.end());
}

void AVPIDFilter::SetPIDLanguages(std::span<const int32_t> languages) {
    Lock lock(mutex_);
    languages_.assign(languages.begin(), languages.end());
    FillLanguage(current_[kSlotAudio]);
    FillLanguage(preferences_[kSlotAudio]);
    if (pending_[kSlotAudio]) FillLanguage(*pending_[kSlotAudio]);
    for (AVStreamPIDEntry& entry : streams_) FillLanguage(entry);
}

void AVPIDFilter::FillLanguage(AVStreamPIDEntry& entry) const {
    if (entry.language == 0 && size_t(entry.pid) < languages_.size())
        entry.language = languages_[size_t(entry.pid)];
}

std::vector<int32_t> AVPIDFilter::GetProgramNumbers() {
    Lock lock(mutex_);
    return programNumbers_;
}

int32_t AVPIDFilter::GetProgramListGeneration() {
    Lock lock(mutex_);
    return programListGeneration_;
}

// Packets

void AVPIDFilter::Demux(std::span<const TSPacketRef> packets, const AVReadRequest& request,
                        AVMoviePacketBuffer& buffer) {
    Lock lock(mutex_);
    for (const TSPacketRef& packet : packets) {
        const int64_t position = request.position + (packet.packet - buffer.bytes.data());
        FollowProgram(packet, position, lock);
        if (follower_.IsTable(packet.GetPID())) clock_.Note(packet);
        if (packet.GetPID() == kNullPID || packet.IsScrambled() || CollectSections(packet)) continue;
        Route(packet, {.position = position, .indexTime = request.indexTime}, buffer.packets);
    }
    Notify(lock);
}

/// A disk may stand still, so the lock must wait.
void AVPIDFilter::ReadStart() {
    const auto file = std::make_shared<AVSourceFile>(source_);
    firstPrograms_ = ReadPrograms(*file);
    Lock lock(mutex_);
    const int32_t video = hostChoice_[kSlotVideo].pid, audio = hostChoice_[kSlotAudio].pid;
    std::vector<AVStreamPIDEntry> entries = streams_;  // a recording's
    lock.unlock();
    for (const Program& program : *firstPrograms_)
        if (std::ranges::count(program.streams, std::max(video, audio), &AVStreamPIDEntry::pid))
            entries.insert(entries.end(), program.streams.begin(), program.streams.end());
    std::vector<int32_t> streams;
    if (video > 0) streams.push_back(video);
    if (audio > 0) streams.push_back(audio);
    for (const AVStreamPIDEntry& entry : entries)
        if (IsAudioStreamKey(entry.key)) streams.push_back(entry.pid);
    const TimestampRepair repair(file, streams);
    lock.lock();
    repair_ = repair;
    router_.RepairTimestamps(repair_);
}

void AVPIDFilter::Route(const TSPacketRef& packet, AVFeedPacket record, std::vector<AVFeedPacket>& records) {
    const int pid = packet.GetPID();
    if (const uint8_t id = FindStartOfPES(packet); id != 0 && id >> 4 != 0xE) clock_.NoteSound();
    const bool tellsClock = repair_.TellsClock(pid) || pid == follower_.GetClockPID() ||
                            std::ranges::count(current_, pid, &AVStreamPIDEntry::pid);
    if (tellsClock) clock_.Note(packet);
    for (AVStreamSlot slot : kDeliveredSlots) {
        if (current_[slot].pid != pid) continue;
        const bool isSilent = rate_ == 0 || IsTrickPlayRate(rate_);
        if (slot == kSlotAudio && isSilent && current_[kSlotVideo].pid > 0) return;
        record.clock = clock_.Get();
        if (!router_.Read(packet, slot, record)) return;
        if (slot == kSlotVideo && record.flags & AVFeedPacket::kPESStart) FollowSequence(record.payload);
        record.kind = feedKinds_[slot];
        if (std::exchange(isSwitched_[slot], false)) record.flags |= AVFeedPacket::kDiscontinuity;
        return records.push_back(record);
    }
}

/// Where recordings were joined, the tables tell of another codec only behind its first pictures.
void AVPIDFilter::FollowSequence(std::span<const uint8_t> payload) {
    const int32_t key = AVStreamKindFromCodec(GetSequenceCodec(payload));
    if (key == kStreamNone || FeedKindOf(kSlotVideo, key) == 0) return;
    current_[kSlotVideo].key = key;
    feedKinds_[kSlotVideo] = FeedKindOf(kSlotVideo, key);
}

bool AVPIDFilter::CollectSections(const TSPacketRef& packet) {
    const int pid = packet.GetPID();
    if (pid == AVParserERT::kPID) {
        if (followsProgramMap_) return true;
        if (const auto information = recordingInformation_.Push(packet, IsTrickPlayRate(rate_), true)) {
            OnERT(*information);
        }
    } else if (pid == kPATPID) {
        for (const TSSection& section : programAssociation_.Push(packet)) OnPAT(section);
    } else if (const auto map = programMaps_.find(pid); map != programMaps_.end()) {
        for (const TSSection& section : map->second.Push(packet)) OnPMT(section);
    } else {
        return false;
    }
    return true;
}

void AVPIDFilter::OnPAT(const TSSection& section) {
    if (section.GetTableID() != kPATTable) return;
    programMaps_.clear();
    programNumbers_.clear();
    ++programListGeneration_;
    for (const PATProgram& program : ReadPAT(section.GetBytes())) {
        if (program.number == 0) continue;
        programMaps_[program.pid];
        programNumbers_.push_back(program.number);
    }
    // A program that was found by itself stays the same across seeks.
    if (!std::ranges::count(programNumbers_, programInUse_)) programInUse_ = requestedProgram_;
}

void AVPIDFilter::OnPMT(const TSSection& section) {
    if (section.GetTableID() != kPMTTable) return;
    if (programInUse_ != kAnyProgram && programInUse_ != section.GetID()) return;
    programInUse_ = section.GetID();
    programStreams_ = BuildPMTStreamList(section.GetBytes());
    if (!followsProgramMap_) return recordingInformation_.ResetERT();

    streams_ = programStreams_;
    for (AVStreamPIDEntry& entry : streams_) FillLanguage(entry);
    pending_[kSlotPCR] = {PMTView(section.GetBytes()).pcrPID, kStreamPCR, 0};
    ChooseAll(std::array{kSlotVideo, kSlotAudio, kSlotSubtitles}, section.GetVersion());
}

void AVPIDFilter::OnERT(const RecordingInformation& information) {
    newRecordingTime_ = information.recordingTime;
    contentFlags_ = information.contentFlags;
    streams_ = information.streams;
    for (const AVStreamPIDEntry& stream : programStreams_) {
        if (information.streams.empty() || stream.key == kStreamUnspecified) continue;
        bool isListed = false;
        for (AVStreamPIDEntry& entry : streams_) {
            if (entry.pid != stream.pid) continue;
            isListed = true;
            if (entry.key == kStreamUnspecified) entry.key = stream.key;
            if (entry.language == 0) entry.language = stream.language;
        }
        if (!isListed) streams_.push_back(stream);
    }
    for (AVStreamPIDEntry& entry : streams_) {
        FillLanguage(entry);
        if (entry.key == kStreamPMT && entry.pid > 0) programMaps_[entry.pid];
    }
    ChooseAll(std::array{kSlotVideo, kSlotAudio, kSlotVBI, kSlotSubtitles, kSlotPCR}, information.seed);
}

void AVPIDFilter::GetStatus(AVPlayerStatus& status) {
    Lock lock(mutex_);
    int32_t* const identifiers[] = {&status.videoID, &status.audioID, &status.vbiID, &status.subtitleID};
    for (AVStreamSlot slot : kDeliveredSlots) {
        if (current_[slot].pid > 0) *identifiers[slot] = current_[slot].pid;
    }
    status.hasTimeJump |= router_.HasTimeJump();
    if (current_[kSlotVideo].pid <= 0) return;
    status.dataRate = int32_t(std::min<int64_t>(router_.GetVideoDataRate(), INT32_MAX));
    status.videoFormat = CodecOfContent(contentFlags_, current_[kSlotVideo].key).value_or(status.videoFormat);
}

void AVPIDFilter::Jump(const AVReadRequest& request) {
    if (!firstPrograms_ && player_.GetStreamSelector() == kNoProgram) ReadStart();
    Lock lock(mutex_);
    router_.Jump();
    clock_.Jump();
    if (!IsLedByHost()) return;
    const int64_t position =
        request.constraints ? request.constraints->FindStreamChange(request.position) : request.position;
    UnlockedFile file(source_, mutex_);
    if (follower_.Recall(file, position, getFirstPrograms_)) TakeFollowedStreams(request.position, lock);
}

void AVPIDFilter::Reset() {
    const double rate = player_.GetRate();
    Lock lock(mutex_);
    rate_ = rate;
    router_ = {};
    router_.RepairTimestamps(repair_);
    const int32_t program = programInUse_;
    RestartTables();
    programInUse_ = program;
}

void AVPIDFilter::RestartTables() {
    recordingInformation_.ResetERT();
    programAssociation_.Restart();
    programMaps_.clear();
    programStreams_.clear();
    programInUse_ = requestedProgram_;
    tableVersion_.reset();
}

}  // namespace av
