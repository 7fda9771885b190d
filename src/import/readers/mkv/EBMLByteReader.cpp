#include "import/readers/mkv/EBMLByteReader.h"

#include "core/ByteReader.h"

#include <algorithm>
#include <bit>

namespace {
// Headers of elements lie some kilobytes apart; reading much more at a time would read the whole movie.
constexpr size_t kReadAhead = 4096;
// More than the private data of any codec has.
constexpr int64_t kMaxBinarySize = 64 << 20;
}  // namespace

EBMLByteReader::EBMLByteReader(SourceFile file) : window_(std::move(file), kReadAhead) {}

void EBMLByteReader::Fail(OSStatus status) {
    if (IsGood()) status_ = status;
}

void EBMLByteReader::Seek(int64_t position) {
    status_ = noErr;
    position_ = std::clamp<int64_t>(position, 0, GetFileSize());
}

void EBMLByteReader::Skip(int64_t size) {
    if (size < 0 || size > GetFileSize() - position_) return Fail(kErrEndOfFile);
    position_ += size;
}

std::span<const uint8_t> EBMLByteReader::Take(int64_t size) {
    if (!IsGood()) return {};
    const auto bytes = window_.Read(position_, size);
    if (int64_t(bytes.size()) < size) {
        Fail(kErrEndOfFile);
        return {};
    }
    position_ += size;
    return bytes;
}

EBMLByteReader::Element EBMLByteReader::ReadElement() {
    int length = 1;
    Element element;
    element.id = uint32_t(ReadVInt(4, &length));
    element.id |= 1u << (7 * length);
    const uint64_t size = ReadVInt(8, &length);
    element.size = size == (uint64_t(1) << (7 * length)) - 1 ? kUnknownSize : int64_t(size);
    return element;
}

uint64_t EBMLByteReader::ReadVInt(int maximumLength, int* length) {
    const auto first = Take(1);
    if (first.empty()) return 0;
    const int size = std::countl_zero(first[0]) + 1;
    if (size > maximumLength) {
        Fail(kErrNoUsableStream);
        return 0;
    }
    if (length) *length = size;
    uint64_t value = first[0] & (0xFF >> size);
    if (size > 1) {
        for (const uint8_t byte : Take(size - 1)) value = value << 8 | byte;
    }
    return IsGood() ? value : 0;
}

int64_t EBMLByteReader::ReadSignedVInt() {
    int length = 1;
    const uint64_t value = ReadVInt(8, &length);
    return int64_t(value) - ((int64_t(1) << (7 * length - 1)) - 1);
}

uint64_t EBMLByteReader::ReadUInt(int64_t size) {
    if (size < 1 || size > 8) {
        Fail(kErrBadParameter);
        return 0;
    }
    uint64_t value = 0;
    for (const uint8_t byte : Take(size)) value = value << 8 | byte;
    return value;
}

int64_t EBMLByteReader::ReadSInt(int64_t size) {
    const int unused = 64 - 8 * int(std::clamp<int64_t>(size, 1, 8));
    return int64_t(ReadUInt(size) << unused) >> unused;
}

double EBMLByteReader::ReadFloat(int64_t size) {
    if (size != 4 && size != 8) {
        Fail(kErrBadParameter);
        return 0;
    }
    ByteReader in(Take(size));
    return size == 4 ? double(std::bit_cast<float>(in.BE32())) : std::bit_cast<double>(in.BE64());
}

std::vector<uint8_t> EBMLByteReader::ReadBinary(int64_t size) {
    if (size < 0 || size > kMaxBinarySize) {
        Fail(kErrEndOfFile);
        return {};
    }
    const auto bytes = Take(size);
    return {bytes.begin(), bytes.end()};
}

std::string EBMLByteReader::ReadString(int64_t size) {
    const auto bytes = ReadBinary(size);
    return {bytes.begin(), std::ranges::find(bytes, 0)};
}
