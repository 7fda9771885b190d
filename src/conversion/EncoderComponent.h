// The encoder component as the program uses it: a bundle among the resources, loaded on first use, that
// supplies the presets and does the exporting. Without it, or without one of its entry points, every call
// here throws kErrMissingEntryPoint.
#pragma once

#include "contract/KavelEncoder.h"
#include "core/SystemInfo.h"
#include "core/text/TCFString.h"

/// Null when the component is missing; a later call tries again. Any thread.
std::shared_ptr<CBundle> GetEncoderComponentBundle();
/// A file among the component's resources; kErrNotFound when it is missing.
OSStatus FindComponentBundleResource(const TCFString& name, TFSSpec& out, const TCFString& subfolder = {});

void InitEncoderComponentLibrary();
std::vector<KavelSettings> GetEncoderPresets();
bool IsEncoderPresetCode(int32_t code);
/// A custom preset's number; anything outside 1 to 0xFFFFFF means that there is none of that name.
int32_t FindCustomPresetByName(const TCFString& name);
int32_t GetPreferredPresetCode();
void SetPreferredPresetCode(int32_t presetKind);
int32_t GetPreferredCustomPresetCode();  // 0: any
void SetPreferredCustomPresetCode(int32_t code);
KavelSettings GetDefaultPreset();
/// Stands in for a preset that is gone.
constexpr int32_t kFallbackPreset = FourCC("IpdB");
QTAtomContainer GetExportSettingsAtomContainer(const KavelSettings& settings);
/// Of the whole output in bit/s, as the exports will keep it.
int32_t GetPresetBitRate(const KavelParams& params, int32_t deviceKind, const BasicMovieInfo& info);
KavelUploadDestination GetUploadDestination(int32_t id);

void SetUpPresetPopup(const CHIView& popup, bool withCustomItem);
void SelectPresetInPopup(const CHIView& popup, int32_t code);
int32_t GetPresetFromPopup(const CHIView& popup);  // or kOpenCustomPresetDialog
/// True when the person has confirmed; the settings are then the chosen ones. Presets may have changed or
/// gone.
bool RunCustomPresetDialog(platform::Window* owner, KavelSettings& settings,
                           const std::vector<int32_t>& rowCodes);

/// Custom presets have numbers that are no four-character code.
constexpr bool IsCustomPresetNumber(int32_t code) {
    return uint32_t(code) < 0x01000000 || code < 0;
}

/// A new instance of the export component; null when there is none.
std::unique_ptr<KavelExportComponent> OpenExportComponent();
/// The component takes MPEG program streams directly.
bool GetExportComponentMpgOption();
/// Has the codec back-ends follow the component's choice of decoders.
void ReadDecoderChoicesFromComponent();
void SetExportComponentVerbose(bool verbose);
void SetExportComponentOverlay(int32_t overlay);
void SetExportComponentPower(int32_t power);

/// The last two are software. Any thread.
constexpr OSType kHardwareEncoder = FourCC("TcHW"), kFastEncoder = FourCC("TcQT"),
                 kThoroughEncoder = FourCC("TcMC");
OSType GetEncoderChoice();
void SetEncoderChoice(OSType choice);
