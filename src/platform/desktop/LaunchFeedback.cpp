// A Wayland client of two requests, since the toolkit is an X client then. libwayland would need the
// description of gtk_shell1 written out as well, and waits for a hung compositor for ever.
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

/// Of the protocol: the client numbers the objects that it makes.
enum ObjectID : uint32_t { kDisplay = 1, kRegistry, kShell };

std::string Encode(uint32_t word) {
    return {reinterpret_cast<const char*>(&word), sizeof word};
}

/// A string argument: its length, its bytes with a zero, padded to 32 bits.
std::string Encode(const std::string& text) {
    return Encode(uint32_t(text.size() + 1)) + text + std::string(4 - text.size() % 4, '\0');
}

std::string EncodeRequest(ObjectID object, uint32_t opcode, const std::string& arguments) {
    constexpr uint32_t kHeader = 8;
    return Encode(object) + Encode(uint32_t(kHeader + arguments.size()) << 16 | opcode) + arguments;
}

bool Send(const Descriptor& compositor, const std::string& requests) {
    return send(compositor.Get(), requests.data(), requests.size(), MSG_NOSIGNAL) == ssize_t(requests.size());
}

/// Events; empty when none comes.
std::string Receive(const Descriptor& compositor) {
    constexpr int kPatience = 500;  // milliseconds
    pollfd events{compositor.Get(), POLLIN, 0};
    poll(&events, 1, kPatience);
    std::string bytes(4096, '\0');
    const ssize_t size = recv(compositor.Get(), bytes.data(), bytes.size(), 0);
    return bytes.substr(0, size > 0 ? size_t(size) : 0);
}

}  // namespace

void EndGnomeLaunchFeedback(const std::string& token) {
    const char *const folder = std::getenv("XDG_RUNTIME_DIR"), *const name = std::getenv("WAYLAND_DISPLAY");
    if (token.empty() || !folder || !name) return;
    const Descriptor compositor = ConnectWithSocket(*name == '/' ? name : folder + "/"s + name);
    constexpr uint32_t kGetRegistry = 1, kBind = 0, kSetStartupID = 1, kVersion = 1;
    if (!Send(compositor, EncodeRequest(kDisplay, kGetRegistry, Encode(kRegistry)))) return;

    // The registry announces each global object: its number, its interface's name, its version.
    const std::string shell = Encode("gtk_shell1"s);
    std::string globals;
    while (globals.find(shell) == globals.npos) {
        const std::string more = Receive(compositor);
        if (more.empty()) return;
        globals += more;
    }
    const std::string number = globals.substr(globals.find(shell) - sizeof(uint32_t), sizeof(uint32_t));
    Send(compositor, EncodeRequest(kRegistry, kBind, number + shell + Encode(kVersion) + Encode(kShell)) +
                         EncodeRequest(kShell, kSetStartupID, Encode(token)));
    Receive(compositor);  // requests are dropped when the connection closes before they are read
}

}  // namespace platform
