// Accounts in a real keyring, which runs in a session of its own.
#include "Lib/YouTube/FTPClient.h"
#include "Lib/YouTube/YouTubeAccounts.h"
#include "core/AppPreferences.h"
#include "platform/base/MainLoop.h"
#include "support/Servers.h"

#include <gmock/gmock.h>

#include <thread>

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

/// Stands where desktops have the window that asks for a keyring's password.
const char* const kSilentPrompter = R"py(
from gi.repository import Gio, GLib
node = Gio.DBusNodeInfo.new_for_xml("""<node><interface name='org.gnome.keyring.internal.Prompter'>
  <method name='BeginPrompting'><arg type='o' direction='in'/></method>
  <method name='PerformPrompt'><arg type='o' direction='in'/><arg type='s' direction='in'/>
    <arg type='a{sv}' direction='in'/><arg type='s' direction='in'/></method>
  <method name='StopPrompting'><arg type='o' direction='in'/></method></interface></node>""")
def called(bus, sender, path, interface, method, arguments, call):
    open('asked', 'w')
    call.return_value(None)
    if method == 'StopPrompting':
        bus.call(sender, arguments[0], interface + '.Callback', 'PromptDone', None, None, 0, -1, None, None)
bus = Gio.bus_get_sync(Gio.BusType.SESSION)
bus.register_object('/org/gnome/keyring/Prompter', node.interfaces[0], called)
Gio.bus_own_name_on_connection(bus, 'org.gnome.keyring.SystemPrompter', 0, lambda *_: print(1, flush=True), None)
GLib.MainLoop().run()
)py";

/// KDE's wallet, whose person cancels what it asks, or which crashes then. It is a keyring a moment after it
/// has its own name.
const char* const kRefusedWallet = R"py(
import os
from gi.repository import Gio, GLib
node = Gio.DBusNodeInfo.new_for_xml("""<node><interface name='org.freedesktop.Secret.Service'>
  <method name='OpenSession'><arg type='s' direction='in'/><arg type='v' direction='in'/>
    <arg type='v' direction='out'/><arg type='o' direction='out'/></method>
  <method name='CreateCollection'><arg type='a{sv}' direction='in'/><arg type='s' direction='in'/>
    <arg type='o' direction='out'/><arg type='o' direction='out'/></method></interface>
  <interface name='org.freedesktop.Secret.Prompt'><method name='Prompt'><arg type='s' direction='in'/></method>
  </interface></node>""")
def called(bus, sender, path, interface, method, arguments, call):
    if method == 'OpenSession' and arguments[0] != 'plain':
        call.return_dbus_error('org.freedesktop.DBus.Error.NotSupported', 'plain only')
    elif method == 'OpenSession':
        call.return_value(GLib.Variant('(vo)', (GLib.Variant('s', ''), '/session')))
    elif method == 'CreateCollection':
        call.return_value(GLib.Variant('(oo)', ('/', '/prompt')))
    elif 'CRASHES' in os.environ:
        os.abort()
    else:
        call.return_value(None)
        answer = GLib.Variant('(bv)', (True, GLib.Variant('ao', [])))
        bus.emit_signal(None, path, interface, 'Completed', answer)
bus = Gio.bus_get_sync(Gio.BusType.SESSION)
bus.register_object('/org/freedesktop/secrets', node.interfaces[0], called)
bus.register_object('/prompt', node.interfaces[1], called)
Gio.bus_own_name_on_connection(bus, 'org.kde.kwalletd5', 0)
GLib.timeout_add(200, lambda: Gio.bus_own_name_on_connection(bus, 'org.freedesktop.secrets', 0) and False)
GLib.MainLoop().run()
)py";

/// Runs a disabled test in a session whose bus starts this as KDE's wallet.
void RunInKDE(const std::string& test, const std::string& wallet, const std::string& settings) {
    const ScratchFolder home;
    const std::filesystem::path services = home / "dbus-1/services";
    std::filesystem::create_directories(services);
    std::ofstream(home / "wallet.py") << kRefusedWallet;
    std::ofstream(home / "kwalletrc") << settings;
    std::ofstream(services / "org.kde.kwalletd5.service")
        << "[D-BUS Service]\nName=org.kde.kwalletd5\nExec=" << wallet << " " << home / "wallet.py"
        << "\n";
    std::ofstream(services / "org.freedesktop.secrets.service")
        << "[D-BUS Service]\nName=org.freedesktop.secrets\nExec=/bin/false\n";
    const std::string folder = Quoted(home.GetPath());
    RunCommand("XDG_CURRENT_DESKTOP=KDE XDG_DATA_HOME=" + folder + " XDG_CONFIG_HOME=" + folder +
               " dbus-run-session -- " + std::filesystem::read_symlink("/proc/self/exe").string() +
               " --gtest_also_run_disabled_tests --gtest_filter=*" + test + " >&2");
}

/// An archive as older versions left it in the preferences: one account "old" with the channel "Old Films",
/// and one without a password.
platform::PropertyValue MakeOldAccounts() {
    using platform::PropertyArray;
    using platform::PropertyDictionary;
    const auto at = [](int64_t place) { return PropertyDictionary{{"CF$UID", place}}; };
    const PropertyArray objects{
        "$null",
        PropertyDictionary{{"NS.keys", PropertyArray{at(2)}}, {"NS.objects", PropertyArray{at(3)}}},
        "YouTubeAccounts",
        PropertyDictionary{{"NS.objects", PropertyArray{at(4), at(7)}}},
        PropertyDictionary{{"Username", at(5)}, {"YouTubeLinkedName", at(6)}},
        "old",
        "Old Films",
        PropertyDictionary{{"Username", at(8)}, {"YouTubeLinkedName", at(0)}},
        "forgotten"};
    return platform::WritePropertyListXML(
        PropertyDictionary{{"$objects", objects}, {"$top", PropertyDictionary{{"root", at(1)}}}});
}

void Kill(const std::string& service) {
    RunCommand(
        "kill -9 $(dbus-send --print-reply=literal --dest=org.freedesktop.DBus / "
        "org.freedesktop.DBus.GetConnectionUnixProcessID string:" +
        service + " | tr -dc '[:digit:] ' | awk '{print $NF}')");
}

}  // namespace

TEST(YouTubeAccounts, DISABLED_InsideTheSession) {
    const ScratchFolder configuration;
    setenv("XDG_CONFIG_HOME", configuration.GetPath().c_str(), 1);
    EXPECT_EQ(AddYouTubeAccountToKeychain({"anna", "Anna's Films"}, "päss wörd"),
              platform::SecretStore::kKeyring);
    EXPECT_EQ(AddYouTubeAccountToKeychain({"bob"}, "b"), platform::SecretStore::kKeyring);
    EXPECT_EQ(AddYouTubeAccountToKeychain({"anna", "New Channel"}, "second"),
              platform::SecretStore::kKeyring);
    EXPECT_EQ(GetYouTubeAccountPassword("anna"), "second");
    EXPECT_EQ(GetYouTubeAccountPassword("nobody"), "");
    EXPECT_THAT(CopyYouTubeAccountsFromKeychain(),
                UnorderedElementsAre(YouTubeAccount{"anna", "New Channel"}, YouTubeAccount{"bob"}));
    EXPECT_TRUE(DeleteYouTubeAccountFromKeychain("anna"));
    EXPECT_FALSE(DeleteYouTubeAccountFromKeychain("anna"));

    platform::StoreSecret({"", {{"service", "Kavel"}, {"account", "old"}}, "from before"});
    SetAppPreference("YouTubeAccounts", MakeOldAccounts());
    EXPECT_THAT(CopyYouTubeAccountsFromKeychain(),
                UnorderedElementsAre(YouTubeAccount{"bob"}, YouTubeAccount{"old", "Old Films"}));
    EXPECT_EQ(GetYouTubeAccountPassword("old"), "from before");
    EXPECT_TRUE(GetAppPreference("YouTubeAccounts").IsEmpty());
    EXPECT_THAT(platform::FindSecrets({{"service", "Kavel"}, {"account", "old"}}), IsEmpty());

    EXPECT_NE(StoreFTPPassword("ftp://example.org/", "anna", "f"), platform::SecretStore::kRefused);
    EXPECT_EQ(CopyFTPPassword("example.org", "anna"), "f");
    EXPECT_EQ(CopyFTPPassword("example.com", "anna"), "");
    // What the file manager keeps is used, but isn't ours to change or delete.
    RunCommand(
        "printf theirs | secret-tool store --label=files xdg:schema org.gnome.keyring.NetworkPassword "
        "protocol ftp server example.com user anna");
    StoreFTPPassword("example.com", "anna", "ours");
    EXPECT_EQ(CopyFTPPassword("example.com", "anna"), "ours");
    EXPECT_TRUE(DeleteFTPPassword("example.com", "anna"));
    EXPECT_FALSE(DeleteFTPPassword("example.com", "anna"));
    EXPECT_EQ(CopyFTPPassword("example.com", "anna"), "theirs");

    // The keyring dies and comes back locked, with nobody there to open it: the old password stays.
    Kill("org.freedesktop.secrets");
    {
        // Somebody is asked, and doesn't answer before the search is given up.
        const ScratchFolder folder;
        const Server prompter(kSilentPrompter, folder);
        std::stop_source stop;
        std::thread person([&] {
            while (!std::filesystem::exists(folder / "asked")) std::this_thread::yield();
            stop.request_stop();
        });
        for (const bool mayUnlock : {false, true}) {
            const platform::KeyringAccess access(mayUnlock, stop.get_token());
            EXPECT_EQ(CopyFTPPassword("example.org", "anna"), "");
            EXPECT_EQ(std::filesystem::exists(folder / "asked"), mayUnlock);
            EXPECT_TRUE(access.HasMetLock() || mayUnlock);
        }
        person.join();
    }
    EXPECT_NE(AddYouTubeAccountToKeychain({"bob"}, "lost?"), platform::SecretStore::kKeyring);
    RunCommand("printf secret | gnome-keyring-daemon --replace --unlock --components=secrets");
    EXPECT_EQ(GetYouTubeAccountPassword("bob"), "b");
    EXPECT_TRUE(DeleteFTPPassword("example.org", "anna"));  // also one that was read back from the disk
    EXPECT_EQ(CopyFTPPassword("example.org", "anna"), "");

    Kill("org.freedesktop.DBus");  // as at the end of a session, behind which conversions go on
    for (int slice = 0; slice < 20; ++slice) platform::RunMainLoopSlice(0.01);
}

TEST(YouTubeAccounts, LiveInTheKeyring) {
    const ScratchFolder home;
    RunCommand("cd " + Quoted(home.GetPath()) +
               " && HOME=$PWD XDG_DATA_HOME=$PWD XDG_RUNTIME_DIR=$PWD dbus-run-session -- sh -c '"
               "printf secret | gnome-keyring-daemon --unlock --components=secrets >/dev/null && " +
               std::filesystem::read_symlink("/proc/self/exe").string() +
               " --gtest_also_run_disabled_tests --gtest_filter=*InsideTheSession >&2'");
}

TEST(YouTubeAccounts, DISABLED_InKDE) {
    EXPECT_EQ(AddYouTubeAccountToKeychain({"anna"}, "a"), platform::SecretStore::kRefused);
}

TEST(YouTubeAccounts, MayBeRefusedByKDEsWallet) {
    RunInKDE("InKDE", kPython, "");
    RunInKDE("InKDE", std::string("/usr/bin/env CRASHES= ") + kPython, "");
}

TEST(YouTubeAccounts, DISABLED_WithoutKDEsWallet) {
    EXPECT_EQ(AddYouTubeAccountToKeychain({"anna"}, "a"), platform::SecretStore::kMemory);
}

TEST(YouTubeAccounts, StayInMemoryWhereKDEsWalletIsOff) {
    RunInKDE("WithoutKDEsWallet", "/bin/true", "[Wallet]\nEnabled=false\n");
}

TEST(YouTubeAccounts, StayInMemoryWithoutAKeyring) {
    const std::string bus =
        std::getenv("DBUS_SESSION_BUS_ADDRESS") ? std::getenv("DBUS_SESSION_BUS_ADDRESS") : "";
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nonexistent", 1);
    EXPECT_EQ(AddYouTubeAccountToKeychain({"anna"}, "a"), platform::SecretStore::kMemory);
    EXPECT_EQ(AddYouTubeAccountToKeychain({"anna"}, "b"), platform::SecretStore::kMemory);
    EXPECT_EQ(GetYouTubeAccountPassword("anna"), "b");
    platform::StoreSecret({"another label", {{"service", "Kavel"}, {"account", "YouTube - eve"}}, "e"});
    EXPECT_THAT(CopyYouTubeAccountsFromKeychain(), ElementsAre(YouTubeAccount{"anna"}));
    EXPECT_TRUE(DeleteYouTubeAccountFromKeychain("anna"));
    EXPECT_THAT(CopyYouTubeAccountsFromKeychain(), IsEmpty());
    setenv("DBUS_SESSION_BUS_ADDRESS", bus.c_str(), 1);
}
