// A small skin of a test's own, in place of the application's.
#pragma once

#include "support/Printers.h"
#include "support/Tools.h"
#include "ui/draw/SkinImages.h"

inline constexpr platform::Color kRed{255, 0, 0}, kGreen{0, 255, 0}, kBlue{0, 0, 255}, kYellow{255, 255, 0},
    kCyan{0, 255, 255}, kMagenta{255, 0, 255};

class TestSkin {
public:
    struct Patch {
        platform::Rect rect;
        platform::Color color;
    };

    TestSkin() { SetSkinFolder(folder_.GetPath()); }

    /// Writes the drawing that a request for NAME.png finds: a ground, and patches on it.
    void Add(const std::string& name, double width, double height, platform::Color ground,
             std::vector<Patch> patches = {}) const {
        // A name may contain folders: "buttons/play" becomes Skin/buttons/play.svg, and the
        // folders are made as needed.
        const std::filesystem::path path = GetPath(name);
        std::filesystem::create_directories(path.parent_path());
        std::ofstream file(path);
        file << "<svg xmlns='http://www.w3.org/2000/svg' width='" << width << "' height='" << height << "'>";
        // SVG paints in document order, so the ground must come first to lie under the patches.
        // Where patches overlap, the later one shows.
        patches.insert(patches.begin(), {{0, 0, width, height}, ground});
        for (const auto& [rect, color] : patches) {
            // The plus signs turn the channels into plain numbers, because a stream writes a byte
            // as a character. Alpha runs from 0 to 255 and opacity from 0 to 1, so 51 becomes 0.2.
            file << "<rect x='" << rect.x << "' y='" << rect.y << "' width='" << rect.width << "' height='"
                 << rect.height << "' fill='rgb(" << +color.red << "," << +color.green << "," << +color.blue
                 << ")' fill-opacity='" << color.alpha / 255.0 << "'/>";
        }
        file << "</svg>";
    }

    std::string GetFolder() const { return folder_.GetPath(); }
    std::string GetPath(const std::string& name) const { return folder_ / ("Skin/" + name + ".svg"); }

private:
    ScratchFolder folder_;
};

/// The color at a place given in points.
inline platform::Color ColorAt(const platform::Image& image, double x, double y) {
    // The half aims at the middle of the point, away from its edges: x 3 reads pixel 3 at density
    // 1 and pixel 7 at density 2.
    return image.GetPixel(int((x + 0.5) * image.GetDensity()), int((y + 0.5) * image.GetDensity()));
}

/// The smallest rectangle, in points, around the pixels that pass the test.
template <class Test>
platform::Rect FindPixels(const platform::Image& image, Test test) {
    platform::Rect found;
    // A pixel is a fraction of a point: at density 2, pixel 6 covers 3 to 3.5. When no pixel
    // passes, the result stays empty.
    const double step = 1 / image.GetDensity();
    for (int y = 0; y < image.GetHeight(); ++y) {
        for (int x = 0; x < image.GetWidth(); ++x) {
            if (test(image.GetPixel(x, y))) found = found.United({x * step, y * step, step, step});
        }
    }
    return found;
}
inline platform::Rect FindColor(const platform::Image& image, platform::Color color) {
    // Only exact matches count, so edge pixels blended with their surroundings fall outside.
    return FindPixels(image, [&](platform::Color pixel) { return pixel == color; });
}
inline platform::Rect FindInk(const platform::Image& image) {
    // Any trace of opacity counts, faint smoothed edges included.
    return FindPixels(image, [](platform::Color pixel) { return pixel.alpha > 0; });
}
