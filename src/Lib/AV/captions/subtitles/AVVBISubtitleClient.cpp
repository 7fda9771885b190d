#include "Lib/AV/captions/subtitles/AVVBISubtitleClient.h"

#include "platform/base/MainLoop.h"

#include <map>

namespace av {
namespace {

uint32_t gLastIdentity = 0;
std::map<uint32_t, AVVBISubtitleClient*> gClients;

}  // namespace

AVVBISubtitleClient::AVVBISubtitleClient() : identity_(++gLastIdentity) {
    gClients[identity_] = this;
}

AVVBISubtitleClient::~AVVBISubtitleClient() {
    gClients.erase(identity_);
}

void PostSubtitleEvent(SubtitleUnit unit, uint32_t clientIdentity) {
    if (clientIdentity == 0) return;
    platform::CallOnMainLoop([unit = std::move(unit), clientIdentity]() mutable {
        if (const auto client = gClients.find(clientIdentity); client != gClients.end())
            client->second->OnSubtitleUnit(std::move(unit));
    });
}

}  // namespace av
