// The folders inside of a disc's image. The input is what stands behind the 16 sectors that belong to the
// system.
// $ mkdir -p ../image/A/B; echo 1 >../image/A/ONE.TXT; echo 2 >../image/A/B/TWO.TXT
// $ genisoimage -quiet -o ../image.iso ../image; tail -c +32769 ../image.iso | head -c 20000 >iso
#include "fuzz/support/Fuzz.h"
#include "platform/base/Files.h"

namespace {

void Walk(const std::string& folder, int depth) {
    std::vector<std::string> names;
    if (depth > 8 || platform::ListFolder(folder, names, 100) != 0) return;
    for (const std::string& name : names) {
        const std::string path = folder + "/" + name;
        platform::FileInfo info;
        if (platform::GetFileInfo(path, info) != 0) continue;
        std::vector<uint8_t> contents;
        platform::ReadWholeFile(path, contents, 1 << 16);
        if (info.kind == platform::FileInfo::kFolder) Walk(path, depth + 1);
    }
}

}  // namespace

void Fuzz(std::span<const uint8_t> bytes) {
    std::vector<uint8_t> image(16 * 2048);
    image.insert(image.end(), bytes.begin(), bytes.end());
    // The folders of the last few images are remembered by name and time, and the clock is too coarse here.
    static int count = 0;
    Walk(MakeInputFile(std::to_string(++count % 8) + ".iso", image).GetPOSIXPath(), 0);
}
