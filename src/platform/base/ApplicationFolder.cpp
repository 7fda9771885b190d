#include "platform/base/ApplicationFolder.h"

#include "platform/base/Files.h"

#include <dlfcn.h>
#include <link.h>

#include <cstdlib>
#include <filesystem>

namespace platform {

std::string FindBundleOfAddress(const void* address) {
    Dl_info info;
    link_map* image = nullptr;
    if (!dladdr1(address, &info, reinterpret_cast<void**>(&image), RTLD_DL_LINKMAP) || !image) return {};
    const char* name = *image->l_name ? image->l_name : "/proc/self/exe";  // the program itself has no name
    std::error_code error;
    std::filesystem::path path = std::filesystem::canonical(name, error);
    if (error) return {};
    for (int level = 0; level < 3; ++level) path = path.parent_path();
    return path == path.root_path() ? std::string() : path.string();
}

const std::string& GetMainBundle() {
    static const std::string& bundle =
        *new std::string(FindBundleOfAddress(reinterpret_cast<void*>(&GetMainBundle)));
    return bundle;
}

PropertyDictionary ReadBundleInfo(const std::string& bundle) {
    constexpr size_t kMaxFileSize = 1 << 20;
    std::vector<uint8_t> bytes;
    if (ReadWholeFile(bundle + "/Contents/Info.plist", bytes, kMaxFileSize) != 0) return {};
    std::optional<PropertyValue> list = ParsePropertyList(bytes);
    PropertyDictionary* info = list ? list->As<PropertyDictionary>() : nullptr;
    return info ? std::move(*info) : PropertyDictionary();
}

void* FindBundleFunction(const std::string& bundle, const char* name) {
    const std::string code = std::filesystem::path(bundle).stem().string();
    return FindLibraryFunction(bundle + "/Contents/Linux/" + code + ".so", name);
}

void* FindLibraryFunction(const std::string& path, const char* name) {
    // Loading an image again only counts its users.
    void* const image = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    return image ? dlsym(image, name) : nullptr;
}

}  // namespace platform
