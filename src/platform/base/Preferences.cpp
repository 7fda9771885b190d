#include "platform/base/Preferences.h"

#include "platform/base/Files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <map>
#include <mutex>

namespace platform {

namespace {

/// Keeps other processes from changing the file. The lock has a file of its own, since the file itself is
/// replaced by every change.
class FileLock {
public:
    explicit FileLock(const std::string& path)
        : descriptor_(open((path + ".lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)) {
        while (descriptor_ >= 0 && flock(descriptor_, LOCK_EX) != 0 && errno == EINTR) continue;
    }
    ~FileLock() {
        if (descriptor_ >= 0) close(descriptor_);
    }
    FileLock(const FileLock&) = delete;

private:
    int descriptor_;
};

class Store {
public:
    explicit Store(std::string path) : path_(std::move(path)) {}

    PropertyValue Get(const std::string& key) {
        if (!isLoaded_) Load();
        const auto entry = values_.find(key);
        return entry == values_.end() ? PropertyValue() : entry->second;
    }

    bool Set(const std::string& key, const PropertyValue& value) {
        changes_[key] = value;
        return Synchronize();
    }

    bool Synchronize() {
        if (changes_.empty()) {
            Load();
            return true;
        }
        MakeFolder(path_.substr(0, path_.rfind('/')));
        const FileLock lock(path_);
        const bool mayWrite = Read() || SetAside();
        const PropertyDictionary stored = values_;
        ApplyChanges();
        if (!mayWrite) return false;
        if (values_ != stored && ReplaceFile(path_, WritePropertyListXML(values_)) != 0) return false;
        changes_.clear();
        return true;
    }

private:
    void Load() {
        if (!Read()) {
            const FileLock lock(path_);
            if (!Read()) SetAside();
        }
        ApplyChanges();
    }

    /// False when there is a file that cannot be understood; the values are empty then.
    bool Read() {
        constexpr size_t kMaxFileSize = 64 << 20;
        isLoaded_ = true;
        values_.clear();
        std::vector<uint8_t> bytes;
        readError_ = ReadWholeFile(path_, bytes, kMaxFileSize);
        if (readError_) return readError_ == ENOENT;
        std::optional<PropertyValue> list = ParsePropertyList(bytes);
        PropertyDictionary* dictionary = list ? list->As<PropertyDictionary>() : nullptr;
        if (!dictionary) return false;
        values_ = std::move(*dictionary);
        return true;
    }

    /// Gives the file another name, so that a person can still look into it. False when it is in the way and
    /// stays there.
    bool SetAside() const {
        // These say nothing about the file.
        if (readError_ == EMFILE || readError_ == ENFILE || readError_ == ENOMEM) return false;
        for (int number = 1; number < 1000; ++number) {
            const std::string name = path_ + ".damaged-" + std::to_string(number);
            const int error = RenameWithoutReplacing(path_, name);
            if (error != EEXIST) return error == 0;
        }
        return false;
    }

    void ApplyChanges() {
        for (const auto& [key, value] : changes_) {
            if (value.IsEmpty()) {
                values_.erase(key);
            } else {
                values_[key] = value;
            }
        }
    }

    std::string path_;
    bool isLoaded_ = false;
    int readError_ = 0;
    PropertyDictionary values_;
    PropertyDictionary changes_;  // not on the disk yet; an empty value removes its key
};

std::mutex mutex;

Store& GetStore(const std::string& domain) {
    static auto& stores = *new std::map<std::string, Store>;  // serves destructors of static objects, too
    const std::string path = GetPreferencesPath(domain);
    return stores.try_emplace(path, path).first->second;
}

}  // namespace

std::string GetConfigurationFolder() {
    const char* configuration = std::getenv("XDG_CONFIG_HOME");
    const char* home = std::getenv("HOME");
    return configuration && *configuration == '/' ? configuration
                                                  : std::string(home ? home : "") + "/.config";
}

std::string GetPreferencesPath(const std::string& domain) {
    std::string name = domain;
    std::replace(name.begin(), name.end(), '/', '-');
    return GetConfigurationFolder() + "/Kavel/" + name + ".plist";
}

PropertyValue GetPreference(const std::string& domain, const std::string& key) {
    const std::lock_guard lock(mutex);
    return GetStore(domain).Get(key);
}

bool SetPreference(const std::string& domain, const std::string& key, const PropertyValue& value) {
    const std::lock_guard lock(mutex);
    return GetStore(domain).Set(key, value);
}

bool SynchronizePreferences(const std::string& domain) {
    const std::lock_guard lock(mutex);
    return GetStore(domain).Synchronize();
}

}  // namespace platform
