#include "platform/secrets/Secrets.h"

#include "platform/base/PatientThread.h"

#include <libsecret/secret.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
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
    const auto isOff = [&](const char* group, const char* key) {
        const std::unique_ptr<char, Releaser<g_free>> isOn(
            g_key_file_get_value(settings.get(), group, key, nullptr));
        return isOn && std::string_view(isOn.get()) == "false";
    };
    return isOff("Wallet", "Enabled") || isOff("org.freedesktop.secrets", "apiEnabled");
}

/// It is a keyring like others, but the bus starts it only by its own name, which it has before it is one.
/// Elsewhere it may have come with a program, and people don't know the wallet that it wants to make. Where
/// it is switched off, it ends without a word, and the bus goes on waiting for it, or it never becomes one.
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

void HearAnswer(GObject* question, GAsyncResult* result, gpointer waiting) {
    GTask* const task = G_TASK(waiting);
    GError* error = nullptr;
    GVariant* const answer = secret_prompt_perform_finish(SECRET_PROMPT(question), result, &error);
    if (answer)
        g_task_return_pointer(task, answer, GDestroyNotify(g_variant_unref));
    else if (error)
        g_task_return_error(task, error);
    else
        g_task_return_new_error(task, G_IO_ERROR, G_IO_ERROR_CANCELLED, "no answer");
    g_object_unref(task);
}

/// The library's own service never returns from a question that ends without the answer that it expects: when
/// the person cancels it in KDE's wallet, or the keyring crashes. With this one, what has asked fails.
GType GetServiceType() {
    const auto initialize = +[](gpointer type, gpointer) {
        SecretServiceClass& service = *SECRET_SERVICE_CLASS(type);
        service.prompt_async = [](SecretService* keyring, SecretPrompt* question, const GVariantType* type,
                                  GCancellable* cancellable, GAsyncReadyCallback ready, gpointer data) {
            secret_prompt_perform(question, nullptr, type, cancellable, HearAnswer,
                                  g_task_new(keyring, cancellable, ready, data));
        };
        service.prompt_finish = [](SecretService*, GAsyncResult* result, GError** error) {
            return static_cast<GVariant*>(g_task_propagate_pointer(G_TASK(result), error));
        };
    };
    static const GType type =
        g_type_register_static_simple(SECRET_TYPE_SERVICE, "KavelSecretService", sizeof(SecretServiceClass),
                                      initialize, sizeof(SecretService), nullptr, GTypeFlags(0));
    return type;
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
        const auto connect = [&] {
            GError* error = nullptr;  // newer versions read it, and crash where none is wanted
            keyring->reset(secret_service_open_sync(GetServiceType(), nullptr, SECRET_SERVICE_OPEN_SESSION,
                                                    cancellable.get(), &error));
            g_clear_error(&error);
            return bool(*keyring);
        };
        if (connect() || !StartKDEWallet(bus.get(), cancellable.get())) return;
        for (int tries = 10; !connect() && tries > 0; --tries) g_usleep(100'000);
    };
    const std::lock_guard lock(mutex);
    if (!opener->Do(open, kPatience)) return {};
    return std::move(*keyring);
}

/// The library's own waiting search never returns when it is cancelled just as the keyring begins to ask for
/// a password: then the keyring forgets to say that the question is gone.
GList* Search(SecretService& keyring, GHashTable* attributes, SecretSearchFlags flags,
              GCancellable* cancellable) {
    constexpr guint kPatience = 1000;  // milliseconds for the keyring to confirm
    struct Wait {
        GMainLoop* loop;
        GList* found = nullptr;
    };
    const std::unique_ptr<GMainContext, Releaser<g_main_context_unref>> context(g_main_context_new());
    const std::unique_ptr<GMainLoop, Releaser<g_main_loop_unref>> loop(g_main_loop_new(context.get(), FALSE));
    const std::unique_ptr<GSource, Releaser<g_source_unref>> onCancel(g_cancellable_source_new(cancellable));
    Wait wait{loop.get()};
    g_main_context_push_thread_default(context.get());
    const auto giveUpSoon = +[](GCancellable*, gpointer data) -> gboolean {
        GSource* const timer = g_timeout_source_new(kPatience);
        g_source_set_callback(
            timer,
            [](gpointer waiting) -> gboolean {
                g_main_loop_quit(static_cast<GMainLoop*>(waiting));
                return G_SOURCE_REMOVE;
            },
            data, nullptr);
        g_source_attach(timer, g_main_context_get_thread_default());
        g_source_unref(timer);
        return G_SOURCE_REMOVE;
    };
    g_source_set_callback(onCancel.get(), G_SOURCE_FUNC(giveUpSoon), loop.get(), nullptr);
    g_source_attach(onCancel.get(), context.get());
    const auto finish = [](GObject* service, GAsyncResult* result, gpointer data) {
        auto& waiting = *static_cast<Wait*>(data);
        waiting.found = secret_service_search_finish(SECRET_SERVICE(service), result, nullptr);
        g_main_loop_quit(waiting.loop);
    };
    secret_service_search(&keyring, nullptr, attributes, flags, cancellable, finish, &wait);
    g_main_loop_run(loop.get());
    g_source_destroy(onCancel.get());
    g_main_context_pop_thread_default(context.get());
    return wait.found;
}

std::vector<std::unique_ptr<SecretItem, Releaser<g_object_unref>>> FindItems(
    SecretService& keyring, const SecretAttributes& attributes, bool mayUnlock = true,
    GCancellable* cancellable = nullptr) {
    const auto flags = SecretSearchFlags(SECRET_SEARCH_ALL | SECRET_SEARCH_LOAD_SECRETS |
                                         (mayUnlock ? SECRET_SEARCH_UNLOCK : 0));
    GList* const list = Search(keyring, MakeTable(attributes).get(), flags, cancellable);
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
        const bool isStored = secret_service_store_sync(
            keyring->get(), nullptr, MakeTable(secret.attributes).get(), SECRET_COLLECTION_DEFAULT,
            secret.label.c_str(), value, nullptr, nullptr);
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
