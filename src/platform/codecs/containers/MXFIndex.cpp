#include "platform/codecs/containers/MXFIndex.h"

#include <algorithm>
#include <array>
#include <span>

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

/// With the header partition, which other bytes may precede.
std::vector<uint8_t> ReadHead(const ByteSource& file) {
    constexpr size_t kMostBefore = 64 << 10;
    return Read(file, 0, kMostBefore + 64);
}

size_t FindHeader(const std::vector<uint8_t>& head) {
    return size_t(std::ranges::search(head, kPartition).begin() - head.begin());
}

/// A key, and the length of what follows it.
struct Header {
    std::vector<uint8_t> key;
    int64_t end, size;  // of the header, in the file; of what follows

    /// None where there is no whole one.
    static std::optional<Header> Read(const ByteSource& file, int64_t position) {
        constexpr uint8_t kStart[] = {0x06, 0x0E, 0x2B, 0x34};
        constexpr size_t kMostLength = 9;
        std::vector<uint8_t> bytes = platform::Read(file, position, kKey + kMostLength);
        if (bytes.size() <= kKey || !std::ranges::equal(std::span(bytes).first(sizeof kStart), kStart))
            return std::nullopt;
        const uint8_t first = bytes[kKey];
        const size_t more = first & 0x80 ? first & 0x7F : 0;
        if (first == 0x80 || kKey + 1 + more > bytes.size()) return std::nullopt;
        const uint64_t size = more ? GetBE(std::span(bytes).subspan(kKey + 1, more)) : first;
        const int64_t end = position + int64_t(kKey + 1 + more);
        if (size > uint64_t(file.length - end)) return std::nullopt;
        bytes.resize(kKey);
        return Header{std::move(bytes), end, int64_t(size)};
    }

    bool IsPicture() const {
        constexpr uint8_t kEssence[] = {0x01, 0x02, 0x01, 0x01, 0x0D, 0x01, 0x03, 0x01};
        constexpr uint8_t kKinds[] = {0x05, 0x15, 0x18};  // D-10, others, DV with its audio
        return std::ranges::equal(std::span(key).subspan(4, sizeof kEssence), kEssence) &&
               std::ranges::count(kKinds, key[12]) > 0;
    }
};

}  // namespace

MXFPictures::MXFPictures(const ByteSource& file) : file_(file), next_(int64_t(FindHeader(ReadHead(file)))) {}

std::optional<MXFPictures::Picture> MXFPictures::Find(int64_t number) {
    constexpr int64_t kMost = 10'000'000;  // days
    while (next_ >= 0 && int64_t(places_.size()) <= std::min(number, kMost)) FindNext();
    if (number < 0 || places_.empty()) return std::nullopt;
    const int64_t found = std::min(number, int64_t(places_.size()) - 1);
    const int64_t place = places_[size_t(found)];
    const std::optional<Header> header = Header::Read(file_, place);
    return header ? std::optional(Picture{found, place, header->size}) : std::nullopt;
}

void MXFPictures::FindNext() {
    const std::optional<Header> header = Header::Read(file_, next_);
    if (header && header->IsPicture()) {
        if (track_.empty()) track_ = header->key;
        if (header->key == track_) places_.push_back(next_);
    }
    next_ = header ? header->end + header->size : -1;
}

bool HasMXFIndex(const ByteSource& file) {
    constexpr size_t kFooterPlace = 24, kPlaceSize = 8;
    const std::vector<uint8_t> head = ReadHead(file);
    const size_t start = FindHeader(head), length = start + kKey;
    if (length >= head.size()) return false;
    const size_t fields = length + 1 + (head[length] & 0x80 ? head[length] & 0x7F : 0),
                 place = fields + kFooterPlace;
    if (place + kPlaceSize > head.size()) return false;
    const uint64_t footer = GetBE(std::span(head).subspan(place, kPlaceSize));
    if (footer > 0 && footer < uint64_t(file.length))
        return HasPackAt(file, int64_t(start + footer), kFooter);
    // Some writers only say in the file's last bytes where its parts are.
    const std::vector<uint8_t> size = Read(file, file.length - 4, 4);
    return footer == 0 && size.size() == 4 &&
           HasPackAt(file, file.length - int64_t(GetBE(size)), kRandomIndex);
}

}  // namespace platform
