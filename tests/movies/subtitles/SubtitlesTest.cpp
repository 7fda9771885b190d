#include "core/BitStream.h"
#include "core/ByteWriter.h"
#include "import/SourceOpening.h"
#include "media/mp4/SampleDescription.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "movies/TrackKinds.h"
#include "movies/decode/FrameReader.h"
#include "movies/subtitles/Subtitles.h"
#include "platform/base/MainLoop.h"
#include "platform/graphics/Canvas.h"
#include "support/Tools.h"

#include <gmock/gmock.h>

#include <bit>
#include <random>

namespace {

struct Shown {
    double start, end;  // seconds
    std::shared_ptr<const SubtitleContent> content;
};

std::unique_ptr<FrameReader> OpenSubtitles(const std::string& path,
                                           const std::vector<ReaderTimeRange>& cuts) {
    ReaderOptions options;
    options.audio = -1;
    options.cuts = cuts;
    const TFSSpec location(path.c_str());
    if (path.ends_with(".mpg") || path.ends_with(".ts")) {
        options.subtitle = AnalyzeMPEGStreams(location).info.subtitles.at(0).streamID;
        return FrameReader::Open(MPEGSource{.location = location, .ranges = {}, .openFile = {}}, options);
    }
    std::unique_ptr<Movie> movie;
    if (OpenMovieFromSource(location, movie)) return nullptr;
    for (size_t i = 0; i < movie->GetTrackCount(); i++) {
        if (IsSubtitleTrack(movie->GetTrack(i), {})) options.subtitle = int32_t(movie->GetTrack(i).GetID());
    }
    return options.subtitle ? FrameReader::Open(*movie, options) : nullptr;
}

/// What is shown from when to when; a subtitle ends with the next one at the latest.
std::vector<Shown> ReadSubtitles(const std::string& path, const std::vector<ReaderTimeRange>& cuts = {}) {
    std::vector<Shown> shown;
    const auto reader = OpenSubtitles(path, cuts);
    if (!reader) return shown;
    int64_t pictureTime = 0;
    while (std::optional<ReaderItem> item = reader->Read()) {
        if (item->kind == ReaderItem::Kind::kPicture) pictureTime = item->time;
        if (item->kind != ReaderItem::Kind::kSubtitle) continue;
        EXPECT_LE(pictureTime, item->time + kReaderTimeScale / 10) << "it comes too late to be shown or go";
        const double start = double(item->time) / kReaderTimeScale;
        if (!shown.empty() && shown.back().end > start) shown.back().end = start;
        if (item->subtitle)
            shown.push_back({start, start + double(item->duration) / kReaderTimeScale, item->subtitle});
    }
    std::erase_if(shown, [](const Shown& subtitle) { return subtitle.end <= subtitle.start; });
    return shown;
}

constexpr platform::Color kWhite = {255, 255, 255}, kRed = {255, 0, 0};

struct Box {
    int left = INT32_MAX, top = INT32_MAX, right = 0, bottom = 0;
    int count = 0;
};
/// Around all pixels that are at least half visible, and near the color when one is given.
Box FindPixels(const std::vector<SubtitlePicture>& pictures, std::optional<platform::Color> color = {}) {
    Box box;
    for (const SubtitlePicture& picture : pictures) {
        for (int y = 0; y < picture.image.GetHeight(); y++) {
            for (int x = 0; x < picture.image.GetWidth(); x++) {
                const uint8_t* pixel = picture.image.GetRow(y) + 4 * x;
                if (pixel[3] < 128) continue;
                if (color &&
                    (std::abs(pixel[0] - color->blue) > 24 || std::abs(pixel[1] - color->green) > 24 ||
                     std::abs(pixel[2] - color->red) > 24)) {
                    continue;
                }
                box.left = std::min(box.left, picture.x + x);
                box.top = std::min(box.top, picture.y + y);
                box.right = std::max(box.right, picture.x + x + 1);
                box.bottom = std::max(box.bottom, picture.y + y + 1);
                box.count++;
            }
        }
    }
    return box;
}

}  // namespace

// A white box of 120 x 40 at 100, 400, put into a DVD's stream by spumux, and from there into other
// containers by ffmpeg and mkvmerge.
TEST(Subtitles, PicturesStandWhereAndWhenTheyShould) {
    ScratchFolder folder;
    RunFFmpeg(
        "-f lavfi -i color=black:size=160x60,drawbox=20:10:120:40:white:fill "
        "-frames:v 1 -pix_fmt rgb24 " +
        (folder / "box.png"));
    RunFFmpeg("-f lavfi -i testsrc2=size=720x576:rate=25:duration=10 -target pal-dvd " +
              (folder / "plain.mpg"));
    const std::string list =
        "<subpictures format=\"PAL\"><stream>"
        "<spu start=\"00:00:00.40\" end=\"00:00:03.40\" image=\"box.png\" transparent=\"000000\" "
        "xoffset=\"80\" yoffset=\"390\"/>"
        "<spu start=\"00:00:05.40\" end=\"00:00:09.40\" image=\"box.png\" transparent=\"000000\" />"
        "</stream></subpictures>";
    WriteWholeFile(folder / "list.xml", {list.begin(), list.end()});
    RunCommand("cd " + Quoted(folder.GetPath()) + " && spumux -m dvd list.xml < plain.mpg > box.mpg");
    const std::string source = "-fflags +genpts -probesize 50M -analyzeduration 50M -i " +
                               (folder / "box.mpg") + " -map 0:v -map 0:s ";
    RunFFmpeg(source + "-c copy " + (folder / "box.mkv"));  // doesn't say how long they last
    RunFFmpeg(source + "-c copy " + (folder / "box.mp4"));
    RunFFmpeg(source + "-c copy -movflags frag_keyframe+delay_moov " + (folder / "fragments.mp4"));
    RunFFmpeg(source + "-c:v mpeg4 -c:s xsub " + (folder / "box.avi"));
    RunFFmpeg(source + "-c:v copy -c:s dvbsub " + (folder / "box.ts"));
    RunFFmpeg(source + "-c:v copy -c:s dvbsub " + (folder / "dvb.mkv"));
    RunFFmpeg("-i " + (folder / "box.ts") + " -map 0 -c copy " +
              (folder / "copied.mkv"));  // each stays until the next
    // Television in HD may not say that its subtitles are for 720 x 576.
    RunFFmpeg("-i " + (folder / "box.ts") + " -map 0 -s 1920x1080 -c:v mpeg2video -c:s copy " +
              (folder / "hd.ts"));
    const std::vector<uint8_t> stream = ReadWholeFile(folder / "hd.ts");
    std::string bytes(stream.begin(), stream.end());
    for (size_t at; (at = bytes.find(std::string("\x0F\x14\0\1\0\5", 6))) != std::string::npos;)
        bytes[at + 1] = '\x90';  // private data in place of a display definition
    WriteWholeFile(folder / "hd.ts", {bytes.begin(), bytes.end()});
    RunFFmpeg("-i " + (folder / "hd.ts") + " -map 0 -c copy " + (folder / "hd.mkv"));
    // Nor that they are for HD: the same ones 1024 pixels further to the right.
    constexpr std::string_view kPageWithRegion("\x0F\x10\0\1\0\x08", 6);
    for (size_t at = 0; (at = bytes.find(kPageWithRegion, at)) != std::string::npos; at += 14)
        bytes[at + 10] = 4;
    WriteWholeFile(folder / "right.ts", {bytes.begin(), bytes.end()});
    const std::vector<Shown> right = ReadSubtitles(folder / "right.ts");
    ASSERT_EQ(right.size(), 2u);
    EXPECT_NEAR(FindPixels(right[0].content->Draw(1920, 1080)).left, 1124, 2);
    RunCommand("mkvmerge -q --compression 1:zlib -o " + (folder / "packed.mkv") + " " + (folder / "box.mkv"));
    RunCommand("mkvextract " + Quoted(folder / "box.mkv") + " tracks 1:" + Quoted(folder / "pair.idx"));
    RunFFmpeg("-i " + (folder / "box.mkv") + " -map 0:v -c copy " + (folder / "pair.mp4"));

    for (const char* name : {"box.mpg", "box.mkv", "packed.mkv", "box.mp4", "fragments.mp4", "box.avi",
                             "box.ts", "dvb.mkv", "copied.mkv", "hd.ts", "hd.mkv", "pair.mp4"}) {
        SCOPED_TRACE(name);
        const std::vector<Shown> shown = ReadSubtitles(folder / name);
        ASSERT_EQ(shown.size(), 2u);
        EXPECT_NEAR(shown[0].start, 0.4, 0.1);
        EXPECT_NEAR(shown[0].end, 3.4, 0.1);
        EXPECT_NEAR(shown[1].start, 5.4, 0.1);
        EXPECT_NEAR(shown[1].end, 9.4, 0.1);
        // At half the size everything lies at half the distance.
        for (int scale : {1, 2}) {
            const Box box = FindPixels(shown[0].content->Draw(720 / scale, 576 / scale));
            EXPECT_NEAR(box.left, 100 / scale, 2);
            EXPECT_NEAR(box.top, 400 / scale, 2);
            EXPECT_NEAR(box.right, 220 / scale, 2);
            EXPECT_NEAR(box.bottom, 440 / scale, 2);
        }
        // Without 2.4 to 7.4 s: the second one began long before.
        const std::vector<Shown> left =
            ReadSubtitles(folder / name, {{kReaderTimeScale * 12 / 5, kReaderTimeScale * 37 / 5}});
        ASSERT_EQ(left.size(), 2u);
        EXPECT_NEAR(left[0].end, 2.4, 0.1);
        EXPECT_NEAR(left[1].start, 2.4, 0.1);
        EXPECT_NEAR(left[1].end, 4.4, 0.1);
    }

    // ".sub" files keep subpictures in the packs of a program stream.
    const std::vector<uint8_t> header = ReadWholeFile(folder / "pair.idx"),
                               packs = ReadWholeFile(folder / "pair.sub");
    auto description = MakeImageDescription({.codec = FourCC("SPU "), .width = 720, .height = 576});
    AddImageDescriptionAtom(description, FourCC(".IDX"), header);
    const auto decoder =
        SubtitleDecoder::Create(FourCC("vide"), description, {720, 576, 0, 0, 720, 576}, 1000);
    ASSERT_TRUE(decoder);
    const size_t packet = 14 + (packs[13] & 7), end = packet + 6 + GetBE16(&packs[packet + 4]);
    ASSERT_LT(end, 2048u);
    for (const size_t size : {packs.size(), end}) {
        SCOPED_TRACE(size);
        const auto events = decoder->Decode(platform::Packet(std::span(packs).first(size)));
        ASSERT_TRUE(events.size() == 1 && events[0].content);
        EXPECT_EQ(FindPixels(events[0].content->Draw(720, 576)).left, 100);
    }
}

TEST(Subtitles, TextIsDrawnAtTheBottomInItsStyle) {
    platform::EnsureApplication();
    ScratchFolder folder;
    const std::string text =
        "1\n00:00:00,400 --> 00:00:01,000\n<b>Bär</b>\n\n2\n00:00:01,200 --> 00:00:01,600\nplain\n";
    WriteWholeFile(folder / "text.srt", {text.begin(), text.end()});
    for (const char* film : {"film.mp4", "film.mov"})
        RunFFmpeg("-f lavfi -i color=black:size=640x480:rate=25:duration=2 -i " + (folder / "text.srt") +
                  " -c:v mpeg4 -c:s mov_text " + (folder / film));
    std::filesystem::remove(folder / "text.srt");

    const std::vector<Shown> shown = ReadSubtitles(folder / "film.mp4");
    ASSERT_EQ(shown.size(), 2u);
    EXPECT_NEAR(shown[0].start, 0.4, 0.001);
    EXPECT_NEAR(shown[0].end, 1.0, 0.001);
    EXPECT_NEAR(shown[1].start, 1.2, 0.001);

    const std::vector<Shown> misnamed = ReadSubtitles(folder / "film.mov");
    ASSERT_EQ(misnamed.size(), 2u);
    EXPECT_EQ(FindPixels(misnamed[0].content->Draw(640, 480), kWhite).count,
              FindPixels(shown[0].content->Draw(640, 480), kWhite).count);

    const Box letters = FindPixels(shown[0].content->Draw(640, 480), kWhite);
    EXPECT_GT(letters.count, 50);
    EXPECT_NEAR((letters.left + letters.right) / 2, 320, 10) << "centred";
    EXPECT_GT(letters.top, 360);
    EXPECT_LE(letters.bottom, 480);
    EXPECT_EQ(FindPixels(shown[0].content->Draw(640, 480), kRed).count, 0);
    // Twice the size has letters twice as high, not blown up ones.
    const Box large = FindPixels(shown[0].content->Draw(1280, 960), kWhite);
    EXPECT_NEAR(large.bottom - large.top, 2 * (letters.bottom - letters.top), 4);
}

TEST(Subtitles, TextWhoseSizeWasMeantForASmallPictureCanBeRead) {
    platform::EnsureApplication();
    const auto measure = [](int width, int height, int size, int movieWidth = 1920, int movieHeight = 1080) {
        const auto decoder =
            SubtitleDecoder::Create(FourCC("sbtl"), MakeTimedTextDescription(width, height, size),
                                    {movieWidth, movieHeight, 0, 0, width, height}, 1000);
        const auto events = decoder->Decode(platform::Packet(ByteWriter().BE16(1).Text("H").Get()));
        const Box letter = FindPixels(events.at(0).content->Draw(movieWidth, movieHeight), kWhite);
        return letter.bottom - letter.top;
    };
    EXPECT_GT(measure(1920, 1080, 16), 24);
    EXPECT_EQ(measure(0, 0, 16), measure(1600, 180, 60)) << "ffmpeg's, as large as that of a subtitle file";
    EXPECT_LT(measure(0, 0, 16, 1080, 1920), 60) << "upright pictures have less room in a line";
}

TEST(Subtitles, DarkTextHasALightEdge) {
    platform::EnsureApplication();
    const auto decoder = SubtitleDecoder::Create(FourCC("sbtl"), MakeTimedTextDescription(640, 480, 40),
                                                 {640, 480, 0, 0, 640, 480}, 1000);
    for (const auto& [color, isDark] :
         {std::pair(0x000000FFu, true), {0x000080FFu, true}, {0x0000FFFFu, false}, {0x008000FFu, false}}) {
        ByteWriter sample;
        sample.BE16(1).Text("H").BE32(22).BE32(FourCC("styl")).BE16(1);
        sample.BE16(0).BE16(1).BE16(1).U8(0).U8(40).BE32(color);
        const auto events = decoder->Decode(platform::Packet(sample.Get()));
        EXPECT_EQ(FindPixels(events.at(0).content->Draw(640, 480), kWhite).count > 100, isDark) << color;
    }
}

// No free tool writes Blu-ray subtitles: one display set, built after the format, then one that clears the
// screen.
TEST(Subtitles, BlurayPicturesAppearAndGo) {
    const auto segment = [](ByteWriter& out, uint8_t type, const ByteWriter& body) {
        out.U8(type).BE16(uint32_t(body.GetSize())).Bytes(body.Get());
    };
    const auto composition = [](int objects) {
        ByteWriter body;
        body.BE16(1920).BE16(1080).U8(0x10).BE16(1).U8(0x80).U8(0).U8(0).U8(uint32_t(objects));
        if (objects) body.BE16(0).U8(0).U8(0).BE16(600).BE16(900);
        return body;
    };
    ByteWriter shown, cleared, line;
    segment(shown, 0x16, composition(1));
    segment(shown, 0x17, ByteWriter().U8(1).U8(0).BE16(600).BE16(900).BE16(64).BE16(2));
    segment(shown, 0x14, ByteWriter().U8(0).U8(0).U8(1).U8(235).U8(128).U8(128).U8(255));
    for (int i = 0; i < 2; i++)
        line.U8(0).U8(0x80 | 0x3F).U8(1).U8(0).U8(0x81).U8(1).U8(0).U8(0);  // 63 + 1 pixels
    ByteWriter object;
    object.BE16(0).U8(0).U8(0xC0).BE24(uint32_t(line.GetSize() + 4)).BE16(64).BE16(2).Bytes(line.Get());
    segment(shown, 0x15, object);
    segment(shown, 0x80, {});
    segment(cleared, 0x16, composition(0));
    segment(cleared, 0x80, {});

    const auto decoder = SubtitleDecoder::CreateForStream(FourCC("bdpg"), {}, 1920, 1080, 90000);
    ASSERT_TRUE(decoder);
    platform::Packet packet(shown.Get());
    packet.pts = 90000;
    auto events = decoder->Decode(packet);
    ASSERT_TRUE(events.size() == 1 && events[0].content);
    EXPECT_EQ(events[0].start, 90000);
    EXPECT_EQ(events[0].end, INT64_MAX) << "until something else comes";
    const Box box = FindPixels(events[0].content->Draw(1920, 1080), kWhite);
    EXPECT_EQ(box.left, 600);
    EXPECT_EQ(box.top, 900);
    EXPECT_EQ(box.count, 128);
    // Films whose black bars were cut off: the box keeps its shape and its distance from the middle.
    for (const auto& [width, height, left, right] :
         {std::array{1920, 800, 693, 741}, {1440, 1080, 360, 424}, {600, 1080, 0, 53}}) {
        const Box cut = FindPixels(events[0].content->Draw(width, height), kWhite);
        EXPECT_EQ(std::pair(cut.left, cut.right), std::pair(left, right)) << width << " x " << height;
    }

    packet = platform::Packet(cleared.Get());
    packet.pts = 180000;
    events = decoder->Decode(packet);
    ASSERT_EQ(events.size(), 1u);
    EXPECT_FALSE(events[0].content);

    // In Matroska, too, only the second set ends the first.
    const ScratchFolder folder;
    ByteWriter file;
    for (const auto& [set, seconds] : {std::pair(&shown, 1u), {&cleared, 6u}}) {
        for (std::span<const uint8_t> rest = set->Get(); !rest.empty();) {
            const size_t size = 3u + GetBE16(&rest[1]);
            file.Text("PG").BE32(seconds * 90000).BE32(0).Bytes(rest.first(size));
            rest = rest.subspan(size);
        }
    }
    WriteWholeFile(folder / "sets.sup", {file.Get().begin(), file.Get().end()});
    RunCommand("mkvmerge -q -o " + Quoted(folder / "film.mkv") + " " +
               Quoted(MakeClip(folder / "a.mp4", "-an", 7)) + " " + Quoted(folder / "sets.sup"));
    const std::vector<Shown> times = ReadSubtitles(folder / "film.mkv");
    ASSERT_EQ(times.size(), 1u);
    EXPECT_NEAR(times[0].end, 6, 0.001);
}

// A pop-on caption: loaded, shown with the second sample, erased with the third.
TEST(Subtitles, CaptionsBecomeText) {
    platform::EnsureApplication();
    const auto caption = [](std::vector<uint8_t> pairs, int64_t seconds) {
        for (uint8_t& byte : pairs) byte |= uint8_t(std::popcount(byte) % 2 ? 0 : 0x80);  // odd parity
        ByteWriter sample;
        if (seconds != 2) {
            AppendAtom(sample, FourCC("cdat"), pairs);
        } else {  // as 'c708' tracks hold them: in a caption distribution packet
            ByteWriter data;
            data.BE16(0x9669).U8(19).U8(0x4F).U8(0x43).BE16(0).U8(0x72).U8(0xE2);
            data.U8(0xFC).U8(pairs[0]).U8(pairs[1]).U8(0xFC).U8(pairs[2]).U8(pairs[3]).U8(0x74).Zeros(3);
            AppendAtom(sample, FourCC("ccdp"), data.Get());
        }
        platform::Packet packet(sample.Get());
        packet.pts = seconds * 1000;
        packet.duration = 1000;
        return packet;
    };
    ByteWriter description;
    description.Host(uint32_t(16)).Host(FourCC("c608")).Zeros(6).Host(uint16_t(1));
    const auto decoder =
        SubtitleDecoder::Create(FourCC("clcp"), description.Get(), {640, 480, 0, 0, 640, 480}, 1000);
    ASSERT_TRUE(decoder);
    std::vector<SubtitleEvent> events;
    for (const platform::Packet& sample :
         {caption({0x14, 0x20, 0x14, 0x20, 0x14, 0x70, 0x14, 0x70, 'H', 'i'}, 1),
          caption({0x14, 0x2F, 0x14, 0x2F}, 2), caption({0x14, 0x2C, 0x14, 0x2C}, 4)}) {
        std::ranges::copy(decoder->Decode(sample), std::back_inserter(events));
    }
    ASSERT_FALSE(events.empty());
    EXPECT_EQ(events[0].start, 2000);
    ASSERT_TRUE(events[0].content);
    EXPECT_GT(FindPixels(events[0].content->Draw(640, 480), kWhite).count, 30);
    EXPECT_EQ(events[0].end, INT64_MAX) << "told as soon as it is shown";
    EXPECT_EQ(events.back().start, 4000);
    EXPECT_FALSE(events.back().content);
}

// Writers of 'styl' records count a character of four bytes as four.
TEST(Subtitles, StylesCountCharactersAsTheirWritersDo) {
    platform::EnsureApplication();
    const SubtitleDecoder::Placement placement = {640, 480, 0, 0, 640, 480};
    const auto decoder =
        SubtitleDecoder::Create(FourCC("sbtl"), MakeTimedTextDescription(640, 480, 40), placement, 1000);
    ASSERT_TRUE(decoder);
    const auto countRed = [&](uint16_t first, uint16_t end) {
        ByteWriter sample;
        const std::string text = "\xF0\x9F\x98\x80\xC3\xA4I";  // an emoji, an umlaut, a letter
        sample.BE16(uint32_t(text.size())).Text(text).BE32(22).BE32(FourCC("styl")).BE16(1);
        sample.BE16(first).BE16(end).BE16(1).U8(0).U8(40).BE32(0xFF0000FF);
        const auto events = decoder->Decode(platform::Packet(sample.Get()));
        return FindPixels(events.at(0).content->Draw(640, 480), kRed).count;
    };
    EXPECT_GT(countRed(5, 6), 40) << "the letter";
    EXPECT_GT(countRed(4, 5), countRed(5, 6)) << "the umlaut";
    EXPECT_EQ(countRed(6, 7), 0);
}

TEST(Subtitles, DamagedSamplesShowNothingWorse) {
    platform::EnsureApplication();
    std::mt19937 random(3);
    const SubtitleDecoder::Placement placement = {640, 480, 0, 0, 640, 480};
    const auto randomBytes = [&](size_t most) {
        std::vector<uint8_t> bytes(random() % most);
        for (uint8_t& byte : bytes) byte = uint8_t(random() % 4 ? random() : 0);
        return bytes;
    };
    for (const char* code : {"SPU ", "XSUB", "bdpg", "dvbs", "png ", "tx3g", "text", "c608"}) {
        const OSType format =
            FourCC("\0\0\0\0") | OSType(code[0]) << 24 | code[1] << 16 | code[2] << 8 | code[3];
        const bool isText = format == FourCC("tx3g") || format == FourCC("text");
        std::vector<uint8_t> description =
            isText ? MakeTimedTextDescription(500, 80, 24)
                   : MakeImageDescription({.codec = format, .width = 64, .height = 64});
        if (isText) SetDescriptionFormat(description, format);
        const OSType media = isText                     ? FourCC("sbtl")
                             : format == FourCC("c608") ? FourCC("clcp")
                                                        : FourCC("vide");
        const auto decoder = SubtitleDecoder::Create(media, description, placement, 90000);
        ASSERT_TRUE(decoder) << code;
        for (int round = 0; round < 80; round++) {
            platform::Packet sample(randomBytes(400));
            sample.pts = round * 100;
            sample.duration = 100;
            if (sample.Size() > 8 && round % 2) {  // a plausible length in front
                sample.WritableData()[0] = 0;
                sample.WritableData()[1] = uint8_t(sample.Size() - 2);
            }
            for (const SubtitleEvent& event : decoder->Decode(sample)) {
                if (event.content) event.content->Draw(320, 240);
            }
        }
    }
}

// Films and files beside them have blocks of codes in plain text, too.
TEST(Subtitles, OverrideBlocksAreNoText) {
    platform::EnsureApplication();
    const auto decoder = SubtitleDecoder::Create(FourCC("sbtl"), MakeTimedTextDescription(640, 480, 40),
                                                 {640, 480, 0, 0, 640, 480}, 1000);
    const auto decode = [&](const std::string& text, uint16_t italicStart, uint16_t italicEnd) {
        ByteWriter sample;
        sample.BE16(uint32_t(text.size())).Text(text).BE32(22).BE32(FourCC("styl")).BE16(1);
        sample.BE16(italicStart).BE16(italicEnd).BE16(1).U8(2).U8(40).BE32(0xFFFFFFFF);
        return decoder->Decode(platform::Packet(sample.Get())).at(0).content;
    };
    const auto draw = [&](const std::string& text, uint16_t italicStart, uint16_t italicEnd) {
        std::vector<std::vector<uint8_t>> rows;
        for (const SubtitlePicture& picture : decode(text, italicStart, italicEnd)->Draw(640, 480)) {
            for (int y = 0; y < picture.image.GetHeight(); ++y) {
                const uint8_t* const row = picture.image.GetRow(y);
                rows.emplace_back(row, row + 4 * picture.image.GetWidth());
            }
        }
        return rows;
    };
    draw("One two", 4, 7);  // a font's first letters come out a little different
    EXPECT_TRUE(draw("{\\an8}One {\\i1}two{\\i0} {x", 0, 0) == draw("One two {x", 4, 7));
    EXPECT_TRUE(draw("{\\pos(1,2)}One two", 15, 18) == draw("One two", 4, 7)) << "styles count the codes";
    EXPECT_FALSE(decode("{\\an8} ", 0, 0));
    // The Hebrew letter is higher than all others. Many files have the full stops in front of it.
    struct Case {
        const char* text;
        bool isLetterOnRight;
    };
    for (const Case& c : {Case{"ל.......", true},
                          {".......ל", true},
                          {".......ל.", false},
                          {".ל.......", false},
                          {"x לל.......", true},
                          {"ל xxx xxx", true},
                          {"xxx ל xxx xxx xxx", false}}) {
        const auto isVisible = [](uint8_t byte) { return byte > 200; };
        const auto rows = draw(c.text, 0, 0);
        const auto top =
            std::ranges::find_if(rows, [&](const auto& row) { return std::ranges::any_of(row, isVisible); });
        ASSERT_NE(top, rows.end());
        const long place = std::ranges::find_if(*top, isVisible) - top->begin();
        EXPECT_EQ(place > long(top->size() / 2), c.isLetterOnRight) << c.text;
    }
}
