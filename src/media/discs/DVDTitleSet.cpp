#include "media/discs/DVDTitleSet.h"

#include "core/BitStream.h"
#include "core/Languages.h"
#include "media/discs/DiscTitles.h"
#include "platform/base/Files.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t kMaxTablesSize = 16 << 20;
constexpr size_t kMaxPieces = 100000;

/// A number of the tables, 0 where they are cut off.
uint32_t Get16(Bytes bytes, size_t at) {
    return at + 2 <= bytes.size() ? GetBE16(&bytes[at]) : 0;
}
uint32_t Get32(Bytes bytes, size_t at) {
    return at + 4 <= bytes.size() ? GetBE32(&bytes[at]) : 0;
}
uint8_t Get8(Bytes bytes, size_t at) {
    return at < bytes.size() ? bytes[at] : 0;
}
Bytes From(Bytes bytes, size_t at) {
    return bytes.subspan(std::min(at, bytes.size()));
}

/// Hours, minutes, seconds and frames in BCD; the frame rate in the top bits.
int64_t ReadPlayingTime(Bytes time) {
    const auto decimal = [](uint8_t byte) { return int64_t(byte >> 4) * 10 + (byte & 15); };
    const bool isPAL = Get8(time, 3) >> 6 == 1;
    const int64_t seconds =
        decimal(Get8(time, 0)) * 3600 + decimal(Get8(time, 1)) * 60 + decimal(Get8(time, 2));
    const int64_t frames = seconds * (isPAL ? 25 : 30) + decimal(Get8(time, 3) & 0x3F);
    return frames * (isPAL ? 3600 : 3003);
}

/// Between the units of one angle lie those of the others; its navigation packs tell where it goes on.
std::vector<DVDTitleSet::Piece> FollowInterleavedUnits(CBigFile& film, const DVDTitleSet::Piece& cell) {
    constexpr size_t kUnitEnd = 0x429, kNextUnit = 0x42D;
    constexpr uint32_t kNone = 0xFFFFFFFF;
    std::vector<DVDTitleSet::Piece> units;
    uint32_t sector = cell.firstSector;
    while (sector <= cell.lastSector && units.size() < kMaxPieces) {
        uint8_t pack[DVDTitleSet::kSectorSize];
        if (film.ReadAtMost(pack, sizeof pack, int64_t(sector) * DVDTitleSet::kSectorSize) < sizeof pack)
            break;
        constexpr uint8_t kNavigationPacket[] = {0, 0, 1, 0xBF};
        if (std::memcmp(&pack[0x400], kNavigationPacket, 4) != 0) break;
        const uint32_t length = GetBE32(&pack[kUnitEnd]), next = GetBE32(&pack[kNextUnit]);
        if (length > cell.lastSector - sector) break;
        units.push_back({sector, sector + length, 0});
        if (next == 0 || next == kNone || next <= length || next > cell.lastSector - sector) break;
        sector += next;
    }
    if (units.empty()) return {cell};
    int64_t sectors = 0;
    for (const DVDTitleSet::Piece& unit : units) sectors += int64_t(unit.lastSector) - unit.firstSector + 1;
    for (DVDTitleSet::Piece& unit : units)
        unit.duration = cell.duration * (int64_t(unit.lastSector) - unit.firstSector + 1) / sectors;
    return units;
}

/// 0, Y, Cr, Cb by ITU-R BT.601.
uint32_t ReadColor(Bytes color) {
    const double y = 1.164 * (Get8(color, 1) - 16), cr = Get8(color, 2) - 128, cb = Get8(color, 3) - 128;
    const auto part = [](double value) { return uint32_t(std::clamp(std::lround(value), 0l, 255l)); };
    return part(y + 1.596 * cr) << 16 | part(y - 0.813 * cr - 0.391 * cb) << 8 | part(y + 2.018 * cb);
}

class TableReader {
public:
    TableReader(Bytes tables, CBigFile& film) : tables_(tables), film_(film) {}

    DVDTitleSet Read() {
        DVDTitleSet set;
        set.hasClosedCaptions = Get8(tables_, 0x201) & 0xC0;
        const Bytes chapters = GetTable(0x0C8), chains = GetTable(0x0CC);
        const size_t titles = std::min<size_t>(Get16(chapters, 0), 99);
        for (size_t i = 0; i < titles; ++i) {
            const size_t start = Get32(chapters, 8 + i * 4);
            const size_t end = i + 1 < titles ? Get32(chapters, 12 + i * 4) : Get32(chapters, 4) + size_t(1);
            const Bytes entries = From(chapters, start);
            set.titles.push_back(
                ReadTitle(entries.first(std::min(end - std::min(start, end), entries.size())), chains));
        }
        return set;
    }

private:
    Bytes GetTable(size_t pointer) const {
        const uint64_t sector = Get32(tables_, pointer);
        return sector == 0 ? Bytes() : From(tables_, size_t(sector * DVDTitleSet::kSectorSize));
    }

    /// A title is made of the chains that its chapters lie in.
    DVDTitleSet::Title ReadTitle(Bytes chapters, Bytes chains) {
        DVDTitleSet::Title title;
        std::vector<uint32_t> played;
        for (; chapters.size() >= 4; chapters = chapters.subspan(4)) {
            const uint32_t number = Get16(chapters, 0);
            if (number == 0 || number > Get16(chains, 0)) continue;
            if (std::find(played.begin(), played.end(), number) != played.end()) continue;
            played.push_back(number);
            const Bytes chain = From(chains, Get32(chains, 8 + (number - 1) * 8 + 4));
            ReadCells(chain, title.pieces);
            if (played.size() == 1) ReadStreams(chain, title);
        }
        return title;
    }

    void ReadCells(Bytes chain, std::vector<DVDTitleSet::Piece>& pieces) {
        const Bytes table = From(chain, Get16(chain, 0x0E8));
        const size_t cells = Get8(chain, 3);
        for (size_t i = 0; i < cells && pieces.size() < kMaxPieces; ++i) {
            const Bytes cell = From(table, i * 24);
            const uint8_t flags = Get8(cell, 0);
            const bool isOtherAngle = flags >> 6 >= 2;  // behind the first cell of a block
            const DVDTitleSet::Piece piece{Get32(cell, 8), Get32(cell, 0x14), ReadPlayingTime(From(cell, 4))};
            if (isOtherAngle || cell.size() < 24 || piece.lastSector < piece.firstSector) continue;
            const bool isInterleaved = flags & 4, clockRestarts = flags & 2;
            if (isInterleaved) {
                for (const DVDTitleSet::Piece& unit : FollowInterleavedUnits(film_, piece))
                    pieces.push_back(unit);
            } else if (!pieces.empty() && pieces.back().lastSector + 1 == piece.firstSector &&
                       !clockRestarts) {
                pieces.back().lastSector = piece.lastSector;
                pieces.back().duration += piece.duration;
            } else {
                pieces.push_back(piece);
            }
        }
    }

    void ReadStreams(Bytes chain, DVDTitleSet::Title& title) {
        for (size_t i = 0; i < title.palette.size(); ++i)
            title.palette[i] = ReadColor(From(chain, 0x0A4 + i * 4));
        const size_t audio = std::min<size_t>(Get16(tables_, 0x202), 8);
        for (size_t i = 0; i < audio; ++i) {
            const uint32_t control = Get16(chain, 0x00C + i * 2);
            const Bytes attributes = From(tables_, 0x204 + i * 8);
            constexpr int32_t kFirstIDs[] = {0x180, -1, 0xC0, 0xC0, 0x1A0, -1, 0x188, -1};  // by coding
            const int32_t firstID = kFirstIDs[Get8(attributes, 0) >> 5];
            if (!(control & 0x8000) || firstID < 0) continue;
            title.audio.push_back(
                {firstID + int32_t(control >> 8 & 7), ReadLanguage(attributes), Get8(attributes, 5)});
        }
        const bool isWide = (Get8(tables_, 0x200) >> 2 & 3) == 3;
        const size_t subpictures = std::min<size_t>(Get16(tables_, 0x254), 32);
        for (size_t i = 0; i < subpictures; ++i) {
            const Bytes control = From(chain, 0x01C + i * 4);
            const Bytes attributes = From(tables_, 0x256 + i * 6);
            if (!(Get8(control, 0) & 0x80)) continue;
            title.subpictures.push_back({0x120 + (Get8(control, isWide ? 1 : 0) & 0x1F),
                                         ReadLanguage(attributes), Get8(attributes, 5)});
        }
    }

    static int32_t ReadLanguage(Bytes attributes) {
        const uint32_t letters = Get16(attributes, 2);
        return letters == 0 || letters == 0xFFFF ? 0 : int32_t(ISO639TwoToThreeLetter(letters) & 0xFFFFFF);
    }

    const Bytes tables_;
    CBigFile& film_;
};

std::vector<uint8_t> ReadTables(const TFSSpec& vobFile, const char* extension) {
    const std::string name = vobFile.GetNameBytes();  // VTS_nn_m.VOB
    const bool isLower = name.ends_with("vob");
    std::string tables = name.substr(0, 7) + "0" + extension;
    if (isLower)
        std::transform(tables.begin(), tables.end(), tables.begin(),
                       [](char c) { return char(std::tolower(c)); });
    std::vector<uint8_t> bytes;
    TFSSpec folder;
    if (vobFile.TryGetParentFSRef(folder))
        platform::ReadWholeFile(folder.Child(std::string_view(tables)).GetPOSIXPath(), bytes, kMaxTablesSize);
    constexpr char kMagic[] = "DVDVIDEO-VTS";
    if (bytes.size() < 0x400 || std::memcmp(bytes.data(), kMagic, 12) != 0) return {};
    return bytes;
}

}  // namespace

std::optional<DVDTitleSet> DVDTitleSet::Read(const TFSSpec& vobFile) {
    if (DVDTitleSetFromVOBName(vobFile.GetName()) == 0) return {};
    std::vector<uint8_t> tables = ReadTables(vobFile, ".IFO");
    if (tables.empty()) tables = ReadTables(vobFile, ".BUP");
    if (tables.empty()) return {};
    CVOBFile film(vobFile, 1073709056);
    try {
        film.OpenDataFork();
        return TableReader(tables, film).Read();
    } catch (const LException&) {
        return {};
    }
}
