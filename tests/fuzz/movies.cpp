// Opening and reading a movie file: QuickTime, MP4, Matroska, AVI, FLV, and what the demuxer takes.
// $ ff $V $A -c:v libx264 -bf 2 -c:a aac -movflags faststart a.mp4
// $ ff $V $A -c:v mpeg4 -c:a pcm_s24le a.mov
// $ ff $V $A -c:v libx264 -c:a aac -movflags frag_keyframe+empty_moov fragments.mp4
// $ ff $V $A -c:v libx264 -g 3 -c:a aac -f ismv smooth.ismv
// $ printf '1\n00:00:00,000 --> 00:00:00,200\n<b>Hello</b>\n' >../cue.srt
// $ ff $V $A -i ../cue.srt -c:v mpeg4 -c:a aac -c:s mov_text text.mp4
// $ ff $V $A -i ../cue.srt -c:v libx264 -c:a libvorbis -c:s ass a.mkv; mkvmerge -q -o laced.mkv a.mkv
// $ ff $V $A -c:v libtheora -c:a wavpack b.mkv; ff $V $A -c:v vp8 -c:a flac c.mkv; ff $V $S -c:v mpeg4 -c:s copy d.mkv
// $ ff $V $S -c:v mpeg4 -c:s dvdsub ../e.mkv; mkvmerge -q -o e.mkv --compression 0:zlib --compression 1:zlib ../e.mkv
// $ ff $V $S -c:v mpeg4 -c:s dvdsub s.mp4; ff $V $S -c:v mpeg4 -c:s xsub s.avi
// $ printf ';FFMETADATA1\ntitle=T\nshow=S\n[CHAPTER]\nTIMEBASE=1/10\nSTART=0\nEND=1\ntitle=One\n' >../chapters
// $ ff $V $A -i ../chapters -map_metadata 2 -c:v mjpeg -c:a alac chapters.mp4; ff $V -s 128x96 -c:v h263 a.3gp
// $ ff $V $A -c:v mpeg4 -c:a mp3 a.avi; ff $V $A -c:v rawvideo -pix_fmt pal8 -s 8x8 -c:a pcm_u8 b.avi
// $ ff $V $A -c:v libx264 -c:a aac a.flv; ff $V $A -c:v flv -c:a libspeex -ar 16000 b.flv
// $ ff $V -c:v libx264 -bf 3 -bsf:v setts=pts=DTS c.flv; ff $V $A -c:v mpeg4 -c:a libvorbis c.avi
// $ printf 'Scenarist_SCC V1.0\n\n00:00:00:01\t9420 9420 c8e5 942f\n\n00:00:00:04\t942c\n' >../captions.scc
// $ ff $V -i ../captions.scc -c:v mpeg4 -c:s copy captions.mov
// $ { printf '\0\0\1\17\312\0\1\160\17\10\200\0\0\1\16\110\0\200'
// $ for i in 1 2 3; do printf '\0\0\1\15\303\177abcd'; done; } >../a.vc1
// $ ff -f vc1 -i ../a.vc1 -c copy vc1.avi; ff -f vc1 -i ../a.vc1 -c copy vc1.mkv
// $ ff $V $A -c:v libtheora -c:a libvorbis a.ogv; ff $V -c:v libtheora b.ogv; cat a.ogv b.ogv >chain.ogv
// $ ff $V $A -c:v libtheora -c:a flac c.ogv; ff $V $A -c:v libtheora -c:a libspeex -ar 16000 d.ogv
// $ ff $V $A -c:v libx264 -bf 2 -c:a wmav2 a.wmv; ff $V $A -c:v mpeg4 -bf 2 -c:a mp3 a.nut; ff $V -s 128x96 -c:v rv10 a.rm
// $ ff $V -s 64x64 -c:v libx265 -x265-params log-level=none:keyint=3 a.hevc
#include "fuzz/support/Fuzz.h"
#include "fuzz/support/Reading.h"
#include "import/MovieInspection.h"
#include "import/SourceOpening.h"
#include "import/readers/COwnReader.h"
#include "media/mp4/Atoms.h"
#include "media/mp4/MP4MetadataAtom.h"

/// As for the list, which shows a picture before the whole file is indexed.
static void ReadKeyFrames(COwnReader& reader) {
    ImporterMovieInfo info;
    if (reader.Open(1) != noErr || reader.GetStreamInfo(info) != noErr) return;
    reader.GetKeyFrameAtTime(0);
    reader.GetKeyFrameAtTime(int64_t(std::min(info.duration, 1e9) / 2 * kTicksPerSecond));
    reader.ContinueScanning(0);
    reader.GetKeyFrameAtTime(0);
}

void Fuzz(std::span<const uint8_t> bytes) {
    const TFSSpec source = MakeInputFile("source.mp4", bytes);
    if (bytes.size() % 8 == 1) {
        if (const auto reader = COwnReader::ForSource(source)) return ReadKeyFrames(*reader);
    }
    std::unique_ptr<Movie> movie;
    BasicMovieInfo info;
    if (OpenMovieFromSource(source, movie) != noErr || InspectMovie(*movie, info, false) != noErr) return;
    const MP4MetadataAtom metadata(ReadTagsOfFile(source).meta);
    metadata.GetShowName(), metadata.GetEpisodeTitle(), metadata.GetRating();
    ReaderOptions options{.decoder = {.threads = 1}};
    if (info.subtitleCount > 0) options.subtitle = info.subtitles[0].streamID;
    if (IsDecoded(bytes)) return ReadFrames(*FrameReader::Open(*movie, options));
    ReadPackets(*MakeMovieSource(*movie, options));
}
