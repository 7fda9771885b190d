// Which tracks a film begins with, whatever its container, and that each that is offered can be converted.
#include "conversion/ConvertProgram.h"
#include "conversion/items/KavelAsset.h"
#include "conversion/items/SourceDescriptions.h"
#include "core/AppPreferences.h"
#include "core/text/Languages.h"
#include "media/TrackChoice.h"
#include "movies/decode/FrameReader.h"
#include "movies/subtitles/Subtitles.h"
#include "platform/codecs/Resampler.h"

#include <gtest/gtest.h>

namespace {

/// As the person chose them last.
class ScopedPreferences {
public:
    explicit ScopedPreferences(const ScratchFolder& folder) {
        setenv("XDG_CONFIG_HOME", folder.GetPath().c_str(), 1);
    }
    ~ScopedPreferences() { unsetenv("XDG_CONFIG_HOME"); }
};

int32_t Language(const char* code) {
    return *code ? int32_t(NormalizeLanguageCode(uint32_t(code[0]) << 8 | uint32_t(code[1]))) : 0;
}

std::string Describe(uint32_t language, uint8_t kind) {
    const auto code = NormalizeLanguageCode(language);
    return std::string{char(code >> 16), char(code >> 8)} + (kind > 1 ? " for few" : "");
}

}  // namespace

TEST(TrackChoice, IsTheSameInEveryContainer) {
    const ScratchFolder folder;
    const ScopedPreferences preferences(folder);
    const Outcome made = RunScript(folder, R"sh(
        for l in de en; do printf '1\n00:00:00,500 --> 00:00:02,000\n%s\n' $l >$l.srt; done
        audio='-map 0 -map 1 -map 1 -map 1 -map 1 -c:v libx264 -c:a ac3
            -metadata:s:a:0 language=ger -metadata:s:a:1 language=eng -metadata:s:a:2 language=ger
            -metadata:s:a:3 language=eng -disposition:a:0 visual_impaired'
        text='-map 2 -map 3 -map 2 -map 3 -map 2 -map 3 -metadata:s:s:0 language=ger -metadata:s:s:1 language=eng
            -metadata:s:s:2 language=ger -metadata:s:s:3 language=eng -metadata:s:s:4 language=ger
            -metadata:s:s:5 language=eng -disposition:s:0 forced -disposition:s:1 forced
            -disposition:s:2 hearing_impaired -disposition:s:3 hearing_impaired'
        ff $V $A -i de.srt -i en.srt $audio $text -disposition:a:1 comment -c:s mov_text film.mp4
        ff $V $A -i de.srt -i en.srt $audio $text -disposition:a:1 comment -c:s srt film.mkv
        ff $V $A $audio -disposition:a:1 hearing_impaired film.ts
        ff $V $A -map 0 -map 1 -map 1 -c:v mpeg4 -c:a ac3 film.avi
        edit film.avi "
a = d.index(b'auds'); b = d.index(b'auds', a + 4)
d[a+14], d[b+14] = 7, 9"
        for f in film.avi film.ts; do cp de.srt ${f%.*}-${f#*.}.de.srt; cp en.srt ${f%.*}-${f#*.}.en.srt; mv $f ${f%.*}-${f#*.}.${f#*.}; done

        ff $V $A -map 0 -map 1 -map 1 -map 1 -map 1 -target pal-dvd a.mpg
        ff -f lavfi -i testsrc2=s=64x32 -frames:v 1 -pix_fmt monob box.png
        echo '<subpictures format="PAL"><stream><spu start="00:00:00.20" image="box.png"/></stream></subpictures>' >s.xml
        spumux -m dvd -s 0 s.xml <a.mpg >b.mpg 2>log && spumux -m dvd -s 1 s.xml <b.mpg >c.mpg 2>log || exit 99
        echo '<dvdauthor><vmgm/><titleset><titles><audio lang="de" content="impaired"/>
            <audio lang="en" content="comments1"/><audio lang="de"/><audio lang="en"/>
            <subpicture lang="de"/><subpicture lang="en"/>
            <pgc><vob file="c.mpg"/></pgc></titles></titleset></dvdauthor>' >d.xml
        VIDEO_FORMAT=PAL dvdauthor -o DVD -x d.xml 2>log || exit 99)sh");
    ASSERT_EQ(made.status, 0) << made.errors;
    struct Case {
        const char *preferred, *expected;
    };
    for (const Case& c : {Case{"", "de"}, Case{"de", "de"}, Case{"en", "en"}}) {
        SetPreferredAudioLanguage(Language(c.preferred));
        for (const char* name :
             {"film.mp4", "film.mkv", "film-ts.ts", "film-avi.avi", "DVD/VIDEO_TS/VTS_01_1.VOB"}) {
            SCOPED_TRACE(std::string(name) + ", preferred: " + c.preferred);
            KavelAsset item;
            ASSERT_EQ(item.AnalyzeSource(TFSSpec(folder / name)), noErr);
            const BasicMovieInfo& info = item.GetMovieInfo();
            ASSERT_GE(info.audioCount, 2);
            ASSERT_GE(info.subtitleCount, 2);
            const BasicAudioInfo& audio = info.audio[size_t(info.selectedAudio)];
            const BasicSubtitleInfo& subtitle = info.subtitles[size_t(info.selectedSubtitle)];
            EXPECT_EQ(Describe(audio.language, audio.kind), c.expected);
            EXPECT_EQ(Describe(subtitle.language, subtitle.kind), c.expected);
            item.SelectSubtitle(1, false);
            item.BeginWithPreset(GetDefaultPreset().code);
            EXPECT_EQ(item.GetSelectedSubtitle(), 1) << "another format leaves them as they are";
        }
    }
}

TEST(TrackChoice, TheFilesOwnChoiceCountsBehindThePersonsLanguage) {
    const ScratchFolder folder;
    const ScopedPreferences preferences(folder);
    const auto german = uint32_t(Language("de")), english = uint32_t(Language("en"));
    const std::vector<BasicAudioInfo> audio{{.language = german}, {.language = english, .isDefault = true}};
    const std::vector<BasicSubtitleInfo> text{{.language = german}, {.language = english, .isDefault = true}};
    for (const auto& [preferred, chosen] : {std::pair("", 1), std::pair("de", 0)}) {
        SetPreferredAudioLanguage(Language(preferred));
        EXPECT_EQ(ChooseTrack(audio), chosen) << preferred;
        EXPECT_EQ(ChooseTrack(text), chosen) << preferred;
    }
    const std::vector<BasicAudioInfo> forFew{{.language = german, .kind = kAudioDescription},
                                             {.language = english}};
    EXPECT_EQ(ChooseTrack(forFew), 1) << "nobody asked for a description, and German is preferred";
}

// Nobody reads WebVTT here, nor Opus outside MP4.
TEST(TrackChoice, OffersWhatIsHeardAndSeen) {
    const ScratchFolder folder;
    const Outcome made = RunScript(folder, R"sh(
        V='-f lavfi -i testsrc2=s=176x144:r=25:d=2' A='-f lavfi -i sine=d=2:r=48000'
        ff $V $A -target pal-dvd a.mpg; ff -f lavfi -i testsrc2=s=64x32 -frames:v 1 -pix_fmt monob box.png
        echo '<subpictures format="PAL"><stream><spu start="00:00:00.20" image="box.png"/></stream></subpictures>' >s.xml
        spumux -m dvd s.xml <a.mpg >film.mpg 2>log || exit 99
        printf '1\n00:00:00,500 --> 00:00:01,500\nHello\n' >t.txt
        make() {  # FILE "AUDIO CODECS" "SUBTITLE CODECS"
            local codecs="-map 0 -c:v mpeg2video" i=0
            for c in $2; do codecs+=" -map 1 -c:a:$i $c"; i=$((i+1)); done
            i=0; for c in $3; do
                case $c in dvdsub|dvbsub|xsub) codecs+=" -map 3:s";; *) codecs+=" -map 2";; esac
                codecs+=" -c:s:$i $c"; i=$((i+1)); done
            ff $V $A -f srt -i t.txt -canvas_size 720x576 -i film.mpg $codecs -strict -2 -ac 2 -t 2 $1
        }
        make film.mkv "aac mp3 mp2 ac3 eac3 dca libvorbis flac libopus pcm_s16le pcm_s24le pcm_f32le wavpack tta truehd" \
            "srt ass webvtt dvdsub"
        make film.avi "pcm_s16le mp3 mp2 ac3 adpcm_ms adpcm_ima_wav pcm_alaw wmav2 pcm_s24le" xsub
        make film.mov "aac alac mp3 ac3 adpcm_ima_qt pcm_mulaw pcm_s24be pcm_f64le" mov_text
        make film.ts "mp2 aac ac3 eac3 dca s302m truehd libopus" dvbsub

        # A Japanese caption, and its language, in place of subtitles that were none.
        printf '1\n00:00:00,500 --> 00:00:01,500\n%021d\n\n2\n00:00:01,600 --> 00:00:02,000\nabcdefghijklmnopqrstu\n' 0 >t.txt
        ff $V $A -f srt -i t.txt -c:v mpeg2video -c:a mp2 -c:s srt c.mkv
        edit c.mkv "d = d.replace(b'S_TEXT/UTF8', b'S_DVBSUB\0\0\0')"
        ff -i c.mkv -map 0 -c copy caption.ts
        edit caption.ts "
remap(b'\x59\x08\x75\x6e', b'\xFD\x08\0\x08')
d = d.replace(b'\x20\0' + b'0' * 21,
    bytes.fromhex('80FFF0 04000000 0D 00 000009 1F20000004 467C4B5C 0000'))
d = d.replace(b'\x20\0abcdefghijklmnopqrstu',
    bytes.fromhex('80FFF0 00000000 0D 00 01 00 6A706E 00000000000000 0000'))")sh");
    ASSERT_EQ(made.status, 0) << made.errors;
    struct Case {
        const char* name;
        int audioCount, subtitleCount;
    };
    for (const Case& c : {Case{"film.mkv", 14, 3}, Case{"film.avi", 9, 1}, Case{"film.mov", 8, 1},
                          Case{"film.ts", 7, 1}, Case{"film.mpg", 1, 1}, Case{"caption.ts", 1, 1}}) {
        KavelAsset item;
        const TFSSpec source(folder / c.name);
        ASSERT_EQ(item.AnalyzeSource(source), noErr) << c.name;
        const BasicMovieInfo& info = item.GetMovieInfo();
        EXPECT_EQ(info.audioCount, c.audioCount) << c.name;
        EXPECT_EQ(info.subtitleCount, c.subtitleCount) << c.name;
        const auto isThere = [&](const ReaderOptions& options, auto test) {
            const std::unique_ptr<Movie> movie = item.CopyMovie();
            const auto reader = movie ? FrameReader::Open(*movie, options)
                                      : FrameReader::Open(MPEGSource{source, 0, {}, {}}, options);
            while (const std::optional<ReaderItem> read = reader->Read())
                if (test(*read)) return true;
            return false;
        };
        for (const BasicAudioInfo& audio : info.GetAudio()) {
            platform::Resampler resampler({.channels = 1});
            EXPECT_TRUE(isThere({.video = -1, .audio = audio.streamID, .subtitle = -1},
                                [&](const auto& read) {
                                    const auto frame = resampler.Convert(read.audioFrame);
                                    const auto* const samples =
                                        frame ? reinterpret_cast<const float*>(frame.Plane()) : nullptr;
                                    return samples && std::any_of(samples, samples + frame.samples,
                                                                  [](float s) { return s > 0.05F; });
                                }))
                << c.name << " " << DescribeAudioEntry(audio).GetUTF8CString();
        }
        for (const BasicSubtitleInfo& subtitle : info.GetSubtitles())
            EXPECT_TRUE(isThere(
                {.audio = -1, .subtitle = subtitle.streamID},
                [](const auto& read) { return read.subtitle && !read.subtitle->Draw(720, 576).empty(); }))
                << c.name << " " << DescribeSubtitleEntry(subtitle).GetUTF8CString();
        if (c.name == std::string("caption.ts")) {
            EXPECT_EQ(Describe(info.subtitles[0].language, 0), "ja");
        }
    }
}

// The first custom format, which the window used last, turns subtitles on; the second never shows any.
TEST(TrackChoice, TheNamedFormatDecidesOnSubtitles) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"sh(
        preset() { echo "<dict><key>Name</key><string>$1</string><key>Number</key><integer>$2</integer>
            <key>BaseCode</key><integer>1232102466</integer><key>SubtitleTrack</key><integer>$3</integer></dict>"; }
        mkdir Kavel; export XDG_CONFIG_HOME=$PWD
        echo "<plist><dict><key>CustomPresets</key><array>$(preset On 1 1)$(preset Never 2 -1)</array>
            <key>PreferredPreset</key><integer>1131770740</integer></dict></plist>" >Kavel/com.ostrev.Kavel.encoder.plist
        printf '1\n00:00:00,000 --> 00:00:01,000\n████\n' >film.de.srt
        printf '1\n00:00:09,000 --> 00:00:10,000\nlate\n' >film.no.srt
        ff -f lavfi -i color=s=320x240:r=10:d=1 -c:v libx264 film.mp4
        show() {
            kavel-convert --encoder QT --to out --replace "$@" film.mp4 >/dev/null
            ffprobe -v error -f lavfi movie=out/film.mp4,signalstats -show_entries frame_tags=lavfi.signalstats.YMAX \
                -of csv=p=0 | sort -n | tail -1 | awk '{print ($1 + 0 > 150) ? "subtitles" : "none"}'
        }
        mkdir out; show; show --preset IpdB; show --preset On; show --preset On --subtitle off; show --preset Never
        show --preset Never --subtitle de; show --subtitle no)sh");
    EXPECT_EQ(outcome.output, "none\nnone\nsubtitles\nnone\nnone\nsubtitles\nnone\n");
    EXPECT_THAT(outcome.errors,
                testing::EndsWith("The chosen subtitles of “film.mp4” never appear. They hold "
                                  "nothing, or nothing for the part that was converted.\n"));
}

TEST(TrackChoice, SoundThatIsNeverHeardIsTold) {
    const ScratchFolder folder;
    const Outcome outcome = RunScript(folder, R"sh(
        ff -f lavfi -i sine=d=0.5:r=48000 short.wav; mkdir out
        for f in film.avi film.mkv film.mp4 film.ts; do
            ff $V $A -i short.wav -map 0 -map 1 -map 2 -c:v mpeg4 -c:a ac3 $f
            kavel-convert --encoder QT --preset H720 --to out --audio 2 --cut 0-1 $f 2>&1 >/dev/null | grep -c 'sound of .* is never heard'
        done
        kavel-convert --encoder QT --preset H720 --to out --audio 2 film.mp4 >/dev/null)sh");
    EXPECT_EQ(outcome.output, "1\n1\n1\n1\n");
    EXPECT_EQ(outcome.errors, "");
}
