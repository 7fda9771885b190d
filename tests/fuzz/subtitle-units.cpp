// The player's parsers of Blu-ray, DVD, DVB and ARIB subtitles. Each gets the input twice, so that it meets
// what it has stored.
// $ printf '\26\0\23\0\100\0\40\20\0\0\200\0\0\1\0\0\0\0\0\2\0' >blu-ray
// $ printf '\2\24\0\14\0\0\1\353\200\200\377\2\20\200\200\377' >>blu-ray
// $ printf '\25\0\27\0\0\0\300\0\0\20\0\4\0\2\1\0\203\2\0\0\2\0\203\1\0\0\200\0\0' >>blu-ray
// $ printf '\0\40\0\10\105\340\0\60\0\0\0\10\1\3\62\20\4\377\360\5\0\0\7\0\0\1\6\0\4\0\4\377' >dvd
// $ printf '\17\24\0\1\0\5\0\2\317\2\77\17\20\0\1\0\10\5\10\0\0' >dvb
// $ printf '\0\12\0\24\17\22\0\1\0\10\0\0\7\101\353\200\200\0' >>dvb
// $ printf '\17\21\0\1\0\20\0\10\0\10\0\2\10\0\0\20\0\1\0\1\0\0\17' >>dvb
// $ printf '\23\0\1\0\20\0\1\0\0\11\0\0\20\130\0\21\40\207\0\22\1' >>dvb
// $ printf '\4\0\0\0\24\0\0\0\20\37\40\0\0\13\203\306\374\33$)\73\16zV\15\0\0' >arib
#include "Lib/AV/captions/subtitles/AVVBIARIBTextSubtitleParser.h"
#include "Lib/AV/captions/subtitles/AVVBIBDSubtitleParser.h"
#include "Lib/AV/captions/subtitles/AVVBIDVBSubtitleParser.h"
#include "Lib/AV/captions/subtitles/AVVBIDVDSubtitleParser.h"
#include "fuzz/support/Fuzz.h"
#include "platform/graphics/Canvas.h"

template <class Parser>
static void Parse(std::span<const uint8_t> bytes) {
    Parser parser;
    parser.Parse(bytes);
    parser.Parse(bytes);
    if (parser.GetSize().IsEmpty()) return;
    platform::Canvas canvas(16, 16);
    parser.Draw(canvas, {0, 0, 16, 16});
}

void Fuzz(std::span<const uint8_t> bytes) {
    Parse<av::AVVBIBDSubtitleParser>(bytes);
    Parse<av::AVVBIDVDSubtitleParser>(bytes);
    Parse<av::AVVBIDVBSubtitleParser>(bytes);
    Parse<av::AVVBIARIBTextSubtitleParser>(bytes);
    av::AVARIBTextDecoder(bytes, av::kARIBJapanese, true);
}
