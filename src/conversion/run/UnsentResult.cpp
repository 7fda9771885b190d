#include "conversion/run/UnsentResult.h"

#include <algorithm>

UnsentResult::Ingredients::Ingredients(const KavelAsset& item)
    : id(item.GetAssetID()),
      source(item.GetSourceSpec()),
      output(item.GetOutputSpec()),
      name(item.GetDisplayName()),
      audioID(item.GetSelectedAudioID()),
      subtitleID(item.GetSelectedSubtitleID()),
      cuts(item.GetCutRanges().GetRanges()),
      cutBytes(item.GetMarkers().GetRanges()),
      metadata(item.GetMetadataAtom()),
      cover(item.GetCustomThumbnail().image),
      aspect(item.HasCustomAspect() ? item.GetCustomAspect() : 0),
      params(item.GetSettings().params) {
    params.uploadDestinationID = 0;  // whoever has mistyped the server's name mends it there
}

std::vector<UnsentResult::Ingredients> UnsentResult::List(const std::vector<const KavelAsset*>& items) {
    std::vector<Ingredients> ingredients;
    for (const KavelAsset* item : items) ingredients.emplace_back(*item);
    return ingredients;
}

UnsentResult::UnsentResult(const std::vector<const KavelAsset*>& items, const TFSSpec& file)
    : ingredients_(List(items)), file_(file) {
    platform::GetFileInfo(file.GetPOSIXPath(), fileInfo_);
}

bool UnsentResult::IsOf(const std::vector<const KavelAsset*>& items) const {
    platform::FileInfo now{};
    return ingredients_ == List(items) && std::ranges::none_of(items, &KavelAsset::HasSourceChanged) &&
           platform::GetFileInfo(file_.GetPOSIXPath(), now) == 0 && now.IsSameItem(fileInfo_) &&
           now.size == fileInfo_.size && now.modified == fileInfo_.modified;
}
