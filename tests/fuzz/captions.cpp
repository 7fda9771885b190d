// VBI lines and packets, caption user data, and what their byte pairs do to the caption screen.
// $ printf 'GA94\3\112\377\374\224\45\374\301\302\374\224\255\374\221\50\374' >atsc
// $ printf '\224\40\374\222\40\374\224\57\375\1\203\375\301\302\375\217\352' >>atsc
// $ printf 'CC\1\370\202\377\224\51\376\301\302' >dvd; printf '\5\2.....\2.ab\4...\4.cdef....' >blocks
// $ printf '\20\305\3\325\141\200\304\3\367\20\3\2\2\347\344' >units
// $ printf '\200\377\360\4\0\0\0\1\7\0\0' >group
// $ printf '\200\377\377Gorv\0\377\377\220\200\202\2\124ab\0\2\0\0\0\0' >sliced
// $ ff -f lavfi -i 'color=s=1440x4,geq=128+100*sin(X*0.8)*gt(X\,20):128' -frames 1 -pix_fmt gray -f rawvideo samples
#include "Lib/AV/captions/eia608/CaptionScreen.h"
#include "Lib/AV/captions/eia608/USClosedCaptionDecoder.h"
#include "Lib/AV/captions/eia608/XDSDecoder.h"
#include "Lib/AV/captions/vbi/AVVBISlicer.h"
#include "Lib/AV/captions/vbi/CVBIParser.h"
#include "fuzz/support/Fuzz.h"
#include "media/bitstream/ClosedCaptions.h"

using namespace av;

namespace {

struct Receiver : CVBIParserClient {
    void OnUnit(const AVVBITimeHeader&, const VBIUnit& unit) override {
        // Copying reads every byte of the unit, so a span that runs past its buffer is touched
        // here and a memory checker can report it.
        copy.assign(unit.bytes.begin(), unit.bytes.end());
    }
    void Input(uint8_t first, uint8_t second) {
        // The clock moves once per parser, not once per pair: the first pair reaches captions at
        // 30,000 and exporter at 60,000, the second at 90,000 and 120,000.
        for (CaptionPairParser* parser : std::initializer_list<CaptionPairParser*>{&captions, &exporter})
            parser->InputPair(CheckCaptionParity(first), CheckCaptionParity(second), time += 30'000);
        xds.InputPair(CheckCaptionParity(first), CheckCaptionParity(second));
    }

    std::vector<uint8_t> copy;
    int64_t time = 0;
    CaptionScreen screen;
    // The callback holds this, so a Receiver must not be copied or moved. The screen is declared
    // first and so outlives the decoder that writes to it.
    USClosedCaptionDecoder captions{kCC1,
                                    [this](const tClosedCaptionEventData& event) { screen.Apply(event); }};
    USClosedCaptionDecoderQTExport exporter{kCC4, [](int64_t, std::span<const uint8_t>) {}};
    XDSDecoder xds{[](const XDSPacket&) {}};
};

}  // namespace

void Fuzz(std::span<const uint8_t> bytes) {
    Receiver receiver;
    for (const CaptionPair& pair : ReadCaptionUserData(bytes)) receiver.Input(pair.first, pair.second);
    // The same bytes again as bare pairs, on top of the state left above. Five bytes give two
    // pairs and the last is dropped; 400 bytes or more give 200.
    for (size_t i = 1; i < std::min<size_t>(bytes.size(), 400); i += 2)
        receiver.Input(bytes[i - 1], bytes[i]);
    receiver.screen.GetRuns();

    CVBIParser parser(receiver);
    for (int input = 0; input < 5; ++input) {
        // Cutting the input in two lets a unit straddle both calls: 5 bytes arrive as 2 and 3.
        parser.AddData(CVBIParser::Input(input), {bytes.first(bytes.size() / 2), bytes.size(), true});
        parser.AddData(CVBIParser::Input(input), {bytes.subspan(bytes.size() / 2)});
    }
    // The length varies the first range: 20 bytes give 15 + 2 = 17.
    for (const int system : {525, 625})
        parser.AddData(CVBIParser::Input::kDataField,
                       {WriteSlicedLines(
                            AVVBISlicer(system, {15 + int(bytes.size() % 9), 9}, {21, 9}).SliceBuffer(bytes)),
                        0, true});
}
