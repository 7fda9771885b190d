#include "conversion/EncoderComponent.h"

#include "Lib/AV/codecs/CodecRegistry.h"
#include "core/Errors.h"

#include <atomic>
#include <mutex>

namespace {

std::atomic<OSType> encoderChoice = kThoroughEncoder;

void* FindEntryPoint(const char* name) {
    const std::shared_ptr<CBundle> bundle = GetEncoderComponentBundle();
    return bundle ? bundle->GetFunctionPointerForName(name) : nullptr;
}

template <class Function, class... Arguments>
auto Call(const KavelEntryPoint<Function>& entry, Arguments&&... arguments) {
    void* const address = FindEntryPoint(entry.name);
    if (!address) ThrowLException(kErrMissingEntryPoint);
    return reinterpret_cast<Function*>(address)(std::forward<Arguments>(arguments)...);
}

void SetSharedProperty(OSType property, int32_t value) {
    if (const auto component = OpenExportComponent()) component->QTSetComponentProperty(property, value);
}

}  // namespace

std::shared_ptr<CBundle> GetEncoderComponentBundle() {
    static std::mutex mutex;
    static std::shared_ptr<CBundle> bundle;
    std::lock_guard lock(mutex);
    TFSSpec folder;
    if (!bundle && GetBundleResourceFSSpec(kEncoderComponentName, {}, folder) == noErr) {
        bundle = std::make_shared<CBundle>(folder);
    }
    return bundle;
}

OSStatus FindComponentBundleResource(const TCFString& name, TFSSpec& out, const TCFString& subfolder) {
    const std::shared_ptr<CBundle> bundle = GetEncoderComponentBundle();
    return bundle ? bundle->GetResource(name, subfolder, out) : kErrNotFound;
}

void InitEncoderComponentLibrary() {
    Call(kInitEncoderComponentLibrary);
}
std::vector<KavelSettings> GetEncoderPresets() {
    return Call(kGetEncoderPresets);
}
bool IsEncoderPresetCode(int32_t code) {
    return Call(kIsEncoderPresetCode, code);
}
int32_t FindCustomPresetByName(const TCFString& name) {
    return Call(kFindCustomPresetByName, name);
}
int32_t GetPreferredPresetCode() {
    return Call(kGetPreferredPresetCode);
}
void SetPreferredPresetCode(int32_t presetKind) {
    Call(kSetPreferredPresetCode, presetKind);
}
int32_t GetPreferredCustomPresetCode() {
    return Call(kGetPreferredCustomPresetCode);
}
void SetPreferredCustomPresetCode(int32_t code) {
    Call(kSetPreferredCustomPresetCode, code);
}
KavelSettings GetDefaultPreset() {
    return Call(kGetDefaultPreset);
}
QTAtomContainer GetExportSettingsAtomContainer(const KavelSettings& settings) {
    return Call(kGetExportSettingsAtomContainer, settings);
}
int32_t GetPresetBitRate(const KavelParams& params, int32_t deviceKind, const BasicMovieInfo& info) {
    return Call(kGetPresetBitRate, params, deviceKind, info);
}
KavelUploadDestination GetUploadDestination(int32_t id) {
    return Call(kGetUploadDestination, id);
}
void SetUpPresetPopup(const CHIView& popup, bool withCustomItem) {
    Call(kSetUpPresetPopup, popup, withCustomItem);
}
void SelectPresetInPopup(const CHIView& popup, int32_t code) {
    Call(kSelectPresetInPopup, popup, code);
}
int32_t GetPresetFromPopup(const CHIView& popup) {
    return Call(kGetPresetFromPopup, popup);
}
bool RunCustomPresetDialog(platform::Window* owner, KavelSettings& settings,
                           const std::vector<int32_t>& rowCodes) {
    return Call(kRunCustomPresetDialog, owner, settings, rowCodes);
}

std::unique_ptr<KavelExportComponent> OpenExportComponent() {
    return FindEntryPoint(kOpenExportComponent.name) ? Call(kOpenExportComponent) : nullptr;
}

bool GetExportComponentMpgOption() {
    const auto component = OpenExportComponent();
    return !component || component->QTGetComponentProperty(kKavelTakesMPEG).value_or(1) != 0;
}

void ReadDecoderChoicesFromComponent() {
    const auto component = OpenExportComponent();
    if (!component) return;
    const auto read = [&](OSType property) {
        return OSType(component->QTGetComponentProperty(property).value_or(0));
    };
    // 0 is no decoder's id, and so changes nothing.
    av::SetMPEG2DecoderID(read(kKavelMPEG2Decoder));
    av::SetMPEG4DecoderID(read(kKavelMPEG4Decoder));
    av::SetH264DecoderID(read(kKavelH264Decoder));
    av::SetVC1DecoderID(read(kKavelVC1Decoder));
    av::SetUseDecoderHelperProcesses(read(kKavelDecoderHelpers));
    av::SetImplicitSBREnabled(read(kKavelImplicitSBR));
}

void SetExportComponentVerbose(bool verbose) {
    SetSharedProperty(kKavelVerbose, verbose);
}
void SetExportComponentOverlay(int32_t overlay) {
    SetSharedProperty(kKavelOverlay, overlay);
}
void SetExportComponentPower(int32_t power) {
    SetSharedProperty(kKavelPower, power);
}

OSType GetEncoderChoice() {
    return encoderChoice;
}
void SetEncoderChoice(OSType choice) {
    encoderChoice = choice;
}
