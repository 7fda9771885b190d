// Picks one caption channel out of the byte pairs of a field of EIA-608, and tells its codes apart.
#pragma once

#include "Lib/AV/captions/eia608/CaptionEvents.h"

#include <bit>
#include <utility>

namespace av {

constexpr uint8_t kLostCaptionByte = 0xFF;

/// The seven bits of a byte with odd parity, else kLostCaptionByte.
constexpr uint8_t CheckCaptionParity(uint8_t byte) {
    return std::popcount(byte) & 1 ? byte & 0x7F : kLostCaptionByte;
}

class CaptionPairParser {
public:
    explicit CaptionPairParser(int32_t channel) : channel_(channel) {}
    virtual ~CaptionPairParser() = default;

    int32_t GetChannel() const { return channel_; }
    /// The bytes have passed CheckCaptionParity.
    void InputPair(uint8_t first, uint8_t second, int64_t time);
    void Reset();

protected:
    int64_t GetTime() const { return time_; }
    bool IsInCaptionMode() const { return mode_ == Mode::kCaption; }

    // First bytes come as those of data channel 1.
    virtual void OnPreambleAddress(uint8_t first, uint8_t second) = 0;
    virtual void OnMiscCode(CaptionCode code) = 0;
    virtual void OnTabOffset(uint8_t code) = 0;
    virtual void OnMidRowCode(uint8_t code) = 0;
    /// Special with the prefix 0x11, extended with 0x12 and 0x13.
    virtual void OnPrefixedCharacter(uint8_t prefix, uint8_t code) = 0;
    virtual void OnBasicCharacter(uint8_t code) = 0;
    virtual void OnReset() = 0;

private:
    enum class Mode { kNone, kText, kCaption, kXDS };

    void HandleLostFirstByte(uint8_t second);
    void ProcessPair(uint8_t first, uint8_t second);
    bool DetectControl(uint8_t byte);
    bool IsOwnChannel() const { return isSecondDataChannel_ == (channel_ == kCC2 || channel_ == kCC4); }
    void HandleControl(uint8_t first, uint8_t second);
    void HandleMiscCode(CaptionCode code);
    void HandlePrefixed(uint8_t code);
    void HandleCharacter(uint8_t code);

    const int32_t channel_;
    bool isSecondDataChannel_ = false;  // as the last control code said
    Mode mode_ = Mode::kNone;
    int xdsBytes_ = 0;
    uint8_t prefix_ = 0;
    std::optional<std::pair<uint8_t, uint8_t>> lastControl_;  // while its repetition may follow
    int64_t time_ = 0, lastActivity_ = 0;
};

}  // namespace av
