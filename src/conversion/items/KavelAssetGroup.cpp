/*
 * Keeps the ordered list of items that a row owns, passes settings on to them and sorts items into
 * new rows by event or recording. A row has at most one client, and the calls that add, remove or
 * move items detach it before the list changes, so it has to be set again afterwards. The first
 * item speaks for the row's name and preset, while being locked or converting holds as soon as one
 * member is. New group numbers come from a counter that all rows share.
 */
#include "conversion/items/KavelAssetGroup.h"

#include <algorithm>
#include <map>
#include <utility>

namespace {

// Raised before use, so the first number given out is 1 and 0 can stand for no group in
// NextAssetID.
int32_t lastGroupNumber = 0;  // main thread

}  // namespace

void KavelAssetGroup::SetClient(KavelAssetGroupClient* client) {
    // client_ is emptied before the callback, so a client that calls SetClient(nullptr) from
    // GroupDetached isn't told a second time. Setting the same client again tells nobody.
    KavelAssetGroupClient* const old = std::exchange(client_, nullptr);
    if (old && old != client) old->GroupDetached(*this);
    client_ = client;
}

int32_t KavelAssetGroup::AddAsset(std::unique_ptr<KavelAsset> item) {
    SetClient(nullptr);
    assets_.push_back(std::move(item));
    return GetCount() - 1;
}

std::unique_ptr<KavelAsset> KavelAssetGroup::RemoveAsset(int32_t index) {
    // The client goes even if the index then proves to be outside the list.
    SetClient(nullptr);
    if (!GetAsset(index)) return nullptr;
    std::unique_ptr<KavelAsset> item = std::move(assets_[size_t(index)]);
    assets_.erase(assets_.begin() + index);
    return item;
}

std::vector<std::unique_ptr<KavelAsset>> KavelAssetGroup::RemoveAllAssets() {
    SetClient(nullptr);
    return std::exchange(assets_, {});
}

void KavelAssetGroup::MoveAsset(int32_t from, int32_t to) {
    SetClient(nullptr);
    if (from == to || !GetAsset(from) || !GetAsset(to)) return;
    const auto first = assets_.begin();
    // With A B C D, moving 1 to 3 rotates B behind D and gives A C D B; moving 3 to 1 gives A D B
    // C. The items between shift by one place and keep their order.
    if (from < to)
        std::rotate(first + from, first + from + 1, first + to + 1);
    else
        std::rotate(first + to, first + from, first + from + 1);
}

KavelAsset* KavelAssetGroup::GetAsset(int32_t index) const {
    return index >= 0 && index < GetCount() ? assets_[size_t(index)].get() : nullptr;
}

KavelAssetID KavelAssetGroup::NewGroupAssetID() {
    return {++lastGroupNumber, 1, 1};
}

// Members numbered 1 and 3 in group 4 lead to group 4 and 4 for both other values. An empty row,
// or a first item without a positive group, uses up a new group number at each call, though the
// method is const.
KavelAssetID KavelAssetGroup::NextAssetID() const {
    int32_t member = 0;
    for (const auto& asset : assets_) member = std::max(member, asset->GetAssetID().member);
    const int32_t group = assets_.empty() ? 0 : assets_.front()->GetAssetID().group;
    return {group > 0 ? group : ++lastGroupNumber, member + 1, member + 1};
}

void KavelAssetGroup::SetDisplayName(const TCFString& name, bool typedByUser) {
    if (assets_.empty()) return;
    assets_.front()->SetDisplayName(name, typedByUser);
    // Told even if the name is the same as before; an empty row has returned already.
    if (client_) client_->GroupRenamed(*this);
}

double KavelAssetGroup::GetTotalDuration() const {
    double total = 0;
    for (const auto& asset : assets_) total += asset->GetEffectiveDuration();
    return total;
}

bool KavelAssetGroup::AnyMarkersEdited() const {
    return std::any_of(assets_.begin(), assets_.end(),
                       [](const auto& asset) { return asset->AreMarkersEdited(); });
}
bool KavelAssetGroup::HasUnusedEdits() const {
    return AnyMarkersEdited() || std::any_of(assets_.begin(), assets_.end(),
                                             [](const auto& asset) { return asset->IsDescriptionEdited(); });
}
bool KavelAssetGroup::IsConverting() const {
    return std::any_of(assets_.begin(), assets_.end(),
                       [](const auto& asset) { return asset->IsConverting(); });
}
bool KavelAssetGroup::IsLocked() const {
    return std::any_of(assets_.begin(), assets_.end(), [](const auto& asset) { return asset->IsLocked(); });
}

void KavelAssetGroup::ShareTracks(const KavelAsset& item) {
    for (const auto& asset : assets_) {
        // The item itself is left out, as its choice is the model for the others.
        if (asset.get() == &item || asset->GetAssetID().recording != item.GetAssetID().recording) continue;
        // Passing false keeps the saved preferences out of this. An ID that a member lacks changes
        // nothing there, and a subtitle ID of -1 turns its subtitles off too.
        asset->SelectAudioByID(item.GetSelectedAudioID(), false);
        asset->SelectSubtitleByID(item.GetSelectedSubtitleID(), false);
    }
}

void KavelAssetGroup::SetMarkersEdited(bool edited) {
    for (const auto& asset : assets_) asset->SetMarkersEdited(edited);
}
void KavelAssetGroup::EditsWereUsed() {
    // Clears both flags that HasUnusedEdits looks at, so it answers false afterwards.
    SetMarkersEdited(false);
    for (const auto& asset : assets_) asset->SetDescriptionEdited(false);
}
void KavelAssetGroup::SetConverting(bool converting) {
    for (const auto& asset : assets_) asset->SetConverting(converting);
}
void KavelAssetGroup::SetLocked(bool locked) {
    for (const auto& asset : assets_) asset->SetLocked(locked);
}
void KavelAssetGroup::SetCustomAspect(double aspect) {
    for (const auto& asset : assets_) asset->SetCustomAspect(aspect);
}
void KavelAssetGroup::RefreshSourceLocations() {
    for (const auto& asset : assets_) asset->RefreshSourceLocation();
}
// Relies on the first member being handled first: GetPresetCode is asked again for each later one.
// If code 7 is requested and the first ends up with 3, the others get 3.
void KavelAssetGroup::SelectPreset(int32_t code, bool force, bool revalidate) {
    // The first member may end up with another preset, which then holds for the row.
    for (const auto& asset : assets_)
        asset->SelectPreset(asset == assets_.front() ? code : GetPresetCode(), force,
                            revalidate && asset == assets_.front());
}

void RegroupAssets(std::vector<std::unique_ptr<KavelAssetGroup>>& rows, bool byEvent) {
    std::map<std::pair<int32_t, int32_t>, KavelAssetGroup*> rowsByContent;
    // The old rows live on until the loop ends, while the new ones are added to the emptied list.
    // Taking their items detaches their clients, and the new rows start without one.
    for (const auto& oldRow : std::exchange(rows, {})) {
        for (auto& item : oldRow->RemoveAllAssets()) {
            const KavelAssetID id = item->GetAssetID();
            // Items with group and recording 1/1, 1/2 and 2/1 make two rows by event and three by
            // recording. Rows come in the order in which their first items are met, and the
            // pointers stay valid when the list grows, as each row is allocated by itself.
            KavelAssetGroup*& row = rowsByContent[{id.group, byEvent ? 0 : id.recording}];
            if (!row) row = rows.emplace_back(std::make_unique<KavelAssetGroup>()).get();
            row->AddAsset(std::move(item));
        }
    }
}
