#include "platform/desktop/SessionBus.h"

#include <glib.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstddef>
#include <cstdlib>
#include <memory>
#include <regex>
#include <thread>

using namespace std::string_literals;

namespace platform {

Descriptor ConnectWithSocket(const std::string& path) {
    sockaddr_un place{AF_UNIX, {}};
    if (path.size() >= sizeof place.sun_path) return Descriptor();
    std::ranges::copy(path, place.sun_path);
    const auto length = socklen_t(offsetof(sockaddr_un, sun_path) + path.size());
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    const bool isThere = connect(socket.Get(), reinterpret_cast<const sockaddr*>(&place), length) == 0;
    return isThere ? std::move(socket) : Descriptor();
}

Descriptor ConnectWithSessionBus() {
    const char* const given = std::getenv("DBUS_SESSION_BUS_ADDRESS");
    const char* const folder = std::getenv("XDG_RUNTIME_DIR");
    const std::string addresses = given ? given : folder ? "unix:path="s + folder + "/bus" : "";
    std::smatch address;
    if (!std::regex_search(addresses, address, std::regex("unix:(?:[^;]*,)?(path|abstract)=([^,;]+)")))
        return Descriptor();
    const std::unique_ptr<char, decltype(&g_free)> name(
        g_uri_unescape_string(address[2].str().c_str(), nullptr), g_free);
    return ConnectWithSocket((address[1] == "abstract" ? "\0"s : ""s) + (name ? name.get() : ""));
}

void DoWithoutHangingSessionBus() {
    constexpr int kPatience = 5000, kPause = 10;  // milliseconds; a session that begins is busy
    const auto connect = [] {
        errno = 0;
        return ConnectWithSessionBus();
    };
    int left = kPatience;
    Descriptor bus = connect();
    for (; !bus && errno == EAGAIN && left > 0; left -= kPause) {  // too many are waiting for it
        std::this_thread::sleep_for(std::chrono::milliseconds(kPause));
        bus = connect();
    }
    const std::string question = "\0AUTH\r\n"s;
    pollfd answer{bus.Get(), POLLIN, 0};
    const bool isAsked = send(bus.Get(), question.data(), question.size(), MSG_NOSIGNAL) >= 0;
    if (isAsked ? poll(&answer, 1, left) == 0 : left <= 0) setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
}

}  // namespace platform
