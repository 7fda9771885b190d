// Several places presented as one stream: stripped transport streams, title sets in parts, lists of pieces.
#include "core/ASCII.h"
#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/Zeros.h"
#include "core/files/CBigFile.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <cstring>
#include <span>
#include <utility>

namespace {

constexpr int64_t kPacketSize = 188;
constexpr int64_t kMostInPart = 1 << 30;  // of a title set

/// Five sync bytes in a row, or those of a shorter file.
bool HasPackets(std::span<const uint8_t> bytes, size_t first, size_t packetSize) {
    if (first >= bytes.size()) return false;
    const size_t end = std::min(bytes.size(), first + 5 * packetSize);
    for (size_t i = first; i < end; i += packetSize)
        if (bytes[i] != 0x47) return false;
    return true;
}

constexpr size_t kLookahead = 3 * 204;

/// How far behind its usual place a packet of another size begins: bytes may be missing before it.
size_t FindPacketShift(const TransportLayout& layout, std::span<const uint8_t> bytes, size_t last) {
    bytes = bytes.first(std::min(bytes.size(), 3 * layout.packetSize));
    const auto hasPackets = [&](size_t shift) {
        return HasPackets(bytes, shift + layout.prefixSize, layout.packetSize);
    };
    if (hasPackets(last)) return last;
    for (size_t shift = 0; shift + layout.packetSize + layout.prefixSize < bytes.size(); ++shift)
        if (shift < layout.packetSize && hasPackets(shift)) return shift;
    return last;
}

/// The name of a title set's part: what stands before its number, the number and what follows.
struct PartName {
    std::string head, tail;
    int number = -1;
    size_t digits = 0;

    explicit PartName(const std::string& name) {
        const std::string upper = UpperCase(name);
        const size_t length = upper.size();
        if (length < 6) return;
        const std::string type = upper.substr(length - 4);
        const char last = upper[length - 5], before = upper[length - 6];
        if ((type == ".VOB" || type == ".AOB") && before == '_' && last >= '1' && last <= '9') {
            digits = 1;
        } else if (type == ".EVO" && length >= 7 && upper[length - 7] == 'T' &&
                   std::isdigit(uint8_t(before)) && std::isdigit(uint8_t(last))) {
            digits = 2;
        } else {
            return;
        }
        head = name.substr(0, length - 4 - digits);
        tail = name.substr(length - 4);
        number = std::stoi(name.substr(head.size(), digits));
    }

    std::string WithNumber(int other) const {
        std::string text = std::to_string(other);
        text.insert(0, digits - std::min(digits, text.size()), '0');
        return head + text + tail;
    }
    int Last() const { return digits == 1 ? 9 : 99; }
};

/// A set from a stranger could hold a link to any file, whose bytes would become the film's audio. So a link
/// counts only when it leads to a program stream.
bool IsPart(const TFSSpec& file) {
    constexpr uint8_t kPackStart[] = {0, 0, 1, 0xBA};
    const std::string path = file.GetPOSIXPath();
    platform::FileInfo info;
    if (platform::GetFileInfo(path, info) != 0 || info.kind != platform::FileInfo::kFile || info.size == 0)
        return false;
    if (platform::GetFileInfo(path, info, false) == 0 && info.kind != platform::FileInfo::kLink) return true;
    platform::InputFile part;
    uint8_t start[sizeof kPackStart];
    size_t read = 0;
    return part.Open(path) == 0 && part.ReadAt(start, sizeof start, 0, read) == 0 && read == sizeof start &&
           std::ranges::equal(start, kPackStart);
}

/// Where a part of a DVD-Video title set begins in the whole set, by the first of its navigation packs.
std::optional<int64_t> FindPlaceInSet(CBigFile& part) {
    constexpr size_t kSectorSize = 2048, kLongestUnit = 2 << 20;  // one pack begins each half a second or so
    constexpr size_t kControlPacket = 0x26, kSearchPacket = 0x400;
    constexpr uint32_t kPrivateStream2 = 0x1BF;
    std::vector<uint8_t> bytes(kLongestUnit);
    bytes.resize(part.ReadAtMost(bytes.data(), bytes.size(), 0));
    for (size_t at = 0; at + kSectorSize <= bytes.size(); at += kSectorSize) {
        const ByteReader pack(std::span<const uint8_t>(bytes).subspan(at, kSectorSize));
        if (pack.At(kControlPacket).BE32() != kPrivateStream2 ||
            pack.At(kSearchPacket).BE32() != kPrivateStream2)
            continue;
        const uint32_t sector = pack.At(kControlPacket + 7).BE32();
        if (sector == pack.At(kSearchPacket + 11).BE32())
            return int64_t(sector) * int64_t(kSectorSize) - int64_t(at);
    }
    return {};
}

}  // namespace

int64_t FindContent(CBigFile& file, int64_t position) {
    constexpr int64_t kOwnZeros = 4;  // contents may begin with some: start codes, the prefixes of packets
    std::array<uint8_t, 4096> block;
    const auto read = [&](int64_t at) {
        return std::span(block).first(file.ReadAtMost(block.data(), block.size(), at));
    };
    const int64_t blockSize = int64_t(block.size()), length = file.GetLength(),
                  last = std::max(length - blockSize, position);
    int64_t empty = position, content = position;
    while (IsAllZero(read(content))) {
        if (content == last) return length;
        empty = content;
        // Some hundred places in the largest file.
        content = std::min(content + 2 * blockSize + (content - position) / 64, last);
    }
    while (content - empty > blockSize) {
        const int64_t middle = empty + (content - empty) / 2;
        (IsAllZero(read(middle)) ? empty : content) = middle;
    }
    const std::span<const uint8_t> bytes = read(content);
    const int64_t zeros = std::ranges::find_if(bytes, std::identity()) - bytes.begin();
    return std::max(content + zeros - kOwnZeros, position);
}

constexpr size_t kLayoutSize = 6 * 204;  // bytes that tell it

static std::optional<TransportLayout> FindLayout(std::span<const uint8_t> bytes) {
    constexpr TransportLayout kLayouts[] = {{0, 188, 0}, {0, 192, 4}, {0, 204, 0}};
    // One byte proves nothing: a short text may begin with "G".
    for (const TransportLayout& layout : kLayouts)
        if (layout.prefixSize + layout.packetSize < bytes.size() &&
            HasPackets(bytes, layout.prefixSize, layout.packetSize))
            return layout;
    for (TransportLayout layout : kLayouts)
        for (size_t first = 0; first < layout.packetSize; ++first)
            if (first + layout.prefixSize + 5 * layout.packetSize <= bytes.size() &&
                HasPackets(bytes, first + layout.prefixSize, layout.packetSize)) {
                layout.first = int64_t(first);
                return layout;
            }
    return std::nullopt;
}

/// Of the packets that follow the place.
static std::optional<TransportLayout> FindLayoutAt(CBigFile& file, int64_t place) {
    std::array<uint8_t, kLayoutSize> bytes;
    std::optional<TransportLayout> layout =
        FindLayout(std::span(bytes).first(file.ReadAtMost(bytes.data(), bytes.size(), place)));
    if (layout) layout->first += place;
    return layout;
}

std::optional<TransportLayout> TransportLayout::Find(CBigFile& file) {
    return FindLayoutAt(file, FindContent(file));
}

void CTransportStreamFile::OpenDataFork(int permission) {
    runs_.clear();
    CBigFile::OpenDataFork(permission);
    runs_ = FindRuns();  // still reads the plain file
}

/// The packets whose size is another one at `to` than at `from` begin there.
static TransportLayout FindChange(CBigFile& file, int64_t from, int64_t to, TransportLayout layout) {
    while (to - from > 1) {
        const int64_t middle = from + (to - from) / 2;
        const std::optional<TransportLayout> found = FindLayoutAt(file, middle);
        const bool isBehind = found && found->packetSize == layout.packetSize;
        if (isBehind) layout = *found;
        (isBehind ? to : from) = middle;
    }
    return layout;
}

/// Looks at a few places only: on slow disks each takes its time.
std::vector<CTransportStreamFile::Run> CTransportStreamFile::FindRuns() {
    constexpr int64_t kPlaces = 4;
    std::vector<Run> runs = {{0, TransportLayout::Find(*this).value_or(TransportLayout())}};
    const int64_t first = runs[0].layout.first, last = GetLength() - int64_t(kLayoutSize);
    int64_t known = first;  // lies in the last run
    for (int64_t i = 1; i <= kPlaces; ++i) {
        const int64_t place = first + (last - first) * i / kPlaces;
        if (place <= known) break;
        const std::optional<TransportLayout> layout = FindLayoutAt(*this, place);
        if (!layout) continue;
        if (layout->packetSize != runs.back().layout.packetSize) {
            const TransportLayout next = FindChange(*this, known, place, *layout);
            const int64_t packets = runs.back().Present(next.first) / kPacketSize;  // the last may be cut off
            runs.push_back({packets * kPacketSize, next});
        }
        known = place;
    }
    return runs;
}

/// Where the file's place lies in the presented stream.
int64_t CTransportStreamFile::Run::Present(int64_t place) const {
    const int64_t length = std::max<int64_t>(place - layout.first, 0),
                  packetSize = int64_t(layout.packetSize);
    return start + length / packetSize * kPacketSize +
           std::clamp<int64_t>(length % packetSize - int64_t(layout.prefixSize), 0, kPacketSize);
}

int64_t CTransportStreamFile::GetLength() {
    const int64_t length = CBigFile::GetLength();
    return runs_.empty() ? length : runs_.back().Present(length);
}

int64_t CTransportStreamFile::GetEmptyStart() const {
    if (runs_.empty()) return 0;
    const TransportLayout& layout = runs_.front().layout;
    return layout.first / int64_t(layout.packetSize) * kPacketSize;
}

size_t CTransportStreamFile::ReadAtMost(void* buffer, size_t count, int64_t position) {
    if (position < 0) ThrowLException(kErrBadParameter);
    if (runs_.empty()) return CBigFile::ReadAtMost(buffer, count, position);
    auto next = std::ranges::upper_bound(runs_, position, {}, &Run::start);
    size_t done = 0;
    for (size_t piece = 0; done < count; done += piece) {
        const int64_t at = position + int64_t(done), end = next == runs_.end() ? INT64_MAX : next->start;
        const size_t wanted = size_t(std::min(int64_t(count - done), end - at));
        piece = ReadRun(*std::prev(next), static_cast<uint8_t*>(buffer) + done, wanted, at);
        if (piece < wanted || next == runs_.end()) return done + piece;
        ++next;
    }
    return done;
}

size_t CTransportStreamFile::ReadRun(const Run& run, uint8_t* buffer, size_t count, int64_t position) {
    const TransportLayout& layout = run.layout;
    const int64_t first = layout.first, packetSize = int64_t(layout.packetSize);
    if (packetSize == kPacketSize) return CBigFile::ReadAtMost(buffer, count, first + position - run.start);
    count = size_t(std::clamp<int64_t>(GetLength() - position, 0, int64_t(count)));
    std::vector<uint8_t> packets;
    size_t done = 0;
    while (done < count) {
        // A run of whole packets at once, then their contents alone.
        constexpr int64_t kMaxPackets = 4096;
        const int64_t at = position - run.start + int64_t(done);
        const int64_t skipped = at % kPacketSize;
        const int64_t wanted =
            std::min((skipped + int64_t(count - done) + kPacketSize - 1) / kPacketSize, kMaxPackets);
        packets.resize(size_t(wanted * packetSize) + kLookahead);
        const size_t read =
            CBigFile::ReadAtMost(packets.data(), packets.size(), first + at / kPacketSize * packetSize);
        const size_t before = done;
        size_t shift = 0;
        for (size_t packet = 0; packet < size_t(wanted * packetSize) && done < count;
             packet += size_t(packetSize)) {
            shift = FindPacketShift(layout, std::span(packets).first(read).subspan(std::min(packet, read)),
                                    shift);
            const size_t from = packet == 0 ? size_t(skipped) : 0;
            const size_t start = packet + shift + layout.prefixSize + from;
            if (start >= read) break;
            const size_t piece = std::min({size_t(kPacketSize) - from, count - done, read - start});
            std::memcpy(buffer + done, &packets[start], piece);
            done += piece;
        }
        if (done == before) break;
    }
    return done;
}

CVOBFile::CVOBFile(const TFSSpec& part, int64_t partSize) : CBigFile(part), partSize_(partSize) {}

CVOBFile::~CVOBFile() = default;

bool CVOBFile::IsSetPartFile(const TFSSpec& location, int* partNumber) {
    const PartName name(location.GetNameBytes());
    if (partNumber && name.number >= 0) *partNumber = name.number;
    return name.number >= 0;
}

void CVOBFile::OpenDataFork(int permission) {
    Close();
    const PartName name(GetLocation().GetNameBytes());
    TFSSpec folder;
    if (name.number < 0 || !GetLocation().TryGetParentFSRef(folder)) ThrowLException(kErrNotFound);
    const auto part = [&](int number) { return folder.Child(std::string_view(name.WithNumber(number))); };

    // Sectors count from part 1, whether it's there or not. Others may stand alone.
    int first = name.number;
    while (first > 1 && IsPart(part(first - 1))) --first;
    // The parts of a DVD are as long as the first, but for the last. So the film goes on behind one that is
    // gone or was cut off, and the navigation packs tell where.
    const bool mayHaveGaps = name.digits == 1;
    std::vector<Part> parts;
    bool isWhole = true;  // so far
    int64_t end = 0, usual = 0, missing = 0;
    for (int number = first; number <= name.Last(); ++number) {
        if (!IsPart(part(number))) {
            if (!mayHaveGaps) break;
            isWhole = false;
            ++missing;
            continue;
        }
        auto file = std::make_unique<CBigFile>(part(number));
        file->OpenDataFork(permission);
        int64_t start = end;
        if (mayHaveGaps && !parts.empty() && usual >= partSize_)
            start = std::max(start, parts.back().start + usual);
        start += std::exchange(missing, 0) * usual;
        if (first == 1 && !isWhole) {
            const int64_t place = FindPlaceInSet(*file).value_or(-1);
            if (place >= end && place <= int64_t(number - 1) * kMostInPart) start = place;
        }
        const int64_t length = file->GetLength();
        isWhole = isWhole && length >= partSize_;
        if (parts.empty()) usual = length;
        if (start > end) parts.push_back({nullptr, end, start - end});
        parts.push_back({std::move(file), start, length});
        end = start + length;
    }
    if (parts.empty()) ThrowLException(kErrNotFound);
    parts_ = std::move(parts);
}

bool CVOBFile::IsOpen() const {
    return !parts_.empty();
}

void CVOBFile::Close() {
    parts_.clear();
}

int64_t CVOBFile::GetLength() {
    return parts_.empty() ? 0 : parts_.back().start + parts_.back().length;
}

size_t CVOBFile::ReadAtMost(void* buffer, size_t count, int64_t position) {
    if (position < 0) ThrowLException(kErrBadParameter);
    size_t done = 0;
    for (const Part& part : parts_) {
        const int64_t at = position + int64_t(done) - part.start;
        if (at >= part.length) continue;
        const size_t wanted = size_t(std::min<int64_t>(int64_t(count - done), part.length - at));
        uint8_t* const target = static_cast<uint8_t*>(buffer) + done;
        size_t read = part.file ? part.file->ReadAtMost(target, wanted, at) : 0;
        if (&part != &parts_.back()) {
            std::memset(target + read, 0, wanted - read);
            read = wanted;
        }
        done += read;
        if (done == count || read < wanted) break;
    }
    return done;
}

CVectoredFile::CVectoredFile(std::shared_ptr<CBigFile> source, std::vector<Extent> extents)
    : CBigFile(source->GetLocation()), source_(std::move(source)), extents_(std::move(extents)) {
    if (!source_->IsOpen()) source_->OpenDataFork();
    const int64_t sourceLength = source_->GetLength();
    int64_t length = 0;
    for (Extent& extent : extents_) {
        if (extent.offset < 0 || extent.length < 0) ThrowLException(kErrBadParameter);
        extent.length = std::clamp<int64_t>(sourceLength - extent.offset, 0, extent.length);
        starts_.push_back(length);
        if (length > INT64_MAX - extent.length) ThrowLException(kErrBadParameter);
        length += extent.length;
    }
    starts_.push_back(length);
}

void CVectoredFile::OpenDataFork(int permission) {
    if (!source_->IsOpen()) source_->OpenDataFork(permission);
}

bool CVectoredFile::IsOpen() const {
    return source_->IsOpen();
}

void CVectoredFile::Close() {
    source_->Close();
}

int64_t CVectoredFile::GetLength() {
    return starts_.back();
}

size_t CVectoredFile::ReadAtMost(void* buffer, size_t count, int64_t position) {
    if (position < 0) ThrowLException(kErrBadParameter);
    size_t done = 0;
    // The last extent that begins at or before the position; those that are empty are stepped over.
    size_t index = size_t(std::upper_bound(starts_.begin(), starts_.end(), position) - starts_.begin()) - 1;
    for (; index < extents_.size() && done < count; ++index) {
        const int64_t skipped = position + int64_t(done) - starts_[index];
        const size_t wanted =
            size_t(std::min<int64_t>(extents_[index].length - skipped, int64_t(count - done)));
        const size_t read = source_->ReadAtMost(static_cast<uint8_t*>(buffer) + done, wanted,
                                                extents_[index].offset + skipped);
        done += read;
        if (read < wanted) break;
    }
    return done;
}
