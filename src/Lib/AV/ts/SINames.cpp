/*
 * Turns the numeric codes found in transport stream tables into text for display. Sparse codes go
 * through tables of code and name pairs that FindName searches; small codes that count up from
 * zero go through PickName, which takes the name by position. Both report a code they do not know,
 * and the public functions then put a substitute in its place, such as the code in hex, a numbered
 * name or "Auto". Stream types take more work, since descriptors of the program and of the stream
 * can replace the name that the type alone would give. Apart from the constant tables there is no
 * shared state, so the calls need no order.
 */
#include "Lib/AV/ts/SINames.h"

#include "Lib/AV/ts/TSDebugEntry.h"
#include "core/ByteReader.h"
#include "core/Status.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

namespace av {

namespace {

// Pairs a code with a string literal, so the pointers FindName returns stay valid for the whole
// run. The code is written out in each row because most of the tables have gaps.
struct NamedCode {
    int code;
    const char* name;
};

// The rows 0x50 and 0x60 must stay: GetTableIDName builds the names of the schedule tables 0x51 to
// 0x5F and 0x61 to 0x6F from them and does not test that lookup for null. Other missing rows
// merely show up as hex.
constexpr NamedCode kTableIDs[] = {
    {0x00, "TID_PAT"},         {0x01, "TID_CAT"},         {0x02, "TID_PMT"},      {0x03, "TID_TSDT"},
    {0x04, "TID_MP4_SCENE"},   {0x05, "TID_MP4_OBJECT"},  {0x06, "TID_META"},     {0x3E, "TID_MPE"},
    {0x40, "TID_NIT_ACT"},     {0x41, "TID_NIT_OTH"},     {0x42, "TID_SDT_ACT"},  {0x46, "TID_SDT_OTH"},
    {0x4A, "TID_BAT"},         {0x4C, "TID_INT"},         {0x4E, "TID_EIT_ACT"},  {0x4F, "TID_EIT_OTH"},
    {0x50, "TID_EIT_ACT_SCH"}, {0x60, "TID_EIT_OTH_SCH"}, {0x70, "TID_TDT"},      {0x71, "TID_RST"},
    {0x72, "TID_ST"},          {0x73, "TID_TOT"},         {0x78, "TID_MPE_FEC"},  {0x7E, "TID_DIT"},
    {0x7F, "TID_SIT"},         {0x80, "TID_CA_ECM_0"},    {0x81, "TID_CA_ECM_1"}, {0xC0, "TID_ATSC_PIM"},
    {0xC1, "TID_ATSC_PNM"},    {0xC2, "TID_ATSC_NIT"},    {0xC3, "TID_ATSC_NTT"}, {0xC4, "TID_ATSC_SVCT"},
    {0xC7, "TID_MGT"},         {0xC8, "TID_TVCT"},        {0xCA, "TID_RRT"},      {0xCB, "TID_ATSC_EIT"},
    {0xCC, "TID_ETT"},         {0xCD, "TID_STT"},         {0xFE, "TID_ERT"},
};

// Names stand here without the "DESCR_" that GetDescriptorTagName puts in front. That function can
// also hide the rows up to 0x2A, so a new row in that range appears only when its caller asks for
// systems tags.
constexpr NamedCode kDescriptorTags[] = {
    {0x02, "VIDEO_STREAM"},
    {0x03, "AUDIO_STREAM"},
    {0x04, "HIERARCHY"},
    {0x05, "REGISTRATION"},
    {0x06, "DATA_STREAM_ALIGN"},
    {0x07, "TARGET_BACKGRID"},
    {0x08, "VIDEO_WINDOW"},
    {0x09, "CA"},
    {0x0A, "ISO_639_LANGUAGE"},
    {0x0B, "SYSTEM_CLOCK"},
    {0x0C, "MULTIPLEX_BUFFER_UTIL"},
    {0x0D, "COPYRIGHT"},
    {0x0E, "MAXIMUM_BITRATE"},
    {0x0F, "PRIVATE_DATA_IND"},
    {0x10, "SMOOTHING_BUFFER"},
    {0x11, "STD"},
    {0x12, "IBP"},
    {0x13, "CAROUSEL"},
    {0x14, "ASSOCIATION"},
    {0x15, "DEFERRED_ASSOCIATION"},
    {0x16, "ISO13818_6_RESERVED"},
    {0x17, "NTP_REFERENCE"},
    {0x18, "NTP_ENDPOINT"},
    {0x19, "STREAM_MODE"},
    {0x1A, "STREAM_EVENT"},
    {0x1B, "MPEG4_VIDEO"},
    {0x1C, "MPEG4_AUDIO"},
    {0x1D, "IOD"},
    {0x1E, "SL"},
    {0x1F, "FMC"},
    {0x20, "EXTERNAL_ES_ID"},
    {0x21, "MUX_CODE"},
    {0x22, "FMX_BUFFERSIZE"},
    {0x23, "MULTIPLEX_BUFFER"},
    {0x24, "CONTENT_LABELING"},
    {0x25, "METADATA_PTR"},
    {0x26, "METADATA"},
    {0x27, "METADATA_STD"},
    {0x28, "AVC_VIDEO"},
    {0x29, "IPMP"},
    {0x2A, "AVC_TIMING"},
    {0x40, "NW_NAME"},
    {0x41, "SERVICE_LIST"},
    {0x42, "STUFFING"},
    {0x43, "SAT_DEL_SYS"},
    {0x44, "CABLE_DEL_SYS"},
    {0x45, "VBI_DATA"},
    {0x46, "VBI_TELETEXT"},
    {0x47, "BOUQUET_NAME"},
    {0x48, "SERVICE"},
    {0x49, "COUNTRY_AVAIL"},
    {0x4A, "LINKAGE"},
    {0x4B, "NVOD_REF"},
    {0x4C, "TIME_SHIFTED_SERVICE"},
    {0x4D, "SHORT_EVENT"},
    {0x4E, "EXTENDED_EVENT"},
    {0x4F, "TIME_SHIFTED_EVENT"},
    {0x50, "COMPONENT"},
    {0x51, "MOSAIC"},
    {0x52, "STREAM_ID"},
    {0x53, "CA_IDENT"},
    {0x54, "CONTENT"},
    {0x55, "PARENTAL_RATING"},
    {0x56, "TELETEXT"},
    {0x57, "TELEPHONE"},
    {0x58, "LOCAL_TIME_OFF"},
    {0x59, "SUBTITLING"},
    {0x5A, "TERR_DEL_SYS"},
    {0x5B, "ML_NW_NAME"},
    {0x5C, "ML_BQ_NAME"},
    {0x5D, "ML_SERVICE_NAME"},
    {0x5E, "ML_COMPONENT"},
    {0x5F, "PRIV_DATA_SPEC"},
    {0x60, "SERVICE_MOVE"},
    {0x61, "SHORT_SMOOTH_BUF"},
    {0x62, "FREQUENCY_LIST"},
    {0x63, "PARTIAL_TP_STREAM"},
    {0x64, "DATA_BROADCAST"},
    {0x65, "CA_SYSTEM"},
    {0x66, "DATA_BROADCAST_ID"},
    {0x67, "TRANSPORT_STREAM"},
    {0x68, "DSNG"},
    {0x69, "PDC"},
    {0x6A, "AC3"},
    {0x6B, "ANCILLARY_DATA"},
    {0x6C, "CELL_LIST"},
    {0x6D, "CELL_FREQ_LINK"},
    {0x6E, "ANNOUNCEMENT_SUPPORT"},
    {0x6F, "APPLICATION_SIGNALLING"},
    {0x70, "APPLICATION_FIELD_DATA"},
    {0x71, "SERVICE_IDENTIFIER"},
    {0x72, "SERVICE_AVAILABILITY"},
    {0x73, "DEFAULT_AUTHORITY"},
    {0x74, "RELATED_CONTENT"},
    {0x75, "TVA_ID"},
    {0x76, "CONTENT_IDENTIFIER"},
    {0x77, "TIMESLICE_FEC_IDENTIFIER"},
    {0x78, "ECM_REPETITION_RATE"},
    {0x79, "S2_SATELLITE_DELIVERY_SYSTEM"},
    {0x7A, "ENHANCED_AC3"},
    {0x7B, "DTS"},
    {0x7C, "AAC"},
    {0x7F, "EXTENSION_DVB"},
    {0x81, "AC3_ATSC"},
    {0x83, "LCN"},
    {0x84, "ATSC_COMPONENT_NAME"},
    {0x86, "ATSC_CAPTION_SERVICE"},
    {0x87, "ATSC_CONTENT_ADVISORY"},
    {0x88, "ATSC_CA"},
    {0x89, "ATSC_CA_SYSTEM_USE"},
    {0xA0, "ATSC_EXTENDED_CHANNEL_NAME"},
    {0xA1, "ATSC_SERVICE_LOCATION"},
    {0xAB, "ATSC_GENRE"},
    {0xC0, "HIERARCHICAL_TRANSMISSION"},
    {0xC1, "DIGITAL_COPY_CONTROL"},
    {0xC2, "NETWORK_IDENTIFICATION"},
    {0xC3, "PARTIAL_TRANSPORT_STREAM_TIME"},
    {0xC4, "AUDIO_COMPONENT"},
    {0xC5, "HYPERLINK"},
    {0xC6, "TARGET_AREA"},
    {0xC7, "DATA_CONTENTS"},
    {0xC8, "VIDEO_DECODE_CONTROL"},
    {0xC9, "DOWNLOAD_CONTENT"},
    {0xCA, "CA_EMM_TS"},
    {0xCB, "CA_CONTACT_INFO"},
    {0xCC, "CA_SERVICE"},
    {0xCD, "TS_INFORMATION"},
    {0xCE, "EXTENDED_BROADCASTER"},
    {0xCF, "LOGO_TRANSMISSION"},
    {0xD0, "BASIC_LOCAL_EVENT"},
    {0xD1, "REFERENCE"},
    {0xD2, "NODE_RELATION"},
    {0xD3, "SHORT_NODE_INFORMATION"},
    {0xD4, "STC_REFERENCE"},
    {0xD5, "SERIES"},
    {0xD6, "EVENT_GROUP"},
    {0xD7, "SI_TRANSMISSION_PARAMETER"},
    {0xD8, "BROADCASTER_NAME"},
    {0xD9, "COMPONENT_GROUP"},
    {0xDA, "SI_PRIME_TS"},
    {0xDB, "BOARD_INFORMATION"},
    {0xDC, "LDT_LINKAGE"},
    {0xDD, "CONNECTED_TRANSMISSION"},
    {0xDE, "CONTENT_AVAILABILITY"},
    {0xDF, "EXTENDED_TAG"},
    {0xE0, "SERVICE_GROUP"},
    {0xF7, "CAROUSEL_COMPOSITE"},
    {0xF8, "CONDITIONAL_PLAYBACK"},
    {0xFA, "ISDB_TERR_DEL_SYS"},
    {0xFB, "PARTIAL_RECEPTION"},
    {0xFC, "EMERGENCY_INFORMATION"},
    {0xFD, "DATA_CODING_SYSTEM"},
    {0xFE, "ERT"},
};

// The first choice for a stream's text, before any descriptor is looked at. A row here can be
// overruled: 0x90 reads as DVB-H in general, but as Presentation Graphics in a program registered
// as HDMV, whose own table is searched afterwards.
constexpr NamedCode kStreamTypes[] = {
    {0x00, "ITU-T | ISO-IE Reserved"},
    {0x01, "ISO/IEC 11172 Video"},
    {0x02, "ITU-T Rec. H.262 | ISO/IEC 13818-2 Video | ISO/IEC 11172-2 constr. parameter video stream"},
    {0x03, "ISO/IEC 11172 Audio"},
    {0x04, "ISO/IEC 13818-3 Audio"},
    {0x05, "ITU-T Rec. H.222.0 | ISO/IEC 13818-1 private sections"},
    {0x06, "ITU-T Rec. H.222.0 | ISO/IEC 13818-1 PES packets containing private data"},
    {0x07, "ISO/IEC 13552 MHEG"},
    {0x08, "ITU-T Rec. H.222.0 | ISO/IEC 13818-1 Annex B DSM CC"},
    {0x09, "ITU-T Rec. H.222.1"},
    {0x0A, "ISO/IEC 13818-6 type A, Multiprotocol encapsulation"},
    {0x0B, "ISO/IEC 13818-6 type B, DSM-CC U-N Messages"},
    {0x0C, "ISO/IEC 13818-6 type C, Stream Descriptors"},
    {0x0D, "ISO/IEC 13818-6 type D, Sections (any type, including private data)"},
    {0x0E, "ITU-T Rec. H.222.0 | ISO/IEC 13818-1 auxiliary"},
    {0x0F, "ISO/IEC 13818-7 Audio with ADTS transport sytax"},
    {0x10, "ISO/IEC 14496-2 Visual"},
    {0x11, "ISO/IEC 14496-3 Audio with LATM transport syntax as def. in ISO/IEC 14496-3/AMD1"},
    {0x12, "ISO/IEC 14496-1 SL-packetized stream or FlexMux stream carried in PES packets"},
    {0x13, "ISO/IEC 14496-1 SL-packetized stream or FlexMux stream carried in ISO/IEC 14496 sections"},
    {0x14, "ISO/IEC 13818-6 synchronized download protocol"},
    {0x15, "Metadata carried in PES packets using the Metadata Access Unit Wrapper"},
    {0x16, "Metadata carried in metadata_sections"},
    {0x17, "Metadata carried in ISO/IEC 13818-6 (DSM-CC) Data Carousel"},
    {0x18, "Metadata carried in ISO/IEC 13818-6 (DSM-CC) Object Carousel"},
    {0x19,
     "Metadata carried in ISO/IEC 13818-6 Synchronized Download Protocol using the Metadata Access "
     "UnitWrapper"},
    {0x1A, "IPMP Stream defined in ISO/IEC 13818-11, MPEG-2 IPMP"},
    {0x1B, "ITU-T Rec. H.264 | ISO/IEC 14496-10 AVC video stream"},
    {0x1C, "ISO/IEC 14496-3 audio without additional transport syntax"},
    {0x1D, "ISO/IEC 14496-17 streaming text"},
    {0x1E, "ISO/IEC 23002-3 auxiliary video"},
    {0x1F, "SVC video substream"},
    {0x81, "AC-3 audio stream"},
    {0x87, "AC-3 Plus audio stream"},
    {0x90, "DVB-H stream"},
    {0xEA, "VC1 video stream"},
};

// In programs of Blu-ray discs and AVCHD cameras.
constexpr NamedCode kHDMVStreamTypes[] = {
    {0x80, "HDMV LPCM audio stream"},
    {0x82, "DTS audio stream"},
    {0x83, "MLP audio stream"},
    {0x84, "Enhanced AC-3 stream"},
    {0x85, "DTS HD audio stream"},
    {0x86, "DTS HD XLL audio stream"},
    {0x87, "DRA audio stream"},
    {0x88, "DRA extension audio stream"},
    {0x90, "HDMV Presentation Graphics stream"},
    {0x91, "HDMV Interactive Graphics stream"},
    {0x92, "HDMV Text Subtitle stream"},
    {0xA1, "Enhanced AC-3 (2) audio stream"},
    {0xA2, "DTS HD LBR audio stream"},
};

// Indexed by stream format key, not by the stream type of the program map: H.264 is 0x0D here but
// 0x1B there. Keys 0x17 and 0x1F to 0x21 have no row, so GetStreamKindName gives 0x21 as
// "TYPE_33".
constexpr NamedCode kStreamKinds[] = {
    {0x00, "MPEG-1/2 Video"},
    {0x01, "MPEG-1/2 Audio"},
    {0x02, "VBI"},
    {0x03, "PCR"},
    {0x04, "PMT"},
    {0x05, "Unspecified"},
    {0x06, "AC3 Audio"},
    {0x07, "DTS Audio"},
    {0x08, "S302M Audio"},
    {0x09, "PSI Section"},
    {0x0A, "MPEG-4 Video"},
    {0x0B, "MPEG-4 Audio"},
    {0x0C, "AAC Audio"},
    {0x0D, "H264 Video"},
    {0x0E, "Subtitles"},
    {0x0F, "DVB-H Stream"},
    {0x10, "H.263 Video"},
    {0x11, "VC-1 Video"},
    {0x12, "AMR Audio"},
    {0x13, "WMA Audio"},
    {0x14, "Dolby Digital Plus Audio"},
    {0x15, "MLP Audio"},
    {0x16, "HDMV LPCM Audio"},
    {0x18, "HDMV Presentation Graphics"},
    {0x19, "HDMV Interactive Graphics"},
    {0x1A, "HDMV Text Subtitle"},
    {0x1B, "DVD PCM Audio"},
    {0x1C, "DVD-A PCM Audio"},
    {0x1D, "HD DVD PCM Audio"},
    {0x1E, "DVD Subpicture"},
    {0x22, "DRA Audio"},
    {0x23, "ARIB Text Subtitle"},
};

// The code of the first entry in kGenres. The two belong together: changing this value shifts the
// name of every genre.
constexpr uint8_t kFirstGenre = 0x20;
// The position is the code, counted from kFirstGenre: 0x20 is "Education" and 0x22 is "Movie". An
// entry inserted or removed in the middle would rename all genres after it, so the order must stay
// even though it is not alphabetical throughout.
constexpr const char* kGenres[] = {
    "Education",
    "Entertainment",
    "Movie",
    "News",
    "Religious",
    "Sports",
    "Other",
    "Action",
    "Advertisement",
    "Animated",
    "Anthology",
    "Automobile",
    "Awards",
    "Baseball",
    "Basketball",
    "Bulletin",
    "Business",
    "Classical",
    "College",
    "Combat",
    "Comedy",
    "Commentary",
    "Concert",
    "Consumer",
    "Contemporary",
    "Crime",
    "Dance",
    "Documentary",
    "Drama",
    "Elementary",
    "Erotica",
    "Exercise",
    "Fantasy",
    "Farm",
    "Fashion",
    "Fiction",
    "Food",
    "Football",
    "Foreign",
    "Fund Raiser",
    "Game/Quiz",
    "Garden",
    "Golf",
    "Government",
    "Health",
    "High School",
    "History",
    "Hobby",
    "Hockey",
    "Home",
    "Horror",
    "Information",
    "Instruction",
    "International",
    "Interview",
    "Language",
    "Legal",
    "Live",
    "Local",
    "Math",
    "Medical",
    "Meeting",
    "Military",
    "Miniseries",
    "Music",
    "Mystery",
    "National",
    "Nature",
    "Police",
    "Politics",
    "Premier",
    "Prerecorded",
    "Product",
    "Professional",
    "Public",
    "Racing",
    "Reading",
    "Repair",
    "Repeat",
    "Review",
    "Romance",
    "Science",
    "Series",
    "Service",
    "Shopping",
    "Soap Opera",
    "Special",
    "Suspense",
    "Talk",
    "Technical",
    "Tennis",
    "Travel",
    "Variety",
    "Video",
    "Weather",
    "Western",
    "Art",
    "Auto Racing",
    "Aviation",
    "Biography",
    "Boating",
    "Bowling",
    "Boxing",
    "Cartoon",
    "Children",
    "Classic Film",
    "Community",
    "Computers",
    "Country Music",
    "Court",
    "Extreme Sports",
    "Family",
    "Financial",
    "Gymnastics",
    "Headlines",
    "Horse Racing",
    "Hunting/Fishing/Outdoors",
    "Independent",
    "Jazz",
    "Magazine",
    "Motorcycle Racing",
    "Music/Film/Books",
    "News-International",
    "News-Local",
    "News-National",
    "News-Regional",
    "Olympics",
    "Original",
    "Performing Arts",
    "Pets/Animals",
    "Pop",
    "Rock & Roll",
    "Sci-Fi",
    "Self Improvement",
    "Sitcom",
    "Skating",
    "Skiing",
    "Soccer",
    "Track/Field",
    "True",
    "Volleyball",
    "Wrestling",
};

// Searches from the front and returns null for an unknown code, which callers must test before
// making a string of it. The rows need no sorting, but with a duplicate code the first one wins.
// The code is 64 bits wide so that an unsigned 32-bit key keeps its value: 0xFFFFFFFF is compared
// as 4294967295, not as -1.
template <size_t count>
const char* FindName(const NamedCode (&names)[count], int64_t code) {
    const auto name = std::find_if(std::begin(names), std::end(names),
                                   [code](const NamedCode& each) { return each.code == code; });
    return name == std::end(names) ? nullptr : name->name;
}

// Pads to two digits, so 5 gives "0x05", while larger codes take as many as they need. A negative
// code prints as its unsigned value: -1 gives "0xFFFFFFFF", ten characters, which still fits the
// buffer.
std::string Hex(int code) {
    char text[16];
    std::snprintf(text, sizeof text, "0x%02X", unsigned(code));
    return text;
}

// Takes the name at position code. Negative codes and codes past the end give a result that
// callers detect with empty() and replace by their own word, so a list should hold no blank
// entries.
std::string PickName(std::initializer_list<const char*> names, int code) {
    return code >= 0 && size_t(code) < names.size() ? names.begin()[code] : "";
}

/// What a descriptor of the stream says about it; null when it says nothing new.
const char* DescribeByDescriptor(const DescriptorView& descriptor, int type) {
    const bool isPrivate = type == 0x06;
    switch (descriptor.tag) {
        case 0x05:
            // The identifiers for S302M, DRA and DTS settle the matter whatever the stream type
            // is. AC-3 and HDMV count only with certain types, and null for the rest leaves the
            // text found so far in place.
            switch (ByteReader(descriptor.data).BE32()) {
                case FourCC("AC-3"):
                    if (isPrivate || type == 0x81) return "AC-3 audio stream";
                    // The same identifier names two codecs, told apart by the type: 0x06 and 0x81
                    // mean AC-3, 0x84 and 0x87 the enhanced form.
                    return type == 0x84 || type == 0x87 ? "Enhanced AC-3 stream" : nullptr;
                case FourCC("BSSD"):
                    return "SMPTE 302M audio stream";
                case FourCC("DRA1"):
                    return "DRA audio stream";
                case FourCC("DTS1"):
                case FourCC("DTS2"):
                case FourCC("DTS3"):
                    return "DTS audio stream";
                case FourCC("HDMV"):
                    return type == 0x80 ? "HDMV PCM audio stream" : nullptr;
                default:
                    return nullptr;
            }
        case 0x66:
            // The id counts only on streams of sections, types 0x05 and 0x0D. On another type the
            // same two bytes change nothing.
            return (type == 0x05 || type == 0x0D) && ByteReader(descriptor.data).BE16() == 0x000B
                       ? "IP/MAC Notification Table"
                       : nullptr;
        // The tag alone is not enough here or in the next two cases. Tag 0x6A on type 0x1B, for
        // instance, gives null, so an H.264 stream keeps its description.
        case 0x6A:
            return isPrivate || type == 0x81 ? "AC-3 audio stream" : nullptr;
        case 0x7A:
            return isPrivate ? "Enhanced AC-3 audio stream" : nullptr;
        case 0x81:
            if (type == 0x81) return "AC-3 audio stream";
            return type == 0x87 ? "Enhanced AC-3 audio stream" : nullptr;
        default:
            return nullptr;
    }
}

}  // namespace

std::string GetTableIDName(uint8_t tableID) {
    // Schedule tables fill two blocks of sixteen ids. The first id of each block has a zero low
    // half and is left to the plain lookup, so 0x50 gets its name without a suffix.
    const bool isSchedule = tableID >= 0x50 && tableID <= 0x6F && (tableID & 15) != 0;
    // The high half picks the block and the low half becomes a decimal suffix: 0x53 gives
    // "TID_EIT_ACT_SCH+3" and 0x6F gives "TID_EIT_OTH_SCH+15".
    if (isSchedule)
        return std::string(FindName(kTableIDs, tableID & 0xF0)) + "+" + std::to_string(tableID & 15);
    const char* const name = FindName(kTableIDs, tableID);
    return name ? name : Hex(tableID);
}

std::string GetDescriptorTagName(uint8_t tag, bool systemsTags) {
    constexpr uint8_t kLastSystemsTag = 0x2A;
    // Without systemsTags the tags up to 0x2A are not looked up and come out as hex: 0x0A gives
    // "0x0A", but "DESCR_ISO_639_LANGUAGE" with it. Higher tags are not affected, so 0x48 is
    // "DESCR_SERVICE" both ways.
    const char* const name = systemsTags || tag > kLastSystemsTag ? FindName(kDescriptorTags, tag) : nullptr;
    return name ? std::string("DESCR_") + name : Hex(tag);
}

// Builds the text in layers, each replacing the one before: the type, then the HDMV table if the
// program is registered so, then the descriptors of the stream. Type 0x06 with a descriptor of tag
// 0x6A ends as "0x06 - AC-3 audio stream". An unknown type such as 0x99 still yields a text, "0x99
// - Unknown stream type 0x99".
std::string GetStreamTypeDescription(int streamType, std::span<const DescriptorView> ofStream,
                                     std::span<const DescriptorView> ofProgram) {
    const char* const known = FindName(kStreamTypes, streamType);
    std::string text = known ? known : "Unknown stream type " + Hex(streamType);
    const auto registration = std::find_if(ofProgram.begin(), ofProgram.end(),
                                           [](const DescriptorView& each) { return each.tag == 0x05; });
    // Only the first registration descriptor of the program is asked. The end test must come
    // first, since the iterator is dereferenced right after it. A type without an HDMV row, such
    // as 0x1B, keeps its general name.
    if (registration != ofProgram.end() && GetFormatIdentifier({&*registration, 1}) == FourCC("HDMV")) {
        if (const char* const name = FindName(kHDMVStreamTypes, streamType)) text = name;
    }
    // There is no break: if several descriptors have something to say, the last one wins. Those
    // that return null do not erase an earlier answer.
    for (const DescriptorView& descriptor : ofStream) {
        if (const char* const name = DescribeByDescriptor(descriptor, streamType)) text = name;
    }
    return Hex(streamType) + " - " + text;
}

// The number in the substitute name is decimal, unlike the hex used for other unknown codes.
std::string GetStreamKindName(uint32_t streamFormatKey) {
    const char* const name = FindName(kStreamKinds, streamFormatKey);
    return name ? name : "TYPE_" + std::to_string(streamFormatKey);
}

std::string GetGenreName(uint8_t code) {
    // A code below 0x20 wraps to a huge index: 0x1F becomes the largest size_t. The single
    // comparison that follows therefore rejects codes on both sides of the table.
    const size_t index = size_t(code) - kFirstGenre;
    return index < std::size(kGenres) ? kGenres[index] : FormatTSValue(TSDebugKind::kHex, code);
}

std::string GetFECName(int code, DeliverySystemKind kind) {
    // Satellite and cable codes run one higher than terrestrial ones, so they are shifted to share
    // one list. Satellite code 3 becomes 2 and gives "3/4", which is terrestrial code 2.
    if (kind != DeliverySystemKind::kTerrestrial && code > 0) --code;
    // Tested after the shift, so "None" is code 15 for satellite and cable but 14 for terrestrial.
    // Before the shift, 15 would fall through to "Auto".
    if (code == 14) return "None";
    const std::string name = PickName({"1/2", "2/3", "3/4", "5/6", "7/8", "8/9", "3/5", "4/5", "9/10"}, code);
    return name.empty() ? "Auto" : name;
}

// Codes other than 1 and 2, including 0, read as "Auto".
std::string GetOuterFECName(int code) {
    return code == 1 ? "None" : code == 2 ? "RS" : "Auto";
}

std::string GetPolarizationName(int code) {
    // Just the lowest bit counts, so 2 reads as "H" and 3 as "V".
    return code & 1 ? "V" : "H";
}

// Each kind of delivery numbers its modulations differently: " 64-QAM" is code 2 for terrestrial
// and 3 for cable. The leading space brings these names to the width of "128-QAM" and is part of
// the result, so a comparison must include it.
std::string GetModulationName(int code, DeliverySystemKind kind) {
    std::string name;
    // The mask keeps two bits and the list has four names, so a satellite code finds a name every
    // time: 5 & 3 is 1, "QPSK". The other kinds pass the code unmasked and can end as "Auto".
    if (kind == DeliverySystemKind::kSatellite)
        name = PickName({"None", "QPSK", "8PSK", " 16-QAM"}, code & 3);
    if (kind == DeliverySystemKind::kTerrestrial) name = PickName({"QPSK", " 16-QAM", " 64-QAM"}, code);
    if (kind == DeliverySystemKind::kCable)
        name = PickName({"None", " 16-QAM", " 32-QAM", " 64-QAM", "128-QAM", "256-QAM"}, code);
    return name.empty() ? "Auto" : name;
}

// Codes other than 1 count as the older system, so there is no answer for an unknown one.
std::string GetModulationSystemName(int code) {
    return code == 1 ? "DVB-S2" : "DVB-S";
}

std::string GetHierarchyName(int code) {
    // The position is not the alpha value: code 3 stands for "alpha-4". Codes from 4 up give
    // "Auto".
    const std::string name = PickName({"None", "alpha-1", "alpha-2", "alpha-4"}, code);
    return name.empty() ? "Auto" : name;
}

std::string GetGuardIntervalName(int code) {
    // The intervals double from one code to the next, from 1/32 at 0 to 1/4 at 3.
    const std::string name = PickName({"1/32", "1/16", "1/8", "1/4"}, code);
    return name.empty() ? "Auto" : name;
}

std::string GetTransmissionModeName(int code) {
    // Two modes are known, 0 and 1; code 2 and above give "Auto".
    const std::string name = PickName({"2k", "8k"}, code);
    return name.empty() ? "Auto" : name;
}

// The width falls as the code rises: 0 is 8 MHz, 1 is 7 and 2 is 6. Other codes also give 8, so
// the caller cannot tell an unknown code from a real 8 MHz channel.
int BandwidthCodeToMHz(int code) {
    return code == 1 ? 7 : code == 2 ? 6 : 8;
}

}  // namespace av
