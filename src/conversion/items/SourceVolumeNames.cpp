#include "conversion/items/SourceVolumeNames.h"

#include "core/Texts.h"

#include <algorithm>

namespace {

/// The parts that aren't empty, with the separator between them.
TCFString Join(const TCFString& a, TextID separator, const TCFString& b) {
    return a.IsEmpty() ? b : b.IsEmpty() ? a : a + GetText(separator) + b;
}

TCFString ComposeDeviceDisplayName(const SourceDeviceNames& device) {
    const TCFString volume = device.volume == "NO NAME" ? TCFString() : device.volume;
    return Join(Join(volume, texts::kBeforeMedia, device.media), texts::kBeforeProduct,
                Join(device.vendor, texts::kBetweenVendorAndProduct, device.product));
}

/// Two cards without a label in readers of one make have nothing else that tells them apart.
void NumberEqualNames(std::vector<TCFString>& names) {
    const std::vector<TCFString> plain = names;
    for (size_t i = 0; i < names.size(); ++i) {
        if (std::ranges::count(plain, plain[i]) == 1) continue;
        const auto earlier = std::count(plain.begin(), plain.begin() + ptrdiff_t(i), plain[i]);
        names[i] += TCFString::Format(" (%d)", int(earlier) + 1);
    }
}

}  // namespace

std::vector<TCFString> BuildDistinctDisplayNames(const std::vector<SourceDeviceNames>& devices) {
    std::vector<TCFString> names;
    for (const SourceDeviceNames& device : devices) names.push_back(device.product);
    // Each step tells two alike entries more exactly; later comparisons see what earlier ones changed.
    for (size_t a = 0; a + 1 < devices.size(); ++a) {
        for (size_t b = a + 1; b < devices.size(); ++b) {
            if (names[a] != names[b]) continue;
            for (size_t i : {a, b}) {
                if (!devices[i].media.IsEmpty())
                    names[i] = Join(devices[i].media, texts::kBeforeProduct, devices[i].product);
            }
            if (names[a] != names[b]) continue;
            for (size_t i : {a, b}) names[i] = ComposeDeviceDisplayName(devices[i]);
        }
    }
    for (size_t i = 0; i < devices.size(); ++i) {
        for (const TCFString& fallback :
             {devices[i].media, devices[i].volume, GetText(texts::kUnknownVolume)}) {
            if (names[i].IsEmpty()) names[i] = fallback;
        }
    }
    NumberEqualNames(names);
    return names;
}

std::vector<TCFString> BuildDistinctDisplayNames(const std::vector<TFSSpec>& volumes) {
    std::vector<SourceDeviceNames> devices;
    for (const TFSSpec& volume : volumes) devices.push_back(GetSourceDeviceNames(volume));
    return BuildDistinctDisplayNames(devices);
}
