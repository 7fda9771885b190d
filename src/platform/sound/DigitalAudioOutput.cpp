#include "platform/sound/DigitalAudioOutput.h"

#include "platform/base/Threads.h"
#include "platform/sound/ALSA.h"

#include <array>

namespace platform {
namespace {

/// The device's name with the channel status of IEC 60958-3.
std::string WithChannelStatus(const std::string& device, int sampleRate, bool isCompressed) {
    const int status0 = IEC958_AES0_CON_NOT_COPYRIGHT | (isCompressed ? IEC958_AES0_NONAUDIO : 0);
    const int status1 = IEC958_AES1_CON_ORIGINAL | IEC958_AES1_CON_PCM_CODER;
    const int status3 = sampleRate == 32000   ? IEC958_AES3_CON_FS_32000
                        : sampleRate == 44100 ? IEC958_AES3_CON_FS_44100
                                              : IEC958_AES3_CON_FS_48000;
    return device + (device.find(':') == std::string::npos ? ":" : ",") + "AES0=" + std::to_string(status0) +
           ",AES1=" + std::to_string(status1) + ",AES2=0,AES3=" + std::to_string(status3);
}

}  // namespace

DigitalAudioOutput::DigitalAudioOutput(const std::string& device, int sampleRate, bool isCompressed,
                                       Render render)
    : render_(std::move(render)),
      device_({.device = WithChannelStatus(device, sampleRate, isCompressed),
               .sampleRate = sampleRate,
               .isExact = true,
               .bufferMicroseconds = int64_t(4 * kBlockFrames) * 1'000'000 / sampleRate}) {}

DigitalAudioOutput::~DigitalAudioOutput() {
    isRunning_ = false;
    if (thread_.joinable()) thread_.join();
}

int32_t DigitalAudioOutput::Start() {
    const int32_t status = device_.Open();
    isRunning_ = device_.IsOpen();
    if (isRunning_) thread_ = std::thread([this] { Run(); });
    return status;
}

void DigitalAudioOutput::Run() {
    SetThreadName("digital output");
    while (isRunning_) {
        std::array<int16_t, 2 * kBlockFrames> words = {};
        render_(words, device_.WaitForRoom(kBlockFrames));
        if (!device_.Write(words)) isRunning_ = false;
    }
}

}  // namespace platform
