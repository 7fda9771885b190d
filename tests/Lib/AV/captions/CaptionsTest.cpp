/*
 * Writes closed captions as an encoder would and checks what becomes of them on three levels.
 * Whole clips are played and each change on the screen is compared with what ffmpeg reads from the
 * same stream. Short scripts and raw user data go directly to the decoder for codes, damage,
 * export and extended data. The last tests drive a real overlay window with a clock set by hand
 * and measure what it draws. Script supplies the byte pairs for nearly all of them, one pair per
 * field and frame.
 */
#include "Lib/AV/captions/Overlay.h"
#include "Lib/AV/captions/overlay/AVCCOverlayController.h"
#include "media/bitstream/ClosedCaptions.h"
#include "platform/ui/Event.h"
#include "support/PlayerRig.h"
#include "support/SoundServer.h"

#include <regex>

using namespace std::literals;
using testing::ElementsAre;

namespace {

// One frame at 30000/1001 per second, in ticks of 1/90000 second.
constexpr int64_t kFrame = 3003;

/// The byte pairs of one field, written as an encoder does.
class Script {
public:
    explicit Script(int32_t channel = kCC1) : channel_(channel) {}

    // Control codes go out twice by default, as is usual on the air, and a decoder must act on
    // them once. Bit 3 of the first byte selects the second channel of a field, so 0x14 becomes
    // 0x1C for CC2.
    Script& Control(uint8_t first, uint8_t second, int times = 2) {
        for (; times > 0; --times) Pair(channel_ == kCC2 || channel_ == kCC4 ? first | 8 : first, second);
        return *this;
    }
    // Mode codes start with 0x15 in the second field, where CC3 and CC4 live. Row codes keep 0x14
    // in both fields and therefore go through Control directly.
    Script& Code(CaptionCode code, int times = 2) {
        return Control(channel_ >= kCC3 ? 0x15 : 0x14, uint8_t(code), times);
    }
    Script& Row14() { return Control(0x14, 0x40); }
    Script& Row15() { return Control(0x14, 0x60); }
    Script& Text(std::string_view text) {
        // Text of odd length is filled up with a zero, so each call begins on a new pair.
        for (size_t i = 0; i < text.size(); i += 2) Pair(text[i], i + 1 < text.size() ? text[i + 1] : 0);
        return *this;
    }
    Script& Pair(uint8_t first, uint8_t second) {
        // Gives each byte odd parity in its top bit: 'a' (0x61) has three bits set and stays, 'c'
        // (0x63) has four and becomes 0xE3. The input must be seven-bit.
        for (const uint8_t byte : {first, second})
            bytes.push_back(std::popcount(byte) % 2 ? byte : byte | 0x80);
        return *this;
    }
    Bytes GetPair(size_t frame) const {
        // Past the end of the script comes the filler pair, two zeros with parity, so clips can be
        // longer than their captions.
        return 2 * frame < bytes.size() ? Bytes{bytes[2 * frame], bytes[2 * frame + 1]} : Bytes{0x80, 0x80};
    }

    Bytes bytes;

private:
    int32_t channel_;
};

Bytes MakeUserData(const Bytes& field1, const Bytes& field2 = {0x80, 0x80}) {
    // Each pair stands behind a byte that names its field, 0xFC for the first and 0xFD for the
    // second. Both are always present.
    return ToBytes("GA94\x03\x42\xFF\xFC") + field1 + Bytes{0xFD} + field2 + Bytes{0xFF};
}

// Takes 51 pairs, which fit into the clip's 66 frames. The two versions of the text have the same
// length, so all channels change at the same frames.
Script WriteShow(int32_t channel) {
    Script script(channel);
    script.Code(kResumeCaptionLoading)
        .Row14()
        .Text(channel >= kCC3 ? "Ma~ana" : "Pop on")
        .Row15()
        .Text("twoE");
    // The accented letter replaces the "E" sent before it as a fallback, while the fraction is
    // simply added. Fifteen pairs come before the end-of-caption code, so the caption appears at
    // frame 15.
    script.Control(0x12, 0x21).Control(0x11, 0x32).Code(kEndOfCaption).Pair(0, 0).Code(kEraseDisplayedMemory);
    script.Code(kRollUp2)
        .Row15()
        .Text("First")
        .Code(kCarriageReturn)
        .Text("Second")
        .Code(kCarriageReturn)
        .Text("Third");
    script.Code(kEraseDisplayedMemory)
        .Code(kResumeDirectCaptioning)
        .Control(0x11, 0x52)
        .Text("Paint")
        .Row15()
        .Text("on");
    return script.Code(kEraseDisplayedMemory);
}

std::string GetText(const CaptionScreen& original) {
    // Works on a copy, so finishing a roll that is under way doesn't disturb the caller's screen.
    CaptionScreen screen = original;
    while (screen.IsRollingUp()) screen.StepRollUp();
    std::u16string text;
    for (const CaptionRun& run : screen.GetRuns()) {
        if (!text.empty()) text += '\n';
        // Cells without a character hold a value below the space and are written as spaces.
        for (const CaptionCell& cell : run.cells) text += std::max(cell.character, u' ');
    }
    return TCFString(text).GetUTF8CString();
}

/// What is on the screen from which frame on.
using Changes = std::map<int64_t, std::string>;

Changes WithoutRepeats(const Changes& all) {
    Changes changes;
    // The state before the first entry counts as empty, so a leading blank is dropped too. Frames
    // 3 "a", 4 "a", 5 "" become 3 "a", 5 "".
    for (const auto& [frame, text] : all)
        if (text != (changes.empty() ? "" : changes.rbegin()->second)) changes[frame] = text;
    return changes;
}

class Captions : public testing::Test {
protected:
    /// ffmpeg carries the captions of an intra-coded stream over into one with B pictures.
    std::string MakeClip(const std::string& name, const std::string& coding, const Script& field1,
                         const Script& field2) {
        // With a group length of 1 there are only intra pictures, so coded order equals display
        // order and the counter below is the frame number.
        RunFFmpeg("-f lavfi -i testsrc2=s=160x128:r=30000/1001 -frames 66 -g 1 -c mpeg2video " +
                  folder / "plain.m2v");
        const Bytes plain = ReadWholeFile(folder / "plain.m2v"), firstSlice = {0, 0, 1, 1};
        Bytes stream;
        size_t frame = 0;
        for (auto place = plain.begin(); place != plain.end(); ++frame) {
            // The search starts one byte further on, or it would find the slice it already stands
            // at. User data has to lie between the picture's headers and its first slice, which is
            // where each piece ends.
            const auto slice = std::search(place + 1, plain.end(), firstSlice.begin(), firstSlice.end());
            stream = stream + Bytes(place, slice);
            if (slice != plain.end())
                stream = stream + Bytes{0, 0, 1, 0xB2} +
                         MakeUserData(field1.GetPair(frame), field2.GetPair(frame));
            place = slice;
        }
        WriteWholeFile(folder / "captioned.m2v", stream);
        // The second encoding reorders pictures around B pictures, so a player must put the
        // captions back into display order.
        RunFFmpeg("-i " + folder / "captioned.m2v " + coding + " -bf 2 -g 15 -a53cc 1 " + folder / name);
        return folder / name;
    }

    struct Cue {
        int64_t start, end;  // frames
        std::string text;
    };
    static std::vector<Cue> ReadCues(const std::string& path, const std::string& options) {
        const std::string events = RunCommand("ffmpeg -v error " + options + " -f lavfi -i 'movie=" + path +
                                              "[out0+subcc]' -map 0:s -f ass -");
        // Takes the seconds of start and end, skips six fields and keeps the text. Only cues that
        // start within the first minute match, which is enough for clips this short.
        const std::regex event(R"(Dialogue: 0,0:00:([\d.]+),[^,]*:([^,:]*),(?:[^,]*,){6}(.*))"),
            markup(R"(\{[^}]*\}|\\h)");
        const auto toFrame = [](const std::string& seconds) {
            // ASS times have only hundredths of a second, so rounding is needed: frame 15 is
            // written as 0.50, which gives 14.985 and becomes 15 again.
            return std::lround(std::stod(seconds) * kTicksPerSecond / kFrame);
        };
        std::vector<Cue> cues;
        for (std::sregex_iterator match(events.begin(), events.end(), event), end; match != end; ++match)
            cues.push_back({toFrame(match->str(1)), toFrame(match->str(2)),
                            std::regex_replace(std::regex_replace(match->str(3), markup, ""),
                                               std::regex(R"(\\N)"), "\n")});
        return cues;
    }

    /// Only its real-time mode tells when each letter appears, and only the other when a whole caption does.
    static Changes AskFFmpeg(const std::string& path, const std::string& field) {
        // The ordinary mode supplies the start and end of the pop-on caption and the moment of the
        // last erasure.
        const std::vector<Cue> whole = ReadCues(path, "-data_field " + field);
        const Cue& popOn = whole.at(0);
        Changes changes = {{popOn.start, popOn.text}, {popOn.end, ""}, {whole.back().end, ""}};
        // Cues up to the end of the pop-on caption are skipped, since this mode is not the one
        // trusted for when a whole caption appears.
        for (const Cue& cue : ReadCues(path, "-real_time 1 -real_time_latency_msec 0 -data_field " + field))
            if (cue.start > popOn.end) changes[cue.start] = cue.text;
        return WithoutRepeats(changes);
    }

    static Changes Play(const IndexedClip& clip, int32_t channel) {
        PlayerRig player(clip);
        player->GetPublicInterface().GetVBIInterface().SelectCaptionChannel(channel);
        CaptionScreen screen;
        Changes changes;
        // Declared after the screen and the map it writes to, so it goes away before them.
        const NotificationObserver observer(
            kClosedCaptionNotification, [&](const Notification& notification) {
                const tClosedCaptionEventData event = ReadCCEvent(notification).value();
                // Events of other channels are applied as well but never recorded, so any that
                // wrongly changed the screen would show up in the next entry.
                screen.Apply(event);
                // ffmpeg tells of a row that has rolled off with the next letter.
                if (event.channel == channel && event.code != kCarriageReturn)
                    changes[event.time / kFrame] = GetText(screen);
            });
        player.Seek(0);
        player->SetRate(3);
        player.PlayToEnd();
        // Lets calls that are still waiting run before the map is read.
        ServeCalls();
        return WithoutRepeats(changes);
    }

    ScratchFolder folder;
    SoundDevices none{""};
};

TEST_F(Captions, AllModesAndChannelsReadAsInFFmpeg) {
    const IndexedClip odd(MakeClip("odd.ts", "-c mpeg2video", WriteShow(kCC1), WriteShow(kCC3)));
    // ffmpeg knows no second data channel.
    const IndexedClip even(MakeClip("even.ts", "-c libx264 -b_strategy 0", WriteShow(kCC2), WriteShow(kCC4)));
    // The odd clip also serves as the reference for the even one, because both shows have the same
    // text and timing.
    const Changes first = AskFFmpeg(odd.path, "first"), second = AskFFmpeg(odd.path, "second");
    // These three checks guard the reference itself; without them, two equally wrong readings
    // could agree.
    ASSERT_THAT(first, testing::Contains(testing::Pair(15, "Pop on\ntwoÉ½")));
    ASSERT_THAT(second, testing::Contains(testing::Pair(15, "Mañana\ntwoÉ½")));
    ASSERT_THAT(first, testing::Contains(testing::Pair(48, "Paint\non")));
    EXPECT_EQ(Play(odd, kCC1), first);
    EXPECT_EQ(Play(odd, kCC3), second);
    EXPECT_EQ(Play(even, kCC2), first);
    EXPECT_EQ(Play(even, kCC4), second);
    // The clip carries only the second channel of each field, so nothing may leak into the first.
    EXPECT_EQ(Play(even, kCC1), Changes());
}

std::string Decode(const Script& script) {
    CaptionScreen screen;
    USClosedCaptionDecoder decoder(kCC1, [&](const tClosedCaptionEventData& event) {
        // A reset is applied whatever channel it names, since it concerns the whole screen.
        if (event.channel == kCC1 || event.kind == event.kReset) screen.Apply(event);
    });
    // Pair n starts at byte 2n, so i * kFrame / 2 puts it at frame n.
    for (size_t i = 0; i < script.bytes.size(); i += 2)
        decoder.InputPair(CheckCaptionParity(script.bytes[i]), CheckCaptionParity(script.bytes[i + 1]),
                          int64_t(i) * kFrame / 2);
    return GetText(screen);
}

TEST(CaptionDecoder, CodesThatTheShowDoesNotHave) {
    const auto paint = [] { return Script().Code(kResumeDirectCaptioning).Row15(); };
    // Flips the parity bit of bytes counted from the end, where 1 is the last. The script is taken
    // by value and the original stays intact.
    const auto damage = [](Script script, std::initializer_list<size_t> fromEnd) {
        for (const size_t place : fromEnd) script.bytes[script.bytes.size() - place] ^= 0x80;
        return script;
    };
    Script noise = paint().Text("gone");
    // Adds 101 pairs of plain zeros. Zero has even parity, so each of them counts as damaged, and
    // so long a run must clear the screen.
    noise.bytes.resize(noise.bytes.size() + 2 * 101);
    // Three backspaces in a row count as two, because the second is taken for a repeat and the
    // third is new: "abcd" becomes "ab". With text between them each one counts. Indented to
    // column 28 of 32, "abcdef" fills the last four cells and keeps overwriting the final one,
    // giving "abcf". In the damaged "abcdef" the bad 'c' shows as a block, while a bad 'f' takes
    // the 'e' of its pair with it. A code may also straddle two pairs, as in "a®b".
    const std::pair<Script, const char*> cases[] = {
        {paint().Text("abcd").Code(kBackspace, 3), "ab"},
        {paint().Text("a").Code(kBackspace, 1).Text("b").Code(kBackspace, 1).Text("c"), "c"},
        {paint().Text("abcdef").Row15().Control(0x17, 0x22).Code(kDeleteToEndOfRow), "ab"},
        {paint().Text("a").Control(0x11, 0x39).Text("b").Control(0x11, 0x2E).Text("c"), "a\nb c"},
        {paint().Control(0x14, 0x7E).Text("abcdef"), "abcf"},
        {paint().Control(0x14, 0x7E).Text("abcu").Control(0x12, 0x25), "abcü"},
        {paint().Text("a").Control(0x1C, 0x60).Text("other").Control(0x17, 0x21).Text("b"), "a\nb"},
        {paint().Text("a").Code(kTextRestart).Text("text").Code(kResumeDirectCaptioning).Row14().Text("b"),
         "b\na"},
        {paint().Text("a").Pair(1, 3).Text("title").Pair(0x0F, 0x41).Text("b"), "ab"},
        {paint().Pair('a', 0x11).Pair(0x30, 'b'), "a®b"},
        {damage(paint().Text("abcdef"), {4, 1}), "ab█d"},
        {damage(paint().Text("ab").Code(kEraseNonDisplayedMemory), {2}), "ab"},
        {noise, ""},
        {Script().Code(kResumeCaptionLoading).Text("ab").Code(kBackspace).Code(kEndOfCaption), "a"},
        {Script()
             .Code(kRollUp4)
             .Text("1")
             .Code(kCarriageReturn)
             .Text("2")
             .Code(kCarriageReturn)
             .Text("3")
             .Code(kRollUp2),
         "2\n3"},
        {Script().Code(kRollUp3).Text("1").Code(kCarriageReturn).Control(0x11, 0x40).Text("2"), "1\n2"},
    };
    // The elements are visited by reference, so the difference of addresses is the index of the
    // failing case.
    for (const auto& test : cases) EXPECT_EQ(Decode(test.first), test.second) << &test - cases;
}

TEST(CaptionDecoder, ExportsAChannelAsCC1WithEachCodeOnce) {
    std::vector<std::pair<int64_t, Bytes>> runs;
    {
        // The overlay ends with this scope, before the runs are compared, so anything it exports
        // on the way out is counted. The list must outlive it.
        Overlay overlay(1, 1);
        overlay.decoder.SetCaptionExportTarget([&](int64_t time, std::span<const uint8_t> pairs) {
            runs.emplace_back(time, Bytes(pairs.begin(), pairs.end()));
        });
        overlay.decoder.SelectCaptionChannel(kCC4);
        const Script script = Script(kCC4).Code(kRollUp2).Text("abc").Code(kCarriageReturn).Text("d");
        for (size_t frame = 0; frame < 7; ++frame)
            overlay.Push(kFeedUserData, MakeUserData({0x80, 0x80}, script.GetPair(frame)),
                         int64_t(frame) * kFrame);
    }
    using testing::Pair;
    // Field 2 comes half a frame after field 1, and 3003 / 2 rounded up is 1502. Each code was
    // sent in two frames but is exported once, at the time of the first, and rewritten for CC1.
    // Text in adjoining frames forms one run.
    EXPECT_THAT(runs, ElementsAre(Pair(1502, Script().Code(kRollUp2, 1).bytes),
                                  Pair(2 * kFrame + 1502, Script().Text("abc").bytes),
                                  Pair(4 * kFrame + 1502, Script().Code(kCarriageReturn, 1).bytes),
                                  Pair(6 * kFrame + 1502, Script().Text("d").bytes)));
}

TEST(CaptionDecoder, FindsThePairsInEveryFormOfUserData) {
    // The literals are split before "ab", "cd" and "ef" because those letters are hex digits and
    // would otherwise be read as part of the escape in front of them.
    const std::string atsc =
                          "\x43\xFF\xFC"
                          "ab\xF9xx\xFD"
                          "cd",
                      dvd =
                          "CC\x01\xF8\x83\xFF"
                          "ab\xFF"
                          "cd\xFF"
                          "ef";
    // Each result lists field, two characters and how many fields later the pair belongs: "1cd2"
    // is "cd" in the second field, two fields on. Other cases leave out the flag that enables the
    // data, break off inside a pair, or begin with the second field. The "s" suffix keeps zero
    // bytes that would end an ordinary literal.
    const std::pair<std::string, const char*> cases[] = {
        {"GA94\x03" + atsc, "0ab0 1cd2 "},
        {"GA94\x03\x03" + atsc.substr(1), ""},
        {"GA94\x03\x5F\xFF\xFC"
         "ab\xFC"
         "c",
         "0ab0 "},
        {"\xB5\x00\x31GA94\x03"s + atsc, "0ab0 1cd2 "},
        {"\xB5\x00\x2F\x03\x0B"s + atsc, "0ab0 1cd2 "},
        {"HDMVGA94" + atsc, "0ab0 1cd2 "},
        {"\x17\xEE\x8C\x60\xF8\x4D\x11\xD9\x8C\xD6\x08\x00\x20\x0C\x9A\x66GA94"s + atsc, "0ab0 1cd2 "},
        {dvd, "0ab0 1cd1 0ef2 "},
        {"CC\x01\xF8\x02\xFE"
         "ab\xFF"
         "cd",
         "1ab0 0cd1 "},
        {"\xFE\x80\xA4\x10\x42\xA9\x11\xD9\x96\x69\x00\x08\x0D\xFF\x5B\x00"s + dvd, "0ab0 1cd1 0ef2 "},
        {"\x05\x02.....\x02.ab\x04...\x04.cdef....\x05......\x02.gh....\x05........ijk",
         "0ab0 1ab0 0cd0 1ef0 0gh0 0ij0 "},
    };
    for (const auto& [data, expected] : cases) {
        std::string found;
        for (const CaptionPair& pair : ReadCaptionUserData(ToBytes(data)))
            found += {char('0' + pair.field), char(pair.first), char(pair.second),
                      char('0' + pair.fieldsLater), ' '};
        // The comparison covers order and count too, so a pair taken from an invalid entry would
        // be noticed.
        EXPECT_EQ(found, expected);
    }
}

TEST(CaptionDecoder, ReportsExtendedDataWithTheRightChecksum) {
    Overlay overlay(1, 1);
    overlay.decoder.SetEventReference(7);
    std::vector<std::string> packets;
    const platform::EventHandler handler(
        platform::GetApplicationEventTarget(), {kEventXDSPacket}, [&](platform::Event& event) {
            const Bytes data = event.Get(kXDSData);
            packets.push_back(
                std::to_string(event.Get(kXDSReference)) + " " + std::to_string(event.Get(kXDSClass)) + " " +
                std::to_string(event.Get(kXDSType)) + " " + std::string(data.begin(), data.end()));
            return noErr;
        });
    Script script(kCC3);
    // The sum of all bytes from the start code to the checksum must be zero in its low seven bits:
    // 1 + 3 + 0x41 + 0x42 + 0x0F + 0x6A is 0x100. With "AC" it is 0x101 and the packet is dropped.
    script.Pair(1, 3).Text("AB").Pair(0x0F, 0x6A);
    script.Pair(1, 3).Text("AC").Pair(0x0F, 0x6A);
    // A caption code ends the packet in progress, so the letters after it are caption text and no
    // packet is reported.
    script.Pair(1, 3).Code(kRollUp2).Text("AB").Pair(0x0F, 0x6A);
    // Carries 32 characters, and its start code 5 is reported as class 2, just as 1 is reported as
    // class 0.
    script.Pair(5, 1).Text(std::string(32, '@')).Pair(0x0F, 0x6B);
    for (size_t frame = 0; frame < script.bytes.size() / 2; ++frame)
        overlay.Push(kFeedUserData, MakeUserData({0x80, 0x80}, script.GetPair(frame)), 0,
                     AVFeedPacket::kFastPlay);
    ServeCalls();
    EXPECT_THAT(packets, ElementsAre("7 0 3 AB", "7 2 1 " + std::string(32, '@')));
}

TEST(CaptionDecoder, KeepsTheLanguageAndTheLastCharactersOfAService) {
    Overlay overlay(1, 1);
    AVVBIDecoder& decoder = overlay.decoder;
    // The same language in capitals, shifted left by a byte, as a two-letter code and with a
    // trailing space. All must end up in the one form with a leading space.
    for (const uint32_t code : {0x465241u, 0x66726100u, 0x4672u, 0x667220u}) {
        decoder.SetLanguage(code);
        EXPECT_EQ(decoder.GetService().language, FourCC(" fra")) << code;
    }
    const Script script = Script().Text(std::string(96, 'a')).Pair(0, 0).Code(kRollUp2, 1).Text("b");
    for (size_t frame = 0; frame < script.bytes.size() / 2; ++frame)
        overlay.Push(kFeedUserData, MakeUserData(script.GetPair(frame), {'x', 'y'}));
    decoder.SetServiceOptions({});
    // The letters, two code bytes and "b" make 99 characters, of which the last 95 are kept, so
    // four of the 96 letters fall off. The unprintable code byte becomes a dot, zeros are left
    // out, and field 2 adds nothing.
    EXPECT_EQ(decoder.GetService().captionText, std::string(92, 'a') + ".%b");
    decoder.SetServiceOptions({1});
    EXPECT_EQ(decoder.GetService().captionText, "");
}

class CaptionOverlay : public testing::Test, public Overlay {
protected:
    CaptionOverlay() : Overlay(660, 500) {
        // The controller is a member and already exists when this body runs. Its reference ties
        // the decoder's events to it; the seek test below relies on other references being
        // ignored.
        decoder.SetEventReference(captions.GetReference());
        decoder.SelectCaptionChannel(kCC1);
    }
    void Send(const Script& script, int64_t time) {
        // All pairs get the same time, so a whole caption falls due at one moment of the clock.
        for (size_t frame = 0; frame < script.bytes.size() / 2; ++frame)
            Push(kFeedUserData, MakeUserData(script.GetPair(frame)), time);
    }
    bool Shows(const std::string& text) {
        return RunUntil([&] { return GetText(captions.GetScreen()) == text; });
    }
    /// The grid has cells of 16 by 26.5.
    static platform::Rect GetCells(int row, int column, int count) {
        // Rows and columns count from 1, and a box is one cell wider than its text. Row 14, column
        // 5 with six cells gives x 130, y 395.5 and width 112.
        return {50.0 + 16 * column, 422 - 26.5 * (15 - row), 16.0 * (count + 1), 28};
    }

    AVCCOverlayController captions{window, clock};
};

TEST_F(CaptionOverlay, ShowsEachCaptionInItsPlaceAndTime) {
    // The row code indents by four, so "Red" starts in column 5. The colour code fills a cell of
    // its own, which puts "MM" in column 9 and makes six cells in all.
    Send(Script()
             .Code(kResumeCaptionLoading)
             .Control(0x14, 0x52)
             .Text("Red")
             .Control(0x11, 0x28)
             .Text("MM")
             .Code(kEndOfCaption),
         90'000);
    Send(Script().Code(kEraseDisplayedMemory), 180'000);
    Send(Script().Code(kResumeCaptionLoading).Control(0x11, 0x40).Text("stays").Code(kEndOfCaption), 270'000);
    // All captions are already queued. One tick before the first is due, nothing may be drawn.
    times.currentTime = 89'999;
    platform::RunMainLoopSlice(0.15);
    EXPECT_TRUE(Measure().IsEmpty());

    times.currentTime = 90'000;
    ASSERT_TRUE(Shows("Red MM"));
    EXPECT_THAT(Measure(), IsNearRect(GetCells(14, 5, 6), 1));
    // Measures only the red pixels. These are the strokes of the letters and not their box, hence
    // the inset and the wider tolerance.
    EXPECT_THAT(Measure([](platform::Color color) { return color.red > 128 && color.green < 30; }),
                IsNearRect(GetCells(14, 9, 2).Inset(9, 7), 3));
    window->SetBounds({0, 0, 1320, 1000});
    // The grid grows with the window: six cells and the extra one, each 16 wide, at twice the
    // size.
    EXPECT_NEAR(Measure().width, 2 * 7 * 16, 1);
    window->SetBounds({0, 0, 660, 500});

    times.currentTime = 180'000;
    ASSERT_TRUE(Shows(""));
    EXPECT_TRUE(Measure().IsEmpty());
    times.currentTime = 270'000;
    ASSERT_TRUE(Shows("stays"));
    EXPECT_THAT(Measure(), IsNearRect(GetCells(1, 1, 5), 1));
    // No erase code follows this caption, so it has to vanish by itself once enough time has
    // passed without new data.
    times.currentTime += 17 * kTicksPerSecond;
    EXPECT_TRUE(Shows(""));
}

TEST_F(CaptionOverlay, RollsUpAndClearsAtASeek) {
    Send(Script().Code(kRollUp2).Text("a long line").Code(kCarriageReturn).Text("two"), 0);
    ASSERT_TRUE(Shows("a long line\ntwo"));
    // The text helper finishes a roll on its copy, so the right text alone doesn't prove that the
    // window has stopped moving.
    ASSERT_TRUE(RunUntil([&] { return !captions.GetScreen().IsRollingUp(); }));
    EXPECT_THAT(Measure(), IsNearRect(GetCells(14, 1, 11).United(GetCells(15, 1, 3)), 1));
    Send(Script().Code(kCarriageReturn), 0);
    // Catches the window in the middle of a roll, with the top row partly gone.
    ASSERT_TRUE(RunUntil([&] { return captions.GetScreen().GetRuns()[0].visibleFraction < 0.7; }));
    EXPECT_NEAR(Measure().y, GetCells(14, 1, 1).y, 3);  // the row that leaves is cut at the window's top
    ASSERT_TRUE(RunUntil([&] { return !captions.GetScreen().IsRollingUp(); }));
    // The second carriage return leaves the bottom row empty, so only "two" remains, one row
    // higher.
    EXPECT_THAT(Measure(), IsNearRect(GetCells(14, 1, 3), 1));

    // Due at 100, while the clock still stands at an earlier time. The reset must discard it along
    // with the row already on the screen.
    Send(Script().Text("never"), 100);
    decoder.Reset();
    // Events under another reference are meant for a different controller, so this text must not
    // appear here although it is due at once.
    decoder.SetEventReference(captions.GetReference() + 1);
    Send(Script().Code(kRollUp2).Text("for another"), 0);
    times.currentTime = 100;
    EXPECT_TRUE(Measure().IsEmpty());
}

}  // namespace
