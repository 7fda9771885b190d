#include "Lib/AV/ts/PMTStreams.h"
#include "Lib/AV/ts/SITime.h"
#include "Lib/AV/ts/TSPacket.h"
#include "core/BitStream.h"
#include "core/ByteWriter.h"
#include "core/text/Languages.h"

#include <gtest/gtest.h>

namespace av {

namespace {

using Bytes = std::vector<uint8_t>;
struct Stream {
    uint8_t type;
    Bytes descriptors;
};

Bytes MakePMT(const Bytes& program, const std::vector<Stream>& streams, uint16_t pcrPID = 0x100) {
    ByteWriter body;
    body.BE16(1)
        .U8(0xC1)
        .BE16(0)
        .BE16(0xE000 | pcrPID)
        .BE16(0xF000 | uint32_t(program.size()))
        .Bytes(program);
    uint32_t pid = 0x100;
    for (const Stream& stream : streams)
        body.U8(stream.type)
            .BE16(0xE000 | pid++)
            .BE16(0xF000 | uint32_t(stream.descriptors.size()))
            .Bytes(stream.descriptors);
    ByteWriter section;
    section.U8(2).BE16(0xB000 | uint32_t(body.GetSize() + 4)).Bytes(body.Get());
    section.BE32(CalcMPEGCRC32(section.Get()));
    return section.Take();
}

std::vector<int32_t> KeysOf(const Bytes& program, const std::vector<Stream>& streams, bool fallback = true) {
    std::vector<int32_t> keys;
    for (const AVStreamPIDEntry& entry : BuildPMTStreamList(MakePMT(program, streams), fallback))
        keys.push_back(entry.key);
    return keys;
}
using Keys = std::vector<int32_t>;

constexpr uint32_t Language(const char (&code)[4]) {
    return uint32_t(code[0]) << 16 | uint32_t(code[1]) << 8 | uint32_t(code[2]);
}

}  // namespace

TEST(PMTStreams, KeysFollowTypesAndDescriptors) {
    const Bytes hdmv = {5, 4, 'H', 'D', 'M', 'V'}, shortOne = {5, 3, 'H', 'D', 'M'};
    EXPECT_EQ(
        KeysOf({}, {{0x02, {}}, {0x1B, {}}, {0x0F, {}}, {0x11, {}}, {0x81, {}}, {0x87, {}}, {0x90, {}}}),
        (Keys{0, 13, 12, 11, 6, 20, 5}));
    EXPECT_EQ(KeysOf(hdmv, {{0x80, {}}, {0x83, {}}, {0x84, {}}, {0x86, {}}, {0x90, {}}, {0x87, {}}}),
              (Keys{22, 21, 20, 7, 24, 5}));
    Bytes both = shortOne;
    both.insert(both.end(), hdmv.begin(), hdmv.end());
    EXPECT_EQ(KeysOf(both, {{0x83, {}}}), Keys{21});
    // The later descriptor wins.
    EXPECT_EQ(KeysOf({}, {{0x06, {0x6A, 1, 0, 0x7A, 1, 0}},
                          {0x06, {5, 4, 'D', 'T', 'S', '2'}},
                          {0x06, {0xFD, 2, 0, 8}}}),
              (Keys{20, 7, 35}));
    for (const uint8_t component : {0x08, 0x12})
        EXPECT_EQ(BuildPMTStreamList(MakePMT({}, {{0x06, {0xFD, 2, 0, component}}}))[0].dataComponent,
                  component);
    // Without video the last unknown private stream is taken for it.
    EXPECT_EQ(KeysOf({}, {{0x80, {}}, {0x80, {}}}), (Keys{5, 0}));
    EXPECT_EQ(KeysOf({}, {{0x80, {}}, {0x1B, {}}}), (Keys{5, 13}));
    EXPECT_EQ(KeysOf({}, {{0x80, {}}}, false), Keys{5});
    EXPECT_EQ(KeysOf({}, {{0x06, {0x5F, 4, 'F', 'S', 'A', 'T'}}, {0x03, {}}}), (Keys{13, 1}));
}

TEST(PMTStreams, LanguagesAreNormalised) {
    const Bytes pmt = MakePMT({}, {{0x03, {0x0A, 4, 'g', 'e', 'r', 0}},
                                   {0x06, {0x59, 8, 'E', 'N', 'G', 0x10, 0, 1, 0, 1}},
                                   {0x06, {0x56, 10, 'd', 'e', 'u', 0x10, 0, 'f', 'r', 'a', 0x28, 0}}});
    const std::vector<AVStreamPIDEntry> list = BuildPMTStreamList(pmt);
    ASSERT_EQ(list.size(), 3u);
    EXPECT_EQ(list[0], (AVStreamPIDEntry{0x100, 1, Language("de ")}));
    EXPECT_EQ(list[1], (AVStreamPIDEntry{0x101, 14, Language("en ")}));
    EXPECT_EQ(list[2], (AVStreamPIDEntry{0x102, 2, Language("de ")}));
    // A loop that is stated too short still gives its last descriptor whole.
    Bytes tooShort = MakePMT({}, {{0x03, {0x0A, 4, 'g', 'e', 'r', 0}}});
    tooShort[16] = 2;
    EXPECT_EQ(BuildPMTStreamList(tooShort).at(0).language, Language("de "));
    // Cut anywhere, it never reads behind the end.
    for (size_t size = 0; size < pmt.size(); ++size)
        EXPECT_LE(BuildPMTStreamList(Bytes(pmt.begin(), pmt.begin() + ptrdiff_t(size))).size(), 3u);
}

TEST(SelectPreferredStream, LanguageBeforeKeyAndTheFirstOfEquals) {
    const int32_t keys[] = {1, 6};
    const AVStreamPIDEntry items[] = {
        {0x44, 6, 0}, {0x45, 1, Language("de ")}, {0x46, 6, Language("en ")}, {0x47, 6, Language("en ")}};
    EXPECT_EQ(SelectPreferredStream(items, {-2, 6, Language("de ")}, keys), 1);
    EXPECT_EQ(SelectPreferredStream(items, {-2, 6, Language("en ")}, keys), 2);
    EXPECT_EQ(SelectPreferredStream(items, {0x44, 1, Language("de ")}, {}),
              0);  // by its id, whatever the key
    EXPECT_EQ(SelectPreferredStream(items, {-2, 6, 0}, {}), -1);
}

TEST(TSPacket, PayloadAndClock) {
    Bytes packet(188, 0);
    const auto set = [&](uint8_t control, uint8_t length, uint8_t flags) {
        packet[0] = 0x47;
        packet[3] = control;
        packet[4] = length;
        packet[5] = flags;
    };
    set(0x10, 0, 0);
    EXPECT_EQ(TSPacketGetPayload({packet.data()}).size(), 184u);
    set(0x30, 183, 0);
    EXPECT_TRUE(TSPacketGetPayload({packet.data()}).empty());
    set(0x30, 255, 0);
    EXPECT_TRUE(TSPacketGetPayload({packet.data()}).empty());
    bool discontinuity = false;
    set(0x30, 0, 0x90);
    EXPECT_EQ(TSPacketGetPCR({packet.data()}, &discontinuity), -1);
    set(0x30, 7, 0x90);
    packet[6] = 0x80;
    packet[10] = 0x80;
    EXPECT_EQ(TSPacketGetPCR({packet.data()}, &discontinuity), (int64_t(1) << 32) + 1);
    EXPECT_TRUE(discontinuity);
}

TEST(SITime, DatesAndClocks) {
    EXPECT_EQ(MJDToDate(49273), (SIDate{93, 10, 13}));
    EXPECT_EQ(MJDToDate(51544), (SIDate{100, 1, 1}));
    EXPECT_EQ(BCDHHMMToMinutes(0x0130), 90);
    EXPECT_EQ(BCDHHMMSSToSeconds(0x013045), 5445);
    const int64_t utc = SIUTCTimeToTime({49273, 0x124500}, 0);
    EXPECT_EQ(utc, 750516300);  // date -u -d "1993-10-13 12:45" +%s
    EXPECT_EQ(SIUTCTimeToTime({49273, 0x124500}, kContextModeOne), utc - 32400);
    EXPECT_EQ(SIUTCTimeToTime({49273, 0x124500}, kContextModeOne | kContextModeTwo), utc + 10800);
    EXPECT_EQ(GPSSecondsToTime(10), 315964810);
}

}  // namespace av
