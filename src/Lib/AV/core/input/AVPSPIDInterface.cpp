#include "Lib/AV/core/input/AVPSPIDInterface.h"

#include "Lib/AV/core/frames/AVStreamFormatTable.h"

#include <algorithm>
#include <utility>

namespace av {
namespace {

constexpr size_t kMaxStreams = 32;

int Score(const AVStreamPIDEntry& entry, const AVStreamPIDEntry& preference) {
    return (entry.pid == preference.pid ? 4 : 0) +
           (preference.language != 0 && entry.language == preference.language ? 2 : 0) +
           (entry.key == preference.key ? 1 : 0);
}

}  // namespace

AVPSPIDInterface::AVPSPIDInterface(AVPrefsInterface* prefs) : prefs_(prefs) {
    if (!prefs) return;
    audio_.preference = {kNoPID, prefs->GetPreferredAudioFormat(), prefs->GetPreferredAudioLanguage()};
    const int32_t language = prefs->GetPreferredSubtitlesLanguage();
    subpictures_.preference.language = language != 0 ? language : audio_.preference.language;
}

AVPSPIDInterface::Choice* AVPSPIDInterface::Find(AVStreamSlot slot) {
    if (slot == kSlotVideo) return &video_;
    if (slot == kSlotAudio) return &audio_;
    return slot == kSlotSubtitles ? &subpictures_ : nullptr;
}

void AVPSPIDInterface::SetPreference(AVStreamSlot slot, const AVStreamPIDEntry& entry) {
    if (slot != kSlotAudio && slot != kSlotSubtitles) return;
    if (prefs_ && slot == kSlotAudio) {
        if (entry.key != kStreamUnspecified) prefs_->SetPreferredAudioFormat(entry.key);
        if (entry.language != 0) prefs_->SetPreferredAudioLanguage(entry.language);
    }
    std::lock_guard lock(mutex_);
    Choice& choice = *Find(slot);
    choice.preference = entry;
    choice.isFixed = false;
    ChooseByScore(choice);
}

AVStreamPIDEntry AVPSPIDInterface::GetPreference(AVStreamSlot slot) {
    std::lock_guard lock(mutex_);
    return Find(slot) ? Find(slot)->preference : kNoStream;
}

void AVPSPIDInterface::SetStream(AVStreamSlot slot, const AVStreamPIDEntry& entry) {
    std::lock_guard lock(mutex_);
    if (Choice* choice = Find(slot)) {
        choice->isFixed = true;
        SetCurrent(*choice, entry);
    }
}

AVStreamPIDEntry AVPSPIDInterface::GetStream(AVStreamSlot slot) {
    std::lock_guard lock(mutex_);
    return Find(slot) ? Find(slot)->current : kNoStream;
}

std::vector<AVStreamPIDEntry> AVPSPIDInterface::GetStreamList() {
    std::lock_guard lock(mutex_);
    std::vector<AVStreamPIDEntry> list;
    for (const Choice* choice : {&video_, &audio_, &subpictures_}) {
        list.insert(list.end(), choice->streams.begin(), choice->streams.end());
        if (choice->streams.empty() && choice->current.pid > 0) list.push_back(choice->current);
    }
    return list;
}

void AVPSPIDInterface::SetStreamList(std::span<const AVStreamPIDEntry> streams) {
    std::lock_guard lock(mutex_);
    audio_.streams.clear();
    subpictures_.streams.clear();
    for (const AVStreamPIDEntry& entry : streams) {
        const AVStreamFormatRow* row = AVStreamFormatTable::GetRow(entry.key);
        if (entry.key == kStreamDVDSubpicture) Add(subpictures_, entry);
        if (row && row->audioIndex != kAudioNone) Add(audio_, entry);
        if (row && row->videoIndex != kVideoNone) SetCurrent(video_, entry);
    }
}

void AVPSPIDInterface::SetPIDLanguages(std::span<const int32_t> languages) {
    std::lock_guard lock(mutex_);
    languages_.assign(languages.begin(), languages.end());
    for (Choice* choice : {&audio_, &subpictures_}) {
        FillLanguage(choice->current);
        if (choice->preference.language == 0) choice->preference.language = choice->current.language;
        for (AVStreamPIDEntry& entry : choice->streams) FillLanguage(entry);
        ChooseByScore(*choice);
    }
}

void AVPSPIDInterface::FillLanguage(AVStreamPIDEntry& entry) const {
    if (entry.language == 0 && size_t(entry.pid) < languages_.size())
        entry.language = languages_[size_t(entry.pid)];
}

bool AVPSPIDInterface::Offer(AVStreamSlot slot, int32_t identifier, int32_t key) {
    std::lock_guard lock(mutex_);
    Choice& choice = *Find(slot);
    if (slot != kSlotVideo) {
        Add(choice, {identifier, key, 0});
    } else if (choice.current.pid == identifier || (choice.current.pid <= 0 && !choice.isFixed)) {
        SetCurrent(choice, {identifier, key, 0});
    }
    return choice.current.pid == identifier;
}

void AVPSPIDInterface::Add(Choice& choice, AVStreamPIDEntry entry) {
    const auto place = std::ranges::lower_bound(choice.streams, entry.pid, {}, &AVStreamPIDEntry::pid);
    if (place != choice.streams.end() && place->pid == entry.pid) {
        place->key = entry.key;
    } else if (choice.streams.size() < kMaxStreams) {
        FillLanguage(entry);
        choice.streams.insert(place, entry);
        ChooseByScore(choice);
    }
    if (choice.current.pid == entry.pid) SetCurrent(choice, {entry.pid, entry.key, choice.current.language});
}

void AVPSPIDInterface::ChooseByScore(Choice& choice) {
    if (choice.isFixed || choice.streams.empty()) return;
    const auto score = [&](const AVStreamPIDEntry& entry) { return Score(entry, choice.preference); };
    SetCurrent(choice, *std::ranges::max_element(choice.streams, {}, score));
}

void AVPSPIDInterface::SetCurrent(Choice& choice, const AVStreamPIDEntry& entry) {
    hasChanged_ |= entry.pid != choice.current.pid || entry.key != choice.current.key;
    choice.current = entry;
}

bool AVPSPIDInterface::TakeChange() {
    std::lock_guard lock(mutex_);
    return std::exchange(hasChanged_, false);
}

}  // namespace av
