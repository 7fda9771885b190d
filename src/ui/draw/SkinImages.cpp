#include "ui/draw/SkinImages.h"

#include "platform/base/ApplicationFolder.h"
#include "platform/graphics/ImageFile.h"

#include <map>

namespace {

struct Skin {
    std::string folder = platform::GetMainBundle() + "/Contents/Resources";
    std::map<TCFString, TCGImage> images;  // an empty one for each file that is missing
};

Skin& GetSkin() {
    static Skin skin;
    return skin;
}

}  // namespace

TCGImage LoadBundlePNGImage(const TCFString& name) {
    return TCGImage(platform::ReadSkinImage(GetSkin().folder, name.GetUTF8CString()));
}

TCGImage GetCachedBundleImage(const TCFString& name, const TCFString& subfolder) {
    if (name.IsEmpty()) return {};
    const auto [entry, isNew] =
        GetSkin().images.try_emplace(subfolder.IsEmpty() ? name : subfolder + "/" + name);
    if (isNew) entry->second = LoadBundlePNGImage(entry->first);
    return entry->second;
}

void SetSkinFolder(const std::string& path) {
    GetSkin() = {path, {}};
}
