// One row of the item list: items that are shown, set up and converted together.
#pragma once

#include "conversion/items/KavelAsset.h"
#include "core/text/TCFString.h"

class KavelAssetGroup;

class KavelAssetGroupClient {
public:
    virtual ~KavelAssetGroupClient() = default;
    /// The group's members change, or it gets another client.
    virtual void GroupDetached(KavelAssetGroup& group) = 0;
    virtual void GroupRenamed(KavelAssetGroup& group) = 0;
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
    std::vector<std::unique_ptr<KavelAsset>> RemoveAllAssets();
    void MoveAsset(int32_t from, int32_t to);
    int32_t GetCount() const { return int32_t(assets_.size()); }
    KavelAsset* GetAsset(int32_t index) const;  // null outside the list
    const std::vector<std::unique_ptr<KavelAsset>>& GetAssets() const { return assets_; }

    static KavelAssetID NewGroupAssetID();
    KavelAssetID NextAssetID() const;

    // An empty group answers zero, false and empty.
    KavelSettings GetSettings() const { return AskFirst(&KavelAsset::GetSettings); }
    int32_t GetPresetCode() const { return AskFirst(&KavelAsset::GetPresetCode); }
    TCFString GetPresetName() const { return AskFirst(&KavelAsset::GetPresetName); }
    TCFString GetDisplayName() const { return AskFirst(&KavelAsset::GetDisplayName, nullptr); }
    TCGImage GetPreviewImage(bool makeNow) { return AskFirst(&KavelAsset::GetPreviewImage, makeNow); }
    bool HasPreview() const { return AskFirst(&KavelAsset::HasPreview); }
    double GetCustomAspect() const { return AskFirst(&KavelAsset::GetCustomAspect); }
    bool HasCustomAspect() const { return AskFirst(&KavelAsset::HasCustomAspect); }
    KavelAsset::SourceKind GetSourceKind() const { return AskFirst(&KavelAsset::GetSourceKind); }
    bool WantsYouTubeUpload() const { return AskFirst(&KavelAsset::WantsYouTubeUpload); }
    bool IsWithinYouTubeLimits() const { return AskFirst(&KavelAsset::IsWithinYouTubeLimits); }
    bool GetYouTubeParameters() { return AskFirst(&KavelAsset::GetYouTubeParameters); }
    void SetDisplayName(const TCFString& name, bool typedByUser);

    double GetTotalDuration() const;  // of all members, seconds after their cuts
    bool AnyMarkersEdited() const;
    /// What the person cut, named or described would be lost with the row.
    bool HasUnusedEdits() const;
    bool IsConverting() const;
    bool IsLocked() const;

    /// The pieces of the item's recording or disc title get its audio and subtitles, where they have them.
    void ShareTracks(const KavelAsset& item);

    // For all members.
    void SetMarkersEdited(bool edited);
    void EditsWereUsed();
    void SetConverting(bool converting);
    void SetLocked(bool locked);
    void SetCustomAspect(double aspect);
    void RefreshSourceLocations();
    /// Only the first member revalidates, so that the person is asked once.
    void SelectPreset(int32_t code, bool force = false, bool revalidate = false);

private:
    template <class Question, class... Arguments>
    std::remove_cvref_t<std::invoke_result_t<Question, KavelAsset&, Arguments...>> AskFirst(
        Question question, Arguments... arguments) const {
        if (assets_.empty()) return {};
        return std::invoke(question, *assets_.front(), arguments...);
    }

    KavelAssetGroupClient* client_ = nullptr;
    std::vector<std::unique_ptr<KavelAsset>> assets_;
};

/// The rows of a list, made anew: one for each event, or one for each recording.
void RegroupAssets(std::vector<std::unique_ptr<KavelAssetGroup>>& rows, bool byEvent);
