#include "Lib/AV/player/AVMoviePlayerClients.h"

#include <algorithm>

namespace av {

void AVPlayerClientLists::Add(AVPlayerClientKind kind, AVMoviePlayerClient& client) {
    List& list = lists_.at(size_t(kind));
    std::lock_guard lock(list.mutex);
    if (!std::ranges::count(list.clients, &client)) list.clients.push_back(&client);
}

void AVPlayerClientLists::Remove(AVPlayerClientKind kind, AVMoviePlayerClient& client) {
    List& list = lists_.at(size_t(kind));
    std::lock_guard lock(list.mutex);
    std::erase(list.clients, &client);
}

void AVPlayerClientLists::Notify(AVPlayerClientKind kind, AVPlayerEvent event, const void* data) {
    List& list = lists_.at(size_t(kind));
    std::lock_guard lock(list.mutex);
    for (AVMoviePlayerClient* client : list.clients) client->HandlePlayerEvent(event, data);
}

void AVTimerCallbackSet::Add(int64_t time, std::unique_ptr<AVMoviePlayerClient> callback) {
    std::lock_guard lock(mutex_);
    entries_.push_back({time, std::move(callback)});
}

void AVTimerCallbackSet::CallUpTo(int64_t time, AVPlayerEvent event) {
    std::vector<std::unique_ptr<AVMoviePlayerClient>> due;
    {
        std::lock_guard lock(mutex_);
        for (Entry& entry : entries_) {
            if (entry.time <= time) due.push_back(std::move(entry.callback));
        }
        std::erase_if(entries_, [](const Entry& entry) { return !entry.callback; });
    }
    for (const auto& callback : due) callback->HandlePlayerEvent(event, nullptr);
}

}  // namespace av
