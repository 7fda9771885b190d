// 'H2MC' and 'M2MC': H.264 and MPEG-1/2 video by a vendor's stream decoders.
#pragma once

#include "Lib/AV/codecs/VideoBackEnd.h"
#include "Lib/AV/codecs/plugins/BackEndInputQueue.h"
#include "Lib/AV/codecs/plugins/VendorStream.h"

namespace av {

// Once per process; kErrNotFound when the library or its entry point is missing.
OSStatus LoadMCH264DecoderLibrary();
OSStatus LoadMCMPEG2DecoderLibrary();

// Holds what the two decoders share. A subclass passes the ids of its sequence and picture queries
// to the constructor, opens its library through OpenStream, and fills in the virtual functions for
// whatever differs between the codings.
class VendorDecoder : public VideoBackEnd {
public:
    ~VendorDecoder() override;

protected:
    VendorDecoder(uint32_t sequenceQuery, uint32_t pictureQuery)
        : sequenceQuery_(sequenceQuery), pictureQuery_(pictureQuery) {}
    OSStatus OpenStream(std::initializer_list<OSType> kinds, OpenVendorStream* open);
    std::optional<DecodedPicture> Decode(std::span<const uint8_t> input, void* output) override;
    // The setting's value goes in the second argument and no record is passed. A negative value
    // arrives as its 32-bit two's complement, so -1 becomes 0xFFFFFFFF.
    uint32_t Tell(uint32_t id, int32_t value = 0) {
        return stream_->information(stream_, uint32_t(value), id, nullptr, 0);
    }

    /// Between the settings that both libraries get.
    virtual void Configure() {}
    /// A picture begins at this offset of an access unit, which is above 3.
    virtual bool BeginsPicture(std::span<const uint8_t> accessUnit, size_t offset) const = 0;
    virtual CodecFieldOrder GetFieldOrder(const VendorPictureInfo& info) const = 0;
    /// The planar frame as 'I420'.
    virtual void FetchPlanes(VendorFrame& frame) = 0;
    // The frame is passed by address and its layout tells the library what to do, so the caller
    // sets the layout and whatever it needs first.
    void Fetch(VendorFrame& frame) { stream_->information(stream_, 0, kVendorFrame, &frame, sizeof frame); }

private:
    template <class Record>
    const Record* Ask(uint32_t id);
    // Both bits of the mask must be set: a status of 0x200001 is ready, while 0x200000 or 1 alone
    // is not.
    bool IsReady() { return (Tell(kVendorStatus) & kVendorPictureReady) == kVendorPictureReady; }
    size_t Feed(std::span<const uint8_t> accessUnit, size_t offset, int64_t number);
    bool Drain();
    std::optional<DecodedPicture> TakePicture(uint8_t* output);

    const uint32_t sequenceQuery_, pictureQuery_;
    // Null from construction. Tell and Fetch go through it without a check, so neither may run
    // before a stream is open.
    VendorStream* stream_ = nullptr;
    BackEndInputQueue queue_;
    bool isChecked_ = false;
};

class CMCH264Decoder : public VendorDecoder {
public:
    CMCH264Decoder() : VendorDecoder(kVendorH264Sequence, kVendorH264Picture) {}

private:
    OSStatus Start() override;
    void Configure() override;
    bool BeginsPicture(std::span<const uint8_t> accessUnit, size_t offset) const override;
    CodecFieldOrder GetFieldOrder(const VendorPictureInfo& info) const override;
    void FetchPlanes(VendorFrame& frame) override;
};

class CMCMPEG2Decoder : public VendorDecoder {
public:
    CMCMPEG2Decoder() : VendorDecoder(kVendorMPEG2Sequence, kVendorMPEG2Picture) {}

private:
    OSStatus Start() override;
    // Overridden here as well, unlike in the H.264 decoder, which takes the shared Decode as it
    // is.
    std::optional<DecodedPicture> Decode(std::span<const uint8_t> input, void* output) override;
    bool BeginsPicture(std::span<const uint8_t> accessUnit, size_t offset) const override;
    CodecFieldOrder GetFieldOrder(const VendorPictureInfo& info) const override;
    void FetchPlanes(VendorFrame& frame) override;

    bool isProgressiveSequence_ = true;
};

}  // namespace av
