#include "core/SystemInfo.h"

#include "platform/base/ApplicationFolder.h"
#include "platform/codecs/Decoders.h"
#include "platform/devices/USBDevices.h"

#include <sched.h>

#include <algorithm>
#include <thread>

namespace {

std::string GetInfoText(const char* key) {
    static const platform::PropertyDictionary& info =
        *new platform::PropertyDictionary(platform::ReadBundleInfo(platform::GetMainBundle()));
    const auto entry = info.find(key);
    if (entry == info.end()) return {};
    if (const auto* text = entry->second.As<std::string>()) return *text;
    if (const auto* number = entry->second.As<int64_t>()) return std::to_string(*number);
    return {};
}

int CountProcessors() {
    cpu_set_t allowed;
    const int count = sched_getaffinity(0, sizeof allowed, &allowed) == 0 ? CPU_COUNT(&allowed) : 0;
    return count > 0 ? count : std::max(1, int(std::thread::hardware_concurrency()));
}

CPUInfo ExamineProcessor() {
    CPUInfo info{CountProcessors(), CPUInfo::kSSE2};
#ifdef __x86_64__
    const std::pair<bool, CPUInfo::Feature> features[] = {
        {__builtin_cpu_supports("sse3"), CPUInfo::kSSE3},
        {__builtin_cpu_supports("ssse3"), CPUInfo::kSSSE3},
        {__builtin_cpu_supports("sse4.1"), CPUInfo::kSSE41},
        {__builtin_cpu_supports("sse4.2"), CPUInfo::kSSE42},
        {__builtin_cpu_supports("sse4a"), CPUInfo::kSSE4A},
    };
    for (const auto& [isThere, feature] : features) {
        if (isThere) info.features |= feature;
    }
#endif
    if (sizeof(void*) == 8) info.features |= CPUInfo::k64Bit;
    if (info.processors >= 2) info.features |= CPUInfo::kTwoProcessors;
    if (info.processors >= 4) info.features |= CPUInfo::kFourProcessors;
    return info;
}

const EncoderUSBModel* FindModel(int32_t generation, uint16_t vendorID, uint16_t productID,
                                 std::span<const EncoderUSBModel> models) {
    const auto model = std::find_if(models.begin(), models.end(), [&](const EncoderUSBModel& m) {
        return (generation == 0 || m.device.generation == generation) && m.device.vendorID == vendorID &&
               m.device.productID == productID;
    });
    return model == models.end() ? nullptr : &*model;
}

}  // namespace

std::shared_ptr<CBundle> CBundle::ForImageContainingAddress(const void* address) {
    const std::string folder = platform::FindBundleOfAddress(address);
    return folder.empty() ? nullptr : std::make_shared<CBundle>(TFSSpec(folder));
}

std::shared_ptr<CBundle> CBundle::GetMain() {
    static const auto& bundle =
        *new std::shared_ptr<CBundle>(std::make_shared<CBundle>(TFSSpec(platform::GetMainBundle())));
    return bundle;
}

TFSSpec CBundle::GetResourcesFolder() const {
    return folder_.Child("Contents").Child("Resources");
}

OSStatus CBundle::GetResource(const TCFString& name, const TCFString& subfolder, TFSSpec& out) const {
    TFSSpec place = GetResourcesFolder();
    const std::string path = (subfolder.IsEmpty() ? name : subfolder + "/" + name).GetUTF8CString();
    for (size_t start = 0, end = 0; end != path.npos; start = end + 1) {
        end = path.find('/', start);
        const std::string component = path.substr(start, end - start);
        if (component.empty() || component == "." || component == "..") return kErrNotFound;
        place = place.Child(component);
    }
    if (!place.Exists()) return kErrNotFound;
    out = place;
    return noErr;
}

TCFString CBundle::GetText(const TCFString& key, const TCFString& table) const {
    return TCFString(
        platform::FindBundleText(folder_.GetPOSIXPath(), table.GetUTF8CString(), key.GetUTF8CString()));
}

void* CBundle::GetFunctionPointerForName(const char* name) const {
    return platform::FindBundleFunction(folder_.GetPOSIXPath(), name);
}

std::shared_ptr<CBundle> CreateBundleForImageContainingAddress(const void* address) {
    return CBundle::ForImageContainingAddress(address);
}

TCFString CopyLocalizedStringFromBundle(const TCFString& key, const TCFString& table, const CBundle* bundle) {
    return bundle ? bundle->GetText(key, table) : CBundle::GetMain()->GetText(key, table);
}

TCFString GetLocalizedString(int list, int index) {
    return CopyLocalizedStringFromBundle(index < 0 ? TCFString::Format("_%d", list)
                                                   : TCFString::Format("_%d_%d", list, index));
}

OSStatus GetBundleResourceFSSpec(const TCFString& name, const TCFString& subfolder, TFSSpec& out) {
    return CBundle::GetMain()->GetResource(name, subfolder, out);
}

TCFString GetApplicationName() {
    const TCFString name = GetInfoText("CFBundleName");
    return name.IsEmpty() ? TCFString(GetInfoText("CFBundleExecutable")) : name;
}

int32_t GetBuildNumber() {
    bool isNumber = false;
    const int32_t number = TCFString(GetInfoText("BuildNumber")).ToLong(10, &isNumber);
    return isNumber ? std::max(number, 0) : 0;
}

const char* GetBundleVersionCString() {
    static const std::string& version =
        *new std::string(TCFString(GetInfoText("CFBundleVersion")).GetUTF8CString(255));
    return version.empty() ? nullptr : version.c_str();
}

int GetSystemVersion() {
    return 10'007'000;
}

bool IsSystem10_5OrLater() {
    return GetSystemVersion() > 10'004'999;
}

bool IsSystem10_6OrLater() {
    return GetSystemVersion() > 10'005'999;
}

bool IsSystem10_7OrLater() {
    return GetSystemVersion() > 10'006'999;
}

bool IsQuickTimeMPEG2PlaybackAvailable() {
    return platform::HasDecoder("mpeg2video");
}

const CPUInfo& GetCPUInfo() {
    static const CPUInfo info = ExamineProcessor();
    return info;
}

void InitCPUInfo() {
    GetCPUInfo();
}

bool IsVectorUnitAvailable() {
    return true;
}

bool Is64BitCapableCPU(bool x86_64Only) {
#ifdef __x86_64__
    (void)x86_64Only;
    return true;
#else
    return sizeof(void*) == 8 && !x86_64Only;
#endif
}

std::span<const EncoderUSBModel> GetEncoderUSBModels() {
    return {};
}

std::vector<EncoderUSBDevice> FindEncoderUSBDevices(int32_t generation,
                                                    std::span<const EncoderUSBModel> models) {
    std::vector<EncoderUSBDevice> found;
    if (models.empty()) return found;
    for (const platform::USBDevice& device : platform::ListUSBDevices()) {
        const EncoderUSBModel* model = FindModel(generation, device.vendorID, device.productID, models);
        if (model && !model->firmwareMode) found.push_back(model->device);
    }
    return found;
}

int32_t GetFirstEncoderDeviceKind() {
    const std::vector<EncoderUSBDevice> devices = FindEncoderUSBDevices();
    return devices.empty() ? 0 : devices.front().generation;
}

bool IsEncoderDeviceModel(int32_t generation, uint16_t vendorID, uint16_t productID, bool* flagged,
                          std::span<const EncoderUSBModel> models) {
    const EncoderUSBModel* model = FindModel(generation, vendorID, productID, models);
    const bool isModel = model && !model->firmwareMode;
    if (flagged) *flagged = isModel && model->flagged;
    return isModel;
}

bool IsFirmwareModeDevice(uint16_t vendorID, uint16_t productID, std::span<const EncoderUSBModel> models) {
    const EncoderUSBModel* model = FindModel(0, vendorID, productID, models);
    return model && model->firmwareMode;
}
