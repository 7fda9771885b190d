#include "encoder/dialogs/CustomPresetDialog.h"

#include "Lib/YouTube/FTPClient.h"
#include "core/Texts.h"
#include "core/text/Trimmed.h"
#include "encoder/dialogs/PresetPopup.h"
#include "encoder/presets/PresetStore.h"
#include "encoder/presets/Presets.h"
#include "import/FormatNames.h"
#include "ui/attachments/TextFilters.h"
#include "ui/core/Utilities.h"
#include "ui/services/PasswordAlerts.h"
#include "ui/services/StandardAlerts.h"

#include <algorithm>
#include <cmath>
#include <regex>

namespace {

enum DestinationItem { kNowhere = 1, kOwnServer, kMediaSharing };
constexpr int32_t kDefaultFTPPort = 21, kMaxNameLength = 60;

TCFString DescribeAspect(double heightByWidth) {
    for (const int height : {1, 2, 3, 9}) {
        const double width = height / heightByWidth;
        if (std::abs(width - std::round(width)) < 1e-6) return TCFString::Format("%.0f:%d", width, height);
    }
    return TCFString::Format("%.2f:1", 1 / heightByWidth);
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

/// "FTP://example.com/" is "example.com". Empty for what is more than a server's name or number.
TCFString ReadServerName(const TCFString& typed) {
    static const std::regex pattern(R"((?:ftp://)?([^\s/:@\[\]]+|\[[0-9a-f:.]+\])/?)", std::regex::icase);
    constexpr size_t kMaxLength = 1000;
    const std::string text = Trimmed(typed).GetUTF8CString();
    std::smatch match;
    return text.size() <= kMaxLength && std::regex_match(text, match, pattern) ? match.str(1) : "";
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
    frameRate_ = {Field("FRat"), {0, 60, 50, 30, 25, 24, 15}, CopyFrameRateLabel};
    profile_ = {Field("Prfl"), {66, 77, 100}, DescribeNumber};
    audioBitRate_ = {Field("ARat"), {64, 96, 128, 160, 192, 256, 320}, DescribeBitRate};
    subtitles_ = {Field("Subt"), {0, 1, -1}, DescribeNumber};
    for (const CHIView& field : {Field("PicW"), Field("PicH"), Field("VRat"), Field("Port")})
        Attach<HIViewTextChangeAttachment>(field, FourCC("Numb"), false, true);  // digits only
    AppendPresetItems(Field("Base"), GetBuiltInPresets());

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
    // The encoder needs even sizes, and would round up past the limit.
    params.width = Field("PicW").GetValue() / 2 * 2;
    params.height = Field("PicH").GetValue() / 2 * 2;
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
    const bool isMediaSharing = destination.kind == kMediaSharingDestination;
    if (!isMediaSharing && GetMediaSharingFTPAddress().IsEmpty())
        Field("Dest").GetMenuRef().DeleteItems(kMediaSharing);
    Field("Dest").SetValue(destination.host.IsEmpty() ? kNowhere
                           : isMediaSharing           ? kMediaSharing
                                                      : kOwnServer);
    Field("Host").SetText(destination.host);
    Field("Port").SetValue(destination.port ? destination.port : kDefaultFTPPort);
    Field("Fold").SetText(destination.folder);
    Field("User").SetText(destination.user);
    EnableServerFields();
    if (destination.host.IsEmpty()) return;
    originalAccount_ = GetFTPAccount(destination);
    originalPassword_ = AskKeyring(
        GetWindow(), [this] { return CopyFTPPassword(originalAccount_.server, originalAccount_.user); });
    Field("Pass").SetText(originalPassword_);
}

void CustomPresetDialog::EnableServerFields() {
    Field("Serv").SetEnabled(Field("Dest").GetValue() != kNowhere);
}

KavelUploadDestination CustomPresetDialog::ReadDestination() const {
    const TCFString host = ReadServerName(Field("Host").GetText());
    return {.name = host,
            .host = host,
            .user = Trimmed(Field("User").GetText()),
            .port = Field("Port").GetValue(),
            .kind = Field("Dest").GetValue() == kMediaSharing ? kMediaSharingDestination : 0,
            .folder = Field("Fold").GetText()};
}

bool CustomPresetDialog::SavePassword(bool changesOriginal) {
    if (Field("Dest").GetValue() == kNowhere) return true;
    const FTPAccount account = GetFTPAccount(ReadDestination());
    const TCFString password = Field("Pass").GetText();
    const bool isOriginalAccount = account == originalAccount_;
    if (account.user.IsEmpty() || (isOriginalAccount && password == originalPassword_)) return true;
    if (!password.IsEmpty())
        return KeepPassword(GetWindow(),
                            [&] { return StoreFTPPassword(account.server, account.user, password); });
    if (isOriginalAccount && changesOriginal)
        AskKeyring(GetWindow(), [&] { return DeleteFTPPassword(account.server, account.user); });
    return true;
}

int32_t CustomPresetDialog::SaveDestination(bool changesOriginal) {
    const int32_t replacedID = changesOriginal ? original_.params.uploadDestinationID : 0;
    if (Field("Dest").GetValue() != kNowhere) return StoreDestination(ReadDestination(), replacedID);
    RemoveDestination(replacedID);
    return 0;
}

/// Presets that sign in with the same account share its password.
void CustomPresetDialog::ForgetUnusedPassword() {
    const auto signsInWithIt = [this](const KavelSettings& preset) {
        return GetFTPAccount(GetDestination(preset.params.uploadDestinationID)) == originalAccount_;
    };
    if (originalAccount_.user.IsEmpty() || std::ranges::any_of(GetCustomPresets(), signsInWithIt)) return;
    AskKeyring(GetWindow(),
               [this] { return DeleteFTPPassword(originalAccount_.server, originalAccount_.user); });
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
    if (name.GetLength() > kMaxNameLength)
        return refuse(Field("Name"), GetText(texts::kTextTooLong, DescribeNumber(kMaxNameLength)));
    if (!IsNameFree(name)) return refuse(Field("Name"), GetText(texts::kFormatNameTaken, name));
    if (!isInRange(Field("PicW"), 16, 8192) || !isInRange(Field("PicH"), 16, 8192) ||
        !isInRange(Field("VRat"), 50, 200000))
        return false;
    if (Field("Dest").GetValue() == kNowhere) return true;
    if (ReadDestination().host.IsEmpty()) return refuse(Field("Host"), GetText(texts::kFormatNeedsServer));
    return isInRange(Field("Port"), 1, 65535);
}

void CustomPresetDialog::Save() {
    const TCFString name = Trimmed(Field("Name").GetText());
    const bool changesOriginal = FindCustomPreset(name) != 0;
    if (!SavePassword(changesOriginal)) return Field("Pass").SetFocus();
    KavelParams params = ReadParams();
    params.uploadDestinationID = SaveDestination(changesOriginal);
    result_ = StoreCustomPreset(name, params);
    ForgetUnusedPassword();
    Close();
}

void CustomPresetDialog::Remove() {
    const int answer = RunStandardAlertWithButtons(
        {.message = GetText(texts::kRemoveFormatQuestion, original_.name),
         .explanation = isUsedByOtherRows_ ? GetText(texts::kRemoveFormatInUse) : "",
         .okTitle = GetText(texts::kRemoveFormat),
         .cancelTitle = "",
         .defaultButton = 2,
         .parent = GetWindowRef()});
    if (answer != 1) return;
    RemoveDestination(original_.params.uploadDestinationID);
    RemoveCustomPreset(original_.code);
    ForgetUnusedPassword();
    result_ = FindBuiltInPreset(original_.params.baseCode);
    Close();
}
