// The player's decoders of AAC, MLP, DRA and LPCM frames.
// $ ff $A -t 0.1 a.aac
// $ ff $A -ar 48000 -t 0.03 -c aac -f latm b
// $ ff $A -ar 48000 -ac 2 -t 0.002 -strict -2 c.thd
// $ ff $A -ar 48000 -ac 2 -t 0.002 -strict -2 -c s302m -f data -map 0 d; printf '\0\200\0abcdefghijklm' >e
#include "Lib/AV/audio/decode/CAACDecoder.h"
#include "Lib/AV/audio/decode/CDRAAudioDecoder.h"
#include "Lib/AV/audio/decode/CMLPDecoder.h"
#include "Lib/AV/audio/decode/LPCMDecoder.h"
#include "fuzz/support/Fuzz.h"

void Fuzz(std::span<const uint8_t> bytes) {
    std::vector<float> samples(bytes.size() % 3 ? 4096 : 10);
    const av::PCMTarget out = {{reinterpret_cast<uint8_t*>(samples.data()), samples.size() * sizeof(float)},
                               bytes.size() % 2 == 0};
    av::CAACDecoderMC aac;
    aac.SetImplicitSBR(bytes.size() % 5 != 0);
    aac.Decode(bytes, FourCC("aac "), out);
    aac.Decode(bytes, FourCC("loas"), out);
    av::CMLPDecoder().Decode(bytes, out);
    av::CDRAAudioDecoder().Decode(bytes, out);
    av::LPCMDecoderState state;
    av::DecodeDVDLPCM(state, bytes, out);
    av::DecodeHDDVDLPCM(state, bytes, out);
    av::DecodeBluRayLPCM(bytes, out);
    av::DecodeSMPTE302MAudio(bytes, out);
}
