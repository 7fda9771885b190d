#include "encoder/audio/SurroundTrack.h"

#include "core/BitStream.h"
#include "core/ByteWriter.h"
#include "media/bitstream/MPEGAudioHeaders.h"

extern "C" {
#include <libavutil/mathematics.h>
}

namespace {

/// The 'dac3' atom repeats fields of the frame's own header (ETSI TS 102 366, annex F).
std::vector<uint8_t> MakeDescription(std::span<const uint8_t> frame) {
    CBitStream in(frame);
    in.SkipBits(32);
    const uint32_t fscod = in.GetBits(2), frmsizecod = in.GetBits(6);
    const uint32_t bsid = in.GetBits(5), bsmod = in.GetBits(3), acmod = in.GetBits(3);
    if ((acmod & 1) && acmod != 1) in.SkipBits(2);  // cmixlev
    if (acmod & 4) in.SkipBits(2);                  // surmixlev
    if (acmod == 2) in.SkipBits(2);                 // dsurmod
    const uint32_t lfeon = in.GetBits(1);
    ByteWriter out;
    out.BE24(fscod << 22 | bsid << 17 | bsmod << 14 | acmod << 11 | lfeon << 10 | frmsizecod >> 1 << 5);
    return MakeAtom(FourCC("dac3"), {out.Get()});
}

}  // namespace

std::optional<MP4TrackInfo> SurroundTrack::Start(const platform::Packet& frame, uint32_t language) {
    const AC3HeaderInfo header = ParseAC3Header(CBitStream(frame.Data()), false);
    if (!header || header.codec != FourCC("ac-3")) return std::nullopt;
    sampleRate_ = header.sampleRate;
    ByteWriter entry;
    entry.Zeros(6).BE16(1).Zeros(8).BE16(2).BE16(16).Zeros(4).BE32(uint32_t(sampleRate_) << 16);
    return MP4TrackInfo{.isAudio = true,
                        .timeScale = sampleRate_,
                        .sampleEntry = MakeAtom(FourCC("ac-3"), {entry.Get(), MakeDescription(frame.Data())}),
                        .language = language,
                        .isExtra = true};
}

std::optional<MP4Sample> SurroundTrack::Place(const ReaderItem& frame) {
    constexpr int64_t kFrame = 1536;
    const AC3HeaderInfo header = ParseAC3Header(CBitStream(frame.packet.Data()), false);
    if (!header || header.codec != FourCC("ac-3") || header.sampleRate != sampleRate_) return std::nullopt;
    const int64_t time = av_rescale(frame.time, sampleRate_, kReaderTimeScale);
    if (time < next_ - kFrame / 2) return std::nullopt;
    const int64_t place = time > next_ + kFrame / 2 ? time : next_;
    next_ = place + kFrame;
    const std::span<const uint8_t> bytes = frame.packet.Data();
    return MP4Sample{
        .bytes = {bytes.begin(), bytes.end()}, .decodeTime = place, .displayTime = place, .duration = kFrame};
}
