// Opening a source of any kind, and reading a little at its start and in its middle.
// $ ff $V $A -c:v libx264 -bf 2 -c:a aac -movflags faststart a.mp4
// $ ff $V $A -c:v mpeg4 -c:a pcm_s24le a.mov
// $ ff $V $A -c:v libx264 -c:a aac -movflags frag_keyframe+empty_moov fragments.mp4
// $ printf '1\n00:00:00,000 --> 00:00:00,200\n<b>Hello</b>\n' >../cue.srt
// $ ff $V $A -i ../cue.srt -c:v mpeg4 -c:a aac -c:s mov_text text.mp4
// $ ff $V $A -i ../cue.srt -c:v libx264 -c:a libvorbis -c:s ass a.mkv; mkvmerge -q -o laced.mkv a.mkv
// $ ff $V $A -c:v libtheora -c:a wavpack b.mkv
// $ ff $V $A -c:v mpeg4 -c:a mp3 a.avi; ff $V $A -c:v rawvideo -pix_fmt pal8 -s 8x8 -c:a pcm_u8 b.avi
// $ ff $V $A -c:v libx264 -c:a aac a.flv; ff $V $A -c:v flv -c:a libspeex -ar 16000 b.flv
// $ ff $V $A -c:v libx264 -c:a aac a.ts; ff $V $A -c:v mpeg2video -c:a ac3 -ar 48000 a.m2ts
// $ ff $V $A -c:v mpeg1video -bf 2 -c:a mp2 -ar 32000 a.mpg; ff $V $A -c:a pcm_dvd -ar 48000 -t 0.08 a.vob
// $ ff $V a.264; ff $V a.m2v; ff $V -f m4v a.m4v
#include "fuzz/support/Fuzz.h"
#include "import/MovieInspection.h"
#include "import/SourceOpening.h"
#include "media/mpeg/MPSFileInfo.h"
#include "media/sources/Probes.h"
#include "movies/decode/FrameReader.h"

namespace {

void ReadALittle(FrameReader& reader) {
    for (const int64_t time : {int64_t(0), reader.GetDuration() / 2}) {
        if (time > 0) reader.Seek(time);
        for (int i = 0; i < 12 && reader.Read(); ++i) continue;
    }
    reader.GetLoss();
}

}  // namespace

void Fuzz(std::span<const uint8_t> bytes) {
    const TFSSpec source = MakeInputFile("source.mp4", bytes);
    ReaderOptions options{.decoder = {.threads = 1}};
    if (ProbeMPEGSource(source))
        return ReadALittle(*FrameReader::Open(MPEGSource{source, 0, {}, {}}, options));
    std::unique_ptr<Movie> movie;
    BasicMovieInfo info;
    if (OpenMovieFromSource(source, movie) != noErr || InspectMovie(*movie, info, false) != noErr) return;
    if (info.subtitleCount > 0) options.subtitle = info.subtitles[0].streamID;
    ReadALittle(*FrameReader::Open(*movie, options));
}
