// Which tracks a film begins with, whatever its container, and that each that is offered can be converted.
#include "conversion/ConvertProgram.h"
#include "conversion/items/KavelAsset.h"
#include "core/AppPreferences.h"
#include "core/text/Languages.h"

#include <gtest/gtest.h>

namespace {

using testing::HasSubstr;
using testing::Not;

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
        }
    }
}
