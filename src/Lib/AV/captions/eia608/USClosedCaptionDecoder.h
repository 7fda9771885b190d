// One channel of EIA-608 as caption events, or as byte pairs again for an export.
#pragma once

#include "Lib/AV/captions/eia608/CaptionPairParser.h"

#include <algorithm>
#include <functional>
#include <span>
#include <vector>

namespace av {

/// Gets events without a reference.
using CClosedCaptionClient = std::function<void(const tClosedCaptionEventData&)>;

/// Keeps cursor and pen; the screen is kept by whoever gets the events.
class USClosedCaptionDecoder : public CaptionPairParser {
public:
    USClosedCaptionDecoder(int32_t channel, CClosedCaptionClient client)
        : CaptionPairParser(channel), client_(std::move(client)) {}

private:
    void OnPreambleAddress(uint8_t first, uint8_t second) override;
    void OnMiscCode(CaptionCode code) override;
    void OnTabOffset(uint8_t code) override;
    void OnMidRowCode(uint8_t code) override;
    void OnPrefixedCharacter(uint8_t prefix, uint8_t code) override;
    void OnBasicCharacter(uint8_t code) override;
    void OnReset() override;

    uint8_t GetColumn() const { return std::min(pen_.column, uint8_t(kCaptionColumns)); }
    void Backspace(uint8_t from);
    void Erase(bool toEnd);
    void Emit(char16_t character);
    void Send(tClosedCaptionEventData event);

    static constexpr CaptionCell kHome = {.row = kCaptionRows, .column = 1};

    const CClosedCaptionClient client_;
    CaptionCell pen_ = kHome;  // behind the last column once that is written
};

/// Gets runs of pairs with their parity bits, and the time of the first.
using CaptionExportTarget = std::function<void(int64_t time, std::span<const uint8_t> pairs)>;

/// Writes the channel as CC1, every control code once and in a run of its own.
class USClosedCaptionDecoderQTExport : public CaptionPairParser {
public:
    USClosedCaptionDecoderQTExport(int32_t channel, CaptionExportTarget target)
        : CaptionPairParser(channel), target_(std::move(target)) {}
    ~USClosedCaptionDecoderQTExport() override { EndRun(); }

private:
    void OnPreambleAddress(uint8_t first, uint8_t second) override { WriteControl(first, second); }
    void OnMiscCode(CaptionCode code) override { WriteControl(0x14, uint8_t(code)); }
    void OnTabOffset(uint8_t code) override { WriteControl(0x17, code); }
    void OnMidRowCode(uint8_t code) override { WriteControl(0x11, code & 0xFE); }
    void OnPrefixedCharacter(uint8_t prefix, uint8_t code) override { WriteControl(prefix, code); }
    void OnBasicCharacter(uint8_t code) override { Write(code); }
    void OnReset() override { EndRun(); }

    void WriteControl(uint8_t first, uint8_t second);
    void Write(uint8_t byte);
    void EndRun();

    const CaptionExportTarget target_;
    std::vector<uint8_t> run_;
    int64_t runTime_ = 0;
};

}  // namespace av
