/*
 * Sorts the byte pairs of a field into control codes, characters and extended data, and calls the
 * virtual handlers for the codes of the selected channel. InputPair sets lost bytes apart and
 * gives the rest to ProcessPair, where DetectControl keeps the mode and the last control code
 * decides which channel the following characters belong to. A prefix and the last control code are
 * kept between pairs, so pairs must come in stream order.
 */
#include "Lib/AV/captions/eia608/CaptionPairParser.h"

namespace av {
namespace {

constexpr uint8_t kDataChannelBit = 0x08, kXDSEnd = 0x0F, kSpecialPrefix = 0x11, kFullBlockCode = 0x7F;
constexpr int kMaxXDSBytes = 80;
constexpr int64_t kMaxInactivity = 300'000;

bool IsControl(uint8_t byte) {
    return byte >= 0x10 && byte <= 0x1F;
}
// The mask drops the data channel bit and the lowest bit, so 0x14, 0x15, 0x1C and 0x1D pass.
bool IsMiscControl(uint8_t byte) {
    return (byte & 0xF6) == 0x14;
}
bool IsPrefix(uint8_t byte) {
    return byte >= kSpecialPrefix && byte <= 0x13;
}

}  // namespace

void CaptionPairParser::InputPair(uint8_t first, uint8_t second, int64_t time) {
    time_ = time;
    if (first == kLostCaptionByte) return HandleLostFirstByte(second);
    if (second == kLostCaptionByte) return;
    lastActivity_ = time;
    // Two zeros count as activity but leave lastControl_ alone, so a repetition behind them is
    // still recognized.
    if (first != 0 || second != 0) ProcessPair(first, second);
}

void CaptionPairParser::Reset() {
    mode_ = Mode::kNone;
    xdsBytes_ = prefix_ = 0;
    lastControl_.reset();
    time_ = lastActivity_ = 0;
    OnReset();
}

void CaptionPairParser::HandleLostFirstByte(uint8_t second) {
    const auto control = std::exchange(lastControl_, std::nullopt);
    if (second == kLostCaptionByte) {
        if (!control && mode_ != Mode::kNone && time_ > lastActivity_ + kMaxInactivity) Reset();
        return;
    }
    if (!IsOwnChannel() || mode_ == Mode::kXDS) return;
    if (control && second == control->second) return;  // it was the repetition
    lastActivity_ = time_;
    // A block stands in for the character that was lost.
    if (!control) OnBasicCharacter(kFullBlockCode);
    HandleCharacter(second);
}

void CaptionPairParser::ProcessPair(uint8_t first, uint8_t second) {
    if (mode_ == Mode::kXDS) {
        // Extended data that runs past 80 bytes without its end is given up, so that it can't hold
        // captions back for good.
        if ((xdsBytes_ += 2) > kMaxXDSBytes) Reset();
        if (IsControl(first)) mode_ = Mode::kCaption;
    }
    const bool isControl = DetectControl(first);
    if (isControl) isSecondDataChannel_ = first & kDataChannelBit;
    const auto lastControl = std::exchange(lastControl_, std::nullopt);
    // The byte behind 0x0F is no text, though DetectControl has already gone back to caption mode.
    if (mode_ == Mode::kXDS || first == kXDSEnd || !IsOwnChannel()) return;

    if (isControl) {
        const std::pair control(uint8_t(first & ~kDataChannelBit), second);
        // lastControl_ is already empty here, so a third copy counts as a new command.
        if (control == lastControl) return;  // control codes are sent twice
        HandleControl(control.first, second);
        lastControl_ = control;
        return;
    }
    HandleCharacter(first);
    // Some encoders let a special character begin in the second byte of a pair.
    if (prefix_ || !DetectControl(second)) return HandleCharacter(second);
    // The pair 0x41 0x11, followed by a first byte 0x37, gives an A and then the special character
    // 0x37.
    if (IsPrefix(second & ~kDataChannelBit)) prefix_ = second & ~kDataChannelBit;
}

/// Follows the changes between captions and extended data on the way.
bool CaptionPairParser::DetectControl(uint8_t byte) {
    if (mode_ == Mode::kText) return IsMiscControl(byte);
    if (mode_ == Mode::kXDS) {
        if (byte == kXDSEnd) mode_ = Mode::kCaption;
        return false;
    }
    if (IsControl(byte)) mode_ = Mode::kCaption;
    if (byte > 0 && byte < kXDSEnd) mode_ = Mode::kXDS;
    xdsBytes_ = 0;
    return IsControl(byte);
}

void CaptionPairParser::HandleControl(uint8_t first, uint8_t second) {
    prefix_ = 0;
    if (second >= 0x40) {
        OnPreambleAddress(first, second);
    } else if (IsMiscControl(first) && second >= 0x20 && second <= 0x2F) {
        HandleMiscCode(CaptionCode(second));
    } else if (first == 0x17 && second >= 0x21 && second <= 0x23) {
        OnTabOffset(second);
    } else if (IsPrefix(first)) {
        prefix_ = first;
        HandlePrefixed(second);
    }
}

void CaptionPairParser::HandleMiscCode(CaptionCode code) {
    // The mode changes before OnMiscCode, since a handler may ask IsInCaptionMode.
    if (code == kTextRestart || code == kResumeTextDisplay) mode_ = Mode::kText;
    if (code == kResumeCaptionLoading || (code >= kRollUp2 && code <= kRollUp4) ||
        code == kResumeDirectCaptioning || code == kEndOfCaption)
        mode_ = Mode::kCaption;
    OnMiscCode(code);
}

void CaptionPairParser::HandlePrefixed(uint8_t code) {
    const uint8_t prefix = std::exchange(prefix_, 0);
    // This range keeps the handlers' table lookups in bounds: 0x30 to 0x3F for special characters,
    // 0x20 to 0x3F for extended ones.
    if (code < 0x20 || code > 0x3F) return;
    if (prefix == kSpecialPrefix && code < 0x30) return OnMidRowCode(code);
    OnPrefixedCharacter(prefix, code);
}

void CaptionPairParser::HandleCharacter(uint8_t code) {
    if (prefix_) return HandlePrefixed(code);
    if (code >= 0x20) OnBasicCharacter(code);
}

}  // namespace av
