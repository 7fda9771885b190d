// The program as a person runs it.
#include "conversion/ConvertProgram.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <algorithm>
#include <string_view>
#include <thread>

namespace {

using testing::HasSubstr;
using testing::Not;

double Duration(const std::string& file) {
    return std::stod(
        RunCommand("ffprobe -v error -show_entries format=duration -of csv=p=0 " + Quoted(file)));
}

}  // namespace

TEST(KavelConvert, ConvertsWhatItCanAndSaysWhatItCant) {
    const ScratchFolder folder;
    MakeClip(folder / "film one.mkv", "-c:v libx264 -c:a aac", 2);
    MakeClip(folder / "clip.mpg", "-c:v mpeg2video -c:a mp2", 2);
    WriteWholeFile(folder / "broken.mp4", std::vector<uint8_t>(5000, 7));
    const std::string torn = MakeClip(folder / "torn.mp4", "-c:v libx264 -c:a aac", 2);
    std::filesystem::resize_file(torn, std::filesystem::file_size(torn) / 2);  // its header is at the end
    std::filesystem::create_directory(folder / "out");
    const Outcome outcome =
        Convert(folder, "--to out 'film one.mkv' broken.mp4 torn.mp4 clip.mpg missing.mov");
    EXPECT_EQ(outcome.status, 1);
    EXPECT_EQ(outcome.output, (folder / "out/film one.mp4") + "\n" + (folder / "out/clip.mp4") + "\n");
    EXPECT_THAT(outcome.errors, HasSubstr((folder / "broken.mp4") + ": “broken.mp4” is not a film"));
    EXPECT_THAT(outcome.errors, HasSubstr("“torn.mp4” is incomplete"));
    EXPECT_THAT(outcome.errors, HasSubstr("missing.mov"));
    for (const char* name : {"out/film one.mp4", "out/clip.mp4"}) {
        EXPECT_NEAR(Duration(folder / name), 2, 0.1);
        EXPECT_EQ(Probe(folder / name, "-select_streams v:0 -show_streams")[0].at("codec_name"), "h264");
        EXPECT_EQ(Probe(folder / name, "-select_streams a:0 -show_streams")[0].at("codec_name"), "aac");
    }
}

TEST(KavelConvert, CutsJoinsAndChoosesTracks) {
    const ScratchFolder folder;
    RunFFmpeg(
        "-f lavfi -i testsrc2=size=320x240:rate=25:duration=4 -f lavfi -i sine=frequency=440:duration=4 "
        "-f lavfi -i sine=frequency=2000:duration=4 -map 0 -map 1 -map 1 -map 2 -metadata:s:a:0 "
        "language=eng -metadata:s:a:1 language=ger -disposition:a:1 comment -metadata:s:a:2 language=ger "
        "-c:v libx264 -g 25 -c:a aac " +
        (folder / "two.mkv"));
    const Outcome info = Convert(folder, "--info two.mkv");
    EXPECT_EQ(info.status, 0);
    EXPECT_NE(info.output.find("audio 2: German (commentary)"), std::string::npos) << info.output;

    const Outcome cut =
        Convert(folder, "--encoder qt --preset h720 --audio german --cut 0:01-2 --cut 3,5- two.mkv");
    ASSERT_EQ(cut.status, 0) << cut.errors;
    const std::vector<uint8_t> file = ReadWholeFile(folder / "two.mp4");
    constexpr std::string_view kFast = "subme=2";  // the encoder notes its settings in the movie
    EXPECT_FALSE(std::ranges::search(file, kFast).empty()) << "the thorough encoder was at work";
    EXPECT_NEAR(Duration(folder / "two.mp4"), 2.5, 0.06);
    EXPECT_EQ(Probe(folder / "two.mp4", "-select_streams a -show_streams")[0].at("TAG:language"), "deu");
    // The German track, not the commentary, is the high tone: nothing is left of it below 1 kHz.
    const std::string volume =
        RunCommand("ffmpeg -hide_banner -i " + (folder / "two.mp4") +
                   " -af highpass=f=1500,volumedetect -vn -f null - 2>&1 | grep max_volume");
    EXPECT_GT(std::stod(volume.substr(volume.find("max_volume:") + 11)), -30) << volume;

    MakeClip(folder / "second.mpg", "-c:v mpeg2video -c:a mp2", 2, "640x360");
    const Outcome joined = Convert(folder, "--join --to . two.mkv second.mpg");
    ASSERT_EQ(joined.status, 0) << joined.errors;
    EXPECT_EQ(joined.output, (folder / "two[1].mp4") + "\n");
    EXPECT_NEAR(Duration(folder / "two[1].mp4"), 6, 0.1);
    const Outcome incomplete = Convert(folder, "--join two.mkv missing.mpg");
    EXPECT_EQ(incomplete.status, 1);
    EXPECT_EQ(incomplete.output, "") << "a film without one of its parts";
}

TEST(KavelConvert, JoinsTitlesWithoutSoundAndSubtitlesToAFilmWithBoth) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        printf '1\n00:00:00,000 --> 00:00:03,000\nHello\n' >in.srt; ff $V title.mkv
        ff $V $A -i in.srt -map 0 -map 1 -map 2 -metadata:s:a language=eng -metadata:s:s language=eng film.mkv
        for films in 'title.mkv film.mkv' 'title.mkv title.mkv'; do
            kavel-convert --join --audio en --subtitle en $films | grep -o 'title.mp4'; echo ${PIPESTATUS[0]}
        done)");
    EXPECT_EQ(outcome.output, "title.mp4\n0\n1\n") << outcome.errors;
    EXPECT_NEAR(Duration(folder / "title.mp4"), 6, 0.1);
}

TEST(KavelConvert, KeepsTheDayAFilmWasTaken) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        ff $V -metadata creation_time=2019-07-04T10:00:00Z a.mov; ff $V -c:v mpeg2video b.mpg
        TZ=UTC touch -d '2018-03-04 05:06:07' b.mpg
        kavel-convert a.mov b.mpg >/dev/null
        for film in a b; do ffprobe -v error -show_entries format_tags=creation_time -of csv=p=0 $film.mp4; done)");
    EXPECT_THAT(outcome.output, testing::MatchesRegex("2019-07-04T10:00:00.*\n2018-03-04T05:06:07.*\n"));
}

TEST(KavelConvert, KeepsTheSoundBeforeALateKeyPicture) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        ff ${V/d=3/d=9} ${A/d=3/d=9} -c:v libx264 -g 125 -x264opts scenecut=0 a.ts
        edit a.ts 'del d[:len(d) // 1880 * 188]'; kavel-convert a.ts)");
    EXPECT_THAT(outcome.errors, testing::HasSubstr("Only 4.")) << "of the pictures";
    EXPECT_NEAR(Duration(folder / "a.mp4"), 8.3, 0.5) << "4 s behind the key picture";
}

TEST(KavelConvert, CutsARawStreamWhoseLengthNobodyKnows) {
    const ScratchFolder folder;
    const Outcome outcome =
        RunScript(folder,
                  "ff $V -c:v mjpeg a.mjpeg; kavel-convert --cut 0-1 --cut 2.4- a.mjpeg\n"
                  "ff $V -c:v libx265 -x265-params log-level=none b.hevc; kavel-convert --cut 1- b.hevc");
    EXPECT_EQ(outcome.errors, "");
    EXPECT_NEAR(Duration(folder / "a.mp4"), 1.4, 0.05);
    EXPECT_NEAR(Duration(folder / "b.mp4"), 1, 0.01) << "to the picture";
}

TEST(KavelConvert, CutsFilmsThatHaveTheirHeadersOnlyOnce) {
    const ScratchFolder folder;
    // Who looks for a beginning in the longer one gives up before the end.
    const Outcome outcome = RunScript(folder, R"(
        ff ${V%3}24 -g 12 a.m2v; edit a.m2v 'h = d[:d.index(b"\0\0\1\xb8")]; d[:] = h + d.replace(h, b"")'
        ff -fflags +genpts -i a.m2v -t 3 -c copy b.mkv; kavel-convert --cut 0-1 a.m2v b.mkv)");
    EXPECT_EQ(outcome.errors, "");
    EXPECT_NEAR(Duration(folder / "a.mp4"), 23, 0.05);
    EXPECT_NEAR(Duration(folder / "b.mp4"), 2, 0.05);
}

TEST(KavelConvert, LosesNothingBetweenThePiecesOfARawStream) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"sh(
ff $V -q 2 a.m2v; ff $V -c:v libx264 -bf 2 -crf 20 b.h264
for film in a.m2v b.h264; do
  split -n 4 -d --additional-suffix=.${film#*.} $film $film
  kavel-convert --encoder QT --join $film?*
done)sh");
    EXPECT_EQ(outcome.errors, "");
    EXPECT_NEAR(Duration(folder / "a.m2v00.mp4"), 3, 0.01);
    EXPECT_NEAR(Duration(folder / "b.h26400.mp4"), 3, 0.01);
}

TEST(KavelConvert, NothingIsHeardWhereACameraWentOnInAnotherFile) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        ff $A -c:a aac all.aac; ff $V -t 1.52 -c:v libx264 pictures.mp4
        ff -i pictures.mp4 -t 1.5 -i all.aac -c copy GX010001.mp4
        ff -i pictures.mp4 -ss 1.5 -i all.aac -c copy GX020001.mp4
        mkdir out; kavel-convert --to out --join GX*.mp4 >/dev/null
        ffmpeg -hide_banner -ss 1 -t 1 -i out/GX010001.mp4 -af silencedetect=n=0.05:d=0.004 -f null - 2>&1 |
            grep silence_start)");
    EXPECT_EQ(outcome.output, "");
    EXPECT_NEAR(Duration(folder / "out/GX010001.mp4"), 3.04, 0.03);
}

TEST(KavelConvert, TwoAtOnceKeepBothResults) {
    const ScratchFolder one, two, results;
    MakeClip(one / "film.mp4", "-c:v libx264", 3);
    MakeClip(two / "film.mp4", "-c:v libx264", 6);
    const std::string arguments = "--to " + results.GetPath().string() + " film.mp4";
    std::thread other([&] { EXPECT_EQ(Convert(one, arguments).status, 0); });
    EXPECT_EQ(Convert(two, arguments).status, 0);
    other.join();
    EXPECT_NEAR(Duration(results / "film.mp4") + Duration(results / "film[1].mp4"), 9, 0.1);
}

TEST(KavelConvert, SaysThatAFilmForTheVideoServiceWasNotUploaded) {
    const ScratchFolder folder;
    MakeClip(folder / "in.avi", "-c:v mpeg4", 1);
    const Outcome outcome = Convert(folder, "--preset YouT in.avi");
    EXPECT_EQ(outcome.status, 1);
    EXPECT_EQ(outcome.output, (folder / "in.mp4") + "\n");
    EXPECT_THAT(outcome.errors, testing::HasSubstr("could not be uploaded"));
}

TEST(KavelConvert, ChannelsAndFoldersNameOnlyWhatHasNoName) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        ff $V -t 0.2 -metadata service_name='Das Erste' 20240105_201500.ts
        cp 20240105_201500.ts '2024 - Das Erste - Tatort.ts'; cp 20240105_201500.ts Осень.ts
        mkdir -p Trip/video_ts Walk; ff $V -t 1 -f vob Trip/video_ts/vts_01_1.vob
        cp Trip/video_ts/vts_01_1.vob Walk/VTS_02_1.VOB
        for recording in News/2024-01-0{1,2}.rec/00001 News/2024-01-02.rec/00002 The__Sea/2024-01-01.20.15.1-0.rec/00001 \
            1917/2024-01-01.rec/00001 Downloads/20240101/00001; do mkdir -p ${recording%/*}; cp 20240105_201500.ts $recording.ts; done
        HOME=$PWD kavel-convert --info *.ts */*/*.* Walk/*.VOB | grep ^name)");
    EXPECT_EQ(outcome.output,
              "name: 2024 - Das Erste - Tatort\nname: Das Erste 20240105_201500\nname: Осень\n"
              "name: 1917\nname: Das Erste 00001\n"
              "name: News 2024-01-01\nname: News 2024-01-02\nname: News 2024-01-02 #2\n"
              "name: The Sea\nname: Trip #1\nname: Walk #2\n");
}

TEST(KavelConvert, KeepsTheCoverThatAFilmHas) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        ff -f lavfi -i color=s=200x300 -frames:v 1 cover.jpg; ff -f lavfi -i color=s=20x30 -frames:v 1 small.png
        attach() { echo "-attach $2 -metadata:s:t:$1 mimetype=image/$3 -metadata:s:t:$1 filename=$2"; }
        ff $V -t 1 $(attach 0 small.png png) $(attach 1 cover.jpg jpeg) a.mkv
        ff $V -t 1 -i cover.jpg -map 0 -map 1 -c:v:1 copy -disposition:v:1 attached_pic b.mp4; mkdir out
        kavel-convert --to out a.mkv b.mp4 >log
        for film in out/*; do ff -i $film -map 0:v:1 -c copy -f image2pipe - | cmp - cover.jpg && echo same; done)");
    EXPECT_EQ(outcome.output, "same\nsame\n") << outcome.errors;
}

TEST(KavelConvert, TakesTheTitlesOfADiscFolder) {
    const ScratchFolder folder;
    std::filesystem::create_directories(folder / "Holiday/VIDEO_TS");
    std::filesystem::create_directories(folder / "Empty/VIDEO_TS");
    const std::string coding = "-c:v mpeg2video -c:a ac3 -f vob";
    MakeClip(folder / "Holiday/VIDEO_TS/VTS_01_1.VOB", coding, 4);
    const Outcome shortOnly = Convert(folder, "Holiday");
    EXPECT_EQ(shortOnly.output, (folder / "Holiday #1.mp4") + "\n") << shortOnly.errors;
    MakeClip(folder / "film.mp4", "-c:v libx264", 4);
    EXPECT_NE(Convert(folder, "--info film.mp4 Holiday").output.find("VTS_01_1"), std::string::npos);
    RunCommand("genisoimage -quiet -o " + Quoted(folder / "Trip.iso") + " " + Quoted(folder / "Holiday"));
    const Outcome image = Convert(folder, "Trip.iso");
    EXPECT_EQ(image.output + image.errors, (folder / "Trip #1.mp4") + "\n");
    RunCommand("cd " + Quoted(folder.GetPath()) + " && mkdir linked && ln -s ../Trip.iso linked");
    EXPECT_EQ(Convert(folder, "--info linked").status, 0);
    RunCommand("cd " + Quoted(folder.GetPath()) +
               " && mkdir films && cp film.mp4 films && genisoimage -quiet -o Films.iso films");
    EXPECT_EQ(Convert(folder, "--info Films.iso").status, 0);
    // All clips of a Blu-ray disc's image would pass for one stream.
    MakeClip(folder / "clip.ts", "-c:v mpeg2video", 4);
    RunCommand("cd " + Quoted(folder.GetPath()) +
               R"( && { head -c 32768 /dev/zero; printf '\0BEA01'; cat clip.ts; } >Disc.iso)");
    EXPECT_EQ(Convert(folder, "--info Disc.iso").status, 1);
    MakeClip(folder / "Holiday/VIDEO_TS/VTS_02_1.VOB", coding, 61, "160x128");
    const Outcome withFilm = Convert(folder, "--info Holiday");
    EXPECT_EQ(withFilm.output.find("VTS_01_1"), std::string::npos);
    EXPECT_NE(withFilm.output.find("VTS_02_1"), std::string::npos);
    EXPECT_EQ(Convert(folder, "--info Empty").status, 1);
}

TEST(KavelConvert, SaysWhatADiscLacks) {
    const ScratchFolder folder;
    // A DVD's only title, of whose three files the second is gone; and then all but the second.
    const Outcome dvd = RunScript(folder, R"(
        ff $V $A -target pal-dvd -s 352x288 a.mpg
        echo '<dvdauthor><vmgm/><titleset><titles><pgc><vob file="a.mpg"/></pgc></titles></titleset></dvdauthor>' >a.xml
        VIDEO_FORMAT=PAL dvdauthor -o DVD -x a.xml 2>log || exit 99
        cd DVD/VIDEO_TS; split -n 3 --numeric-suffixes=1 -a 1 --additional-suffix=.VOB VTS_01_1.VOB part
        for i in 1 2 3; do mv part$i.VOB VTS_01_$i.VOB; done; cd ../..
        mv DVD/VIDEO_TS/VTS_01_2.VOB .; kavel-convert DVD
        mv VTS_01_2.VOB DVD/VIDEO_TS; rm DVD/VIDEO_TS/VTS_01_[13].VOB; kavel-convert DVD)");
    EXPECT_EQ(dvd.status, 3);
    EXPECT_THAT(dvd.errors,
                testing::ContainsRegex(
                    "Only (1\\.[5-9]|2\\..) of the 3\\.. seconds.*\n.*Only [01]\\.. of the 3\\.. seconds"));

    // A title may leave out the end of a film.
    const Outcome shortened = RunScript(folder, R"sh(
        echo '<dvdauthor><vmgm/><titleset><titles><pgc><vob file="a.mpg"><cell start="0" end="1.5"/></vob>
            <vob file="a.mpg"/></pgc></titles></titleset></dvdauthor>' >d.xml
        VIDEO_FORMAT=PAL dvdauthor -o DVD4 -x d.xml 2>log || exit 99
        kavel-convert DVD4)sh");
    EXPECT_EQ(shortened.status, 0);
    EXPECT_EQ(shortened.errors, "");

    // A film and a short title: no menu for certain, so that one is told.
    const Outcome home = RunScript(folder, R"sh(
        ff -t 61 -f lavfi -i testsrc2=s=176x144:r=25 -f lavfi -i sine=d=61:r=48000 -target pal-dvd -s 352x288 b.mpg
        echo '<dvdauthor><vmgm/><titleset><titles><pgc><vob file="b.mpg"/></pgc><pgc><vob file="a.mpg"/></pgc>
            <pgc><vob file="a.mpg"/></pgc></titles></titleset></dvdauthor>' >e.xml
        VIDEO_FORMAT=PAL dvdauthor -o DVD5 -x e.xml 2>log || exit 99
        kavel-convert --info DVD5 | grep -c ^name; kavel-convert --info DVD5/VIDEO_TS/VTS_01_1.VOB | grep -c ^name)sh");
    EXPECT_EQ(home.output, "1\n3\n");
    EXPECT_THAT(home.errors, testing::MatchesRegex("[^\n]*short titles of “DVD5” were left out[^\n]*\n"));

    // Behind the first film all is empty: the beginning of the second title, and the whole third one.
    const Outcome emptied = RunScript(folder, R"sh(
        echo '<dvdauthor><vmgm/><titleset><titles><pgc><vob file="a.mpg"/></pgc><pgc><vob file="b.mpg" chapters="0,3"/>
            <vob file="a.mpg"/></pgc><pgc><vob file="b.mpg"/></pgc></titles></titleset></dvdauthor>' >b.xml
        VIDEO_FORMAT=PAL dvdauthor -o DVD2 -x b.xml 2>log || exit 99
        edit DVD2/VIDEO_TS/VTS_01_1.VOB "import os; a = os.path.getsize('a.mpg'); d[a:] = bytes(len(d) - a)"
        kavel-convert DVD2/VIDEO_TS/VTS_01_1.VOB)sh");
    EXPECT_EQ(emptied.status, 1);
    EXPECT_THAT(
        emptied.errors,
        testing::ContainsRegex(
            "Titles of “VTS_01_1.VOB” that can’t be read: 1\\..*\n.*Only 0:00:0[23] of the 0:01:0[34]"));

    // More of the beginning is empty than is usually read to find the first pictures.
    const Outcome late = RunScript(folder, R"sh(
        echo '<dvdauthor><vmgm/><titleset><titles><pgc><vob file="b.mpg"/></pgc></titles></titleset></dvdauthor>' >c.xml
        VIDEO_FORMAT=PAL dvdauthor -o DVD3 -x c.xml 2>log || exit 99
        edit DVD3/VIDEO_TS/VTS_01_1.VOB "d[:9 << 20] = bytes(9 << 20)"
        kavel-convert DVD3; kavel-convert --cut 0-40 DVD3)sh");
    EXPECT_THAT(late.errors,
                testing::MatchesRegex("[^\n]*Only 0:00:2[0-9] of the 0:01:0[01] hours of [^\n]*\n"))
        << "behind the cut nothing is missing";

    // A Blu-ray title of three clips: one is gone and one, by its table, was more than the snippet that is
    // left.
    const Outcome bluRay = RunScript(folder, R"sh(
        mkdir -p BD/BDMV/{STREAM,PLAYLIST,CLIPINF}; cd BD/BDMV
        ff $V $A -mpegts_m2ts_mode 1 STREAM/00001.m2ts; ff $V $A -t 1 -mpegts_m2ts_mode 1 STREAM/00003.m2ts; touch PLAYLIST/00000.mpls CLIPINF/00003.clpi
        edit PLAYLIST/00000.mpls "d += b'MPLS0200' + struct.pack('>I34xHH', 40, 3, 0)
for clip in b'00001', b'00002', b'00003': d += struct.pack('>H5s4s11x', 20, clip, b'M2TS')"
        edit CLIPINF/00003.clpi "d += b'HDMV0200' + struct.pack('>4xI40xI20x', 60, 99999)"
        kavel-convert ../../BD)sh");
    EXPECT_EQ(bluRay.status, 1);
    EXPECT_THAT(bluRay.errors,
                testing::ContainsRegex("00002.m2ts” could not.*\n.*00003.m2ts” breaks off after [01]"));

    // An HD DVD's playlist knows only times, and rounds them. Of the first of two clips a third is left, in
    // whole packs.
    const Outcome hdDVD = RunScript(folder, R"sh(
        mkdir -p HD/{HVDVD_TS,ADV_OBJ}; cd HD
        for i in 1 2; do
          ff $V $A -c:v mpeg2video -f vob HVDVD_TS/HV001T0$i.EVO
          clips+="<PrimaryAudioVideoClip src='HV001T0$i.MAP' titleTimeEnd='00:00:03:30' titleTimeBegin='00:00:00:00'/>"
        done
        echo "<Playlist><TitleSet><Title>$clips</Title></TitleSet></Playlist>" >ADV_OBJ/VPLST000.XPL
        kavel-convert ../HD; evo=HVDVD_TS/HV001T01.EVO
        truncate -s $(($(stat -c %s $evo) / 2048 / 3 * 2048)) $evo; kavel-convert ../HD)sh");
    EXPECT_THAT(hdDVD.errors, testing::MatchesRegex("[^\n]*Only [34]\\.. of the 7\\.0[^\n]*\n"));
}

TEST(KavelConvert, CutsFallWhereADiscsTablesHaveThemBehindAMissingFile) {
    const ScratchFolder folder;
    // A picture's brightness is its time. The middle one of the title's three files is gone.
    const Outcome outcome = RunScript(folder, R"(
        ff -f lavfi -i "color=s=352x288:r=25:d=30,geq=lum='20+T*7':cb=128:cr=128" -f lavfi -i sine=d=30:r=48000 \
            -target pal-dvd -s 352x288 -b:v 1M all.mpg
        for i in 0 15; do ff -ss $i -t 15 -i all.mpg -target pal-dvd -s 352x288 -b:v 1M $i.mpg 2>log; done
        brightness() { ff "$@" -frames:v 1 -vf scale=1:1 -pix_fmt gray -f rawvideo - | od -An -tu1; }
        for pieces in '<vob file="all.mpg"/>' '<vob file="0.mpg"/><vob file="15.mpg"/>'; do
            echo "<dvdauthor><vmgm/><titleset><titles><pgc>$pieces</pgc></titles></titleset></dvdauthor>" >dvd.xml
            rm -rf DVD; VIDEO_FORMAT=PAL dvdauthor -o DVD -x dvd.xml 2>log || exit 99
            cd DVD/VIDEO_TS; size=$(($(stat -c %s VTS_01_1.VOB) / 2048 / 3 * 2048 + 2048))
            split -b $size --numeric-suffixes=1 -a 1 --additional-suffix=.VOB VTS_01_1.VOB part
            mv part1.VOB VTS_01_1.VOB; mv part3.VOB VTS_01_3.VOB; rm part2.VOB; cd ../..
            kavel-convert --cut 0-25 DVD >log; mv DVD*.mp4 end.mp4; brightness -i end.mp4; brightness -ss 25 -i all.mpg
            ffprobe -v error -show_entries format=duration -of csv=p=0 end.mp4
            kavel-convert --cut 0-12 --cut 18- DVD; rm DVD/VIDEO_TS/VTS_01_1.VOB; touch DVD/VIDEO_TS/VTS_01_1.VOB
            kavel-convert --cut 0-25 DVD >log; brightness -i DVD*.mp4; rm DVD*.mp4; brightness -ss 25 -i all.mpg; echo 5
        done)");
    std::istringstream numbers(outcome.output);
    for (double brightness, expected, duration, film = 0; film < 4; ++film) {
        ASSERT_TRUE(numbers >> brightness >> expected >> duration) << outcome.errors;
        EXPECT_NEAR(brightness, expected, 5) << film;
        EXPECT_NEAR(duration, 5, 0.1) << film;
    }
    EXPECT_THAT(outcome.errors, testing::ContainsRegex("holds no pictures.*\n(.*\n)*.*holds no pictures"));
}

TEST(KavelConvert, SaysWhichFilmsOfADVDAreGone) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        ff -f lavfi -i testsrc2=s=352x288:r=25:d=61 -target pal-dvd -s 352x288 a.mpg
        cp a.mpg b.mpg; title='<pgc><vob file="a.mpg"/></pgc>'
        echo "<dvdauthor><vmgm/><titleset><titles>$title${title/a./b.}</titles></titleset>
            <titleset><titles>$title</titles></titleset></dvdauthor>" >dvd.xml
        VIDEO_FORMAT=PAL dvdauthor -o DVD -x dvd.xml 2>log || exit 99
        # The first file of the first set holds its first title and a bit of the second.
        cd DVD/VIDEO_TS; rm VTS_02_1.VOB
        tail -c +$(($(stat -c %s VTS_01_1.VOB) / 4096 * 2048 + 81921)) VTS_01_1.VOB >VTS_01_2.VOB; rm VTS_01_1.VOB
        kavel-convert --info .. | grep -c ^name
        # A copy that breaks off in the first of three titles.
        cd ../..; cp a.mpg c.mpg; echo "<dvdauthor><vmgm/><titleset><titles>
            $title${title/a./b.}${title/a./c.}</titles></titleset></dvdauthor>" >dvd.xml
        VIDEO_FORMAT=PAL dvdauthor -o short -x dvd.xml 2>log || exit 99
        truncate -s 1M short/VIDEO_TS/VTS_01_1.VOB
        kavel-convert --info short >log 2>&1; grep Titles log)");
    EXPECT_THAT(outcome.output,
                testing::MatchesRegex("1\n[^\n]*“VTS_01_1.VOB” that can’t be read: 2\\. [^\n]*\n"));
    EXPECT_THAT(outcome.errors, HasSubstr("“VTS_01_1.VOB” could not be opened"));
    EXPECT_THAT(outcome.errors, HasSubstr("“VTS_02_1.VOB” could not be opened"));
}

TEST(KavelConvert, TakesEachProgramOfARecording) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        ff $V $V -map 0 -map 1 -program title=One:st=0 -program title=Two:st=1 film.ts
        kavel-convert --info film.ts | grep ^name)");
    EXPECT_EQ(outcome.output, "name: One (1)\nname: Two (2)\n");
}

TEST(KavelConvert, FilmsOfAFolderGoWithoutTheTracksThatTheyLack) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        mkdir films out; printf '1\n00:00:00,000 --> 00:00:03,000\nHallo\n' >de.srt
        ff $V $A films/a.mkv; ff $V $A -i de.srt -map 0 -map 1 -map 2 -metadata:s:s:0 language=ger films/b.mkv
        kavel-convert --to out --subtitle de films; echo $?; kavel-convert --to out --audio fr films/a.mkv; echo $?)");
    const std::string out = folder / "out/";
    EXPECT_EQ(outcome.output, out + "a.mp4\n" + out + "b.mp4\n1\n1\n");
    EXPECT_THAT(outcome.errors,
                testing::MatchesRegex("[^\n]*a.mkv: a[^\n]* “de”[^\n]*\n[^\n]*a.mkv[^\n]*“fr”[^\n]*\n"));
}

TEST(KavelConvert, TakesAFolderOfShortClipsAndItsOwnResults) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        mkdir clips out; ff $V -t 1 -metadata title=Wedding clips/a.mp4; echo broken >clips/b.mp4
        kavel-convert --to out clips; kavel-convert --info out | grep ^name)");
    EXPECT_EQ(outcome.output, (folder / "out/a.mp4") + "\nname: Wedding\n") << outcome.errors;
}

TEST(KavelConvert, NamesShortClipsThatItLeavesOutOfAFolder) {
    const ScratchFolder folder;
    const Outcome outcome =
        RunScript(folder, "mkdir clips; ff $V clips/a.mp4; ff $V -t 1 clips/b.mp4; kavel-convert clips");
    EXPECT_EQ(outcome.output, (folder / "a.mp4") + "\n");
    EXPECT_THAT(outcome.errors, HasSubstr("“b.mp4” was left out"));
}

TEST(KavelConvert, WritesNowhereElseWhenItsFolderIsLockedDuringTheRun) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        [ $(id -u) = 0 ] && AS='setpriv --bounding-set=-dac_override'
        ff $V a.avi; cp a.avi c.avi; ff -stream_loop 40 -i a.avi -c copy b.avi; mkdir out  # b is at work then
        $AS kavel-convert --to out a.avi b.avi c.avi | while read -r result; do echo "$result"; chmod 500 out; done
        status=${PIPESTATUS[0]}; chmod 700 out; exit $status)");
    EXPECT_EQ(outcome.status, 1);
    EXPECT_EQ(outcome.output, (folder / "out/a.mp4") + "\n");
    EXPECT_THAT(outcome.errors, testing::ContainsRegex("c.avi: .*/out: the folder takes no new files"));
}

TEST(KavelConvert, NamesWhatAFolderHoldsAndNobodyCanRead) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        [ $(id -u) = 0 ] && AS='setpriv --bounding-set=-dac_override,-dac_read_search'
        mkdir films; ff $V films/a.avi; mkdir -m 0 films/locked; ln -s nowhere films/gone.avi
        touch films/empty.avi films/VTS_01_0.VOB
        $AS kavel-convert films; status=$?; chmod 700 films/locked; exit $status)");
    EXPECT_EQ(outcome.status, 1);
    EXPECT_EQ(outcome.output, (folder / "a.mp4") + "\n");
    for (const char* name : {"“locked”", "“empty.avi”", "“gone.avi”"})
        EXPECT_THAT(outcome.errors, HasSubstr(name));
    EXPECT_THAT(outcome.errors, Not(HasSubstr("VTS"))) << "menus may be empty";
}

TEST(KavelConvert, WhatIsClosedToThePersonIsNotCalledMissing) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        [ $(id -u) = 0 ] && AS='setpriv --bounding-set=-dac_override,-dac_read_search'
        mkdir -p closed/inner films/names; ff $V a.avi; cp a.avi films/b.avi; cp a.avi films/names
        chmod 0 closed; chmod 400 films/names
        $AS kavel-convert closed/c.avi closed/inner/d.avi films; $AS kavel-convert --to closed/inner a.avi
        chmod 700 closed films/names)");
    EXPECT_EQ(outcome.output, (folder / "b.mp4") + "\n");
    for (const char* words :
         {"“c.avi” could not be opened. You have no permission to read it",
          "“d.avi” could not be opened. You have no permission to read it",
          "“names”, or you have no permission to read the folder", "closed/inner takes no new files"})
        EXPECT_THAT(outcome.errors, HasSubstr(words));
}

TEST(KavelConvert, TellsThatTheUSBEncoderDidntWork) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, "ff $V a.mkv; kavel-convert --encoder HW a.mkv");
    EXPECT_THAT(outcome.errors, HasSubstr("USB encoder"));
    EXPECT_NE(outcome.output, "");
}

TEST(KavelConvert, WrongUsageSaysWhatIsWrong) {
    const ScratchFolder folder;
    for (const auto& [arguments, words] : {std::pair("", "Which files"),
                                           {"--nonsense a.mp4", "no option --nonsense;"},
                                           {"-o out a.mp4", "no option -o;"},
                                           {"-é a.mp4", "no option -\uFFFD;"},
                                           {"--join=3 a.mp4", "no option --join=3;"},
                                           {"--audio", "--audio needs a value"},
                                           {"--to '' a.mp4", "--to needs a value"},
                                           {"''", "is empty"},
                                           {"--to nowhere a.mp4", "nowhere"},
                                           {"--preset Nothing a.mp4", "“Nothing”"},
                                           {"--encoder X a.mp4", "--encoder is"},
                                           {"--cut 5 a.mp4", "--cut wants"},
                                           {"--cut 5-2 a.mp4", "“5-2”"},
                                           {"--cut nan-1 a.mp4", "“nan”"}}) {
        const Outcome outcome = Convert(folder, arguments);
        EXPECT_EQ(outcome.status, 2) << arguments;
        EXPECT_THAT(outcome.errors, HasSubstr(words)) << arguments;
    }
}

TEST(KavelConvert, TellsANewcomerWhatHelps) {
    const ScratchFolder folder;
    RunScript(folder, "ff $V -metadata title=$'a\\e]0;\\xE2\\x80\\xAEx\\ab' a.mp4");
    EXPECT_THAT(Convert(folder, "-h").output, HasSubstr("MC thorough"));
    // Whatever the window's last film got; that format may send the results to a server.
    EXPECT_THAT(RunScript(folder, R"(
        mkdir Kavel; export XDG_CONFIG_HOME=$PWD
        echo '<plist><dict><key>PreferredPreset</key><integer>1232102466</integer></dict></plist>' \
            >Kavel/com.ostrev.Kavel.encoder.plist
        kavel-convert --presets)")
                    .output,
                HasSubstr("HD 1080p (default)"));
    // Nor does a result hang on the language that was last chosen there.
    EXPECT_THAT(RunScript(folder, R"(
        mkdir -p Kavel; export XDG_CONFIG_HOME=$PWD
        echo '<plist><dict><key>preferred audio language</key><integer>6579488</integer></dict></plist>' \
            >Kavel/com.ostrev.Kavel.plist
        ff $V $A $A $A -map 0 -map 1 -map 2 -map 3 -metadata:s:a:0 language=eng -metadata:s:a:1 language=ger \
            -metadata:s:a:2 language=fre b.ts
        kavel-convert --info --audio fr b.ts >/dev/null; grep 6579488 Kavel/com.ostrev.Kavel.plist  # it stays
        kavel-convert --info b.ts)")
                    .output,
                testing::ContainsRegex("6579488(.*\n)*.*English[^\n]*chosen"));
    EXPECT_EQ(Convert(folder, "nowhere/a.mp4").errors, "There is no file nowhere/a.mp4.\n");
    EXPECT_EQ(Convert(folder, "--to no/where a.mp4").errors, "There is no folder no/where.\n");
    EXPECT_THAT(Convert(folder, "--to /proc a.mp4").errors, HasSubstr("takes no new files"));
    EXPECT_EQ(RunScript(folder, "LANGUAGE=de LC_ALL=de_DE.UTF-8 kavel-convert b.mp4 2>&1 | tail -1").output,
              "Die Datei b.mp4 gibt es nicht.\n");
    EXPECT_THAT(Convert(folder, "--info a.mp4").output, HasSubstr("name: a\uFFFD]0;\uFFFDx\uFFFDb\n"));
    EXPECT_EQ(Convert(folder, "--info a.mp4 >/dev/full").status, 1);

    const Outcome full = RunScript(folder, "mkdir out; ulimit -f 20; kavel-convert --to out a.mp4");
    EXPECT_EQ(full.status, 1);
    EXPECT_THAT(full.errors, HasSubstr("larger than a file may be"));
    EXPECT_THAT(full.errors, HasSubstr("another folder with --to"));
    EXPECT_TRUE(std::filesystem::is_empty(folder / "out"));
}

TEST(KavelConvert, TheProgressLineFitsTheTerminal) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder,
                                      "ff $V -metadata title=$(printf 'x%.0s' {1..90}) a.mp4; "
                                      "script -qc 'stty cols 40; kavel-convert a.mp4' /dev/null </dev/null");
    EXPECT_THAT(outcome.output, HasSubstr("xx…  "));
    EXPECT_THAT(outcome.output, Not(HasSubstr(std::string(35, 'x'))));
}

TEST(KavelConvert, WhateverEndsItLeavesNothingBehind) {
    const ScratchFolder folder;
    RunScript(folder,
              "mkdir out; touch -d '2 days ago' out/.kavel-1  # a volume without nameless files\n"
              "ff $V a.mp4; ff -stream_loop 2000 -i a.mp4 -c copy long.mp4");
    const auto endWith = [&](const std::string& command) {
        const Outcome outcome =
            RunScript(folder,
                      "cp long.mp4 b.mp4; env --default-signal=HUP kavel-convert --to out b.mp4 & "
                      "until ls -l /proc/$!/fd | grep -q /out/ || ! kill -0 $!; do sleep 0.02; done; " +
                          command + "; wait $!");
        EXPECT_TRUE(std::filesystem::is_empty(folder / "out")) << command;
        return outcome;
    };
    EXPECT_EQ(endWith("kill -INT $!").status, 128 + SIGINT);
    EXPECT_EQ(endWith("kill -HUP $!").status, 128 + SIGHUP);
    EXPECT_EQ(endWith("kill -KILL $!").status, 128 + SIGKILL);
    const Outcome shortened = endWith("truncate -s 1000000 b.mp4");
    EXPECT_EQ(shortened.status, 1);
    EXPECT_THAT(shortened.errors, HasSubstr("changed meanwhile"));
}

TEST(KavelConvert, AFolderThatVanishesEndsTheBatch) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        mkdir out; ff $V a.avi; cp a.avi c.avi; ff -stream_loop 40 -i a.avi -c copy b.avi  # is still at work then
        kavel-convert --to out a.avi b.avi c.avi | { read; rm -r out; cat; }; ls *.mp4)");
    EXPECT_EQ(outcome.output, "");
    for (const char* name : {"b.avi: ", "c.avi: "})
        EXPECT_THAT(outcome.errors, testing::ContainsRegex(name + std::string("[^\n]*There is no folder")));
}

TEST(KavelConvert, AResultGoesAlongWithItsFolder) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        mkdir out; ff $V a.mp4; ff -stream_loop 10 -i a.mp4 -c copy long.mp4
        kavel-convert --to out long.mp4 a.mp4 &
        until ! kill -STOP $! || ls -l /proc/$!/fd | grep -q /out/; do kill -CONT $!; sleep 0.02; done
        mv out moved; echo mine >moved/long.mp4; kill -CONT $!; wait $!)");
    EXPECT_EQ(outcome.output, (folder / "moved/long[1].mp4") + "\n");
    EXPECT_EQ(outcome.errors, (folder / "a.mp4") + ": “a” could not be converted. There is no folder " +
                                  (folder / "out") + ".\n");
}

TEST(KavelConvert, AnInterruptEndsAnAnalysis) {
    const ScratchFolder folder;
    // Looking for another cluster in all those zeros would take many minutes.
    const Outcome outcome = RunScript(folder, R"(
        ff $V -live 1 a.mkv; truncate -s 4T a.mkv; kavel-convert --info a.mkv &
        until awk '/^rchar/ { exit $2 < 1e8 }' /proc/$!/io || ! kill -0 $!; do sleep 0.02; done
        kill -INT $!; timeout 60 tail -s 0.02 --pid $! -f /dev/null || kill -KILL $!; wait $!)");
    EXPECT_EQ(outcome.status, 128 + SIGINT);  // so that a shell ends a loop around it
    EXPECT_EQ(outcome.output + outcome.errors, "");
}

TEST(KavelConvert, ASecondInterruptEndsWhatIsStuck) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        mkfifo full; exec 3<>full; dd if=/dev/zero of=full oflag=nonblock bs=1
        kavel-convert missing.mp4 2>full &
        until [ /proc/$!/exe -ef $(command -v kavel-convert) ]; do sleep 0.02; done
        for i in {1..1000}; do kill -INT $! || break; sleep 0.05; done; kill -KILL $!; wait $!)");
    EXPECT_EQ(outcome.status, 128 + SIGINT);
}

TEST(KavelConvert, GivesTheShellBackWhenADeadDiskHoldsIt) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"sh(
        unshare -rm true || exit 77
        mkdir disk; cat >dead.py <<'END'
import ctypes, os, struct, sys
disk = os.open("/dev/fuse", os.O_RDWR)
options = b"fd=%d,rootmode=40000,user_id=0,group_id=0" % disk
if ctypes.CDLL(None).mount(b"dead", b"disk", b"fuse", 0, options): sys.exit(77)
number, = struct.unpack_from("Q", os.read(disk, 1 << 20), 8)
os.write(disk, struct.pack("IiQ4I2H2I2H8I", 80, 0, number, 7, 31, 0, 0, 9, 9, 4096, 1, 0, 0, *[0] * 8))
print(flush=True)
while os.read(disk, 1 << 20): open("asked", "w")  # takes all questions, and answers none
END
        cat >use.sh <<'END'
exec 3< <(exec )sh" + kPython + R"sh( dead.py); server=$!; read <&3 || exit 77
(sleep 60; kill -KILL $server) >/dev/null & late=$!
(for films in disk/a.mp4 .; do
    rm -f asked; kavel-convert $films 2>log & until [ -e asked ]; do sleep 0.02; done
    until [ $films = . ] || [ -s log ]; do sleep 0.1; done; kill -INT $!; wait $!; echo $?; cat log
done) | cat
kill $late || echo "only with the disk"; kill -KILL $server
END
        unshare -rm bash use.sh)sh");
    if (outcome.status == 77) GTEST_SKIP() << "this user may mount nothing";
    EXPECT_EQ(outcome.output, "130\nWaiting for a disk…\n130\n") << outcome.errors;
}

TEST(KavelConvert, PutsNothingBesideAFolderWhoseDiskHasGone) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(
        folder, R"sh(
        ff $V a.mp4; mkdir disk; unshare -rm true || exit 77
        cat >mount.py <<'END'
import ctypes, os, sys
options = b"fd=%d,rootmode=40000,user_id=0,group_id=0" % os.open("/dev/fuse", os.O_RDWR)
sys.exit(77 * bool(ctypes.CDLL(None).mount(b"gone", b"disk", b"fuse", 0, options)))
END
        unshare -rm bash -c ')sh" +
                    kPython + R"sh( mount.py || exit 77; kavel-convert --to disk a.mp4; ls *.mp4')sh");
    if (outcome.status == 77) GTEST_SKIP() << "this user may mount nothing";
    EXPECT_EQ(outcome.output, "a.mp4\n");
    EXPECT_THAT(outcome.errors,
                testing::HasSubstr("The disk with the folder " + (folder / "disk") + " doesn’t"));
}

// As in "kavel-convert film && rm film".
TEST(KavelConvert, ItsStatusTellsWhetherTheResultLacksParts) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        ff $V $A whole.mp4; ff $V $A -movflags faststart torn.mp4; ff $V $A torn.ts
        ff $V $A -c:a opus -strict -2 -f mpegts opus.ts
        printf '1\n00:00:00,000 --> 00:00:01,000\nHello\n' >whole.srt
        for film in torn.*; do truncate -s $(($(stat -c %s $film) / 2 + 1)) $film; done
        for films in '--cut 0-2 --subtitle 1 whole.mp4' torn.mp4 torn.ts opus.ts 'whole.mp4 torn.ts' 'torn.ts none.mp4'
        do kavel-convert $films >/dev/null; echo $films: $?; done)");
    EXPECT_EQ(outcome.output,
              "--cut 0-2 --subtitle 1 whole.mp4: 0\ntorn.mp4: 3\ntorn.ts: 3\nopus.ts: 3\n"
              "whole.mp4 torn.ts: 3\ntorn.ts none.mp4: 1\n")
        << outcome.errors;
    EXPECT_THAT(outcome.errors, HasSubstr("“whole.mp4” never appear")) << "nothing is missing";
}

TEST(KavelConvert, ReplacesOnlyEarlierResults) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        mkdir x y; ff $V -t 0.2 a.avi; ff -i a.avi a.mp4; ff -i a.avi -metadata service_name=wedding 1.ts
        for name in x/twice y/twice refused linked dangling locked old; do cp a.avi $name.avi; done
        for name in refused.mp4 "wedding 1.mp4" thesis.txt locked.mp4 old.mp4; do echo mine >"$name"; done
        ln -s thesis.txt linked.mp4; ln -s nowhere dangling.mp4; cp a.mp4 before; chmod a-w locked.mp4
        ff $V -t 2 whole.mkv; head -c $(($(stat -c %s whole.mkv) / 2)) whole.mkv >torn.mkv; echo whole >torn.mp4
        kavel-convert --replace a.avi a.mp4 ?/twice.avi refused.* 1.ts linked.avi dangling.avi locked.avi \
            old.avi torn.mkv |
            sed 's|.*/||' | xargs
        cmp a.mp4 before && cat refused.mp4 "wedding 1.mp4" thesis.txt torn.mp4 | xargs)");
    EXPECT_EQ(outcome.output,
              "a[1].mp4 a[2].mp4 twice.mp4 twice[1].mp4 refused[1].mp4 wedding 1[1].mp4 linked[1].mp4 "
              "dangling[1].mp4 locked[1].mp4 old.mp4 torn[1].mp4\nmine mine mine whole\n")
        << outcome.errors;
}

TEST(KavelConvert, ReplacesAResultThatIsNamedAfterAFolderOnlyByTheSameFilm) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        mkdir -p {old,new}/Show out; ff $V -t 0.2 old/Show/00001.ts; ff $V -t 0.4 new/Show/00001.ts
        for films in 'old new' old new old 'old new'; do
            kavel-convert --replace --join --to out $(printf '%s/Show/00001.ts ' $films)
        done | sed 's|.*/||' | xargs)");
    EXPECT_EQ(outcome.output, "Show.mp4 Show[1].mp4 Show[2].mp4 Show[1].mp4 Show.mp4\n") << outcome.errors;
}

TEST(KavelConvert, ReplacesTheResultsOfFilmsThatShareAName) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        mkdir 1 2 3 out; for i in 1 2 3; do ff $V -t 0.$i $i/a.mov; done
        touch -d 2015-01-01 ?/a.mov  # as cameras without a clock do
        echo mine >'out/a[1].mp4'
        night() { kavel-convert --replace --to out "$@" | sed 's|.*/||' | xargs; }
        night {1,2,3}/a.mov; night {1,2,3}/a.mov; night {2,3}/a.mov
        ff $V -t 0.5 1/a.mov; night 1/a.mov; rm 'out/a[2].mp4'; night 3/a.mov
        rm out/a.mp4; night 3/a.mov; cat 'out/a[1].mp4'
        long=$(printf 'x%.0s' {1..251}); cp 1/a.mov $long.mp4
        for i in 1 2 3; do kavel-convert --replace $long.mp4 >/dev/null; done; ls x*.mp4 | wc -l)");
    EXPECT_EQ(outcome.output,
              "a.mp4 a[2].mp4 a[3].mp4\na.mp4 a[2].mp4 a[3].mp4\na[2].mp4 a[3].mp4\na.mp4\na[3].mp4\n"
              "a.mp4\nmine\n2\n")
        << outcome.errors;
}

TEST(KavelConvert, StaysBesideAFileThatCannotBeReplaced) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        ff $V -t 0.2 a.avi; echo mine >a.mp4  # in use, because something is mounted there
        unshare -rm mount --bind a.mp4 a.mp4 || exit 77
        unshare -rm bash -c 'mount --bind a.mp4 a.mp4; kavel-convert --replace a.avi | sed "s|.*/||"')");
    if (outcome.status == 77) GTEST_SKIP() << "this user may mount nothing";
    EXPECT_EQ(outcome.output, "a[1].mp4\n") << outcome.errors;
    EXPECT_THAT(outcome.errors,
                HasSubstr("“a.mp4” could not be replaced. The new film is called “a[1].mp4”"));
}

// Nobody knows beforehand which films a small volume holds.
TEST(KavelConvert, FillsAVolumeOnlyWithWhatFits) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        mkdir out; unshare -rm mount -t tmpfs none out || exit 77
        ff -f lavfi -i testsrc2=s=320x240:r=1/5:d=20 -r 25 calm.mp4
        ff -f lavfi -i testsrc2=s=320x240:d=20,noise=alls=60:allf=t -q:v 5 busy.avi
        unshare -rm bash -c 'mount -t tmpfs -o size=1m none out; cd out; echo mine >busy.mp4
            kavel-convert --replace ../busy.avi ../calm.mp4; echo $?; ls -A; cat busy.mp4')");
    if (outcome.status == 77) GTEST_SKIP() << "this user may mount nothing";
    EXPECT_THAT(outcome.output, HasSubstr("/out/calm.mp4\n1\nbusy.mp4\ncalm.mp4\nmine\n")) << outcome.errors;
    EXPECT_THAT(outcome.errors, testing::StartsWith("“out” may have too little room: the films need up to"));
    EXPECT_THAT(outcome.errors, HasSubstr("busy.avi: “busy” could not be converted. The disk is full"));
}

TEST(KavelConvert, WaitingFilesHoldNoDescriptors) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        for kind in mkv avi flv; do ff $V -t 0.2 0.$kind; for i in {1..40}; do ln 0.$kind $i.$kind; done; done
        ulimit -n 40; kavel-convert --info *.mkv *.avi *.flv | grep -c ^video)");
    EXPECT_EQ(outcome.output, "123\n") << outcome.errors;
}

TEST(KavelConvert, EndsWhereNoMoreThreadsCanStart) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"(
        c++ -shared -fPIC -x c++ -o few.so - <<'END'
        #include <atomic>
        #include <cerrno>
        #include <cstdlib>
        #include <dlfcn.h>
        #include <pthread.h>
        static std::atomic<int> left = std::atoi(std::getenv("THREADS"));
        extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes,
                                      void* (*run)(void*), void* argument) noexcept {
            static const auto create = decltype(&pthread_create)(dlsym(RTLD_NEXT, "pthread_create"));
            return left-- > 0 ? create(thread, attributes, run, argument) : EAGAIN;
        }
END
        ff $V $A -t 1 a.avi; mkdir out
        for threads in {0..20} 30 40 50 1000; do
            THREADS=$threads LD_PRELOAD=$PWD/few.so timeout -s KILL 60 kavel-convert --replace --to out a.avi
            echo $? $(ls -A out); rm -f out/*
        done | sort -u | grep -v /)");
    EXPECT_EQ(outcome.output, "0 a.mp4\n1\n");
    EXPECT_THAT(outcome.errors, HasSubstr("There is too little free memory"));
    EXPECT_THAT(outcome.errors, Not(HasSubstr("unexpected")));
}

TEST(KavelConvert, KeepsTheComputerAwakeAndWaitsForNoDesktop) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"sh(ff $V -t 1 a.avi
        cat >desktop.py <<'END'
from gi.repository import Gio, GLib
def answer(bus, sender, path, interface, method, arguments, call):
    print(method, *arguments.unpack(), flush=True)
    call.return_value(GLib.Variant("(u)", (len(interface),)) if method == "Inhibit" else None)
bus = Gio.bus_get_sync(Gio.BusType.SESSION)
for name, path, interface, types, release in (
        ("org.gnome.SessionManager", "/org/gnome/SessionManager", "org.gnome.SessionManager", "susu", "Uninhibit"),
        ("org.freedesktop.PowerManagement", "/org/freedesktop/PowerManagement/Inhibit",
         "org.freedesktop.PowerManagement.Inhibit", "ss", "UnInhibit")):
    wishes = "".join(f"<arg type='{type}'/>" for type in types) + "<arg type='u' direction='out'/>"
    node = Gio.DBusNodeInfo.new_for_xml(f"<node><interface name='{interface}'><method name='Inhibit'>{wishes}"
        f"</method><method name='{release}'><arg type='u'/></method></interface></node>")
    bus.register_object(path, node.interfaces[0], answer, None, None)
    bus.call_sync("org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName",
                  GLib.Variant("(su)", (name, 0)), None, 0, -1, None)
loop = GLib.MainLoop()
Gio.Subprocess.new(["kavel-convert", "--replace", "--to", "out", "a.avi"], 0).wait_async(None, lambda *_: loop.quit())
loop.run()
END
        mkdir out; dbus-run-session -- )sh" + kPython +
                                                  R"sh( desktop.py 2>/dev/null
        export DBUS_SESSION_BUS_ADDRESS=unix:path=$PWD/deaf XDG_CONFIG_HOME=$PWD
        mkdir Kavel; echo "<plist><dict><key>CustomPresets</key><array><dict>
            <key>Name</key><string>Sent</string><key>Number</key><integer>1</integer>
            <key>BaseCode</key><integer>1232102466</integer><key>UploadDestination</key><integer>1</integer></dict></array>
            <key>UploadDestinations</key><array><dict><key>Host</key><string>127.0.0.1</string>
            <key>User</key><string>anna</string></dict></array></dict></plist>" >Kavel/com.ostrev.Kavel.encoder.plist
        )sh" + kPython + R"sh( -c 'import socket, subprocess, threading
def convert(*format):
    print(subprocess.call(["kavel-convert", "--replace", *format, "a.avi"], stdout=2, timeout=60))
bus, first = socket.socket(socket.AF_UNIX), socket.socket(socket.AF_UNIX)
bus.bind("deaf"); bus.listen(0); first.connect("deaf")  # the next one has to wait
convert()
calls = [bus.accept()]
threading.Thread(target=lambda: calls.append(bus.accept()) or calls[1][0].send(b"OK \r\nhalf"), daemon=True).start()
convert("--preset", "Sent")  # the keyring hears nothing')sh");
    EXPECT_EQ(outcome.output,
              "Inhibit com.ostrev.Kavel 0 Kavel is converting a film 5\n"
              "Inhibit Kavel Kavel is converting a film\n" +
                  (folder / "out/a.mp4") + "\nUninhibit 24\nUnInhibit 39\n0\n1\n");
    const std::string result = folder / "a.mp4";
    EXPECT_EQ(outcome.errors, result + "\n" + result + "\n" + result +
                                  ": “a” is finished, but could not be sent to the FTP server. The keyring "
                                  "that holds the password is locked.\n");
}

TEST(KavelConvert, ABatchOutlivesWhatItPrintsTo) {
    // Nobody reads the pipe any longer when the program starts.
    for (const std::string command :
         {"{ read <gone; kavel-convert a.avi b.avi; } | { exec <&-; echo >gone; }",
          "kavel-convert a.avi b.avi >/dev/full",
          "kavel-convert /dev/missing $(yes a.avi | head -20) b.avi <&- >&- 2>&-"}) {
        SCOPED_TRACE(command);
        const ScratchFolder folder;
        const Outcome outcome = RunScript(folder, "mkfifo gone; ff $V -t 0.2 a.avi; cp a.avi b.avi; " +
                                                      command + "; exit ${PIPESTATUS[0]}");
        EXPECT_EQ(outcome.status, 1) << "nobody got the list of results";
        EXPECT_TRUE(std::filesystem::exists(folder / "b.mp4"));
    }
}

TEST(KavelConvert, ItsLogTellsWhyFilmsAreRefused) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"sh(
        ff $V -c:v libvpx-vp9 -deadline realtime vp9.webm; ff $A sound.mp4; ff $V cut.mp4; truncate -s 9999 cut.mp4
        seq 999 >text.avi; echo >letter.pdf; printf x >$'red\e[31m\xc2\x9b\x9b.mp4'
        KAVEL_LOG=1 kavel-convert *.*)sh");
    for (const char* line :
         {"vp9.webm: refused as a movie file, kErrNoUsableStream, codec 'VP9 ', no codec .*copy such "
          "pictures",
          "sound.mp4: refused as a movie file, kErrNoUsableStream, no track with pictures: ",
          "cut.mp4: refused as a movie file, kErrNoUsableStream, no moov: ",
          "text.avi: refused .* no known container: ", "letter.pdf: refused by its name: ",
          "red\uFFFD.31m\uFFFD\uFFFD\\.mp4: refused as "})
        EXPECT_THAT(outcome.errors, testing::ContainsRegex(line));
}
