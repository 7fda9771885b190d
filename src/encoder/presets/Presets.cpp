#include "encoder/presets/Presets.h"

namespace {

enum Profile : int32_t { kBaseline = 66, kMain = 77, kHigh = 100 };

struct Row {
    const char (&code)[5];
    const char* name;
    int32_t width, height;
    double frameRate;  // the highest; 0: the source's
    int32_t videoBitRate, videoBuffer;
    Profile profile;
    int32_t audioBitRate;
    bool surround = false;  // a second audio track with the source's AC-3
};

// Sizes, rates and buffers stay inside the H.264 level that players of each kind take: 4.0 for the newer
// ones, 3.1 and 3.0 for the older, 1.3 for the smallest.
constexpr Row kRows[] = {
    {"H180", "HD 1080p", 1920, 1080, 0, 10000, 30000, kHigh, 192},
    {"H720", "HD 720p", 1280, 720, 0, 5000, 17000, kHigh, 160},
    {"ApTJ", "Apple TV HD 1080p", 1920, 1080, 30, 8000, 24000, kHigh, 160, true},
    {"ApTH", "Apple TV HD 720p", 1280, 720, 30, 5000, 15000, kHigh, 160, true},
    {"ApTV", "Apple TV", 960, 540, 30, 3000, 10000, kMain, 160, true},
    {"iPaE", "iPad HD", 1280, 720, 30, 4000, 14000, kMain, 160},
    {"iPad", "iPad", 1024, 768, 30, 2500, 10000, kMain, 160},
    {"iPhn", "iPhone", 480, 320, 30, 1000, 4000, kBaseline, 128},
    {"IpdB", "iPod High", 640, 480, 30, 1500, 6000, kBaseline, 128},
    {"IpdS", "iPod Standard", 320, 240, 30, 700, 2000, kBaseline, 128},
    {"PspH", "PSP", 480, 272, 30, 800, 3000, kMain, 128},
    {"YouT", "YouTube", 854, 480, 30, 2000, 8000, kMain, 128},
    {"YoHD", "YouTube HD", 1280, 720, 0, 5000, 17000, kHigh, 192},
};

KavelSettings MakeSettings(const Row& row) {
    KavelSettings settings{.name = row.name, .code = int32_t(FourCC(row.code))};
    KavelParams& params = settings.params;
    params.presetKind = params.baseCode = settings.code;
    params.width = row.width;
    params.height = row.height;
    params.frameRate = row.frameRate;
    params.videoBitRate = row.videoBitRate;
    params.videoBuffer = row.videoBuffer;
    params.profile = row.profile;
    params.audioBitRate = row.audioBitRate;
    params.surroundTrack = row.surround ? 1 : -1;
    return settings;
}

}  // namespace

const std::vector<KavelSettings>& GetBuiltInPresets() {
    static const std::vector<KavelSettings> presets = [] {
        std::vector<KavelSettings> made;
        for (const Row& row : kRows) made.push_back(MakeSettings(row));
        return made;
    }();
    return presets;
}

const KavelSettings& GetStandardPreset() {
    return GetBuiltInPresets().front();
}
