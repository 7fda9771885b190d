#include "app/shell/KavelScripting.h"

#include "app/mainwindow/KavelMainWindow.h"
#include "app/services/Devices.h"
#include "core/AppPreferences.h"
#include "core/Errors.h"
#include "core/files/UnseenLocation.h"
#include "media/sources/SourceNames.h"
#include "platform/base/FileCalls.h"
#include "platform/ui/Application.h"
#include "ui/core/Utilities.h"

#include <chrono>
#include <map>

using platform::PropertyArray;
using platform::PropertyValue;

namespace {

OSType encoder = kThoroughEncoder;  // for the runs that scripts start

const std::string& Text(const PropertyValue& argument) {
    return *argument.As<std::string>();
}

/// None for a code or name that no preset has. An empty text means that none was given.
std::optional<int32_t> FindPreset(const std::string& text, const TCFString& customName) {
    if (text.empty() || (text == "Cust" && customName.IsEmpty())) return kFallbackPreset;
    if (text == "Cust") {
        const int32_t number = FindCustomPresetByName(customName);
        return number > 0 && IsCustomPresetNumber(number) ? std::optional(number) : std::nullopt;
    }
    if (text.size() != 4) return std::nullopt;
    const auto code = int32_t(FourCC({text[0], text[1], text[2], text[3], 0}));
    return IsEncoderPresetCode(code) ? std::optional(code) : std::nullopt;
}

OSStatus AddFile(KavelMainWindow& window, const PropertyArray& arguments) {
    if (!window.IsFreeForRequests()) return kErrBusy;
    const TFSSpec file(Text(arguments[0])), output(Text(arguments[1]));
    const std::optional<int32_t> preset = FindPreset(Text(arguments[2]), Text(arguments[3]));
    const bool hasOutput = !Text(arguments[1]).empty();
    if (!file.IsValid() || !preset) return kErrBadParameter;
    // A folder that isn't there would pass for the result's name.
    const bool isPlace = output.Exists() || IsMovieFileName(output);
    if (hasOutput && !(isPlace && output.IsWritable())) return kErrBadParameter;
    const int firstRow = window.GetItemCount() + 1;
    const OSStatus status = window.AddFiles({file}, -1, false);
    for (int row = firstRow; row <= window.GetItemCount(); ++row) {
        window.SetItemPreset(row, *preset);
        if (hasOutput) window.SetItemOutput(row, output, *arguments[4].As<bool>());
    }
    return status;
}

/// A dead disk of the film or of its folder would hold the call, and callers give up after 25 s.
std::function<void()> WaitForDisks(const PropertyArray& arguments) {
    using Clock = std::chrono::steady_clock;
    constexpr auto kPatience = std::chrono::seconds(20);
    std::map<std::string, std::function<void()>> questions;  // by the disks that they are for
    const auto ask = [&](const std::string& path, void (*question)(const TFSSpec&)) {
        const TFSSpec place = LocateUnseen(path);
        const std::string disk = platform::FindOtherDisk(place.GetPOSIXPath());
        if (!disk.empty()) questions[disk] = [place, question] { question(place); };
    };
    // What AddFile will ask first: the disk has the answer ready then.
    ask(Text(arguments[0]), [](const TFSSpec& film) {
        TFSSpec folder;
        film.TryGetParentFSRef(folder);
    });
    ask(Text(arguments[1]), [](const TFSSpec& folder) { folder.IsWritable(); });
    if (questions.empty()) return {};
    return [questions, end = Clock::now() + kPatience] {
        for (const auto& [disk, question] : questions)
            platform::DoOnOtherDisk(
                disk, question,
                std::chrono::duration_cast<platform::PatientThread::Patience>(end - Clock::now()));
    };
}

OSStatus ClearList(KavelMainWindow& window, const PropertyArray&) {
    if (window.GetItemCount() == 0) return noErr;
    if (!window.IsFreeForRequests()) return kErrBusy;
    window.ClearList(0);
    return noErr;
}

OSStatus StartEncoding(KavelMainWindow& window, const PropertyArray& arguments) {
    if (!window.IsFreeForRequests()) return kErrBusy;
    if (window.GetItemCount() == 0) return kErrNoSuchObject;
    SetEncoderChoice(encoder);
    window.StartEncoding(!*arguments[0].As<bool>(), false);
    return noErr;
}

OSStatus StopEncoding(KavelMainWindow& window, const PropertyArray&) {
    if (!window.IsEncoding()) return kErrNoSuchObject;
    window.StopEncoding();
    return noErr;
}

OSStatus SetEncoder(const PropertyArray& arguments) {
    const std::string& name = Text(arguments[0]);
    if (name == "HW" || name == "QT" || name == "MC") encoder = FourCC({'T', 'c', name[0], name[1], 0});
    const KavelMainWindow* const window = KavelMainWindow::Get();
    if (window && window->IsEncoding() && !window->IsRunByPerson()) SetEncoderChoice(encoder);
    return noErr;
}

OSStatus Activate(const PropertyArray& arguments) {
    platform::TakeActivation(Text(arguments[0]));
    return noErr;
}

PropertyValue GetVersion() {
    return TCFString::Format("%s (%d)", GetBundleVersionCString(), GetBuildNumber()).GetUTF8CString();
}

}  // namespace

KavelScripting::KavelScripting(KavelApp& application)
    : application_(application), service_(kApplicationID, ListMethods(), ListProperties()) {
    commandHandler_.InstallForEventType(platform::GetApplicationEventTarget(), kEventCommandProcess);
}

std::vector<platform::Service::Method> KavelScripting::ListMethods() {
    return {
        {"AddFile",
         {{"file", "s"}, {"folder", "s"}, {"preset", "s"}, {"customName", "s"}, {"replace", "b"}},
         WithWindow(AddFile),
         WaitForDisks},
        {"ClearList", {}, WithWindow(ClearList)},
        {"SetEncoder", {{"name", "s"}}, SetEncoder},
        {"StartEncoding", {{"noErrorDialogs", "b"}}, WithWindow(StartEncoding)},
        {"StopEncoding", {}, WithWindow(StopEncoding)},
        {"Quit", {}, [this](const Arguments&) { return Quit(); }},
        {"Activate", {{"token", "s"}}, Activate},
        {"OpenDocuments",
         {{"files", "as"}},
         [this](const Arguments& arguments) { return OpenDocuments(arguments); }},
    };
}

std::vector<platform::Service::Property> KavelScripting::ListProperties() {
    return {
        {"BuildNumber", "i", [] { return PropertyValue(GetBuildNumber()); }},
        {"LastError", "i",
         WithWindow([](const KavelMainWindow& window) { return PropertyValue(window.GetLastError()); })},
        {"IsEncoding", "b",
         WithWindow([](const KavelMainWindow& window) { return PropertyValue(window.IsEncoding()); })},
        {"HasEncoder", "b",
         [] { return PropertyValue(GetEncoderDeviceCount() > 0 || encoder != kHardwareEncoder); }},
        {"Version", "s", GetVersion},
    };
}

/// A script may be quicker than the application's own start.
KavelMainWindow* KavelScripting::GetWindow() {
    if (TApplicationPlus::GetApplication() && IsEULAAcceptedForCurrentBuild()) application_.FinishStartup();
    return application_.GetMainWindow();
}

std::function<int32_t(const PropertyArray&)> KavelScripting::WithWindow(WindowMethod method) {
    return [this, method](const Arguments& arguments) {
        OSStatus status = kErrEventNotHandled;
        const OSStatus thrown = CatchStatus("script", [&] {
            if (KavelMainWindow* const window = GetWindow()) status = method(*window, arguments);
        });
        return thrown == noErr ? status : kErrBadParameter;
    };
}

std::function<PropertyValue()> KavelScripting::WithWindow(WindowProperty property) {
    return [this, property] { return GetWindow() ? property(*GetWindow()) : PropertyValue(); };
}

OSStatus KavelScripting::OpenDocuments(const Arguments& arguments) {
    std::vector<TFSSpec> documents;
    for (const PropertyValue& file : *arguments[0].As<PropertyArray>()) {
        if (!documents.emplace_back(LocateUnseen(Text(file))).IsValid()) return kErrBadParameter;
    }
    application_.OpenDocuments(documents);
    if (KavelMainWindow* const window = application_.GetMainWindow()) window->Select();
    return noErr;
}

OSStatus KavelScripting::Quit() {
    const KavelMainWindow* const window = application_.GetMainWindow();
    // Only about a run of their own is the person asked. What they are typing or have cut would be lost.
    if (window && (IsCocoaModalWindowUp() || window->IsEditingRow() ||
                   (window->IsEncoding() ? !window->IsRunByPerson() : window->WouldQuittingLoseEdits())))
        return kErrBusy;
    return application_.Quit();
}

OSStatus KavelScripting::HandleCommand(TCarbonEvent& event) {
    const OSType command = event.Get(kParamCommand).commandID;
    if (command == kCommandRunStateChanged || command == kCommandDevicesChanged) service_.NotifyChanges();
    return kErrNotHandled;
}

bool KavelScripting::HandOver(const std::vector<TFSSpec>& documents) const {
    if (service_.GetState() != platform::Service::State::kTaken) return false;
    platform::Service::Call(kApplicationID, "Activate", {PropertyValue(platform::GetActivationToken())});
    // As URLs, since the bus takes no names that aren't UTF-8.
    PropertyArray files;
    for (const TFSSpec& document : documents) files.push_back(TCFURL(document).GetText());
    if (platform::Service::Call(kApplicationID, "OpenDocuments", {PropertyValue(files)}) != noErr)
        return false;
    platform::EndLaunchWithoutWindow();
    return true;
}
