// Property lists in their binary form: "bplist00", the objects, a table of their offsets, and a trailer that
// tells where the table and the topmost object are. All numbers are big-endian.
#include "platform/base/PropertyListFormats.h"

#include <unicode/ustring.h>

#include <algorithm>
#include <bit>
#include <string_view>

namespace platform {

namespace {

// The high half of an object's first byte; the low half tells the size.
enum Kind : uint8_t {
    kSingle = 0x0,  // null, false or true
    kInteger = 0x1,
    kReal = 0x2,
    kDate = 0x3,
    kData = 0x4,
    kASCII = 0x5,
    kUTF16 = 0x6,
    kUTF8 = 0x7,
    kUID = 0x8,
    kArray = 0xA,
    kSet = 0xC,
    kDictionary = 0xD,
};
constexpr uint8_t kFalse = 0x08, kTrue = 0x09;
// In place of a size, this low half announces an integer object that holds the count: 0x5F 0x10
// 0x14 starts an ASCII string of 20 bytes.
constexpr uint8_t kCountFollows = 0x0F;
constexpr size_t kTrailerSize = 32;

// Thrown from whatever depth the reader has reached, and turned into an empty result by
// ParseBinaryPropertyList.
struct NotAPropertyList {};

// Read takes the sizes and the table from the trailer, then ReadObject follows references down
// from the topmost object. The limits that Read checks are what the later unchecked table lookups
// rely on.
class Reader {
public:
    explicit Reader(std::span<const uint8_t> bytes) : bytes_(bytes), budget_(GetBudget(bytes.size())) {}

    PropertyValue Read() {
        if (bytes_.size() < 8 + kTrailerSize) throw NotAPropertyList();
        const size_t trailer = bytes_.size() - kTrailerSize;
        offsetSize_ = bytes_[trailer + 6];
        referenceSize_ = bytes_[trailer + 7];
        objectCount_ = Number(trailer + 8, 8);
        const uint64_t top = Number(trailer + 16, 8);
        table_ = Number(trailer + 24, 8);
        // The order matters: the offset size must not be zero before the division, nor the table
        // lie behind the trailer before the subtraction. Dividing also keeps a huge object count
        // from overflowing a product. With the trailer at 108, the table at 100 and offsets of two
        // bytes, four objects are the most.
        if (offsetSize_ < 1 || offsetSize_ > 8 || referenceSize_ < 1 || referenceSize_ > 8 ||
            table_ > trailer || objectCount_ > (trailer - table_) / offsetSize_) {
            throw NotAPropertyList();
        }
        return ReadObject(top, 0);
    }

private:
    // Objects may be shared, so a small file can stand for an endless tree: what is built from it must stay
    // in proportion to its size.
    static size_t GetBudget(size_t fileSize) {
        // A file of 1 MB may spend 64 + 32 = 96 MB; no file gets more than 2 GB.
        return std::min<size_t>((64 << 20) + 32 * fileSize, size_t(2) << 30);
    }
    void Spend(size_t size) {
        if (size > budget_) throw NotAPropertyList();
        budget_ -= size;
    }

    // Objects must end before the offset table. Comparing the count with what is left, instead of
    // adding it to the position, keeps huge values from wrapping around.
    std::span<const uint8_t> Bytes(uint64_t at, uint64_t count) const {
        if (at > table_ || count > table_ - at) throw NotAPropertyList();
        return bytes_.subspan(at, count);
    }

    // Checks no bounds: the caller has to know that the bytes are there, mostly by calling Bytes
    // first. The bytes 01 2C give 300.
    uint64_t Number(uint64_t at, size_t size) const {
        uint64_t value = 0;
        for (size_t i = 0; i < size; ++i) value = value << 8 | bytes_[at + i];
        return value;
    }

    PropertyValue ReadObject(uint64_t index, int level) {
        constexpr int kDeepestLevel = 256;
        // An object that contains itself isn't recognized as such; it ends here when the level
        // passes 256, or earlier in Spend.
        if (index >= objectCount_ || level > kDeepestLevel) throw NotAPropertyList();
        Spend(sizeof(PropertyValue));
        uint64_t at = Number(table_ + index * offsetSize_, offsetSize_);
        const uint8_t marker = Bytes(at++, 1)[0];
        const uint8_t low = marker & 0x0F;
        // These kinds come before the count is read, since their low half is no count, and 15
        // there doesn't mean that one follows.
        switch (marker >> 4) {
            case kSingle:
                if (marker == kTrue || marker == kFalse) return marker == kTrue;
                if (marker == 0) return {};
                throw NotAPropertyList();
            case kInteger:
                return ReadInteger(at, low);
            case kReal:
                return ReadReal(at, low);
            case kDate:
                // ReadReal returns a double or throws, so the pointer is never null.
                return PropertyDate{*ReadReal(at, low).As<double>()};
            case kUID:  // as XML shows it
                // The low half is the size less one here, no power of two: 0x81 has two bytes
                // behind it.
                Bytes(at, low + 1u);
                return PropertyDictionary{{"CF$UID", int64_t(Number(at, std::min<size_t>(low + 1u, 8)))}};
            default:
                break;
        }
        const uint64_t count = low == kCountFollows ? ReadCount(at) : low;
        switch (marker >> 4) {
            case kData:
                return ReadData(at, count);
            case kASCII:
            case kUTF8:
                return ReadUTF8(at, count, marker >> 4 == kASCII);
            case kUTF16:
                return ReadUTF16(at, count);
            case kArray:
            case kSet:
                return ReadArray(at, count, level);
            case kDictionary:
                return ReadDictionary(at, count, level);
            default:
                throw NotAPropertyList();
        }
    }

    // Moves the position past the count, so that the caller goes on at the contents. For 0x11 0x01
    // 0x2C it returns 300 and moves by three.
    uint64_t ReadCount(uint64_t& at) {
        const uint8_t marker = Bytes(at++, 1)[0];
        const uint64_t size = 1u << (marker & 0x0F);
        if (marker >> 4 != kInteger || size > 8) throw NotAPropertyList();
        Bytes(at, size);
        at += size;
        return Number(at - size, size);
    }

    PropertyValue ReadInteger(uint64_t at, uint8_t power) {
        const size_t size = size_t(1) << power;
        if (size > 16) throw NotAPropertyList();
        Bytes(at, size);
        // Eight bytes are taken as two's complement: all ones give -1.
        if (size <= 8) return int64_t(Number(at, size));  // shorter than 8 bytes: never negative
        // Sixteen bytes are one signed number in two halves. It stays an integer if the high half
        // merely repeats the sign of the low one. Otherwise it becomes real: a high half of -1
        // with a low half of 0 gives -2^64.
        const uint64_t high = Number(at, 8), low = Number(at + 8, 8);
        if (high == 0 && low <= INT64_MAX) return int64_t(low);
        if (high == UINT64_MAX && low > INT64_MAX) return int64_t(low);
        return double(int64_t(high)) * 0x1p64 + double(low);
    }

    PropertyValue ReadReal(uint64_t at, uint8_t power) {
        const size_t size = size_t(1) << power;
        if (size != 4 && size != 8) throw NotAPropertyList();
        Bytes(at, size);
        if (size == 4) return double(std::bit_cast<float>(uint32_t(Number(at, 4))));
        return std::bit_cast<double>(Number(at, 8));
    }

    PropertyValue ReadData(uint64_t at, uint64_t count) {
        const auto bytes = Bytes(at, count);
        Spend(bytes.size());
        return PropertyData(bytes.begin(), bytes.end());
    }

    PropertyValue ReadUTF8(uint64_t at, uint64_t count, bool onlyASCII) {
        const auto bytes = Bytes(at, count);
        Spend(bytes.size());
        const std::string text(bytes.begin(), bytes.end());
        UErrorCode error = U_ZERO_ERROR;
        int32_t units = 0;
        // Without a destination this only validates and counts UTF-16 units. Text that isn't empty
        // then reports a buffer overflow, which is expected, so just the error for invalid bytes
        // is tested. Pure ASCII has as many units as bytes; "é" has two bytes but one unit and is
        // refused as ASCII.
        u_strFromUTF8(nullptr, 0, &units, text.data(), int32_t(text.size()), &error);
        if (error == U_INVALID_CHAR_FOUND || (onlyASCII && size_t(units) != text.size()))
            throw NotAPropertyList();
        return text;
    }

    PropertyValue ReadUTF16(uint64_t at, uint64_t count) {
        // Keeps the doubling below from wrapping around.
        if (count > bytes_.size()) throw NotAPropertyList();
        const auto bytes = Bytes(at, count * 2);
        Spend(bytes.size() * 2);
        std::u16string units(count, u'\0');
        for (size_t i = 0; i < count; ++i) units[i] = char16_t(bytes[2 * i] << 8 | bytes[2 * i + 1]);
        // Three bytes for each unit are enough: a surrogate pair takes four for its two units, and
        // a lone surrogate becomes U+FFFD, which takes three.
        std::string text(count * 3, '\0');
        int32_t length = 0;
        UErrorCode error = U_ZERO_ERROR;
        u_strToUTF8WithSub(text.data(), int32_t(text.size()), &length, units.data(), int32_t(count), 0xFFFD,
                           nullptr, &error);
        text.resize(U_SUCCESS(error) ? size_t(length) : 0);
        return text;
    }

    uint64_t Reference(uint64_t list, uint64_t index) const {
        return Number(list + index * referenceSize_, referenceSize_);
    }

    PropertyValue ReadArray(uint64_t at, uint64_t count, int level) {
        if (count > bytes_.size()) throw NotAPropertyList();
        // One check covers the whole list of references, so Reference needs none of its own.
        Bytes(at, count * referenceSize_);
        PropertyArray array;
        for (uint64_t i = 0; i < count; ++i) array.push_back(ReadObject(Reference(at, i), level + 1));
        return array;
    }

    PropertyValue ReadDictionary(uint64_t at, uint64_t count, int level) {
        if (count > bytes_.size()) throw NotAPropertyList();
        Bytes(at, 2 * count * referenceSize_);
        PropertyDictionary dictionary;
        for (uint64_t i = 0; i < count; ++i) {
            const PropertyValue key = ReadObject(Reference(at, i), level + 1);
            if (!key.As<std::string>()) throw NotAPropertyList();
            // The references to the keys come first, then those to the values: with three entries,
            // key 1 is at place 1 and its value at place 4. Of equal keys the last one wins.
            dictionary[*key.As<std::string>()] = ReadObject(Reference(at, count + i), level + 1);
        }
        return dictionary;
    }

    std::span<const uint8_t> bytes_;
    size_t budget_;
    // Set by Read before the first object is read.
    size_t offsetSize_ = 0, referenceSize_ = 0;
    uint64_t objectCount_ = 0, table_ = 0;
};

}  // namespace

std::optional<PropertyValue> ParseBinaryPropertyList(std::span<const uint8_t> bytes) {
    try {
        return Reader(bytes).Read();
    } catch (const NotAPropertyList&) {
        return std::nullopt;
    }
}

}  // namespace platform
