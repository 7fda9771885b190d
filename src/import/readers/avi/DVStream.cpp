#include "import/readers/avi/DVStream.h"

#include "core/ByteWriter.h"

#include <cmath>

namespace {

bool IsPAL(const AVIStream& dv) {
    return std::lround(dv.GetRate()) == 25;
}

uint32_t GetFrameSize(const AVIStream& dv) {
    return IsPAL(dv) ? 144'000 : 120'000;
}

}  // namespace

int GetDVSampleRate(std::span<const uint8_t> frame) {
    constexpr size_t kBlock = 80;
    constexpr int kAudioBlock = 3, kAudioSource = 0x50;
    constexpr int kRates[] = {48000, 44100, 32000};
    for (; frame.size() >= kBlock; frame = frame.subspan(kBlock)) {
        if (frame[0] >> 5 != kAudioBlock || frame[3] != kAudioSource) continue;
        const int rate = frame[7] >> 3 & 7, bits = frame[7] & 7;
        if (rate <= 2 && bits <= 2) return kRates[rate];
    }
    return kRates[0];
}

AVIStream MakeDVVideoStream(const AVIStream& dv) {
    AVIStream video = dv;
    video.type = FourCC("vids");
    video.codec = IsPAL(dv) ? FourCC("dvcp") : FourCC("dvc ");
    video.isHalfOfDV = true;
    ByteWriter format;
    format.LE32(40).LE32(720).LE32(IsPAL(dv) ? 576 : 480).LE16(1).LE16(24).Text("dvsd");
    format.LE32(GetFrameSize(dv)).Zeros(16);
    video.format = format.Take();
    return video;
}

AVIStream MakeDVAudioStream(const AVIStream& dv, int sampleRate) {
    AVIStream audio = dv;
    audio.type = FourCC("auds");
    audio.codec = FourCC("dvca");
    audio.isHalfOfDV = true;
    audio.sampleSize = GetFrameSize(dv);
    ByteWriter format;
    format.LE16(0).LE16(2).LE32(uint32_t(sampleRate));
    format.LE32(uint32_t(std::lround(dv.GetRate() * GetFrameSize(dv))));
    format.LE16(GetFrameSize(dv)).LE16(16).LE16(0);
    audio.format = format.Take();
    return audio;
}
