/*
 * Runs three picture slots so that references outlive their output and pictures leave in display
 * order. BeginPicture picks a slot, stores the headers and lists the planes to write and predict
 * from; EndPicture judges completeness and, once both fields are there, swaps the references and
 * emits what is due. A new reference picture goes to older_ and becomes newer_ at the swap. It is
 * held until the next reference picture ends, while B pictures go out at once, unless coded order
 * is set.
 */
#include "Lib/AV/mpegvideo/engine/MDFrameStore.h"

namespace av {

namespace {

/// Interlaced frames are coded in pairs of macroblock rows, so up to one row more than the picture has.
int32_t GetCodedHeight(const MDFrameStoreSettings& settings) {
    // A height of 720 stays 720 when progressive and becomes 736 when interlaced; 1080 becomes
    // 1088 either way.
    return settings.isProgressive ? (settings.height + 15) / 16 * 16 : (settings.height + 31) / 32 * 32;
}

MDFrameSlotSettings MakeSlotSettings(const MDFrameStoreSettings& settings) {
    const int32_t unevenWidth = settings.width % 32;
    const int32_t visibleHeight = (settings.height + 15) / 16 * 16;
    MDFrameSlotSettings slot;
    slot.decodedFormat = MDPixelFormat(settings.chromaFormat);
    slot.width = settings.width;
    slot.height = settings.height;
    slot.rowLengthTo32 = settings.outputRowLengthTo32;
    slot.isCropValid = true;
    slot.margins.top = 4;
    // A width of 720 leaves 16 over 32, so 16 columns are added; 704 needs none.
    slot.margins.right = settings.padWidth && unevenWidth ? 32 - unevenWidth : 0;
    // Has to take in the extra macroblock row of interlaced pictures: a height of 720 gives 16 +
    // 736 - 720 = 32.
    slot.margins.bottom = 16 + GetCodedHeight(settings) - visibleHeight;
    return slot;
}

// The two parities may come from different slots, which a second field needs. The same slot twice
// gives an ordinary frame, and a slot without planes gives nulls.
MDReferencePlanes GetFields(const MDFrameSlot& top, const MDFrameSlot& bottom) {
    MDReferencePlanes planes;
    for (int plane = 0; plane < 3; ++plane) {
        planes.top[size_t(plane)] = top.GetOrigin(plane);
        planes.bottom[size_t(plane)] = bottom.GetOrigin(plane, true);
    }
    return planes;
}

}  // namespace

MDPicturePlanes MDBuildPicturePlanes(MDFrameSlot& current, const MDFrameSlot* forward,
                                     const MDFrameSlot* backward) {
    MDPicturePlanes planes;
    planes.slot = &current;
    if (forward) planes.forward = GetFields(*forward, *forward);
    if (backward) planes.backward = GetFields(*backward, *backward);
    planes.current = GetFields(current, current).top;
    planes.lumaPitch = current.GetSourceLayout().GetPlaneRowBytes(0);
    planes.chromaPitch = current.GetSourceLayout().GetPlaneRowBytes(1);

    const MDPlaneLayout& output = current.GetOutputLayout();
    // The output fields stay unset for any other format, and the picture has to be converted after
    // decoding.
    if (!output.planes[0] || output.format != kMDFormatPacked422) return planes;
    planes.output = output.planes[0];
    planes.outputPitch = output.GetPlaneRowBytes(0);
    planes.outputRowLength = output.GetRowLength(0);
    planes.outputRows = output.GetRows(0);
    planes.cropLeft = output.GetRemovedColumns();
    planes.cropTop = output.GetRemovedRows();
    planes.isHalfSize = output.isHalfSize;
    // Starts at the last row and steps upwards. With 480 rows and a pitch of 1440 the start moves
    // by 479 * 1440 and the pitch becomes -1440, so the offset must be taken before the sign
    // changes.
    if (output.isBottomUp) {
        planes.output += ptrdiff_t(output.GetPlaneRows(0) - 1) * planes.outputPitch;
        planes.outputPitch = -planes.outputPitch;
    }
    return planes;
}

MDFrameStore::MDFrameStore(MDEmitter& emitter, const MDFrameStoreSettings& settings)
    : settings_(settings),
      firstReference_(emitter, MakeSlotSettings(settings)),
      secondReference_(emitter, MakeSlotSettings(settings)),
      bidirectional_(emitter, MakeSlotSettings(settings)),
      brightnessMap_((settings.width + 15) / 16, (settings.height + 15) / 16) {}

void MDFrameStore::SetPelAspectRatio(double ratio) {
    for (MDFrameSlot* slot : {&firstReference_, &secondReference_, &bidirectional_})
        slot->SetPelAspectRatio(ratio);
}

// The first field is still in older_, because EndPicture swaps only after a whole frame. A frame
// is excluded since its difference is 0, the same as an empty slot.
bool MDFrameStore::IsSecondField(const MDPictureInfo& picture) const {
    return picture.structure != kMDFrame && older_->GetFieldsPresent() == kMDFrame - picture.structure;
}

// Has to be asked before BeginPicture, which stores the picture and so changes what older_ tells
// about its fields.
uint8_t MDFrameStore::ReferenceValidity(const MDPictureInfo& picture) const {
    const uint8_t newer = newer_->GetInfo(picture.structure).validity;
    switch (picture.codingType) {
        case kMDIntra:
            return kMDAllValid;
        case kMDPredicted: {
            if (!IsSecondField(picture)) return newer;
            const MDPictureInfo& firstField = older_->GetInfo(kMDFrame - picture.structure);
            // An I field begins anew: what follows in its frame needs nothing before it.
            return firstField.codingType == kMDIntra ? firstField.validity : firstField.validity & newer;
        }
        case kMDBidirectional:
            // Needs both references, so a bit missing in either one is missing here.
            return older_->GetInfo(picture.structure).validity & newer;
        default:
            return 0;
    }
}

MDPicturePlanes MDFrameStore::BeginPicture(const MDPictureInfo& picture, TCounted<MDExternalRef> externalRef,
                                           CBitstreamUserData* userData) {
    const bool isBidirectional = picture.codingType == kMDBidirectional;
    // Must be settled before StorePicture, which marks both fields as present.
    const bool isSecondField = !isBidirectional && IsSecondField(picture);
    // A reference picture overwrites the older reference, which nothing after it needs. The slot
    // not chosen is recycled, which drops a lone field left there but keeps its planes, so a B
    // picture can still be predicted from older_.
    MDFrameSlot& slot = isBidirectional ? bidirectional_ : *older_;
    const bool hasMemory = slot.StorePicture(picture, userData);
    (isBidirectional ? *older_ : bidirectional_).Recycle();
    slot.SetExternalRef(std::move(externalRef));
    slot.PrepareOutput(settings_.outputFormat, geometry_, outputMode_);
    // The picture goes on through the store without planes, but nothing may count on it.
    if (!hasMemory) slot.ClearValidity(kMDAllValid);

    if (isBidirectional) return MDBuildPicturePlanes(slot, older_, newer_);
    if (picture.codingType == kMDIntra) return MDBuildPicturePlanes(slot, nullptr, nullptr);
    MDPicturePlanes planes = MDBuildPicturePlanes(slot, newer_, nullptr);
    if (isSecondField) {
        // Its own frame holds the first field; the lines of its own parity come from the frame before, if
        // there is one.
        const bool isTop = picture.structure == kMDTopField;
        const MDFrameSlot& before = newer_->GetOrigin(0) ? *newer_ : slot;
        // For a bottom field after its top field, the top lines come from this slot and the bottom
        // lines from the frame before.
        planes.forward = isTop ? GetFields(before, slot) : GetFields(slot, before);
    }
    return planes;
}

// Learns how far pictures of this stream reach. If the largest extent is 1300, a picture that ends
// at 1000 counts as incomplete and 1000 is remembered. If 1000 comes again before a larger or
// another smaller value replaces it, it is the new norm. An extent of 0 is not remembered, and the
// first picture passes because the largest starts at 0.
void MDFrameStore::CheckExtent(MDFrameSlot& slot, int32_t extent) {
    if (extent >= largestExtent_ || (pendingExtent_ != 0 && extent == pendingExtent_)) {
        largestExtent_ = extent;
        pendingExtent_ = 0;
        return;
    }
    if (extent > 0) pendingExtent_ = extent;
    slot.ClearValidity(kMDComplete);
}

void MDFrameStore::EndPicture(MDFrameSlot& slot, bool mustConvert, MDEmitStatus& status, int32_t extent) {
    CheckExtent(slot, extent);
    if (!slot.HasBothFields()) return;
    if (mustConvert) slot.Convert(settings_.isProgressive);

    MDFrameSlot* next = &slot;
    // Coded order I0 P3 B1 B2 P6 works out like this: I0 is held, P3 puts out I0, B1 and B2 go out
    // themselves, P6 puts out P3. After the swap, older_ is the previous reference, which is the
    // one held.
    if (&slot != &bidirectional_) {
        std::swap(older_, newer_);
        next = hasHeldPicture_ ? older_ : nullptr;
        hasHeldPicture_ = true;
    }
    slot.PictureDecoded(settings_.isProgressive);
    if (codedOrder_) next = &slot;
    if (!next) return;
    Emit(*next, status);
    // Takes away the buffer and user data only; the planes still serve as a reference.
    next->Recycle();
}

void MDFrameStore::Emit(MDFrameSlot& slot, MDEmitStatus& status) {
    const bool isShown = status == MDEmitStatus::All || status == MDEmitStatus::One ||
                         (status == MDEmitStatus::Complete && slot.GetInfo().validity & kMDComplete);
    // Changes the caller's status, so later pictures in the same run go back unseen.
    if (status == MDEmitStatus::One) status = MDEmitStatus::None;
    slot.Emit(isShown, settings_.isProgressive);
}

void MDFrameStore::EmitHeldPicture(MDEmitStatus& status) {
    // In coded order the picture went out when it was complete, and only the flag is left to
    // clear.
    if (hasHeldPicture_ && !codedOrder_) {
        Emit(*newer_, status);
        newer_->Recycle();
    }
    hasHeldPicture_ = false;
}

void MDFrameStore::Flush(MDEmitStatus& status) {
    EmitHeldPicture(status);
    for (MDFrameSlot* slot : {&bidirectional_, older_, newer_}) {
        slot->Recycle();
        slot->ClearAllValidity();
    }
}

}  // namespace av
