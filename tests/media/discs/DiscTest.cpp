// Discs as free tools write them, and folder structures that none writes, built from their formats.
#include "core/BitStream.h"
#include "core/ByteWriter.h"
#include "media/discs/ClipTables.h"
#include "media/discs/DVDTitleSet.h"
#include "media/discs/DiscFolders.h"
#include "media/discs/DiscTitles.h"
#include "media/mpeg/MPEGAnalysis.h"
#include "media/mpeg/MPSFileInfo.h"
#include "media/sources/SourceFiles.h"
#include "media/sources/SourceScanner.h"
#include "platform/base/FileWatch.h"
#include "support/FaultyDisk.h"
#include "support/Tools.h"

namespace {

namespace fs = std::filesystem;

void WriteText(const std::string& path, const std::string& text) {
    fs::create_directories(fs::path(path).parent_path());
    WriteWholeFile(path, {text.begin(), text.end()});
}

std::vector<std::string> NamesOf(const SourceList& sources, const ScratchFolder& folder) {
    std::vector<std::string> names;
    for (const TFSSpec& source : sources)
        names.push_back(fs::relative(source.GetPOSIXPath(), folder.GetPath()));
    return names;
}
using Names = std::vector<std::string>;

/// A movie for a DVD with one subtitle from second 1 to 2.
std::string MakeDVDFilm(const ScratchFolder& folder, const std::string& name, double seconds) {
    const std::string plain = MakeClip(folder / "plain.mpg", "-target pal-dvd", seconds, "720x576");
    RunFFmpeg(
        "-f lavfi -i color=black:size=720x576,drawbox=100:400:300:60:white:fill -frames:v 1 -pix_fmt rgb24 " +
        Quoted(folder / "text.png"));
    WriteText(folder / "spu.xml",
              "<subpictures><stream><spu start=\"00:00:01.00\" end=\"00:00:02.00\" image=\"" +
                  folder / "text.png" + "\" transparent=\"000000\"/></stream></subpictures>");
    RunCommand("VIDEO_FORMAT=PAL spumux -s0 " + Quoted(folder / "spu.xml") + " < " + Quoted(plain) + " > " +
               Quoted(folder / name));
    return folder / name;
}

/// The bytes that the ranges of a title name.
std::vector<uint8_t> ReadRanges(const DiscTitle& title) {
    const std::shared_ptr<CBigFile> file = OpenMPEGFile(title.ranges[0].file, title.ranges);
    std::vector<uint8_t> bytes(size_t(file->GetLength()));
    file->ReadAt(bytes.data(), bytes.size(), 0);
    return bytes;
}

}  // namespace

TEST(Disc, TitlesOfADVD) {
    const ScratchFolder folder;
    const std::string short_ = MakeDVDFilm(folder, "short.mpg", 6);
    const std::string long_ = MakeDVDFilm(folder, "long.mpg", 10);
    WriteText(folder / "disc.xml", "<dvdauthor dest=\"" + folder / "disc" +
                                       "\"><vmgm/><titleset><titles>"
                                       "<video format=\"pal\"/><audio lang=\"de\"/><subpicture lang=\"en\"/>"
                                       "<pgc><vob file=\"" +
                                       long_ +
                                       "\" chapters=\"0,2,4\"/></pgc>"
                                       "<pgc><vob file=\"" +
                                       short_ + "\"/><vob file=\"" + long_ +
                                       "\"/></pgc>"
                                       "</titles></titleset></dvdauthor>");
    RunCommand("VIDEO_FORMAT=PAL dvdauthor -x " + Quoted(folder / "disc.xml"));

    SourceList sources = {TFSSpec(folder / "disc")};
    ScanDiscStructures(sources);
    ASSERT_EQ(NamesOf(sources, folder), Names{"disc/VIDEO_TS/VTS_01_1.VOB"});

    const std::vector<DiscTitle> titles = ScanDVDVideoTitleSet(sources[0]);
    ASSERT_EQ(titles.size(), 2u);
    EXPECT_NEAR(double(titles[0].ranges.GetDuration()) / 90000, 10, 0.1);
    EXPECT_NEAR(double(titles[1].ranges.GetDuration()) / 90000, 16, 0.1);
    EXPECT_EQ(titles[0].ranges.size(), 1u);  // its chapters lie side by side
    EXPECT_EQ(ScanDVDVideoTitleSet(sources[0], 2).at(0).number, 2);

    // The bytes play as long as the tables say.
    WriteWholeFile(folder / "title.mpg", ReadRanges(titles[0]));
    EXPECT_NEAR(std::stod(Probe(folder / "title.mpg", "-show_format")[0].at("duration")), 10, 0.2);

    const MPSAnalysis analysis = AnalyzeMPEGStreams(sources[0], 2, titles[1].ranges);
    ASSERT_EQ(analysis.status, noErr);
    EXPECT_EQ(analysis.info.titleOrProgram, 2);
    EXPECT_EQ(analysis.info.duration, titles[1].ranges.GetDuration());
    EXPECT_EQ(analysis.info.byteSize, titles[1].ranges.GetLength());
    ASSERT_EQ(analysis.info.audio.size(), 1u);
    EXPECT_EQ(analysis.info.audio[0].language, 0x646575);  // "deu"
    EXPECT_EQ(analysis.info.subtitles.at(0).language, 0x656E67);

    const std::vector<uint32_t>& palette = analysis.info.subpicturePalette;
    ASSERT_EQ(palette.size(), 16u);
    EXPECT_TRUE(
        std::any_of(palette.begin(), palette.end(), [](uint32_t c) { return (c & 0xF0F0F0) == 0xF0F0F0; }));

    // The table has a copy. Only a bad place in both is a loss.
    const std::string tablesFile = folder / "disc/VIDEO_TS/VTS_01_0.IFO";
    constexpr int kTriesOfOneFile = 2;
    for (const int failures : {kTriesOfOneFile, 2 * kTriesOfOneFile}) {
        const platform::FileWatch watch;
        SetBadPlace(2048, failures);
        const size_t titleCount = ScanDVDVideoTitleSet(sources[0]).size();
        SetBadPlace(-1);
        const bool isOneWhole = failures == kTriesOfOneFile;
        EXPECT_EQ(titleCount, isOneWhole ? 2u : 0u);
        EXPECT_EQ(watch.GetUnreadableFiles(),
                  isOneWhole ? std::set<std::string>() : std::set<std::string>{tablesFile});
    }

    // The copy serves also when the table itself is damaged or gone; without both the set plays as one
    // stream.
    std::vector<uint8_t> tables = ReadWholeFile(tablesFile);
    std::fill_n(&tables[GetBE32(&tables[0xCC]) * 2048], 2048, uint8_t(0));  // the program chains
    WriteWholeFile(tablesFile, tables);
    EXPECT_EQ(ScanDVDVideoTitleSet(sources[0]).size(), 2u);
    fs::remove(tablesFile);
    EXPECT_EQ(ScanDVDVideoTitleSet(sources[0]).size(), 2u);
    fs::remove(folder / "disc/VIDEO_TS/VTS_01_0.BUP");
    EXPECT_TRUE(ScanDVDVideoTitleSet(sources[0]).empty());
}

TEST(Disc, TitlesThatOnlyRepeatOthersAreNoFilms) {
    // What the titles play, in half minutes of the disc, and the numbers of those that stay.
    using Pieces = std::vector<std::pair<int, int>>;
    struct Case {
        const char* disc;
        std::vector<Pieces> titles;
        std::vector<int32_t> films;
    };
    const Pieces first = {{0, 40}}, second = {{40, 80}}, third = {{80, 120}};
    for (const Case& c : {
             Case{"play all", {{{0, 120}}, first, second, third}, {2, 3, 4}},
             {"play all but one, and one twice",
              {first, second, third, {{0, 40}, {40, 80}}, first},
              {1, 2, 3}},
             {"play all without the credits",
              {first, second, third, {{0, 38}, {40, 78}, {80, 118}}},
              {1, 2, 3}},
             {"one is nowhere else", {{{0, 120}}, first, second}, {1, 2, 3}},
             {"another order", {{{0, 40}, {80, 120}}, {{80, 120}, {0, 40}}}, {1, 2}},
             {"a longer version, and its new scene", {{{0, 40}, {50, 90}}, {{0, 90}}, {{40, 50}}}, {1, 2, 3}},
             {"parts in common", {{{0, 40}, {80, 90}}, {{40, 80}, {80, 90}}}, {1, 2}},
             {"without the logo, too", {{{1, 40}}, {{0, 40}}, {{40, 80}}}, {2, 3}},
         }) {
        std::vector<DiscTitle> titles;
        for (const Pieces& pieces : c.titles) {
            titles.push_back({int32_t(titles.size()) + 1, {}});
            for (const auto& [start, end] : pieces)
                titles.back().ranges.push_back(
                    {{}, start, end - start, (end - start) * kShortestDiscTitle / 2});
        }
        KeepFilms(titles);
        std::vector<int32_t> films;
        for (const DiscTitle& title : titles) films.push_back(title.number);
        EXPECT_EQ(films, c.films) << c.disc;
    }
}

TEST(Disc, TitlesThatRepeatTheirCellsStaySmall) {
    // 50 of 99 titles have 400 chapters, each in a chain of its own; all chains have the same 255 cells.
    constexpr uint32_t kTitles = 99, kChains = 400, kCells = 255, kSector = 2048;
    constexpr uint32_t kFirstChapter = 8 + 4 * kTitles, kLastChapter = kFirstChapter + 4 * kChains;
    ByteWriter out;
    out.Text("DVDVIDEO-VTS").Zeros(0xC8 - 12).BE32(1).BE32(2).Zeros(kSector - 0xD0);
    out.BE16(kTitles).BE16(0).BE32(kLastChapter - 1);
    for (uint32_t i = 0; i < kTitles; ++i) out.BE32(i % 2 == 0 ? kFirstChapter : kLastChapter);
    for (uint32_t i = 1; i <= kChains; ++i) out.BE16(i).BE16(1);
    out.Zeros(kSector - kLastChapter);
    out.BE16(kChains).Zeros(6);
    for (uint32_t i = 0; i < kChains; ++i) out.BE32(0).BE32(8 + 8 * kChains);
    out.Zeros(3).U8(kCells).Zeros(0xE8 - 4).BE16(0xEA);
    constexpr uint32_t kOneMinute = 0x00010040;  // in BCD, with 25 frames a second
    for (uint32_t i = 0; i < kCells; ++i)
        out.Zeros(4).BE32(kOneMinute).BE32(i % 2 * 400).Zeros(8).BE32(i % 2 * 400 + 399);

    const ScratchFolder folder;
    WriteWholeFile(folder / "VTS_01_0.IFO", out.Take());
    // The film is there, or the copy broke off and lacks its second half.
    for (const int sectors : {800, 400}) {
        WriteText(folder / "VTS_01_1.VOB", std::string(size_t(sectors) * kSector, 'a'));
        const std::vector<DiscTitle> titles = ScanDVDVideoTitleSet(TFSSpec(folder / "VTS_01_1.VOB"));
        ASSERT_EQ(titles.size(), 50u);
        const double minutes = double(titles[0].ranges.GetDuration()) / (60 * 90000);
        EXPECT_GE(minutes, 2) << sectors;
        EXPECT_LE(minutes, 8) << sectors;
    }
}

TEST(Disc, ADVDsTablesTellTheFirstAngleAndEachTrack) {
    constexpr size_t kSector = 2048;
    const ScratchFolder folder;
    WriteText(folder / "VTS_01_1.VOB", std::string(400 * kSector, 'a'));
    for (const bool isWide : {false, true}) {
        ByteWriter out;
        out.Text("DVDVIDEO-VTS").Zeros(0xC8 - 12).BE32(1).BE32(2).Zeros(0x200 - 0xD0);
        constexpr uint32_t kPCM = 4 << 13, kDTS = 6 << 13, kNoText = 0;
        out.U8(isWide ? 0x0C : 0).U8(0);
        out.BE16(2).BE16(kPCM).Text("de").Zeros(4).BE16(kDTS).Text("en").Zeros(4).Zeros(0x254 - 0x214);
        out.BE16(2).BE16(kNoText).Text("fr").Zeros(2).BE16(kNoText).Text("it").Zeros(2);
        out.Zeros(kSector - 0x262);
        // Two titles, each with a chapter in a chain of its own. The second one shows the same with the other
        // subtitles.
        constexpr uint32_t kCells = 4, kChainSize = 0xEA + 24 * kCells;
        out.BE16(2).BE16(0).BE32(23).BE32(16).BE32(20).BE16(1).BE16(1).BE16(2).BE16(1).Zeros(kSector - 24);
        out.BE16(2).Zeros(6).BE32(0).BE32(24).BE32(0).BE32(24 + kChainSize);
        for (const bool isSecond : {false, true}) {
            const size_t chain = out.GetSize();
            out.Zeros(3).U8(kCells).Zeros(8).BE16(0x8100).BE16(0x8200).Zeros(12);  // streams 1 and 2
            if (isSecond)
                out.Zeros(4).U8(0x85).U8(0x85).Zeros(0xE8 - 0x22);
            else
                out.U8(0x80).U8(0x81).Zeros(0xE8 - 0x1E);  // subtitles 0, and 1 for wide pictures
            out.BE16(0xEA);
            ASSERT_EQ(out.GetSize() - chain, 0xEAu);
            constexpr uint32_t kOneSecond = 0x00000140;
            uint32_t sector = 0;
            for (const uint32_t angle : {0x00, 0x50, 0xD0, 0x00}) {  // none, first of two, second, none
                out.U8(angle).Zeros(3).BE32(kOneSecond).BE32(sector).Zeros(8).BE32(sector + 99);
                sector += 100;
            }
        }
        WriteWholeFile(folder / "VTS_01_0.IFO", out.Take());

        const std::optional<DVDTitleSet> set = DVDTitleSet::Read(TFSSpec(folder / "VTS_01_1.VOB"));
        ASSERT_TRUE(set && set->titles.size() == 2);
        const DVDTitleSet::Title& title = set->titles[0];
        ASSERT_EQ(title.pieces.size(), 2u);
        EXPECT_EQ(title.pieces[0].lastSector, 199u);
        EXPECT_EQ(title.pieces[1].firstSector, 300u);
        ASSERT_EQ(title.audio.size(), 2u);
        EXPECT_EQ(title.audio[0].streamID, 0x1A1);
        EXPECT_EQ(title.audio[0].language, 0x646575);  // "deu"
        EXPECT_EQ(title.audio[1].streamID, 0x18A);
        EXPECT_EQ(title.audio[1].language, 0x656E67);  // "eng"
        ASSERT_EQ(title.subpictures.size(), 2u);
        EXPECT_EQ(title.subpictures[0].streamID, isWide ? 0x121 : 0x120);
        EXPECT_EQ(title.subpictures[1].language, 0x697461);  // "ita"
    }
}

TEST(Disc, TitleSetsFromNames) {
    struct Case {
        const char* name;
        int32_t dvd, hddvd, menu;
    };
    for (const Case& c : {Case{"VTS_02_1.VOB", 2, 0, 0},
                          {"vts_13_4.vob", 13, 0, 0},
                          {"VTS_02_0.VOB", 0, 0, 0},
                          {"VTS_2_1.VOB", 0, 0, 0},
                          {"HV012T01.EVO", 0, 12, 12},
                          {"hv003m02.evo", 0, 0, 3},
                          {"film.vob", 0, 0, 0}}) {
        EXPECT_EQ(DVDTitleSetFromVOBName(c.name), c.dvd) << c.name;
        EXPECT_EQ(HDDVDTitleSetFromEVOName(c.name), c.hddvd) << c.name;
        EXPECT_EQ(HDDVDTitleSetFromEVOName(c.name, true), c.menu) << c.name;
    }
}

void WritePlaylist(const std::string& bdmv, const std::string& name, const std::vector<std::string>& clips,
                   uint32_t seconds = 0) {
    ByteWriter out;
    out.Text("MPLS0200").BE32(40).Zeros(28).BE32(0).BE16(0).BE16(uint32_t(clips.size())).BE16(0);
    for (const std::string& clip : clips)
        out.BE16(20).Text(clip).Text("M2TS").Zeros(3).BE32(0).BE32(seconds * 45'000);
    fs::create_directories(bdmv + "/PLAYLIST");
    WriteWholeFile(bdmv + "/PLAYLIST/" + name, out.Take());
}

TEST(Disc, BluRayTitlesAreFilms) {
    const ScratchFolder folder;
    for (const int clip : {1, 2, 3, 4, 5, 6, 8})
        WriteText(folder / "Disc/BDMV/STREAM/0000" + std::to_string(clip) + ".m2ts", "film");
    const std::vector<std::string> lists[] = {
        {"00001", "00003", "00002"},
        {"00001", "00002", "00003"},           // the same in another order
        {"00004", "00004", "00004"},           // a menu that goes round
        {"00001", "00004", "00005"},           // another version of the film
        {"00001", "00003", "00002", "00004"},  // only strings the first two together
        {"00006", "00007", "00009"},           // lacks two
        {"00007"},
    };
    for (size_t i = 0; i < std::size(lists); ++i)
        WritePlaylist(folder / "Disc/BDMV", "0000" + std::to_string(i) + ".mpls", lists[i]);
    const auto listFilms = [&](const char* clip) {
        std::string text;
        for (const std::vector<TFSSpec>& film : ListBluRayFilms(TFSSpec(folder / clip))) {
            for (const TFSSpec& file : film) text += file.GetNameBytes()[4];
            text += ' ';
        }
        return text;
    };
    const char* const kClip = "Disc/BDMV/STREAM/00001.m2ts";
    EXPECT_EQ(listFilms(kClip), "132 4 145 67 8 ");
    EXPECT_EQ(ListDiscTitleFiles(TFSSpec(folder / "Disc")).size(), 4u);
    EXPECT_TRUE(IsBluRayClip(TFSSpec(folder / kClip)));

    // Lists under a minute are no films, so they don't stand in for one that strings them together.
    for (const char* clip : {"1", "2", "3"})
        WriteText(folder / "Short/BDMV/STREAM/0000" + clip + ".m2ts", "film");
    for (const auto& [seconds, films] : {std::pair(40u, "123 1 2 3 "), {70u, "1 2 3 "}}) {
        WritePlaylist(folder / "Short/BDMV", "00000.mpls", {"00001", "00002", "00003"}, seconds);
        for (const char* clip : {"00001", "00002", "00003"})
            WritePlaylist(folder / "Short/BDMV", clip + std::string(".mpls"), {clip}, seconds);
        EXPECT_EQ(listFilms("Short/BDMV/STREAM/00001.m2ts"), films);
    }

    fs::rename(folder / "Disc", folder / "AVCHD");
    EXPECT_FALSE(IsBluRayClip(TFSSpec(folder / "AVCHD/BDMV/STREAM/00001.m2ts")));
    EXPECT_EQ(ListDiscTitleFiles(TFSSpec(folder / "AVCHD")).size(), 7u);
}

TEST(Disc, BluRayClipsComeInTheOrderOfTheTitles) {
    const ScratchFolder folder;
    const std::string bdmv = folder / "PRIVATE/AVCHD/BDMV";
    for (const char* clip : {"00000.MTS", "00001.MTS", "00002.MTS", "00003.MTS"})
        WriteText(bdmv + "/STREAM/" + clip, "film");
    WritePlaylist(bdmv, "00000.MPL", {"00001"});
    std::vector<std::string> clips(60'000, "00001");
    clips[0] = "00002";
    WritePlaylist(bdmv, "00001.MPL", clips);
    // Titles that all play playlist 1. Read for each of them, it would take minutes.
    constexpr int kTitles = 60'000;
    ByteWriter index, objects;
    index.Text("INDX0200").BE32(40).Zeros(28).BE32(40).Zeros(24).BE16(kTitles);
    for (int i = 0; i < kTitles; ++i) index.U8(0x40).Zeros(5).BE16(0).Zeros(4);
    objects.Text("MOBJ0200")
        .Zeros(32)
        .BE32(20)
        .BE32(0)
        .BE16(1)
        .BE16(0)
        .BE16(1)
        .BE32(0x22800000)
        .BE32(1)
        .BE32(0);
    WriteWholeFile(bdmv + "/INDEX.BDM", index.Take());
    WriteWholeFile(bdmv + "/MOVIEOBJ.BDM", objects.Take());

    // The card's root: cameras keep other movies beside those.
    WriteText(folder / "DCIM/100/IMG_1.MP4", "film");
    WriteText(folder / "PRIVATE/M4ROOT/CLIP/C0001.MP4", "film");
    SourceList sources = {TFSSpec(folder.GetPath().string())}, setAside;
    ScanDiscStructures(sources);
    ExpandSourceFolders(sources, setAside);
    const std::string streams = "PRIVATE/AVCHD/BDMV/STREAM/";
    EXPECT_EQ(NamesOf(sources, folder),
              (Names{"DCIM/100/IMG_1.MP4", streams + "00002.MTS", streams + "00001.MTS",
                     streams + "00000.MTS", streams + "00003.MTS", "PRIVATE/M4ROOT/CLIP/C0001.MP4"}));
    sources = {TFSSpec(folder / "PRIVATE/AVCHD")};
    ScanDiscStructures(sources);
    EXPECT_EQ(sources.size(), 4u);
}

TEST(Disc, BluRayClipsHaveTheLanguagesOfTheirTables) {
    const ScratchFolder folder;
    fs::create_directories(folder / "BDMV/STREAM");
    fs::create_directories(folder / "BDMV/CLIPINF");
    const std::string clip =
        MakeClip(folder / "BDMV/STREAM/00007.m2ts", "-c:v libx264 -c:a ac3 -mpegts_m2ts_mode 1");
    ByteWriter out;
    out.Text("HDMV0200").BE32(0).BE32(40).Zeros(24).BE32(0).U8(0).U8(1).BE32(0).BE16(0x100).U8(2).U8(0);
    out.BE16(0x1011).U8(5).U8(0x1B).Zeros(4).BE16(0x1100).U8(5).U8(0x81).U8(0x31).Text("jpn");
    WriteWholeFile(folder / "BDMV/CLIPINF/00007.clpi", out.Take());
    const MPSAnalysis analysis = AnalyzeMPEGStreams(TFSSpec(clip));
    EXPECT_EQ(analysis.info.audio.at(0).language, 0x6A706E);
    EXPECT_TRUE(analysis.name.IsEmpty());

    // What the clip says itself counts more.
    MakeClip(clip,
             "-c:v libx264 -c:a ac3 -mpegts_m2ts_mode 1 -metadata:s:a:0 language=fra "
             "-disposition:a:0 visual_impaired");
    const MPSAudioInfo audio = AnalyzeMPEGStreams(TFSSpec(clip)).info.audio.at(0);
    EXPECT_EQ(audio.language, 0x667261);
    EXPECT_EQ(audio.kind, 2);
}

TEST(Disc, HDDVDTitlesFromThePlaylist) {
    const ScratchFolder folder;
    WriteText(folder / "HVDVD_TS/HV001T01.EVO", std::string(5000, 'a'));
    WriteText(folder / "HVDVD_TS/HV001T02.EVO", std::string(3000, 'b'));
    WriteText(folder / "ADV_OBJ/VPLST000.XPL",
              "<Playlist><TitleSet timeBase=\"60fps\"><Title titleNumber=\"1\"><PrimaryAudioVideoClip "
              "src=\"file:///dvddisc/HVDVD_TS/HV001T02.MAP\" titleTimeBegin=\"00:00:00:00\" "
              "titleTimeEnd=\"00:01:30:30\"/>"
              "<PrimaryAudioVideoClip src=\"file:///dvddisc/HVDVD_TS/HV001T03.MAP\" "
              "titleTimeBegin=\"00:01:30:30\" titleTimeEnd=\"00:01:40:30\"/>"
              "</Title><Title titleNumber=\"2\"><PrimaryAudioVideoClip "
              "src=\"file:///dvddisc/HVDVD_TS/HV009T01.MAP\"/></Title>"
              "</TitleSet></Playlist>");
    SourceList sources = {TFSSpec(folder.GetPath().string())};
    ScanDiscStructures(sources);
    ASSERT_EQ(NamesOf(sources, folder), Names{"HVDVD_TS/HV001T01.EVO"});
    const std::vector<DiscTitle> titles = ScanHDDVDTitleSet(sources[0]);
    ASSERT_EQ(titles.size(), 1u);
    // One of its clips is gone, and missed.
    EXPECT_EQ(titles[0].ranges.GetDuration(), 100 * 90000 + 45000);
    EXPECT_EQ(ReadRanges(titles[0]), std::vector<uint8_t>(3000, 'b'));
    EXPECT_GT(titles[0].ranges.GetLength(), 3000);
}

TEST(Disc, ClipsThatAreGoneComeWithTheOthers) {
    const ScratchFolder folder;
    const auto list = [&](const std::string& name) {
        SourceList sources = {TFSSpec(folder / name)}, setAside;
        ScanDiscStructures(sources);
        ExpandSourceFolders(sources, setAside);
        return NamesOf(sources, folder);
    };
    const auto write = [&](const std::vector<std::string>& names) {
        for (const std::string& name : names) WriteText(folder / name, "film");
    };
    // Tracks 2, 3 (twice) and 11 of the disc; the first holds its tables.
    ByteWriter entries;
    entries.Text("ENTRYVCD").U8(2).U8(0).BE16(4);
    for (const int track : {0x02, 0x03, 0x03, 0x11}) entries.U8(uint32_t(track)).Zeros(3);
    fs::create_directories(folder / "VCD/vcd");
    WriteWholeFile(folder / "VCD/vcd/entries.vcd", entries.Take());
    write({"VCD/mpegav/avseq02.dat"});
    EXPECT_EQ(list("VCD"),
              (Names{"VCD/mpegav/avseq02.dat", "VCD/mpegav/avseq01.dat", "VCD/mpegav/avseq10.dat"}));
    write({"VCD/mpegav/wedding.dat"});
    EXPECT_EQ(list("VCD").size(), 2u) << "a person's own names say nothing of the tracks";

    const std::string profile =
        "<MediaProfile><Contents><Material uri='./Clip/C0001.MXF'/><Material uri='./Clip/C0002.MXF'/>"
        "<Material uri='./Edit/E0001.SMI'/><Material uri='./link/private.mxf'/>"
        "<Material uri='../gone.mxf'/></Contents></MediaProfile>";
    for (const char* card : {"XDCAM", "previews", "M4ROOT"})
        WriteText(folder / card + std::string("/MEDIAPRO.XML"), profile);
    write({"private/private.mxf", "XDCAM/Clip/c0001.mxf", "XDCAM/Sub/C0001S01.MXF", "M4ROOT/Clip/C0001.MXF",
           "previews/Sub/C0001S01.MXF", "P2/CONTENTS/PROXY/0002CD.MP4"});
    fs::create_directories(folder / "previews/Clip");
    fs::create_directory_symlink(folder / "private", folder / "XDCAM/link");
    EXPECT_EQ(list("XDCAM"), (Names{"XDCAM/Clip/c0001.mxf", "XDCAM/Clip/C0002.MXF"}));
    EXPECT_EQ(list("M4ROOT").size(), 1u) << "clips of consumers' cards are deleted one by one";
    EXPECT_EQ(list("previews").size(), 1u);

    write({"P2/CONTENTS/AUDIO/0002CD00.MXF", "P2/CONTENTS/CLIP/0001AB.XML", "P2/CONTENTS/CLIP/0002CD.XML",
           "P2/CONTENTS/VIDEO/0002CD.MXF"});
    EXPECT_EQ(list("P2"), (Names{"P2/CONTENTS/VIDEO/0002CD.MXF", "P2/CONTENTS/VIDEO/0001AB.MXF"}));
    fs::create_symlink(folder / "private/private.mxf", folder / "P2/CONTENTS/AUDIO/0002CD01.MXF");
    EXPECT_EQ(NamesOf(FindSeparateAudio(TFSSpec(folder / "P2/CONTENTS/VIDEO/0002CD.MXF")).files, folder),
              (Names{"P2/CONTENTS/AUDIO/0002CD00.MXF"}));
    write({"BD/BDAV/CLIPINF/00001.clpi", "BD/BDAV/CLIPINF/00002.clpi", "BD/BDAV/STREAM/00001.m2ts"});
    EXPECT_EQ(list("BD"), (Names{"BD/BDAV/STREAM/00001.m2ts", "BD/BDAV/STREAM/00002.m2ts"}));
}

TEST(SourceScanner, FoldersBecomeTheirFilms) {
    const ScratchFolder folder;
    for (const char* name :
         {"a/film10.mkv", "a/film9.mkv", "a/notes.txt", "a/.hidden.mkv", "a/sound.wav", "a/deep/x.MP4",
          "b/readme.txt", "rec/Show.gorimr", "rec/Show.mpg", "rec/Show.ts", "rec/News.gorimr", "rec/News.mpg",
          "disc/VIDEO_TS/VTS_01_1.VOB", "disc/VIDEO_TS/VTS_01_2.VOB", "disc/VIDEO_TS/VTS_02_1.VOB",
          "loose/VTS_03_2.VOB", "loose/VTS_03_1.VOB", "own/film.mkv", "own/VIDEO_TS/VTS_01_1.VOB"})
        WriteText(folder / name, "something");
    WriteText(folder / "loose/VTS_04_1.VOB", "a title set that nobody asked for");
    fs::create_directory_symlink(folder.GetPath(), folder / "a/loop");

    SourceList sources, setAside;
    for (const char* name : {"a", "b", "rec", "loose/VTS_03_2.VOB", "loose/VTS_03_1.VOB",
                             "loose/VTS_03_0.IFO", "disc", "disc/VIDEO_TS/video_ts.ifo", "own"})
        sources.push_back(TFSSpec(folder / name));
    ScanDiscStructures(sources);
    ScanDVDProjects(sources);
    ExpandSourceFolders(sources, setAside);
    MergeSplitFileParts(sources);
    EXPECT_EQ(NamesOf(sources, folder),
              (Names{"a/deep/x.MP4", "a/film9.mkv", "a/film10.mkv", "b", "rec/News.mpg", "rec/Show.ts",
                     "loose/VTS_03_1.VOB", "disc/VIDEO_TS/VTS_01_1.VOB", "disc/VIDEO_TS/VTS_02_1.VOB",
                     "own/film.mkv", "own/VIDEO_TS/VTS_01_1.VOB"}));
    EXPECT_EQ(NamesOf(setAside, folder), Names{"b"});

    int asked = 0;
    SourceList all = {TFSSpec(folder.GetPath().string())};
    ExpandSourceFolders(all, setAside, [&] { return ++asked > 2; });
    EXPECT_LT(all.size(), 4u);
}

TEST(SourceScanner, ChaptersFollowTheirFilm) {
    const ScratchFolder folder;
    const Names inOrder = {"GH020011.MP4", "GH010012.MP4", "GH020012.MP4",  "GH030012.MP4",
                           "GH010013.MP4", "GOPR0007.MP4", "GP010007.MP4",  "GP020007.MP4",
                           "GP010008.MP4", "GOPR0009.MP4", "GoPro cut.mp4", "GX010012.MP4"};
    for (const std::string& name : inOrder) WriteText(folder / name, "film");
    const auto list = [&](SourceList sources) {
        SourceList setAside;
        ExpandSourceFolders(sources, setAside);
        return NamesOf(sources, folder);
    };
    EXPECT_EQ(list({TFSSpec(folder.GetPath().string())}), inOrder);
    const auto choose = [&](const Names& names) {
        SourceList files;
        for (const std::string& name : names) files.emplace_back(folder / name);
        return files;
    };
    EXPECT_EQ(list(choose({"GH010012.MP4", "GH010013.MP4", "GH020012.MP4"})),
              (Names{"GH010012.MP4", "GH020012.MP4", "GH010013.MP4"}));
    EXPECT_EQ(list(choose({"GH010013.MP4", "GH020012.MP4", "GH010012.MP4"})),
              (Names{"GH010013.MP4", "GH010012.MP4", "GH020012.MP4"}))
        << "the latest first";
}

TEST(SourceScanner, LeavesOutThePreviewsBesideClips) {
    const ScratchFolder folder;
    for (const char* name : {"GX010001.MP4", "GL010001.LRV", "GH010002.MP4", "GL010002.LRV", "GL010003.LRV",
                             "DJI_0001.MP4", "DJI_0001.LRF"})
        WriteText(folder / name, "FLV film film");
    SourceList sources = {TFSSpec(folder.GetPath().string())}, setAside;
    ExpandSourceFolders(sources, setAside);
    EXPECT_EQ(NamesOf(sources, folder),
              (Names{"DJI_0001.MP4", "GH010002.MP4", "GL010003.LRV", "GX010001.MP4"}))
        << "a preview without its clip is all that is left of it";
}

TEST(SourceScanner, TellsWhenAFolderHoldsTooMany) {
    const ScratchFolder folder;
    const auto expand = [&](int count) {
        WriteText(folder / "films/0.mkv", "something");
        for (int i = 1; i < count; ++i) {
            std::error_code exists;
            fs::create_hard_link(folder / "films/0.mkv", folder / ("films/" + std::to_string(i) + ".mkv"),
                                 exists);
        }
        SourceList sources = {TFSSpec(folder / "films")}, setAside;
        const TFSSpec unfinished = ExpandSourceFolders(sources, setAside);
        EXPECT_EQ(sources.size(), 9999u);
        return unfinished;
    };
    EXPECT_FALSE(expand(9999).IsValid());
    EXPECT_EQ(expand(10000), TFSSpec(folder / "films"));
}
