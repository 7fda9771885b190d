#include "core/BitStream.h"
#include "core/ByteWriter.h"
#include "core/text/Languages.h"
#include "import/SourceOpening.h"
#include "import/subtitles/FileLanguage.h"
#include "import/subtitles/SSAScript.h"
#include "import/subtitles/SubtitleFiles.h"
#include "import/subtitles/SubtitleFolder.h"
#include "import/subtitles/TextEncoding.h"
#include "import/subtitles/TimedText.h"
#include "media/BasicMovieInfo.h"
#include "movies/decode/FrameReader.h"
#include "support/FaultyDisk.h"
#include "support/Tools.h"

#include <gmock/gmock.h>

#include <future>
#include <random>

namespace {

void Write(const std::string& path, const std::string& text) {
    WriteWholeFile(path, {text.begin(), text.end()});
}

constexpr uint32_t Language(const char (&code)[4]) {
    return uint32_t(code[0]) << 16 | uint32_t(code[1]) << 8 | uint32_t(code[2]);
}

/// "start-end text|text" for each sample that shows something.
std::string Show(SubtitleCueList cues) {
    std::string shown;
    cues.SetFlushing();
    while (const auto sample = cues.NextSample()) {
        if (sample->IsBlank()) continue;
        std::string text = sample->text.substr(0, sample->text.size() - 1);
        std::replace(text.begin(), text.end(), '\n', '|');
        shown += std::to_string(sample->start) + "-" + std::to_string(sample->end) + " " + text + "; ";
    }
    return shown;
}

}  // namespace

TEST(SubtitleCueList, LaysOverlappingTextsEndToEnd) {
    struct Case {
        std::vector<SubtitleCue> cues;
        const char* shown;
    };
    for (const Case& c : {Case{{{"A", 0, 100}, {"B", 50, 80}}, "0-50 A; 50-80 A|B; 80-100 A; "},
                          Case{{{"late", 300, 500}}, "300-500 late; "},
                          Case{{{"A", 0, 10}, {"B", 0, 10}, {"never", 5, 5}}, "0-10 A|B; "}}) {
        SubtitleCueList cues;
        for (const SubtitleCue& cue : c.cues) cues.AddCue(cue.text, cue.start, cue.end);
        EXPECT_EQ(Show(cues), c.shown);
    }
    // As long as more may come, the last texts wait; what comes too late is left out.
    SubtitleCueList cues;
    cues.AddCue("A", 0, 100);
    EXPECT_FALSE(cues.NextSample());
    cues.AddCue("B", 100, 200);
    EXPECT_EQ(cues.NextSample()->end, 100);
    cues.AddCue("late", 50, 90);
    EXPECT_EQ(Show(cues), "100-200 B; ");
}

TEST(SubtitleFiles, EveryKindOfText) {
    struct Case {
        const char *name, *text, *shown;
        int timeScale;
    };
    for (const Case& c :
         {Case{"f.srt",
               "1\r\n00:00:01,000 --> 00:00:02,500 X1:10\r\nHello\r\n\r\nrubbish\r\n2\r\n00:00:03,000 --> "
               "00:00:04,000\r\na\r\nb\r\n",
               "1000-2500 Hello; 3000-4000 a|b; ", 1000},
          Case{"f.sub", "[INFORMATION]\n[TITLE]x\n00:00:01.00,00:00:02.00\nA[br]B\n\n", "100-200 A|B; ", 100},
          Case{"f.sub",
               "{1}{1}23.976\n{25}{50}{y:i}Hi|there\n{60}{70}{c:$0000FF}red{x:1}\n{80}{90}{laughs} a {b\n"
               "{91}{92}/Cicho|1/2\n{93}{94}{Y:b}a|/b\n{95}{96}{y:i}/a|b\n",
               "25-50 <i>Hi|there</i>; 60-70 <font color=#FF0000>red</font>; 80-90 {laughs} a {b; "
               "91-92 <i>Cicho</i>|1/2; 93-94 <b>a|<i>b</i></b>; 95-96 <i>a|b</i>; ",
               1},
          Case{"f.sub", "FORMAT=25\n# comment\n0 50\nA\n\n25 25\nB\n", "0-2000 A; 3000-4000 B; ", 1000},
          Case{"f.smi",
               "<SAMI><HEAD><STYLE TYPE=\"text/css\"><!-- P { color: white; } /* x */ .ENUSCC { Name: "
               "English; lang: en-US; }"
               " --></STYLE></HEAD><BODY>\n"
               "<sync start=\"1000\">\n<p class=\"ENUSCC\">\n  Hello <I>my </I>\n  old <BR>&nbsp;<BR>\n"
               "&nbsp; <B>friend</B> A\n"
               "<SYNC START=3000><P CLASS=ENUSCC>&nbsp;"
               "<SYNC Start=4000><P CLASS=ENUSCC>end</BODY></SAMI>\x1A",
               "1000-3000 Hello <i>my</i> old|<b>friend</b> A; 4000-8000 end; ", 1000},
          Case{"f.ass",
               "[Script Info]\nScriptType: v4.00+\n[V4+ Styles]\nStyle: "
               "Default,Arial,20,&H000000FF,0,0,0,-1,0,0,0,100,100,0,0,1,2,2,2,1,1,1,1\n"
               "[Events]\nDialogue: 0,0:00:01.00,0:00:03.50,Default,,0,0,0,,Hello, {\\i1}my{\\i0}\\Nfriend\n"
               "Dialogue: 0,0:00:05.00,0:00:04.00,Default,,0,0,0,,never\n",
               "100-350 <font color=#FF0000 size=20><b>Hello, <i>my</i>|friend</b></font>; ", 100}}) {
        const ScratchFolder folder;
        Write(folder / "F.mkv", "x");
        Write(folder / c.name, c.text);
        const std::vector<SubtitleTrackSource> files =
            SubtitleFileImporter::Import(TFSSpec(folder / "F.mkv"));
        ASSERT_EQ(files.size(), 1u) << c.text;
        EXPECT_EQ(Show(files[0].cues), c.shown);
        EXPECT_EQ(files[0].timeScale, c.timeScale);
        if (std::string(c.name) == "f.smi") {
            EXPECT_EQ(files[0].language, Language("eng"));
        }
    }
}

TEST(SubtitleFiles, LanguagesOfASAMIFileMayHaveTheirOwnMarks) {
    const ScratchFolder folder;
    Write(folder / "f.smi",
          "<SYNC Start=1000><P Class=A>one<SYNC Start=1000><P Class=B>eins"
          "<SYNC Start=4000><P Class=A>&nbsp;<SYNC Start=4000><P Class=B>&nbsp;");
    const auto files = SubtitleFileImporter::Import(TFSSpec(folder / "f.mkv"));
    ASSERT_EQ(files.size(), 2u);
    EXPECT_EQ(Show(files[0].cues), "1000-4000 one; ");
    EXPECT_EQ(Show(files[1].cues), "1000-4000 eins; ");
}

TEST(SubtitleFiles, SignsAndDrawingsLeaveRoomForWhatIsSaid) {
    const auto show = [](const std::vector<std::string>& texts) {
        const ScratchFolder folder;
        std::string script = "[Script Info]\nScriptType: v4.00+\n[Events]\n";
        for (const std::string& text : texts)
            script += "Dialogue: 0,0:00:00.00,0:00:00.09,Default,,0,0,0,," + text + "\n";
        Write(folder / "f.ass", script);
        return Show(SubtitleFileImporter::Import(TFSSpec(folder / "f.mkv")).at(0).cues);
    };
    EXPECT_EQ(show({"{\\pos(1,2)\\p1}m 0 0 l 9 9\\N{\\p0}", "a {\\p2}m 0 0{\\p0}b {c"}), "0-9 a b {c; ");
    EXPECT_EQ(show({"{\\bord3}two {\\i1}layers", "other", "{\\bord0}two layers"}), "0-9 other|two layers; ");
    std::vector<std::string> texts = {"{\\pos(1,2)}la", "{\\move(2,2,3,3)}la", "said"};
    EXPECT_EQ(show(texts), "0-9 said|la|la; ");
    for (int i = 0; i < 3; ++i) texts.push_back("{\\pos(3," + std::to_string(i) + ")}li");
    EXPECT_EQ(show(texts), "0-9 said|la la li li li; ");
    for (int i = 0; i < 100; ++i) texts.push_back("{\\pos(4," + std::to_string(i) + ")}lu");
    EXPECT_THAT(show(texts), testing::StartsWith("0-9 said|lu lu"));
}

// A script of 220 KB took a gigabyte.
TEST(SubtitleFiles, EventsHoldNoLongFieldNames) {
    const std::string name(100'000, 'x');
    const SSAScript script = ParseSSAScript("[Events]\nFormat: " + name + "\nDialogue: a\nDialogue: b\n");
    ASSERT_EQ(script.events.size(), 2u);
    for (const SSARecord& event : script.events) EXPECT_LT(event.begin()->first.size(), 100u);
}

TEST(SubtitleFiles, AreFoundByNameInTheSameOrderEveryTime) {
    const ScratchFolder folder;
    const std::string text = "1\n00:00:01,000 --> 00:00:02,000\nx\n";
    for (const char* name : {"Film.mkv", "film.srt", "FILM.EN.SRT", "Film_ger.srt", "Film [fr].srt",
                             "Other.srt", "Film.txt", ".srt"}) {
        Write(folder / name, text);
    }
    std::vector<uint32_t> languages;
    for (const SubtitleTrackSource& file : SubtitleFileImporter::Import(TFSSpec(folder / "Film.mkv")))
        languages.push_back(file.language);
    EXPECT_EQ(languages, (std::vector<uint32_t>{Language("eng"), Language("fra"), Language("deu"), 0}));
    EXPECT_EQ(LanguageFromCode("chs"), Language("zho"));
    EXPECT_EQ(LanguageFromCode("jp"), Language("jpn"));
}

TEST(SubtitleFiles, TheirNamesTellLanguageAndKind) {
    struct Name {
        const char *marks, *language;
        int kind = 0;
        const char* name = "";
    };
    for (const Name& c :
         std::initializer_list<Name>{{"", ""},
                                     {".EN", "eng"},
                                     {"_ger", "deu"},
                                     {"-de", "deu"},
                                     {" [fr]", "fra"},
                                     {" (2019).de", "deu", 0, "2019"},
                                     {".English", "eng"},
                                     {" - FRANC\u0327AIS", "fra"},
                                     {".Espanol", "spa"},
                                     {".Romanian", "ron"},
                                     {".Русский", "rus"},
                                     {".中文", "zho"},
                                     {".Tiếng Việt", "vie"},
                                     {".Farsi", "fas", 0, "Farsi"},
                                     {".en-US", "eng", 0, "en-US"},
                                     {".es-419", "spa", 0, "es-419"},
                                     {"_sv-SE", "swe", 0, "sv-SE"},
                                     {".br", "por", 0, "br"},
                                     {" [zh-Hant-TW]", "zho", 0, "zh-Hant-TW"},
                                     {".chs&eng", "zho", 0, "chs&eng"},
                                     {".Portuguese (Brazilian)", "por", 0, "Portuguese (Brazilian)"},
                                     {".Latin American Spanish", "spa", 0, "Latin American Spanish"},
                                     {".hi", "hin"},
                                     {".hi.hi", "hin", kSubtitlesForDeaf},
                                     {".English [SDH]", "eng", kSubtitlesForDeaf},
                                     {".forced.en", "eng", kForcedSubtitles},
                                     {".pt-BR.forced.sdh", "por", kForcedSubtitles, "pt-BR"},
                                     {".Commentary", "", kSubtitleCommentary},
                                     {".en.2", "eng", 0, "2"},
                                     {".en.de", "deu"},
                                     {".1080p.WEB-DL.x264-GRP.en", "eng", 0, "1080p.WEB-DL.x264-GRP"},
                                     {".English-WWW.MY-SUBS.CO", "eng", 0, "English-WWW.MY-SUBS.CO"},
                                     {".en.non-HI", "eng", 0, "non-HI"},
                                     {".signs", "", 0, "signs"},
                                     {"-xx-YY", "", 0, "xx-YY"}}) {
        const SubtitleFileMarks marks = ReadSubtitleFileMarks(c.marks);
        EXPECT_EQ(marks.language, LanguageFromCode(c.language)) << c.marks;
        EXPECT_EQ(marks.kind, c.kind) << c.marks;
        EXPECT_EQ(marks.name, c.name) << c.marks;
    }
}

TEST(SubtitleFiles, OnlyWhatStandsBehindTheFilmsNameCountsAndNoTwoLookAlike) {
    const ScratchFolder folder;
    const std::string text = "1\n00:00:01,000 --> 00:00:02,000\nx\n";
    for (const char* marks : {".en.forced.srt", ".en.signs.srt", ".en.srt", ".eng.srt", ".srt", ".fr.srt"})
        Write(folder / ("Back to the Cafe\u0301" + std::string(marks)), text);
    std::string shown;
    for (const SubtitleTrackSource& file :
         SubtitleFileImporter::Import(TFSSpec(folder / "back to the Café.mkv")))
        shown += CopyLanguageDisplayName(file.language).GetUTF8CString() + " " + std::to_string(file.kind) +
                 " " + file.name.GetUTF8CString() + "; ";
    EXPECT_EQ(shown, "English 9 ; English 0 .en.srt; English 0 .eng.srt; French 0 ;  0 ; English 0 signs; ");
}

TEST(SubtitleFiles, SRTNeedsNoNumbersAndNoWords) {
    const ScratchFolder folder;
    const std::string a = "00:00:01,000 --> 00:00:02,000\n", b = "00:00:03,000 --> 00:00:04,000\n";
    struct Case {
        std::string text;
        const char* shown;
    };
    for (const Case& c :
         {Case{a + "A\n\n" + b + "7\n", "1000-2000 A; 3000-4000 7; "},
          Case{a + "\n" + b + "B\n", "3000-4000 B; "}, Case{"1\n" + a + "\n2\n" + b + "B\n", "3000-4000 B; "},
          Case{"1\n\n" + a + "\nA\n\n2\n\n" + b + "\nB\n", "1000-2000 A; 3000-4000 B; "}}) {
        Write(folder / "F.srt", c.text);
        const auto files = SubtitleFileImporter::Import(TFSSpec(folder / "F.mkv"));
        ASSERT_EQ(files.size(), 1u) << c.text;
        EXPECT_EQ(Show(files[0].cues), c.shown) << c.text;
        EXPECT_TRUE(files[0].GetDamagedFile().IsEmpty()) << c.text;
    }
}

TEST(SubtitleFiles, BelongToTheFilmWithTheLongestName) {
    const ScratchFolder folder;
    for (const char* name :
         {"Film.mkv", "Show 1.mkv", "Show 10.mkv", "SHOW 1.mp4", "电影.mkv", "Show 10en.srt", "show 1.fr.srt",
          "Show 100.srt", "Filmtheater.srt", "Film (German).srt", "电影字幕.srt"})
        Write(folder / name, "1\n00:00:01,000 --> 00:00:02,000\nA\n\n");
    for (const auto& [film, file] : {std::pair("Film.mkv", "Film (German).srt"),
                                     {"Show 1.mkv", "show 1.fr.srt"},
                                     {"Show 10.mkv", "Show 10en.srt"},
                                     {"电影.mkv", "电影字幕.srt"}}) {
        const auto files = SubtitleFileImporter::Import(TFSSpec(folder / film));
        ASSERT_EQ(files.size(), 1u) << film;
        EXPECT_EQ(files[0].file.GetNameBytes(), file);
    }
}

TEST(SubtitleFiles, AreFoundWhenTheyComeLater) {
    const ScratchFolder folder;
    const char* const names[] = {"Cafe\u0301.srt", "caf\u00E9.en.srt",
                                 "CAF\u00C9.de.srt"};  // "é" in three ways
    for (size_t count = 0; count <= std::size(names); ++count) {
        EXPECT_EQ(SubtitleFileImporter::Import(TFSSpec(folder / "Caf\u00E9.mkv")).size(), count);
        EXPECT_TRUE(SubtitleFileImporter::Import(TFSSpec(folder / "Cafe.mkv")).empty());
        if (count < std::size(names)) Write(folder / names[count], "1\n00:00:01,000 --> 00:00:02,000\nA\n\n");
    }
}

TEST(SubtitleFiles, ADiskThatDiesWhileItIsListedHoldsNoOther) {
    const ScratchFolder dead, folder;
    std::optional<StalledDisk> disk(std::in_place, dead.GetPath());
    const auto held = std::async(std::launch::async, [&] { return SubtitleFolder::Read(dead.GetPath()); });
    while (disk->CountReaders() == 0) std::this_thread::yield();
    SubtitleFolder::Read(folder.GetPath());
    disk.reset();
}

TEST(SubtitleFiles, ANameThatIsNoUTF8FindsItsOwnOnly) {
    const ScratchFolder folder;
    for (const char* name : {"Caf\xE9.de.srt", "Other.fr.srt"})
        Write(folder / name, "1\n00:00:01,000 --> 00:00:02,000\nA\n\n");
    const auto files = SubtitleFileImporter::Import(TFSSpec(folder / "Caf\xE9.mkv"));
    ASSERT_EQ(files.size(), 1u);
    EXPECT_EQ(files[0].language, Language("deu"));
}

TEST(SubtitleFiles, EachModeHasItsMarkupAndItsTrack) {
    const ScratchFolder folder;
    Write(folder / "F.smi",
          "<SYNC Start=0><P Class=EN ID=Source>Anna<P><B>Hi</B><P Class=EN ID=Source>Bob"
          "<SYNC Start=5><P><FONT COLOR=#112233>Ho<SYNC Start=9>");
    Write(folder / "F.ssa",
          "[Events]\nFormat: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text\n"
          "Dialogue: 0,0:00:01.00,0:00:02.00,Default,,0,0,0,,{\\i1}Hu\n");
    struct Case {
        SubtitleMode mode;
        OSType mediaType;
        const char *sami, *inSSA;
    };
    for (const Case& c :
         {Case{SubtitleMode::kText, FourCC("text"), "0-5 <b>Hi</b>; 5-9 <font COLOR=#112233>Ho; ", "<i>Hu"},
          Case{SubtitleMode::kVideo, FourCC("vide"), "0-5 {\\b1}Hi{\\b0}; 5-9 {\\1c&H332211&}Ho; ",
               ",,{\\i1}Hu"}}) {
        const auto files = SubtitleFileImporter::Import(TFSSpec(folder / "F.mkv"), c.mode);
        ASSERT_EQ(files.size(), 2u);
        EXPECT_EQ(Show(files[0].cues), c.sami);
        Movie movie;
        const Media& media = BuildSubtitleTrack(movie, files[1])->GetMedia();
        EXPECT_EQ(media.GetType(), c.mediaType);
        EXPECT_NE(Show(files[1].cues).find(c.inSSA), std::string::npos) << Show(files[1].cues);
        const std::vector<uint8_t> sample = media.ReadSample(150);
        EXPECT_NE(std::string(sample.begin(), sample.end()).find("Hu"), std::string::npos);
    }
}

// In a Matroska film and beside it, alone and beside another text.
TEST(SubtitleFiles, FontsOfScriptsAreAsLargeAsInTheirOwnPicture) {
    const auto readSizes = [](const Media& media, double seconds) {
        const std::vector<uint8_t> sample = media.ReadSample(int64_t(seconds * media.GetTimeScale()));
        std::vector<int> sizes;
        for (size_t run = 2 + GetBE16(sample.data()) + 10; run < sample.size(); run += 12)
            sizes.push_back(sample[run + 7]);
        return sizes;
    };
    struct Case {
        const char *pictureHeight, *fontSize;
    };
    for (const Case& c : {Case{"", "20"}, Case{"PlayResY: 360\n", "25"}, Case{"PlayResY: 2160\n", "150"}}) {
        SCOPED_TRACE(c.fontSize);
        const ScratchFolder folder;
        Write(folder / "f.ass", std::string("[Script Info]\nScriptType: v4.00+\n") + c.pictureHeight +
                                    "\n[V4+ Styles]\nFormat: Name, Fontsize\nStyle: Default," + c.fontSize +
                                    "\n\n[Events]\nFormat: Layer, Start, End, Style, Name, MarginL, MarginR, "
                                    "MarginV, Effect, Text\n"
                                    "Dialogue: 0,0:00:00.00,0:00:03.00,Default,,0,0,0,,talk\n"
                                    "Dialogue: 0,0:00:01.00,0:00:02.00,Default,,0,0,0,,a "
                                    "{\\fs1}tiny{\\fs2000}huge\n");
        RunFFmpeg("-f lavfi -i color=size=320x720:rate=5:duration=3 -i " + (folder / "f.ass") +
                  " -c:v mpeg4 -c:s copy " + (folder / "f.mkv"));
        std::unique_ptr<Movie> movie;
        ASSERT_EQ(OpenMovieFromSource(TFSSpec(folder / "f.mkv"), movie), noErr);
        ASSERT_EQ(movie->GetTrackCount(), 3u);
        for (const size_t track : {1, 2}) {
            const Media& media = movie->GetTrack(track).GetMedia();
            EXPECT_THAT(readSizes(media, 0.5), testing::ElementsAre(50));
            EXPECT_THAT(readSizes(media, 1.5), testing::ElementsAre(50, 50, 27, 120));
        }
    }
}

TEST(SubtitleFiles, OldEncodingsComeBackAsTheSameText) {
    struct Case {
        const char *encoding, *text;
    };
    const ScratchFolder folder;
    for (const Case& c :
         {Case{"UTF-8", "Füße, naïve, 日本語, Привет"},
          Case{"UTF-16", "Füße, 日本語, Привет"},
          Case{"WINDOWS-1252",
               "Die Größe der Straße überraschte den Bäcker. Er müsse fürs Frühstück noch süße Brötchen "
               "holen, sagte er."},
          Case{"WINDOWS-1250",
               "Nevím, kde je, ale určitě ji ještě dnes najdu. Příště půjdeme všichni spolu."},
          Case{"ISO-8859-2", "Nevím, kde je, ale určitě ji ještě dnes najdu. Příště půjdeme všichni spolu."},
          Case{"WINDOWS-1254", "Özür dilerim, seni üzmek istemedim. Şimdi ne yapacağız? Hiçbir fikrim yok."},
          Case{"TIS-620", "สวัสดี คุณสบายดีไหม วันนี้อากาศดีมาก ทุกอย่างจะเรียบร้อย ฉันสัญญา"},
          Case{"WINDOWS-1251",
               "Привет, как твои дела? Сегодня очень хорошая погода, и мы пойдём гулять в парк со всеми "
               "друзьями."},
          Case{"KOI8-R",
               "Привет, как твои дела? Сегодня очень хорошая погода, и мы пойдём гулять в парк со всеми "
               "друзьями."},
          Case{"SHIFT_JIS",
               "こんにちは、お元気ですか。今日はとても良い天気ですね。一緒に公園へ行きましょう。"},
          Case{"EUC-JP", "こんにちは、お元気ですか。今日はとても良い天気ですね。一緒に公園へ行きましょう。"},
          Case{"BIG5", "你好，今天天氣非常好，我們一起去公園散步吧。這部電影真的很有意思。"},
          Case{"GB18030", "你好，今天天气非常好，我们一起去公园散步吧。这部电影真的很有意思。"},
          Case{"EUC-KR", "안녕하세요, 오늘은 날씨가 매우 좋습니다. 우리 함께 공원에 갑시다."},
          Case{"WINDOWS-1253",
               "Γεια σου, τι κάνεις; Σήμερα ο καιρός είναι πολύ καλός και θα πάμε στο πάρκο με όλους τους "
               "φίλους μας."},
          Case{"WINDOWS-1253",
               "Άκουσέ με, η Άννα δεν είναι εδώ και δεν ξέρω πότε θα έρθει. Άσε με να της μιλήσω πρώτα για "
               "αυτό που έγινε."},
          Case{"WINDOWS-1257",
               "Aš nežinau, kur ji yra, bet šiandien tikrai ją rasiu. Rytoj visi kartu eisime į mokyklą ir "
               "žiūrėsime filmą."},
          Case{"IBM852", "Nevím, kde je, ale určitě ji ještě dnes najdu. Příště půjdeme všichni spolu."},
          Case{"WINDOWS-1255", "שלום, מה שלומך? היום מזג האוויר יפה מאוד, ונלך יחד לפארק עם כל החברים שלנו."},
          Case{"WINDOWS-1256",
               "مرحبا كيف حالك؟ الطقس اليوم جميل جدا وسوف نذهب معا إلى الحديقة مع جميع أصدقائنا."}}) {
        std::string lines;
        for (int i = 0; i < 4; ++i) lines += std::string(c.text) + "\n";
        Write(folder / "utf8", lines);
        RunCommand(std::string("iconv -f UTF-8 -t ") + c.encoding + " " + (folder / "utf8") + " > " +
                   (folder / "old"));
        EXPECT_EQ(LoadTextLines(TFSSpec(folder / "old")).text, lines) << c.encoding;
    }
    EXPECT_EQ(LoadTextFileAsUTF8(TFSSpec(folder / "missing")).text, "");
}

TEST(TimedText, StylesAreCountedInCharacters) {
    TimedTextStyle standard;
    standard.size = 40;
    const std::vector<uint8_t> sample = BuildTimedTextSample("Hellö <b>big</b> world\n", standard);
    ASSERT_EQ(sample.size(), 2u + 16 + 22);
    EXPECT_EQ(sample[1], 16);
    const std::vector<uint8_t> run(sample.begin() + 28, sample.end());
    EXPECT_EQ(run, (std::vector<uint8_t>{0, 6, 0, 9, 0, 1, 1, 40, 255, 255, 255, 255}));
    EXPECT_EQ(BuildTimedTextSample(" \n", standard), (std::vector<uint8_t>{0, 0}));
    EXPECT_EQ(BuildTimedTextSample("<font color=red size=30>x</font>", standard).back(), 255);
    EXPECT_EQ(BuildTimedTextSample("<font color=cyan>x</font>", standard),
              BuildTimedTextSample("<font color=#00FFFF>x</font>", standard));
    const std::vector<uint8_t> cut = BuildTimedTextSample(std::string(4093, 'x') + "ü and more", standard);
    EXPECT_EQ(cut.size(), 4095u) << "no half character at the end";
}

TEST(TimedText, OnlyTagsAreTags) {
    for (const auto& [markup, text] :
         {std::pair("I <3 you. Do you <I>love</I> me?", "I <3 you. Do you love me?"),
          {"a < b <i", "a < b <i"},
          {"a <<font color=\"red\">b</font>>", "a <b>"},
          {"<laughs> <c.blue>So?</c><br/>", "<laughs> So?"},
          {"<center><a href=\"b\">So!</a></center>", "So!"}})
        EXPECT_EQ(RemoveMarkup(markup), text);
}

TEST(SubtitleFiles, SCCCaptions) {
    const std::vector<SCCCaption> captions = ReadSCCFile(
        "Scenarist_SCC V1.0\n\n00:00:01:00\t9420 9420 94G0\n00:00:03:15 942c\n00:00:03;15 942c\n");
    ASSERT_EQ(captions.size(), 3u);
    EXPECT_EQ(captions[1].time, 90000);
    EXPECT_EQ(captions[1].duration, 225045);
    EXPECT_EQ(captions[1].bytes.size(), 4u);
    EXPECT_EQ(captions[2].bytes.size(), 4u);
}

namespace {

/// One subpicture in a 2,048-byte pack of a program stream: shown at once, taken away after `stop` steps of
/// 1,024 ticks.
std::vector<uint8_t> MakeSubpicturePack(int stream, int stop) {
    ByteWriter unit;
    unit.BE16(4 + 2 + 7 + 6).BE16(6).BE16(0);  // whole size, control area, a little picture data
    unit.BE16(0).BE16(13).U8(1).U8(0xFF).U8(0);
    unit.BE16(uint32_t(stop)).BE16(13).U8(2).U8(0xFF);
    ByteWriter pack;
    pack.BE32(0x1BA).U8(0x44).Zeros(8).U8(0xF8);
    pack.BE32(0x1BD)
        .BE16(uint32_t(3 + 1 + unit.GetSize()))
        .U8(0x81)
        .U8(0)
        .U8(0)
        .U8(uint32_t(0x20 + stream))
        .Bytes(unit.Get());
    pack.Zeros(2048 - pack.GetSize());
    return pack.Take();
}

}  // namespace

TEST(SubtitleFiles, VobSubPicturesStayInTheirFile) {
    const ScratchFolder folder;
    std::vector<uint8_t> pictures;
    for (int stop : {45, 45, 900}) {
        const std::vector<uint8_t> pack = MakeSubpicturePack(1, stop);
        pictures.insert(pictures.end(), pack.begin(), pack.end());
    }
    WriteWholeFile(folder / "FILM.sub", pictures);
    Write(folder / "Film.mkv", "x");
    Write(folder / "Film.idx",
          "# VobSub index file, v7 (do not modify this line!)\nsize: 720x576\npalette: 000000, ffffff\nid: "
          "de, index: 1\n"
          "timestamp: 00:00:01:000, filepos: 000000000\ntimestamp: 00:00:01:000, filepos: 000000800\n"
          "delay: 00:00:01:000\ntimestamp: 00:00:03:000, filepos: 000001000\ntimestamp: 00:00:09:000, "
          "filepos: 0000f0000\n"
          "id: fr, index: 2\nid: en, index: 3\ntimestamp: 00:00:01:000, filepos: 0000f0000\n");
    const std::vector<SubtitleTrackSource> files = SubtitleFileImporter::Import(TFSSpec(folder / "Film.mkv"));
    ASSERT_EQ(files.size(), 2u);
    EXPECT_EQ(files[0].language, Language("deu"));
    EXPECT_EQ(files[1].language, Language("eng"));
    ASSERT_EQ(files[0].pictures.size(), 3u);
    EXPECT_EQ(files[0].pictures[0].duration, 512);
    EXPECT_EQ(files[0].pictures[1].time, 4000);
    EXPECT_EQ(files[0].pictures[1].position, 4096);

    Movie movie;
    movie.NewTrack(720, 576, 0);
    const Track* const track = BuildSubtitleTrack(movie, files[0], 7);
    ASSERT_TRUE(track);
    EXPECT_EQ(track->GetID(), 7u);
    EXPECT_EQ(track->GetMedia().GetFormat(), FourCC("SPU "));
    EXPECT_EQ(track->GetEdits().size(), 2u);  // nothing, then the pictures
}

TEST(SubtitleFiles, FramesAreCountedAtTheFilmsRate) {
    const ScratchFolder folder;
    MakeClip(folder / "film.mkv", "-c:v libx264 -preset ultrafast", 4, "320x240", "24");
    Write(folder / "film.sub", "{48}{72}Hello\n");
    std::unique_ptr<Movie> movie;
    ASSERT_EQ(OpenMovieFromSource(TFSSpec(folder / "film.mkv"), movie), noErr);
    const auto reader = FrameReader::Open(*movie, {.subtitle = int32_t(movie->GetTrackCount())});
    std::vector<double> times;
    while (const std::optional<ReaderItem> item = reader->Read())
        if (item->subtitle) times.push_back(double(item->time) / kReaderTimeScale);
    ASSERT_FALSE(times.empty());
    EXPECT_NEAR(times[0], 2, 0.01);
}

TEST(SubtitleFiles, PicturesThatTheFileLacksAreNoticed) {
    const ScratchFolder folder;
    MakeClip(folder / "film.mkv", "-c:v libx264 -preset ultrafast", 4);
    std::vector<uint8_t> pictures = MakeSubpicturePack(1, 45);
    Write(folder / "film.idx",
          "id: en, index: 0\ntimestamp: 00:00:01:000, filepos: 000000000\n"
          "timestamp: 00:00:03:000, filepos: 000000800\n");
    const auto lacksSubtitles = [&](const std::vector<uint8_t>& second, std::vector<ReaderTimeRange> cuts) {
        std::vector<uint8_t> both = pictures;
        both.insert(both.end(), second.begin(), second.end());
        WriteWholeFile(folder / "film.sub", both);
        std::unique_ptr<Movie> movie;
        EXPECT_EQ(OpenMovieFromSource(TFSSpec(folder / "film.mkv"), movie), noErr);
        const Track& subtitles = movie->GetTrack(movie->GetTrackCount() - 1);
        EXPECT_EQ(subtitles.GetMedia().GetFormat(), FourCC("SPU "));
        const auto reader =
            FrameReader::Open(*movie, {.subtitle = int32_t(subtitles.GetID()), .cuts = std::move(cuts)});
        while (reader->Read()) {
        }
        return reader->GetLoss().lacksSubtitles;
    };
    EXPECT_FALSE(lacksSubtitles(pictures, {}));
    EXPECT_TRUE(lacksSubtitles({}, {}));
    EXPECT_TRUE(lacksSubtitles(std::vector<uint8_t>(2048), {}));
    EXPECT_FALSE(lacksSubtitles({}, {{2 * kReaderTimeScale, 4 * kReaderTimeScale}}));
}

namespace {

/// A text every three seconds.
std::string MakeSRT(int count, const std::string& words = "Grüße, Straße") {
    std::string text;
    for (int i = 0; i < count; ++i) {
        char times[64];
        std::snprintf(times, sizeof times, "%d\n00:00:%02d,000 --> 00:00:%02d,000\n", i + 1, 3 * i,
                      3 * i + 2);
        text += times + words + "\n\n";
    }
    return text;
}

std::string MakeVobSubIndex() {
    return "id: en, index: 0\ntimestamp: 00:00:01:000, filepos: 000000000\n"
           "timestamp: 00:00:03:000, filepos: 000000800\n";
}

std::string MakeVobSubPictures() {
    const std::vector<uint8_t> pack = MakeSubpicturePack(1, 45);
    const std::string text(pack.begin(), pack.end());
    return text + text;
}

std::string Cut(std::string text, const std::string& behind) {
    return text.substr(0, text.find(behind) + behind.size());
}

std::string Hole(std::string text, size_t start, size_t length) {
    return text.replace(start, length, length, '\0');
}

}  // namespace

// Each stands beside a film of a minute.
TEST(SubtitleFiles, DamageIsToldFromOddHabits) {
    const std::string whole = MakeSRT(20), russian = MakeSRT(20, "Привет"), index = MakeVobSubIndex(),
                      pictures = MakeVobSubPictures(),
                      script = "[Script Info]\n[Events]\nDialogue: 0,0:00:01.00,0:00:03.50,,,,,,,A\n";
    std::string sami = "<SAMI>\n<BODY>\n";
    for (int second = 0; second < 60; second += 3)
        sami += "<SYNC START=" + std::to_string(second) + "000>A.\n";
    struct Case {
        const char* name;
        std::string text;
        size_t tracks;
        bool isDamaged;
        std::string pictures = {};
    };
    const Case cases[] = {
        {"f.srt", whole, 1, false},
        {"f.srt", whole.substr(0, whole.size() - 2), 1, false},
        {"f.srt", whole + std::string(99, '\0'), 1, false},
        {"f.srt", whole + "21", 1, false},
        {"f.srt", whole + "2010\n\nTranslated by A", 1, false},
        {"f.srt", MakeSRT(10), 1, false},  // the second half is silent
        {"f.srt", Cut(MakeSRT(10, "Ja."), "00:00:29,000\nJa."), 1, false},
        {"f.srt", Cut(MakeSRT(17), "17\n00:00:48,000 --> 00:00:50,000\nGrüße"), 1, false},  // credits
        {"f.srt", "1\n00:00:01,000 --> 00:00:20,000\nA", 1, false},
        {"f.srt", whole + "21\n00:00:59,000 --> 00:01:00,000\nSch\xF6n gr\xFC\xDF\x65n\n", 1, false},
        {"f.srt", Cut(whole, "00:00:30,000 --> 00:00:32,000\n") + "1984\n", 1, false},
        {"f.srt", "", 0, false},
        {"f.srt", "\xEF\xBB\xBF\r\n", 0, false},
        {"f.srt", "1\n00:00:00,000 --> 00:00:00,000\n\n", 0, false},
        {"f.ass", script, 1, false},
        {"f.ass", Cut(script, "[Events]\n"), 0, false},
        {"f.ass", "[events]" + script.substr(script.find("\nD")), 1, false},
        {"f.smi", "<smil></smil>", 0, false},
        {"f.smi", Cut(sami, "<SYNC START=30000>A.\n") + "</BODY>\n</SAMI>\n", 1, false},
        {"f.smi", Cut(sami, "<SYNC START=30000>A.\n") + "<SYNC START=32000>&nbsp;\n", 1, false},
        {"f.sub", "a matrix", 0, false},
        {"f.sub", "{25}{50}A\n{60}{70}B\nTranslated by A\n", 1, false},
        {"f.idx", "chapters: 3\n", 0, false},
        {"f.idx", std::string(99, '\0') + "frames", 0, false},
        {"f.idx", index, 1, false, pictures},

        {"f.srt", Cut(whole, "00:00:30,000 --> 00:00:32,000\nGr"), 1, true},
        {"f.srt", Cut(whole, "00:00:57,000 --> 00:0"), 1, true},
        {"f.srt", Cut(whole, "00:00:30,000 --> 00:00:32,000\n"), 1, true},
        {"f.smi", Cut(sami, "<SYNC START=30000>A.\n"), 1, true},
        {"f.srt", Cut(russian, "00:00:48,000 --> 00:00:50,000\n\xD0"), 1, true},
        {"f.srt", russian + "21\n00:00:59,000 --> 00:01:00,000\n\xC3\xE4\xE5?\n", 1, true},
        {"f.srt", Hole(whole, 300, 300), 1, true},
        {"f.srt", Hole(whole, 510, whole.size() - 510), 1, true},
        {"f.srt", Hole(whole, 0, whole.size()), 1, true},
        {"f.srt", "<html>Not found</html>", 1, true},
        {"f.srt", "WEBVTT\n\n00:01.000 --> 00:02.000\nA\n", 1, true},
        {"f.ass", Cut(script, "[Script"), 1, true},
        {"f.sub", pictures, 1, true},
        {"f.sub", "{25}{50}A\nbroken line\n{60}{70}B\n", 1, true},
        {"f.idx", index, 1, true},
        {"f.idx", index, 1, true, pictures.substr(0, 2048)},
        {"f.idx", Cut(index, "timestamp: 00:00:03"), 1, true, pictures},
        {"f.idx", Hole(index, 40, 30), 1, true, pictures},
    };
    for (const Case& c : cases) {
        const ScratchFolder folder;
        std::filesystem::create_directory(folder / "f.folder.srt");
        Write(folder / c.name, c.text);
        if (!c.pictures.empty()) Write(folder / "f.sub", c.pictures);
        auto files = SubtitleFileImporter::Import(TFSSpec(folder / "f.mkv"));
        const std::string about = std::string(c.name) + ": " + c.text;
        ASSERT_EQ(files.size(), c.tracks) << about;
        if (files.empty()) continue;
        files[0].CheckEnd(60, 25);
        EXPECT_EQ(files[0].GetDamagedFile(), c.isDamaged ? c.name : "") << about;
    }
}

TEST(SubtitleFiles, WhatLiesAroundDamageIsKept) {
    const std::string russian = MakeSRT(20, "Привет");
    for (const std::string& text : {Cut(russian, "20\n00:00:57,000 --> 00:00:59,000\nПриве\xD1"),
                                    Hole(russian, russian.find("\n00:00:30"), 99)}) {
        const ScratchFolder folder;
        Write(folder / "f.srt", text);
        const std::string shown = Show(SubtitleFileImporter::Import(TFSSpec(folder / "f.mkv")).at(0).cues);
        EXPECT_THAT(shown, testing::HasSubstr("0-2000 Привет; "));
        EXPECT_THAT(shown, testing::HasSubstr("57000-59000 Приве"));
    }
}

TEST(SubtitleFiles, AFewLettersInLatin1AmongUTF8) {
    const ScratchFolder folder;
    Write(folder / "f.srt", MakeSRT(19) + "20\n00:00:57,000 --> 00:00:59,000\nSch\xF6n gr\xFC\xDF\x65n\n");
    EXPECT_THAT(Show(SubtitleFileImporter::Import(TFSSpec(folder / "f.mkv")).at(0).cues),
                testing::EndsWith("57000-59000 Schön grüßen; "));
}

TEST(SubtitleFiles, DamagedFilesEndInTime) {
    std::mt19937 random(1);
    const std::string pieces[] = {"{",
                                  "}",
                                  "<",
                                  ">",
                                  "\\",
                                  "\n",
                                  "\n\n",
                                  "00:00:01,000 --> 00:00:02,000\n",
                                  "1\n",
                                  "<SYNC START=",
                                  "{25}{50}",
                                  "[Events]\nDialogue: ",
                                  ",",
                                  "[V4 Styles]\nStyle: ",
                                  "<P CLASS=a>",
                                  "<STYLE><!--",
                                  ".a{lang:",
                                  ";",
                                  "timestamp: ",
                                  "filepos: ",
                                  "id: x\n",
                                  "FORMAT=3\n",
                                  "9 ",
                                  "\xFF\xFE",
                                  "Scenarist_SCC V1.0\n",
                                  "00:00:01:00 9420"};
    const ScratchFolder folder;
    Write(folder / "f.mkv", "x");
    for (int round = 0; round < 300; ++round) {
        std::string text;
        for (unsigned i = random() % 60; i > 0; --i) text += pieces[random() % std::size(pieces)];
        for (const char* name : {"f.srt", "f.sub", "f.smi", "f.ass", "f.idx", "f.scc"})
            Write(folder / name, text);
        for (SubtitleTrackSource& file : SubtitleFileImporter::Import(TFSSpec(folder / "f.mkv"))) {
            Movie movie;
            BuildSubtitleTrack(movie, std::move(file));
        }
    }

    // A picture file without pictures, and an index that has most of it searched for each of its entries.
    WriteWholeFile(folder / "g.sub", std::vector<uint8_t>(8 << 20));
    std::string index = "id: en\n";
    for (int i = 0; i < 200'000; ++i) {
        char entry[64];
        std::snprintf(entry, sizeof entry, "timestamp: %02d:%02d:%02d:000, filepos: %08x\n", i / 3600,
                      i / 60 % 60, i % 60, i % 2 == 0 ? 0 : 0x7FF800);
        index += entry;
    }
    Write(folder / "g.idx", index);
    Write(folder / "g.mkv", "x");
    const auto files = SubtitleFileImporter::Import(TFSSpec(folder / "g.mkv"));
    ASSERT_EQ(files.size(), 1u);
    EXPECT_EQ(files[0].GetDamagedFile(), "g.idx");
}
