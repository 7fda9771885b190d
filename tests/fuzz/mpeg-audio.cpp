// Our own decoders of MPEG audio, Layers I and II.
// $ ff $A -ar 48000 -ac 2 -t 0.03 a.mp2; ff $A -ar 16000 -b:a 16k -t 0.1 b.mp2
// $ ff $A -ar 44100 -ac 2 -t 0.03 -c:a libtwolame -mode joint_stereo -error_protection 1 c.mp2
#include "Lib/AV/mpegaudio/MPAudioDecoder.h"
#include "Lib/AV/mpegaudio/MPAudioVector.h"
#include "Lib/AV/runtime/CBitSource.h"
#include "core/ByteReader.h"
#include "fuzz/support/Fuzz.h"

void Fuzz(std::span<const uint8_t> bytes) {
    std::vector<float> samples(2 * 1152);
    av::MPAudioDecoderState().DecodeFrame(bytes, bytes.size() % 2, samples.data());

    av::MPAudioVectorHeader header;
    if (bytes.size() < 6 || !MPAudioVectorParseHeader(header, ByteReader(bytes).BE32())) return;
    std::vector<uint8_t> frame(bytes.begin(), bytes.end());
    av::CBitSource source(new av::CBitSourceInlineManager(frame.data(), int32_t(frame.size())));
    source.Prefetch(32);
    source.bitPosition = header.crcPresent ? 48 : 32;
    av::MPAudioVectorState state(header);
    const auto variant = av::MPAudioOutputVariant(bytes.size() % 5);
    if (header.layerCode == header.kLayer1) state.DecodeLayer1(source, samples.data(), variant);
    if (header.layerCode == header.kLayer2) state.DecodeLayer2(source, samples.data(), variant);
}
