#include "Lib/AV/audio/output/AVAudioHogClient.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <vector>

namespace av {
namespace {

struct Entry {
    AVAudioHogClient* client;
    uint32_t deviceID;
    bool isRequested = false;
};

std::mutex gMutex;
std::vector<Entry> gEntries;

void Arbitrate() {
    std::map<uint32_t, AVAudioHogClient*> holders;
    for (const Entry& entry : gEntries)
        if (entry.isRequested && !holders.emplace(entry.deviceID, entry.client).second) return;
    for (const Entry& entry : gEntries)
        if (!entry.isRequested) entry.client->HogRevoked(holders[entry.deviceID], false);
    for (const Entry& entry : gEntries)
        if (entry.isRequested) entry.client->HogGranted();
}

}  // namespace

void RegisterAudioHogClient(AVAudioHogClient& client, uint32_t deviceID) {
    const std::lock_guard lock(gMutex);
    gEntries.push_back({&client, deviceID});
}

void UnregisterAudioHogClient(AVAudioHogClient& client) {
    SetAudioHogRequest(client, false);
    const std::lock_guard lock(gMutex);
    std::erase_if(gEntries, [&](const Entry& entry) { return entry.client == &client; });
}

void SetAudioHogRequest(AVAudioHogClient& client, bool isRequested) {
    const std::lock_guard lock(gMutex);
    if (const auto entry = std::ranges::find(gEntries, &client, &Entry::client); entry != gEntries.end())
        entry->isRequested = isRequested;
    Arbitrate();
}

void RevokeUnrequestedAudioHogs() {
    const std::lock_guard lock(gMutex);
    for (const Entry& entry : gEntries)
        if (!entry.isRequested) entry.client->HogRevoked(nullptr, true);
}

}  // namespace av
