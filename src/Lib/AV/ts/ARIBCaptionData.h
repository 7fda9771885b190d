// How the captions of ISDB broadcasts are packed (ARIB STD-B24), and which language they tell.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace av {

/// Their PES packets begin so; a data group follows.
constexpr uint32_t kARIBCaptionPacket = 0x80FFF0;

struct ARIBDataGroup {
    enum ID { kBroken = -1, kManagement = 0, kFirstLanguage = 1 };
    int id = kBroken;  // the sets A and B take turns, and have the same ids here
    std::span<const uint8_t> data = {};

    static ARIBDataGroup Read(std::span<const uint8_t> bytes);
    /// Of management data: the first one, in three small letters. Empty when it tells none.
    std::string_view GetLanguage() const;
};

}  // namespace av
