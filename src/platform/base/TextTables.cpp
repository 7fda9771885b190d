// The texts that people read, by language.
#include "platform/base/ApplicationFolder.h"
#include "platform/base/Files.h"
#include "platform/base/Locale.h"

#include <mutex>

namespace platform {

namespace {

using TextTable = std::map<std::string, std::string>;

class TableReader {
public:
    explicit TableReader(std::string_view file) : rest_(file) {
        if (rest_.starts_with("\uFEFF")) rest_.remove_prefix(3);
    }

    int GetFaults() const { return faults_; }

    TextTable Read() {
        TextTable table;
        while (SkipBlanksAndComments(), !rest_.empty()) {
            const std::string_view line = rest_;
            std::string key, text;
            if (ReadQuoted(key) && ReadSign('=') && ReadQuoted(text) && ReadSign(';')) {
                table[key] = text;
            } else {
                ++faults_;
                rest_ = line;
                SkipTo("\n");
            }
        }
        return table;
    }

private:
    void SkipTo(std::string_view end) {
        const size_t at = rest_.find(end);
        rest_.remove_prefix(at == rest_.npos ? rest_.size() : at + end.size());
    }

    void SkipBlanksAndComments() {
        for (;;) {
            rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n"), rest_.size()));
            if (rest_.starts_with("//"))
                SkipTo("\n");
            else if (rest_.starts_with("/*"))
                SkipTo("*/");
            else
                return;
        }
    }

    bool ReadSign(char sign) {
        SkipBlanksAndComments();
        if (!rest_.starts_with(sign)) return false;
        rest_.remove_prefix(1);
        return true;
    }

    bool ReadQuoted(std::string& out) {
        if (!ReadSign('"')) return false;
        for (size_t at = 0; at < rest_.size(); ++at) {
            if (rest_[at] == '"') {
                rest_.remove_prefix(at + 1);
                return true;
            }
            if (rest_[at] == '\\' && ++at < rest_.size()) {
                out += rest_[at] == 'n' ? '\n' : rest_[at] == 't' ? '\t' : rest_[at];
            } else if (at < rest_.size()) {
                out += rest_[at];
            }
        }
        return false;
    }

    std::string_view rest_;
    int faults_ = 0;
};

TextTable LoadTable(const std::string& bundle, const std::string& table) {
    constexpr size_t kMaxFileSize = 16 << 20;
    TextTable texts;
    for (const std::string& language : GetUserLanguages()) {
        const std::string path = bundle + "/Contents/Resources/" + language + ".lproj/" + table + ".strings";
        std::vector<uint8_t> bytes;
        if (ReadWholeFile(path, bytes, kMaxFileSize) != 0) continue;
        texts.merge(ParseTextTable({reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
    }
    return texts;
}

}  // namespace

std::map<std::string, std::string> ParseTextTable(std::string_view file, int* faults) {
    TableReader reader(file);
    TextTable table = reader.Read();
    if (faults) *faults = reader.GetFaults();
    return table;
}

std::string FindBundleText(const std::string& bundle, const std::string& table, const std::string& key) {
    static std::mutex& mutex = *new std::mutex;
    static auto& tables = *new std::map<std::pair<std::string, std::string>, TextTable>;
    const std::lock_guard lock(mutex);
    const auto [entry, isNew] = tables.try_emplace({bundle, table});
    if (isNew) entry->second = LoadTable(bundle, table);
    const auto text = entry->second.find(key);
    return text == entry->second.end() ? std::string() : text->second;
}

}  // namespace platform
