#include "encoder/dialogs/CustomPresetDialog.h"

#include "Lib/YouTube/FTPClient.h"
#include "contract/FTPAccount.h"
#include "core/Texts.h"
#include "core/threads/BackgroundWork.h"
#include "encoder/dialogs/PresetPopup.h"
#include "encoder/presets/PresetStore.h"
#include "encoder/presets/Presets.h"
#include "ui/attachments/TextFilters.h"
#include "ui/core/Utilities.h"
#include "ui/services/PasswordAlerts.h"
#include "ui/services/StandardAlerts.h"

#include <algorithm>
#include <cmath>

namespace {

enum DestinationItem { kNowhere = 1, kOwnServer, kMediaSharing };
constexpr int32_t kDefaultFTPPort = 21;

TCFString DescribeAspect(double heightByWidth) {
    for (const int height : {1, 2, 3, 9}) {
        const double width = height / heightByWidth;
        if (std::abs(width - std::round(width)) < 1e-6) return TCFString::Format("%.0f:%d", width, height);
    }
    return TCFString::Format("%.2f:1", 1 / heightByWidth);
}

TCFString DescribeFrameRate(double rate) {
    return TCFString::Format("%g %@", rate, GetText(texts::kFramesPerSecond));
}

TCFString DescribeBitRate(double rate) {
    return TCFString::Format("%g kbit/s", rate);
}

TCFString DescribeNumber(double number) {
    return TCFString::Format("%g", number);
}

const KavelSettings& FindBuiltInPreset(int32_t code) {
    const auto preset = std::ranges::find(GetBuiltInPresets(), code, &KavelSettings::code);
    return preset != GetBuiltInPresets().end() ? *preset : GetStandardPreset();
}

bool IsCustom(const KavelSettings& settings) {
    return settings.params.presetKind == kCustomPreset;
}

TCFString Trimmed(const TCFString& text) {
    const size_t first = text.GetUTF16().find_first_not_of(u' '),
                 last = text.GetUTF16().find_last_not_of(u' ');
    return first == std::u16string::npos ? TCFString()
                                         : text.SubString(int32_t(first), int32_t(last - first + 1));
}

}  // namespace

void CustomPresetDialog::NumberPopup::Show(double number) {
    if (std::ranges::find(numbers, number) == numbers.end()) numbers.push_back(number);
    platform::Menu& menu = view.GetMenuRef();
    while (size_t(menu.CountItems()) < numbers.size())
        menu.AppendItem({.text = describe(numbers[size_t(menu.CountItems())]).GetUTF8CString()});
    view.SetValue(int32_t(std::ranges::find(numbers, number) - numbers.begin()) + 1);
}

CustomPresetDialog::CustomPresetDialog(WindowRef owner, const KavelSettings& settings, bool isUsedByOtherRows)
    : original_(settings), isUsedByOtherRows_(isUsedByOtherRows) {
    AttachWindowRef(CreateWindowFromNibCached("CustomFormat", "CustomFormat"));
    GetWindow().SetParent(owner);
    FinishCreate();
    aspect_ = {Field("Aspc"), {0, 9.0 / 16, 3.0 / 4, 2.0 / 3, 1}, DescribeAspect};
    frameRate_ = {Field("FRat"), {0, 60, 50, 30, 25, 24, 15}, DescribeFrameRate};
    profile_ = {Field("Prfl"), {66, 77, 100}, DescribeNumber};
    audioBitRate_ = {Field("ARat"), {64, 96, 128, 160, 192, 256, 320}, DescribeBitRate};
    subtitles_ = {Field("Subt"), {0, 1, -1}, DescribeNumber};
    for (const CHIView& field : {Field("PicW"), Field("PicH"), Field("VRat"), Field("Port")})
        Attach<CEditTextFilterAttachment>(field, std::make_unique<CIntegerEditTextFilter>());
    AppendPresetItems(Field("Base"), GetBuiltInPresets());
    if (GetMediaSharingFTPAddress().IsEmpty()) Field("Dest").GetMenuRef().DeleteItems(kMediaSharing);

    if (IsCustom(original_)) Field("Name").SetText(original_.name);
    Field("Remv").SetEnabled(IsCustom(original_));
    ShowParams(original_.params);
}

std::optional<KavelSettings> CustomPresetDialog::Run() {
    const StModalWindow modal;
    ShowDestination();
    GetWindow().RunModalLoop();
    Hide();
    return result_;
}

bool CustomPresetDialog::ProcessCommand(const HICommand& command, TCarbonEvent&) {
    switch (command.commandID) {
        case FourCC("Base"):
            ShowParams(FindBuiltInPreset(GetShownPreset(Field("Base"))).params);
            return true;
        case FourCC("Dest"):
            EnableServerFields();
            return true;
        case FourCC("Save"):
            if (Validate()) Save();
            return true;
        case FourCC("Remv"):
            Remove();
            return true;
        case FourCC("Cncl"):
            Close();
            return true;
    }
    return false;
}

void CustomPresetDialog::ShowParams(const KavelParams& params) {
    ShowPreset(Field("Base"), FindBuiltInPreset(params.baseCode).code);
    Field("PicW").SetValue(params.width);
    Field("PicH").SetValue(params.height);
    Field("VRat").SetValue(params.videoBitRate);
    Field("Surr").SetValue(params.surroundTrack != -1);
    aspect_.Show(params.aspectRatio);
    frameRate_.Show(params.frameRate);
    profile_.Show(params.profile);
    audioBitRate_.Show(params.audioBitRate);
    subtitles_.Show(params.subtitleTrack);
}

KavelParams CustomPresetDialog::ReadParams() const {
    const KavelParams& base = FindBuiltInPreset(GetShownPreset(Field("Base"))).params;
    KavelParams params = base;
    params.width = Field("PicW").GetValue();
    params.height = Field("PicH").GetValue();
    params.videoBitRate = Field("VRat").GetValue();
    params.videoBuffer = int32_t(int64_t(base.videoBuffer) * params.videoBitRate / base.videoBitRate);
    params.surroundTrack = Field("Surr").GetValue() ? 1 : -1;
    params.aspectRatio = aspect_.Get();
    params.frameRate = frameRate_.Get();
    params.profile = int32_t(profile_.Get());
    params.audioBitRate = int32_t(audioBitRate_.Get());
    params.subtitleTrack = int32_t(subtitles_.Get());
    return params;
}

void CustomPresetDialog::ShowDestination() {
    const KavelUploadDestination destination = GetDestination(original_.params.uploadDestinationID);
    Field("Host").SetText(destination.host);
    Field("Port").SetValue(destination.port ? destination.port : kDefaultFTPPort);
    Field("Fold").SetText(destination.folder);
    Field("User").SetText(destination.user);
    if (!destination.host.IsEmpty()) {
        const FTPAccount account = GetFTPAccount(destination);
        Field("Pass").SetText(RunInBackground([&] { return CopyFTPPassword(account.server, account.user); }));
        Field("Dest").SetValue(destination.kind == kMediaSharingDestination ? kMediaSharing : kOwnServer);
    }
    EnableServerFields();
}

void CustomPresetDialog::EnableServerFields() {
    Field("Serv").SetEnabled(Field("Dest").GetValue() != kNowhere);
}

int32_t CustomPresetDialog::SaveDestination(int32_t replacedID) {
    if (Field("Dest").GetValue() == kNowhere) {
        RemoveDestination(replacedID);
        return 0;
    }
    const KavelUploadDestination destination{
        .name = Trimmed(Field("Host").GetText()),
        .host = Trimmed(Field("Host").GetText()),
        .user = Field("User").GetText(),
        .port = Field("Port").GetValue(),
        .kind = Field("Dest").GetValue() == kMediaSharing ? kMediaSharingDestination : 0,
        .folder = Field("Fold").GetText()};
    const FTPAccount account = GetFTPAccount(destination);
    if (const TCFString password = Field("Pass").GetText(); !password.IsEmpty())
        ReportPasswordStore(
            RunInBackground([&] { return StoreFTPPassword(account.server, account.user, password); }));
    return StoreDestination(destination, replacedID);
}

bool CustomPresetDialog::IsNameFree(const TCFString& name) const {
    return std::ranges::none_of(GetAllPresets(), [&](const KavelSettings& preset) {
        return preset.name.Compare(name, TCFString::kIgnoreCase) == 0 &&
               !(IsCustom(preset) && preset.code == original_.code);
    });
}

bool CustomPresetDialog::Validate() {
    const auto refuse = [&](const CHIView& field, const TCFString& why) {
        RunStandardAlert(kAlertInformation, GetText(texts::kFormatIncomplete), why, false, GetWindowRef());
        field.SetFocus();
        field.SelectAllText();
        return false;
    };
    const auto isInRange = [&](const CHIView& field, int minimum, int maximum) {
        const int64_t number = field.GetText().ToLongLong();
        return (number >= minimum && number <= maximum) ||
               refuse(field,
                      GetText(texts::kNumberOutOfRange, DescribeNumber(minimum), DescribeNumber(maximum)));
    };
    const TCFString name = Trimmed(Field("Name").GetText());
    if (name.IsEmpty()) return refuse(Field("Name"), GetText(texts::kFormatNeedsName));
    if (!IsNameFree(name)) return refuse(Field("Name"), GetText(texts::kFormatNameTaken, name));
    if (!isInRange(Field("PicW"), 16, 8192) || !isInRange(Field("PicH"), 16, 8192) ||
        !isInRange(Field("VRat"), 50, 200000))
        return false;
    if (Field("Dest").GetValue() == kNowhere) return true;
    if (Trimmed(Field("Host").GetText()).IsEmpty())
        return refuse(Field("Host"), GetText(texts::kFormatNeedsServer));
    return isInRange(Field("Port"), 1, 65535);
}

void CustomPresetDialog::Save() {
    GetWindow().GetContentView().SetEnabled(false);  // the keyring may take its time
    const TCFString name = Trimmed(Field("Name").GetText());
    KavelParams params = ReadParams();
    params.uploadDestinationID =
        SaveDestination(FindCustomPreset(name) ? original_.params.uploadDestinationID : 0);
    result_ = StoreCustomPreset(name, params);
    Close();
}

void CustomPresetDialog::Remove() {
    const int answer = RunStandardAlertWithButtons(
        {.message = GetText(texts::kRemoveFormatQuestion, original_.name),
         .explanation = isUsedByOtherRows_ ? GetText(texts::kRemoveFormatInUse) : "",
         .okTitle = GetText(texts::kRemoveFormat),
         .cancelTitle = "",
         .parent = GetWindowRef()});
    if (answer != 1) return;
    RemoveDestination(original_.params.uploadDestinationID);
    RemoveCustomPreset(original_.code);
    result_ = FindBuiltInPreset(original_.params.baseCode);
    Close();
}
