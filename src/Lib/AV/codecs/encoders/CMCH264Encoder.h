// H.264 by a vendor's encoder library.
#pragma once

#include "Lib/AV/codecs/encoders/H264Encoder.h"
#include "Lib/AV/codecs/encoders/VendorEncoderInterface.h"

#include <functional>

namespace av {

inline constexpr OSStatus kErrEncoderNotLoaded = -4;

/// Once per process, from the application's own frameworks; kErrNotFound when something is missing.
OSStatus LoadMCH264EncoderLibrary();

/// Changes the library's defaults to what the description asks for.
void ApplyEncoderPlan(const CodecDescription& description, const EncoderPlan& plan,
                      VendorEncoderSettings& settings);

/// The stream that the library writes into; gathers access units.
class CMCOutput {
public:
    using Writer = std::function<void(std::vector<uint8_t> accessUnit, const VendorUnitInfo& info)>;
    explicit CMCOutput(Writer write);
    CMCOutput(const CMCOutput&) = delete;
    VendorStream* GetStream() { return &stream_; }

private:
    static CMCOutput& Of(VendorStream* stream) { return *static_cast<CMCOutput*>(stream->owner); }
    void Inform(uint32_t id, const VendorUnitInfo& info);

    VendorStream stream_ = {};
    const Writer write_;
    std::vector<uint8_t> unit_, requested_;
    VendorUnitInfo info_ = {};
};

class CMCH264Encoder : public H264Encoder {
public:
    ~CMCH264Encoder() override;
    void Encode(const CodecPicturePlanes& picture) override;
    void Finish() override;
    /// The 'avcC' record of the stream.
    const std::vector<uint8_t>& GetDecoderConfiguration() const { return avcC_; }

private:
    OSStatus Start(const CodecDescription& description, const EncoderPlan& plan) override;
    OSStatus ReadParameterSets();
    void Write(std::vector<uint8_t> accessUnit, const VendorUnitInfo& info);

    CMCOutput output_{std::bind_front(&CMCH264Encoder::Write, this)};
    VendorEncoder* encoder_ = nullptr;
    bool isRunning_ = false, pairsFields_ = false;
    std::vector<uint8_t> avcC_;
    std::vector<uint8_t> ownSPS_, rewrittenSPS_;  // empty unless the description has timing
    std::optional<EncodedFrame> firstField_;
};

}  // namespace av
