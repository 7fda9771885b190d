// The three pictures that decoding needs: two references and the B picture between them. Chooses where each
// picture goes and what it's predicted from, and puts pictures out in display order.
#pragma once

#include "Lib/AV/mpegvideo/engine/MDFrameSlot.h"
#include "Lib/AV/mpegvideo/records/MDSliceJob.h"

namespace av {

/// What happens to pictures whose turn has come.
enum class MDEmitStatus {
    All = 0,
    Complete = 1,  // only those that miss nothing
    One = 2,       // one more, then none
    None = 3,      // their buffers go back unseen
};

struct MDFrameStoreSettings {
    int32_t chromaFormat = 1;
    int32_t width = 0, height = 0;
    bool isProgressive = false;
    int32_t outputFormat = kMDFormatNone;  // MDPixelFormat; none: only the decoded planes are wanted
    bool outputRowLengthTo32 = false;
    bool padWidth = false;  // decoded rows are multiples of 32 pixels

    bool operator==(const MDFrameStoreSettings&) const = default;
};

/// Planes to decode a picture into and to predict it from. A field that follows the other field of its own
/// frame finds that one in the frame itself.
MDPicturePlanes MDBuildPicturePlanes(MDFrameSlot& current, const MDFrameSlot* forward,
                                     const MDFrameSlot* backward);

class MDFrameStore {
public:
    MDFrameStore(MDEmitter& emitter, const MDFrameStoreSettings& settings);

    const MDFrameStoreSettings& GetSettings() const { return settings_; }
    void SetPelAspectRatio(double ratio);
    void SetOutputGeometry(const MDOutputGeometry& geometry) { geometry_ = geometry; }
    void SetOutputMode(const MDOutputMode& mode) { outputMode_ = mode; }
    /// Pictures are put out as soon as they are complete.
    void SetCodedOrder(bool codedOrder) { codedOrder_ = codedOrder; }

    /// How far a picture can be trusted: MDValidity.
    uint8_t ReferenceValidity(const MDPictureInfo& picture) const;
    MDPicturePlanes BeginPicture(const MDPictureInfo& picture, TCounted<MDExternalRef> externalRef,
                                 CBitstreamUserData* userData);
    /// `mustConvert`: the slices didn't write the output picture. `extent`: the highest macroblock address
    /// that the picture's slices reached.
    void EndPicture(MDFrameSlot& slot, bool mustConvert, MDEmitStatus& status, int32_t extent);
    void EmitHeldPicture(MDEmitStatus& status);
    void Flush(MDEmitStatus& status);

    /// A decoded reference picture waits for its turn.
    bool HasHeldPicture() const { return hasHeldPicture_; }
    MDBrightnessMap& GetBrightnessMap() { return brightnessMap_; }

private:
    bool IsSecondField(const MDPictureInfo& picture) const;
    void CheckExtent(MDFrameSlot& slot, int32_t extent);
    void Emit(MDFrameSlot& slot, MDEmitStatus& status);

    const MDFrameStoreSettings settings_;
    MDOutputGeometry geometry_;
    MDOutputMode outputMode_;
    MDFrameSlot firstReference_, secondReference_, bidirectional_;
    MDFrameSlot* older_ = &firstReference_;   // the next reference picture goes here
    MDFrameSlot* newer_ = &secondReference_;  // the last complete one
    bool hasHeldPicture_ = false;
    bool codedOrder_ = false;
    MDBrightnessMap brightnessMap_;
    int32_t largestExtent_ = 0;
    int32_t pendingExtent_ = 0;  // a smaller one, seen once
};

}  // namespace av
