// The window with the settings of an upload to the video-sharing service, and the person's accounts there.
#pragma once

#include "Lib/YouTube/YouTubeAccounts.h"
#include "Lib/YouTube/YouTubeService.h"
#include "app/shell/OVCarbonSafeWindow.h"
#include "app/upload/YouTubeLayout.h"
#include "core/text/TCFString.h"

/// What the person has confirmed; none when they cancel, or have been told that the service isn't set up.
std::optional<YouTubeParameters> RunYouTubeSettingsWindow(const YouTubeParameters& parameters);

class YouTubeController : public OVCarbonSafeWindow {
public:
    explicit YouTubeController(const YouTubeParameters& parameters);
    std::optional<YouTubeParameters> ShowWindow();

    bool GetMakeVideoPrivate() const { return Find(ids::kPrivateBox).GetValue() != 0; }
    /// A private film goes into no playlist.
    void SetMakeVideoPrivate(bool isPrivate);
    // The layout has no box for these two, and the service isn't told of them.
    bool showsPlaylistCheckBox = false, addsVideoToPlaylist = false;

private:
    enum Tab { kSettingsTab, kNewAccountTab };

    bool ProcessCommand(const HICommand& command, TCarbonEvent&) override;
    void Close() override { GetWindow().QuitModalLoop(); }

    void SelectTab(Tab tab);
    void ReadCategoriesOfLayout();
    void ShowCategories(const std::vector<YouTubeCategory>& categories);
    const TCFString& GetChosenCategory() const {
        return categories_[size_t(Find(ids::kCategoryPopup).GetValue() - 1)].term;
    }
    void Confirm();

    void UpdateYouTubeAccountsUI(const TCFString& selectedName);
    void AddNewAccount();
    void UpdateAddButton();
    void DoAddAccount();
    void AccountWasChecked(const YouTubeAccountAuthentication::Outcome& outcome);
    void RemoveAccount();

    YouTubeParameters parameters_;
    bool isConfirmed_ = false;
    std::vector<YouTubeAccount> accounts_;  // in the order of their popup
    std::vector<YouTubeCategory> categories_;
    std::unique_ptr<BackgroundTransfer> categoryFetcher_;
    YouTubeAccountAuthentication authentication_;
    std::unique_ptr<TWindow> verifySheet_;  // closing it gives the check up
};
