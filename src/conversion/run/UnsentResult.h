// A finished film that should have been uploaded. As long as nothing has changed that it was made of, it
// needn't be made again.
#pragma once

#include "conversion/items/KavelAsset.h"
#include "platform/base/Files.h"

class UnsentResult {
public:
    /// Of these items, just now.
    UnsentResult(const std::vector<const KavelAsset*>& items, const TFSSpec& file);

    const TFSSpec& GetFile() const { return file_; }
    /// Converting these items would give the same file, and it is still there.
    bool IsOf(const std::vector<const KavelAsset*>& items) const;

private:
    /// All that the person can change about an item's result, but not where it is uploaded to.
    struct Ingredients {
        explicit Ingredients(const KavelAsset& item);
        bool operator==(const Ingredients&) const = default;

        KavelAssetID id;
        TFSSpec source, output;
        TCFString name;
        int32_t audioID, subtitleID;
        std::vector<GorimMarker> cuts, cutBytes;
        std::vector<uint8_t> metadata;
        platform::Image cover;  // kept, so that no other gets its memory
        double aspect;
        KavelParams params;
    };
    static std::vector<Ingredients> List(const std::vector<const KavelAsset*>& items);

    std::vector<Ingredients> ingredients_;
    TFSSpec file_;
    platform::FileInfo fileInfo_{};
};
