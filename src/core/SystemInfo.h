// The program's bundle, the system, the processor and the encoder devices.
#pragma once

#include "core/files/TFSSpec.h"
#include "core/text/TCFString.h"

#include <memory>
#include <span>
#include <vector>

/// A folder with Contents/Resources and, when it holds code, a library that is loaded at run time and never
/// unloaded.
class CBundle {
public:
    explicit CBundle(const TFSSpec& folder) : folder_(folder) {}
    /// The bundle three path levels above the loaded image that contains the address; null when there is
    /// none.
    static std::shared_ptr<CBundle> ForImageContainingAddress(const void* address);
    static std::shared_ptr<CBundle> GetMain();  // found from the library's own code

    const TFSSpec& GetFolder() const { return folder_; }
    TFSSpec GetResourcesFolder() const;
    /// A file of the resources; names that lead outside count as missing (kErrNotFound).
    OSStatus GetResource(const TCFString& name, const TCFString& subfolder, TFSSpec& out) const;
    /// The text of a key in a table; empty when missing. The language is the user's, chosen once.
    TCFString GetText(const TCFString& key, const TCFString& table) const;
    /// An entry point of the bundle's code by its exact name; null when it is missing, and then tried again
    /// next time.
    void* GetFunctionPointerForName(const char* name) const;

private:
    TFSSpec folder_;
};

std::shared_ptr<CBundle> CreateBundleForImageContainingAddress(const void* address);
TCFString CopyLocalizedStringFromBundle(const TCFString& key, const TCFString& table = "Localizable",
                                        const CBundle* bundle = nullptr);
OSStatus GetBundleResourceFSSpec(const TCFString& name, const TCFString& subfolder, TFSSpec& out);
TCFString GetApplicationName();
/// The name of the desktop file and of the service on the session bus.
constexpr const char* kApplicationID = "com.ostrev.Kavel";
int32_t GetBuildNumber();
const char* GetBundleVersionCString();  // null when absent; valid for the life of the process

int GetSystemVersion();  // major * 1,000,000 + minor * 1,000 + maintenance level of the features offered
bool IsSystem10_5OrLater();
bool IsSystem10_6OrLater();
bool IsSystem10_7OrLater();
bool IsQuickTimeMPEG2PlaybackAvailable();

struct CPUInfo {
    enum Feature : uint32_t {
        kSSE2 = 4,
        kSSE3 = 8,
        kSSSE3 = 0x10,
        kSSE41 = 0x20,
        kSSE42 = 0x40,
        kSSE4A = 0x80,
        k64Bit = 0x200,
        kTwoProcessors = 0x400,
        kFourProcessors = 0x800,
    };
    int processors;  // that this process may use, at least 1
    uint32_t features;
};
const CPUInfo& GetCPUInfo();  // filled on first use, never changed afterwards
void InitCPUInfo();
bool IsVectorUnitAvailable();
bool Is64BitCapableCPU(bool x86_64Only);

struct EncoderUSBDevice {
    int32_t generation;
    uint16_t vendorID, productID;
};
struct EncoderUSBModel {
    EncoderUSBDevice device;
    bool flagged;       // other than the first model of its generation
    bool firmwareMode;  // one of the ids of the firmware-update mode
};
/// The maker's models. Nobody has handed over the ids, so the table is empty; tests pass their own.
std::span<const EncoderUSBModel> GetEncoderUSBModels();
std::vector<EncoderUSBDevice> FindEncoderUSBDevices(
    int32_t generation = 0, std::span<const EncoderUSBModel> models = GetEncoderUSBModels());
int32_t GetFirstEncoderDeviceKind();
bool IsEncoderDeviceModel(int32_t generation, uint16_t vendorID, uint16_t productID, bool* flagged = nullptr,
                          std::span<const EncoderUSBModel> models = GetEncoderUSBModels());
bool IsFirmwareModeDevice(uint16_t vendorID, uint16_t productID,
                          std::span<const EncoderUSBModel> models = GetEncoderUSBModels());
