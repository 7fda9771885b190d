// Subtitle files beside a movie, up to their tracks. The first byte chooses the kind.
// $ printf '01\n00:00:01,000 --> 00:00:02,500\n<font color="#ff0000"><i>H\xe4llo</i></font>\n\n' >srt
// $ tail -c +2 srt | ffmpeg -v error -f srt -sub_charenc latin1 -i - -f ass - | sed '1s/^/1/; s/llo/{\\fs9\\b1}\\N/' >ass
// $ printf '2<SAMI><STYLE><!-- .EN {lang: en-US;} --></STYLE><SYNC Start=1><P Class=EN><FONT COLOR=#123456>a<BR><SYNC Start=9>' >smi
// $ printf '3Scenarist_SCC V1.0\n\n00:00:01:00\t9420 9420 c8e5 942f\n\n00:00:02;00\t942c\n' >scc
// $ printf '4{1}{1}25\n{10}{20}{y:i}a|b\n' >micro; printf '4FORMAT=TIME\n\n1 2.5\na\n\n' >mpsub
// $ printf '4[INFORMATION]\n[SUBTITLE]\n00:00:01.00,00:00:02.00\na[br]b\n\n' >viewer
// $ { printf '5# VobSub index file, v7\nsize: 720x576\npalette: 000000, ffffff\ndelay: 00:00:00:100\nid: en, index: 0\n'
// $ printf 'timestamp: 00:00:01:000, filepos: 000000000\n'; yes ''; } | head -c 2048 >idx
// $ { printf '\0\0\1\272\104\0\4\0\4\1\0\0\0\370\0\0\1\275\0\44\201\200\0\40\0\40\0\10\105\340\0\60\0\0\0\10'
// $ printf '\1\3\62\20\4\377\360\5\0\0\7\0\0\1\6\0\4\0\4\377'; yes ''; } | head -c 2048 >>idx
#include "fuzz/support/Fuzz.h"
#include "import/subtitles/SubtitleFiles.h"

void Fuzz(std::span<const uint8_t> bytes) {
    constexpr const char* kKinds[] = {"srt", "ass", "smi", "scc", "sub", "idx"};
    if (bytes.empty()) return;
    const size_t kind = bytes[0] % std::size(kKinds);
    const std::string name = std::to_string(kind) + ".";
    if (kKinds[kind] == std::string("idx")) MakeInputFile(name + "sub", bytes.last(bytes.size() / 2));
    const TFSSpec file = MakeInputFile(name + kKinds[kind], bytes.subspan(1));
    const auto mode = bytes.size() % 4 ? SubtitleMode::kSubtitles : SubtitleMode::kVideo;
    Movie movie;
    for (SubtitleTrackSource& source : SubtitleFileImporter::Import(file.SetName(name + "mp4"), mode))
        BuildSubtitleTrack(movie, std::move(source));
}
