// The usual libraries wait for the session bus, and for threads of their own, which may not start. What is
// said here fits into the socket's buffers, in both directions, so nobody waits.
#include "platform/desktop/AwakeLock.h"

#include "platform/desktop/SessionBus.h"

#include <gio/gio.h>
#include <sys/socket.h>

#include <algorithm>
#include <memory>

using namespace std::string_literals;

namespace platform {
namespace {

struct BusObject {
    const char *name, *path, *interface, *release;
};
constexpr BusObject kBus = {"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", nullptr};
constexpr BusObject kGnome = {"org.gnome.SessionManager", "/org/gnome/SessionManager",
                              "org.gnome.SessionManager", "Uninhibit"};
constexpr BusObject kOthers = {"org.freedesktop.PowerManagement", "/org/freedesktop/PowerManagement/Inhibit",
                               "org.freedesktop.PowerManagement.Inhibit", "UnInhibit"};  // KDE and Xfce
enum CallNumber : uint32_t { kHello = 1, kAskGnome, kAskOthers, kReleaseGnome, kReleaseOthers };

using Message = std::unique_ptr<GDBusMessage, decltype(&g_object_unref)>;
using Memory = std::unique_ptr<void, decltype(&g_free)>;

std::string EncodeCall(CallNumber number, const BusObject& object, const char* method,
                       GVariant* arguments = nullptr) {
    const Message call(g_dbus_message_new_method_call(object.name, object.path, object.interface, method),
                       g_object_unref);
    g_dbus_message_set_serial(call.get(), number);
    g_dbus_message_set_flags(call.get(), G_DBUS_MESSAGE_FLAGS_NO_AUTO_START);
    if (arguments) g_dbus_message_set_body(call.get(), arguments);
    gsize size = 0;
    const Memory bytes(g_dbus_message_to_blob(call.get(), &size, G_DBUS_CAPABILITY_FLAGS_NONE, nullptr),
                       g_free);
    return {static_cast<const char*>(bytes.get()), size};
}

/// The message that takes back what was asked for; empty when this is no desktop's consent.
std::string EncodeRelease(GDBusMessage* answer) {
    GVariant* const body = g_dbus_message_get_body(answer);
    const guint32 question = g_dbus_message_get_reply_serial(answer);
    if (!body || !g_variant_is_of_type(body, G_VARIANT_TYPE("(u)"))) return {};
    if (question == kAskGnome) return EncodeCall(kReleaseGnome, kGnome, kGnome.release, body);
    if (question == kAskOthers) return EncodeCall(kReleaseOthers, kOthers, kOthers.release, body);
    return {};
}

}  // namespace

AwakeLock::AwakeLock(const std::string& program, const std::string& id, const std::string& reason)
    : bus_(ConnectWithSessionBus()) {
    constexpr guint32 kNoWindow = 0, kLoggingOut = 1, kSuspending = 4;
    const char *const name = program.c_str(), *const why = reason.c_str();
    const std::string words =
        "\0AUTH EXTERNAL\r\nDATA\r\nBEGIN\r\n"s + EncodeCall(kHello, kBus, "Hello") +
        EncodeCall(kAskGnome, kGnome, "Inhibit",
                   g_variant_new("(susu)", id.c_str(), kNoWindow, why, kLoggingOut | kSuspending)) +
        EncodeCall(kAskOthers, kOthers, "Inhibit", g_variant_new("(ss)", name, why));
    send(bus_.Get(), words.data(), words.size(), MSG_NOSIGNAL);
}

/// To close the connection would be enough, but some of Xfce's power managers crash then.
AwakeLock::~AwakeLock() {
    std::string heard(4096, '\0'), words;
    heard.resize(size_t(std::max<ssize_t>(recv(bus_.Get(), heard.data(), heard.size(), 0), 0)));
    const size_t welcome = heard.find("OK ");
    if (welcome == heard.npos) return;
    constexpr size_t kShortest = 16;  // of messages; the last may still be on its way
    for (size_t place = heard.find("\r\n", welcome) + 2; place + kShortest <= heard.size();) {
        auto* const bytes = reinterpret_cast<guchar*>(&heard[place]);
        const gssize size = g_dbus_message_bytes_needed(bytes, heard.size() - place, nullptr);
        if (size <= 0 || size_t(size) > heard.size() - place) break;
        const Message answer(
            g_dbus_message_new_from_blob(bytes, gsize(size), G_DBUS_CAPABILITY_FLAGS_NONE, nullptr),
            g_object_unref);
        if (answer) words += EncodeRelease(answer.get());
        place += size_t(size);
    }
    send(bus_.Get(), words.data(), words.size(), MSG_NOSIGNAL);
}

}  // namespace platform
