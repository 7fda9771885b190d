// The component as the program finds it: a bundle with entry points, presets and what the person chose.
#include "contract/KavelEncoder.h"
#include "encoder/presets/PresetStore.h"
#include "encoder/presets/Presets.h"
#include "media/BasicMovieInfo.h"
#include "support/Tools.h"

#include <dlfcn.h>

#include <algorithm>

namespace {

constexpr int32_t Code(const char (&text)[5]) {
    return int32_t(FourCC(text));
}

/// An entry point of the bundle, opened as the program opens it.
template <class Function>
Function* Find(const KavelEntryPoint<Function>& entry) {
    static void* const bundle = [] {
        const std::filesystem::path build =
            std::filesystem::read_symlink("/proc/self/exe").parent_path() / "..";
        const std::filesystem::path path =
            build / "Kavel/Contents/Resources" / kEncoderComponentName / "Contents/Linux/Ostrev Kavel.so";
        void* opened = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
        if (!opened) ADD_FAILURE() << dlerror();
        return opened;
    }();
    return reinterpret_cast<Function*>(dlsym(bundle, entry.name));
}

class EncoderComponent : public testing::Test {
protected:
    EncoderComponent() { setenv("XDG_CONFIG_HOME", configuration_.GetPath().c_str(), 1); }
    ~EncoderComponent() override { unsetenv("XDG_CONFIG_HOME"); }

private:
    ScratchFolder configuration_;
};

TEST_F(EncoderComponent, ListsItsPresets) {
    const std::vector<KavelSettings> presets = Find(kGetEncoderPresets)();
    constexpr char kCodes[][5] = {"H180", "H720", "YouT", "YoHD", "iPhn", "iPad", "iPaE",
                                  "IpdS", "IpdB", "ApTV", "ApTH", "ApTJ", "PspH"};
    for (const auto& code : kCodes) {
        const auto preset = std::ranges::find(presets, Code(code), &KavelSettings::code);
        ASSERT_NE(preset, presets.end()) << code;
        EXPECT_EQ(preset->params.presetKind, Code(code));
        EXPECT_EQ(preset->params.baseCode, Code(code));
        EXPECT_TRUE(Find(kIsEncoderPresetCode)(Code(code)));
    }
    EXPECT_EQ(Find(kGetEncoderPresetCount)(), int32_t(presets.size()));
    EXPECT_EQ(Find(kGetEncoderPreset)(3).name, presets[3].name);
    EXPECT_FALSE(Find(kIsEncoderPresetCode)(Code("none")));
    EXPECT_TRUE(Find(kIsEncoderPresetCode)(Find(kGetDefaultPreset)().code));
}

TEST_F(EncoderComponent, KeepsCustomPresetsAndChoices) {
    EXPECT_EQ(Find(kGetPreferredPresetCode)(), Find(kGetDefaultPreset)().code);
    EXPECT_EQ(Find(kFindCustomPresetByName)("Grandma's tablet"), 0);

    KavelParams params{.presetKind = Code("Cust"),
                       .baseCode = Code("H720"),
                       .width = 800,
                       .height = 450,
                       .aspectRatio = 0.5625,
                       .sourceAspect = 0.75,
                       .frameRate = 24,
                       .videoBitRate = 1700,
                       .videoBuffer = 2300,
                       .profile = 77,
                       .audioBitRate = 112,
                       .surroundTrack = -1,
                       .subtitleTrack = 1,
                       .uploadDestinationID = 5};
    const int32_t number = StoreCustomPreset("Grandma's tablet", params).code;
    EXPECT_EQ(StoreCustomPreset("Another", params).code, number + 1);
    params.width = 1024;
    EXPECT_EQ(StoreCustomPreset("grandma's tablet", params).code, number)
        << "a second preset of the same name";

    EXPECT_EQ(Find(kFindCustomPresetByName)("Grandma's Tablet"), number);
    const std::vector<KavelSettings> presets = Find(kGetEncoderPresets)();
    const auto stored = std::ranges::find(presets, number, &KavelSettings::code);
    ASSERT_NE(stored, presets.end());
    const auto fields = [](const KavelParams& p) {
        return std::tuple(p.presetKind, p.baseCode, p.width, p.height, p.aspectRatio, p.sourceAspect,
                          p.frameRate, p.videoBitRate, p.videoBuffer, p.profile, p.audioBitRate,
                          p.surroundTrack, p.subtitleTrack, p.uploadDestinationID);
    };
    EXPECT_EQ(fields(stored->params), fields(params));

    // The program tells every choice to both, whatever kind of preset it was.
    Find(kSetPreferredPresetCode)(Code("Cust"));
    Find(kSetPreferredCustomPresetCode)(number);
    EXPECT_EQ(Find(kGetPreferredPresetCode)(), Code("Cust"));
    EXPECT_EQ(Find(kGetPreferredCustomPresetCode)(), number);
    Find(kSetPreferredPresetCode)(Code("ApTH"));
    Find(kSetPreferredCustomPresetCode)(Code("ApTH"));
    EXPECT_EQ(Find(kGetPreferredPresetCode)(), Code("ApTH"));
    EXPECT_EQ(Find(kGetPreferredCustomPresetCode)(), 0);

    RemoveCustomPreset(number);
    EXPECT_FALSE(Find(kIsEncoderPresetCode)(number));

    const int32_t destination =
        StoreDestination({.name = "Home", .host = "ftp://box", .user = "me", .port = 2121});
    EXPECT_EQ(Find(kGetUploadDestination)(destination).host, TCFString("ftp://box"));
    EXPECT_EQ(Find(kGetUploadDestination)(destination).port, 2121);
    EXPECT_TRUE(Find(kGetUploadDestination)(destination + 1).host.IsEmpty());
}

}  // namespace
