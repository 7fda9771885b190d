/*
 * Keeps the built-in presets as a table and turns its rows into full settings. The list is built
 * when first asked for and lives until the program ends, so the references and pointers given out
 * stay good. The table's order matters, as its first row is the standard preset.
 */
#include "encoder/Presets.h"

#include <algorithm>

namespace {

// H.264's own profile numbers, passed on unchanged.
enum Profile : int32_t { kBaseline = 66, kMain = 77, kHigh = 100 };

struct Row {
    // Exactly four letters and the closing null; a code of another length doesn't compile.
    const char (&code)[5];
    const char* name;
    int32_t width, height;
    double frameRate;  // the highest; 0: the source's
    int32_t videoBitRate, peakBitRate;
    Profile profile;
    // Ten times the H.264 level: 42 is level 4.2.
    int32_t level;
    int32_t audioBitRate;
};

// Players of each kind take more than their first models did; the rates are what H.264 needs at these sizes.
constexpr Row kRows[] = {
    {"H180", "HD 1080p", 1920, 1080, 0, 10000, 20000, kHigh, 42, 192},
    {"H720", "HD 720p", 1280, 720, 0, 5000, 10000, kHigh, 40, 160},
    {"ApTJ", "Apple TV HD 1080p", 1920, 1080, 30, 8000, 20000, kHigh, 40, 160},
    {"ApTH", "Apple TV HD 720p", 1280, 720, 30, 5000, 14000, kHigh, 31, 160},
    {"ApTV", "Apple TV", 960, 540, 30, 3000, 10000, kMain, 31, 160},
    {"iPaE", "iPad HD", 1280, 720, 30, 4000, 14000, kMain, 31, 160},
    {"iPad", "iPad", 1024, 768, 30, 2500, 10000, kMain, 31, 160},
    {"iPhn", "iPhone", 480, 320, 30, 1000, 2500, kBaseline, 30, 128},
    {"IpdB", "iPod High", 640, 480, 30, 1500, 2500, kBaseline, 30, 128},
    {"IpdS", "iPod Standard", 320, 240, 30, 700, 768, kBaseline, 13, 128},
    {"PspH", "PSP", 480, 272, 30, 800, 1500, kMain, 21, 128},
    {"YouT", "YouTube", 854, 480, 30, 2000, 5000, kMain, 31, 128},
    {"YoHD", "YouTube HD", 1280, 720, 0, 5000, 10000, kHigh, 40, 192},
};

KavelSettings MakeSettings(const Row& row) {
    KavelSettings settings{.name = row.name, .code = int32_t(FourCC(row.code))};
    KavelParams& params = settings.params;
    params.presetKind = params.baseCode = settings.code;
    params.width = row.width;
    params.height = row.height;
    params.frameRate = row.frameRate;
    params.videoBitRate = row.videoBitRate;
    params.peakBitRate = row.peakBitRate;
    params.profile = row.profile;
    params.level = row.level;
    params.keyFrameInterval = 5;
    params.audioBitRate = row.audioBitRate;
    params.sampleRate = 48000;
    // Zero would count as a track, and ExportSources would ask the readers for audio packets.
    params.surroundTrack = -1;
    return settings;
}

}  // namespace

const std::vector<KavelSettings>& GetBuiltInPresets() {
    // Built once, even if several threads ask at the same time.
    static const std::vector<KavelSettings> presets = [] {
        std::vector<KavelSettings> made;
        for (const Row& row : kRows) made.push_back(MakeSettings(row));
        return made;
    }();
    return presets;
}

const KavelSettings* FindBuiltInPreset(int32_t code) {
    const auto& presets = GetBuiltInPresets();
    const auto found = std::ranges::find(presets, code, &KavelSettings::code);
    // Null for an unknown code, so callers have to check. If two rows shared a code, the first
    // would be found.
    return found == presets.end() ? nullptr : &*found;
}

const KavelSettings& GetStandardPreset() {
    // Relies on the table not being empty; at present this is H180.
    return GetBuiltInPresets().front();
}
