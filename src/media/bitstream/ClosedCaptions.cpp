/*
 * Turns caption bytes from several kinds of user data into one list of CaptionPair.
 * ReadCaptionUserData expects a block that begins with a mark, and the table of formats picks the
 * reader for it. ReadPictureCaptions instead searches the start of an access unit for one of two
 * marks and packs the pairs into triplets. The readers get a ByteReader that already stands behind
 * the mark, and nothing is kept between calls.
 */
#include "media/bitstream/ClosedCaptions.h"

#include "core/ByteReader.h"

#include <algorithm>
#include <string_view>

namespace {

using namespace std::literals;
using Bytes = std::span<const uint8_t>;
using Pairs = std::vector<CaptionPair>;

// The literal is split because "\xB2CC" would be read as one long hex escape. The sv suffix keeps
// the zeros at the front, which would otherwise end the string at once.
constexpr std::string_view kATSCMark = "GA94\x03", kDVDUserData =
                                                       "\0\0\1\xB2"
                                                       "CC\x01\xF8"sv;

/// cc_data of A/53 Part 4.
Pairs ReadATSC(ByteReader in) {
    const uint8_t flags = in.U8();
    // 0x43 announces three triplets, 0x03 none, because its flag 0x40 is clear.
    const int count = flags & 0x40 ? flags & 0x1F : 0;  // process_cc_data_flag
    in.Skip(1);
    Pairs pairs;
    for (int i = 0; i < count && in.GetLeft() >= 3; ++i) {
        const Bytes triplet = in.Bytes(3);
        const bool isValid = triplet[0] & 4;
        const int type = triplet[0] & 3;  // 2 and 3 are those of CEA-708
        // The position i also counts the triplets left out here, so fieldsLater keeps its distance
        // to the picture.
        if (isValid && type < 2) pairs.push_back({type, triplet[1], triplet[2], i});
    }
    return pairs;
}

/// The fields take turns. Most discs also mark the second with 0xFE, and then the marks count.
Pairs ReadDVD(ByteReader in) {
    const uint8_t flags = in.U8();
    const int firstField = flags & 0x80 ? 0 : 1;
    Pairs pairs;
    bool hasFieldMarks = false;
    for (int i = 0; i < (flags & 0x3F) && in.GetLeft() >= 3; ++i) {
        const Bytes triplet = in.Bytes(3);
        if (triplet[0] >= 0xFE) pairs.push_back({triplet[0] == 0xFE, triplet[1], triplet[2], i});
        hasFieldMarks |= triplet[0] == 0xFE;
    }
    // Without a 0xFE all pairs still have field 0 from above, so their positions decide. With the
    // top bit of the flags clear, positions 0, 1 and 2 get the fields 1, 0 and 1.
    for (CaptionPair& pair : pairs)
        if (!hasFieldMarks) pair.field = (firstField + pair.fieldsLater) % 2;
    return pairs;
}

/// Blocks of one or two pairs; a single pair may be meant for both fields.
Pairs ReadSatelliteBlocks(ByteReader in) {
    constexpr uint8_t kRepeated = 4;
    Pairs pairs;
    for (in.Skip(5); in.GetLeft() > 3;) {
        const uint8_t type = in.U8();
        if (type != 2 && type != 4 && type != 5) break;
        if (type == 5) in.Skip(6);
        // Type 5 has a second type byte behind six others, and that one tells whether one pair or
        // two follow.
        const bool isSingle = (type == 5 ? in.U8() : type) == 2;
        in.Skip(1);
        // Braces evaluate their values from left to right, so the two reads stay in the order of
        // the bytes. Arguments in parentheses wouldn't promise that.
        const CaptionPair first = {0, in.U8(), in.U8(), 0};
        if (in.IsGood()) pairs.push_back(first);
        const CaptionPair second =
            isSingle ? CaptionPair{1, first.first, first.second, 0} : CaptionPair{1, in.U8(), in.U8(), 0};
        // Only a single pair has this extra byte, and the short circuit leaves it unread for two.
        // With the 3 or 4 bytes skipped next, both forms end four bytes behind their last pair.
        if ((!isSingle || in.U8() == kRepeated) && in.IsGood()) pairs.push_back(second);
        in.Skip(isSingle ? 3 : 4);
    }
    return pairs;
}

struct Format {
    std::string_view mark;
    Pairs (*read)(ByteReader in);
};
// The start code is cut off the DVD mark here, because this table is compared with the beginning
// of the user data and not searched for in a whole unit.
constexpr Format kFormats[] = {
    {"\x05\x02", ReadSatelliteBlocks},
    {kDVDUserData.substr(4), ReadDVD},
    {kATSCMark, ReadATSC},
    // Unregistered SEI messages, by their UUID
    {"\xFE\x80\xA4\x10\x42\xA9\x11\xD9\x96\x69\x00\x08\x0D\xFF\x5B\x00"
     "CC\x01\xF8"sv,
     ReadDVD},
    {"\x17\xEE\x8C\x60\xF8\x4D\x11\xD9\x8C\xD6\x08\x00\x20\x0C\x9A\x66GA94"sv, ReadATSC},
    // Registered ones, by country and provider
    {"\xB5\x00\x31GA94\x03"sv, ReadATSC},
    {"\xB5\x00\x2F\x03"sv, [](ByteReader in) { return in.Skip(1), ReadATSC(in); }},
    {"HDMVGA94", ReadATSC},
};

/// Where the bytes behind a mark begin in the headers of a unit; nothing when it isn't there.
Bytes FindBehind(Bytes unit, std::string_view mark) {
    constexpr size_t kHeaders = 4096;
    const size_t place = ByteReader(unit).Text(std::min(unit.size(), kHeaders)).find(mark);
    return place == std::string_view::npos ? Bytes() : unit.subspan(place + mark.size());
}

}  // namespace

Pairs ReadCaptionUserData(Bytes userData) {
    // Each format gets a fresh reader, so a failed comparison doesn't move the start of the next
    // one.
    for (const Format& format : kFormats)
        if (ByteReader in(userData); in.Text(format.mark.size()) == format.mark) return format.read(in);
    return {};
}

PictureCaptions ReadPictureCaptions(Bytes unit) {
    const Bytes atsc = FindBehind(unit, kATSCMark);
    const Bytes dvd = atsc.empty() ? FindBehind(unit, kDVDUserData) : Bytes();
    PictureCaptions captions;
    captions.isWholeGroup = !dvd.empty();
    // With neither mark, ReadATSC gets no bytes, and the length check in its loop leaves the list
    // empty. The marker becomes 0xFC or 0xFD; fieldsLater is dropped, so only the order of the
    // triplets tells their time.
    for (const CaptionPair& pair : dvd.empty() ? ReadATSC(ByteReader(atsc)) : ReadDVD(ByteReader(dvd)))
        captions.triplets.insert(captions.triplets.end(),
                                 {uint8_t(0xFC | pair.field), pair.first, pair.second});
    return captions;
}
