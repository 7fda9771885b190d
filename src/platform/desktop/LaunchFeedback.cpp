// Says two sentences to the compositor, without the toolkit, which speaks with the X server then.
#include "platform/desktop/LaunchFeedback.h"

#include "platform/desktop/SessionBus.h"

#include <poll.h>
#include <sys/socket.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>

using namespace std::string_literals;

namespace platform {
namespace {

enum ObjectID : uint32_t { kDisplay = 1, kRegistry, kShell };

std::string Encode(uint32_t word) {
    return {reinterpret_cast<const char*>(&word), sizeof word};
}

/// With its length and a zero, filled up to whole words.
std::string Encode(const std::string& text) {
    return Encode(uint32_t(text.size() + 1)) + text + std::string(4 - text.size() % 4, '\0');
}

std::string EncodeRequest(ObjectID object, uint32_t number, const std::string& arguments) {
    constexpr uint32_t kHeader = 8;
    return Encode(object) + Encode(uint32_t(kHeader + arguments.size()) << 16 | number) + arguments;
}

bool Say(const Descriptor& compositor, const std::string& words) {
    return send(compositor.Get(), words.data(), words.size(), MSG_NOSIGNAL) == ssize_t(words.size());
}

/// Empty when nothing comes.
std::string Hear(const Descriptor& compositor) {
    constexpr int kPatience = 500;  // milliseconds
    pollfd answer{compositor.Get(), POLLIN, 0};
    poll(&answer, 1, kPatience);
    std::string heard(4096, '\0');
    const ssize_t size = recv(compositor.Get(), heard.data(), heard.size(), 0);
    return heard.substr(0, size > 0 ? size_t(size) : 0);
}

}  // namespace

void EndGnomeLaunchFeedback(const std::string& token) {
    const char *const folder = std::getenv("XDG_RUNTIME_DIR"), *const name = std::getenv("WAYLAND_DISPLAY");
    if (token.empty() || !folder || !name) return;
    const Descriptor compositor = ConnectWithSocket(*name == '/' ? name : folder + "/"s + name);
    constexpr uint32_t kGetRegistry = 1, kBind = 0, kSetStartupID = 1, kVersion = 1;
    if (!Say(compositor, EncodeRequest(kDisplay, kGetRegistry, Encode(kRegistry)))) return;

    // It tells a number and the name of each thing that it can do.
    const std::string shell = Encode("gtk_shell1"s);
    std::string offers;
    while (offers.find(shell) == offers.npos) {
        const std::string more = Hear(compositor);
        if (more.empty()) return;
        offers += more;
    }
    const std::string number = offers.substr(offers.find(shell) - sizeof(uint32_t), sizeof(uint32_t));
    Say(compositor, EncodeRequest(kRegistry, kBind, number + shell + Encode(kVersion) + Encode(kShell)) +
                        EncodeRequest(kShell, kSetStartupID, Encode(token)));
    Hear(compositor);  // who hangs up at once isn't heard
}

}  // namespace platform
