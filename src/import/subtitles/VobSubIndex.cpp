/*
 * Turns a VobSub index into streams of subtitle entries whose times, lengths and places are
 * checked against the picture file beside it. The text is read first, line by line, and yields
 * header, streams and raw entries. The picture file is then opened, and the entries of each stream
 * are checked by gathering their subpictures from its sectors and reading the display times out of
 * their commands. Pictures that can't be read leave entries that refer to the end of the picture
 * file, and their streams are marked as damaged. One reading allowance is shared by all streams,
 * in their order.
 */
#include "import/subtitles/VobSubIndex.h"

#include "core/ASCII.h"
#include "core/ByteReader.h"
#include "core/Errors.h"
#include "core/files/CBigFile.h"
#include "import/subtitles/SSAScript.h"
#include "import/subtitles/SubtitleFolder.h"
#include "import/subtitles/TimedText.h"
#include "movies/subtitles/PictureSubtitles.h"

#include <algorithm>
#include <charconv>
#include <optional>

namespace {

constexpr size_t kSectorSize = 2048;
constexpr int64_t kMaxUnitLength = 16 << 20;
constexpr int64_t kUsualDuration = 2000, kMaxDuration = 10000;  // milliseconds

/// A subpicture gathered from its packets, and how much of the file it takes.
struct SubpictureUnit {
    // Starts with the unit's own size field, which GetSize() reads anew each time.
    std::vector<uint8_t> bytes;
    int64_t fileBytes = 0;

    /// The size that the unit gives itself; a short one has it in 16 bits.
    size_t GetSize() const {
        ByteReader in(bytes);
        const size_t size = in.BE16();
        return size != 0 ? size : in.BE32();
    }
    // Six bytes are the least that hold either form of the size: two zero bytes and four more. The
    // count is tested first, so GetSize() never runs on less.
    bool IsWhole() const { return bytes.size() > 5 && bytes.size() >= GetSize(); }
};

/// As far as it can be read.
SubpictureUnit ReadUnit(CBigFile& file, int64_t position, int64_t span) {
    SubpictureUnit unit;
    // The first packet found decides the stream; those of other streams in between are passed
    // over.
    int stream = -1;
    for (int64_t done = 0; done < span; done += kSectorSize) {
        uint8_t sector[kSectorSize];
        size_t size = 0;
        if (CatchStatus("subtitles", [&] { size = file.ReadAtMost(sector, kSectorSize, position + done); }) ||
            size < kSectorSize)
            break;
        const std::optional<SubpicturePacket> packet = ParseSubpicturePack(sector);
        // Sectors without a fitting packet count too, since the caller charges them to its
        // allowance.
        unit.fileBytes = done + kSectorSize;
        if (!packet || (stream >= 0 && packet->stream != stream)) continue;
        stream = packet->stream;
        unit.bytes.insert(unit.bytes.end(), packet->payload.begin(), packet->payload.end());
        if (unit.IsWhole()) {
            // Only the part of the last sector up to the packet's end is counted. A unit that ends
            // at byte 700 of its third sector takes 4096 + 700 = 4796 bytes.
            unit.fileBytes = done + int64_t(packet->end);
            break;
        }
    }
    return unit;
}

/// When the unit's commands show the picture and take it away, in milliseconds after its time.
struct DisplayTimes {
    int64_t start = 0, stop = 0;
};
std::optional<DisplayTimes> ParseSubpictureControl(std::span<const uint8_t> unit) {
    if (unit.size() < 16) return std::nullopt;
    ByteReader in(unit);
    const bool isLong = in.BE16() == 0;
    // Sizes and links are both 32 bits wide in a long unit and 16 bits in a short one.
    const auto readPlace = [&] { return isLong ? in.BE32() : in.BE16(); };
    if (isLong) in.Skip(4);  // its size
    DisplayTimes times;
    for (uint32_t sequence = readPlace(), next; in.IsGood(); sequence = next) {
        in.Seek(sequence);
        // Delays count in steps of 1024 ticks of a 90 kHz clock: 100 becomes 102400 / 90 = 1137
        // ms.
        const int64_t delay = int64_t(in.BE16()) * 1024 / 90;
        next = readPlace();
        // A copy goes through the commands, while the reader itself stays behind the link.
        ByteReader commands = in;
        for (bool goesOn = true; goesOn && commands.GetLeft() > 0;) {
            switch (commands.U8()) {
                case 0x00:
                    break;
                case 0x01:
                    times.start = delay;
                    break;
                case 0x02:
                    // Only a stop command gives a result; without one the caller keeps the usual
                    // duration. A missing start command leaves the start at 0.
                    times.stop = delay;
                    return times;
                case 0x03:
                case 0x04:
                    commands.Skip(2);
                    break;
                case 0x05:
                case 0x85:
                    commands.Skip(6);
                    break;
                case 0x06:
                    commands.Skip(4);
                    break;
                case 0x83:
                    commands.Skip(768);
                    break;
                case 0x84:
                    commands.Skip(256);
                    break;
                case 0x86:
                    commands.Skip(8);
                    break;
                case 0xFF:
                    goesOn = false;
                    break;
                default:
                    // The length of an unknown command isn't known, so nothing behind it can be
                    // found.
                    return std::nullopt;
            }
        }
        if (next <= sequence) break;  // links that go back would never end
    }
    return std::nullopt;
}

/// `unread` bounds what the entries of all streams may have read. An entry whose picture isn't there, or not
/// whole, refers to the end of the file: whoever reads it notices.
void CheckEntries(VobSubStream& stream, CBigFile& file, int64_t fileSize, int64_t& unread) {
    std::vector<VobSubEntry>& entries = stream.entries;
    std::vector<VobSubEntry> checked;
    int64_t lastDuration = kUsualDuration;
    for (size_t i = 0; i < entries.size(); ++i) {
        VobSubEntry entry = entries[i];
        // Entries that aren't later than this one are dropped.
        while (i + 1 < entries.size() && entries[i + 1].time <= entry.time) ++i;
        const bool isLast = i + 1 == entries.size();
        // A picture may reach up to where the next later entry's picture begins, or to the end of
        // the file.
        const int64_t limit = isLast ? fileSize : std::min(fileSize, entries[i + 1].position);
        const int64_t longest = entry.time + kMaxDuration;
        const int64_t latest = isLast ? longest : std::min(entries[i + 1].time, longest);
        const int64_t span = std::min({limit - entry.position, kMaxUnitLength, unread});
        // Nothing is left to read for this entry, so it is dropped. One that lies at or behind the
        // end of the file goes on instead: it reads nothing and becomes a damaged entry below.
        if (span <= 0 && entry.position < fileSize) continue;
        const SubpictureUnit unit = ReadUnit(file, entry.position, span);
        unread -= unit.fileBytes;
        if (!unit.IsWhole()) {
            checked.push_back(
                {entry.time, fileSize, int32_t(std::min(latest - entry.time, lastDuration)), 1});
            stream.isDamaged = true;
            continue;
        }
        // A whole unit that has no room for a picture is dropped without counting as damage.
        if (unit.GetSize() <= 5) continue;
        int64_t end = entry.time + kUsualDuration;
        if (const auto times = ParseSubpictureControl(unit.bytes)) {
            const int64_t start = entry.time + times->start, stop = entry.time + times->stop;
            // The start must lie before `latest`, or the duration below would not be positive.
            // With an entry at 10000, a stop after 3000 and the next entry at 12000, the end of
            // 13000 is cut to 12000.
            if (start < stop && start < latest) entry.time = start, end = stop;
        }
        entry.duration = int32_t(std::min(end, latest) - entry.time);
        entry.size = int32_t(unit.fileBytes);
        // Serves as the longest duration for a damaged entry that follows.
        lastDuration = entry.duration;
        checked.push_back(entry);
    }
    entries = std::move(checked);
}

/// The value behind a name at the start of a line.
std::optional<std::string_view> ValueOf(std::string_view line, std::string_view name) {
    return BeginsWithNoCase(line, name) ? std::optional(line.substr(name.size())) : std::nullopt;
}

void ReadSize(std::string_view value, VobSubIndex& index) {
    // A number that can't be parsed or overflows leaves its 0, and then both sides become 0:
    // "720x" gives no size at all.
    int width = 0, height = 0;
    const char* const end = value.data() + value.size();
    const char* const times = std::from_chars(value.data(), end, width).ptr;
    if (times < end && *times == 'x') std::from_chars(times + 1, end, height);
    const bool valid = width > 0 && height > 0 && width < 65536 && height < 65536;
    index.width = valid ? width : 0;
    index.height = valid ? height : 0;
}

}  // namespace

TFSSpec FindCompanionFile(const TFSSpec& file, std::string_view extension) {
    const std::string& name = file.GetNameBytes();
    TFSSpec folder;
    if (!file.TryGetParentFSRef(folder)) return {};
    // A name without a dot is kept whole, because rfind() then gives npos.
    const std::string companion = SubtitleFolder::Read(folder.GetPOSIXPath())
                                      ->FindFile(name.substr(0, name.rfind('.')) + std::string(extension));
    return companion.empty() ? TFSSpec() : folder.Child(std::string_view(companion));
}

VobSubIndex ReadVobSubIndex(const TFSSpec& file, const TextFile& lines) {
    VobSubIndex index;
    const std::string& text = lines.text;
    int64_t delay = 0;
    bool inHeader = true, breaksOff = false;
    size_t entryLength = 0;
    for (size_t start = 0, end; (end = text.find('\n', start)) != std::string::npos; start = end + 1) {
        std::string_view line = std::string_view(text).substr(start, end - start);
        // In a blank line nothing is found, and the minimum turns npos into the line's length,
        // which empties it.
        line.remove_prefix(std::min(line.size(), line.find_first_not_of(" \t")));
        if (line.empty() || line[0] == '#') continue;
        if (const auto timestamp = ValueOf(line, "timestamp: ")) {
            inHeader = false;
            // Those of an index are all as long as each other.
            breaksOff = lines.breaksOff && end + 1 == text.size() && line.size() < entryLength;
            entryLength = line.size();
            // A line that was cut off may have lost digits of its position, which would then point
            // to a wrong place, so its entry is left out.
            const size_t place = breaksOff ? std::string_view::npos : timestamp->find("filepos: ");
            if (place == std::string_view::npos || index.streams.empty()) continue;
            // Stays -1 when no hexadecimal digits follow; the 9 below is the length of "filepos:
            // ".
            int64_t position = -1;
            std::from_chars(timestamp->data() + place + 9, timestamp->data() + timestamp->size(), position,
                            16);
            if (position < 0) continue;
            index.streams.back().entries.push_back(
                {ParseSSATime(*timestamp, 1000, true) + delay, position, 0, 0});
        } else if (const auto id = ValueOf(line, "id: ")) {
            inHeader = false;
            // "id: en, index: 0" gives "en". The entries that follow belong to this stream until
            // the next id.
            index.streams.push_back({std::string(id->substr(0, id->find_first_of(", \t"))), {}});
        } else if (const auto shift = ValueOf(line, "delay: ")) {
            inHeader = false;
            delay = ParseSSATime(*shift, 1000, true);
        } else if (inHeader) {
            if (const auto size = ValueOf(line, "size: ")) ReadSize(*size, index);
            index.header += std::string(line) + "\n";
        }
    }
    const TFSSpec pictures = FindCompanionFile(file, ".sub");
    CBigFile source(pictures);
    // Stays 0 when the pictures can't be opened; every entry that is checked then becomes a
    // damaged one.
    int64_t fileSize = 0;
    if (pictures.IsValid() && CatchStatus("subtitles", [&] { source.OpenDataFork(); }) == noErr) {
        index.pictures = pictures;
        fileSize = source.GetLength();
    }
    int64_t unread = 4 * fileSize;  // entries hardly ever share their bytes
    for (VobSubStream& stream : index.streams) {
        CheckEntries(stream, source, fileSize, unread);
        // A line that was cut off concerns only the last stream, damage to the text all of them.
        if (!lines.isDamaged && !(breaksOff && &stream == &index.streams.back())) continue;
        const VobSubEntry* const last = stream.entries.empty() ? nullptr : &stream.entries.back();
        // Stands for the missing rest, from the end of the last entry on and without a real end.
        // It is built before push_back() can move the entries, so `last` is still valid here.
        stream.entries.push_back({last ? last->time + last->duration : 0, fileSize, INT32_MAX, 1});
        stream.isDamaged = true;
    }
    // Comes last, so that a stream with nothing but the entry for its missing rest is kept.
    std::erase_if(index.streams, [](const VobSubStream& stream) { return stream.entries.empty(); });
    return index;
}
