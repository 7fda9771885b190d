/*
 * Looks for the pack that closes an MXF file. The start of the file is searched for a partition
 * key, whose fields tell the footer's place, and the footer's own key must stand there. Where that
 * place is 0, the last four bytes lead back to a random index instead.
 */
#include "platform/codecs/MXFIndex.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

namespace platform {
namespace {

constexpr uint8_t kPartition[] = {0x06, 0x0E, 0x2B, 0x34, 0x02, 0x05, 0x01,
                                  0x01, 0x0D, 0x01, 0x02, 0x01, 0x01};
constexpr size_t kKey = 16;
constexpr uint8_t kFooter = 4, kRandomIndex = 0x11;  // the key's byte behind those

uint64_t GetBE(std::span<const uint8_t> bytes) {
    uint64_t value = 0;
    for (const uint8_t byte : bytes) value = value << 8 | byte;
    return value;
}

std::vector<uint8_t> Read(const ByteSource& file, int64_t position, size_t size) {
    std::vector<uint8_t> bytes(size);
    // A failed read counts as no bytes, so the vector's size tells how much there was.
    bytes.resize(position < 0 || position >= file.length
                     ? 0
                     : size_t(std::max<int64_t>(file.readAt(bytes.data(), size, position), 0)));
    return bytes;
}

bool HasPackAt(const ByteSource& file, int64_t position, uint8_t kind) {
    const std::vector<uint8_t> key = Read(file, position, kKey);
    return key.size() == kKey && std::ranges::equal(std::span(key).first(sizeof kPartition), kPartition) &&
           key[sizeof kPartition] == kind;
}

}  // namespace

bool HasMXFIndex(const ByteSource& file) {
    constexpr size_t kMostBefore = 64 << 10, kFooterPlace = 24, kPlaceSize = 8;
    const std::vector<uint8_t> head = Read(file, 0, kMostBefore + 64);
    const auto header = std::ranges::search(head, kPartition).begin();
    const auto start = size_t(header - head.begin()), length = start + kKey;
    // Where no key was found, `start` is the head's size, and this ends the search too.
    if (length >= head.size()) return false;
    // A length byte with its top bit set tells how many more follow it. With 0x83 at 16 the fields
    // begin at 20, and the footer's place is read from 44 to 51.
    const size_t fields = length + 1 + (head[length] & 0x80 ? head[length] & 0x7F : 0),
                 place = fields + kFooterPlace;
    if (place + kPlaceSize > head.size()) return false;
    const uint64_t footer = GetBE(std::span(head).subspan(place, kPlaceSize));
    // The footer's place counts from the header's key, which may itself lie behind other bytes.
    if (footer > 0 && footer < uint64_t(file.length))
        return HasPackAt(file, int64_t(start + footer), kFooter);
    // Some writers only say in the file's last bytes where its parts are.
    const std::vector<uint8_t> size = Read(file, file.length - 4, 4);
    return footer == 0 && size.size() == 4 &&
           HasPackAt(file, file.length - int64_t(GetBE(size)), kRandomIndex);
}

}  // namespace platform
