// One picture with everything that belongs to it: the planes it's decoded into, the caller's output picture,
// its headers, its user data and the outside object that came with it.
#pragma once

#include "Lib/AV/mpegvideo/engine/MDEmitter.h"

#include <array>

namespace av {

struct MDMargins {
    int32_t left = 0, top = 0, right = 0, bottom = 0;
};

struct MDFrameSlotSettings {
    MDPixelFormat decodedFormat = kMDFormatPlanar420;
    MDPixelFormat outputFormat = kMDFormatPacked422;
    int32_t width = 0, height = 0;
    double pelAspectRatio = 1;
    MDOutputGeometry geometry = {};
    MDOutputMode outputMode = {};
    bool rowLengthTo32 = false;
    bool isCropValid = false;
    MDMargins margins = {};
};

class MDFrameSlot {
public:
    MDFrameSlot(MDEmitter& emitter, const MDFrameSlotSettings& settings);
    ~MDFrameSlot();
    MDFrameSlot(const MDFrameSlot&) = delete;

    bool AllocatePlanes();
    /// Ready for the next picture; the planes stay.
    void Recycle();
    /// A frame, or one field of it. False: there is no memory for it.
    bool StorePicture(const MDPictureInfo& info, CBitstreamUserData* userData);
    /// Sets the output picture's layout and gets its buffer; the second field goes where the first one went.
    void PrepareOutput(int32_t outputFormat, const MDOutputGeometry& geometry, const MDOutputMode& mode);
    void SetCrop(const MDOutputGeometry& geometry);
    void SetUserItem(TCounted<MDOTFBuffer> buffer);
    void SetExternalRef(TCounted<MDExternalRef> ref) { externalRef_ = std::move(ref); }
    void SetPelAspectRatio(double ratio);

    /// Converts the decoded picture into the output buffer.
    void Convert(bool isProgressive);
    /// Tells the emitter that the picture is complete, and later hands it out.
    void PictureDecoded(bool isProgressive);
    void Emit(bool isShown, bool isProgressive);

    bool HasBothFields() const { return fieldsPresent_ == kMDFrame; }
    int32_t GetFieldsPresent() const { return fieldsPresent_; }  // MDPictureStructure, 0: empty
    /// What is known of the frame, or of one of its fields.
    const MDPictureInfo& GetInfo(int32_t structure = kMDFrame) const { return infos_[size_t(structure) - 1]; }
    /// Takes bits off the picture that was stored last, and so off its frame.
    void ClearValidity(uint8_t bits);
    void ClearAllValidity();

    MDPlaneLayout& GetDecodedLayout() { return decoded_; }
    const MDPlaneLayout& GetOutputLayout() const { return output_; }
    /// The decoded picture as others see it.
    const MDPlaneLayout& GetSourceLayout() const { return options_.showsMargins ? decoded_ : visible_; }
    /// The first visible line of a plane; the bottom field begins one line below the top field.
    uint8_t* GetOrigin(int plane, bool isBottomField = false) const;

private:
    MDPictureInfo& Info(int32_t structure) { return infos_[size_t(structure) - 1]; }
    void ReturnPlanes();
    void ReturnOutputBuffer(bool wasOutput);
    MDPlaneLayout GetCroppedSource() const;
    bool HasConvertedOutput() const { return buffer_ && output_.pelAspectRatio > 0; }

    MDEmitter& emitter_;
    const MDMargins margins_;
    MDPlaneLayout decoded_;  // with the margins
    MDPlaneLayout visible_;  // the picture in it
    MDPlaneLayout output_;
    MDPlaneOptions options_;
    void* planes_ = nullptr;
    TCounted<MDOTFBuffer> buffer_;
    TCounted<MDExternalRef> externalRef_;
    TCounted<CBitstreamUserData> userData_;
    std::array<MDPictureInfo, 3> infos_;  // top field, bottom field, frame
    int32_t fieldsPresent_ = 0;
    int32_t lastStored_ = 0;
    bool keepsBuffer_ = false;  // the second field of a frame was stored
};

}  // namespace av
