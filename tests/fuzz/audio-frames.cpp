// The decoders of audio frames: the player's, and the component that conversions use for AC-3. The first byte
// chooses the coding.
// $ seed() { f=$1; shift; { printf "\\$f"; ff "$@" -; } > $f; }
// $ seed 0 $A -ar 48000 -t 0.06 -f ac3
// $ seed 1 $A -ar 48000 -t 0.05 -f mp2; seed 2 $A -ar 48000 -t 0.06 -f ac3; seed 3 $A -ar 32000 -t 0.1 -f eac3
// $ seed 4 $A -t 0.03 -strict -2 -f dts; seed 5 $A -ar 48000 -ac 2 -t 0.002 -strict -2 -f truehd
// $ seed 7 $A -ar 48000 -ac 2 -t 0.002 -strict -2 -c s302m -f data -map 0
// $ printf '\10\0\14\61\100abcdefghijkl' >8; printf '\11\0\200\0abcdefghijklm' >9
// $ seed 13 $A -t 0.1 -f adts; seed 14 $A -ar 48000 -t 0.03 -c aac -f latm
#include "Lib/AV/audio/decode/PCMDecoder.h"
#include "Lib/AV/codecs/audio/ACA52Decoder.h"
#include "fuzz/support/Fuzz.h"

static void DecodeByComponent(std::span<const uint8_t> packet) {
    const auto decoder = av::RegisterAC3DecoderComponent()->openAudioDecoder({});
    platform::AudioFrame frame;
    for (int i = 0; i < 2; ++i) decoder->Send(platform::Packet(packet));
    while (decoder->Receive(frame) == platform::DecodeResult::Done) continue;
}

void Fuzz(std::span<const uint8_t> bytes) {
    if (bytes.empty()) return;
    const auto coding = av::AVAudioIndex(bytes[0] % (av::kAudioLATM + 1));
    const std::span<const uint8_t> frame = bytes.subspan(1);
    if (coding == av::kAudioNone) return DecodeByComponent(frame);
    av::PCMDecoder decoder;
    decoder.SetImplicitSBR(bytes.size() % 5 != 0);
    decoder.DecodeToFloat(coding, frame);
}
