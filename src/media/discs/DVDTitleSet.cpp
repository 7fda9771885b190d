#include "media/discs/DVDTitleSet.h"

#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/MediaTime.h"
#include "core/text/Languages.h"
#include "media/discs/DiscTitles.h"
#include "platform/base/FileWatch.h"
#include "platform/base/Files.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

constexpr size_t kMaxTablesSize = 16 << 20;
constexpr size_t kMaxPieces = 200'000;  // of all titles together: each may list the same cells again

/// The tables point into themselves; a table counts its offsets from its own beginning.
ByteReader TableAt(const ByteReader& parent, uint64_t offset) {
    return ByteReader(parent.At(offset).Rest());
}

/// Hours, minutes, seconds and frames in BCD; the frame rate in the top bits.
int64_t ReadPlayingTime(ByteReader& in) {
    const auto decimal = [](uint8_t byte) { return int64_t(byte >> 4) * 10 + (byte & 15); };
    const uint8_t hours = in.U8(), minutes = in.U8(), seconds = in.U8(), frames = in.U8();
    const bool isPAL = frames >> 6 == 1;
    const int64_t allSeconds = decimal(hours) * 3600 + decimal(minutes) * 60 + decimal(seconds);
    return (allSeconds * (isPAL ? 25 : 30) + decimal(frames & 0x3F)) * (isPAL ? 3600 : 3003);
}

/// Between the units of one angle lie those of the others; its navigation packs tell where it goes on.
std::vector<DVDTitleSet::Piece> FollowInterleavedUnits(CBigFile& video, const DVDTitleSet::Piece& cell,
                                                       size_t maxCount) {
    constexpr size_t kSearchPacket = 0x400, kUnitEnd = 0x429;
    constexpr uint32_t kNone = 0xFFFFFFFF;
    std::vector<DVDTitleSet::Piece> units;
    uint32_t sector = cell.firstSector;
    while (sector <= cell.lastSector && units.size() < maxCount) {
        uint8_t pack[DVDTitleSet::kSectorSize];
        if (video.ReadAtMost(pack, sizeof pack, int64_t(sector) * DVDTitleSet::kSectorSize) < sizeof pack)
            break;
        ByteReader in(pack);
        if (in.At(kSearchPacket).BE32() != 0x1BF) break;  // private stream 2
        in.Seek(kUnitEnd);
        const uint32_t length = in.BE32(), next = in.BE32();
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
uint32_t ReadColor(ByteReader& in) {
    in.Skip(1);
    const double y = 1.164 * (in.U8() - 16), cr = in.U8() - 128, cb = in.U8() - 128;
    const auto part = [](double value) { return uint32_t(std::clamp(std::lround(value), 0l, 255l)); };
    return part(y + 1.596 * cr) << 16 | part(y - 0.813 * cr - 0.391 * cb) << 8 | part(y + 2.018 * cb);
}

/// What a title may still claim. It may play places again, but a table that repeats them without end would
/// make months out of a few megabytes. Of what a damaged copy lacks nobody knows how long it was.
class TitleLimit {
public:
    explicit TitleLimit(CBigFile& video) : sectorsThere_(video.GetLength() / DVDTitleSet::kSectorSize) {}

    bool Take(const DVDTitleSet::Piece& piece) {
        const int64_t sectors = int64_t(piece.lastSector) - piece.firstSector + 1;
        const int64_t there = std::clamp<int64_t>(sectorsThere_ - piece.firstSector, 0, sectors);
        int64_t& ticksLeft = there == sectors ? ticksLeft_ : missingTicksLeft_;
        if (there > sectorsLeft_ || piece.duration > ticksLeft) return false;
        sectorsLeft_ -= there;
        ticksLeft -= piece.duration;
        return true;
    }

private:
    static constexpr int64_t kMaxRepeats = 4;
    static constexpr int64_t kFewestSectorsPerSecond = 10;  // a still with quiet audio
    static constexpr int64_t kAlwaysAllowed = 60 * kTicksPerSecond;
    static constexpr int64_t kMaxTicks = 100 * 3600 * kTicksPerSecond;  // what fits into a playing time

    const int64_t sectorsThere_;
    int64_t sectorsLeft_ = kMaxRepeats * sectorsThere_;
    int64_t ticksLeft_ = kAlwaysAllowed + sectorsLeft_ * kTicksPerSecond / kFewestSectorsPerSecond;
    int64_t missingTicksLeft_ = kMaxTicks;
};

/// One film may have a title for each language. Whoever plays one of them gets the streams of all.
void ShareStreams(std::vector<DVDTitleSet::Title>& titles) {
    const auto addMissing = [](std::vector<DVDTitleSet::Stream>& streams,
                               const std::vector<DVDTitleSet::Stream>& others) {
        for (const DVDTitleSet::Stream& other : others)
            if (!std::ranges::count(streams, other.streamID, &DVDTitleSet::Stream::streamID))
                streams.push_back(other);
    };
    for (DVDTitleSet::Title& title : titles) {
        for (const DVDTitleSet::Title& other : titles) {
            if (&other == &title || other.pieces != title.pieces) continue;
            addMissing(title.audio, other.audio);
            addMissing(title.subpictures, other.subpictures);
        }
    }
}

class TableReader {
public:
    TableReader(std::span<const uint8_t> tables, CBigFile& video) : tables_(tables), video_(video) {}

    DVDTitleSet Read() {
        DVDTitleSet set;
        set.hasClosedCaptions = tables_.At(kVideoAttributes + 1).U8() & 0xC0;
        const ByteReader chains = GetTable(kChainTable);
        ByteReader chapters = GetTable(kChapterTable);
        const size_t titleCount = std::min<size_t>(chapters.BE16(), 99);
        chapters.Skip(2);  // reserved
        const uint64_t tableEnd = chapters.BE32() + uint64_t(1);
        uint64_t start = chapters.BE32();
        for (size_t i = 0; i < titleCount; ++i) {
            const uint64_t end = i + 1 < titleCount ? chapters.BE32() : tableEnd;
            set.titles.push_back(ReadTitle(chapters.At(start), (std::max(start, end) - start) / 4, chains));
            start = end;
        }
        ShareStreams(set.titles);
        return set;
    }

private:
    // Places in the title set's header, and in a program chain.
    static constexpr size_t kChapterTable = 0xC8, kChainTable = 0xCC, kVideoAttributes = 0x200,
                            kAudioAttributes = 0x202, kSubpictureAttributes = 0x254;
    static constexpr size_t kCellCount = 0x03, kAudioControl = 0x0C, kSubpictureControl = 0x1C,
                            kPalette = 0xA4, kCellTable = 0xE8;

    ByteReader GetTable(size_t pointer) const {
        const uint64_t sector = tables_.At(pointer).BE32();
        return sector == 0 ? ByteReader() : TableAt(tables_, sector * DVDTitleSet::kSectorSize);
    }

    /// A title is made of the chains that its chapters lie in.
    DVDTitleSet::Title ReadTitle(ByteReader chapters, uint64_t chapterCount, const ByteReader& chains) {
        DVDTitleSet::Title title;
        TitleLimit limit(video_);
        std::vector<uint32_t> played;
        const uint32_t chainCount = chains.At(0).BE16();
        for (uint64_t i = 0; i < chapterCount && chapters.IsGood(); ++i) {
            const uint32_t number = chapters.BE16();
            chapters.Skip(2);  // the program in the chain
            if (number == 0 || number > chainCount) continue;
            if (std::find(played.begin(), played.end(), number) != played.end()) continue;
            played.push_back(number);
            const ByteReader chain = TableAt(chains, chains.At(8 + (number - 1) * 8 + 4).BE32());
            ReadCells(chain, title.pieces, limit);
            if (played.size() > 1) continue;
            ByteReader palette = chain.At(kPalette);
            for (auto& color : title.palette) color = ReadColor(palette);
            ReadAudioStreams(chain.At(kAudioControl), title);
            ReadSubpictureStreams(chain.At(kSubpictureControl), title);
        }
        return title;
    }

    void ReadCells(const ByteReader& chain, std::vector<DVDTitleSet::Piece>& pieces, TitleLimit& limit) {
        ByteReader in = chain.At(chain.At(kCellTable).BE16());
        const size_t cellCount = chain.At(kCellCount).U8();
        for (size_t i = 0; i < cellCount && piecesLeft_ > 0; ++i) {
            --piecesLeft_;
            const uint8_t flags = in.U8();
            in.Skip(3);  // more flags, still time, command
            const int64_t duration = ReadPlayingTime(in);
            const uint32_t firstSector = in.BE32();
            in.Skip(8);  // the first interleaved unit's end, the last unit's start
            const DVDTitleSet::Piece piece{firstSector, in.BE32(), duration};
            const bool isOtherAngle = flags >> 6 >= 2;  // behind the first cell of a block
            if (isOtherAngle || !in.IsGood() || piece.lastSector < piece.firstSector) continue;
            if (!limit.Take(piece)) return;
            const bool isInterleaved = flags & 4, clockRestarts = flags & 2;
            if (isInterleaved) {
                const auto units = FollowInterleavedUnits(video_, piece, piecesLeft_ + 1);
                pieces.insert(pieces.end(), units.begin(), units.end());
                piecesLeft_ -= units.size() - 1;
            } else if (!pieces.empty() && pieces.back().lastSector + 1 == piece.firstSector &&
                       !clockRestarts) {
                pieces.back().lastSector = piece.lastSector;
                pieces.back().duration += piece.duration;
            } else {
                pieces.push_back(piece);
            }
        }
    }

    void ReadAudioStreams(ByteReader controls, DVDTitleSet::Title& title) const {
        constexpr int32_t kFirstIDs[] = {0x180, -1, 0xC0, 0xC0, 0x1A0, -1, 0x188, -1};  // by coding
        ByteReader in = tables_.At(kAudioAttributes);
        const size_t count = std::min<size_t>(in.BE16(), 8);
        for (size_t i = 0; i < count; ++i) {
            const uint32_t control = controls.BE16();
            const StreamAttributes stream = ReadAttributes(in.Take(8));
            const int32_t firstID = kFirstIDs[stream.coding];
            if (!(control & 0x8000) || firstID < 0) continue;
            title.audio.push_back({firstID + int32_t(control >> 8 & 7), stream.language, stream.extension});
        }
    }

    void ReadSubpictureStreams(ByteReader controls, DVDTitleSet::Title& title) const {
        const bool isWide = (tables_.At(kVideoAttributes).U8() >> 2 & 3) == 3;
        ByteReader in = tables_.At(kSubpictureAttributes);
        const size_t count = std::min<size_t>(in.BE16(), 32);
        for (size_t i = 0; i < count; ++i) {
            const uint8_t normal = controls.U8(), wide = controls.U8();
            controls.Skip(2);  // letterbox, pan and scan
            const StreamAttributes stream = ReadAttributes(in.Take(6));
            if (!(normal & 0x80)) continue;
            title.subpictures.push_back(
                {0x120 + ((isWide ? wide : normal) & 0x1F), stream.language, stream.extension});
        }
    }

    struct StreamAttributes {
        int coding;
        int32_t language;
        uint8_t extension;
    };
    static StreamAttributes ReadAttributes(ByteReader in) {
        const int coding = in.BE16() >> 13;
        const uint32_t letters = in.BE16();
        in.Skip(1);  // reserved
        const bool hasLanguage = letters != 0 && letters != 0xFFFF;
        return {coding, hasLanguage ? int32_t(ISO639TwoToThreeLetter(letters) & 0xFFFFFF) : 0, in.U8()};
    }

    const ByteReader tables_;
    CBigFile& video_;
    size_t piecesLeft_ = kMaxPieces;
};

struct Tables {
    std::vector<uint8_t> bytes;  // empty when they are missing or broken
    std::string unreadableFile;  // empty when all could be read
};

Tables ReadTables(const TFSSpec& vobFile, const char* extension) {
    const std::string name = vobFile.GetNameBytes();  // VTS_nn_m.VOB
    const bool isLower = name.ends_with("vob");
    std::string tables = name.substr(0, 7) + "0" + extension;
    if (isLower)
        std::transform(tables.begin(), tables.end(), tables.begin(),
                       [](char c) { return char(std::tolower(c)); });
    std::vector<uint8_t> bytes;
    TFSSpec folder;
    const platform::FileWatch watch;  // there are two of them: a bad place in one is no loss
    if (vobFile.TryGetParentFSRef(folder))
        platform::ReadWholeFile(folder.Child(std::string_view(tables)).GetPOSIXPath(), bytes, kMaxTablesSize);
    const std::set<std::string>& unreadable = watch.GetUnreadableFiles();
    constexpr char kMagic[] = "DVDVIDEO-VTS";
    if (bytes.size() < 0x400 || std::memcmp(bytes.data(), kMagic, 12) != 0) bytes.clear();
    return {bytes, unreadable.empty() ? "" : *unreadable.begin()};
}

}  // namespace

TFSSpec DVDTitleSet::GetFirstFile(const TFSSpec& vobFile) {
    std::string name = vobFile.GetNameBytes();
    name[7] = '1';
    return vobFile.GetParentFSRef().Child(std::string_view(name));
}

std::optional<DVDTitleSet> DVDTitleSet::Read(const TFSSpec& vobFile) {
    if (DVDTitleSetFromVOBName(vobFile.GetName()) == 0) return {};
    Tables tables = ReadTables(vobFile, ".IFO"), copy = ReadTables(vobFile, ".BUP");
    const bool isCopyWhole = !copy.bytes.empty() && copy.unreadableFile.empty();
    if (!tables.unreadableFile.empty() && isCopyWhole) tables = copy;
    if (!tables.unreadableFile.empty()) platform::FileWatch::NoteUnreadable(tables.unreadableFile);
    if (tables.bytes.empty() && copy.bytes.empty()) return {};
    CVOBFile video(GetFirstFile(vobFile), kFullPartSize);
    try {
        video.OpenDataFork();
    } catch (const LException&) {  // the tables tell what is gone
    }
    try {
        DVDTitleSet set = TableReader(tables.bytes, video).Read();
        if (copy.bytes.empty() || copy.bytes == tables.bytes) return set;
        // Damage takes titles away.
        DVDTitleSet other = TableReader(copy.bytes, video).Read();
        const auto countTitles = [](const DVDTitleSet& each) {
            return std::ranges::count_if(each.titles,
                                         [](const Title& title) { return !title.pieces.empty(); });
        };
        return countTitles(other) > countTitles(set) ? other : set;
    } catch (const LException&) {
        return {};
    }
}
