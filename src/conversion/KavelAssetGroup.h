// One row of the item list: items that are shown, set up and converted together.
#pragma once

#include "conversion/KavelAsset.h"

class KavelAssetGroup;

class KavelAssetGroupClient {
public:
    virtual ~KavelAssetGroupClient() = default;
    /// The group's members change, or it gets another client.
    virtual void GroupDetached(KavelAssetGroup& group) = 0;
};

/// Questions about the row are answered by its first item, where nothing else is said.
class KavelAssetGroup {
public:
    KavelAssetGroup() = default;
    ~KavelAssetGroup() { SetClient(nullptr); }
    KavelAssetGroup(const KavelAssetGroup&) = delete;

    void SetClient(KavelAssetGroupClient* client);  // one; null takes it off

    int32_t AddAsset(std::unique_ptr<KavelAsset> item);      // its index, from 0
    std::unique_ptr<KavelAsset> RemoveAsset(int32_t index);  // null outside the list
    void MoveAsset(int32_t from, int32_t to);
    int32_t GetCount() const { return int32_t(assets_.size()); }
    KavelAsset* GetAsset(int32_t index) const;  // null outside the list
    const std::vector<std::unique_ptr<KavelAsset>>& GetAssets() const { return assets_; }

    static KavelAssetID NewGroupAssetID();
    KavelAssetID NextAssetID() const;

    double GetTotalDuration() const;  // of all members, seconds after their cuts
    bool AnyMarkersEdited() const;
    bool IsConverting() const;
    bool IsLocked() const;

    // For all members.
    void SetMarkersEdited(bool edited);
    void SetConverting(bool converting);
    void SetLocked(bool locked);
    void SetCustomAspect(double aspect);
    void RefreshSourceLocations();
    void SelectPreset(int32_t code, bool force = false);

private:
    KavelAssetGroupClient* client_ = nullptr;
    std::vector<std::unique_ptr<KavelAsset>> assets_;
};
