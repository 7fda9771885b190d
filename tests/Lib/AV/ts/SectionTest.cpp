#include "Lib/AV/ts/ATSCStrings.h"
#include "Lib/AV/ts/SITime.h"
#include "Lib/AV/ts/TSDemux.h"
#include "Lib/AV/ts/TSSection.h"
#include "core/ByteWriter.h"
#include "core/threads/LXTime.h"

#include <dvbpsi/descriptor.h>
#include <dvbpsi/dr_43.h>
#include <dvbpsi/dr_4d.h>
#include <dvbpsi/dvbpsi.h>
#include <dvbpsi/eit.h>
#include <dvbpsi/nit.h>
#include <dvbpsi/pmt.h>
#include <dvbpsi/psi.h>
#include <gmock/gmock.h>

#include <random>

namespace av {

using testing::HasSubstr;
using Bytes = std::vector<uint8_t>;

namespace {

Bytes ReadHex(const std::string& text) {
    Bytes bytes;
    std::string digits;
    for (char c : text) {
        if (c == ' ') continue;
        digits += c;
        if (digits.size() < 2) continue;
        bytes.push_back(uint8_t(std::stoi(digits, nullptr, 16)));
        digits.clear();
    }
    return bytes;
}

/// A table with its length and CRC; with the long header the body begins with table_id_extension.
Bytes MakeSection(uint8_t tableID, std::span<const uint8_t> body, bool withCRC = true) {
    ByteWriter out;
    out.U8(tableID)
        .BE16((withCRC ? 0xB000u : 0x7000u) | uint32_t(body.size() + (withCRC ? 4 : 0)))
        .Bytes(body);
    if (withCRC) out.BE32(CalcMPEGCRC32(out.Get()));
    return out.Take();
}

std::string Describe(std::span<const uint8_t> section) {
    return TSSection(section).Describe().Print();
}

/// What a foreign library writes.
class DVBSections {
public:
    DVBSections() : library_(dvbpsi_new(nullptr, DVBPSI_MSG_NONE)) {}
    ~DVBSections() { dvbpsi_delete(library_); }
    dvbpsi_t* Get() const { return library_; }
    static Bytes Take(dvbpsi_psi_section_t* sections) {
        EXPECT_TRUE(sections);
        const Bytes bytes(sections->p_data, sections->p_data + sections->i_length + 3);
        dvbpsi_DeletePSISections(sections);
        return bytes;
    }

private:
    dvbpsi_t* library_;
};

}  // namespace

TEST(Sections, ForeignTablesReadBack) {
    const DVBSections library;
    dvbpsi_short_event_dr_t event = {};
    std::memcpy(event.i_iso_639_code, "ger", 3);
    event.i_event_name_length = 6;
    std::memcpy(event.i_event_name, "\x05Stra\xDF", 6);  // Latin-5
    event.i_text_length = 3;
    std::memcpy(event.i_text, "abc", 3);
    dvbpsi_descriptor_t* const eventDescriptor = dvbpsi_GenShortEventDr(&event, false);
    dvbpsi_eit_t* const eit = dvbpsi_eit_new(0x50, 28106, 5, true, 1101, 1, 0, 0x53);
    // 1993-10-13 12:45:00, the standard's own example, for 1:45 hours.
    dvbpsi_eit_event_t* const first = dvbpsi_eit_event_add(eit, 77, 0xC079124500, 0x014500, 4, false, 0);
    dvbpsi_eit_event_descriptor_add(first, eventDescriptor->i_tag, eventDescriptor->i_length,
                                    eventDescriptor->p_data);
    const TSSection section(DVBSections::Take(dvbpsi_eit_sections_generate(library.Get(), eit, 0x50)));
    const TSDebugEntry tree = section.Describe();
    EXPECT_EQ(section.GetID(), 28106);
    EXPECT_EQ(section.GetVersion(), 5);
    EXPECT_EQ(tree.Find("last_table_id")->GetValue(), "TID_EIT_ACT_SCH+3");
    EXPECT_EQ(tree.Find("event_id")->GetValue(), "77");
    EXPECT_THAT(tree.Find("start_time")->GetValue(), HasSubstr("1993-10-13 12:45:00 (UTC)"));
    EXPECT_EQ(tree.Find("duration")->GetValue(), "01:45:00");
    EXPECT_EQ(tree.Find("event_name")->GetValue(), "Straß");
    EXPECT_EQ(tree.Find("ISO_639_language_code")->GetValue(), "de ");
    dvbpsi_eit_delete(eit);
    dvbpsi_DeleteDescriptors(eventDescriptor);

    dvbpsi_sat_deliv_sys_dr_t satellite = {};
    satellite.i_frequency = 0x01175000;
    satellite.i_orbital_position = 0x0192;
    satellite.i_west_east_flag = 1;
    satellite.i_polarization = 1;
    satellite.i_modulation_system = 1;
    satellite.i_modulation_type = 2;
    satellite.i_symbol_rate = 0x0275000;
    satellite.i_fec_inner = 3;
    dvbpsi_descriptor_t* const satelliteDescriptor = dvbpsi_GenSatDelivSysDr(&satellite, false);
    dvbpsi_nit_t* const nit = dvbpsi_nit_new(0x40, 1, 1, 2, true);
    for (uint16_t id : {1101, 1102}) {
        dvbpsi_nit_ts_t* const stream = dvbpsi_nit_ts_add(nit, id, 1);
        dvbpsi_nit_ts_descriptor_add(stream, satelliteDescriptor->i_tag, satelliteDescriptor->i_length,
                                     satelliteDescriptor->p_data);
    }
    const std::string text =
        Describe(DVBSections::Take(dvbpsi_nit_sections_generate(library.Get(), nit, 0x40)));
    for (const char* part : {"transport_stream_id 1101", "transport_stream_id 1102", "frequency 0x1175000",
                             "orbital_position 0x192", "polarization V", "modulation_system DVB-S2",
                             "modulation 8PSK", "symbol_rate 0x275000", "FEC_inner 3/4"})
        EXPECT_THAT(text, HasSubstr(part));
    dvbpsi_nit_delete(nit);
    dvbpsi_DeleteDescriptors(satelliteDescriptor);
}

TEST(Sections, ProgramMapsAreWrittenAsOthersDo) {
    const DVBSections library;
    dvbpsi_pmt_t* const pmt = dvbpsi_pmt_new(28106, 17, true, 5101);
    uint8_t registration[] = {'H', 'D', 'M', 'V'}, language[] = {'d', 'e', 'u', 0};
    dvbpsi_pmt_descriptor_add(pmt, 0x05, sizeof registration, registration);
    dvbpsi_pmt_es_add(pmt, 0x1B, 5101);
    dvbpsi_pmt_es_descriptor_add(dvbpsi_pmt_es_add(pmt, 0x81, 5102), 0x0A, sizeof language, language);
    const Bytes section = DVBSections::Take(dvbpsi_pmt_sections_generate(library.Get(), pmt));
    dvbpsi_pmt_delete(pmt);
    EXPECT_EQ(WritePMT(PMTView(section), 17), section);
    PMTView view(section);
    EXPECT_FALSE(view.IsAudio(view.streams[0]));
    EXPECT_TRUE(view.IsAudio(view.streams[1]));
    view.programDescriptors.clear();
    EXPECT_FALSE(view.IsAudio(view.streams[1]));
    view.sectionNumber = 1, view.lastSectionNumber = 2;
    EXPECT_EQ(PMTView(WritePMT(view, 17)).lastSectionNumber, 2);
    EXPECT_THAT(Describe(section), HasSubstr("elementary_PID 5102"));
}

TEST(Sections, KeysTellPiecesOfTablesApart) {
    const auto pat = [](uint8_t version, uint8_t number) {
        const Bytes body = {0, 1, uint8_t(0xC1 | version << 1), number, 1, 0, 1, 0xE1, 0};
        return TSSection(MakeSection(0x00, body));
    };
    EXPECT_TRUE(pat(1, 0).IsSameTable(pat(2, 0)));
    EXPECT_FALSE(pat(1, 0).IsSameTableAndVersion(pat(2, 0)));
    EXPECT_TRUE(pat(1, 0).IsSameTableAndVersion(pat(1, 0)));
    EXPECT_FALSE(pat(1, 0).IsSameTable(pat(1, 1)));
    EXPECT_EQ(ReadPAT(pat(1, 0).GetBytes()), (std::vector<PATProgram>{{1, 0x100}}));

    const auto guide = [](const char* version) {
        return TSSection(MakeSection(0xCB, ReadHex(std::string("0007 ") + version + " 00 00 00 00")));
    };
    EXPECT_EQ(guide("C3").GetID(), 7);
    EXPECT_TRUE(guide("C3").IsSameTable(guide("C5")));
    EXPECT_FALSE(guide("C3").IsSameTableAndVersion(guide("C5"))) << "A/65 puts the version into the body";

    const TSSection time(MakeSection(0x70, ReadHex("C079 124500"), false));
    EXPECT_TRUE(time.IsSameTable(time));
    EXPECT_FALSE(time.IsSameTableAndVersion(time)) << "every one tells a new time";
    const TSSection cable(MakeSection(0xC3, ReadHex("00 656E67 06 00 01"))),
        other(MakeSection(0xC3, ReadHex("00 656E67 06 00 02")));
    EXPECT_FALSE(cable.IsSameTable(other));
    EXPECT_TRUE(cable.MatchesPattern(ReadHex("C3 00 00 06"), ReadHex("FF 00 00 00")));
    EXPECT_FALSE(cable.MatchesPattern(ReadHex("C2"), ReadHex("FF")));
}

TEST(Sections, EveryKindOfTable) {
    struct Case {
        uint8_t tableID;
        std::string body;
        std::vector<const char*> parts;
    };
    const std::string strings = "01 656E67 01 00 00 04 4E657773";  // "News" in English
    const std::string mgt = "0000 C1 00 00 00 0001 0105 FD00 E1 00000123 F000 F000";
    const std::string channel =
        "0041 0042 0043 0000 0000 0000 0000 F01C04 04 00000000 0001 0003 0DC2 0001 FC00 FC00";
    for (const Case& c :
         {Case{0xC7, mgt, {"table_type 0x105 EIT-5", "table_type_PID  7424", "number_bytes 291"}},
          Case{0xC8, "0001 C1 00 00 00 01 " + channel, {"short_name ABC", "major_channel_number 7"}},
          Case{0xCB,
               "0001 C1 00 00 00 01 C005 00000000 C00E10 0F " + strings + " F000",
               {"event_id 5", "1980-01-06 00:00:00 (UTC)", "length_in_seconds 3600", "title News"}},
          Case{0xCA, "0001 C1 00 00 00 0F " + strings + " 00 FC00", {"rating_region_name News"}},
          Case{0xC3, "00 656E67 06 01 00 0007 06 00 04 4E657773 00", {"ID  7", "name News"}},
          Case{0xC4, "00 01 0002 0005 02 83 04", {"first_virtual_channel 5", "channels_count 3"}},
          Case{0x4C,
               "01A2 C1 00 00 00000A 00 F006 0904 FFFFFF00 F000 F007 1305 0001 0002 00",
               {"action_type 0x1", "target_IP_address", "IPv4_addr_mask FF FF FF 00", "NOTIFICATION #1"}},
          Case{0x3E,
               "06 05 C1 00 00 0000 0000 4500001E 0000 0000 40 11 0000 0A000001 E0000001 "
               "04D2 162E 000A 0000 4869",
               {"mac_address_lo 05 06", "sourceIPAddress 10.0.0.1", "destinationPort 0x162E", "4869 "}},
          Case{0x05,
               "0001 C1 00 00 AABBCC 01 1E 01 1C 0040 03 18 0001 00 04 0D 40 15 001800 0001F400 0001F400 "
               "06 04 01 0000 01",
               {"hdr length 3", "Audio ISO/IEC 14496-3", "AudioStream", "maxBitrate 128000"}},
          Case{0x73,
               "C079 124500 F00F 580D 444555 02 0130 C079 124500 0200",
               {"country_code DEU", "local_time_offset 01:30"}}}) {
        const std::string text = Describe(MakeSection(c.tableID, ReadHex(c.body)));
        for (const char* part : c.parts) EXPECT_THAT(text, HasSubstr(part));
    }
}

TEST(Sections, RecordingsSayWhatTheyHold) {
    const Bytes section = MakeSection(
        0xFE,
        ReadHex("0000 C1 00 00 476F726D 0007 F023 FE1A 04 02 00000001 00000044 00676572 00000000 00000045 "
                "00454E47 FE05 02 B6757900"));
    const RecordingInformation information = ReadRecordingInformation(section);
    EXPECT_EQ(information.seed, 7);
    EXPECT_EQ(information.streams,
              (std::vector<AVStreamPIDEntry>{{0x44, 1, 0x646520}, {0x45, 0, 0x656E20}}));  // "de ", "en "
    EXPECT_EQ(information.recordingTime, 0);
    EXPECT_THAT(Describe(section), HasSubstr("type: MPEG-1/2 Audio"));
    EXPECT_THAT(Describe(section), HasSubstr("utcTime 2001-01-01 00:00:00 (UTC)"));
}

TEST(Sections, TextsInSeveralLanguages) {
    const auto strings =
        ReadATSCStrings(ReadHex("02 656E67 01 00 00 01 41 667265 02 00 00 01 42 03 00 01 43"));
    EXPECT_EQ(GetATSCText(strings, 0x667265), "B") << "unknown compression gives no text";
    EXPECT_EQ(GetATSCText(strings, 0), "A");
    EXPECT_EQ(GetATSCText(strings, 0x737061), "B");
    EXPECT_EQ(GetATSCText({}, 0), "");
}

TEST(Sections, AnyBytesAreTaken) {
    std::mt19937 random(1);
    for (int round = 0; round < 40'000; ++round) {
        Bytes bytes(random() % 300);
        for (uint8_t& byte : bytes) byte = uint8_t(random() % 4 ? random() % 8 : random());
        if (!bytes.empty()) bytes[0] = uint8_t(round);
        if (bytes.size() > 2) bytes[1] = 0xB0, bytes[2] = uint8_t(bytes.size() - 3);
        const TSSection section(bytes, 1, round >> 8 & 0x0C);
        EXPECT_FALSE(section.Describe().Print().empty());
        TSDebugEntry entry;
        DescribeDescriptor(uint8_t(round), std::span(bytes).first(std::min<size_t>(bytes.size(), 255)),
                           entry);
    }
}

TEST(TSSection, DumpsKeepTheirForm) {
    const std::pair<Bytes, std::string> kCases[] = {
        {{0x4E, 0xB0, 15, 0, 1, 0xC1, 0, 0, 0, 0, 0, 0, 0, 0x70, 0, 0, 0, 0}, "last_table_id ??\?(0x70)"},
        {{0x4E, 0xB0, 0}, "table_id TID_EIT_ACT\n  PID 18"},
        {{0xC8, 0xB0, 13, 0, 1, 0xC1, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0},
         "short_name\n    major_channel_number 0"},
        {{0xC2, 0x30, 8, 0, 0, 1, 1, 0, 0, 0, 0}, "number_of_carriers 0"},
        {{0x01, 0xB0, 12, 0, 0, 0xC1, 0, 0, 0xA3, 1, 'x', 0, 0, 0, 0},
         "Tag 0xA3\n    Length 1\n    Data 78\n    Data x\n    Raw Data\n      Length 1"},
    };
    for (const auto& [section, text] : kCases) EXPECT_THAT(Describe(section), HasSubstr(text));
    TSDebugEntry dump;
    dump.AddHexDump(Bytes(21, 'A'), 1);
    EXPECT_EQ(dump.GetChildren().at(1)->GetName(),
              " 41414141  41" + std::string(36, ' ') + "AAAAA" + std::string(11, ' '));
}

TEST(TSSection, ACopyOwnsItsBody) {
    std::optional<TSSection> events(Bytes{0x4E, 0xB0, 11, 0, 1, 0xC1, 0, 0, 7, 8, 0, 0, 0, 0});
    const TSSection copy = *events;
    events.reset();
    EXPECT_EQ(copy.GetBody().data(), &copy.GetBytes()[8]);
    EXPECT_EQ(copy.GetBody().size(), 2u);
    EXPECT_EQ(copy.GetPID(), 18);
}

TEST(TSDemux, HandsPacketsToThoseWhoAsked) {
    struct Consumer : TSDemuxConsumer {
        std::vector<int> pids;
        int ConsumePackets(std::span<const TSPacketRef> packets, TSDemux&, int argument) override {
            for (const TSPacketRef& packet : packets) pids.push_back(packet.GetPID());
            return argument;
        }
        void OnEvent2() override { ++events; }
        int events = 0;
    } one, all;
    struct Owner : TSDemuxOwner {
        bool AcceptsPID(int pid) override { return pid != 0x11; }
    } owner;
    Bytes packets(4 * kTSPacketSize);
    for (size_t i = 0; i < 4; ++i) packets[i * kTSPacketSize + 2] = uint8_t(0x10 + i);
    TSDemux demux;
    demux.SetOwner(&owner);
    EXPECT_FALSE(demux.AddConsumer(one, 0x2000));
    EXPECT_EQ(demux.Feed(packets, 5), 0);
    EXPECT_TRUE(demux.AddConsumer(one, 0x12));
    EXPECT_TRUE(demux.AddConsumer(all, TSDemux::kEveryPID));
    EXPECT_TRUE(demux.AddConsumer(all, 0x12));
    EXPECT_EQ(demux.Feed(packets, 5), 5);
    EXPECT_EQ(one.pids, (std::vector<int>{0x12}));
    EXPECT_EQ(all.pids, (std::vector<int>{0x10, 0x12, 0x13}));
    demux.BroadcastEvent2();
    EXPECT_EQ(std::pair(one.events, all.events), std::pair(1, 2));
    demux.RemoveConsumer(all);
    EXPECT_EQ(demux.GetPIDs(), (std::vector<int>{0x12}));
}

}  // namespace av
