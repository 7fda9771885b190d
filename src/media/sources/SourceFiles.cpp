#include "media/sources/SourceFiles.h"

#include "Lib/AV/ts/TSPacket.h"
#include "core/ByteReader.h"
#include "core/Errors.h"
#include "media/discs/DVDTitleSet.h"
#include "media/mpeg/analysis/ContainerDetection.h"

#include <algorithm>
#include <cstring>

// Sectors of a Video CD: sync, address and sub-headers, the data, error correction.
static constexpr int64_t kSectorSize = 2352, kSectorHeader = 24, kSectorData = 2324;
// What the sub-header says that a sector is.
static constexpr size_t kSubmode = 18;
static constexpr uint8_t kLargeSector = 0x20, kContents = 0x0E;

int64_t CVCDFile::FindSectors(CBigFile& file) {
    constexpr uint8_t kSync[12] = {0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0};
    constexpr size_t kRIFFHeader = 44;
    const std::vector<uint8_t> bytes = ReadBeginning(file, kRIFFHeader + kSectorSize + sizeof kSync);
    const ByteReader in(bytes);
    const bool isRIFF = in.At(0).BE32() == FourCC("RIFF") && in.At(8).BE32() == FourCC("CDXA");
    const size_t first = isRIFF ? kRIFFHeader : 0;
    for (size_t sector = first; sector == first || sector + sizeof kSync <= bytes.size();
         sector += kSectorSize)
        if (sector + sizeof kSync > bytes.size() || std::memcmp(&bytes[sector], kSync, sizeof kSync) != 0)
            return -1;
    return int64_t(first);
}

void CVCDFile::OpenDataFork(int permission) {
    firstSector_ = -1;
    CBigFile::OpenDataFork(permission);
    const int64_t firstSector = FindSectors(*this);  // still reads the plain file
    if (firstSector >= 0) firstSector_ = SkipToFilm(firstSector);
}

/// A track begins with empty sectors, and the image of a whole disc with a track of files, in the smaller
/// sectors for data.
int64_t CVCDFile::SkipToFilm(int64_t firstSector) {
    constexpr int64_t kMaxSectors = 50000;  // 100 MB
    for (int64_t i = 0; i < kMaxSectors; ++i) {
        uint8_t header[kSectorHeader];
        const int64_t sector = firstSector + i * kSectorSize;
        if (ReadAtMost(header, sizeof header, sector) < sizeof header) break;
        if ((header[kSubmode] & kLargeSector) && (header[kSubmode] & kContents)) return sector;
    }
    return firstSector;
}

/// An empty sector between two tracks becomes a packet of padding: it isn't a piece that is missing.
static void MarkPadding(std::span<uint8_t> sector) {
    constexpr uint8_t kPadding[] = {0, 0, 1, 0xBE, (kSectorData - 6) >> 8, (kSectorData - 6) & 0xFF};
    constexpr uint8_t kEmpty[sizeof kPadding] = {};
    if (sector.size() < kSectorHeader + sizeof kPadding || sector[1] != 0xFF ||
        (sector[kSubmode] & kContents))
        return;
    uint8_t* const data = &sector[kSectorHeader];
    if (std::memcmp(data, kEmpty, sizeof kEmpty) == 0) std::memcpy(data, kPadding, sizeof kPadding);
}

int64_t CVCDFile::GetLength() {
    const int64_t length = CBigFile::GetLength();
    if (firstSector_ < 0) return length;
    const int64_t sectors = std::max<int64_t>(length - firstSector_, 0);
    return sectors / kSectorSize * kSectorData +
           std::clamp<int64_t>(sectors % kSectorSize - kSectorHeader, 0, kSectorData);
}

size_t CVCDFile::ReadAtMost(void* buffer, size_t count, int64_t position) {
    if (firstSector_ < 0) return CBigFile::ReadAtMost(buffer, count, position);
    if (position < 0) ThrowLException(kErrBadParameter);
    constexpr int64_t kMaxSectors = 256;
    std::vector<uint8_t> sectors;
    size_t done = 0;
    while (done < count) {
        const int64_t at = position + int64_t(done);
        const int64_t skipped = at % kSectorData;
        const int64_t run =
            std::min((skipped + int64_t(count - done) + kSectorData - 1) / kSectorData, kMaxSectors);
        sectors.resize(size_t(run * kSectorSize));
        sectors.resize(CBigFile::ReadAtMost(sectors.data(), sectors.size(),
                                            firstSector_ + at / kSectorData * kSectorSize));
        const size_t before = done;
        for (size_t sector = 0; done < count; sector += kSectorSize) {
            const size_t from = sector + kSectorHeader + (sector == 0 ? size_t(skipped) : 0);
            const size_t end = std::min(sector + kSectorHeader + kSectorData, sectors.size());
            if (from >= end) break;
            MarkPadding({&sectors[sector], end - sector});
            const size_t piece = std::min(end - from, count - done);
            std::memcpy(static_cast<uint8_t*>(buffer) + done, &sectors[from], piece);
            done += piece;
        }
        if (done == before) break;
    }
    return done;
}

namespace {

/// A stream whose beginning damage has emptied: it is looked at, and measured, from what is left on.
class CLateFile : public CVectoredFile {
public:
    CLateFile(std::shared_ptr<CBigFile> file, int64_t start)
        : CVectoredFile(std::move(file), {{start, INT64_MAX}}), start_(start) {}
    int64_t GetEmptyStart() const override { return start_; }

private:
    const int64_t start_;
};

/// Where a unit begins there is neither a PES header nor, behind that of video, a start code. Of a packet
/// that is cut off only the bytes that are there count.
bool LooksScrambled(const av::TSPacketRef& packet) {
    const std::span<const uint8_t> payload = av::TSPacketGetPayload(packet);
    if (!packet.StartsUnit() || payload.size() < 9) return false;
    const bool isVideo = payload[3] >> 4 == 0xE;
    const size_t header = 9u + payload[8];
    const ByteReader in(payload);
    return in.At(0).BE24() != 1 || (isVideo && in.At(header).BE16() != 0);
}

/// Some receivers leave the packets that they have descrambled marked as scrambled. The false marks are taken
/// off.
class CDescrambledFile : public CTransportStreamFile {
public:
    using CTransportStreamFile::CTransportStreamFile;

    void OpenDataFork(int permission) override {
        hasFalseMarks_ = false;
        CTransportStreamFile::OpenDataFork(permission);
        std::vector<uint8_t> bytes(2048 * av::kTSPacketSize);
        bytes.resize(ReadAtMost(bytes.data(), bytes.size(), 0));
        bool hasUnits = false, isScrambled = false;
        ForEachMarkedPacket(bytes, 0, [&](const av::TSPacketRef& packet) {
            hasUnits |= packet.StartsUnit();
            isScrambled |= LooksScrambled(packet);
        });
        hasFalseMarks_ = hasUnits && !isScrambled;
    }

    size_t ReadAtMost(void* buffer, size_t count, int64_t position) override {
        const size_t read = CTransportStreamFile::ReadAtMost(buffer, count, position);
        const std::span bytes(static_cast<uint8_t*>(buffer), read);
        if (hasFalseMarks_)
            ForEachMarkedPacket(bytes, position, [&](const av::TSPacketRef& packet) {
                if (!LooksScrambled(packet)) bytes[size_t(packet.packet - bytes.data()) + 3] &= 0x3F;
            });
        return read;
    }

private:
    template <typename Action>
    static void ForEachMarkedPacket(std::span<const uint8_t> bytes, int64_t position, const Action& action) {
        const auto packetSize = size_t(av::kTSPacketSize);
        for (size_t at = (packetSize - size_t(position) % packetSize) % packetSize; at + 4 <= bytes.size();
             at += packetSize) {
            const av::TSPacketRef packet{&bytes[at], int32_t(std::min(packetSize, bytes.size() - at))};
            if (bytes[at] == av::kTSSyncByte && packet.IsScrambled()) action(packet);
        }
    }

    bool hasFalseMarks_ = false;
};

/// As disc tables count its bytes.
std::shared_ptr<CBigFile> OpenWhole(std::span<const TFSSpec> pieces) {
    const bool isSetPart = CVOBFile::IsSetPartFile(pieces.front());
    const auto openSet = [&] {
        auto set = std::make_shared<CVOBFile>(pieces.front(), DVDTitleSet::kFullPartSize);
        set->OpenDataFork();
        return set;
    };
    if (isSetPart && pieces.front().GetForkSize() == 0) return openSet();  // its further parts may be there
    auto plain = std::make_shared<CBigFile>(pieces);
    plain->OpenDataFork();
    std::shared_ptr<CBigFile> file;
    if (TransportLayout::Find(*plain))
        file = std::make_shared<CDescrambledFile>(pieces);
    else if (CVCDFile::FindSectors(*plain) >= 0)
        file = std::make_shared<CVCDFile>(pieces);
    else if (isSetPart)
        return openSet();
    else
        return plain;
    file->OpenDataFork();
    return file;
}

}  // namespace

std::shared_ptr<CBigFile> OpenMPEGPieces(std::span<const TFSSpec> pieces) {
    std::shared_ptr<CBigFile> file = OpenWhole(pieces);
    const int64_t start = FindContent(*file);
    if (start == 0 || start == file->GetLength()) return file;
    return std::make_shared<CLateFile>(std::move(file), start);
}

std::shared_ptr<CBigFile> OpenMPEGFile(const TFSSpec& location, const CFileRangeList& ranges,
                                       std::shared_ptr<CBigFile> openFile) {
    std::shared_ptr<CBigFile> file = openFile         ? std::move(openFile)
                                     : ranges.empty() ? OpenMPEGPieces({&location, 1})
                                                      : OpenWhole({&ranges[0].file, 1});
    if (!file->IsOpen()) file->OpenDataFork();
    if (ranges.empty()) return file;
    std::vector<CVectoredFile::Extent> extents;
    for (const CFileRange& range : ranges) extents.push_back({range.offset, range.length});
    auto title = std::make_shared<CVectoredFile>(std::move(file), std::move(extents));
    title->OpenDataFork();
    return title;
}
