/*
 * Parses sections of a transport stream, tells them apart, describes them as a tree, and reads or
 * writes the contents of a few tables. The constructor copies the bytes and parses the header
 * once; comparing, matching and describing rely on what it stored. The body is kept as an offset
 * and a size within that copy, and describing hands it to the function that belongs to the table's
 * kind. The functions for the PAT, the PMT and the recording information work on plain bytes and
 * need no section object.
 */
#include "Lib/AV/ts/TSSection.h"

#include "Lib/AV/ts/SINames.h"
#include "Lib/AV/ts/SectionFields.h"
#include "core/ByteReader.h"
#include "core/ByteWriter.h"
#include "core/text/Languages.h"
#include "core/threads/LXTime.h"

#include <algorithm>

namespace av {

namespace {

constexpr uint8_t kIPNotifications = 0x4C, kTimeTable = 0x70, kTimeOffsetTable = 0x73, kProgramNames = 0xC1,
                  kCableNetwork = 0xC2, kCableChannels = 0xC4, kRatingRegions = 0xCA, kATSCEvents = 0xCB,
                  kRecording = 0xFE;
constexpr uint8_t kFirstEventTable = 0x4E, kLastEventTable = 0x6F;
constexpr int kEventPID = 0x12;
constexpr size_t kShortHeader = 3, kLongHeader = 8, kCRC = 4;

// A start beyond the end gives an empty span, where subspan alone would be undefined.
std::span<const uint8_t> From(std::span<const uint8_t> bytes, size_t start) {
    return bytes.subspan(std::min(start, bytes.size()));
}

/// The header, the body and no CRC.
std::span<const uint8_t> WithoutCRC(std::span<const uint8_t> section) {
    // The low 12 bits are the section length, which counts what follows the first three bytes: a
    // length of 13 means 16 bytes in all, of which 12 are returned. If the section is cut short,
    // the last four bytes present are dropped instead.
    const size_t length = ByteReader(section).At(1).BE16() & 0xFFF;
    const size_t end = std::min(kShortHeader + length, section.size());
    return section.first(end - std::min(end, kCRC));
}

}  // namespace

// Packs table, id, current flag and section numbers into one number, with the low eight bits left
// 0. Table 0x42 with id 5, current, and both section numbers 0 gives 0x0042000501000000. The
// version is skipped, so a new version of a section with these fields keeps its key.
uint64_t PeekSectionKey(std::span<const uint8_t> bytes) {
    CBitStream in(bytes);
    const uint64_t table = in.GetByte();
    const bool hasSyntax = in.GetBit();
    in.SkipBits(15);
    uint64_t id = 0, isCurrent = 0, number = 0, lastNumber = 0;
    if (hasSyntax) {
        id = in.GetWord16();
        in.SkipBits(7);
        isCurrent = in.GetBit();
        number = in.GetByte();
        lastNumber = in.GetByte();
    }
    if (table == kProgramNames) {
        in.SkipBytes(4);
        id = in.GetWord16();
    } else if (table >= kCableNetwork && table <= kCableChannels) {
        // Nothing else tells these sections apart.
        const uint32_t crc = CalcMPEGCRC32(bytes.first(bytes.size() - std::min(bytes.size(), kCRC)));
        // Spreads the checksum over the three fields: 0xAABBCCDD becomes id 0xAABB, number 0xCC
        // and last number 0xDD. Here any changed byte counts, the version included.
        id = crc >> 16, number = crc >> 8 & 0xFF, lastNumber = crc & 0xFF;
    }
    return table << 48 | id << 32 | isCurrent << 24 | number << 16 | lastNumber << 8;
}

TSSection::TSSection(std::span<const uint8_t> bytes, int pid, uint32_t contextFlags)
    : bytes_(bytes.begin(), bytes.end()),
      pid_(pid),
      contextFlags_(contextFlags),
      key_(PeekSectionKey(bytes)) {
    // Too short for a table id and a length: the fields parsed below keep their initial values,
    // but the key is already set.
    if (bytes_.size() < kShortHeader) return;
    CBitStream in(bytes_);
    tableID_ = uint8_t(in.GetByte());
    const SectionKind kind = GetSectionKind(tableID_);
    // The table's kind decides about the long header here, whereas PeekSectionKey goes by the
    // syntax bit.
    hasLongHeader_ = kind.hasLongHeader;
    hasSyntax_ = in.GetBit();
    in.SkipBits(3);
    length_ = uint16_t(in.GetBits(12));
    // These two don't announce the long header, but have its fields at the same place.
    if (hasLongHeader_ || tableID_ == kRatingRegions || tableID_ == kATSCEvents) {
        id_ = uint16_t(in.GetWord16());
        in.SkipBits(2);
        version_ = uint8_t(in.GetBits(5));
        currentNext_ = uint8_t(in.GetBit());
        number_ = uint8_t(in.GetByte());
        lastNumber_ = uint8_t(in.GetByte());
    } else if (tableID_ == kProgramNames) {
        in.SkipBits(3);
        version_ = uint8_t(in.GetBits(5));
        in.SkipBytes(3);  // the language
        id_ = uint16_t(in.GetWord16());
    }
    const std::span<const uint8_t> whole(bytes_);
    // Bytes behind the declared length don't belong to the body, and a section that is cut short
    // gets a shorter one. The body starts at byte 8 after a long header, else at byte 3.
    const std::span<const uint8_t> body =
        From(kind.hasCRC ? WithoutCRC(whole) : whole.first(std::min(whole.size(), kShortHeader + length_)),
             hasLongHeader_ ? kLongHeader : kShortHeader);
    // Even an empty body points into the copy or at its end, because From limits the start, so
    // this difference is valid.
    bodyOffset_ = size_t(body.data() - whole.data());
    bodySize_ = body.size();
    // Table ids 0x4E to 0x6F are those of the event information tables, which DVB carries on PID
    // 0x12. A PID that the caller gave is left alone.
    if (pid_ == kUnknownPID && tableID_ >= kFirstEventTable && tableID_ <= kLastEventTable) pid_ = kEventPID;
}

bool TSSection::IsSameTableAndVersion(const TSSection& other) const {
    if (tableID_ == kTimeTable || tableID_ == kTimeOffsetTable) return false;  // every one tells a new time
    if (!IsSameTable(other)) return false;
    // Recording information is compared by its seed instead of the version field.
    if (tableID_ == kRecording)
        return ReadRecordingInformation(bytes_).seed == ReadRecordingInformation(other.bytes_).seed;
    return version_ == other.version_;
}

// Compares as many bytes as both spans have; an empty pattern matches every section. Values must
// have no bits outside their mask: with mask 0xF0, value 0x40 matches a byte 0x4E, but value 0x4E
// matches nothing. A byte with mask 0 is ignored, even beyond the section's end, where any other
// mask fails.
bool TSSection::MatchesPattern(std::span<const uint8_t> value, std::span<const uint8_t> mask) const {
    for (size_t i = 0; i < std::min(value.size(), mask.size()); ++i) {
        if (mask[i] != 0 && (i >= bytes_.size() || (bytes_[i] & mask[i]) != value[i])) return false;
    }
    return true;
}

std::string TSSection::GetSummary() const {
    return GetTableIDName(tableID_) + " ID=" + std::to_string(id_) + " V=" + std::to_string(version_) +
           " CNI=" + std::to_string(currentNext_) + " SN=" + std::to_string(number_) +
           " LSN=" + std::to_string(lastNumber_);
}

TSDebugEntry TSSection::Describe() const {
    TSDebugEntry entry("table_id", GetTableIDName(tableID_));
    const auto number = [&](const char* name, int value) { entry.AddField(name, std::to_string(value)); };
    number("PID", pid_);
    number("section_syntax_indicator", hasSyntax_);
    number("section_length", length_);
    if (hasLongHeader_) {
        // This table splits the id into two fields: 0x0135 is shown as action type 0x1 and hash
        // 0x35.
        if (tableID_ == kIPNotifications) {
            entry.AddField("action_type", FormatTSValue(TSDebugKind::kHex, id_ >> 8));
            entry.AddField("platform_id_hash", FormatTSValue(TSDebugKind::kHex, id_ & 0xFF));
        } else {
            number("ID", id_);
        }
        number("version_number", version_);
        number("current_next_indicator", currentNext_);
        number("section_number", number_);
        number("last_section_number", lastNumber_);
    }
    FieldReader in(GetBody(), entry, contextFlags_);
    if (const SectionKind kind = GetSectionKind(tableID_); kind.describe) kind.describe(in);
    return entry;
}

std::vector<PATProgram> ReadPAT(std::span<const uint8_t> section) {
    std::vector<PATProgram> programs;
    // Each program takes four bytes, and a shorter rest is ignored. The mask removes three
    // reserved bits, so 0xE100 gives PID 0x100. Program number 0, which stands for the network
    // information, is listed like the others.
    for (ByteReader in(From(WithoutCRC(section), kLongHeader)); in.GetLeft() >= 4;) {
        const uint16_t programNumber = in.BE16();
        programs.push_back({programNumber, in.BE16() & 0x1FFF});
    }
    return programs;
}

// Works from the inside out, because each length precedes what it measures: first the descriptor
// loops, then the body, then the section header, and the checksum last.
std::vector<uint8_t> WritePMT(const PMTView& pmt, uint8_t version, bool isCurrent) {
    const auto loop = [](const std::vector<DescriptorView>& descriptors) {
        ByteWriter out;
        for (const DescriptorView& descriptor : descriptors)
            out.U8(descriptor.tag).U8(uint32_t(descriptor.data.size())).Bytes(descriptor.data);
        return out.Take();
    };
    // The upper four bits are reserved ones, which leaves 12 for the length; callers must keep a
    // loop below 4,096 bytes.
    const auto withLength = [](ByteWriter& out, const std::vector<uint8_t>& bytes) {
        out.BE16(0xF000 | uint32_t(bytes.size())).Bytes(bytes);
    };
    ByteWriter body;
    // Two reserved bits, five of version and the current flag: version 3, current, gives 0xC7. The
    // version must be below 32.
    body.BE16(pmt.programNumber).U8(0xC0u | version << 1 | isCurrent);
    body.U8(pmt.sectionNumber).U8(pmt.lastSectionNumber);
    body.BE16(0xE000 | pmt.pcrPID);
    withLength(body, loop(pmt.programDescriptors));
    for (const PMTView::Stream& stream : pmt.streams) {
        body.U8(stream.streamType).BE16(0xE000u | stream.elementaryPID);
        withLength(body, loop(stream.descriptors));
    }
    ByteWriter section;
    // The length includes the checksum that is still to come. Without descriptors and streams the
    // body has 9 bytes, so the length is 13 and the field 0xB00D.
    section.U8(0x02).BE16(0xB000 | uint32_t(body.GetSize() + kCRC)).Bytes(body.Get());
    const uint32_t crc = CalcMPEGCRC32(section.Get());
    return section.BE32(crc).Take();
}

// Returns what could be read; fields without a matching entry keep their initial values. A section
// without the marker gives an untouched result.
RecordingInformation ReadRecordingInformation(std::span<const uint8_t> section) {
    constexpr uint8_t kOurs = 0xFE;
    constexpr int64_t kSecondsFrom1904To2001 = 3'061'152'000;
    RecordingInformation information;
    CBitStream in(From(section, kLongHeader));
    if (in.BytesLeft() < 8 || in.GetWord32() != FourCC("Gorm")) return information;
    information.seed = uint16_t(in.GetWord16());
    const size_t length = in.GetWord16() & 0xFFF;
    // The seed is already stored here, so sections whose descriptors are cut off can still be
    // compared by it.
    if (in.BytesLeft() < length) return information;
    // The descriptors follow the long header and eight bytes of marker, seed and length, so they
    // start at byte 16.
    for (const DescriptorView& descriptor : ReadDescriptorLoop(From(section, kLongHeader + 8), length)) {
        if (descriptor.tag != kOurs) continue;
        CBitStream data(descriptor.data);
        const uint32_t kind = data.GetByte();
        switch (kind) {
            case 1:
            case 4:
                // Both kinds list a key and a PID for each stream; only kind 4 adds a language,
                // which makes 12 bytes instead of 8. Entries are appended, so several such
                // descriptors add up.
                for (uint32_t count = data.GetByte(); count > 0; --count) {
                    AVStreamPIDEntry& stream = information.streams.emplace_back();
                    stream.key = int32_t(data.GetWord32());
                    stream.pid = int32_t(data.GetWord32());
                    if (kind == 4) stream.language = int32_t(NormalizeLanguageCode(data.GetWord32()));
                }
                break;
            case 2:
                // Widened before subtracting, so times before 2001 come out negative rather than
                // wrapping: 3,061,152,060 gives 60.
                information.recordingTime = int64_t(data.GetWord32()) - kSecondsFrom1904To2001;
                break;
            case 3:
                information.pcr = data.GetWord64();
                break;
            case 6:
                information.serviceID = data.GetWord32();
                break;
            case 8:
                information.contentFlags = data.GetWord32();
                break;
            case 9:
                information.protectionType = uint8_t(data.GetByte());
                information.protectionValue = data.GetBits(24);
                break;
            case 10:
                information.transponderID = data.GetWord32();
                break;
            case 11:
                information.originalNetworkID = data.GetWord32();
                break;
            case 12:
                information.encrypted = uint8_t(data.GetByte());
                break;
            default:
                break;
        }
    }
    return information;
}

}  // namespace av
