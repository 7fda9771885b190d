// The process-wide list of audio devices. A card with both kinds of outputs is listed twice, so that analog
// playback or pass-through can be chosen; the first entry stands for the desktop's own output. Any thread.
#pragma once

#include "core/Status.h"
#include "core/text/TCFString.h"
#include "platform/sound/AudioDevices.h"

#include <optional>

namespace av {

constexpr OSType kCompressedAudioFormat = FourCC("cac3");  // bursts of IEC 61937
constexpr OSType kLinearPCMFormat = FourCC("lpcm");

struct AVAudioDeviceStream {
    struct Format {
        OSType id = 0;
        int32_t sampleRate = 0;
    };
    std::vector<Format> formats;

    // A rate of 0 stands for any.
    bool HasCompressedFormat(int32_t sampleRate = 0) const { return Has(kCompressedAudioFormat, sampleRate); }
    bool HasPCMFormat(int32_t sampleRate = 0) const { return Has(kLinearPCMFormat, sampleRate); }
    bool Has(OSType format, int32_t sampleRate) const;
};

/// A value; the queries about presence and owner ask the hardware each time. An empty one is not present.
class AVAudioDevice {
public:
    static constexpr int32_t kNoOwner = -1, kOtherOwner = 0;
    enum class Variant { kPlain, kAnalog, kDigital };

    bool isSystemDefault = false;
    uint32_t deviceID = 0;
    TCFString name;
    TCFString selectionName;  // the card's UID, with "@analog" or "@digital" for a variant
    TCFString modelUID;
    std::vector<AVAudioDeviceStream> streams;
    OSType transportType = 0;                      // 'bltn', 'usb ', '1394'
    std::vector<platform::AudioPort> dataSources;  // the first is the one in use

    static AVAudioDevice MakeForDevice(const platform::AudioCard& card, Variant variant);

    bool IsPresent() const;
    /// Present, and not kept by another process.
    bool IsAvailable() const;
    uint32_t GetDeviceID() const { return deviceID; }
    /// The id of this process, kOtherOwner or kNoOwner.
    int32_t GetHogOwner() const;
    /// Notes that this process is the one that keeps the device open.
    void SetHogMode(bool take) const;

    bool IsDigitalCapable() const { return FindDigitalSource() && FindStream(); }
    bool IsAnalogUsable() const;
    bool HasBothVariants() const { return IsAnalogUsable() && IsDigitalCapable(); }
    /// The first stream that takes compressed audio, or PCM, at that rate; 0 stands for any.
    std::optional<AVAudioDeviceStream> FindStream(int32_t sampleRate = 0) const;
    std::optional<AVAudioDeviceStream> FindPCMStream(int32_t sampleRate = 0) const;
    const platform::AudioPort* FindDigitalSource() const;
};

/// The ticks of audio that should wait for the device.
int32_t GetAudioBufferTimeForDevice(const AVAudioDevice& device);
/// The desktop's output, the built-in devices with the analog ones first, then the others; each by name.
bool CompareAudioDevices(const AVAudioDevice& a, const AVAudioDevice& b);
std::vector<AVAudioDevice> MakeAudioDeviceList(const std::vector<platform::AudioCard>& cards);

/// At start-up, on the main thread: from then on the list follows the cards that come and go.
void StartAudioDeviceListListener();
/// Builds the list unless it is fresh; every look-up does so, too.
void InitAudioDeviceList();
void RefreshAudioDeviceList();

/// "$System Audio Output" at first.
TCFString GetSelectedAudioDeviceName();
void SetSelectedAudioDeviceName(const TCFString& selectionName);
AVAudioDevice FindAudioDeviceByName(const TCFString& selectionName);
/// The selected device if it will do, else the first that does.
AVAudioDevice ChooseAudioDevice(bool analogOnly);

/// While it is, every look-up answers an empty record.
bool IsAudioOutputSuppressed();
void SetAudioOutputSuppressed(bool isSuppressed);

}  // namespace av
