// What the decoder wants of whoever uses it: memory for pictures, and somebody who takes them.
#pragma once

#include "Lib/AV/mpegvideo/engine/CBitstreamUserData.h"
#include "Lib/AV/mpegvideo/records/MDHeaders.h"
#include "Lib/AV/mpegvideo/records/MDPlaneLayout.h"

namespace av {

class MDFrameSlot;

/// Something of the caller's that travels with a picture, such as the coded frame it came from: the holder of
/// the input buffer that the picture began in.
class MDExternalRef : public virtual CCountedObject {};

/// An output picture's memory. It stays in place until the emitter gets it back.
class MDOTFBuffer : public virtual CCountedObject {
public:
    virtual uint8_t* GetBaseAddress() { return nullptr; }
    virtual uint8_t* GetPlaneAddress(int plane) { return plane == 0 ? GetBaseAddress() : nullptr; }
};

/// How a frame slot treats the planes that it was given.
struct MDPlaneOptions {
    bool fillBlack = false;
    bool isReturnedBetweenPictures = false;
    bool showsMargins = false;  // the output shows the whole decoded area
};

struct MDOutputPicture {
    const MDPlaneLayout& picture;  // the best there is: the output picture, else the decoded one
    const MDPlaneLayout& output;
    TCounted<MDOTFBuffer>& buffer;  // may be none
    const MDPictureInfo& info;
    const TCounted<MDExternalRef>& externalRef;  // may be none
    bool isProgressive;
    bool isProgressiveSequence;
};

/// Everything is called on the thread that decodes. The emitter outlives the decoder and gets all planes and
/// buffers back before.
class MDEmitter {
public:
    virtual ~MDEmitter() = default;

    /// Sets the plane addresses of the slot's decoded layout; answers what ReleasePlanes will get, or null
    /// when there's no memory: the picture is then passed over.
    virtual void* AllocatePlanes(MDFrameSlot& slot, MDPlaneOptions& options);
    virtual void ReleasePlanes(MDFrameSlot& slot, void* block);
    /// The memory behind the two above.
    virtual void* AllocatePlaneMemory(int32_t /*width*/, int32_t /*height*/, size_t /*bytes*/) {
        return nullptr;
    }
    virtual void FreePlaneMemory(void* /*block*/, int32_t /*width*/, int32_t /*height*/, size_t /*bytes*/) {}

    /// Memory for a picture in the output format, or none.
    virtual TCounted<MDOTFBuffer> CreateOutputBuffer(const MDPlaneLayout& /*output*/,
                                                     const TCounted<MDExternalRef>& /*externalRef*/) {
        return nullptr;
    }
    virtual void ReleaseOutputBuffer(const TCounted<MDOTFBuffer>& /*buffer*/, bool /*wasOutput*/) {}

    /// A picture is complete, in coded order. False: its planes aren't needed any more. The buffer may be
    /// replaced.
    virtual bool PictureDecoded(const MDOutputPicture& /*picture*/, void* /*planes*/) { return true; }
    /// A picture's turn has come. Its validity tells whether it can be shown.
    virtual void OutputPicture(const MDOutputPicture& /*picture*/) {}

    /// User data behind a sequence or GOP header, and that of the picture that follows.
    virtual void StreamUserData(CBitstreamUserData& /*data*/) {}
    virtual void PictureUserData(CBitstreamUserData& /*data*/) {}
};

}  // namespace av
