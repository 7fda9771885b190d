// Opening and reading a movie file: QuickTime, MP4, Matroska, AVI, FLV, and what the demuxer takes.
// $ ff $V $A -c:v libx264 -bf 2 -c:a aac -movflags faststart a.mp4
// $ ff $V $A -c:v mpeg4 -c:a pcm_s24le a.mov
// $ ff $V $A -c:v libx264 -c:a aac -movflags frag_keyframe+empty_moov fragments.mp4
// $ printf '1\n00:00:00,000 --> 00:00:00,200\n<b>Hello</b>\n' >../cue.srt
// $ ff $V $A -i ../cue.srt -c:v mpeg4 -c:a aac -c:s mov_text text.mp4
// $ ff $V $A -i ../cue.srt -c:v libx264 -c:a libvorbis -c:s ass a.mkv; mkvmerge -q -o laced.mkv a.mkv
// $ ff $V $A -c:v libtheora -c:a wavpack b.mkv
// $ ff $V $A -c:v mpeg4 -c:a mp3 a.avi; ff $V $A -c:v rawvideo -pix_fmt pal8 -s 8x8 -c:a pcm_u8 b.avi
// $ ff $V $A -c:v libx264 -c:a aac a.flv; ff $V $A -c:v flv -c:a libspeex -ar 16000 b.flv
// $ ff $V $A -c:v libtheora -c:a libvorbis a.ogv; ff $V -c:v libtheora b.ogv; cat a.ogv b.ogv >chain.ogv
#include "fuzz/support/Fuzz.h"
#include "fuzz/support/Reading.h"
#include "import/MovieInspection.h"
#include "import/SourceOpening.h"
#include "media/mp4/Atoms.h"
#include "media/mp4/MP4MetadataAtom.h"

void Fuzz(std::span<const uint8_t> bytes) {
    const TFSSpec source = MakeInputFile("source.mp4", bytes);
    std::unique_ptr<Movie> movie;
    BasicMovieInfo info;
    if (OpenMovieFromSource(source, movie) != noErr || InspectMovie(*movie, info, false) != noErr) return;
    MP4MetadataAtom(ReadMetaAtomOfFile(source)).GetTitle();
    ReaderOptions options{.decoder = {.threads = 1}};
    if (info.subtitleCount > 0) options.subtitle = info.subtitles[0].streamID;
    if (IsDecoded(bytes)) return ReadFrames(*FrameReader::Open(*movie, options));
    ReadPackets(*MakeMovieSource(*movie, options));
}
