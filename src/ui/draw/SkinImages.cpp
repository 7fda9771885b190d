#include "ui/draw/SkinImages.h"

#include "platform/base/ApplicationFolder.h"
#include "platform/graphics/Canvas.h"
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

platform::Image ReadDrawingOrBitmap(const std::string& path) {
    if (path.ends_with(".png")) {
        const std::string drawing = path.substr(0, path.size() - 3) + "svg";
        if (platform::Image image = platform::ReadSVGFile(drawing, platform::GetScreenDensity()))
            return image;
    }
    return platform::ReadImageFile(path);
}

}  // namespace

TCGImage LoadBundlePNGImage(const TCFString& name) {
    for (const char* folder : {"/Skin/", "/"}) {
        if (const platform::Image image =
                ReadDrawingOrBitmap(GetSkin().folder + folder + name.GetUTF8CString()))
            return TCGImage(image);
    }
    return {};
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
