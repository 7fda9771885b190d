// Decoding through a helper that may die. It is started again, and an input gets two tries; from then until
// the new helper delivers, every input is answered with the last picture again.
#pragma once

#include "Lib/AV/codecs/VideoBackEnd.h"
#include "Lib/AV/codecs/helper/HelperConnection.h"

namespace av {

class HelperClient : public VideoBackEnd {
protected:
    explicit HelperClient(HelperService& service) : service_(service) {}

    virtual HelperRequest MakeCheckIn() const = 0;
    virtual HelperRequest MakeDecodeRequest(bool isDrain) const = 0;
    /// A new session gets nothing before such an input.
    virtual bool BeginsSequence(std::span<const uint8_t> input) const = 0;
    /// Nothing for a reply that makes no sense.
    virtual std::optional<DecodedPicture> Describe(const HelperPicture& picture) const = 0;
    /// The last resort when a drain finds that no picture ever came out.
    virtual void FetchPicture(HelperConnection& /*connection*/, HelperPicture& /*picture*/) {}

    OSStatus CheckIn();

private:
    std::optional<DecodedPicture> Decode(std::span<const uint8_t> input, void* output) final;
    void Share(std::span<const uint8_t> input);
    HelperPicture DecodeWithRecovery(std::span<const uint8_t> input);

    HelperService& service_;
    std::optional<HelperRequest> checkIn_;  // of the thread that opened
    std::optional<HelperConnection> connection_;
    std::shared_ptr<platform::SharedMemory> input_;
    bool isInSequence_ = false, isRecovering_ = false;
    HelperPicture last_;
};

/// 'M2DX' in its helper.
class CMDXHelperClient : public HelperClient {
public:
    CMDXHelperClient() : HelperClient(HelperService::GetMPEG2()) {}

private:
    OSStatus Start() override;
    HelperRequest MakeCheckIn() const override;
    HelperRequest MakeDecodeRequest(bool isDrain) const override;
    bool BeginsSequence(std::span<const uint8_t> input) const override;
    std::optional<DecodedPicture> Describe(const HelperPicture& picture) const override;
};

/// 'H2CA' in its helper.
class CCoreAVCHelperClient : public HelperClient {
public:
    CCoreAVCHelperClient() : HelperClient(HelperService::GetH264()) {}

private:
    OSStatus Start() override;
    HelperRequest MakeCheckIn() const override;
    HelperRequest MakeDecodeRequest(bool isDrain) const override;
    bool BeginsSequence(std::span<const uint8_t> input) const override;
    std::optional<DecodedPicture> Describe(const HelperPicture& picture) const override;
    void FetchPicture(HelperConnection& connection, HelperPicture& picture) override;
};

}  // namespace av
