// The inspector of one row: its source and tracks, and the title, description and cover of its result. Every
// change goes into the row's first item at once.
#pragma once

#include "app/shell/OVCarbonSafeWindow.h"
#include "conversion/items/KavelAssetGroup.h"
#include "core/text/TCFString.h"

class KavelInfoWindowOwner {
public:
    virtual void GroupSettingsChanged(KavelAssetGroup& group) = 0;

protected:
    ~KavelInfoWindowOwner() = default;
};

/// What the window's fields hold. A film has no episode and no numbers.
struct KavelInfoMetadata {
    bool isTVShow = false;
    TCFString showName = {}, episodeID = {};
    int32_t season = 0, episodeNumber = 0;
    TCFString description = {};
};

class KavelInfoWindow : public OVCarbonSafeWindow, private KavelAssetGroupClient {
public:
    explicit KavelInfoWindow(KavelInfoWindowOwner& owner);
    ~KavelInfoWindow() override { SetAssetGroup(nullptr); }

    /// The window hides for null, and when the row changes its members or goes.
    void SetAssetGroup(KavelAssetGroup* group);
    KavelAssetGroup* GetAssetGroup() const { return group_; }
    void FocusTitle();
    /// The cover, else the preview picture, which may have come meanwhile.
    void ShowArtwork();

private:
    bool UpdateCommandStatus(const HICommand& command) override;
    bool ProcessCommand(const HICommand& command, TCarbonEvent& event) override;
    bool ProcessEditCommand(OSType command);
    void GroupDetached(KavelAssetGroup& group) override;
    void GroupRenamed(KavelAssetGroup&) override { ShowMetadata(); }

    KavelAsset& GetItem() const { return *group_->GetAsset(0); }
    bool IsTVShow() const;
    void ShowSource();
    void ShowMetadata();
    void UpdateKindLayout(bool animate);
    KavelInfoMetadata ReadFields() const;
    void StoreMetadata();
    void ChooseArtwork();
    /// Decodes off the main thread, and changes nothing when the row has changed meanwhile. False without a
    /// picture.
    bool LoadArtwork(const std::function<TCGImage()>& read);
    void TakeArtwork(const std::function<TCGImage()>& read);  // tells the person when there is none
    void SetArtwork(const TCGImage& image);

    KavelInfoWindowOwner& owner_;
    KavelAssetGroup* group_ = nullptr;
    KavelInfoMetadata metadata_;  // as last shown or stored
    double fullHeight_;
};
