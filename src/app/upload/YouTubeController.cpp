#include "app/upload/YouTubeController.h"

#include "app/services/SupportLinks.h"
#include "app/upload/YouTubeLayout.h"
#include "core/AppPreferences.h"
#include "core/Texts.h"
#include "ui/attachments/TextFilters.h"
#include "ui/core/Utilities.h"
#include "ui/services/PasswordAlerts.h"
#include "ui/services/StandardAlerts.h"

#include <sstream>

namespace {

/// Keeps a field to what the service takes: no angle brackets, and no more than so many characters.
class YouTubeTextFormatter : public HIViewAttachment {
public:
    YouTubeTextFormatter(const CHIView& field, int32_t maxLength)
        : HIViewAttachment(field, FourCC("YTtf")), maxLength_(maxLength) {
        AddEventType(kEventTextShouldChange);
    }

private:
    OSStatus HandleEvent(TCarbonEvent& event) override {
        const TCFString text = event.Get(kParamProposedText);
        return SanitizeUploadText(text, maxLength_) == text ? kErrNotHandled : kErrCancelled;
    }

    int32_t maxLength_;
};

/// "NoLinkedYouTubeAccount" becomes "No Linked YouTube Account".
TCFString SpaceOutErrorCode(const TCFString& code) {
    if (code.Find(" ").location >= 0) return code;  // a sentence already
    std::string spaced;
    for (const char c : code.GetUTF8CString()) {
        if (c >= 'A' && c <= 'Z' && !spaced.empty()) spaced += ' ';
        spaced += c;
    }
    return TCFString(spaced).FindAndReplace("You Tube", "YouTube");
}

TextID ExplainLoginError(const TCFString& code) {
    if (code == "AccountMigrated") return texts::kAccountMigrated;
    return code == "NoLinkedYouTubeAccount" ? texts::kAccountWithoutChannel : texts::kCheckAccount;
}

void FocusAndSelect(const CHIView& field) {
    field.SetFocus();
    field.SelectAllText();
}

/// False, after telling the person, when the preferences don't name that server.
bool RequireHost(const char* key) {
    if (!GetAppPreferenceText(key).empty()) return true;
    ShowAddressNotSetUpAlert(key);
    return false;
}

class VerifyAccountSheet : public OVCarbonSafeWindow {
public:
    VerifyAccountSheet(WindowRef parent, YouTubeAccountAuthentication& check) : check_(check) {
        Create("VerifyAccount", "YouTube");
        GetWindow().SetParent(parent);
    }

private:
    void Close() override {
        check_.Cancel();
        Hide();
    }

    YouTubeAccountAuthentication& check_;
};

}  // namespace

std::optional<YouTubeParameters> RunYouTubeSettingsWindow(const YouTubeParameters& parameters) {
    if (!RequireHost(kYouTubeUploadHostKey)) return std::nullopt;
    const StModalWindow modal;
    return YouTubeController(parameters).ShowWindow();
}

YouTubeController::YouTubeController(const YouTubeParameters& parameters) : parameters_(parameters) {
    Create("YouTube", "YouTube");
    const auto setUp = [](const CHIView& field, const TCFString& text, TextID standIn, int32_t maxLength) {
        field.SetText(SanitizeUploadText(text.IsEmpty() ? GetText(standIn) : text, maxLength));
        Attach<YouTubeTextFormatter>(field, maxLength);
    };
    setUp(Find(ids::kUploadTitle), parameters.title, texts::kDefaultUploadTitle, kMaxUploadTitleLength);
    setUp(Find(ids::kUploadDescription), parameters.description, texts::kDefaultUploadDescription,
          kMaxUploadDescriptionLength);
    setUp(Find(ids::kUploadKeywords), parameters.keywords, texts::kDefaultUploadKeywords,
          kMaxUploadKeywordsLength);
    SetMakeVideoPrivate(parameters.isPrivate);
    for (const CHIView& field : {Find(ids::kUserName), Find(ids::kPassword)})
        Attach<HIViewTextChangeAttachment>(field, ids::kTermsBox, false, false);

    const TCFString link = GetText(texts::kTermsLink), address = GetText(texts::kTermsAddress);
    const TCFString terms = GetText(texts::kTermsBeforeLink) + link + GetText(texts::kTermsBehindLink);
    Find(ids::kTermsBox, 1).SetText(terms);
    Find(ids::kTermsBox)->SetAccessibleName(terms.GetUTF8CString());
    if (!address.IsEmpty()) SetHyperlink(Find(ids::kTermsBox, 1), link, address);

    ReadCategoriesOfLayout();
    categoryFetcher_ = FetchStandardCategories([this](const std::vector<YouTubeCategory>& categories) {
        if (Find(ids::kCategoryPopup).GetValue() > 1) parameters_.category = GetChosenCategory();
        if (!categories.empty()) ShowCategories(categories);
    });
}

std::optional<YouTubeParameters> YouTubeController::ShowWindow() {
    accounts_ = AskKeyring(GetWindow(), CopyYouTubeAccountsFromKeychain);
    UpdateYouTubeAccountsUI(parameters_.accountName);
    if (accounts_.empty())
        AddNewAccount();
    else
        SelectTab(kSettingsTab);
    GetWindow().RunModalLoop();
    Hide();
    return isConfirmed_ ? std::optional(parameters_) : std::nullopt;
}

void YouTubeController::SetMakeVideoPrivate(bool isPrivate) {
    Find(ids::kPrivateBox).SetValue(isPrivate);
    if (isPrivate) addsVideoToPlaylist = false;
}

bool YouTubeController::ProcessCommand(const HICommand& command, TCarbonEvent&) {
    switch (command.commandID) {
        case ids::kUploadOKButton:
            Confirm();
            return true;
        case ids::kUploadCancelButton:
            Close();
            return true;
        case ids::kPrivateBox:
            SetMakeVideoPrivate(GetMakeVideoPrivate());
            return true;
        case ids::kNewAccountButton:
            AddNewAccount();
            return true;
        case ids::kRemoveAccountButton:
            RemoveAccount();
            return true;
        case ids::kTermsBox:
            UpdateAddButton();
            return true;
        case ids::kAddAccountButton:
            DoAddAccount();
            return true;
        case ids::kSignUpButton:
            if (RequireHost(kYouTubeWebHostKey)) OpenYouTubeSignUpPage();
            return true;
        case ids::kBackButton:
            accounts_.empty() ? Close() : SelectTab(kSettingsTab);
            return true;
    }
    return false;
}

void YouTubeController::SelectTab(Tab tab) {
    const bool isSettings = tab == kSettingsTab;
    Find(ids::kUploadTabs, kSettingsTab).SetVisible(isSettings);
    Find(ids::kUploadTabs, kNewAccountTab).SetVisible(!isSettings);
    SetHeight(Find(ids::kUploadTabs, tab).GetFrame().height, IsVisible());
    GetWindow().SetDefaultButton(
        (isSettings ? Find(ids::kUploadOKButton) : Find(ids::kAddAccountButton)).Get());
    GetWindow().SetCancelButton((isSettings ? Find(ids::kUploadCancelButton) : Find(ids::kBackButton)).Get());
    FocusAndSelect(isSettings ? Find(ids::kUploadTitle) : Find(ids::kUserName));
}

void YouTubeController::ReadCategoriesOfLayout() {
    const CHIView popup = Find(ids::kCategoryPopup);
    std::istringstream terms(popup->GetProperty(kCategoryTerms).value());
    std::vector<YouTubeCategory> categories;
    for (std::string term; terms >> term;)
        categories.push_back({term, popup.GetMenuRef().GetItem(int(categories.size()) + 1).text});
    ShowCategories(categories);
}

void YouTubeController::ShowCategories(const std::vector<YouTubeCategory>& categories) {
    categories_ = categories;
    const CHIView popup = Find(ids::kCategoryPopup);
    popup.GetMenuRef().DeleteItems();
    int selected = 1;
    for (const YouTubeCategory& category : categories_) {
        const int item = popup.GetMenuRef().AppendItem({.text = category.label.GetUTF8CString()});
        if (category.term == parameters_.category) selected = item;
    }
    popup.SetValue(selected);
}

void YouTubeController::Confirm() {
    const YouTubeAccount account = accounts_.at(size_t(Find(ids::kAccountPopup).GetValue() - 1));
    const TCFString title = Find(ids::kUploadTitle).GetText();
    parameters_ = {
        .accountName = account.userName,
        .linkedName = account.linkedName,
        .password = AskKeyring(GetWindow(), [&] { return GetYouTubeAccountPassword(account.userName); }),
        .category = GetChosenCategory(),
        .title = title.IsEmpty() ? GetText(texts::kDefaultUploadTitle) : title,
        .description = Find(ids::kUploadDescription).GetText(),
        .keywords = CleanUploadKeywords(Find(ids::kUploadKeywords).GetText()),
        .isPrivate = GetMakeVideoPrivate()};
    isConfirmed_ = true;
    Close();
}

// ---- Accounts ----

void YouTubeController::UpdateYouTubeAccountsUI(const TCFString& selectedName) {
    const CHIView popup = Find(ids::kAccountPopup);
    popup.GetMenuRef().DeleteItems();
    int selected = 1;
    for (const YouTubeAccount& account : accounts_) {
        const int item = popup.GetMenuRef().AppendItem({.text = account.userName.GetUTF8CString()});
        if (account.userName == selectedName) selected = item;
    }
    popup.SetValue(selected);
    for (const CHIView& view : {popup, Find(ids::kRemoveAccountButton), Find(ids::kUploadOKButton)})
        view.SetEnabled(!accounts_.empty());
}

void YouTubeController::AddNewAccount() {
    Find(ids::kUserName).SetText({});
    Find(ids::kPassword).SetText({});
    Find(ids::kTermsBox).SetValue(0);
    UpdateAddButton();
    SelectTab(kNewAccountTab);
}

void YouTubeController::UpdateAddButton() {
    Find(ids::kAddAccountButton)
        .SetEnabled(!Find(ids::kUserName).GetText().IsEmpty() && !Find(ids::kPassword).GetText().IsEmpty() &&
                    Find(ids::kTermsBox).GetValue() != 0);
}

void YouTubeController::DoAddAccount() {
    if (!RequireHost(kYouTubeLoginHostKey)) return;
    authentication_.CheckAccount(Find(ids::kUserName).GetText(), Find(ids::kPassword).GetText(),
                                 [this](const auto& outcome) { AccountWasChecked(outcome); });
    verifySheet_ = std::make_unique<VerifyAccountSheet>(GetWindowRef(), authentication_);
    verifySheet_->Show();
}

void YouTubeController::AccountWasChecked(const YouTubeAccountAuthentication::Outcome& outcome) {
    verifySheet_ = nullptr;
    if (!outcome.isAccepted) {
        // Whole sentences already say what to do.
        const bool isCode = outcome.error.Find(" ").length == 0;
        RunStandardAlertWithButtons({.message = SpaceOutErrorCode(outcome.error),
                                     .explanation = isCode ? GetText(ExplainLoginError(outcome.error)) : "",
                                     .okTitle = GetText(texts::kAccountOK),
                                     .parent = GetWindowRef()});
        return FocusAndSelect(Find(ids::kPassword));
    }
    const YouTubeAccount account{Find(ids::kUserName).GetText(), outcome.linkedName};
    const TCFString password = Find(ids::kPassword).GetText();
    if (!KeepPassword(GetWindow(), [&] { return AddYouTubeAccountToKeychain(account, password); }))
        return Find(ids::kPassword).SetFocus();
    std::erase_if(accounts_, [&](const YouTubeAccount& other) { return other.userName == account.userName; });
    accounts_.push_back(account);
    UpdateYouTubeAccountsUI(account.userName);
    SelectTab(kSettingsTab);
}

void YouTubeController::RemoveAccount() {
    const size_t index = size_t(Find(ids::kAccountPopup).GetValue() - 1);
    AskKeyring(GetWindow(),
               [name = accounts_.at(index).userName] { return DeleteYouTubeAccountFromKeychain(name); });
    accounts_.erase(accounts_.begin() + ptrdiff_t(index));
    UpdateYouTubeAccountsUI(index < accounts_.size() ? accounts_[index].userName : TCFString());
}
