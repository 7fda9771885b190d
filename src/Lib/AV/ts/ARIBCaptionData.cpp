/*
 * Cuts a data group out of packed bytes and finds the first language that management data tells;
 * the group only views the caller's bytes, which must outlive it.
 */
#include "Lib/AV/ts/ARIBCaptionData.h"

#include "core/ByteReader.h"

#include <algorithm>

namespace av {

ARIBDataGroup ARIBDataGroup::Read(std::span<const uint8_t> bytes) {
    ByteReader in(bytes);
    // The mask drops the top bit, which tells the sets apart: 0x00 and 0x80 both give 0, 0x04 and
    // 0x84 both give 1.
    const int id = in.U8() >> 2 & 0x1F;
    in.Skip(2);  // link numbers
    const std::span<const uint8_t> data = in.Bytes(in.BE16());
    in.Skip(2);  // CRC
    return in.IsGood() ? ARIBDataGroup{id, data} : ARIBDataGroup();
}

std::string_view ARIBDataGroup::GetLanguage() const {
    constexpr int kOffsetTime = 2, kTimeSize = 5;  // TMD
    ByteReader in(data);
    if (id != kManagement) return {};
    if (in.U8() >> 6 == kOffsetTime) in.Skip(kTimeSize);
    if (const int languageCount = in.U8(); languageCount == 0) return {};
    if (const int displayMode = in.U8() & 15; displayMode >= 12 && displayMode <= 14)
        in.Skip(1);  // condition
    const std::string_view language = in.Text(3);
    return std::ranges::all_of(language, [](char letter) { return letter >= 'a' && letter <= 'z'; })
               ? language
               : std::string_view();
}

}  // namespace av
