// The window with the settings of an upload to the video-sharing service, and the person's accounts there.
#pragma once

#include "Lib/YouTube/YouTubeAccounts.h"
#include "Lib/YouTube/YouTubeService.h"
#include "app/shell/OVCarbonSafeWindow.h"

/// What the person has confirmed; none when they cancel.
std::optional<YouTubeParameters> RunYouTubeSettingsWindow(const YouTubeParameters& parameters);

class YouTubeController : public OVCarbonSafeWindow {
public:
    explicit YouTubeController(const YouTubeParameters& parameters);
    std::optional<YouTubeParameters> ShowWindow();

private:
    enum Tab { kSettingsTab, kNewAccountTab };

    bool ProcessCommand(const HICommand& command, TCarbonEvent&) override;
    void Close() override { GetWindow().QuitModalLoop(); }

    void SelectTab(Tab tab);
    void ReadCategoriesOfLayout();
    void ShowCategories(const std::vector<YouTubeCategory>& categories);
    const TCFString& GetChosenCategory() const {
        return categories_[size_t(Find("Catg").GetValue() - 1)].term;
    }
    void Confirm();

    void UpdateYouTubeAccountsUI(const TCFString& selectedName);
    void AddNewAccount();
    void UpdateAddButton();
    void DoAddAccount();
    void AccountWasChecked(const YouTubeAccountAuthentication::Outcome& outcome);
    void RemoveAccount();
    /// The window takes no input while the keyring is asked.
    template <class Function>
    auto AskKeyring(Function function);

    YouTubeParameters parameters_;
    bool isConfirmed_ = false;
    std::vector<YouTubeAccount> accounts_;  // in the order of their popup
    std::vector<YouTubeCategory> categories_;
    std::unique_ptr<BackgroundTransfer> categoryFetcher_;
    YouTubeAccountAuthentication authentication_;
    std::unique_ptr<TWindow> verifySheet_;
};
