/*
 * Turns the codes that CaptionPairParser tells apart into caption events by moving a pen, the cell
 * that holds the current position and attributes. Emit places a character and steps on, Erase and
 * Backspace take cells back, and Send adds channel and time before client_ is called. The QTExport
 * class gathers bytes into timed runs for its target.
 */
#include "Lib/AV/captions/eia608/USClosedCaptionDecoder.h"

#include <algorithm>
#include <string_view>

namespace av {
namespace {

using namespace std::literals;

// From the code 0x20 on; the special ones from 0x30 on, with a 0 for the transparent space.
constexpr auto kBasicCharacters =
    u" !\"#$%&’()á+,-./0123456789:;<=>?@ABCDEFGHIJKLMNOPQRSTUVWXYZ[é]íóúabcdefghijklmnopqrstuvwxyzç÷Ññ█"sv;
constexpr auto kSpecialCharacters = u"®°½¿™¢£♩à\0èâêîôû"sv;
constexpr std::u16string_view kExtendedCharacters[] = {u"ÁÉÓÚÜü‘¡*'━©℠•“”ÀÂÇÈÊËëÎÏïÔÙùÛ«»",
                                                       u"ÃãÍÌìÒòÕõ{}\\^_|~ÄäÖöß¥¤┃ÅåØø┏┓┗┛"};
// The lookups below aren't checked at run time; they rely on these sizes and on the code ranges
// that the parser passes.
static_assert(kBasicCharacters.size() == 96 && kSpecialCharacters.size() == 16 &&
              kExtendedCharacters[0].size() == 32 && kExtendedCharacters[1].size() == 32);

// By the low bits of the first byte.
constexpr uint8_t kPreambleRows[] = {11, 1, 3, 12, 14, 5, 7, 9};
constexpr int32_t kItalicStyle = 7;  // in the place of a color

}  // namespace

void USClosedCaptionDecoder::OnPreambleAddress(uint8_t first, uint8_t second) {
    const bool isIndent = second & 0x10;
    const int32_t style = second >> 1 & 7;
    // For 0x14 0x76 the row is 14 + 1 = 15 and, with an indent of 3 * 4, the column is 13; 0x10
    // has just row 11.
    pen_.row = kPreambleRows[first & 7] + (first != 0x10 && (second & 0x20));
    pen_.column = uint8_t(isIndent ? style * 4 + 1 : 1);
    pen_.color = isIndent || style == kItalicStyle ? 0 : style;
    pen_.italic = !isIndent && style == kItalicStyle;
    pen_.underline = second & 1;
    Send({.kind = tClosedCaptionEventData::kControl, .code = kPreambleEvent});
}

void USClosedCaptionDecoder::OnMiscCode(CaptionCode code) {
    if (code == kBackspace) return Backspace(GetColumn());
    if (code == kDeleteToEndOfRow) return Erase(true);
    if (code > kBackspace && code < kDeleteToEndOfRow) return;  // reserved
    if (code == kFlashOn) {
        pen_.flash = true;
        return Emit(CaptionCell::kAttributeSpace);
    }
    if (code == kCarriageReturn || code == kEndOfCaption) pen_.column = 1;
    Send(
        {.kind = tClosedCaptionEventData::kControl, .code = code == kTextRestart ? kTextRestartEvent : code});
}

void USClosedCaptionDecoder::OnTabOffset(uint8_t code) {
    pen_.column = uint8_t(std::min(pen_.column + code - 0x20, kCaptionColumns));
}

void USClosedCaptionDecoder::OnMidRowCode(uint8_t code) {
    // 0x28 gives style 4, red; 0x2E gives 7, italics that keep the color before.
    const int32_t style = code >> 1 & 7;
    pen_.italic = style == kItalicStyle;
    if (!pen_.italic) pen_.color = style;
    pen_.underline = code & 1;
    pen_.flash = false;
    Emit(CaptionCell::kAttributeSpace);
}

void USClosedCaptionDecoder::OnPrefixedCharacter(uint8_t prefix, uint8_t code) {
    if (prefix == 0x11) return Emit(kSpecialCharacters[code - 0x30]);
    // The raw column is passed: from 33, behind the last cell, it steps back to 32.
    Backspace(pen_.column);  // over the basic character that stands in for it on older decoders
    Emit(kExtendedCharacters[prefix - 0x12][code - 0x20]);
}

void USClosedCaptionDecoder::OnBasicCharacter(uint8_t code) {
    Emit(kBasicCharacters[code - 0x20]);
}

void USClosedCaptionDecoder::OnReset() {
    pen_ = kHome;
    // Bypasses Send, so the event's channel and time stay 0.
    client_({.kind = tClosedCaptionEventData::kReset});
}

void USClosedCaptionDecoder::Backspace(uint8_t from) {
    pen_.column = uint8_t(std::max(from - 1, 1));
    Erase(false);
}

void USClosedCaptionDecoder::Erase(bool toEnd) {
    Send({.kind = tClosedCaptionEventData::kErase,
          .erase = {.row = pen_.row, .column = GetColumn(), .toEnd = toEnd}});
}

void USClosedCaptionDecoder::Emit(char16_t character) {
    pen_.character = character;
    pen_.column = GetColumn();
    // 0 is the transparent space: the pen moves on and what stood there stays.
    if (character) Send({.kind = tClosedCaptionEventData::kCharacter, .cell = pen_});
    ++pen_.column;
}

void USClosedCaptionDecoder::Send(tClosedCaptionEventData event) {
    // Channel 2 is reported as 2 in caption mode and as 32 in any other.
    event.channel = IsInCaptionMode() ? GetChannel() : 16 * GetChannel();
    if (event.kind == event.kErase) event.erase.channel = event.channel;
    event.time = GetTime();
    client_(event);
}

void USClosedCaptionDecoderQTExport::WriteControl(uint8_t first, uint8_t second) {
    // Ends the text before it, so that a control pair becomes a run with its own time.
    EndRun();
    Write(first);
    Write(second);
    EndRun();
}

void USClosedCaptionDecoderQTExport::Write(uint8_t byte) {
    if (run_.empty()) runTime_ = GetTime();
    // Sets the top bit where the count of bits is even: 0x41 has two and becomes 0xC1.
    run_.push_back(std::popcount(byte) & 1 ? byte : byte | 0x80);
}

void USClosedCaptionDecoderQTExport::EndRun() {
    // An odd run is filled up with a zero, written as 0x80, so that the target gets whole pairs.
    if (run_.size() % 2) Write(0);
    if (!run_.empty()) target_(runTime_, run_);
    run_.clear();
}

}  // namespace av
