// The functions that the program finds by name. The header tells their types; the compiler compares.
#include "encoder/ExportComponent.h"
#include "encoder/dialogs/CustomPresetDialog.h"
#include "encoder/dialogs/PresetPopup.h"
#include "encoder/presets/BitRates.h"
#include "encoder/presets/PresetStore.h"
#include "encoder/presets/Presets.h"

#include <algorithm>
#include <string_view>

// Declares a function with the type that the header gives its entry point, under the name that it gives.
#define ENTRY_POINT(function, entry, symbol)                         \
    std::remove_const_t<decltype(entry)>::Type function asm(symbol); \
    static_assert(std::string_view(entry.name) == symbol)

ENTRY_POINT(InitEncoderComponentLibrary, kInitEncoderComponentLibrary, "__kv001");
ENTRY_POINT(GetEncoderPresets, kGetEncoderPresets, "__kv003");
ENTRY_POINT(GetEncoderPresetCount, kGetEncoderPresetCount, "__kv005");
ENTRY_POINT(GetEncoderPreset, kGetEncoderPreset, "__kv006");
ENTRY_POINT(IsEncoderPresetCode, kIsEncoderPresetCode, "__kv018");
ENTRY_POINT(FindCustomPresetByName, kFindCustomPresetByName, "__kv020");
ENTRY_POINT(GetPreferredPresetCode, kGetPreferredPresetCode, "__kv024");
ENTRY_POINT(SetPreferredPresetCode, kSetPreferredPresetCode, "__kv025");
ENTRY_POINT(GetPreferredCustomPresetCode, kGetPreferredCustomPresetCode, "__kv026");
ENTRY_POINT(SetPreferredCustomPresetCode, kSetPreferredCustomPresetCode, "__kv027");
ENTRY_POINT(SetUpPresetPopup, kSetUpPresetPopup, "__kv030");
ENTRY_POINT(SelectPresetInPopup, kSelectPresetInPopup, "__kv031");
ENTRY_POINT(GetPresetFromPopup, kGetPresetFromPopup, "__kv032");
ENTRY_POINT(GetExportSettingsAtomContainer, kGetExportSettingsAtomContainer, "__kv048");
ENTRY_POINT(GetPresetBitRate, kGetPresetBitRate, "__kv060");
ENTRY_POINT(GetDefaultPreset, kGetDefaultPreset, "__kv066");
ENTRY_POINT(GetUploadDestination, kGetUploadDestination, "__kv079");
ENTRY_POINT(RunCustomPresetDialog, kRunCustomPresetDialog, "__kv100");
ENTRY_POINT(OpenExportComponent, kOpenExportComponent, "__kv200");

void InitEncoderComponentLibrary() {}

std::vector<KavelSettings> GetEncoderPresets() {
    return GetAllPresets();
}

int32_t GetEncoderPresetCount() {
    return int32_t(GetEncoderPresets().size());
}

KavelSettings GetEncoderPreset(int32_t index) {
    const std::vector<KavelSettings> presets = GetEncoderPresets();
    return index >= 0 && size_t(index) < presets.size() ? presets[size_t(index)] : KavelSettings();
}

bool IsEncoderPresetCode(int32_t code) {
    const std::vector<KavelSettings> presets = GetAllPresets();
    return std::ranges::find(presets, code, &KavelSettings::code) != presets.end();
}

int32_t FindCustomPresetByName(const TCFString& name) {
    return FindCustomPreset(name);
}

int32_t GetPreferredPresetCode() {
    return GetPreferredKind();
}

void SetPreferredPresetCode(int32_t presetKind) {
    SetPreferredKind(presetKind);
}

int32_t GetPreferredCustomPresetCode() {
    return GetPreferredNumber();
}

void SetPreferredCustomPresetCode(int32_t code) {
    SetPreferredNumber(code);
}

void SetUpPresetPopup(const CHIView& popup, bool withCustomItem) {
    FillPresetPopup(popup, withCustomItem);
}

void SelectPresetInPopup(const CHIView& popup, int32_t code) {
    ShowPreset(popup, code);
}

int32_t GetPresetFromPopup(const CHIView& popup) {
    return GetShownPreset(popup);
}

bool RunCustomPresetDialog(platform::Window* owner, KavelSettings& settings,
                           const std::vector<int32_t>& rowCodes) {
    const auto chosen =
        CustomPresetDialog(owner, settings, std::ranges::count(rowCodes, settings.code) > 1).Run();
    if (chosen) settings = *chosen;
    return chosen.has_value();
}

QTAtomContainer GetExportSettingsAtomContainer(const KavelSettings& settings) {
    return std::make_shared<const KavelSettings>(settings);
}

int32_t GetPresetBitRate(const KavelParams& params, int32_t, const BasicMovieInfo& source) {
    return EstimateBitRate(params, source);
}

KavelSettings GetDefaultPreset() {
    return GetStandardPreset();
}

KavelUploadDestination GetUploadDestination(int32_t id) {
    return GetDestination(id);
}

std::unique_ptr<KavelExportComponent> OpenExportComponent() {
    return NewExportComponent();
}
