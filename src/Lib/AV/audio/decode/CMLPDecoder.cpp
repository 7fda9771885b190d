#include "Lib/AV/audio/decode/CMLPDecoder.h"

namespace av {
namespace {

/// The decoder refuses the first unit unless it knows the speakers beforehand.
uint64_t GetTrueHDLayout(int32_t assignment) {
    // L R, C, LFE, Ls Rs, Lvh Rvh, Lc Rc, Lrs Rrs, Cs, Ts, Lsd Rsd, Lw Rw, Cvh, LFE2
    constexpr uint64_t kSpeakers[] = {0x3,   0x4,   0x8,        0x600,      0x5000, 0xC0,      0x30,
                                      0x100, 0x800, 3ull << 33, 3ull << 31, 0x2000, 1ull << 35};
    uint64_t layout = 0;
    for (size_t bit = 0; bit < std::size(kSpeakers); ++bit)
        if (assignment >> bit & 1) layout |= kSpeakers[bit];
    return layout;
}

}  // namespace

DecodedFrame CMLPDecoder::Decode(std::span<const uint8_t> unit) {
    constexpr int32_t kShortestUnit = 40;
    MLPFrameInfo info;
    if (ParseMLPAccessUnit(unit, info, sync_) != noErr) return DecodedFrame::Silence(kShortestUnit);
    DecodedFrame decoded = {.sampleRate = info.sampleRate, .samples = info.samplesPerFrame};
    if (size_t(info.frameLength) <= unit.size() && Configure(info))
        decoded.audio = DecodePacket(*decoder_, platform::Packet(unit.first(size_t(info.frameLength))));
    return decoded;
}

bool CMLPDecoder::Configure(const MLPFrameInfo& info) {
    if (!decoder_ || info.channelAssignment != info_.channelAssignment ||
        info.sampleRate != info_.sampleRate || info.isTrueHD != info_.isTrueHD) {
        info_ = info;
        platform::CodecParameters parameters;
        parameters.codec = info.isTrueHD ? "truehd" : "mlp";
        parameters.sampleRate = info.sampleRate;
        parameters.channels = info.channels;
        if (info.isTrueHD) parameters.channelLayout = GetTrueHDLayout(info.channelAssignment);
        decoder_ = platform::OpenAudioDecoder(parameters);
    }
    return decoder_ != nullptr;
}

}  // namespace av
