#include "platform/secrets/Secrets.h"

#include "platform/base/PatientThread.h"

#include <libsecret/secret.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

namespace platform {
namespace {

template <auto function>
struct Releaser {
    template <class T>
    void operator()(T* pointer) const {
        function(pointer);
    }
};
using Attributes = std::unique_ptr<GHashTable, Releaser<g_hash_table_unref>>;
using Service = std::unique_ptr<SecretService, Releaser<g_object_unref>>;

using Cancellable = std::shared_ptr<GCancellable>;

thread_local KeyringAccess* currentAccess = nullptr;

Attributes MakeTable(const SecretAttributes& attributes) {
    Attributes table(g_hash_table_new_full(g_str_hash, g_str_equal, g_free, g_free));
    for (const auto& [name, value] : attributes)
        g_hash_table_insert(table.get(), g_strdup(name.c_str()), g_strdup(value.c_str()));
    return table;
}

/// Ours have no schema but the one that the keyring may add. Another program's stays, and tells its items
/// apart.
SecretAttributes ReadTable(GHashTable* table) {
    SecretAttributes attributes;
    GHashTableIter place;
    gpointer name, value;
    g_hash_table_iter_init(&place, table);
    while (g_hash_table_iter_next(&place, &name, &value))
        attributes.emplace(static_cast<const char*>(name), static_cast<const char*>(value));
    const SecretAttributes::value_type noSchema{"xdg:schema", "org.freedesktop.Secret.Generic"};
    std::erase_if(attributes, [&](const auto& attribute) { return attribute == noSchema; });
    return attributes;
}

bool IsKDEWalletOff() {
    const std::unique_ptr<GKeyFile, Releaser<g_key_file_unref>> settings(g_key_file_new());
    const std::string path = std::string(g_get_user_config_dir()) + "/kwalletrc";
    g_key_file_load_from_file(settings.get(), path.c_str(), G_KEY_FILE_NONE, nullptr);
    const std::unique_ptr<char, Releaser<g_free>> isOn(
        g_key_file_get_value(settings.get(), "Wallet", "Enabled", nullptr));
    return isOn && std::string_view(isOn.get()) == "false";
}

/// It is a keyring like others, but the bus starts it only by its own name, which it has before it is one.
/// Elsewhere it may have come with a program, and people don't know the wallet that it wants to make. Where
/// it is switched off, it ends without a word, and the bus goes on waiting for it.
bool StartKDEWallet(GDBusConnection* bus, GCancellable* cancellable) {
    constexpr int kPatience = 5000;  // milliseconds
    const char* const desktop = std::getenv("XDG_CURRENT_DESKTOP");
    if (!desktop || !std::strstr(desktop, "KDE") || IsKDEWalletOff()) return false;
    GVariant* const answer = g_dbus_connection_call_sync(
        bus, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "StartServiceByName",
        g_variant_new("(su)", "org.kde.kwalletd5", 0), nullptr, G_DBUS_CALL_FLAGS_NONE, kPatience,
        cancellable, nullptr);
    if (answer) g_variant_unref(answer);
    return answer;
}

/// Null without a keyring; nothing when it doesn't answer, or the bus that leads to it. Once it is open, all
/// that may take long is the person's answer to its question.
std::optional<Service> OpenKeyring(const Cancellable& cancellable = {}) {
    constexpr PatientThread::Patience kPatience(10'000'000);  // it may only be starting
    static std::mutex mutex;
    static auto* const opener = new PatientThread("keyring", [] {});  // it may never end
    const auto keyring = std::make_shared<Service>();
    const auto open = [keyring, cancellable] {
        using Bus = std::unique_ptr<GDBusConnection, Releaser<g_object_unref>>;
        const Bus bus(g_bus_get_sync(G_BUS_TYPE_SESSION, cancellable.get(), nullptr));
        if (!bus) return;
        g_dbus_connection_set_exit_on_close(bus.get(), FALSE);  // conversions go on behind the desktop's end
        secret_service_disconnect();  // its last connection may lead to a keyring that has ended since
        const auto connect = [&] {
            keyring->reset(secret_service_get_sync(SECRET_SERVICE_OPEN_SESSION, cancellable.get(), nullptr));
            return bool(*keyring);
        };
        if (connect() || !StartKDEWallet(bus.get(), cancellable.get())) return;
        for (int tries = 10; !connect() && tries > 0; --tries) g_usleep(100'000);
    };
    const std::lock_guard lock(mutex);
    if (!opener->Do(open, kPatience)) return {};
    return std::move(*keyring);
}

void EndSoon(GMainLoop* loop) {
    constexpr guint kPatience = 1000;  // milliseconds for the keyring to confirm
    GSource* const timer = g_timeout_source_new(kPatience);
    g_source_set_callback(
        timer,
        [](gpointer waiting) -> gboolean {
            g_main_loop_quit(static_cast<GMainLoop*>(waiting));
            return G_SOURCE_REMOVE;
        },
        loop, nullptr);
    g_source_attach(timer, g_main_context_get_thread_default());
    g_source_unref(timer);
}

/// Waits until `start`'s call has its result, which `finish` takes. The library's own waiting calls never
/// return when a question ends as they don't expect: cancelled by us just as the keyring begins to ask, which
/// then forgets to say that it is gone, cancelled by the person in KDE's wallet, or left by a keyring that
/// crashes. Then nothing is taken.
void Ask(SecretService& keyring, GCancellable* cancellable,
         const std::function<void(GAsyncReadyCallback, gpointer)>& start,
         const std::function<void(GAsyncResult*)>& finish) {
    const std::unique_ptr<GMainContext, Releaser<g_main_context_unref>> context(g_main_context_new());
    const std::unique_ptr<GMainLoop, Releaser<g_main_loop_unref>> loop(g_main_loop_new(context.get(), FALSE));
    const std::unique_ptr<GSource, Releaser<g_source_unref>> onCancel(g_cancellable_source_new(cancellable));
    struct Wait {
        GMainLoop* loop;
        const std::function<void(GAsyncResult*)>& finish;
    } wait{loop.get(), finish};
    g_main_context_push_thread_default(context.get());
    const auto cancel = +[](GCancellable*, gpointer waiting) -> gboolean {
        EndSoon(static_cast<GMainLoop*>(waiting));
        return G_SOURCE_REMOVE;
    };
    g_source_set_callback(onCancel.get(), G_SOURCE_FUNC(cancel), loop.get(), nullptr);
    g_source_attach(onCancel.get(), context.get());
    const auto hear = +[](GDBusConnection*, const gchar*, const gchar*, const gchar*, const gchar*,
                          GVariant* answer, gpointer waiting) {
        gboolean isDismissed = FALSE;
        if (g_variant_is_of_type(answer, G_VARIANT_TYPE("(bv)")))
            g_variant_get_child(answer, 0, "b", &isDismissed);
        if (isDismissed) EndSoon(static_cast<GMainLoop*>(waiting));
    };
    GDBusConnection* const bus = g_dbus_proxy_get_connection(G_DBUS_PROXY(&keyring));
    const guint answers = g_dbus_connection_signal_subscribe(
        bus, nullptr, "org.freedesktop.Secret.Prompt", "Completed", nullptr, nullptr,
        G_DBUS_SIGNAL_FLAGS_NONE, hear, loop.get(), nullptr);
    const auto lose =
        +[](GDBusConnection*, const gchar*, gpointer waiting) { EndSoon(static_cast<GMainLoop*>(waiting)); };
    const guint life =
        g_bus_watch_name_on_connection(bus, g_dbus_proxy_get_name(G_DBUS_PROXY(&keyring)),
                                       G_BUS_NAME_WATCHER_FLAGS_NONE, nullptr, lose, loop.get(), nullptr);
    start(
        [](GObject*, GAsyncResult* result, gpointer data) {
            const auto& waiting = *static_cast<Wait*>(data);
            waiting.finish(result);
            g_main_loop_quit(waiting.loop);
        },
        &wait);
    g_main_loop_run(loop.get());
    g_bus_unwatch_name(life);
    g_dbus_connection_signal_unsubscribe(bus, answers);
    g_source_destroy(onCancel.get());
    g_main_context_pop_thread_default(context.get());
}

std::vector<std::unique_ptr<SecretItem, Releaser<g_object_unref>>> FindItems(
    SecretService& keyring, const SecretAttributes& attributes, bool mayUnlock = true,
    GCancellable* cancellable = nullptr) {
    const auto flags = SecretSearchFlags(SECRET_SEARCH_ALL | SECRET_SEARCH_LOAD_SECRETS |
                                         (mayUnlock ? SECRET_SEARCH_UNLOCK : 0));
    const Attributes table = MakeTable(attributes);
    GList* list = nullptr;
    Ask(
        keyring, cancellable,
        [&](GAsyncReadyCallback ready, gpointer data) {
            secret_service_search(&keyring, nullptr, table.get(), flags, cancellable, ready, data);
        },
        [&](GAsyncResult* result) { list = secret_service_search_finish(&keyring, result, nullptr); });
    std::vector<std::unique_ptr<SecretItem, Releaser<g_object_unref>>> items;
    for (GList* place = list; place; place = place->next) items.emplace_back(SECRET_ITEM(place->data));
    g_list_free(list);
    return items;
}

/// What there is no keyring for.
struct Memory {
    std::mutex mutex;
    std::vector<Secret> secrets;

    static Memory& Get() {
        static Memory memory;
        return memory;
    }
    size_t Forget(const SecretAttributes& attributes) {
        return std::erase_if(secrets, [&](const Secret& secret) { return secret.attributes == attributes; });
    }
};

}  // namespace

KeyringAccess::KeyringAccess(bool mayUnlock, std::stop_token isCancelled)
    : outer_(currentAccess), mayUnlock_(mayUnlock), isCancelled_(std::move(isCancelled)) {
    currentAccess = this;
}

KeyringAccess::~KeyringAccess() {
    currentAccess = outer_;
}

SecretStore StoreSecret(const Secret& secret) {
    const std::optional<Service> keyring = OpenKeyring();
    if (!keyring) return SecretStore::kRefused;
    if (*keyring) {
        SecretValue* const value =
            secret_value_new(secret.password.data(), gssize(secret.password.size()), "text/plain");
        const Attributes table = MakeTable(secret.attributes);
        bool isStored = false;
        Ask(
            **keyring, nullptr,
            [&](GAsyncReadyCallback ready, gpointer data) {
                secret_service_store(keyring->get(), nullptr, table.get(), SECRET_COLLECTION_DEFAULT,
                                     secret.label.c_str(), value, nullptr, ready, data);
            },
            [&](GAsyncResult* result) {
                isStored = secret_service_store_finish(keyring->get(), result, nullptr);
            });
        secret_value_unref(value);
        return isStored ? SecretStore::kKeyring : SecretStore::kRefused;
    }
    Memory& memory = Memory::Get();
    const std::lock_guard lock(memory.mutex);
    memory.Forget(secret.attributes);
    memory.secrets.push_back(secret);
    return SecretStore::kMemory;
}

std::vector<Secret> FindSecrets(const SecretAttributes& wanted) {
    std::vector<Secret> found;
    KeyringAccess* const access = currentAccess;
    const Cancellable cancellable(g_cancellable_new(), g_object_unref);
    const std::stop_callback cancelling(access ? access->isCancelled_ : std::stop_token(),
                                        [&] { g_cancellable_cancel(cancellable.get()); });
    const std::optional<Service> keyring = OpenKeyring(cancellable);
    if (!keyring && access) access->hasMetLock_ = true;
    if (keyring && *keyring) {
        for (const auto& item :
             FindItems(**keyring, wanted, !access || access->mayUnlock_, cancellable.get())) {
            SecretValue* const value = secret_item_get_secret(item.get());
            if (!value) {
                if (access) access->hasMetLock_ = true;
                continue;
            }
            gsize size = 0;
            const char* const bytes = secret_value_get(value, &size);
            const Attributes attributes(secret_item_get_attributes(item.get()));
            const std::unique_ptr<char, Releaser<g_free>> label(secret_item_get_label(item.get()));
            found.push_back(
                {label ? label.get() : "", ReadTable(attributes.get()), std::string(bytes, size)});
            secret_value_unref(value);
        }
    }
    Memory& memory = Memory::Get();
    const std::lock_guard lock(memory.mutex);
    std::copy_if(memory.secrets.begin(), memory.secrets.end(), std::back_inserter(found),
                 [&](const Secret& secret) {
                     return std::includes(secret.attributes.begin(), secret.attributes.end(), wanted.begin(),
                                          wanted.end());
                 });
    return found;
}

bool DeleteSecret(const SecretAttributes& attributes) {
    bool isDeleted = false;
    if (const std::optional<Service> keyring = OpenKeyring(); keyring && *keyring) {
        for (const auto& item : FindItems(**keyring, attributes)) {
            const Attributes own(secret_item_get_attributes(item.get()));
            if (ReadTable(own.get()) == attributes)
                isDeleted |= secret_item_delete_sync(item.get(), nullptr, nullptr) != FALSE;
        }
    }
    Memory& memory = Memory::Get();
    const std::lock_guard lock(memory.mutex);
    return memory.Forget(attributes) > 0 || isDeleted;
}

}  // namespace platform
