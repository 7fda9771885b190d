#include "Lib/AV/captions/Overlay.h"
#include "Lib/AV/captions/overlay/KavelSubtitlesOverlay.h"
#include "Lib/AV/captions/subtitles/AVVBIARIBTextSubtitleParser.h"
#include "Lib/AV/captions/subtitles/AVVBIBDSubtitleParser.h"
#include "Lib/AV/captions/subtitles/AVVBIDVBSubtitleParser.h"
#include "Lib/AV/captions/subtitles/AVVBIDVDSubtitleParser.h"
#include "Lib/AV/ts/SIText.h"
#include "core/ByteWriter.h"
#include "platform/codecs/Decoders.h"
#include "platform/process/ProcessorPin.h"
#include "support/BitWriter.h"
#include "support/PlayerRig.h"
#include "support/SoundServer.h"

#include <random>

using platform::Color;
using platform::Image;
using platform::Rect;
using testing::ElementsAre;

namespace {

/// Outlined letters, as indexes: 0 clear, 1 the letters, 2 their outline, 3 and more a half-clear stripe.
struct Letters {
    static constexpr int kWidth = 400, kHeight = 60;

    explicit Letters(int stripeColors) {
        platform::EnsureApplication();
        platform::Canvas canvas(kWidth, kHeight);
        canvas.DrawText(
            platform::TextLayout({{"Subtitles, jqy", {.family = "", .size = 40}, platform::kWhite}}), 30, 4,
            3, platform::kBlack);
        const Image image = canvas.TakeImage();
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                const Color color = image.GetPixel(x, y);
                pixels.push_back(uint8_t(y < 3               ? 3 + x / 2 % stripeColors
                                         : color.alpha < 128 ? 0
                                         : color.red > 128   ? 1
                                                             : 2));
            }
        }
    }

    /// The upper or the lower half.
    Bytes EncodeForBluRay(int half) const {
        ByteWriter out;
        const auto begin = pixels.begin() + half * kWidth * kHeight / 2, end = begin + kWidth * kHeight / 2;
        for (auto place = begin; place != end; out.BE16(0)) {
            for (const auto lineEnd = place + kWidth; place != lineEnd;) {
                const uint8_t color = *place;
                const auto next = std::find_if(place, lineEnd, [&](uint8_t other) { return other != color; });
                const auto length = uint32_t(next - std::exchange(place, next));
                if (length > 1 || color == 0)
                    out.U8(0).U8((color ? 0x80 : 0) | (length > 63 ? 0x40 | length >> 8 : length));
                if (length > 63) out.U8(length);
                if (color) out.U8(color);
            }
        }
        return out.Take();
    }

    Bytes pixels;
};

/// A subtitle file of Blu-ray segments: the letters from 0.4 s to 1.2 s, and higher up from 1.6 s to 2 s.
/// Each half is an object with its own place, and there's a palette that isn't used.
Bytes WriteGraphics(int width, int height, int stripeColors) {
    const Letters letters(stripeColors);
    ByteWriter file;
    uint32_t number = 0;
    for (const auto& [time, y] :
         {std::pair(36'000u, height - 100), {108'000, 0}, {144'000, 41}, {180'000, 0}}) {
        const auto add = [&, time = time](uint8_t type, const ByteWriter& body) {
            file.Text("PG").BE32(time).BE32(0).U8(type).BE16(uint32_t(body.GetSize())).Bytes(body.Get());
        };
        ByteWriter composition, palette;
        composition.BE16(width).BE16(height).U8(0x10).BE16(number++).U8(y ? 0x80 : 0).BE16(3).U8(y ? 2 : 0);
        if (y) {
            composition.BE32(0x70080).BE16(101).BE16(y).BE32(0).BE16(Letters::kWidth).BE16(30);  // "cropped"
            composition.BE32(0x80000).BE16(151).BE16(y + 40);
        }
        add(0x16, composition);
        if (y) {
            palette.BE16(0x300).Bytes(Bytes{1, 210, 146, 16, 255, 2, 16, 128, 128, 255});
            for (int i = 0; i < stripeColors; ++i)
                palette.U8(3 + i).U8(80 + i).U8(90 + 2 * i).U8(200 - 3 * i).U8(136);
            add(0x14, palette);
            add(0x14, ByteWriter().BE16(0x400).Bytes(Bytes{1, 16, 128, 128, 0, 2, 235, 128, 128, 99}));
            for (const uint32_t object : {0, 1}) {
                const Bytes runs = letters.EncodeForBluRay(int(object));
                const auto begin = std::span(runs).first(runs.size() / 2);
                add(0x15, ByteWriter()
                              .BE32((7 + object) << 16 | 0x80)
                              .BE24(uint32_t(runs.size() + 4))
                              .BE16(Letters::kWidth)
                              .BE16(Letters::kHeight / 2)
                              .Bytes(begin));
                add(0x15, ByteWriter()
                              .BE32((7 + object) << 16 | 0x40)
                              .Bytes(std::span(runs).subspan(begin.size())));
            }
        }
        add(0x80, {});
    }
    return file.Take();
}

class Recorder : public AVVBISubtitleClient {
public:
    void OnSubtitleUnit(SubtitleUnit unit) override { units.push_back(std::move(unit)); }
    std::vector<SubtitleUnit> units;
};

struct Coding {
    const char *name, *arguments;
    int width, height, stripeColors;
    bool hasColors;
};
void PrintTo(const Coding& coding, std::ostream* out) {
    *out << coding.name;
}

class BitmapSubtitles : public testing::TestWithParam<Coding> {
protected:
    BitmapSubtitles() {
        WriteWholeFile(folder / "a.sup", WriteGraphics(coding.width, coding.height, coding.stripeColors));
        RunFFmpeg("-f lavfi -i color=s=" + size + ":r=25:d=2.4 -copyts -fix_sub_duration -i " +
                  folder / "a.sup" + " -map 0 -map 1 -c:v mpeg2video -bf 2 -output_ts_offset 100 " +
                  coding.arguments + " " + path);
        // The player is given Blu-ray packets without their four bytes of arrival time.
        const Bytes stream = ReadWholeFile(path);
        Bytes packets;
        for (size_t i = 0; i < stream.size() && stream[4] == 0x47 && stream[196] == 0x47; ++i)
            if (i % 192 >= 4) packets.push_back(stream[i]);
        if (!packets.empty()) WriteWholeFile(path, packets);
    }

    /// The units as they come out of a playing movie, and the stream's time at its start.
    std::pair<std::vector<SubtitleUnit>, int64_t> Play() const {
        const IndexedClip clip(path);
        PlayerRig player(clip);
        Recorder recorder;
        player->GetPublicInterface().GetVBIInterface().SetSubtitleClient(&recorder);
        player->GetPIDInterface().SetStream(kSlotSubtitles, PlayerRig::EntryOf(clip.info.subtitles.at(0)));
        player->GetPIDInterface().ApplyStreams(false);
        player.Seek(0);
        const int64_t start = player->GetClockTime();
        player->SetRate(3);
        player.PlayToEnd();
        // Those of the first pass: the player goes back to the start at the end.
        std::erase_if(recorder.units, [](const SubtitleUnit& unit) { return unit.payload.empty(); });
        std::map<uint32_t, std::vector<SubtitleUnit>> passes;
        for (const SubtitleUnit& unit : recorder.units) passes[unit.generation].push_back(unit);
        std::vector<SubtitleUnit> longest;
        for (const auto& [generation, units] : passes)
            if (units.size() > longest.size()) longest = units;
        return {longest, start};
    }

    /// RGBA
    std::string AskFFmpeg(double seconds) const {
        return RunCommand(
            "ffmpeg -v error -canvas_size " + size + " -i " + path +
            " -filter_complex "
            "'[0:v]format=rgba,colorchannelmixer=aa=0[clear];[clear][0:s]overlay=format=rgb' -ss " +
            std::to_string(seconds) + " -frames 1 -pix_fmt rgba -f rawvideo -");
    }

    int CountWrongPixels(const Image& ours, const std::string& theirs) const {
        int wrong = 0, visible = 0;
        for (int i = 0; i < coding.width * coding.height; ++i) {
            const Color color = ours.GetPixel(i % coding.width, i / coding.width);
            const auto differs = [&](int value, int channel) {
                return std::abs(value - uint8_t(theirs.at(4 * i + channel))) > 2;
            };
            wrong += differs(color.alpha, 3) ||
                     (color.alpha > 0 && coding.hasColors &&
                      (differs(color.red, 0) || differs(color.green, 1) || differs(color.blue, 2)));
            visible += color.alpha > 0;
        }
        EXPECT_GT(visible, 4000);
        return wrong;
    }

    const Coding& coding = GetParam();
    ScratchFolder folder;
    SoundDevices none{""};
    const std::string path = folder / coding.name,
                      size = std::to_string(coding.width) + "x" + std::to_string(coding.height);
};

TEST_P(BitmapSubtitles, LookAsInFFmpegAtTheirTimes) {
    const auto [units, start] = Play();
    Overlay overlay(coding.width, coding.height);
    KavelSubtitlesOverlay subtitles(overlay.window, overlay.clock);
    subtitles.SetVideoSize(coding.width, coding.height);
    subtitles.SetEnabled(true);
    for (const SubtitleUnit& unit : units) subtitles.OnSubtitleUnit(unit);
    for (int frame = 0; frame < 60; ++frame) {
        const int64_t time = frame * 3600 + 10;  // the muxer spreads a display set over a few ticks
        subtitles.SetTimes(overlay.times = {time, start + time});
        ASSERT_EQ(subtitles.IsShowing(), (frame >= 10 && frame < 30) || (frame >= 40 && frame < 50)) << frame;
        if (frame == 20 || frame == 45) {
            EXPECT_EQ(CountWrongPixels(overlay.Look(), AskFFmpeg(frame / 25.0)), 0) << frame;
        }
    }
    EXPECT_TRUE(overlay.Measure().IsEmpty());

    // For the address sanitizer.
    std::mt19937 random(2);
    for (int round = 0; round < 150; ++round) {
        for (SubtitleUnit unit : units) {
            for (int flips = 0; flips < 3; ++flips)
                unit.payload[random() %
                             (flips ? unit.payload.size() : std::min<size_t>(unit.payload.size(), 60))] ^=
                    uint8_t(1 << random() % 8);
            unit.payload = Bytes(unit.payload.begin(),
                                 unit.payload.end() - (round % 5 ? 0 : long(random() % unit.payload.size())));
            subtitles.OnSubtitleUnit(unit);
        }
        subtitles.SetTimes(overlay.times);
    }
}
INSTANTIATE_TEST_SUITE_P(, BitmapSubtitles,
                         testing::Values(Coding{"blu-ray.ts", "-c:s copy -mpegts_m2ts_mode 1 -f mpegts", 1280,
                                                720, 30, true},
                                         Coding{"dvd.vob", "-c:s dvdsub -f dvd", 720, 576, 1, false},
                                         Coding{"dvb.ts", "-c:s dvbsub", 720, 576, 30, true}));

/// The pixels of a row as letters: clear, white, gray, black, red or other.
std::string ReadRow(const AVVBISubtitleParser& parser, int x, int y, int count) {
    const platform::Size size = parser.GetSize();
    if (size.IsEmpty()) return "nothing";
    platform::Canvas canvas(int(size.width), int(size.height));
    parser.Draw(canvas, Rect::At({}, size));
    const Image image = canvas.TakeImage();
    std::string row;
    for (int i = 0; i < count; ++i) {
        const Color color = image.GetPixel(x + i, y);
        row += color.alpha == 0                     ? '.'
               : color == platform::kWhite          ? 'W'
               : color == Color::FromHex(0x808080)  ? 'G'
               : color == platform::kBlack          ? 'B'
               : color.red > 250 && color.green < 3 ? 'R'
                                                    : '?';
    }
    return row;
}

Bytes MakeSubpicture(int left, int top, const Bytes& line, uint16_t link = 0) {
    const auto control = uint32_t(4 + line.size());
    ByteWriter out;
    out.BE16(control + 24)
        .BE16(control)
        .Bytes(line)
        .BE16(0)
        .BE16(link ? link : control)
        .U8(1)
        .U8(3)
        .BE16(0x3210)
        .U8(4)
        .BE16(0xFFF0);
    return out.U8(5)
        .BE24(left << 12 | (left + 7))
        .BE24(top << 12 | (top + 1))
        .U8(6)
        .BE16(4)
        .BE16(4)
        .U8(0xFF)
        .Take();
}

TEST(SubtitleParsers, DVDSubpictures) {
    AVVBIDVDSubtitleParser parser;
    const Bytes line = {0x45, 0xE0, 0x00, 0x30};  // one clear, one of value 1, three of 2, the rest 3
    parser.Parse(MakeSubpicture(356, 400, line));
    EXPECT_EQ(parser.GetSize(), platform::Size(720, 480));
    EXPECT_EQ(ReadRow(parser, 356, 401, 9), ".GWWWBBB.");
    EXPECT_EQ(parser.GetDuration(), 10 * kTicksPerSecond);
    parser.SetPalette({0, 0x51F05A, 0xEB8080, 0x108080}, true);
    parser.Parse(MakeSubpicture(956, 500, line, 5));  // with a link that points back
    EXPECT_EQ(parser.GetSize(), platform::Size(1920, 1080));
    EXPECT_EQ(ReadRow(parser, 956, 500, 9), ".RWWWBBB.");

    // HD DVD: a pixel of value 1, three of value 200, the rest of value 0.
    const Bytes runs =
        BitWriter().Bits(4, 1).Bits(10, 0x300 | 200).Bits(4, 1).Bits(4, 8).Bits(8, 0x80).GetBytes();
    Bytes palette(768, 128), transparencies(256, 0);
    palette[3] = 16;
    palette[600] = 235;
    transparencies[0] = 255;
    ByteWriter out;
    out.BE16(0).BE32(0).BE32(14).Bytes(runs).BE16(180).BE32(14).U8(0x83).Bytes(palette).U8(0x84).Bytes(
        transparencies);
    out.U8(0x85).BE24(7).BE24(0).U8(0x86).BE32(10).BE32(10).U8(2).U8(0xFF);
    parser.Parse(out.Get());
    EXPECT_EQ(ReadRow(parser, 0, 0, 8), "BWWW....");
    EXPECT_EQ(parser.GetDuration(), 180 * 1024);
    parser.Parse(out.Get().first(500));
    EXPECT_EQ(ReadRow(parser, 0, 0, 8), "nothing");
}

TEST(SubtitleParsers, DVBPagesThatFFmpegDoesNotWrite) {
    const auto segment = [](uint8_t type, const Bytes& body) {
        return Bytes{0x0F, type, 0, 1, 0, uint8_t(body.size())} + body;
    };
    const auto page = [&](uint8_t state, uint8_t region) {
        return segment(0x10, {5, uint8_t(state << 2), region, 0, 0, 10, 0, 20});
    };
    const auto region = [&](uint8_t id, bool isFilled, uint8_t object, uint8_t x) {  // 8 by 2 with 4 bits
        return segment(0x11,
                       {id, uint8_t(isFilled << 3), 0, 8, 0, 2, 0x08, 0, 0, 0x10, 0, object, 0, x, 0, 0});
    };
    const auto object = [&](uint8_t id, const Bytes& top) {
        return segment(0x13, Bytes{0, id, 0, 0, uint8_t(top.size()), 0, 0} + top);
    };
    const Bytes colors = segment(0x12, {0, 0, 7, 0x41, 235, 128, 128, 0, 2, 0x41, 0, 128, 128, 0});

    AVVBIDVBSubtitleParser parser;
    // Two-bit codes 1, 1, 2 through the default map; the bottom field repeats the top one.
    for (const Bytes& table : {Bytes(), colors}) {  // without one the default colors hold
        parser.Parse(page(2, 0) + region(0, true, 1, 1) + table + object(1, {0x10, 0x58, 0x00, 0xF0}));
        EXPECT_EQ(ReadRow(parser, 10, 21, 9), "RWWBRRRR.");
    }
    EXPECT_EQ(parser.GetDuration(), 5 * kTicksPerSecond);
    // Live subtitles add to a region; this word runs over its edge.
    parser.Parse(page(0, 0) + region(0, false, 2, 5) + object(2, {0x11, 0x20, 0x87, 0x00, 0xF0}));
    EXPECT_EQ(ReadRow(parser, 10, 20, 10), "RWWBR.WW..");
    // Objects that an old region still lists don't keep a new one out.
    for (uint8_t id = 1; id <= 8; ++id) {
        Bytes body = {id, 0, 0, 8, 0, 2, 0x08, 0, 0, 0}, objects;
        for (uint8_t number = 0; number < 32; ++number) {
            body = body + Bytes{id, number, 0, 0, 0, 0};
            objects = objects + segment(0x13, {id, number, 0, 0, 0, 0, 0});
        }
        parser.Parse(segment(0x11, body) + objects);
    }
    parser.Parse(region(0, true, 3, 0) + object(3, {0x11, 0x70, 0x00, 0xF0}));
    EXPECT_EQ(ReadRow(parser, 10, 20, 2), "WR");
    parser.Parse(page(0, 9));
    EXPECT_EQ(ReadRow(parser, 10, 20, 4), "....");
    parser.Parse(segment(0x14, {0, 0x07, 0x7F, 0x04, 0x37}) + page(0, 0));
    EXPECT_EQ(parser.GetSize(), platform::Size(1920, 1080));
    // Standard subtitles in a window of a large display, at (600, 250)
    parser.Parse(segment(0x14, {8, 0x07, 0x7F, 0x04, 0x37, 0x02, 0x58, 0x05, 0x27, 0, 250, 0x03, 0x39}) +
                 page(0, 0));
    EXPECT_EQ(ReadRow(parser, 609, 270, 3), ".WR");
    parser.Parse(segment(0x14, {0, 0xFF, 0xFF, 0xFF, 0xFF}) + page(0, 0) +
                 segment(0x11, {0, 8, 0xFF, 0xFF, 0xFF, 0xFF, 8, 0, 0, 0}));
    EXPECT_EQ(parser.GetSize(), platform::Size(720, 576));
}

/// With no color table, or one that names a single color, in regions of 2, 4 and 8 bits.
TEST(SubtitleParsers, DVBColorsThatAreMissingAreThoseOfTheResult) {
    const auto segment = [](uint8_t type, const Bytes& body) {
        return Bytes{0x0F, type, 0, 1, 0, uint8_t(body.size())} + body;
    };
    const Bytes page = segment(0x10, {5, 8, 0, 0, 0, 0, 0, 0}), end = segment(0x80, {});
    const Bytes objects[] = {
        {0x10, 0x6C, 0x00},  // all codes but 0, of eight bits some
        {0x11, 0x12, 0x34, 0x56, 0x78, 0x9A, 0xBC, 0xDE, 0xF0, 0x00},
        {0x12, 1, 7, 8, 0x19, 0x2A, 0x4C, 0x70, 0x80, 0x95, 0xA8, 0xB3, 0xEF, 0xFF, 0, 0}};
    platform::CodecParameters codec;
    codec.kind = platform::StreamKind::Subtitle;
    codec.codec = "dvb_subtitle";
    codec.extradata = {0, 1, 0, 1, 0};
    for (uint8_t depth = 1; depth <= 3; ++depth) {
        const Bytes& object = objects[depth - 1];
        const uint8_t width = depth == 1 ? 3 : depth == 2 ? 15 : 13;
        const Bytes region =
            segment(0x11, {0, 0, 0, width, 0, 2, uint8_t(depth << 2), 0, 0, 0, 0, 0, 0, 0, 0, 0});
        const Bytes pixels = segment(0x13, Bytes{0, 0, 0, 0, uint8_t(object.size()), 0, 0} + object);
        for (const Bytes& table :
             {Bytes(), segment(0x12, {0, 0, 1, uint8_t(0x100 >> depth | 1), 81, 90, 240, 0})}) {
            const Bytes unit = page + region + table + pixels + end;
            AVVBIDVBSubtitleParser parser;
            parser.Parse(unit);
            platform::Canvas canvas(720, 576);
            parser.Draw(canvas, Rect(0, 0, 720, 576));
            const Image image = canvas.TakeImage();

            platform::SubtitleBitmaps result;
            ASSERT_EQ(platform::OpenPictureSubtitleDecoder(codec)->Decode(platform::Packet(unit), result),
                      platform::DecodeResult::Done);
            for (int x = 0; x < width; ++x) {
                const Color color = image.GetPixel(x, 0);
                const uint8_t* burnt = &result.bitmaps.at(0).pixels.at(size_t(x) * 4);
                SCOPED_TRACE("code " + std::to_string(x + 1) + " of depth " + std::to_string(depth));
                EXPECT_NEAR(color.blue * color.alpha / 255, burnt[0], 3);
                EXPECT_NEAR(color.green * color.alpha / 255, burnt[1], 3);
                EXPECT_NEAR(color.red * color.alpha / 255, burnt[2], 3);
                EXPECT_NEAR(color.alpha, burnt[3], 3);
            }
        }
    }
}

TEST(SubtitleParsers, ManyLargePicturesAtOnceDontHoldTheMainThread) {
    constexpr int kWidth = 1920, kHeight = 1080;
    const auto segment = [](uint8_t type, const ByteWriter& body) {
        return ByteWriter().U8(type).BE16(uint32_t(body.GetSize())).Bytes(body.Get()).Take();
    };
    Bytes runs, line;
    for (int x = 0; x < kWidth; ++x) line.push_back(1 + x % 2);
    for (int y = 0; y < kHeight; ++y) runs = std::move(runs) + line + Bytes{0, 0};
    ByteWriter composition;
    composition.BE16(kWidth).BE16(kHeight).BE32(0).BE16(0).U8(1).BE32(0).BE32(0);
    Bytes object =
        segment(0x16, composition) + segment(0x14, ByteWriter().BE32(0x0001).BE24(0x808080).U8(255));
    ByteWriter part;
    part.BE32(0x80).BE24(uint32_t(runs.size() + 4)).BE16(kWidth).BE16(kHeight);
    for (size_t at = 0; at < runs.size(); at += 60'000, part = ByteWriter().BE32(0))
        object = std::move(object) + segment(0x15, part.Bytes(std::span(runs).subspan(
                                                       at, std::min<size_t>(60'000, runs.size() - at))));

    Overlay overlay(640, 360);
    KavelSubtitlesOverlay subtitles(overlay.window, overlay.clock);
    const auto measure = [&](int count) {
        for (int i = 0; i < count; ++i)
            subtitles.OnSubtitleUnit({.pts = 0, .type = VBIUnit::kBluRayGraphics, .payload = {0x80, 0, 0}});
        const int64_t start = platform::GetThreadProcessorMicroseconds();
        subtitles.SetTimes({});
        return platform::GetThreadProcessorMicroseconds() - start;
    };
    subtitles.OnSubtitleUnit({.pts = 0, .type = VBIUnit::kBluRayGraphics, .payload = object});
    measure(1);
    const int64_t one = measure(1);
    EXPECT_LT(measure(100), 30 * one);
}

TEST(ARIBText, CaptionsShowForFiveSecondsInTheirLanguage) {
    const auto group = [](uint8_t id, const Bytes& data) {
        return Bytes{0x80, 0xFF, 0xF0, uint8_t(id << 2), 0, 0, 0, uint8_t(data.size())} + data + Bytes(2);
    };
    const auto statement = [](const Bytes& body) {
        return Bytes{0, 0, 0, uint8_t(body.size() + 5), 0x1F, 0x20, 0, 0, uint8_t(body.size())} + body;
    };
    const auto management = [&](std::string_view language) {
        return group(0, Bytes{0, 1, 0} + ToBytes(language) + Bytes(4));
    };
    Overlay overlay(1200, 720);
    KavelSubtitlesOverlay subtitles(overlay.window, overlay.clock);
    subtitles.SetEnabled(true);
    overlay.decoder.SetSubtitleClient(&subtitles);
    const auto measureAt = [&](int64_t time) {
        ServeCalls();
        subtitles.SetTimes(overlay.times = {time, time});
        return overlay.Measure();
    };
    const auto isYellow = [](Color color) { return color.red > 200 && color.blue < 50; };
    const Bytes kanji = {0x83, 0xC6, 0xFC, 0xCB, 0xDC, 0xB8, 0xEC};
    overlay.Push(kFeedARIBCaptions, group(1, statement(kanji)), 1000);
    overlay.Push(kFeedARIBCaptions, management("por"), 400'000);
    EXPECT_TRUE(measureAt(999).IsEmpty());
    EXPECT_THAT(measureAt(1000), IsNearRect(Rect{100, 620, 1000, 60}, 0));
    EXPECT_THAT(overlay.Measure(isYellow), IsNearRect(Rect{543, 632, 114, 36}, 5));
    EXPECT_FALSE(measureAt(450'999).IsEmpty());
    EXPECT_TRUE(measureAt(451'000).IsEmpty());

    overlay.Push(kFeedARIBCaptions, group(0x21, statement(kanji + Bytes{0x0D, 'b'})), 500'000);
    EXPECT_THAT(measureAt(500'000), IsNearRect(Rect{100, 560, 1000, 120}, 0));
    EXPECT_GT(overlay.Measure(isYellow).width, 140);  // six Latin letters now
    overlay.decoder.Reset();
    EXPECT_TRUE(overlay.Measure().IsEmpty());

    // Units on their way to a client that has gone
    auto gone = std::make_unique<Recorder>();
    overlay.decoder.SetSubtitleClient(gone.get());
    overlay.Push(kFeedARIBCaptions, group(1, statement(kanji)), 500'000);
    gone.reset();
    EXPECT_TRUE(measureAt(500'000).IsEmpty());
}

}  // namespace
