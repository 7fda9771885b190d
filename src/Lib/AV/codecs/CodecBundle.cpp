/*
 * Builds paths to the codecs' resources, reads their settings and looks up functions in libraries.
 * Resource lookups go through FindResource, starting from the encoder component or, without it,
 * the main bundle. A CodecLibrary just keeps a path, so a missing library shows only when Find is
 * asked for a function.
 */
#include "Lib/AV/codecs/CodecBundle.h"

#include "platform/base/ApplicationFolder.h"
#include "platform/base/Files.h"

#include <algorithm>
#include <filesystem>

namespace av {
namespace {

// An empty bundle must give an empty answer, or the path would start at the root of the file
// system.
std::string FindResource(const std::string& bundle, const std::string& name) {
    const std::string path = bundle + "/Contents/Resources/" + name;
    std::error_code error;
    return !bundle.empty() && std::filesystem::exists(path, error) ? path : std::string();
}

}  // namespace

std::string CopyEncoderComponentBundle() {
    const std::string component = FindResource(platform::GetMainBundle(), "Ostrev Kavel.component");
    return component.empty() ? platform::GetMainBundle() : component;
}

std::string FindCodecResource(const std::string& name) {
    return FindResource(CopyEncoderComponentBundle(), name);
}

std::string GetMPEGSupportBundlePath() {
    const std::string path = FindCodecResource("Gorim MPEG Support.component");
    return path.empty() ? FindCodecResource("Gorim MPEG Support DBG.component") : path;
}

std::string GetCodecSettingsPath() {
    return FindCodecResource("Settings.plist");
}

const platform::PropertyDictionary* CopyCodecSettings() {
    // A failed read is kept too, so a file that appears later isn't noticed. The pointer stays
    // valid until the program ends.
    static const auto settings = ReadPropertyListFile(GetCodecSettingsPath());
    return settings ? &*settings : nullptr;
}

std::optional<platform::PropertyDictionary> ReadPropertyListFile(const std::string& path) {
    constexpr size_t kMinSize = 17, kMaxSize = (1 << 20) - 1;
    std::vector<uint8_t> bytes;
    if (platform::ReadWholeFile(path, bytes, kMaxSize) != 0 || bytes.size() < kMinSize) return {};
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    // Accepts XML and binary property lists by their first bytes, before any parsing.
    if (!text.starts_with("<?xml") && !text.starts_with("bplist")) return {};
    const std::optional<platform::PropertyValue> list = platform::ParsePropertyList(bytes);
    const auto* dictionary = list ? list->As<platform::PropertyDictionary>() : nullptr;
    // Copies the dictionary, since the parsed list ends with this call.
    return dictionary ? std::optional(*dictionary) : std::nullopt;
}

CodecLibrary CodecLibrary::Private(const std::string& name, const std::string& bundle) {
    return CodecLibrary(bundle.empty() ? std::string() : bundle + "/Contents/Frameworks/" + name);
}

bool CodecLibrary::Has(std::initializer_list<const char*> names) const {
    return std::ranges::all_of(names, [this](const char* name) { return Find(name) != nullptr; });
}

void* CodecLibrary::Find(const char* name) const {
    if (path_.empty()) return nullptr;
    std::error_code error;
    // A directory is taken for a bundle, anything else for a plain library file. The error
    // argument keeps a bad path from throwing.
    return std::filesystem::is_directory(path_, error) ? platform::FindBundleFunction(path_, name)
                                                       : platform::FindLibraryFunction(path_, name);
}

}  // namespace av
