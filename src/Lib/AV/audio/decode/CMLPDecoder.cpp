#include "Lib/AV/audio/decode/CMLPDecoder.h"

#include "Lib/AV/codecs/audio/FrameDecoding.h"

namespace av {

int32_t CMLPDecoder::Decode(std::span<const uint8_t> unit, const PCMTarget& out) {
    constexpr size_t kShortestUnit = 40;
    MLPFrameInfo info;
    if (ParseMLPAccessUnit(unit, info, sync_) != noErr) return out.WriteSilence(kShortestUnit);
    if (size_t(info.frameLength) <= unit.size() && Configure(info)) {
        const platform::AudioFrame decoded =
            DecodePacket(*decoder_, platform::Packet(unit.first(size_t(info.frameLength))));
        if (decoded) return out.WriteDownmix(decoded);
    }
    return out.WriteSilence(size_t(info.samplesPerFrame));
}

bool CMLPDecoder::Configure(const MLPFrameInfo& info) {
    if (!decoder_ || info.channels != info_.channels || info.sampleRate != info_.sampleRate ||
        info.isTrueHD != info_.isTrueHD) {
        info_ = info;
        platform::CodecParameters parameters;
        parameters.codec = info.isTrueHD ? "truehd" : "mlp";
        decoder_ = platform::OpenAudioDecoder(parameters);
    }
    return decoder_ != nullptr;
}

}  // namespace av
