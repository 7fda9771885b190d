// What descriptors hold, by their tags: ISO/IEC 13818-1, EN 300 468, A/65 and ARIB STD-B10. Names of fields
// are those of the standards, with the spelling that older dumps have.
#include "Lib/AV/ts/ATSCStrings.h"
#include "Lib/AV/ts/SINames.h"
#include "Lib/AV/ts/SITime.h"
#include "core/text/Languages.h"

#include <algorithm>

namespace av {

namespace {

using Kind = TSDebugKind;

// Returns the normalized code so that callers can hand it to the texts that follow.
uint32_t Language(FieldReader& in, const char* name = "ISO_639_language_code") {
    const uint32_t language = NormalizeLanguageCode(in.Get(24));
    in.Show(name, Kind::kLanguage, language);
    return language;
}

// ---- MPEG-2 systems, tags 0x02 to 0x23 ----

void VideoStream(FieldReader& in) {
    in.Require(8);
    in.Number("multiple_frame_rate_flag", 1);
    in.Hex("frame_rate_code", 4);
    const bool isMPEG1 = in.Number("MPEG_1_only_flag", 1);
    in.Number("constarint_parameter_flag", 1);
    in.Number("still_picture_flag", 1);
    // The remaining fields are present only when the flag is clear, so an MPEG-1 stream ends after
    // its first byte.
    if (isMPEG1) return;
    in.Require(11);
    in.Number("profile_and_level_indication", 8);
    in.Number("chroma_format", 2);
    in.Number("frame_rate_extension_flag", 1);
}

void AudioStream(FieldReader& in) {
    in.Number("free_format_flag", 1);
    in.Number("ID", 1);
    in.Number("layer", 2);
    in.Number("variable_rate_audio_indicator", 1);
}

void Hierarchy(FieldReader& in) {
    // The eight fields below add up to these 32 bits. Reserved bits are read like the others,
    // since skipping one would shift each field after it.
    in.Require(32);
    in.Hex("reserved1", 4);
    in.Number("hierarchy_type", 4);
    in.Hex("reserved2", 2);
    in.Number("hierarchy_layer_index", 6);
    in.Hex("reserved3", 2);
    in.Number("hierarchy_embedded_layer_index", 6);
    in.Hex("reserved4", 2);
    in.Number("hierarchy_channel", 6);
}

void Registration(FieldReader& in) {
    in.Require(32);
    in.Number("format_identifier", 32, Kind::kFourCharCode);
    // SIZE_MAX asks for the rest of the payload, as this field has no length of its own.
    in.HexBytes("additional_identification_infos", SIZE_MAX);
}

void DataStreamAlignment(FieldReader& in) {
    in.Number("alignement_type", 8);
}

void TargetBackgroundGrid(FieldReader& in) {
    in.Require(32);
    in.Number("horizontal_size", 14);
    in.Number("vertical_size", 14);
    in.Number("aspect_ratio_information", 4);
}

void ConditionalAccess(FieldReader& in) {
    in.Require(32);
    in.Hex("CA_system_id", 16);
    // These 3 bits and the 13 of the PID make up two bytes, which brings the reader back to a byte
    // boundary for the private data.
    in.Hex("reserved", 3);
    in.Number("CA_PID", 13);
    in.HexBytes("private_data_bytes", SIZE_MAX);
}

void ISO639Language(FieldReader& in) {
    // An entry takes four bytes, three letters and the audio type; a shorter tail is left to the
    // raw data. The letters are shown as they stand, without the normalizing that Language does.
    while (in.BytesLeft() >= 4) {
        in.Number("language_data", 24, Kind::kLanguage);
        in.Skip(8);  // audio_type
    }
}

void SystemClock(FieldReader& in) {
    in.Require(16);
    in.Number("external_clock_reference_indicator", 1);
    in.Number("reserved1", 1);
    in.Number("clock_accuracy_integer", 6);
    in.Number("clock_accuracy_exponent", 3);
    in.Number("reserved2", 5);
}

void MultiplexBufferUtilization(FieldReader& in) {
    in.Require(32);
    in.Number("bound_valid_flag", 1);
    in.Number("LTW_offset_lower_bound", 15);
    in.Number("reserved", 1);
    in.Number("LTW_offset_upper_bound", 15);
}

void Copyright(FieldReader& in) {
    in.Require(32);
    in.Number("copyright_identifier", 32);
    in.HexBytes("additional_copyright_info", SIZE_MAX);
}

// The rate is shown as coded and not converted: 20000 stands for 1,000,000 bytes per second.
void MaximumBitrate(FieldReader& in) {
    in.Require(24);
    in.Hex("reserved", 2);
    in.Number("maximum_bitrate", 22);  // units of 50 bytes per second
}

void PrivateDataIndicator(FieldReader& in) {
    in.Require(32);
    in.Number("private_data_indicator", 32, Kind::kFourCharCode);
}

void SmoothingBuffer(FieldReader& in) {
    in.Require(48);
    in.Number("reserved1", 2);
    in.Number("sb_leak_rate", 22);
    in.Number("reserved2", 2);
    in.Number("sb_size", 22);
}

void STD(FieldReader& in) {
    in.Hex("reserved", 7);
    in.Number("leak_valid_flag", 1);
}

void MPEG4Video(FieldReader& in) {
    in.Hex("MPEG_4_visual_profile_and_level", 8);
}

void MPEG4Audio(FieldReader& in) {
    in.Hex("MPEG_4_audio_profile_and_level", 8);
}

void InitialObjectDescriptor(FieldReader& in) {
    constexpr uint8_t kInitialObjectDescriptor = 2;
    in.Hex("Scope_of_IOD_label", 8);
    in.Hex("IOD_label", 8);
    // The object's own tag is consumed here and handed on separately below. Objects of another
    // kind end the description after the two labels.
    if (in.Get(8) != kInitialObjectDescriptor) return;
    // The size comes in groups of seven bits, and a set top bit says that another byte follows:
    // 0x81 0x05 gives 1 * 128 + 5 = 133. Starting with 0x80 lets the loop read its first byte, and
    // the mask keeps the size within 28 bits however many bytes there are.
    uint32_t size = 0, byte = 0x80;
    while (byte & 0x80 && in.BytesLeft() > 0) {
        byte = in.Get(8);
        size = (size << 7 | (byte & 0x7F)) & 0xFFFFFFF;
    }
    // A size beyond the payload isn't cut to fit: the object is left out, and its bytes show in
    // the raw data.
    if (size > in.BytesLeft()) return;
    DescribeObjectDescriptor(kInitialObjectDescriptor, in.Take(size),
                             in.GetEntry().AddChild("InitialObjectDescriptor"));
}

void SL(FieldReader& in) {
    in.Hex("ES_ID", 16);
}

void FMC(FieldReader& in) {
    // Each pair takes three bytes, two for the ES_ID and one for the channel.
    while (in.BytesLeft() >= 3) {
        in.Number("ES_ID", 16);
        in.Number("FlexMuxChannel", 8);
    }
}

void ExternalESID(FieldReader& in) {
    in.Number("External_ES_ID", 16);
}

void MultiplexBuffer(FieldReader& in) {
    in.Require(48);
    in.Number("MB_buffer_size", 24);
    in.Number("TB_leak_rate", 24);
}

// ---- DVB: networks, services and events ----

void Name(FieldReader& in) {
    in.Chars("name chars", SIZE_MAX);
}

void ServiceList(FieldReader& in) {
    while (in.BytesLeft() >= 3) {
        // The number is read before the group opens because it is the group's title; inside, it is
        // shown again as a field.
        const uint32_t service = in.Get(16);
        in.Group("Service ID", std::to_string(service), [&] {
            in.Show("service_id", Kind::kDecimal, service);
            in.Number("service_type", 8);
        });
    }
}

void Service(FieldReader& in) {
    in.Number("service_type", 8);
    in.SIText("service_provider_name");
    in.SIText("service_name");
}

void CountryAvailability(FieldReader& in) {
    in.Number("country_availability_flag", 1);
    in.Hex("reserved__future_use", 7);
    // A code of four characters fills 32 bits but a country has 24, so a space is put in front:
    // DEU becomes a space and DEU.
    while (in.BytesLeft() >= 3)
        in.Show("country_code", Kind::kFourCharCode, uint32_t(' ') << 24 | in.Get(24));
}

void Linkage(FieldReader& in) {
    constexpr uint32_t kMobileHandOver = 8;
    if (!in.Require(56)) return;
    in.Number("transport_stream_id", 16);
    in.Number("original_network_id", 16);
    in.Number("service_id", 16);
    // Only a mobile hand-over goes on with the fields below; other types end here, with their
    // private bytes left to the raw data.
    if (in.Hex("linkage_type", 8) != kMobileHandOver || in.BytesLeft() < 1) return;
    const uint32_t handOver = in.Hex("hand_over_type", 4);
    in.Skip(3);
    const uint32_t origin = in.Hex("origin_type", 1);
    // Which ids follow depends on the byte just read, and each is checked for its own two bytes.
    // 0x10 is hand-over type 1 with origin 0 and has both, 0x11 has only the network, and 0x00
    // only the service.
    if (handOver >= 1 && handOver <= 3 && in.BytesLeft() >= 2) in.Number("handover_network_id", 16);
    if (origin == 0 && in.BytesLeft() >= 2) in.Number("handover_initial_service_id", 16);
}

void ShortEvent(FieldReader& in) {
    in.Require(24);
    // The language comes before both texts in the payload and is passed to each of them.
    const uint32_t language = Language(in);
    in.SIText("event_name", language);
    in.SIText("text_chars", language);
}

void ExtendedEvent(FieldReader& in) {
    in.Require(40);
    in.Number("descriptor_number", 4);
    in.Number("last_descriptor_number", 4);
    const uint32_t language = Language(in);
    const size_t itemsLength = in.Get(8);
    // The items have a length in bytes but no count, so the loop runs until this many bytes are
    // left. With 50 left and 20 of items, end is 30. The minimum keeps a length that is too large
    // from wrapping: end is then 0.
    const size_t end = in.BytesLeft() - std::min(itemsLength, in.BytesLeft());
    while (in.BytesLeft() > end) {
        in.Group("Event Item", {}, [&] {
            in.SIText("item_description", language);
            in.SIText("item", language);
        });
    }
    in.SIText("text", language);
}

void Component(FieldReader& in) {
    in.Require(48);
    in.Skip(4);
    in.Hex("stream_component", 4);
    in.Hex("component_type", 8);
    in.Hex("component_tag", 8);
    const uint32_t language = Language(in);
    // No length stands before this text, so it takes what is left, unlike the texts of an event.
    in.SITextOf("text", in.TakeRest(), language);
}

void CAIdentifier(FieldReader& in) {
    // The ids have two bytes each, so an odd last byte is cut off: 5 bytes left show as 4.
    in.HexBytes("CA_system_id", in.BytesLeft() & ~size_t(1));
}

void Content(FieldReader& in) {
    // The index serves only as the group's title; an entry is two bytes, four nibbles.
    for (int i = 0; in.BytesLeft() >= 2; ++i) {
        in.Group("Nibbles", std::to_string(i), [&] {
            in.Hex("content_nibble1", 4);
            in.Hex("content_nibble2", 4);
            in.Hex("user_nibble1", 4);
            in.Hex("user_nibble2", 4);
        });
    }
}

void ParentalRating(FieldReader& in) {
    while (in.BytesLeft() >= 4) {
        in.Number("country_code", 24, Kind::kFourCharCode);
        in.Number("rating", 8);
    }
}

void LocalTimeOffset(FieldReader& in) {
    // Hours and minutes come as packed digits and are shown as minutes: 0x0130 gives 90. The sign
    // isn't applied; it is the polarity field that stands before.
    const auto offset = [&](const char* name) {
        in.Show(name, Kind::kOffsetHM, uint64_t(BCDHHMMToMinutes(uint16_t(in.Get(16)))));
    };
    // One entry is 13 bytes: 3 for the country, 1 for region and polarity, 2 for the offset, 5 for
    // the time of change and 2 for the next offset.
    while (in.BytesLeft() >= 13) {
        in.Chars("country_code", 3);
        in.Hex("country_region_id", 6);
        in.Skip(1);
        in.Number("local_time_offset_polarity", 1);
        offset("local_time_offset");
        // The 16 bits of the date come before the 24 bits of the time, so they are taken first;
        // both together make one time stamp.
        const auto date = int32_t(in.Get(16));
        in.Show("time_of_change", Kind::kTimeStamp,
                uint64_t(SIUTCTimeToTime({date, in.Get(24)}, in.GetContextFlags())));
        offset("next_time_offset");
    }
}

void PrivateDataSpecifier(FieldReader& in) {
    in.Require(32);
    in.Hex("private_data_specifier", 32);
}

void LogicalChannels(FieldReader& in) {
    // The flag, five skipped bits and the 10-bit channel number share two bytes, so an entry takes
    // four.
    while (in.BytesLeft() >= 4) {
        in.Number("service_id", 16);
        in.Number("visible_service_flag", 1);
        in.Skip(5);
        in.Number("logical_channel_number", 10);
    }
}

// ---- DVB: how and where a stream is broadcast ----

void SatelliteDelivery(FieldReader& in) {
    constexpr auto kSatellite = DeliverySystemKind::kSatellite;
    // The fields below add up to these 88 bits, 11 bytes. The names are looked up for satellites,
    // as the same codes are read with another kind for cable and terrestrial delivery.
    in.Require(88);
    in.Hex("frequency", 32);  // packed digits show as they are
    in.Hex("orbital_position", 16);
    in.Number("west_east_flag", 1);
    in.Show("polarization", GetPolarizationName(int(in.Get(2))));
    in.Number("roll_off", 2);
    in.Show("modulation_system", GetModulationSystemName(int(in.Get(1))));
    in.Show("modulation", GetModulationName(int(in.Get(2)), kSatellite));
    in.Hex("symbol_rate", 28);
    in.Show("FEC_inner", GetFECName(int(in.Get(4)), kSatellite));
}

void CableDelivery(FieldReader& in) {
    constexpr auto kCable = DeliverySystemKind::kCable;
    in.Require(88);
    in.Hex("frequency", 32);
    in.Number("reserved_future_use", 12);
    in.Show("FEC_outer", GetOuterFECName(int(in.Get(4))));
    // Modulation and symbol rate stand before the inner FEC in the payload but are shown after it,
    // so they are read now and kept. Reading them where they are shown would take the wrong bits.
    const auto modulation = int(in.Get(8));
    const uint32_t symbolRate = in.Get(28);
    in.Show("FEC_inner", GetFECName(int(in.Get(4)), kCable));
    in.Show("modulation", GetModulationName(modulation, kCable));
    in.Show("symbol_rate", Kind::kHex, symbolRate);
}

void TerrestrialDelivery(FieldReader& in) {
    constexpr auto kTerrestrial = DeliverySystemKind::kTerrestrial;
    in.Require(88);
    in.Number("centre_frequency", 32);  // units of 10 Hz
    // The three bits are a code, not a width, so they are converted before they are shown.
    in.Show("bandwidth", std::to_string(BandwidthCodeToMHz(int(in.Get(3)))));
    in.Hex("reserved_future_use1", 5);
    in.Show("constellation", GetModulationName(int(in.Get(2)), kTerrestrial));
    in.Show("hierarchy_information", GetHierarchyName(int(in.Get(3))));
    in.Show("code_rate_HP_stream", GetFECName(int(in.Get(3)), kTerrestrial));
    in.Show("code_rate_LP_stream", GetFECName(int(in.Get(3)), kTerrestrial));
    in.Show("guard_interval", GetGuardIntervalName(int(in.Get(2))));
    in.Show("transmission_mode", GetTransmissionModeName(int(in.Get(2))));
    in.Number("other_frequency_flag", 1);
    in.Hex("reserved_future_use2", 32);
}

/// Cells of a fixed size, each followed by the length of its smaller cells and these.
template <class Cell, class SubCell>
void Cells(FieldReader& in, size_t cellSize, size_t subCellSize, const Cell& cell, const SubCell& subCell) {
    // The comparison is strict because a length byte follows the cell: cells of 9 bytes need at
    // least 10.
    while (in.BytesLeft() > cellSize) {
        cell();
        const size_t length = in.Get(8);
        // The smaller cells end when this many bytes are left. A length beyond the payload gives
        // 0, so that the loop runs on to the last whole one.
        const size_t end = in.BytesLeft() - std::min(length, in.BytesLeft());
        while (in.BytesLeft() > end && in.BytesLeft() >= subCellSize) subCell();
    }
}

void CellList(FieldReader& in) {
    // Large and small cells have the same four measures and differ only in names, so this serves
    // both. They take 9 bytes with a 16-bit id and 8 with an 8-bit one, the sizes given to Cells
    // below.
    const auto place = [&](const char* latitude, const char* longitude, const char* height,
                           const char* width) {
        in.Number(latitude, 16, Kind::kLatitude);
        in.Number(longitude, 16, Kind::kLongitude);
        in.Number(height, 12, Kind::kLatitude);
        in.Number(width, 12, Kind::kLongitude);
    };
    Cells(
        in, 9, 8,
        [&] {
            in.Number("cell_id", 16);
            place("cell_latitude", "cell_longitude", "cell_extend_of_latitude", "cell_extend_of_longitude");
        },
        [&] {
            // The leading spaces indent the smaller cells, which get no entry of their own.
            in.Number("  cell_id_extension", 8);
            place("  subcell_latitude", "  subcell_longitude", "  subcell_extend_of_latitude",
                  "  subcell_extend_of_longitude");
        });
}

void CellFrequencyLink(FieldReader& in) {
    // A cell is a 2-byte id and a 4-byte frequency, a smaller one a 1-byte id and a 4-byte
    // frequency.
    Cells(
        in, 6, 5,
        [&] {
            in.Number("cell_id", 16);
            in.Number("frequency", 32);
        },
        [&] {
            in.Number("  cell_id_extension", 8);
            in.Number("  transponder_frequency", 32);
        });
}

// ---- DVB: single streams ----

void StreamIdentifier(FieldReader& in) {
    in.Hex("component_tag", 8);
}

void Teletext(FieldReader& in) {
    // Three bytes of language, one that type and magazine share, and one for the page make an
    // entry.
    while (in.BytesLeft() >= 5) {
        Language(in, "ISO639_language_code");
        in.Hex("teletext_type", 5);
        in.Number("teletext_magazine_number", 3);
        in.Hex("teletext_page_number", 8);
    }
}

void VBIData(FieldReader& in) {
    while (in.BytesLeft() >= 2) {
        const uint32_t service = in.Get(8);
        in.Group("vbi_data_service, id", std::to_string(service), [&] {
            in.Show("data_service_id", Kind::kDecimal, service);
            const size_t length = in.Number("data_service_descriptor_length", 8);
            // For these services the bytes don't describe lines, so they are shown whole, as
            // hexadecimal digits and as characters. The return leaves only the group, and the
            // outer loop goes on with the next service.
            if (service == 0 || service == 3 || service > 7) {
                const std::span<const uint8_t> reserved = in.Take(length);
                in.Show("reserved", FormatHexBytes(reserved));
                in.Show("reserved", FormatChars(reserved));
                return;
            }
            // Each pass reads one byte, 2 + 1 + 5 bits, so the length is also the number of lines;
            // the second condition ends the loop on cut-off data.
            for (size_t i = 0; i < length && in.BytesLeft() > 0; ++i) {
                in.Number("reserved", 2);
                in.Number("field_parity", 1);
                in.Number("line_offset", 5);
            }
        });
    }
}

void AC3(FieldReader& in) {
    // The flags come together in front of the values they announce, so they are kept until the
    // skipped bits are past. The declarators are evaluated from left to right, which is the order
    // in the stream: 0xC0 announces AC3_type and bsid only.
    const bool hasType = in.Number("component_type_flag", 1), hasBSID = in.Number("bsid_flag", 1),
               hasMainID = in.Number("mainid_flag", 1), hasASVC = in.Number("asvc_flag", 1);
    in.Skip(4);
    if (hasType) in.Number("AC3_type", 8);
    if (hasBSID) in.Number("bsid", 8);
    if (hasMainID) in.Number("mainid", 8);
    if (hasASVC) in.Number("asvc", 8);
    if (in.BytesLeft() > 0) in.HexBytes("additional_info", SIZE_MAX);
}

void DataBroadcast(FieldReader& in) {
    in.Require(32);
    in.Hex("data_broadcast_id", 16);
    in.Hex("component_tag", 8);
    if (const size_t length = in.Get(8)) in.HexBytes("selector_bytes", length);
    // Without 24 more bits there is no language to read, and the text is read with language 0.
    const uint32_t language = in.Require(24) ? Language(in) : 0;
    in.SIText("text", language);
}

void DataBroadcastID(FieldReader& in) {
    in.Require(16);
    in.Hex("data_broadcast_id", 16);
    in.HexBytes("id_selector_bytes", SIZE_MAX);
}

// ---- ATSC ----

void ComponentName(FieldReader& in) {
    // The strings fill the whole payload here, with no length before them, unlike the rating
    // description below.
    DescribeATSCStrings(in, "component_name", SIZE_MAX);
}

void ExtendedChannelName(FieldReader& in) {
    DescribeATSCStrings(in, "long_channel_name", SIZE_MAX);
}

void ContentAdvisory(FieldReader& in) {
    in.Skip(2);
    const uint32_t regions = in.Get(6);
    for (uint32_t i = 0; i < regions && in.BytesLeft() >= 2; ++i) {
        in.Group("region", std::to_string(i), [&] {
            in.Number("rating_region", 8);
            const uint32_t dimensions = in.Get(8);
            // Each dimension takes 16 bits: 8 for its number, 4 skipped and 4 for the value. Three
            // of them need 48, and a count that the payload can't hold shows none of them.
            if (!in.Require(dimensions * 16)) return;
            for (uint32_t j = 0; j < dimensions; ++j) {
                in.Group("dimension", std::to_string(j), [&] {
                    in.Number("rating_dimension_j", 8);
                    in.Skip(4);
                    in.Number("rating_value", 4);
                });
            }
            DescribeATSCStringsWithLength(in, "rating_description");
        });
    }
}

void ServiceLocation(FieldReader& in) {
    if (!in.Require(24)) return;
    in.Skip(3);
    in.Number("PCR_PID", 13);
    // An element takes six bytes: type, PID with its reserved bits, and language. The count and
    // the bytes left both limit the loop.
    for (uint32_t elements = in.Get(8); elements > 0 && in.BytesLeft() >= 6; --elements) {
        in.Group("stream_type", GetStreamTypeDescription(int(in.Get(8))), [&] {
            in.Skip(3);
            in.Number("elementary_PID", 13);
            in.Number("ISO_639_language_code", 24, Kind::kLanguage);
        });
    }
}

void Genre(FieldReader& in) {
    constexpr size_t kMaxLength = 127;
    in.Skip(3);
    std::string genres;
    // The limit is tested before a name is added, so the text can end up longer than 127: with 120
    // characters one more name is still appended whole.
    for (uint32_t count = in.Get(5); count > 0 && in.BytesLeft() > 0 && genres.size() < kMaxLength; --count)
        genres += (genres.empty() ? "" : " ") + GetGenreName(uint8_t(in.Get(8)));
    in.Show("genre", genres);
}

// ---- ISDB ----

void TSInformation(FieldReader& in) {
    in.Number("remote_control_key_id", 8);
    // Name length and number of transmission types share a byte, 6 and 2 bits, so there are at
    // most 63 bytes of name and 3 types.
    const size_t nameLength = in.Get(6);
    uint32_t types = in.Get(2);
    if (!in.Require(nameLength * 8)) return;
    in.Chars("ts_name", nameLength);
    for (; types > 0 && in.BytesLeft() >= 2; --types) {
        in.Group("transmission_type_info", std::to_string(in.Get(8)), [&] {
            const uint32_t services = in.Get(8);
            // A count that needs more bytes than are left shows no ids at all, and not a part of
            // them.
            if (in.BytesLeft() < services * 2) return;
            for (uint32_t i = 0; i < services; ++i) in.Number("service_id", 16);
        });
    }
}

void ISDBTerrestrialDelivery(FieldReader& in) {
    in.Require(16);
    in.Number("area_code", 12);
    in.Number("guard_interval", 2);
    in.Number("transmission_mode", 2);
    // The result is in Hz, cut to whole kHz as the division comes before the last factor: 3312
    // gives 473142 and then 473142000. The product can pass 32 bits, 65535 giving over 9 billion,
    // hence the 64-bit type.
    while (in.BytesLeft() >= 2)  // units of 1/7 MHz
        in.Show("frequency", Kind::kDecimal, uint64_t(in.Get(16)) * 1000 / 7 * 1000);
}

// Binds a tag to the function that reads its payload. The tables are searched from the front, so
// of two entries with the same tag the first would win.
struct DescriptorFields {
    uint8_t tag;
    void (*describe)(FieldReader& in);
};

// Searched only when the caller says that low tags have their MPEG-2 systems meaning.
constexpr DescriptorFields kSystemsDescriptors[] = {
    {0x02, VideoStream},
    {0x03, AudioStream},
    {0x04, Hierarchy},
    {0x05, Registration},
    {0x06, DataStreamAlignment},
    {0x07, TargetBackgroundGrid},
    {0x09, ConditionalAccess},
    {0x0A, ISO639Language},
    {0x0B, SystemClock},
    {0x0C, MultiplexBufferUtilization},
    {0x0D, Copyright},
    {0x0E, MaximumBitrate},
    {0x0F, PrivateDataIndicator},
    {0x10, SmoothingBuffer},
    {0x11, STD},
    {0x1B, MPEG4Video},
    {0x1C, MPEG4Audio},
    {0x1D, InitialObjectDescriptor},
    {0x1E, SL},
    {0x1F, FMC},
    {0x20, ExternalESID},
    {0x23, MultiplexBuffer},
};

// Searched for whatever the systems table doesn't settle. Functions can serve several tags, as
// Name and Teletext do.
constexpr DescriptorFields kDescriptors[] = {
    {0x40, Name},
    {0x41, ServiceList},
    {0x43, SatelliteDelivery},
    {0x44, CableDelivery},
    {0x45, VBIData},
    {0x46, Teletext},
    {0x47, Name},
    {0x48, Service},
    {0x49, CountryAvailability},
    {0x4A, Linkage},
    {0x4D, ShortEvent},
    {0x4E, ExtendedEvent},
    {0x50, Component},
    {0x52, StreamIdentifier},
    {0x53, CAIdentifier},
    {0x54, Content},
    {0x55, ParentalRating},
    {0x56, Teletext},
    {0x58, LocalTimeOffset},
    {0x5A, TerrestrialDelivery},
    {0x5F, PrivateDataSpecifier},
    {0x64, DataBroadcast},
    {0x66, DataBroadcastID},
    {0x6A, AC3},
    {0x6C, CellList},
    {0x6D, CellFrequencyLink},
    {0x83, LogicalChannels},
    {0x84, ComponentName},
    {0x87, ContentAdvisory},
    {0xA0, ExtendedChannelName},
    {0xA1, ServiceLocation},
    {0xAB, Genre},
    {0xCD, TSInformation},
    {0xFA, ISDBTerrestrialDelivery},
};

// Shows the same bytes twice under one name, first as hexadecimal digits and then as characters,
// so that embedded text can be read.
void DescribeRaw(std::span<const uint8_t> payload, TSDebugEntry& entry) {
    entry.AddField("Length", std::to_string(payload.size()));
    entry.AddField("Data", FormatHexBytes(payload));
    entry.AddField("Data", FormatChars(payload));
}

}  // namespace

void DescribeDescriptor(uint8_t tag, std::span<const uint8_t> payload, TSDebugEntry& entry,
                        uint32_t contextFlags, bool systemsTags) {
    entry.AddField("Tag", GetDescriptorTagName(tag, systemsTags));
    const auto hasTag = [tag](const DescriptorFields& each) { return each.tag == tag; };
    const auto systems = std::ranges::find_if(kSystemsDescriptors, hasTag);
    const auto other = std::ranges::find_if(kDescriptors, hasTag);
    FieldReader in(payload, entry, contextFlags);
    // The tables share no tag, so a low tag without systemsTags finds nothing in the second one
    // either and is shown raw.
    if (systemsTags && systems != std::end(kSystemsDescriptors))
        systems->describe(in);
    else if (other != std::end(kDescriptors))
        other->describe(in);
    else
        DescribeRaw(payload, entry);
    // This reads the payload itself and not the reader, so all its bytes show even where a
    // function above stopped early. A tag without a function has them both here and in the entry
    // itself.
    DescribeRaw(payload, entry.AddChild("Raw Data"));
}

}  // namespace av
