// Tables of ISO/IEC 13818-1, EN 300 468, EN 301 192, A/65 and ANSI/SCTE 65. Names of fields are those of the
// standards, with the spelling that older dumps have.
#include "Lib/AV/ts/SectionFields.h"

#include "Lib/AV/ts/ATSCStrings.h"
#include "Lib/AV/ts/IPDatagram.h"
#include "Lib/AV/ts/SINames.h"
#include "Lib/AV/ts/SITime.h"
#include "core/Status.h"

namespace av {

namespace {

using Kind = TSDebugKind;

// The two parts share 16 bits: the default of 4 leaves a length of 12 bits, and the channel tables
// pass 6 for a length of 10 bits.
void ReservedLengthAndDescriptors(FieldReader& in, unsigned reservedBits = 4) {
    in.Skip(reservedBits);
    in.Descriptors(in.Get(16 - reservedBits));
}

// ---- MPEG-2 ----

void PAT(FieldReader& in) {
    // An entry has 16 + 3 + 13 bits, four bytes. A shorter remainder is not read as an entry.
    while (in.BytesLeft() >= 4) {
        in.Part("Program", [&] {
            in.Number("program_number", 16);
            in.Skip(3);
            in.Number("network_or_program_map_PID", 13);
        });
    }
}

// For tables whose body is nothing but descriptors, with no length before them.
void DescriptorsOnly(FieldReader& in) {
    in.DescriptorsToTheEnd();
}

void PMT(FieldReader& in) {
    if (!in.Require(32)) return;
    in.Skip(3);
    in.Number("PCR_PID", 13);
    in.Skip(4);
    // The program's descriptors are kept beyond their display because the streams below need them
    // to describe their types.
    const std::vector<DescriptorView> ofProgram = in.TakeDescriptors(in.Get(12));
    in.Descriptors(ofProgram);
    // Five bytes are the fixed part of a stream, with the length of its descriptors.
    while (in.BytesLeft() >= 5) {
        in.Part("Stream", [&] {
            const auto type = int(in.Get(8));
            in.Skip(3);
            const uint32_t pid = in.Get(13);
            in.Skip(4);
            // The descriptors are taken before anything of the stream is shown: they stand last in
            // the data, yet the text for stream_type depends on them.
            const std::vector<DescriptorView> descriptors = in.TakeDescriptors(in.Get(12));
            in.Show("stream_type", GetStreamTypeDescription(type, descriptors, ofProgram));
            in.Show("elementary_PID", Kind::kDecimal, pid);
            in.Descriptors(descriptors);
        });
    }
}

/// ISO/IEC 14496-1: the packet header before the command has no length of its own.
void MP4Object(FieldReader& in) {
    constexpr uint8_t kObjectDescriptorUpdate = 1, kMaxSizeBytes = 4;
    const std::span<const uint8_t> body = in.TakeRest();
    // Tries each offset as the start of the command. One is accepted only when the tag fits and
    // the coded size reaches exactly to the end of the body, so a stray byte of value 1 in the
    // header is unlikely to match.
    for (size_t start = 0; start + 2 < body.size(); ++start) {
        if (body[start] != kObjectDescriptorUpdate) continue;
        size_t size = 0, at = start + 1;
        uint8_t byte = 0x80;
        // The size comes in groups of seven bits, and the high bit says that another group
        // follows. The bytes 0x81 0x05 give 1 << 7 | 5, which is 133. No more than four bytes are
        // read.
        while (byte & 0x80 && at < body.size() && at <= start + kMaxSizeBytes) {
            byte = body[at++];
            size = size << 7 | (byte & 0x7F);
        }
        // Rejects a size that is still unfinished after the last byte allowed, and one that ends
        // before or after the body.
        if (byte & 0x80 || at + size != body.size()) continue;
        // The command starts right after the header, so its offset is the header's length.
        in.Show("hdr length", Kind::kDecimal, start);
        DescribeObjectDescriptorUpdate(body.subspan(at), in.GetEntry().AddChild("ObjectDescriptorUpdate"));
        return;
    }
    in.Show("hdr length", "-1");
}

// ---- DVB ----

void TransportStreams(FieldReader& in, const char* name) {
    ReservedLengthAndDescriptors(in);
    in.Skip(16);  // the loop's length; the entries go on to the end
    // Two IDs and the length of the descriptors make six bytes, the least that an entry can take.
    while (in.BytesLeft() >= 6) {
        in.Part(name, [&] {
            in.Number("transport_stream_id", 16);
            in.Number("original_network_id", 16);
            ReservedLengthAndDescriptors(in);
        });
    }
}

void NIT(FieldReader& in) {
    TransportStreams(in, "TS");
}

void BAT(FieldReader& in) {
    TransportStreams(in, "TransportStream");
}

void SDT(FieldReader& in) {
    in.Require(24);
    in.Number("original_network_id", 16);
    in.Skip(8);
    // The fixed part is 16 + 6 + 1 + 1 + 3 + 1 + 12 bits, five bytes; the last 12 are the length
    // of the descriptors.
    while (in.BytesLeft() >= 5) {
        in.Part("Service", [&] {
            in.Number("service_id", 16);
            in.Skip(6);
            in.Number("EIT_schedule_flag", 1);
            in.Number("EIT_present_following_flag", 1);
            in.Number("running_status", 3);
            in.Number("free_CA_mode", 1);
            in.Descriptors(in.Get(12));
        });
    }
}

// Takes 40 bits, a day number of 16 and six decimal digits in 24. The context flags go along so
// that times not in UTC are shifted.
void SITime(FieldReader& in, const char* name) {
    const auto date = int32_t(in.Get(16));
    in.Show(name, Kind::kTimeStamp, uint64_t(SIUTCTimeToTime({date, in.Get(24)}, in.GetContextFlags())));
}

void EIT(FieldReader& in) {
    in.Require(48);
    in.Number("transport_stream_id", 16);
    in.Number("original_network_id", 16);
    in.Number("segment_last_section_number", 8);
    const auto last = uint8_t(in.Get(8));
    in.Show("last_table_id", GetSectionKind(last).describe == EIT
                                 ? GetTableIDName(last)
                                 : "??\?(" + FormatTSValue(Kind::kHex, last) + ")");
    // An event needs twelve bytes before its descriptors: ID 2, start 5, duration 3, and 2 for the
    // flags and the length.
    while (in.BytesLeft() >= 12) {
        in.Part("Events", [&] {
            in.Number("event_id", 16);
            SITime(in, "start_time");
            // The duration is coded in decimal digits like a clock time: 0x013000 is 1 * 3600 + 30
            // * 60, so 5400 seconds.
            in.Show("duration", Kind::kDurationHMS, uint64_t(BCDHHMMSSToSeconds(in.Get(24))));
            in.Number("running_status", 3);
            in.Number("free_CA_mode", 1);
            in.Descriptors(in.Get(12));
        });
    }
}

void TDT(FieldReader& in) {
    if (in.Require(40)) SITime(in, "time");
}

void TOT(FieldReader& in) {
    // 40 bits of time and the 16 bits that hold the length of the descriptors.
    if (!in.Require(56)) return;
    SITime(in, "time");
    ReservedLengthAndDescriptors(in);
}

void RST(FieldReader& in) {
    // Four IDs of two bytes and one byte of status make nine bytes; the entries have no
    // descriptors.
    while (in.BytesLeft() >= 9) {
        in.Part("RSTInfo", [&] {
            in.Number("transport_stream_id", 16);
            in.Number("original_network_id", 16);
            in.Number("service_id", 16);
            in.Number("event_id", 16);
            in.Hex("reserved_future_use", 5);
            in.Hex("running_status", 3);
        });
    }
}

void DIT(FieldReader& in) {
    in.Hex("transition_flag", 1);
    in.Hex("reserved_furure_use", 7);
}

void SIT(FieldReader& in) {
    in.Require(16);
    in.Number("DVB_reserved_for_future_use", 4);
    // The length is shown and then used, since the call that displays it also returns its value.
    in.Descriptors(in.Hex("transmission_info_loop_length", 12));
    while (in.BytesLeft() >= 4) {
        in.Part("Servicer", [&] {
            in.Number("service_id", 16);
            in.Number("DVB_reserved_future_use", 1);
            in.Number("running_status", 3);
            in.Descriptors(in.Number("service_loop_length", 12));
        });
    }
}

// ---- IP in transport streams ----

void RealTimeParameters(FieldReader& in) {
    // These fields fill 32 bits, and both MPE and MPEFEC have them right before their data.
    in.Number("delta_t", 12);
    in.Number("table_boundary", 1);
    in.Number("frame_boundary", 1);
    in.Hex("address", 18);
}

void MPE(FieldReader& in) {
    // The last byte of the address comes first in the section. The array puts the two back into
    // the order in which an address is written.
    const uint32_t macAddress6 = in.Get(8);
    const uint8_t macAddress[] = {uint8_t(in.Get(8)), uint8_t(macAddress6)};
    in.Show("mac_address_lo", FormatHexBytes(macAddress));
    in.Skip(2);
    in.Number("payload_scrambling_control", 2);
    in.Number("address_scrambling_control", 2);
    const bool isLLC = in.Number("llc_snap_flag", 1);
    in.Number("current_next_indicator", 1);
    in.Number("section_number", 8);
    in.Number("last_section_number", 8);
    RealTimeParameters(in);
    const std::span<const uint8_t> datagram = in.TakeRest();
    if (datagram.empty()) return;
    // The flag decides how to read the rest: with an LLC/SNAP header it is dumped as bytes,
    // without one it is described as an IP datagram.
    if (isLLC) {
        in.GetEntry().AddChild("------    LLC_SNAP    ------");
        in.GetEntry().AddHexDump(datagram);
    } else {
        DescribeIPDatagram(datagram, in.GetEntry());
    }
}

void MPEFEC(FieldReader& in) {
    in.Number("padding_columns", 8);
    in.Number("reserved_for_future_use", 8);
    in.Skip(2);
    in.Number("reserved_for_future_use2", 5);
    in.Number("current_next_indicator", 1);
    in.Number("section_number", 8);
    in.Number("last_section_number", 8);
    RealTimeParameters(in);
    if (in.BytesLeft() == 0) return;
    in.GetEntry().AddChild("------    RS_DATA    ------");
    in.GetEntry().AddHexDump(in.TakeRest());
}

// ---- ATSC ----

std::string GetMasterGuideTableName(uint32_t type) {
    constexpr const char* kFirst[] = {"Terrestrial VCT current", "Terrestrial VCT next", "Cable VCT current",
                                      "Cable VCT next",          "Channel ETT",          "DCCSCT"};
    // The code opens the answer in each case, so a type without a name can still be told apart.
    const std::string code = FormatTSValue(Kind::kHex, type);
    // The low byte is the number within the range: 0x0103 becomes "EIT-3" and 0x0301 "RRT-1".
    const auto numbered = [&](const char* name) { return code + " " + name + std::to_string(type & 0xFF); };
    if (type < std::size(kFirst)) return code + " " + kFirst[type];
    if (type >= 0x0100 && type <= 0x017F) return numbered("EIT-");
    if (type >= 0x0200 && type <= 0x027F) return numbered("ETT-");
    if (type >= 0x0301 && type <= 0x03FF) return numbered("RRT-");
    if (type >= 0x1400 && type <= 0x14FF) return numbered("DCCT-");
    return code;
}

void MGT(FieldReader& in) {
    in.Require(24);
    in.Number("protocol_version", 8);
    const uint32_t tables = in.Number("tables_defined", 16);
    // The count comes from the stream, so the loop also stops when fewer than the eleven bytes of
    // an entry's fixed part remain.
    for (uint32_t i = 0; i < tables && in.BytesLeft() >= 11; ++i) {
        in.Part("Table", [&] {
            in.Show("table_type", GetMasterGuideTableName(in.Get(16)));
            in.Number("reserved1", 3);
            in.Number("table_type_PID ", 13);
            in.Number("reserved2", 3);
            in.Number("table_type_version_number", 5);
            in.Number("number_bytes", 32);
            in.Number("reserved3", 4);
            in.Descriptors(in.Number("table_type_descriptors_length", 12));
        });
    }
    // The table's own descriptors follow the entries. They are passed over if not even their
    // length is there.
    if (in.BytesLeft() < 2) return;
    in.Number("reserved", 4);
    in.Descriptors(in.Number("descriptors_length", 12));
}

void ChannelName(FieldReader& in) {
    std::u16string name;
    // The name is always seven units wide. Zero units are padding and left out, but they must be
    // read to keep the following fields in place.
    for (int i = 0; i < 7; ++i) {
        if (const auto unit = char16_t(in.Get(16))) name += unit;
    }
    in.Show("short_name", TCFString(name).GetUTF8CString());
}

/// Terrestrial and cable channels differ in a few flags.
void VirtualChannels(FieldReader& in, const char* name, bool isCable) {
    if (!in.Require(16)) return;
    in.Number("protocol_version", 8);
    const uint32_t channels = in.Get(8);
    // All fields from the name to the length of the descriptors add up to 256 bits; the
    // descriptors themselves come on top.
    constexpr size_t kRecordBits = 256;
    // A terrestrial table's count is trusted: what is missing is shown as empty records.
    for (uint32_t i = 0; i < channels && (!isCable || in.BitsLeft() >= kRecordBits); ++i) {
        in.Part(name, [&] {
            in.Require(kRecordBits);
            ChannelName(in);
            in.Skip(4);
            in.Number("major_channel_number", 10);
            in.Number("minor_channel_number", 10);
            in.Number("modulation_mode ", 8);
            in.Number("carrier_frequency", 32);
            in.Number("channel_TSID", 16);
            in.Number("program_number", 16);
            in.Number("ETM_location", 2);
            in.Number("access_controlled", 1);
            in.Number("hidden", 1);
            // Cable tables use two bits that terrestrial ones reserve. Both branches consume two
            // bits, or hide_guide and what follows would be read from the wrong place.
            if (isCable) {
                in.Number("path_select", 1);
                in.Number("out_of_band", 1);
            } else {
                in.Skip(2);
            }
            in.Number("hide_guide", 1);
            in.Skip(3);
            in.Number("service_type", 6);
            in.Number("source_id", 16);
            ReservedLengthAndDescriptors(in, 6);
        });
    }
    if (in.BytesLeft() >= 2) ReservedLengthAndDescriptors(in, 6);
}

void TVCT(FieldReader& in) {
    VirtualChannels(in, "Table", false);
}

void LVCT(FieldReader& in) {
    VirtualChannels(in, "virtualChannel", true);
}

void GPSTime(FieldReader& in, const char* name) {
    in.Show(name, Kind::kTimeStamp, uint64_t(GPSSecondsToTime(in.Get(32))));
}

/// What stands at the same place as in the long header, but isn't announced as one.
void OwnVersion(FieldReader& in) {
    in.Skip(2);
    in.Number("version_number", 5);
    in.Number("current_next_indicator", 1);
    in.Number("section_number", 8);
    in.Number("last_section_number", 8);
    in.Number("protocol_version", 8);
}

void ATSCEIT(FieldReader& in) {
    // The source ID, the 32 bits of OwnVersion and the count of events.
    if (!in.Require(56)) return;
    in.Number("source_id", 16);
    OwnVersion(in);
    const uint32_t events = in.Number("num_events_in_section", 8);
    // Twelve bytes are the least an event can have: nine of fixed fields, one for the title's
    // length and two for that of the descriptors.
    for (uint32_t i = 0; i < events && in.BytesLeft() >= 12; ++i) {
        in.Part("Entries", [&] {
            in.Skip(2);
            in.Number("event_id", 14);
            GPSTime(in, "start_time");
            in.Skip(2);
            in.Number("ETM_location", 2);
            in.Number("length_in_seconds", 20);
            DescribeATSCStringsWithLength(in, "title");
            ReservedLengthAndDescriptors(in);
        });
    }
}

void ETT(FieldReader& in) {
    if (!in.Require(40)) return;
    in.Number("protocol_version", 8);
    // One number carries three fields: 0x00051236 gives source 5, event 0x1236 >> 2 = 1165 and the
    // low two bits 2.
    const uint32_t id = in.Hex("ETM_id", 32);
    in.Show("ETM_source_id", Kind::kDecimal, id >> 16);
    in.Show("ETM_event_id", Kind::kDecimal, id >> 2 & 0x3FFF);
    in.Show("ETM_lower_two_bits", Kind::kDecimal, id & 3);
    // No length stands before this text, unlike the title of an event, so no limit is given.
    DescribeATSCStrings(in, "extended_text_message", SIZE_MAX);
}

void STT(FieldReader& in) {
    if (!in.Require(64)) return;
    in.Number("protocol_version", 8);
    GPSTime(in, "system_time");
    in.Number("GPS_UTC_offset", 8);
    in.Hex("daylight_savings", 16);
    in.DescriptorsToTheEnd();
}

void RatingRegion(FieldReader& in) {
    if (!in.Require(48)) return;
    in.Skip(8);
    in.Number("rating_region", 8);
    OwnVersion(in);
    DescribeATSCStringsWithLength(in, "rating_region_name");
    const uint32_t dimensions = in.Get(8);
    // Both this count and the one of the values are checked against the bytes left, so a wrong
    // count can't keep the loops running past the data. Two bytes are the least for either kind of
    // entry.
    for (uint32_t i = 0; i < dimensions && in.BytesLeft() >= 2; ++i) {
        in.Group("dimension", std::to_string(i), [&] {
            DescribeATSCStringsWithLength(in, "dimension_name");
            // The reserved bits, the scale flag and the count share one byte, so a dimension has
            // at most 15 values.
            in.Skip(3);
            in.Number("graduated_scale", 1);
            const uint32_t values = in.Get(4);
            for (uint32_t j = 0; j < values && in.BytesLeft() >= 2; ++j) {
                in.Group("rating_value", std::to_string(j), [&] {
                    DescribeATSCStringsWithLength(in, "abbrev_rating_value");
                    DescribeATSCStringsWithLength(in, "rating_value");
                });
            }
        });
    }
    if (in.BytesLeft() >= 2) ReservedLengthAndDescriptors(in, 6);
}

// ---- Cable, out of band ----

void ProgramNames(FieldReader& in) {
    if (!in.Require(88)) return;
    in.Skip(3);
    in.Number("version_number", 5);
    // The language is kept because the names below are decoded with it.
    const uint32_t language = in.Number("ISO_639_language_code", 24, Kind::kLanguage);
    in.Number("ID", 16);
    in.Skip(8);
    in.Number("sequence", 8);
    in.Number("program_epoch_number", 8);
    in.Number("display_name_when_not_auth", 1);
    in.Number("use_alt_name_in_purchase_history", 1);
    in.Number("use_alt_name_if_not_auth", 1);
    in.Number("display_ratings", 1);
    in.Skip(4);
    in.SIText("program_name", language);
    in.SIText("alternate_program_name", language);
    in.Skip(5);
    // Three bits hold the count, so up to seven more names can follow.
    for (uint32_t names = in.Get(3); names > 0; --names) in.SIText("additional_name", language);
    in.DescriptorsToTheEnd();
}

/// Descriptors that are counted instead of measured.
void CountedDescriptors(FieldReader& in) {
    for (uint32_t count = in.Get(8); count > 0 && in.BytesLeft() >= 2; --count) {
        // Tag and length are read in statements of their own, because the order in which the
        // arguments of a call are evaluated isn't fixed and the reader moves with each read.
        const auto tag = uint8_t(in.Get(8));
        const size_t length = in.Get(8);
        // A length beyond the end gives no place where a next descriptor could start, so the
        // remaining ones are given up.
        if (length > in.BytesLeft()) return;
        DescribeDescriptor(tag, in.Take(length), in.GetEntry().AddPart("Descriptor"), in.GetContextFlags());
    }
}

void CableNetwork(FieldReader& in) {
    constexpr uint32_t kCarriers = 1, kModulationModes = 2;
    if (!in.Require(32)) return;
    in.Number("protocol_version", 8);
    in.Number("first_index", 8);
    const uint32_t records = in.Get(8);
    in.Number("transmission_medium", 4);
    const uint32_t subtype = in.Number("table_subtype", 4);
    for (uint32_t i = 0; i < records; ++i) {
        // The subtype holds for the whole table, so all of its records have the same layout. For
        // other subtypes the size of a record is unknown and nothing after the header is read.
        if (subtype == kCarriers) {
            in.Part("CDS", [&] {
                // The fields before the counted descriptors take five bytes, in the other layout
                // six.
                in.Require(40);
                in.Number("number_of_carriers", 8);
                in.Number("spacing_unit", 1);
                in.Skip(1);
                in.Number("frequency_spacing", 14);
                in.Number("frequency_unit", 1);
                in.Number("first_carrier_frequency", 15);
                CountedDescriptors(in);
            });
        } else if (subtype == kModulationModes) {
            in.Part("MMS", [&] {
                in.Require(48);
                in.Number("transmission_system", 4);
                in.Number("inner_coding_mode", 4);
                in.Number("split_bitstream_mode", 1);
                in.Skip(2);
                in.Number("modulation_format", 5);
                in.Skip(4);
                in.Number("symbol_rate", 28);
                CountedDescriptors(in);
            });
        } else {
            return;
        }
    }
}

void NetworkText(FieldReader& in) {
    constexpr uint32_t kSourceNames = 6;
    if (!in.Require(40)) return;
    in.Number("protocol_version", 8);
    in.Number("ISO_639_language_code", 24, Kind::kLanguage);
    in.Number("transmission_medium", 4);
    // Only source names are read further; for other subtypes the header is all that is shown.
    if (in.Number("table_subtype", 4) != kSourceNames) return;
    const uint32_t records = in.Get(8);
    // Five bytes cover the type flag, the ID, the length of the name and the count of descriptors.
    for (uint32_t i = 0; i < records && in.BytesLeft() >= 5; ++i) {
        in.Part("SNS", [&] {
            in.Number("application_type", 1);
            in.Skip(7);
            in.Number("ID ", 16);
            if (const size_t length = in.Get(8)) {
                // A reader over the name's bytes alone keeps the segment within the announced
                // length, and the outer reader goes on behind the name whatever the segment holds.
                FieldReader name(in.Take(length), in.GetEntry());
                in.Show("name", ReadPlainATSCSegment(name).GetUTF8CString());
            }
            CountedDescriptors(in);
        });
    }
}

void VirtualChannelMap(FieldReader& in) {
    if (!in.Require(56)) return;
    in.Skip(2);
    const bool withDescriptors = in.Number("descriptors_included", 1);
    in.Skip(5);
    in.Number("splice", 1);
    in.Skip(7);
    in.Number("activation_time", 32);
    const uint32_t records = in.Get(8);
    // The fixed part of a record is nine bytes in both of its forms.
    for (uint32_t i = 0; i < records && in.BytesLeft() >= 9; ++i) {
        in.Part("virtualChannel", [&] {
            in.Skip(4);
            in.Number("virtual_channel_number", 12);
            in.Number("application_virtual_channel", 1);
            in.Skip(1);
            in.Number("path_select", 1);
            const bool isOther = in.Number("transport_type", 1);
            in.Number("channel_type", 4);
            in.Number("ID", 16);
            in.Number("CDS_reference", 8);
            // Both branches take 24 bits, so the descriptors start at the same place whichever
            // transport is used.
            if (isOther) {
                in.Number("scrambled", 1);
                in.Skip(3);
                in.Number("video_standard", 4);
                in.Skip(16);
            } else {
                in.Number("program_number", 16);
                in.Number("MMS_reference", 8);
            }
            // The flag from the map's head holds for all records. Without it there isn't even a
            // byte for the count.
            if (withDescriptors) CountedDescriptors(in);
        });
    }
}

void DefinedChannelsMap(FieldReader& in) {
    in.Skip(4);
    in.Number("first_virtual_channel", 12);
    in.Skip(1);
    // Each byte describes a run of channels: one bit says whether they are defined, seven give
    // their number.
    for (uint32_t count = in.Get(7); count > 0 && in.BytesLeft() > 0; --count) {
        in.Number("range_defined", 1);
        in.Number("channels_count", 7);
    }
}

void InverseChannelMap(FieldReader& in) {
    in.Skip(4);
    in.Number("first_map_index", 12);
    in.Skip(1);
    // A pair is four bytes: the source ID, four reserved bits and the channel number.
    for (uint32_t count = in.Get(7); count > 0 && in.BytesLeft() >= 4; --count) {
        in.Number("source_ID", 16);
        in.Skip(4);
        in.Number("virtual_channel_number", 12);
    }
}

void CableChannels(FieldReader& in) {
    if (!in.Require(32)) return;
    in.Skip(3);
    in.Number("protocol_version", 5);
    in.Number("transmission_medium", 4);
    const uint32_t subtype = in.Number("table_subtype", 4);
    in.Number("VCT_ID", 16);
    // The subtypes exclude each other, so at most one map is read. With a different subtype the
    // header stands alone.
    if (subtype == 0) in.Part("VCM", [&] { VirtualChannelMap(in); });
    if (subtype == 1) in.Part("DCM", [&] { DefinedChannelsMap(in); });
    if (subtype == 2) in.Part("ICM", [&] { InverseChannelMap(in); });
}

// ---- The TV recorder's own section ----

void RecordingDescriptor(std::span<const uint8_t> data, TSDebugEntry& entry) {
    FieldReader in(data, entry);
    const uint32_t kind = in.Get(8);
    // Shows a name without a value, as a heading for the fields that follow it.
    const auto name = [&](const char* text) { in.Show(text, std::string()); };
    const auto hex = [&](const char* descriptor, const char* field) {
        name(descriptor);
        in.Hex(field, 32);
    };
    switch (kind) {
        case 1:
        // Both kinds list streams; kind 4 adds a language to each, which makes an entry twelve
        // bytes instead of eight.
        case 4: {
            name(kind == 1 ? "DESCR_ERT_PIDS" : "DESCR_ERT_PIDS_LANGUAGES");
            const uint32_t count = in.Number("count", 8);
            for (uint32_t i = 1; i <= count && in.BytesLeft() > 0; ++i) {
                in.Show(("#" + std::to_string(i)).c_str(), std::string());
                in.Number("    type:", 32, Kind::kStreamKind);
                in.Number("    PID:", 32);
                if (kind == 4) in.Number("    language:", 32, Kind::kLanguage);
            }
            return;
        }
        case 2: {
            // The stored time counts seconds from 1904, and the difference makes it count from
            // 1970: 2,082,844,801 becomes 1. The constant is signed and 64 bits wide, so earlier
            // times don't wrap within 32 bits.
            constexpr int64_t kSecondsFrom1904To1970 = 2'082'844'800;
            name("DESCR_ERT_TIME");
            return in.Show("utcTime", Kind::kTimeStamp, uint64_t(in.Get(32) - kSecondsFrom1904To1970));
        }
        case 3: {
            name("DESCR_ERT_PCR");
            // The high half is read in a statement of its own, because the operands of | may be
            // evaluated in either order and the halves could change places.
            const uint64_t high = in.Get(32);
            return in.Show("pcrTime", Kind::kDecimal, high << 32 | in.Get(32));
        }
        case 5:
        case 7:
            // One byte for the kind and five IDs of four bytes; with another size nothing is
            // shown.
            if (data.size() != 21) return;
            name("DESCR_ERT_TSOBJECTID");
            while (in.BytesLeft() >= 4) in.Hex("subID", 32);
            return;
        case 6:
            return hex("DESCR_ERT_TSSERVICEID", "serviceID");
        case 8:
            return hex("DESCR_ERT_CONTENTFLAGS", "contentFlags");
        case 9:
            name("DESCR_ERT_PROTECTION");
            in.Hex("protectionType", 8);
            in.Hex("protectionValue", 24);
            return;
        case 10:
            return hex("DESCR_ERT_TRANSPONDERID", "transponderID");
        case 11:
            return hex("DESCR_ERT_ORIGINALNETWORKID", "originalNetworkID");
        case 12:
            name("DESCR_ERT_ENCRYPTED");
            in.Number("encrypted", 8);
            return;
        default: {
            // A kind without a layout of its own appears with its number in the name. Length and
            // data include the kind byte, as they come from the whole span and not from the
            // reader.
            const uint8_t number[] = {uint8_t(kind)};
            name(("DESCR_ERT_" + FormatHexBytes(number)).c_str());
            in.Show("Length", Kind::kDecimal, data.size());
            in.Show("Data", FormatHexBytes(data));
            in.Show("Data", FormatChars(data));
        }
    }
}

void ERT(FieldReader& in) {
    // This is a descriptor tag within the table, apart from the table ID of the same value in
    // GetSectionKind.
    constexpr uint8_t kOurs = 0xFE;
    if (!in.Require(64)) return;
    // The magic is shown before it is compared, so a table of another origin with this ID still
    // displays the value that ended the reading.
    if (in.Number("magic", 32, Kind::kFourCharCode) != FourCC("Gorm")) return;
    in.Number("seed", 16);
    in.Skip(4);
    for (const DescriptorView& descriptor : in.TakeDescriptors(in.Get(12))) {
        TSDebugEntry& entry = in.GetEntry().AddPart("Descriptor");
        // The recorder's own descriptors have private layouts; the others take the same way as
        // descriptors of broadcast tables.
        if (descriptor.tag == kOurs)
            RecordingDescriptor(descriptor.data, entry);
        else
            DescribeDescriptor(descriptor.tag, descriptor.data, entry, in.GetContextFlags());
    }
}

}  // namespace

// The one place that ties a table ID to its form and its describing function. SectionCollector
// relies on hasCRC from here to decide whether a section is checked, so a wrong flag would drop
// good sections or let broken ones through.
SectionKind GetSectionKind(uint8_t tableID) {
    // The event tables fill a whole range of IDs, so they are matched before the switch.
    if (tableID >= 0x4E && tableID <= 0x6F) return {true, true, EIT};
    switch (tableID) {
        case 0x00:
            return {true, true, PAT};
        case 0x01:
        case 0x03:
            return {true, true, DescriptorsOnly};
        case 0x02:
            return {true, true, PMT};
        case 0x05:
            return {true, true, MP4Object};
        case 0x3E:
            return {false, true, MPE};
        case 0x40:
        case 0x41:
            return {true, true, NIT};
        case 0x42:
        case 0x46:
            return {true, true, SDT};
        case 0x4A:
            return {true, true, BAT};
        case 0x4C:
            return {true, true, DescribeIPNotifications};
        // Sections of this kind carry neither the long header nor a CRC, while 0x73 below has a
        // CRC in spite of its short header.
        case 0x70:
            return {false, false, TDT};
        case 0x71:
            return {false, false, RST};
        case 0x73:
            return {false, true, TOT};
        case 0x78:
            return {false, true, MPEFEC};
        case 0x7E:
            return {false, false, DIT};
        case 0x7F:
            return {true, true, SIT};
        // The CRC is known but there is no function for the fields, so callers have to test
        // describe before they call it.
        case 0xC0:
            return {false, true, nullptr};
        case 0xC1:
            return {false, true, ProgramNames};
        case 0xC2:
            return {false, true, CableNetwork};
        case 0xC3:
            return {false, true, NetworkText};
        case 0xC4:
            return {false, true, CableChannels};
        case 0xC7:
            return {true, true, MGT};
        case 0xC8:
            return {true, true, TVCT};
        case 0xC9:
            return {true, true, LVCT};
        // For this ID and the next the long header isn't announced; their functions read those
        // fields themselves through OwnVersion.
        case 0xCA:
            return {false, true, RatingRegion};
        case 0xCB:
            return {false, true, ATSCEIT};
        case 0xCC:
            return {true, true, ETT};
        case 0xCD:
            return {true, true, STT};
        case 0xFE:
            return {true, true, ERT};
        // The collector asks about each complete section, so unlisted IDs need an answer too and
        // get the default one.
        default:
            return {};
    }
}

}  // namespace av
