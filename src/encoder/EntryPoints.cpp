// The functions that the program finds by name. The header tells their types; the compiler compares.
#include "encoder/ExportComponent.h"
#include "encoder/Presets.h"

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
ENTRY_POINT(GetExportSettingsAtomContainer, kGetExportSettingsAtomContainer, "__kv048");
ENTRY_POINT(GetDefaultPreset, kGetDefaultPreset, "__kv066");
ENTRY_POINT(OpenExportComponent, kOpenExportComponent, "__kv200");

void InitEncoderComponentLibrary() {}

std::vector<KavelSettings> GetEncoderPresets() {
    return GetBuiltInPresets();
}

int32_t GetEncoderPresetCount() {
    return int32_t(GetEncoderPresets().size());
}

KavelSettings GetEncoderPreset(int32_t index) {
    const std::vector<KavelSettings> presets = GetEncoderPresets();
    return index >= 0 && size_t(index) < presets.size() ? presets[size_t(index)] : KavelSettings();
}

bool IsEncoderPresetCode(int32_t code) {
    return FindBuiltInPreset(code) != nullptr;
}

QTAtomContainer GetExportSettingsAtomContainer(const KavelSettings& settings) {
    return std::make_shared<const KavelSettings>(settings);
}

KavelSettings GetDefaultPreset() {
    return GetStandardPreset();
}

std::unique_ptr<KavelExportComponent> OpenExportComponent() {
    return NewExportComponent();
}
